/** The callbacks through which the stack reads hosted properties. One that answers false has written nothing. */
import { isIPv4 } from 'node:net';
import { isRecord } from '../../../Common/Unknown';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { BACnetConstants } from '../../contracts';
import { StoredReference, type StoredReferenceValue } from '../objects/ObjectChecks';
import { IsOctetList, IsSetBit, IsWhole, MAX_UNSIGNED, UNSPECIFIED } from '../objects/ValueChecks';
import { FindProperty, GetDatabaseList, TraceCallback, type HostedProperty, type PropertyNumbers } from './HostedProperty';
import { IsLeftToStack, ServedValue, type ServedSources } from './ServedValues';
import { log } from './ServerLog';

/** Puts a value of the table into the stack's output areas. It takes the looser shapes of older files too. */
type Output<Areas extends unknown[]> = (value: unknown, at: HostedProperty, ...areas: Areas) => boolean;
/**
 * These areas follow the four identifying numbers in the callback's arguments, and CreateGetter
 * hands them over by position. The order of each tuple therefore has to stay that of the stack's
 * callback.
 */
type CountedAreas = [value: Buffer, valueElementCount: Buffer, maxElementCount: number];
type OctetAreas = [Buffer, Buffer, Buffer, Buffer];
type ReferenceAreas = [type: Buffer, instance: Buffer, property: Buffer, useIndex: Buffer, index: Buffer];

/**
 * Older files may hold numbers as text, which is read up to the first character that doesn't fit:
 * "21.5 C" gives 21.5.
 */
const decimal = (value: unknown) => (typeof value === 'number' ? value : parseFloat(String(value)));
/**
 * Cuts the fraction off rather than rounding: 12.9 and "12.9" both give 12. What can't be read as
 * a number becomes 0 through the last step, so a word is served as 0 and isn't declined.
 */
const whole = (value: unknown) => (typeof value === 'number' ? Math.trunc(value) : parseInt(String(value), 10)) || 0;

function decline(reason: string): false {
    log.debug(reason);
    return false;
}

/**
 * The range is checked first because writeUInt32LE throws on a number outside it. The write
 * answers the offset after its four octets, so the comparison only turns a finished write into
 * true.
 */
const unsigned: Output<[Buffer]> = (value, _at, area) =>
    IsWhole(whole(value), 0, MAX_UNSIGNED) && area.writeUInt32LE(whole(value)) > 0;
const signed: Output<[Buffer]> = (value, _at, area) =>
    IsWhole(whole(value), -(2 ** 31), 2 ** 31 - 1) && area.writeInt32LE(whole(value)) > 0;
/**
 * A boolean has to become 1 or 0 here: the parsing in whole would read both true and false as text
 * without digits and make them 0.
 */
const enumerated: Output<[Buffer]> = (value, at, area) => unsigned(typeof value === 'boolean' ? Number(value) : value, at, area);
const real: Output<[Buffer]> = (value, _at, area) => area.writeFloatLE(decimal(value)) > 0;
const double: Output<[Buffer]> = (value, _at, area) => area.writeDoubleLE(decimal(value)) > 0;
const boolean: Output<[Buffer]> = (value, _at, area) => area.writeUInt8(Number(value === 'true' || IsSetBit(value))) > 0;

/**
 * The smaller of the stack's limit and the area's real size: a limit of 50 on an area of 100 gives
 * 50. A negative limit leaves no room, and one that isn't a finite number leaves the area's length
 * to decide.
 */
const roomIn = (area: Buffer, max: number) => (Number.isFinite(max) ? Math.max(0, Math.min(max, area.length)) : area.length);

/** A text that is too long is cut between two characters. */
export function WriteUtf8CharacterString(text: string, area: Buffer, maxElementCount: number) {
    // Buffer.write never writes part of a character, so the length may stay below the room.
    // "abcdé" takes six octets; with room for five, four are written and the text counts as
    // truncated.
    const length = area.write(text, 0, roomIn(area, maxElementCount), 'utf8');
    return { length, truncated: length < Buffer.byteLength(text) };
}

/**
 * A text that had to be cut still answers true: the peer gets its beginning instead of an error,
 * and only the log tells of the loss.
 */
const characterString: Output<[...CountedAreas, encodingType: Buffer]> = (value, at, area, count, max, encodingType) => {
    const { length, truncated } = WriteUtf8CharacterString(String(value), area, max);
    count.writeUInt32LE(length);
    encodingType.writeUInt8(BACnetConstants.CHARACTER_SET_UTF8);
    if (truncated) {
        log.warn(
            `CharacterString for ${at.objectType} ${at.objectInstance} ${at.property} is longer than the stack's ${max} bytes; sent the first ${length}.`,
        );
    }
    return true;
};

/**
 * Copies what fits and reports the number that copy answers, so the count never exceeds what was
 * written. Unlike a text, a list that is cut leaves no warning.
 */
function writeCounted(octets: readonly number[] | Buffer, ...[area, count, max]: CountedAreas): true {
    count.writeUInt32LE(Buffer.from(octets).copy(area, 0, 0, roomIn(area, max)));
    return true;
}

/** Stored as dotted quads. */
const IPV4_PROPERTIES = new Set(['ip-address', 'ip-subnet-mask', 'ip-default-gateway', 'ip-dns-server']);
const isDottedQuad = (text: unknown) => typeof text === 'string' && text.split('.').length === 4;

/**
 * Addresses go out as four octets, whatever their stored form. Other properties may be stored as a
 * list of octets, as hexadecimal text or as plain text, and are tried in that order.
 */
const octetString: Output<CountedAreas> = (stored, { property }, ...areas) => {
    const isAddress = IPV4_PROPERTIES.has(property);
    if (!isAddress && IsOctetList(stored)) return writeCounted(stored, ...areas);
    // A list of addresses, such as that of the DNS servers, is served as one: its first dotted
    // quad. When it has none, its first element goes on to the checks below, which decline it with
    // a reason.
    const value: unknown = isAddress && Array.isArray(stored) ? (stored.find(isDottedQuad) ?? stored[0]) : stored;
    if (typeof value !== 'string') return decline(`GetPropertyOctetString - unsupported value shape for ${property}`);
    if (!isAddress) {
        // Only whole pairs of digits count as hexadecimal: "0x0A1B" becomes two octets. "0xABC"
        // has an odd digit, so it is sent as its five characters.
        const isHex = /^0x([\da-f]{2})*$/i.test(value);
        return writeCounted(isHex ? Buffer.from(value.slice(2), 'hex') : Buffer.from(value, 'latin1'), ...areas);
    }
    // The two checks differ only in what they log: a text without four parts isn't an address at
    // all, while one with four parts and a 256 among them has a bad octet.
    if (!isDottedQuad(value)) return decline(`GetPropertyOctetString - not a dotted-quad IPv4 address for ${property}: ${value}`);
    if (!isIPv4(value)) return decline(`GetPropertyOctetString - invalid octet in ${property}: ${value}`);
    // An address is sent whole or not at all. Without the test for room, writeCounted would cut it
    // and still answer true.
    return areas[2] >= 4 && writeCounted(value.split('.').map(Number), ...areas);
};

/**
 * Each bit takes an octet of its own and isn't packed: a text of four characters and a list of
 * four elements both give four octets. Spreading the value is what lets text and list share the
 * code.
 */
const bitString: Output<CountedAreas> = (value, _at, ...areas) =>
    (typeof value === 'string' || Array.isArray(value)) &&
    writeCounted(
        [...value].map(bit => Number(IsSetBit(bit))),
        ...areas,
    );

/** A date or a time, alone or as the half of a date-time record. */
function fourOctets(half: 'date' | 'time', names: readonly string[]): Output<OctetAreas> {
    return (value, _at, ...areas) => {
        // The Date getter takes the date half of a stored date-time record and the Time getter its
        // time half. A record without that half is read as the date or time itself.
        const record = isRecord(value) && isRecord(value[half]) ? value[half] : value;
        const octets = names.map(name => {
            const field = isRecord(record) ? record[name] : undefined;
            // BACnet counts years from 1900, so 2024 is sent as 124. An unspecified year is a
            // marker and not a number of years, so it must pass unchanged.
            return name === 'year' && typeof field === 'number' && field !== UNSPECIFIED ? field - 1900 : field;
        });
        // All four fields are checked before the first is written, so a record with a missing or
        // unfit field leaves every area untouched.
        if (!IsOctetList(octets)) return decline(`Property is not the correct format. dbValue: ${JSON.stringify(value)}`);
        octets.forEach((octet, position) => areas[position]?.writeUInt8(octet));
        return true;
    };
}

/**
 * A reference without a property means Present_Value. The index area is written as 0 when there is
 * no index, and the flag before it tells that 0 from a real index.
 */
function writeReference(reference: StoredReferenceValue, ...[type, instance, property, useIndex, index]: ReferenceAreas): true {
    type.writeUInt16LE(reference.objectType);
    instance.writeUInt32LE(reference.objectInstance);
    property.writeUInt32LE(reference.propertyIdentifier ?? PROPERTY.PRESENT_VALUE);
    useIndex.writeUInt8(Number(reference.arrayIndex !== undefined));
    index.writeUInt32LE(reference.arrayIndex ?? 0);
    return true;
}

const objectPropertyReference: Output<ReferenceAreas> = (value, _at, ...areas) => {
    const reference = StoredReference(value);
    return reference !== undefined && writeReference(reference, ...areas);
};

/**
 * No reference is a valid answer here, unlike in the getter above: the use flag becomes 0, the
 * other areas are filled with zeros, and the result is still true.
 */
const setpointReference: Output<[use: Buffer, ...ReferenceAreas]> = (value, _at, use, ...areas) => {
    const reference = StoredReference(value);
    use.writeUInt8(Number(reference !== undefined));
    return writeReference(reference ?? { objectType: 0, objectInstance: 0, propertyIdentifier: 0 }, ...areas);
};

const scale: Output<[Buffer, Buffer, Buffer]> = (value, _at, choice, float, integer) => {
    if (!isRecord(value) || (value.integer === undefined && value.float === undefined)) {
        return decline(`Scale is not the correct format. dbValue: ${JSON.stringify(value)}`);
    }
    // Integer wins when a record has both. The area that isn't chosen is zeroed, so no earlier
    // content stays in it: an integer of -2 writes choice 1, float 0 and integer -2.
    const isInteger = value.integer !== undefined;
    choice.writeUInt8(Number(isInteger));
    float.writeFloatLE(isInteger ? 0 : Number(value.float) || 0);
    integer.writeInt32LE(isInteger ? whole(value.integer) : 0);
    return true;
};

const deviceObjectReference: Output<[Buffer, Buffer, Buffer, Buffer]> = (value, _at, useDevice, device, type, instance) => {
    const reference = StoredReference(value);
    if (!reference) return false;
    // The flag tells a reference within the same device from one to another device. Device
    // instance 0 is valid, so the 0 written below can't show that by itself.
    useDevice.writeUInt8(Number(reference.deviceInstance !== undefined));
    device.writeUInt32LE(reference.deviceInstance ?? 0);
    type.writeUInt16LE(reference.objectType);
    instance.writeUInt32LE(reference.objectInstance);
    return true;
};

const OUTPUTS = {
    CharacterString: characterString,
    Real: real,
    Bool: boolean,
    Enumerated: enumerated,
    Date: fourOctets('date', ['year', 'month', 'day', 'weekday']),
    Double: double,
    OctetString: octetString,
    SignedInteger: signed,
    Time: fourOctets('time', ['hour', 'minute', 'second', 'hundredthSecond']),
    UnsignedInteger: unsigned,
    BitString: bitString,
    ObjectPropertyReference: objectPropertyReference,
    SetpointReference: setpointReference,
    Scale: scale,
    DeviceObjectReference: deviceObjectReference,
};

/** As the names of the stack's callbacks have them. */
export type Datatype = keyof typeof OUTPUTS;
export const DATATYPES = Object.keys(OUTPUTS) as Datatype[];

/**
 * Builds one callback for all properties of a datatype. Its arguments are the four identifying
 * numbers, the output areas, the flag and number of the array index, and for some getters an
 * error-code area.
 */
export function CreateGetter(datatype: Datatype, sources: ServedSources) {
    const output = OUTPUTS[datatype] as Output<unknown[]>;
    return (...values: unknown[]): boolean => {
        // The getters of constructed values end with an error-code area, which only a failure may touch.
        const end = values.length - (Buffer.isBuffer(values.at(-1)) ? 3 : 2);
        const numbers = values.slice(0, 4) as PropertyNumbers;
        // With one output area and no error code there are seven arguments, so end is 5: the area
        // is at 4, the flag at 5 and the index at 6. An error-code area makes it eight and leaves
        // end at 5.
        const at = FindProperty(sources.store, numbers, Boolean(values[end]), Number(values[end + 1]));
        if (IsLeftToStack(at)) return false;
        const isUnsigned = datatype === 'UnsignedInteger';
        // The stack asks that one with every message it sends.
        if (!isUnsigned) TraceCallback(`GetProperty${datatype}`, numbers, at);
        // Element 0 of any array is its size, an unsigned number whatever the elements are. It is
        // counted from the stored list, and a property that isn't a list gives undefined and so
        // false.
        const isSize = isUnsigned && at.index === 0;
        const value = isSize ? GetDatabaseList(at)?.length : ServedValue(at, datatype === 'Bool' ? 'isNULL' : 'value', sources);
        // Only undefined means that there is nothing to serve. A null goes on to the output
        // function, which decides by itself what to make of it.
        return value !== undefined && output(value, at, ...values.slice(4, end));
    };
}
