import { BOUNDS, IsPresent } from '../../Common/taskParameters';
import { isRecord } from '../../Common/Unknown';
import { codec } from '../../Platform/BACnetStack';
import { Tag } from './BACnetTagEncoder';
import { EncodeEventParameters, EncodeFaultParameters } from './eventParameters';
import { EncodeDateList, EncodeDateRange, EncodeSpecialEvent, EncodeWeeklySchedule } from './scheduleValues';
import type { ValueRecord } from './valueChecks';
import { ApplicationPrimitive, Fail, IfPresent, Integer, OneOf } from './valueChecks';
import { ParseDate, ParseReference, ParseTime, Real, Text } from './valueChecks';

/** The values that the stack's typed write can't carry, from the records that the forms send. */

const FADE_TIME = { min: 100, max: 86400000 };
const LIGHTING_STEP = { min: 0.1, max: 100 };
const COLOR_STEP = { min: 1, max: 30000 };

export function EncodeLightingCommand(value: ValueRecord, path = 'Lighting command'): Uint8Array {
    return codec.encode(codec.lightingCommand, {
        operation: Integer(value.operation, `${path} operation`, BOUNDS.uint16),
        targetLevel: IfPresent(Real, value.targetLevel, `${path} target level`, { min: 0, max: 100 }),
        rampRate: IfPresent(Real, value.rampRate, `${path} ramp rate`, LIGHTING_STEP),
        stepIncrement: IfPresent(Real, value.stepIncrement, `${path} step increment`, LIGHTING_STEP),
        fadeTime: IfPresent(Integer, value.fadeTime, `${path} fade time`, FADE_TIME),
        priority: IfPresent(Integer, value.priority, `${path} priority`, BOUNDS.priority),
    });
}

function xyColor(x: unknown, y: unknown, path: string) {
    const coordinate = { min: 0, max: 1 };
    return { xCoordinate: Real(x, `${path} x`, coordinate), yCoordinate: Real(y, `${path} y`, coordinate) };
}

export function EncodeXyColor({ x, y }: ValueRecord, path = 'xy color'): Uint8Array {
    return codec.encode(codec.xyColor, xyColor(x, y, path));
}

function targetColor({ targetColorX: x, targetColorY: y }: ValueRecord, path: string) {
    if (IsPresent(x) !== IsPresent(y)) Fail(path, 'needs both x and y');
    return IsPresent(x) ? xyColor(x, y, path) : undefined;
}

export function EncodeColorCommand(value: ValueRecord, path = 'Color command'): Uint8Array {
    const temperaturePath = `${path} target color temperature`;
    return codec.encode(codec.colorCommand, {
        operation: Integer(value.operation, `${path} operation`, BOUNDS.uint16),
        targetColor: targetColor(value, `${path} target color`),
        targetColorTemperature: IfPresent(Integer, value.targetColorTemperature, temperaturePath, BOUNDS.uint32),
        fadeTime: IfPresent(Integer, value.fadeTime, `${path} fade time`, FADE_TIME),
        rampRate: IfPresent(Integer, value.rampRate, `${path} ramp rate`, COLOR_STEP),
        stepIncrement: IfPresent(Integer, value.stepIncrement, `${path} step increment`, COLOR_STEP),
    });
}

export function EncodeDateTime({ date, time }: ValueRecord, path = 'Date and time'): Uint8Array {
    return codec.encode(codec.dateTime, { date: ParseDate(date, `${path} date`), time: ParseTime(time, `${path} time`) });
}

export function EncodeDeviceObjectPropertyReference(value: ValueRecord, path = 'Reference'): Uint8Array {
    return codec.encode(codec.deviceObjectPropertyReference, ParseReference(value, path));
}

function ipAddress(value: unknown, path: string): Uint8Array {
    const parts = Text(value, path).trim().split('.');
    if (parts.length !== 4) Fail(path, 'must be an IPv4 address like 192.168.1.10');
    return Uint8Array.from(parts, (part, at) => Integer(part, `${path} octet ${at + 1}`, BOUNDS.uint8));
}

function host(value: ValueRecord, path: string): codec.ValueOf<typeof codec.hostNPort>['host'] {
    if (value.hostKind === 'none') return { none: null };
    if (value.hostKind === 'ipAddress') return { ipAddress: ipAddress(value.ipAddress, `${path} IP address`) };
    if (value.hostKind !== 'name') Fail(path, 'hostKind must be none, ipAddress or name');
    const namePath = `${path} host name`;
    return { name: codec.utf8(Text(value.hostName, namePath).trim() || Fail(namePath, 'must not be empty')) };
}

export function EncodeHostNPort(value: ValueRecord, path = 'Host and port'): Uint8Array {
    return codec.encode(codec.hostNPort, { host: host(value, path), port: Integer(value.port, `${path} port`, BOUNDS.uint16) });
}

export function EncodeTimerStateChangeValue(value: ValueRecord, path = 'State change value'): Uint8Array {
    if (value.kind === 'noValue') return Tag.Context.Null(0);
    if (value.kind === 'dateTime') return Tag.Constructed(2, EncodeDateTime(value, path));
    if (value.kind === 'primitive') return ApplicationPrimitive(value.dataType, value.value, path);
    return Fail(path, 'must be a value, no value, or a date and time');
}

const encoders: Record<string, (value: ValueRecord) => Uint8Array> = {
    lightingCommand: EncodeLightingCommand,
    colorCommand: EncodeColorCommand,
    xyColor: EncodeXyColor,
    dateRange: EncodeDateRange,
    dateTime: EncodeDateTime,
    deviceObjectPropertyReference: EncodeDeviceObjectPropertyReference,
    weeklySchedule: EncodeWeeklySchedule,
    specialEvent: EncodeSpecialEvent,
    dateList: EncodeDateList,
    hostNPort: EncodeHostNPort,
    eventParameters: EncodeEventParameters,
    faultParameters: EncodeFaultParameters,
    timerStateChangeValue: EncodeTimerStateChangeValue,
    applicationPrimitive: ({ dataType, value }) => ApplicationPrimitive(dataType, value, 'Value'),
};

export const CONSTRUCTED_VALUE_TYPES: readonly string[] = Object.keys(encoders);

/** The constructed choices of BACnetChannelValue. */
const channelValueTags = { lightingCommand: 0, xyColor: 1, colorCommand: 2 };

export function WrapAsChannelValue(valueType: unknown, encoded: Uint8Array): Uint8Array {
    const tagNumber =
        OneOf(channelValueTags, valueType) ??
        Fail('Channel value', 'only a lighting command, xy color or color command can be written to a Channel this way');
    return Tag.Constructed(tagNumber, encoded);
}

/** Throws a ValueError, or a RangeError for a number that a Real can't carry. */
export function EncodeConstructedValue(valueType: unknown, value: unknown, asChannelValue = false): Uint8Array {
    const encode = OneOf(encoders, valueType) ?? Fail('Value type', `must be one of ${CONSTRUCTED_VALUE_TYPES.join(', ')}`);
    const encoded = encode(isRecord(value) ? value : Fail('Value', 'must be an object'));
    return asChannelValue ? WrapAsChannelValue(valueType, encoded) : encoded;
}
