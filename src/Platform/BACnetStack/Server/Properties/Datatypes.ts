/*
 * Converts values of each datatype to and from the flat arguments of its getter and setter. For a
 * read, `areas` allocates little-endian buffers, the getter fills them and `take` decodes the same
 * array by position, so the order in both has to agree. For a write, `give` spreads the value into
 * arguments and throws a `Refusal` where the callback couldn't carry it. The table's keys are also
 * part of the callback names, so renaming a key renames the functions by which the system
 * registers.
 */
import { textOf, utf8 } from '../../Codec/CharacterSets';
import {
    bitString,
    boolean,
    characterString,
    date,
    double,
    enumerated,
    octetString,
    real,
    signed,
    time,
    unsigned,
    type BACnetDate,
    type BACnetTime,
    type CharacterString,
} from '../../Codec/Primitives';
import type { Type, ValueOf } from '../../Codec/Type';
import { deviceObjectReference, objectPropertyReference, setpointReference } from '../../Types/Common';
import { scale } from '../../Types/Objects';
import { DEVICE } from '../Model/Device';
import { errorCodes, Refusal } from '../Model/Refusal';

/** How one datatype passes through its pair of typed callbacks. */
export interface CallbackDatatype<T> {
    readonly type: Type<T>;
    /** The getter's areas and counts, fresh for each call. */
    areas(): unknown[];
    /** What the getter has left in them. */
    take(areas: unknown[]): T;
    /** The setter's value arguments. */
    give(value: T): unknown[];
    /** The getter ends with an error-code area, by which it tells a failure from a value it doesn't hold. */
    constructed?: true;
}

/** Octets of a text or an octet string, and bits, that a getter may hand over. */
const LONGEST_OCTETS = 1476;
/**
 * Each bit takes a whole octet in its area, so this is the area's size as well.
 */
const LONGEST_BITS = 256;

const HIGHEST_U32 = 2 ** 32 - 1;
const LOWEST_I32 = -(2 ** 31);
const HIGHEST_I32 = 2 ** 31 - 1;

/**
 * Both bounds are allowed. The value comes back as a list of one, ready to be the arguments or to
 * be spread among others.
 */
function within(value: number, lowest: number, highest: number): number[] {
    if (value < lowest || value > highest) throw new Refusal(errorCodes.valueOutOfRange);
    return [value];
}

const UTF8 = 0;
const ISO_8859_1 = 5;

/** The setter knows two character sets; texts in the others reach it as UTF-8. */
function readable(text: CharacterString): CharacterString {
    // The comparison relies on ISO 8859-1 having the highest number accepted: 6 is refused, while
    // 1 to 4 go on to be converted.
    if (text.characterSet > ISO_8859_1) throw new Refusal(errorCodes.characterSetNotSupported);
    return text.characterSet === UTF8 || text.characterSet === ISO_8859_1 ? text : utf8(textOf(text));
}

/** One number in one area. */
function number(
    type: Type<number>,
    size: number,
    take: (area: Buffer) => number,
    give: (value: number) => unknown[] = value => [value],
): CallbackDatatype<number> {
    return { type, areas: () => [Buffer.alloc(size)], take: ([area]) => take(area as Buffer), give };
}

/** A counted run of octets, the count in an area of its own. */
function counted(areas: unknown[], longest: number): Buffer {
    // A count beyond the area is cut, so 2000 with room for 1476 gives 1476 octets. The result is
    // a view of the area, not a copy, which works because each read gets fresh areas.
    return (areas[0] as Buffer).subarray(0, Math.min((areas[1] as Buffer).readUInt32LE(0), longest));
}

/**
 * The data, its count and, as a plain number, the room that the getter has. The count starts at
 * zero, so a getter that doesn't set it hands over an empty value.
 */
const countedAreas = (longest: number) => [Buffer.alloc(longest), Buffer.alloc(4), longest];

const octetAreas = () => Array.from({ length: 4 }, () => Buffer.alloc(1));
const octetsOf = (areas: unknown[]) => areas.map(area => (area as Buffer)[0]!) as [number, number, number, number];

/**
 * `Enumerated` shares this conversion and differs only in its `type`.
 */
const unsignedInteger = number(
    unsigned,
    4,
    area => area.readUInt32LE(0),
    value => within(value, 0, HIGHEST_U32),
);

type ObjectPropertyReference = ValueOf<typeof objectPropertyReference>;

/**
 * Object type, instance, property, the flag for an index, and the index.
 */
const referenceAreas = () => [2, 4, 4, 1, 4].map(size => Buffer.alloc(size));

function takeReference(areas: unknown[]): ObjectPropertyReference {
    const [type, instance, property, useIndex, index] = areas as [Buffer, Buffer, Buffer, Buffer, Buffer];
    // The index counts only when its flag is set, which keeps index 0 apart from no index at all.
    return {
        objectIdentifier: { type: type.readUInt16LE(0), instance: instance.readUInt32LE(0) },
        propertyIdentifier: property.readUInt32LE(0),
        propertyArrayIndex: useIndex[0] === 0 ? undefined : index.readUInt32LE(0),
    };
}

/**
 * Gives the arguments in the order that `takeReference` reads: index 0 ends in `true, 0`, a
 * missing index in `false, 0`.
 */
function giveReference({ objectIdentifier, propertyIdentifier, propertyArrayIndex }: ObjectPropertyReference): unknown[] {
    const { type, instance } = objectIdentifier;
    return [type, instance, propertyIdentifier, propertyArrayIndex !== undefined, propertyArrayIndex ?? 0];
}

/** By the names that the callbacks carry: `GetPropertyReal`, `SetPropertyReal`. */
export const callbackDatatypes = {
    CharacterString: {
        type: characterString,
        // The character set comes after the three counted entries, hence `areas[3]` below. Left
        // untouched it is 0, which means UTF-8.
        areas: () => [...countedAreas(LONGEST_OCTETS), Buffer.alloc(1)],
        take: areas => ({ characterSet: (areas[3] as Buffer)[0]!, octets: counted(areas, LONGEST_OCTETS) }),
        give: value => {
            const { characterSet, octets } = readable(value);
            // The length is that of the octets after conversion, not the number of characters, so
            // it matches the buffer beside it.
            return [Buffer.from(octets), octets.length, characterSet];
        },
    } satisfies CallbackDatatype<CharacterString>,
    Real: number(real, 4, area => area.readFloatLE(0)),
    Bool: {
        type: boolean,
        areas: () => [Buffer.alloc(1)],
        take: ([area]) => (area as Buffer)[0] !== 0,
        give: value => [value],
    } satisfies CallbackDatatype<boolean>,
    Enumerated: { ...unsignedInteger, type: enumerated },
    Date: {
        type: date,
        areas: octetAreas,
        take: areas => {
            // The year stays an octet counted from 1900, as in `dateTimeOf`: 2024 is 124.
            const [year, month, day, weekday] = octetsOf(areas);
            return { year, month, day, weekday };
        },
        give: ({ year, month, day, weekday }) => [year, month, day, weekday],
    } satisfies CallbackDatatype<BACnetDate>,
    Double: number(double, 8, area => area.readDoubleLE(0)),
    OctetString: {
        type: octetString,
        areas: () => countedAreas(LONGEST_OCTETS),
        take: areas => counted(areas, LONGEST_OCTETS),
        give: value => [Buffer.from(value), value.length],
    } satisfies CallbackDatatype<Uint8Array>,
    SignedInteger: number(
        signed,
        4,
        area => area.readInt32LE(0),
        value => within(value, LOWEST_I32, HIGHEST_I32),
    ),
    Time: {
        type: time,
        areas: octetAreas,
        take: areas => {
            const [hour, minute, second, hundredths] = octetsOf(areas);
            return { hour, minute, second, hundredths };
        },
        give: ({ hour, minute, second, hundredths }) => [hour, minute, second, hundredths],
    } satisfies CallbackDatatype<BACnetTime>,
    UnsignedInteger: unsignedInteger,
    BitString: {
        type: bitString,
        areas: () => countedAreas(LONGEST_BITS),
        // Octets 1, 0, 2 with a count of 3 become true, false, true: whatever isn't zero is a set
        // bit.
        take: areas => [...counted(areas, LONGEST_BITS)].map(octet => octet !== 0),
        give: bits => [Buffer.from(bits.map(Number)), bits.length],
    } satisfies CallbackDatatype<boolean[]>,
    ObjectPropertyReference: {
        type: objectPropertyReference,
        constructed: true,
        areas: referenceAreas,
        take: takeReference,
        give: giveReference,
    } satisfies CallbackDatatype<ObjectPropertyReference>,
    SetpointReference: {
        type: setpointReference,
        constructed: true,
        areas: () => [Buffer.alloc(1), ...referenceAreas()],
        // With the leading flag split off, the rest starts at the object type, where
        // `takeReference` expects it.
        take: ([use, ...areas]) => ((use as Buffer)[0] === 0 ? {} : { setpointReference: takeReference(areas) }),
        // Without a reference there are still six arguments, so the index, priority and error code
        // that follow keep their places.
        give: ({ setpointReference: reference }) =>
            reference ? [true, ...giveReference(reference)] : [false, 0, 0, 0, false, 0],
    } satisfies CallbackDatatype<ValueOf<typeof setpointReference>>,
    Scale: {
        type: scale,
        constructed: true,
        areas: () => [Buffer.alloc(1), Buffer.alloc(4), Buffer.alloc(4)],
        take: areas => {
            const [choice, float, integer] = areas as [Buffer, Buffer, Buffer];
            // Only 1 chooses the integer; any other choice, an untouched 0 included, is read as a
            // float.
            return choice[0] === 1 ? { integerScale: integer.readInt32LE(0) } : { floatScale: float.readFloatLE(0) };
        },
        // Both choices fill three places, the unused one with 0: an integer scale of -2 gives `1,
        // 0, -2` and a float scale of 0.5 gives `0, 0.5, 0`.
        give: value =>
            'integerScale' in value ? [1, 0, ...within(value.integerScale, LOWEST_I32, HIGHEST_I32)] : [0, value.floatScale, 0],
    } satisfies CallbackDatatype<ValueOf<typeof scale>>,
    DeviceObjectReference: {
        type: deviceObjectReference,
        constructed: true,
        areas: () => [1, 4, 2, 4].map(size => Buffer.alloc(size)),
        // The getter hands over only the device's instance, so its type is filled in here.
        take: areas => {
            const [useDevice, device, type, instance] = areas as [Buffer, Buffer, Buffer, Buffer];
            return {
                deviceIdentifier: useDevice[0] === 0 ? undefined : { type: DEVICE, instance: device.readUInt32LE(0) },
                objectIdentifier: { type: type.readUInt16LE(0), instance: instance.readUInt32LE(0) },
            };
        },
        give: ({ deviceIdentifier, objectIdentifier: { type, instance } }) => {
            // The callback has no room for a reference to anything but a device there.
            if (deviceIdentifier && deviceIdentifier.type !== DEVICE) throw new Refusal(errorCodes.valueOutOfRange);
            return [deviceIdentifier !== undefined, deviceIdentifier?.instance ?? 0, type, instance];
        },
    } satisfies CallbackDatatype<ValueOf<typeof deviceObjectReference>>,
};

/**
 * A new entry in the table extends the callback names and the registration functions by itself.
 */
export type DatatypeName = keyof typeof callbackDatatypes;
