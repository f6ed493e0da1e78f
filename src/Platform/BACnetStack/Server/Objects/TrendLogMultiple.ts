/*
 * Holds records of several columns that the system supplies ready-made, with no timer or watch of
 * its own. The object is created with a buffer size, then gets one reference per column, and after
 * that takes records as JSON text. The order of the references is the order of the columns, and a
 * record must have exactly as many values as there are references at that moment. A record is
 * either appended whole or refused.
 */
import { enumerated, unsigned } from '../../Codec/Primitives';
import type { ValueOf } from '../../Codec/Type';
import { deviceObjectPropertyReference } from '../../Types/Common';
import { logMultipleRecord } from '../../Types/Logs';
import { isBufferSize, Log, rowsOfLogs, writableOfLogs } from '../Logs/Log';
import { properties } from '../Model/PropertyNumbers';
import { heldType, value, values, type Building } from '../Properties/HeldType';
import { localTime } from '../Properties/LocalTime';
import { referenceOf, type Reference } from '../Properties/References';
import { loggingTypes } from './TrendLog';

type Content = Omit<ValueOf<typeof logMultipleRecord>, 'timestamp'>;
type Column = Extract<Content['logData'], { logData: unknown }>['logData'][number];

/**
 * An entry's place in `logged` is the place of its value in a record's data.
 */
interface TrendLogMultiple {
    readonly log: Log<Content>;
    readonly logged: Reference[];
}

const MOST_COLUMNS = 64;
const LOG_DATA = 1;

/** The columns' choices for numbers, by their context tag. */
const numberChoices: Readonly<Record<string, string>> = {
    1: 'realValue',
    2: 'enumeratedValue',
    3: 'unsignedValue',
    4: 'signedValue',
};

/** Clause 12.30. It collects nothing by itself: it holds what the system inserts. */
export const trendLogMultiple = heldType<TrendLogMultiple>({
    type: 27,
    begin(object, hosting) {
        const form = { type: logMultipleRecord, status: (logStatus: boolean[]): Content => ({ logData: { logStatus } }) };
        // No callback is passed, because there is no collection to start or stop when the log is
        // switched.
        const log = new Log<Content>(form, object, hosting);
        // Set directly, so the log accepts records from the start.
        log.isEnabled = true;
        return { log, logged: [] };
    },
    rows: {
        ...rowsOfLogs,
        [properties.logDeviceObjectProperty]: values(deviceObjectPropertyReference, ({ state }) => state.logged),
        [properties.loggingType]: value(enumerated, () => loggingTypes.triggered),
        [properties.logInterval]: value(unsigned, () => 0),
    },
    writable: writableOfLogs,
});

/** One column as the system hands it over: the context tag of its choice, and the number as text. */
function columnOf(given: unknown): Column | undefined {
    // The defaults let null and an empty object through to the check below, with an undefined tag.
    const [[tag, text] = [], ...more] = Object.entries(given ?? {}) as [string, unknown][];
    const choice = tag === undefined ? undefined : numberChoices[tag];
    // The number must come as text under a single known tag: `{"1":"20.5"}` becomes a `realValue`
    // of 20.5, while `{"1":20.5}`, a second key or the tag 9 gives undefined.
    if (!choice || more.length > 0 || typeof text !== 'string' || !Number.isFinite(parseFloat(text))) return undefined;
    return { [choice]: Number(text) } as Column;
}

export function trendLogMultipleFunctions(building: Building) {
    return {
        AddTrendLogMultipleObject: (device: number, instance: number, bufferSize: number): boolean =>
            isBufferSize(bufferSize) &&
            building.create(trendLogMultiple, device, instance, ({ state }) => {
                state.log.records.size = bufferSize;
            }),

        AddLoggedObjectToTrendLogMultiple: (
            device: number,
            instance: number,
            type: number,
            loggedInstance: number,
            property: number,
            useIndex: boolean,
            index: number,
            ..._reserved: unknown[]
        ): boolean =>
            building.change(trendLogMultiple, device, instance, ({ state: { logged } }) => {
                const reference = referenceOf([type, loggedInstance, property, useIndex, index]);
                // `push` returns the new length, so the comparison turns a successful addition
                // into true. With 64 columns present the length check fails first and nothing is
                // added.
                return reference !== undefined && logged.length < MOST_COLUMNS && logged.push(reference) > 0;
            }),

        /** In seconds since 1970-01-01 UTC; the data is a JSON text with one object for each column. */
        InsertTrendLogMultipleRecord: (
            device: number,
            instance: number,
            secondsUtc: bigint | number,
            datumType: number,
            data: Uint8Array,
            length: number,
        ): boolean =>
            building.change(trendLogMultiple, device, instance, ({ object, state: { log, logged }, hosting }) => {
                // Octets beyond `length` are ignored. Text that is not JSON throws here, before
                // the log is touched.
                const given: unknown = JSON.parse(Buffer.from(data.subarray(0, length)).toString());
                // With three references, an array of two or four values is refused, since values
                // are matched to columns by position alone.
                if (datumType !== LOG_DATA || !Array.isArray(given) || given.length !== logged.length) return false;
                const logData = given.map(columnOf).filter(column => column !== undefined);
                // A column that could not be read was filtered out, so a shorter list means that
                // the whole record is refused; keeping the rest would shift later values into the
                // wrong columns.
                if (logData.length < given.length) return false;
                // The seconds are UTC, whereas records carry the device's local time.
                return log.append({ logData: { logData } }, localTime(hosting.callbacks, object.device, Number(secondsUtc)));
            }),
    };
}
