import { HasPoint, IsFiniteNumber, IsPresent, MAX_UINT8, ParseHexBuffer, QuotedValue } from '../../../Common/taskParameters';
import { isRecord } from '../../../Common/Unknown';
import { Counted } from '../frame';
import type { TaskFields } from '../frame';

/** 0 is "this network" and 65535 "all networks": neither names one. */
export const NETWORK_NUMBER = { min: 1, max: 65534 };
const MAX_NETWORKS = 700;
const MAX_ROUTING_TABLE_ENTRIES = 255;
const MAX_PORT_INFO_OCTETS = 255;
/** The largest NPDU less the largest header that we send. */
const MAX_ROUTING_TABLE_OCTETS = 1480;
/** Network, port ID and the length of the port info. */
const ROW_OCTETS = 4;

/** Blanks are no 0 here: as a port ID that would take the network out of a router's table. */
function wholeNumber(value: unknown, min: number, max: number): number | undefined {
    const number = IsFiniteNumber(value) && !HasPoint(value) ? Number(value) : NaN;
    return Number.isInteger(number) && number >= min && number <= max ? number : undefined;
}

const quoted = (value: unknown) => `"${QuotedValue(value ?? '')}"`;

function networkNumber(fields: TaskFields, label: string, value: unknown): number {
    const { min, max } = NETWORK_NUMBER;
    return (
        wholeNumber(value, min, max) ?? fields.invalid(`${label}: ${quoted(value)} is not a network number (${min} to ${max})`)
    );
}

function littleEndian(networks: readonly number[]): Uint8Array {
    const octets = Buffer.alloc(2 * networks.length);
    networks.forEach((network, at) => octets.writeUInt16LE(network, 2 * at));
    return octets;
}

/** A list, or a text such as "5, 7 3001". None at all means all networks. */
export function ParseNetworkList(fields: TaskFields): [dnets: Uint8Array, count: number] {
    const given = fields.given.networks ?? '';
    const items: unknown[] = Array.isArray(given) ? given : (QuotedValue(given).match(/[^\s,;]+/g) ?? []);
    const networks = items.map(item => networkNumber(fields, 'networks', item));
    if (networks.length > MAX_NETWORKS) fields.invalid(`networks: at most ${MAX_NETWORKS} can be listed`);
    return [littleEndian(networks), networks.length];
}

function routingRow(fields: TaskFields, row: unknown, label: string) {
    const { dnet, portId, portInfo } = isRecord(row) ? row : ({} as Record<string, unknown>);
    return {
        dnet: networkNumber(fields, `${label} network`, dnet),
        portId: wholeNumber(portId, 0, MAX_UINT8) ?? fields.invalid(`${label} port ID: ${quoted(portId)} is not 0 to 255`),
        portInfo:
            ParseHexBuffer(IsPresent(portInfo) ? portInfo : '', MAX_PORT_INFO_OCTETS) ??
            fields.invalid(`${label} port info: whole bytes of hex, at most ${MAX_PORT_INFO_OCTETS}`),
    };
}

/** The table as the stack takes it: four areas side by side, and the number of rows. */
export function ParseRoutingTableEntries(fields: TaskFields) {
    const { entries } = fields.given;
    if (!Array.isArray(entries) || entries.length === 0) {
        return fields.invalid('entries: list at least one network; with none the message is a query, which the query page sends');
    }
    if (entries.length > MAX_ROUTING_TABLE_ENTRIES) fields.invalid(`entries: at most ${MAX_ROUTING_TABLE_ENTRIES} can be sent`);
    const rows = entries.map((row, at) => routingRow(fields, row, `entries row ${at + 1}`));
    const portInfo = Buffer.concat(rows.map(row => row.portInfo));
    const size = 1 + ROW_OCTETS * rows.length + portInfo.length;
    if (size > MAX_ROUTING_TABLE_OCTETS) {
        fields.invalid(
            `entries: ${size} octets don't fit one message (at most ${MAX_ROUTING_TABLE_OCTETS}); send fewer entries or less port info`,
        );
    }
    return [
        littleEndian(rows.map(row => row.dnet)),
        Uint8Array.from(rows, row => row.portId),
        Uint8Array.from(rows, row => row.portInfo.length),
        ...Counted(portInfo),
        rows.length,
    ] as const;
}
