import { BOUNDS, IsFlagSet, MAX_FLOAT32 } from '../../Common/taskParameters';
import { codec } from '../../Platform/BACnetStack';
import { Tag } from './BACnetTagEncoder';
import type { ValueRecord } from './valueChecks';
import { Decimal, Fail, FieldsOf, Integer, OneOf, ParseBits, ParseReference, Real } from './valueChecks';

/** BACnetEventParameter and BACnetFaultParameter, for the algorithms that have a form. */

type NumberField = (value: unknown, path: string) => number;
type Algorithms<Choice> = Record<string, (value: ValueRecord, path: string) => Choice>;

const unsigned: NumberField = (value, path) => Integer(value, path, BOUNDS.uint32);
const signed: NumberField = (value, path) => Integer(value, path, BOUNDS.int32);
const real: NumberField = (value, path) => Real(value, path, { min: -MAX_FLOAT32, max: MAX_FLOAT32 });
const realFromZero: NumberField = (value, path) => Real(value, path, { min: 0, max: MAX_FLOAT32 });
const double: NumberField = (value, path) => Decimal(value, path, { min: -Number.MAX_VALUE, max: Number.MAX_VALUE });
const doubleFromZero: NumberField = (value, path) => Decimal(value, path, { min: 0, max: Number.MAX_VALUE });

/** From a list, or from one text with separators. */
function entriesOf(value: unknown, separator: RegExp, path: string): string[] {
    const all = Array.isArray(value) ? value.map(entry => String(entry ?? '')) : String(value ?? '').split(separator);
    const entries = all.filter(entry => entry !== '');
    return entries.length > 0 ? entries : Fail(path, 'must have at least one value');
}

function BitStringList(value: unknown, path: string): boolean[][] {
    return entriesOf(value, /[\s,]+/, path).map((entry, at) => ParseBits(entry, `${path} value ${at + 1}`));
}

function CharacterStringList(value: unknown, path: string) {
    return entriesOf(value, /\r?\n/, path).map(codec.utf8);
}

function StatusFlags(value: unknown): boolean[] {
    const { inAlarm, fault, overridden, outOfService } = FieldsOf(value);
    return [inAlarm, fault, overridden, outOfService].map(IsFlagSet);
}

const delayed = (value: ValueRecord, path: string) => ({ timeDelay: unsigned(value.timeDelay, `${path} time delay`) });

function range(value: ValueRecord, path: string, limit: NumberField) {
    return {
        ...delayed(value, path),
        lowLimit: limit(value.lowLimit, `${path} low limit`),
        highLimit: limit(value.highLimit, `${path} high limit`),
    };
}

function outOfRange(value: ValueRecord, path: string, limit: NumberField, deadband: NumberField) {
    return { ...range(value, path, limit), deadband: deadband(value.deadband, `${path} deadband`) };
}

const eventAlgorithms: Algorithms<codec.ValueOf<typeof codec.eventParameter>> = {
    'change-of-bitstring': (value, path) => ({
        changeOfBitstring: {
            ...delayed(value, path),
            bitmask: ParseBits(value.bitmask, `${path} bitmask`),
            listOfBitstringValues: BitStringList(value.alarmValues, `${path} alarm values`),
        },
    }),
    'change-of-value': (value, path) => ({
        changeOfValue: {
            ...delayed(value, path),
            covCriteria:
                value.covCriteria === 'bitmask'
                    ? { bitmask: ParseBits(value.bitmask, `${path} bitmask`) }
                    : { referencedPropertyIncrement: realFromZero(value.increment, `${path} increment`) },
        },
    }),
    'command-failure': (value, path) => ({
        commandFailure: {
            ...delayed(value, path),
            feedbackPropertyReference: ParseReference(value.reference, `${path} feedback reference`),
        },
    }),
    'floating-limit': (value, path) => ({
        floatingLimit: {
            ...delayed(value, path),
            setpointReference: ParseReference(value.reference, `${path} setpoint reference`),
            lowDiffLimit: realFromZero(value.lowDiffLimit, `${path} low difference limit`),
            highDiffLimit: realFromZero(value.highDiffLimit, `${path} high difference limit`),
            deadband: realFromZero(value.deadband, `${path} deadband`),
        },
    }),
    'out-of-range': (value, path) => ({ outOfRange: outOfRange(value, path, real, realFromZero) }),
    'buffer-ready': (value, path) => ({
        bufferReady: {
            notificationThreshold: unsigned(value.notificationThreshold, `${path} notification threshold`),
            previousNotificationCount: unsigned(value.previousNotificationCount, `${path} previous notification count`),
        },
    }),
    'unsigned-range': (value, path) => ({ unsignedRange: range(value, path, unsigned) }),
    'double-out-of-range': (value, path) => ({ doubleOutOfRange: outOfRange(value, path, double, doubleFromZero) }),
    'signed-out-of-range': (value, path) => ({ signedOutOfRange: outOfRange(value, path, signed, unsigned) }),
    'unsigned-out-of-range': (value, path) => ({ unsignedOutOfRange: outOfRange(value, path, unsigned, unsigned) }),
    'change-of-characterstring': (value, path) => ({
        changeOfCharacterstring: {
            ...delayed(value, path),
            listOfAlarmValues: CharacterStringList(value.alarmValues, `${path} alarm values`),
        },
    }),
    'change-of-status-flags': (value, path) => ({
        changeOfStatusFlags: { ...delayed(value, path), selectedFlags: StatusFlags(value.selectedFlags) },
    }),
    none: () => ({ none: null }),
};

const normalValues: Record<string, (value: unknown, path: string) => Uint8Array> = {
    real: (value, path) => Tag.Real(real(value, path)),
    unsigned: (value, path) => Tag.Unsigned(unsigned(value, path)),
    double: (value, path) => Tag.Double(double(value, path)),
    integer: (value, path) => Tag.Signed(signed(value, path)),
};

function NormalValue(kind: unknown, value: unknown, path: string): Uint8Array {
    return OneOf(normalValues, kind)?.(value, path) ?? Fail(path, 'value type must be real, unsigned, double or integer');
}

const faultAlgorithms: Algorithms<codec.ValueOf<typeof codec.faultParameter>> = {
    none: () => ({ none: null }),
    'fault-characterstring': (value, path) => ({
        faultCharacterstring: { listOfFaultValues: CharacterStringList(value.faultValues, `${path} fault values`) },
    }),
    'fault-status-flags': (value, path) => ({
        faultStatusFlags: { statusFlagsReference: ParseReference(value.reference, `${path} reference`) },
    }),
    'fault-out-of-range': (value, path) => ({
        faultOutOfRange: {
            minNormalValue: NormalValue(value.valueType, value.minNormalValue, `${path} minimum normal value`),
            maxNormalValue: NormalValue(value.valueType, value.maxNormalValue, `${path} maximum normal value`),
        },
    }),
    'fault-listed': (value, path) => ({
        faultListed: { faultListReference: ParseReference(value.reference, `${path} reference`) },
    }),
};

function chosen<Choice>(algorithms: Algorithms<Choice>, value: ValueRecord, path: string): Choice {
    const algorithm = OneOf(algorithms, value.algorithm);
    return algorithm ? algorithm(value, path) : Fail(path, `algorithm must be one of ${Object.keys(algorithms).join(', ')}`);
}

export function EncodeEventParameters(value: ValueRecord, path = 'Event parameters'): Uint8Array {
    return codec.encode(codec.eventParameter, chosen(eventAlgorithms, value, path));
}

export function EncodeFaultParameters(value: ValueRecord, path = 'Fault parameters'): Uint8Array {
    return codec.encode(codec.faultParameter, chosen(faultAlgorithms, value, path));
}
