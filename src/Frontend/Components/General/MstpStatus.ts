/*
 * Turns the loosely typed status of the MS/TP link into advice for the user and into rows for a
 * table. For the advice, factsOf first reduces the status to numbers and strings with defaults,
 * then the rules are tried in order, and each sees the advisories found before it. That order
 * therefore decides both what is shown first and what the later rules may conclude. The table
 * takes the status as it is and only sorts, labels and describes its fields.
 */
import { NameStations, RX_NO_TOKEN, STATION_TROUBLES } from '../../../Common/Records/Mstp';
import { Capitalise } from '../../../Common/TextTransforms';
import { isRecord } from '../../../Common/Unknown';
import type { Tone } from '../../../PageCommon/Kit';
import { STATUS_DESCRIPTIONS } from './MstpStatusDescriptions';

/** The status of the MS/TP link, as the client stores it once a second. */
export type MstpStatus = Record<string, unknown>;

export interface MstpAdvisory {
    key: string;
    tone: Tone;
    title: string;
    message: string;
    action: string;
}

/**
 * A section that is missing or not a record becomes an empty one, so callers can read its fields
 * without a check and fall back on their defaults.
 */
const section = (status: MstpStatus, name: string): Record<string, unknown> => (isRecord(status[name]) ? status[name] : {});

/**
 * A value that is no array gives the same empty string as an empty array, which is what the
 * station rules test for.
 */
const listed = (value: unknown) => (Array.isArray(value) ? value.join(', ') : '');

/**
 * The defaults keep a missing field from raising an alarm of its own. ThisStation falls back on -1
 * and not on 0, because 0 is a real address with advice of its own.
 */
function factsOf(status: MstpStatus) {
    const observed = section(status, 'observedSourceMacs');
    const [stats, running] = [section(status, 'stats'), section(status, 'runningVariables')];
    // The dot belongs to the name of this field; it is not a path into a section.
    const open = status['serial.ISOpen'];
    return {
        /** Undefined before the first status. */
        isOpen: open === undefined ? undefined : Number(open) === 1,
        recvBytes: Number(stats.recvBytes ?? 0),
        recvFrames: Number(stats.recvFrames ?? 0),
        sentFrames: Number(stats.sentFrames ?? 0),
        recvInvalidFrameLately: Number(stats.recvInvalidFrameLately ?? 0),
        SoleMaster: Number(running.SoleMaster ?? 0),
        hasToken: Number(running.hasToken ?? 0),
        ThisStation: Number(running.ThisStation ?? -1),
        observed: Number(observed.count ?? 0),
        shared: listed(observed.shared),
        keepingToken: listed(observed.keepingToken),
    };
}

/**
 * `before` holds the advisories of the rules further up, never those further down. Undefined
 * counts as not holding, which lets a rule return `facts.isOpen && …` while the port's state is
 * still unknown.
 */
interface Rule extends MstpAdvisory {
    holds(facts: ReturnType<typeof factsOf>, before: readonly MstpAdvisory[]): boolean | undefined;
}

const DISABLED: MstpAdvisory = {
    key: 'mstp-disabled',
    tone: 'info',
    title: 'Not connected through MS/TP',
    message: 'MS/TP diagnostics are inactive while the Brindor uses another network.',
    action: 'Choose MS/TP on the Connect page to start communication and runtime health checks.',
};

/** In the order in which they are shown. */
const rules: readonly Rule[] = [
    {
        key: 'serial-closed',
        tone: 'danger',
        title: 'Serial port is not open',
        message: 'MS/TP cannot communicate while the serial interface is closed.',
        action: 'Confirm the COM port on the Connect page, close any other app using the same port, then reconnect.',
        // The comparison with false leaves out undefined, so the time before the first status is
        // not reported as a closed port.
        holds: facts => facts.isOpen === false,
    },
    {
        key: 'no-rx-frames',
        tone: 'warning',
        title: 'No MS/TP messages received yet',
        message: 'MS/TP is connected but no inbound MS/TP frames have been detected.',
        action: 'Check wiring/polarity, baud-rate match, and ensure at least one other active master exists on the trunk.',
        // This holds whether or not anything has been sent. Together with the next rule it gives
        // two advisories on a bus that stays silent after a transmission.
        holds: facts => facts.isOpen && facts.recvFrames === 0,
    },
    {
        key: 'no-rx-bytes',
        tone: 'danger',
        title: 'No receive bytes detected',
        message: 'Frames are being sent but zero bytes were received from the bus.',
        action: 'Check RS-485 wiring polarity (A/B), ground/reference, termination, biasing, and matching baud rate.',
        // Silence counts as a fault only after something was sent: 5 frames sent and 0 bytes
        // received hold, 0 and 0 do not.
        holds: facts => facts.isOpen && facts.sentFrames > 0 && facts.recvBytes === 0,
    },
    {
        key: 'sole-master',
        tone: 'warning',
        title: 'Node reports SoleMaster',
        message: 'This station currently appears to be the only master on the trunk.',
        action: 'If other masters should exist, verify they are powered, at the same baud rate, and using unique MAC addresses.',
        holds: facts => facts.SoleMaster !== 0,
    },
    {
        key: 'invalid-frames',
        tone: 'warning',
        title: 'Invalid MS/TP frames detected',
        message: 'The stack is receiving frames that fail validation (CRC/format/length).',
        action: 'Check for noise, grounding/shielding issues, baud mismatch, and improper line termination.',
        // The recent count decides, not the total since the start, so old errors do not keep the
        // warning alive.
        holds: facts => facts.isOpen && facts.recvFrames > 0 && facts.recvInvalidFrameLately > 0,
    },
    {
        key: 'shared-mac',
        tone: 'warning',
        ...STATION_TROUBLES.shared,
        // The title, message and action come from the shared record; the addresses are put into
        // the message later, in MstpAdvisories.
        holds: facts => facts.shared !== '',
    },
    {
        key: 'kept-token',
        tone: 'warning',
        ...STATION_TROUBLES.keepingToken,
        holds: facts => facts.keepingToken !== '',
    },
    {
        key: 'rx-no-token',
        tone: 'info',
        ...RX_NO_TOKEN,
        // Bytes are enough here; no complete frame needs to have been received.
        holds: facts => facts.isOpen && facts.recvBytes > 0 && facts.hasToken === 0,
    },
    {
        key: 'mac-zero',
        tone: 'info',
        title: 'Local MAC address is 0',
        message: 'Address 0 is valid but can be reserved by site standards.',
        action: 'Use a non-zero unique MAC unless your installation standard requires address 0.',
        holds: facts => facts.ThisStation === 0,
    },
    {
        key: 'few-observed-source-macs',
        tone: 'warning',
        title: 'Few MS/TP source MACs observed',
        message: 'Only one or no source MAC addresses have been seen from received MS/TP traffic.',
        action: 'If more devices should be online, verify wiring, baud rate, and that peer masters are powered and configured correctly.',
        // A danger found further up explains the missing stations already, so this is then left
        // out; a mere warning does not suppress it. Rules with the tone danger must therefore stay
        // above this one.
        holds: (facts, before) =>
            facts.isOpen && facts.recvFrames > 0 && facts.observed <= 1 && !before.some(({ tone }) => tone === 'danger'),
    },
    {
        key: 'healthy',
        tone: 'success',
        title: 'No obvious MS/TP issues detected',
        message: 'MS/TP status looks active with no immediate warning indicators.',
        action: 'If discovery still fails, inspect the runtime values below and capture traffic with the MS/TP Wireshark capture.',
        // This has to stay last, since an empty `before` means "no other advice" only when all
        // other rules have been tried. An open port without any traffic is not called healthy
        // either.
        holds: (facts, before) => before.length === 0 && facts.isOpen && (facts.recvBytes > 0 || facts.sentFrames > 0),
    },
];

/**
 * Without a connection the status is not looked at. With one, a status that is still empty matches
 * no rule and gives an empty list.
 */
export function MstpAdvisories(status: MstpStatus, connected: boolean): MstpAdvisory[] {
    if (!connected) return [DISABLED];
    const facts = factsOf(status);
    // NameStations completes the message with the addresses from the facts: shared [7] arrives as
    // '7' and ends up in "at the MAC address 7."
    const advisory = (rule: Rule) => ({ ...rule, message: NameStations(rule.message, facts) });
    // The list found so far is handed to each rule, so the reduction cannot be replaced by a plain
    // filter.
    return rules.reduce<MstpAdvisory[]>((found, rule) => (rule.holds(facts, found) ? [...found, advisory(rule)] : found), []);
}

/**
 * The count is the length of the list itself, whereas the rule about few stations reads the
 * status's own `count` field. Without a list the result is 0 and 'None seen yet'.
 */
export function ObservedMacs(status: MstpStatus): { count: number; list: string } {
    const { list } = section(status, 'observedSourceMacs');
    const macs = Array.isArray(list) ? list : [];
    return { count: macs.length, list: listed(macs) || 'None seen yet' };
}

export interface StatusRow {
    /** The path from the status on; a heading has the section's name. */
    key: string;
    label: string;
    /** None for a heading. */
    value?: string;
    description?: string;
}

/**
 * Compares by character code and not by language, so capitals come first: 'SoleMaster' stands
 * before 'hasToken'. Equality needs no case, because the names within one object are distinct.
 */
const byCode = ([a]: [string, unknown], [b]: [string, unknown]) => (a < b ? -1 : 1);

function fieldRow(key: string, label: string, value: unknown): StatusRow {
    // The description is looked up by the full path. Without an entry, 'stats->sentFrames' gets a
    // general text that names 'sentFrames' alone.
    const description = STATUS_DESCRIPTIONS[key] ?? `MSTP status value for '${key.split('->').at(-1)}'.`;
    // Objects, arrays and null are shown as JSON, because String would turn an object into
    // '[object Object]'.
    return { key, label, value: typeof value === 'object' ? JSON.stringify(value) : String(value), description };
}

/** Every field under a heading for its section. */
export function StatusRows(status: MstpStatus): StatusRow[] {
    const entries = Object.entries(status).sort(byCode);
    const flat = entries.filter(([, value]) => !isRecord(value)).map(([key, value]) => fieldRow(key, key, value));
    // Each section gives its heading followed by its sorted fields; an empty section still shows
    // the heading. The section's name goes before the key, so equal field names in two sections
    // keep different keys.
    const sections = entries.flatMap(([name, fields]) => {
        if (!isRecord(fields)) return [];
        const rows = Object.entries(fields)
            .sort(byCode)
            .map(([key, value]) => fieldRow(`${name}->${key}`, key, value));
        return [{ key: name, label: Capitalise(name) }, ...rows];
    });
    // Fields outside any section come first under a heading of their own, which is left out when
    // there are none. An empty status thus gives no rows at all.
    return [...(flat.length > 0 ? [{ key: 'General', label: 'General' }] : []), ...flat, ...sections];
}
