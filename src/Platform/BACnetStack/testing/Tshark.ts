import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { RunTool } from '../../../../test/Machine';
import type { NetworkType } from '../Frame/Frame';

/** A frame with its link header, as the layer sends and receives it: 0 BACnet/IP, 1 MS/TP, 2 BACnet/SC. */
export interface JudgedFrame {
    networkType: NetworkType;
    octets: Uint8Array;
}

/** What tshark, an independent decoder, makes of a frame. */
export interface Judgement {
    /** Values by field name ("bacapp.invoke_id"), in the order of the frame. */
    fields: Record<string, string[]>;
    /** Every line that tshark shows of the frame's BACnet layers ("Present Value (real): 72.5"). */
    lines: string[];
    /** What it finds malformed, odd or left over. */
    complaints: string[];
}

const interfaces = [
    { linkType: 101, wrap: udpPacket },
    { linkType: 165, wrap: mstpFrame },
    // No capture format of its own: a user's link type, named below.
    { linkType: 147, wrap: (npdu: Buffer) => npdu },
];
const SECURE_CONNECT = 'uat:user_dlts:"User 0 (DLT=147)","bscvlc","0","","0",""';

/** One run of tshark for all frames. */
export function tsharkDecode(frames: readonly JudgedFrame[]): Judgement[] {
    const folder = mkdtempSync(join(tmpdir(), 'judge-'));
    try {
        const file = join(folder, 'frames.pcapng');
        writeFileSync(file, capture(frames));
        const pdml = RunTool('tshark', ['-o', SECURE_CONNECT, '-r', file, '-T', 'pdml']);
        return pdml.toString().split('<packet>').slice(1).map(judgementOf);
    } finally {
        rmSync(folder, { recursive: true });
    }
}

const judged = new Set(['bvlc', 'mstp', 'bscvlc', 'bacnet', 'bacapp']);
const complaint = /^_ws\.(malformed|expert|short|unreassembled)$|\.bad_|max_recursion|^data(\.data)?$/;

function judgementOf(packet: string): Judgement {
    const judgement: Judgement = { fields: {}, lines: [], complaints: [] };
    let layer = '';
    for (const [, kind, attributes] of packet.matchAll(/<(proto|field) ([^>]*)>/g)) {
        const {
            name = '',
            showname,
            show = '',
        } = Object.fromEntries(
            [...attributes!.matchAll(/(\w+)="([^"]*)"/g)].map(([, key, value]) => [key, plain(value!)]),
        ) as Record<string, string | undefined>;
        if (kind === 'proto') layer = name;
        const line = showname ?? show;
        if (complaint.test(name) || /\[(incorrect|Malformed)|Unhandled|undecoded/i.test(line)) judgement.complaints.push(line);
        if (!judged.has(layer)) continue;
        judgement.lines.push(line);
        (judgement.fields[name] ??= []).push(show);
    }
    return judgement;
}

function plain(text: string): string {
    const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };
    return text.replace(/&(?:#x([0-9a-f]+)|(\w+));/gi, (_all, code: string | undefined, name: string) =>
        code ? String.fromCharCode(parseInt(code, 16)) : (entities[name] ?? '?'),
    );
}

/** A capture file (pcapng) with one interface for each link. */
export function capture(frames: readonly JudgedFrame[]): Buffer {
    const section = Buffer.alloc(16, 0xff);
    section.writeUInt32LE(0x1a2b3c4d, 0);
    section.writeUInt16LE(1, 4);
    section.writeUInt16LE(0, 6);
    const blocks = [block(0x0a0d0d0a, section)];
    for (const { linkType } of interfaces) blocks.push(block(1, Buffer.from([linkType, 0, 0, 0, 0, 0, 0, 0])));
    for (const { networkType, octets } of frames) {
        const packet = interfaces[networkType]!.wrap(Buffer.from(octets));
        const header = Buffer.alloc(20);
        header.writeUInt32LE(networkType, 0);
        header.writeUInt32LE(packet.length, 12);
        header.writeUInt32LE(packet.length, 16);
        blocks.push(block(6, Buffer.concat([header, packet])));
    }
    return Buffer.concat(blocks);
}

function block(type: number, body: Buffer): Buffer {
    const padded = Math.ceil(body.length / 4) * 4;
    const whole = Buffer.alloc(padded + 12);
    whole.writeUInt32LE(type, 0);
    whole.writeUInt32LE(whole.length, 4);
    body.copy(whole, 8);
    whole.writeUInt32LE(whole.length, whole.length - 4);
    return whole;
}

function udpPacket(payload: Buffer): Buffer {
    const header = Buffer.alloc(28);
    header.writeUInt16BE(0x4500, 0);
    header.writeUInt16BE(28 + payload.length, 2);
    header.writeUInt16BE(0x4011, 8);
    header.set([127, 0, 0, 1, 127, 0, 0, 2], 12);
    header.writeUInt16BE(47808, 20);
    header.writeUInt16BE(47808, 22);
    header.writeUInt16BE(8 + payload.length, 24);
    return Buffer.concat([header, payload]);
}

/** Data Expecting Reply from station 1 to station 2, with both checksums of Annex G. */
function mstpFrame(npdu: Buffer): Buffer {
    const header = Buffer.from([0x55, 0xff, 5, 2, 1, npdu.length >> 8, npdu.length & 0xff, 0]);
    header[7] = 0xff ^ header.subarray(2, 7).reduce((sum, octet) => crc8(sum ^ octet), 0xff);
    const check = Buffer.alloc(2);
    check.writeUInt16LE(0xffff ^ npdu.reduce((sum, octet) => crc16(sum ^ octet), 0xffff));
    return Buffer.concat([header, npdu, check]);
}

/** Shifts eight bits through x^8 + x^7 + 1. */
function crc8(sum: number): number {
    const all = sum ^ (sum << 1) ^ (sum << 2) ^ (sum << 3) ^ (sum << 4) ^ (sum << 5) ^ (sum << 6) ^ (sum << 7);
    return (all & 0xfe) ^ ((all >> 8) & 1);
}

/** Shifts eight bits through x^16 + x^12 + x^5 + 1, lowest bit first. */
function crc16(sum: number): number {
    for (let bit = 0; bit < 8; bit++) sum = sum & 1 ? (sum >> 1) ^ 0x8408 : sum >> 1;
    return sum;
}
