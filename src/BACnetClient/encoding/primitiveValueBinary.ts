import { BOUNDS, HexToOctets, IsDecimalNumber, IsIntegerInRange, IsUnsignedIntegerInRange } from '../../Common/taskParameters';
import type { Bounds } from '../../Common/taskParameters';
import { codec } from '../../Platform/BACnetStack';
import { DateOctets, TimeOctets } from '../../Common/DateTimeText';

/** Typed text to the raw octets that the stack takes for a primitive value in its packed lists; numbers are little-endian. */

export const BACNET_DATATYPE = {
    NULL: 0,
    BOOLEAN: 1,
    UNSIGNED: 2,
    SIGNED: 3,
    REAL: 4,
    DOUBLE: 5,
    OCTET_STRING: 6,
    CHARACTER_STRING: 7,
    BIT_STRING: 8,
    ENUMERATED: 9,
    DATE: 10,
    TIME: 11,
    OBJECT_IDENTIFIER: 12,
} as const;

export const MAX_PRIMITIVE_DATATYPE = BACNET_DATATYPE.OBJECT_IDENTIFIER;

export type PrimitiveValueResult = { ok: true; value: Uint8Array } | { ok: false; reason: string };

/** The octets, or the sentence that says why there are none. */
type Packer = (value: unknown) => Uint8Array | string;

/** A number that would become infinite or 0 in single precision is another number. */
export function IsFloat32Representable(value: number): boolean {
    const single = Math.fround(value);
    return Number.isFinite(single) && (single !== 0 || value === 0);
}

function AsText(value: unknown): string | undefined {
    return ['string', 'number', 'boolean'].includes(typeof value) ? String(value).trim() : undefined;
}

function written(length: number, write: (octets: Buffer) => unknown): Uint8Array {
    const octets = Buffer.alloc(length);
    write(octets);
    return octets;
}

function wholeNumber({ min, max }: Bounds, name: string): Packer {
    return value =>
        IsIntegerInRange(value, min, max)
            ? written(4, octets => octets.writeUInt32LE(Number(value) >>> 0))
            : `${name} must be a whole number from ${min} to ${max}.`;
}

function fromText(withoutText: string, pack: (text: string) => Uint8Array | string): Packer {
    return value => {
        const text = AsText(value);
        return text === undefined ? withoutText : pack(text);
    };
}

function EncodeOctetString(text: string): Uint8Array | string {
    return HexToOctets(text.replace(/^0?x/i, '')) ?? 'OctetString must be whole bytes of hex, for example x16A034B6.';
}

function EncodeBitString(text: string): Uint8Array | string {
    const digits = /^b?([01]*)$/i.exec(text)?.[1];
    if (digits === undefined) return 'BitString must be 0s and 1s, for example b10110001.';
    const bits = [...digits].map(digit => digit === '1');
    const { content } = codec.primitives.bitString;
    const writer = new codec.Writer();
    content.put(writer, bits, content.size(bits));
    return writer.finish();
}

function EncodeObjectIdentifier(text: string): Uint8Array | string {
    const [, type, instance] = /^(\d+)\s*[:,]\s*(\d+)$/.exec(text) ?? [];
    if (!IsUnsignedIntegerInRange(type, BOUNDS.objectType.max) || !IsUnsignedIntegerInRange(instance, BOUNDS.instance.max)) {
        return 'ObjectIdentifier must be type:instance, type 0-1023 and instance 0-4194303.';
    }
    return written(6, octets => octets.writeUInt32LE(Number(instance), octets.writeUInt16LE(Number(type))));
}

const packers: Record<number, Packer> = {
    [BACNET_DATATYPE.NULL]: value =>
        value == null || /^(null)?$/i.test(AsText(value) ?? '?') ? new Uint8Array() : 'A Null value takes no data.',
    [BACNET_DATATYPE.BOOLEAN](value) {
        const match = /^(?:(true|1)|false|0)$/i.exec(AsText(value) ?? '');
        return match ? Uint8Array.of(match[1] ? 1 : 0) : 'Boolean must be true or false.';
    },
    [BACNET_DATATYPE.UNSIGNED]: wholeNumber(BOUNDS.uint32, 'Value'),
    [BACNET_DATATYPE.SIGNED]: wholeNumber(BOUNDS.int32, 'Signed value'),
    [BACNET_DATATYPE.REAL]: value =>
        IsDecimalNumber(value) && IsFloat32Representable(Number(value))
            ? written(4, octets => octets.writeFloatLE(Number(value)))
            : 'Real must be a number within the 32-bit float range.',
    [BACNET_DATATYPE.DOUBLE]: value =>
        IsDecimalNumber(value) ? written(8, octets => octets.writeDoubleLE(Number(value))) : 'Double must be a finite number.',
    [BACNET_DATATYPE.OCTET_STRING]: fromText('OctetString must be hex text.', EncodeOctetString),
    [BACNET_DATATYPE.CHARACTER_STRING]: value =>
        typeof value === 'string' ? Buffer.from(value) : 'CharacterString must be text.',
    [BACNET_DATATYPE.BIT_STRING]: fromText('BitString must be text.', EncodeBitString),
    [BACNET_DATATYPE.ENUMERATED]: wholeNumber(BOUNDS.uint32, 'Value'),
    [BACNET_DATATYPE.DATE]: fromText('Date must be text.', DateOctets),
    [BACNET_DATATYPE.TIME]: fromText('Time must be text.', TimeOctets),
    [BACNET_DATATYPE.OBJECT_IDENTIFIER]: fromText('ObjectIdentifier must be text.', EncodeObjectIdentifier),
};

export function EncodePrimitiveValueBinary(datatype: number, value: unknown): PrimitiveValueResult {
    const packed =
        packers[datatype]?.(value) ??
        `Unsupported datatype ${datatype}: only primitive application datatypes 0 to 12 can be encoded.`;
    return typeof packed === 'string' ? { ok: false, reason: packed } : { ok: true, value: packed };
}
