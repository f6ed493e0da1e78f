import { decodeApplicationValue, encodeApplicationValue, type ApplicationValue } from '../../Codec/ApplicationValue';
import { realText } from '../../Codec/Leaves';
import type { BACnetTime } from '../../Codec/Primitives';
import type { ValueOf } from '../../Codec/Type';
import type { dailySchedule } from '../../Types/Schedules';
import { hundredthsOfDay } from '../Model/Dates';
import { isWhole } from '../Model/Device';
import { errorCodes, Refusal } from '../Model/Refusal';
import { savedTime } from '../Properties/CalendarEntries';

/** A value of the system's calls: its datatype, and the value as a whole number or as a REAL. */
export type ValueArguments = [datatype: number, unsigned: number, real: number];
export type TimeValue = ValueOf<typeof dailySchedule>['daySchedule'][number];

export const NULL = encodeApplicationValue({ datatype: 0, value: null });
export const MOST_TIME_VALUES = 64;
const NULL_TYPE = 0;
const REAL = 4;
/** What the system saves: BOOLEAN, Unsigned, REAL, ENUMERATED. */
const savedDatatypes: readonly number[] = [1, 2, REAL, 9];
const HIGHEST_U32 = 2 ** 32 - 1;

export function isSavedDatatype(datatype: unknown): datatype is number {
    return savedDatatypes.includes(datatype as number);
}

/** Undefined when the arguments make no value. */
export function valueOf([datatype, whole, real]: ValueArguments): Uint8Array | undefined {
    if (datatype === NULL_TYPE) return NULL;
    if (!isSavedDatatype(datatype)) return undefined;
    if (datatype === REAL ? !Number.isFinite(Math.fround(real)) : !isWhole(whole, datatype === 1 ? 1 : HIGHEST_U32)) {
        return undefined;
    }
    const value = datatype === REAL ? real : datatype === 1 ? whole === 1 : whole;
    return encodeApplicationValue({ datatype, value } as ApplicationValue);
}

export const datatypeOf = (value: Uint8Array) => decodeApplicationValue(value).datatype;

export function isTime({ hour, minute, second, hundredths }: BACnetTime): boolean {
    return isWhole(hour, 23) && isWhole(minute, 59) && isWhole(second, 59) && isWhole(hundredths, 99);
}

/** Throws the refusal of what the system couldn't save, or what is of another datatype than the schedule's default. */
export function checkTimeValues(list: readonly TimeValue[], scheduleDefault: Uint8Array): void {
    if (list.length > MOST_TIME_VALUES) throw new Refusal(errorCodes.noSpaceToWriteProperty);
    for (const { time, value } of list) {
        if (!isTime(time)) throw new Refusal(errorCodes.valueOutOfRange);
        if (!fits(value, scheduleDefault)) throw new Refusal(errorCodes.invalidDataType);
        if (!isSavedNumber(value)) throw new Refusal(errorCodes.valueOutOfRange);
    }
}

/** Neither a REAL that is no number nor an Unsigned of more than 32 bits can be saved. */
function isSavedNumber(octets: Uint8Array): boolean {
    const { datatype, value } = decodeApplicationValue(octets);
    return typeof value !== 'number' || (datatype === REAL ? Number.isFinite(value) : value <= HIGHEST_U32);
}

export function fits(value: Uint8Array, scheduleDefault: Uint8Array): boolean {
    const datatype = datatypeOf(value);
    const wanted = datatypeOf(scheduleDefault);
    return datatype === NULL_TYPE || (wanted === NULL_TYPE ? isSavedDatatype(datatype) : datatype === wanted);
}

function savedValue(octets: Uint8Array): unknown {
    const { datatype, value } = decodeApplicationValue(octets);
    return datatype === REAL ? Number(realText(value)) : value;
}

/** The earliest first, as they are saved. */
export function savedTimeValues(list: readonly TimeValue[]) {
    return [...list]
        .sort((one, other) => hundredthsOfDay(one.time) - hundredthsOfDay(other.time))
        .map(({ time, value }) => ({ time: savedTime(time), value: savedValue(value) }));
}
