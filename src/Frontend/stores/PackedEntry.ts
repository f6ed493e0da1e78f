import type { PacketNode } from '../../Common/Packet';
import type { PropertyEntry, PropertyNode, StampedNode } from '../../Common/Records/Properties';

type Shared = PropertyNode['PropertyIdentifier' | '_meta'];

/** A value with the places of its shared records and of its time; any other node as it is. */
type Row =
    | [key: string, identifier: number, meta: number, time: number, value: PacketNode, object?: PacketNode]
    | [key: string, node: PropertyNode];

/** Devices choose the numbers of their proprietary properties. */
const MAX_SHARED_RECORDS = 50_000;

const records: Shared[] = [];
const places = new Map<Shared, number>();

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** One of these, and each character of its text takes two octets. UTF-8 is shorter then. */
const BEYOND_ONE_OCTET = /[^\0-\xff]/;

function placeOf(record: Shared): number | undefined {
    if (!places.has(record) && records.length < MAX_SHARED_RECORDS) places.set(record, records.push(record) - 1);
    return places.get(record);
}

function rowOf(key: string, node: PropertyNode, times: string[]): Row {
    const { lastUpdated, ...value }: StampedNode = node.PropertyValue ?? {};
    if (lastUpdated === undefined || node.PropertyAccessError) return [key, node];
    const identifier = placeOf(node.PropertyIdentifier);
    const meta = placeOf(node._meta);
    if (identifier === undefined || meta === undefined) return [key, node];
    if (!times.includes(lastUpdated)) times.push(lastUpdated);
    const time = times.indexOf(lastUpdated);
    return node.ObjectIdentifier
        ? [key, identifier, meta, time, value, node.ObjectIdentifier]
        : [key, identifier, meta, time, value];
}

function nodeOf(row: Row, times: readonly string[]): PropertyNode {
    if (row.length === 2) return row[1];
    const [, identifier, meta, time, value, ObjectIdentifier] = row;
    const PropertyValue = Object.assign(value, { lastUpdated: times[time] });
    return {
        PropertyIdentifier: records[identifier],
        ...(ObjectIdentifier && { ObjectIdentifier }),
        PropertyValue,
        _meta: records[meta],
    } as PropertyNode;
}

/**
 * An object's properties as one text, or as that text's octets. As records, the values of a large site are five million
 * objects, and the window stands still while the collector walks them.
 */
export class PackedEntry {
    static readonly EMPTY = new PackedEntry({});

    readonly propertyCount: number;
    private readonly content: string | Uint8Array;

    constructor(entry: Readonly<PropertyEntry>) {
        const times: string[] = [];
        const rows = Object.entries(entry).map(([key, node]) => rowOf(key, node, times));
        this.propertyCount = rows.length;
        const text = JSON.stringify([times, rows]);
        this.content = BEYOND_ONE_OCTET.test(text) ? encoder.encode(text) : text;
    }

    get byteLength(): number {
        return this.content.length;
    }

    /** A fresh copy at each call. */
    Unpack(): PropertyEntry {
        const text = typeof this.content === 'string' ? this.content : decoder.decode(this.content);
        const [times, rows] = JSON.parse(text) as [string[], Row[]];
        return Object.fromEntries(rows.map(row => [row[0], nodeOf(row, times)]));
    }
}
