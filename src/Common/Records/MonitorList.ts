import { PROPERTY } from '../../Enumerations/Identifiers';
import { isRecord } from '../Unknown';
import type { PropertyNode } from './Properties';

export const DEFAULT_POLLING_RATE = 10_000;
export const MIN_POLLING_RATE = 1000;
/** A day. A timer that is set for more than 24 days fires at once. */
export const MAX_POLLING_RATE = 86_400_000;
export const DEFAULT_USER_HEADING_KEYS: readonly number[] = [PROPERTY.OBJECT_NAME, PROPERTY.PRESENT_VALUE, PROPERTY.STATUS_FLAGS];

/** What "monitor_list.json" holds. */
export interface MonitorListRecord {
    /** In milliseconds. */
    pollingRate: number;
    /** The properties that are read of every watched object. */
    userHeadingKeys: readonly number[];
    monitoredNetworkKeys: readonly string[];
    /** Of our own devices that are watched: the device key that each had last, by network type and id. */
    hostedDeviceKeys: Readonly<Record<string, string>>;
}

/** Objects that are reached by another key from now on, by the one before. */
export type MovedKeys = Readonly<Record<string, string>>;

export interface LoadedMonitorList {
    settings: MonitorListRecord;
    /** For the user: why these are not the file's settings. */
    problem?: string;
}

const ANOTHER_ANSWERS = 'Another device answers at this address';

/**
 * In place of the value while another device has the address. It has no time: nobody has given it. What was read after `_provenAt`,
 * in milliseconds since 1970, may have been the other's already.
 */
export const AnsweredByAnother = (_provenAt?: number): PropertyNode => ({
    PropertyIdentifier: PROPERTY.PRESENT_VALUE,
    PropertyAccessError: { _text: ANOTHER_ANSWERS, _provenAt },
});

/** Nothing more is read until the device itself is back. */
export const IsAnsweredByAnother = (item: MonitorItem): boolean =>
    item[PROPERTY.PRESENT_VALUE]?.PropertyAccessError?._text === ANOTHER_ANSWERS;

/** One watched object by property identifier; null for a property that has not been read. */
export type MonitorItem = Record<string, PropertyNode | null>;
/** By object key, in the order of the list. */
export type MonitorListData = Record<string, MonitorItem>;

export const BuildDefaultSettings = (): MonitorListRecord => ({
    pollingRate: DEFAULT_POLLING_RATE,
    userHeadingKeys: [...DEFAULT_USER_HEADING_KEYS],
    monitoredNetworkKeys: [],
    hostedDeviceKeys: {},
});

const isIdentifier = (value: unknown) => /^\d{1,10}$/.test(String(value));

/** What a page or a file gives may hold anything. */
export const OnlyTexts = (given: object): Record<string, string> =>
    Object.fromEntries(Object.entries(given).filter((entry): entry is [string, string] => typeof entry[1] === 'string'));

/** Lays what a file or a window gave over a record. A field of no use keeps the record's value. */
export function MergeMonitorList(given: unknown, base = BuildDefaultSettings()): MonitorListRecord {
    const record = isRecord(given) ? given : {};
    const { pollingRate: rate, userHeadingKeys: headings, monitoredNetworkKeys: keys, hostedDeviceKeys: hosted } = record;
    return {
        pollingRate:
            typeof rate === 'number' && rate > 0
                ? Math.min(Math.max(rate, MIN_POLLING_RATE), MAX_POLLING_RATE)
                : base.pollingRate,
        userHeadingKeys: Array.isArray(headings) ? [...new Set(headings.filter(isIdentifier).map(Number))] : base.userHeadingKeys,
        monitoredNetworkKeys: Array.isArray(keys) ? keys.filter(key => typeof key === 'string') : base.monitoredNetworkKeys,
        hostedDeviceKeys: isRecord(hosted) ? OnlyTexts(hosted) : base.hostedDeviceKeys,
    };
}
