/*
 * Runs the recorder against a real file and checks what lands in it, either by letting tshark read
 * the packets or by working out the record count from the file's size. The recorder queues its
 * work on the file, so a test awaits close() before it looks. The tests share one path, so they
 * must run one after another, and a capture that one leaves behind is an earlier run's to the
 * next.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { RunTool } from '../../../../test/Machine';
import { appPaths } from '../../../Common/Host/Paths';
import { buildUdpPacket } from '../ip/UdpPacket';
import { linkTypes, type LinkType } from './PcapFormat';
import { CaptureIsFull, PcapSessionRecorder } from './PcapSessionRecorder';

const filePath = join(appPaths.PATH_DOCUMENTS_DIR, 'session.pcap');
const on = { enabled: true, filePath };
const us = { address: '192.168.1.10', port: 47808 };
const all = { address: '192.168.1.255', port: 47808 };
const whoIs = Buffer.from('810b000c0120ffff00ff1008', 'hex');
const udp = (...ends: Parameters<typeof buildUdpPacket>) => buildUdpPacket(...ends)!;
/**
 * A record takes 16 octets of its own header, 20 of IP and 8 of UDP, which makes 44; with the 12
 * of whoIs it is 56.
 */
const [HEADER, RECORD] = [24, 44 + whoIs.length];

/** A line for each packet; tshark fails on a file that is cut or holds a second header. */
function judged(): string[] {
    // The expert column comes last. It is empty for a packet without complaints, and trim() takes
    // its tab away, so a wrong checksum shows up as extra text and fails the comparison.
    const fields = ['ip.src', 'ip.dst', 'bacapp.unconfirmed_service', '_ws.expert'].flatMap(field => ['-e', field]);
    const options = ['-r', filePath, '-o', 'ip.check_checksum:TRUE', '-T', 'fields', ...fields];
    return RunTool('tshark', options)
        .toString()
        .trimEnd()
        .split('\n')
        .map(line => line.trim());
}

it('empties the file of an earlier run, and appends within a run', async () => {
    // These 17 octets are fewer than a pcap header, so the recorder doesn't move them aside: its
    // first open empties the file.
    writeFileSync(filePath, 'of an earlier run');
    const recorder = new PcapSessionRecorder(linkTypes.rawIp);
    recorder.configure(on);
    recorder.recordPacket(udp(us, all, whoIs));
    recorder.configure({ enabled: false });
    // Nothing is being captured at this moment, so this packet from us to us must be missing
    // below.
    recorder.recordPacket(udp(us, us, whoIs));
    recorder.configure(on);
    recorder.recordPacket(udp(all, us, whoIs));
    await recorder.close();
    expect(judged()).toEqual(['192.168.1.10\t192.168.1.255\t8', '192.168.1.255\t192.168.1.10\t8']);
});

const earlier = ['.previous', '.previous-2', '.previous-3', '.previous-4'].map(end => filePath.replace(/(?=\.pcap$)/, end));

/** One run of the program, with what its capture gets to hold. */
async function runOnce(packets: readonly Uint8Array[], linkType: LinkType = linkTypes.rawIp): Promise<void> {
    // Whether an open is the first of a run is remembered in the recorder, so a new instance
    // counts as a new run.
    const recorder = new PcapSessionRecorder(linkType);
    recorder.configure(on);
    for (const packet of packets) recorder.recordPacket(packet);
    await recorder.close();
}

function clearCaptures(): void {
    // Recursive, because one test puts directories at these paths.
    const clear = () => [filePath, ...earlier].forEach(path => rmSync(path, { recursive: true, force: true }));
    clear();
    onTestFinished(clear);
}

/**
 * The fifth octet is the source, the one that hasOneSender compares on this link type.
 */
const pollForManager = (from: number) => Buffer.from([0x55, 0xff, 1, from + 1, from, 0, 0, 0]);

describe.each([
    { linkType: linkTypes.rawIp, own: udp(us, all, whoIs), other: udp({ ...us, address: '192.168.1.11' }, all, whoIs) },
    { linkType: linkTypes.mstp, own: pollForManager(1), other: pollForManager(2) },
])('beside the capture of this run, on link type $linkType,', ({ linkType, own, other }) => {
    // Each run has a number of packets of its own. Somebody else speaks last in those below zero.
    it.each([
        ['those of the latest three that hold a packet are kept', [1, 2, 0, 3, 4, 5], [5, 4, 3, 2]],
        ['one that somebody answered in stays while another can go', [-9, 1, 2, 3, 4, 5], [5, 4, 3, 9]],
        ['that of the latest run goes if nobody but it was unanswered', [-6, -7, -8, 1, 2], [2, 8, 7, 6]],
        ['the oldest goes if each was answered', [-5, -6, -7, -8, 1], [1, 8, 7, 6]],
    ])('%s', async (_, runs, kept) => {
        clearCaptures();
        for (const run of runs) {
            const packets = Array.from({ length: Math.abs(run) }, () => own);
            // The last packet is replaced, not added: -9 gives eight of own and one of other, so
            // the count still tells which run a file is from.
            await runOnce(run < 0 ? packets.with(-1, other) : packets, linkType);
        }
        const packetsIn = (path: string) => existsSync(path) && (readFileSync(path).length - HEADER) / (16 + own.length);
        // Newest first; the false demands that no fourth earlier file appears. In the second case
        // the files hold 3, 2, 1 and 9 packets before run 4. That run drops 1, the oldest
        // unanswered, and run 5 drops 2, which leaves 5, 4, 3, 9.
        expect([filePath, ...earlier].map(packetsIn)).toEqual([...kept, false]);
    });
});

it("appends to an earlier run's capture that can't be renamed", async () => {
    clearCaptures();
    // The directories have something in them, so that a rename onto one fails.
    for (const path of earlier.slice(0, 3)) mkdirSync(join(path, 'of somebody else'), { recursive: true });
    // Two senders are needed. If one station alone spoke, the latest capture would itself be the
    // one to go: no rename would be tried, and the second run would overwrite it.
    const packets = [udp(us, all, whoIs), udp(all, us, whoIs)];
    await runOnce(packets);
    await runOnce(packets);
    expect(judged()).toHaveLength(4);
});

it('ends once on a full disk, and goes on behind the last whole record at the next connect', async () => {
    let isFull = false;
    const onFailure = vi.fn();
    const recorder = new PcapSessionRecorder(linkTypes.rawIp, {
        onFailure,
        async open(path, flags) {
            const file = await open(path, flags);
            const write = file.writeFile.bind(file);
            // Replaces the method that the recorder writes with. When full, 9 octets reach the
            // disk before the error, so a part of a record is left for the recorder to cut off.
            return Object.assign(file, {
                writeFile: (octets: Buffer) =>
                    isFull ? write(octets.subarray(0, 9)).then(() => Promise.reject(new Error('ENOSPC'))) : write(octets),
            });
        },
    });
    recorder.configure(on);
    recorder.recordPacket(udp(us, all, whoIs));
    await recorder.close();
    isFull = true;
    recorder.configure(on);
    // Each poll records first and then looks, as the failure shows only once a queued write has
    // run.
    await vi.waitUntil(() => (recorder.recordPacket(udp(us, all, whoIs)), !recorder.enabled), 20_000);
    isFull = false;
    recorder.configure(on);
    recorder.recordPacket(udp(us, all, whoIs));
    await recorder.close();
    expect(onFailure).toHaveBeenCalledOnce();
    expect(judged()).toHaveLength(2);
});

it('ends, and says so, when the file is as large as it may get', async () => {
    const onFailure = vi.fn();
    // Room for exactly one record: 24 + 56 = 80 octets. The second would end at 136.
    const recorder = new PcapSessionRecorder(linkTypes.rawIp, { onFailure, maxFileBytes: HEADER + RECORD });
    recorder.configure(on);
    for (let count = 0; count < 3; count++) recorder.recordPacket(udp(us, all, whoIs));
    await vi.waitUntil(() => !recorder.enabled, 20_000);
    await recorder.close();
    expect(onFailure).toHaveBeenCalledExactlyOnceWith(expect.any(CaptureIsFull));
    expect(judged()).toHaveLength(1);
});

it.each([
    ['the cap of the file', HEADER + 2 * RECORD + 5, whoIs, HEADER + 2 * RECORD],
    ['what a slow disk may be behind', undefined, Buffer.alloc(32_724), HEADER + 257 * 32_768],
])('drops whole records beyond %s', async (_, maxFileBytes, payload, size) => {
    // The cap of 141 holds two records, and its 5 spare octets stay unused. In the other case a
    // record is 32,768 octets. The loop never yields, so nothing is written meanwhile: after 256
    // records exactly 8 MiB wait, which is not yet above the limit, so the 257th is still taken.
    const recorder = new PcapSessionRecorder(linkTypes.rawIp, { maxFileBytes });
    recorder.configure(on);
    for (let count = 0; count < 300; count++) recorder.recordPacket(udp(us, all, payload));
    await recorder.close();
    expect(statSync(filePath).size).toBe(size);
});
