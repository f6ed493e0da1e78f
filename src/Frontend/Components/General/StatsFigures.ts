/*
 * Turns the raw statistics tree into labelled rows for a page to list. BuildStatsFigures takes the
 * tree as it stands and reads each branch through GetStat or sortedEntries, which treat a missing
 * or malformed branch as empty, so an incomplete tree still gives a result. trafficOf adds up sent
 * and received counts for a message type, for a network or for the total. The code keeps no state;
 * a later tree needs a new call.
 */
import { Capitalise } from '../../../Common/TextTransforms';
import { isRecord } from '../../../Common/Unknown';

type Stats = Record<string, unknown>;

/**
 * One line of traffic; the row for the total has an empty key.
 */
export interface TrafficRow {
    key: string;
    label: string;
    sent: number;
    recv: number;
}

/**
 * The order matters: the values in each transport row follow it, so a table's columns must do the
 * same.
 */
export const TRANSPORT_NETWORK_TYPES = ['IP', 'MSTP', 'SC'] as const;

const NETWORK_KEY_PREFIX = 'NetworkKey:';

/**
 * Types not listed here get a label from FormatLabel, which would keep the 'PDU' at the end:
 * 'errorPDU' would be split into 'error' and 'PDU'.
 */
const MESSAGE_TYPE_LABELS = new Map([
    ['confirmedRequestPDU', 'Confirmed Request'],
    ['unconfirmedRequestPDU', 'Unconfirmed Request'],
    ['complexACKPDU', 'Complex Ack'],
    ['simpleACKPDU', 'Simple Ack'],
    ['errorPDU', 'Error'],
    ['abortPDU', 'Abort'],
    ['rejectPDU', 'Reject'],
]);

/**
 * Each label leads to a path below the network type: 'Bytes Sent' for MSTP is read from MSTP, then
 * Bytes, then Sent.
 */
const TRANSPORT_COUNTERS = {
    Enabled: ['Enabled'],
    'Messages Sent': ['Messages', 'Sent'],
    'Messages Received': ['Messages', 'Recv'],
    'Bytes Sent': ['Bytes', 'Sent'],
    'Bytes Received': ['Bytes', 'Recv'],
};

/**
 * Made once and shared, since building a formatter costs far more than using it. It follows the
 * language of the environment.
 */
const numbers = new Intl.NumberFormat();

/**
 * Missing values become a dash, which keeps them apart from a counted 0. Strings pass unchanged,
 * and whatever has no rule of its own, such as true or an object, is shown as JSON.
 */
export function FormatValue(value: unknown): string {
    if (value === null || value === undefined) return '-';
    if (value instanceof Date) return value.toISOString();
    if (typeof value === 'number') return numbers.format(value);
    return typeof value === 'string' ? value : JSON.stringify(value);
}

function FormatLabel(key: string): string {
    // Splits where a small letter or digit meets a capital, then turns underscores into spaces:
    // 'recvBytes_total' becomes 'recv Bytes total'. A run of capitals stays together.
    const words = key
        .replace(/([a-z\d])([A-Z])/g, '$1 $2')
        .replace(/[_\s]+/g, ' ')
        .trim();
    // A key made only of underscores and spaces leaves no words, and gets a dash instead of an
    // empty label.
    return Capitalise(words) || '-';
}

/**
 * Once a step meets something that is not a record, the rest of the path yields undefined instead
 * of throwing.
 */
const GetStat = (stats: unknown, path: readonly string[]): unknown =>
    path.reduce((branch, key) => (isRecord(branch) ? branch[key] : undefined), stats);

/**
 * Sorted by character code, so the rows keep their places from one update to the next, whatever
 * order the counters were added in.
 */
const sortedEntries = (branch: unknown) => Object.entries(isRecord(branch) ? branch : {}).sort(([a], [b]) => (a < b ? -1 : 1));

function trafficOf(key: string, label: string, counters: [string, unknown][]): TrafficRow {
    // A count that is missing or not a number adds 0; otherwise a single NaN would spoil the whole
    // sum. Counters with Sent 3, none and 4 give 7.
    const sum = (direction: string) =>
        counters.reduce((total, [, counter]) => total + (Number(GetStat(counter, [direction])) || 0), 0);
    return { key, label, sent: sum('Sent'), recv: sum('Recv') };
}

/** All that the page lists, as the statistics stand now. */
export function BuildStatsFigures(stats: Stats) {
    const types = sortedEntries(stats.BACnetService);
    // The total is added up from the same entries that give the rows per type, so the two agree.
    const messageTypeTotals = trafficOf('', 'Total', types);
    const { sent, recv } = messageTypeTotals;
    const counter = (label: string, value: unknown, description: string) => ({ label, value: FormatValue(value), description });
    return {
        generalCounterRows: [
            counter('Total Messages Sent', sent, 'All outbound BACnet messages recorded in the current session.'),
            counter('Total Messages Received', recv, 'All inbound BACnet messages recorded in the current session.'),
            counter('Total Actions', sent, 'Outbound actions initiated by the Brindor network layer.'),
            counter('Total Processed Messages', recv, 'Inbound messages processed by the Brindor network layer.'),
            ...sortedEntries(stats.General).map(([key, value]) =>
                counter(FormatLabel(key), value, 'Stack-provided general counter.'),
            ),
        ],
        messageTypeStats: types.map(type => trafficOf(type[0], MESSAGE_TYPE_LABELS.get(type[0]) ?? FormatLabel(type[0]), [type])),
        messageTypeTotals,
        networkKeyStats: sortedEntries(stats)
            .filter(([key]) => key.startsWith(NETWORK_KEY_PREFIX))
            .map(([key, branch]) =>
                trafficOf(key, key.slice(NETWORK_KEY_PREFIX.length), sortedEntries(GetStat(branch, ['BACnetService']))),
            ),
        transportCounterRows: Object.entries(TRANSPORT_COUNTERS).map(([label, path]) => ({
            label,
            values: TRANSPORT_NETWORK_TYPES.map(type => GetStat(stats, [type, ...path])),
        })),
    };
}

/** Without `Telemetry`: its copy of the devices' properties comes to many millions of characters. */
export const RawStats = (stats: Stats): string => JSON.stringify({ ...stats, Telemetry: undefined }, null, 2);
