/** What one watched object's properties say. What has not been read is never taken for zero or for all clear. */
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { ObjectTypeDefinesProperty } from '../../Common/ObjectTypeProperties';
import { BitsOf, Datatype, DatatypeOf, Member, NumberOf, ValueMember, type PacketNode } from '../../Common/Packet';
import { type MonitorItem } from '../../Common/Records/MonitorList';
import { STATUS_FLAGS } from '../../Common/StatusFlags';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { FormatPropertyValueText } from '../../PageCommon/Values/PropertyValueFormatter';
import { AGE_UNKNOWN, AgeOf, ReadTime } from '../../PageCommon/Values/StaleValue';

/** Without the wrapper that a Channel's value has. */
export function ValueOf(item: MonitorItem | undefined, property: number): PacketNode | undefined {
    const value = item?.[property]?.PropertyValue;
    return Member(value, 'ChannelValue') ?? value;
}

const { UnsignedInteger, SignedInteger, Real, Double, Enumerated } = Datatype;
const NUMBER_DATATYPES: unknown[] = [UnsignedInteger, SignedInteger, Real, Double, Enumerated];
const WORD_VALUES = new Map(Object.entries({ active: 1, true: 1, on: 1, inactive: 0, false: 0, off: 0 }));

/** Of a value that is one finite number or one member of an enumeration. */
export function ExtractNumeric(value: PacketNode | undefined): number | undefined {
    const member = ValueMember(value);
    const number = member && !member.isList && NUMBER_DATATYPES.includes(DatatypeOf(member.node)) ? NumberOf(member.node) : NaN;
    return Number.isFinite(number) ? number : undefined;
}

/** The Present_Value as a graph can draw it. */
export function extractNumericValue(item: MonitorItem): number | null {
    const value = ValueOf(item, PROPERTY.PRESENT_VALUE);
    return ExtractNumeric(value) ?? WORD_VALUES.get(FormatPropertyValueText(value).toLowerCase()) ?? null;
}

/** When the device last gave the property, or refused it. */
export function ReadAt(item: MonitorItem, property: number | string): number | null {
    const node = item[property];
    return ReadTime((node?.PropertyValue ?? node?.PropertyAccessError)?.lastUpdated);
}

/** The time that a card's age counts from: its value's, and for an object that has none the device's latest answer. */
export function LastUpdatedOf(item: MonitorItem, networkKey: string): number | null {
    if (item[PROPERTY.PRESENT_VALUE]) return ReadAt(item, PROPERTY.PRESENT_VALUE);
    const type = networkKeyDecoder.GetObjectType(networkKey);
    if (PROPERTY.PRESENT_VALUE in item && type !== false && ObjectTypeDefinesProperty(type, PROPERTY.PRESENT_VALUE)) return null;
    return Math.max(0, ...Object.keys(item).map(property => ReadAt(item, property) ?? 0)) || null;
}

export function AgeText(lastUpdatedMs: number | null, now: number): string {
    if (!lastUpdatedMs) return '—';
    const age = AgeOf(lastUpdatedMs, now);
    if (age === Infinity) return AGE_UNKNOWN;
    const seconds = Math.max(0, Math.floor(age / 1000));
    const minutes = Math.round(seconds / 60);
    if (seconds < 60) return `${seconds}s ago`;
    return minutes < 60 ? `${minutes}m ago` : `${Math.round(minutes / 60)}h ago`;
}

const SLOW_ANSWER_MS = 3000;

/** Two polls have brought nothing new. */
export const IsOverdue = (lastUpdatedMs: number | null, now: number, pollingRateMs: number): boolean =>
    lastUpdatedMs !== null && AgeOf(lastUpdatedMs, now) > 2 * pollingRateMs + SLOW_ANSWER_MS;

/** The same for two reads of one value, and empty while there is none. */
export function ExtractPresentValueSignature(item: MonitorItem): string {
    const value = ValueOf(item, PROPERTY.PRESENT_VALUE);
    const { name, node } = ValueMember(value) ?? {};
    return value ? JSON.stringify([name, node?._text, node?._value]) : '';
}

export interface StatusFlags {
    inAlarm: boolean;
    fault: boolean;
    overridden: boolean;
    outOfService: boolean;
    anyActive: boolean;
    activeCount: number;
    /** Not read, refused or no bit string. */
    unknown: boolean;
}

export function StatusFlagsOf(item: MonitorItem): StatusFlags {
    const bits = BitsOf(ValueMember(ValueOf(item, PROPERTY.STATUS_FLAGS))?.node)?.slice(0, STATUS_FLAGS.length) ?? [];
    const [inAlarm = false, fault = false, overridden = false, outOfService = false] = bits;
    const activeCount = bits.filter(Boolean).length;
    return { inAlarm, fault, overridden, outOfService, anyActive: activeCount > 0, activeCount, unknown: bits.length === 0 };
}
