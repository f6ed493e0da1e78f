/*
 * Keeps a log of one referenced property, sampled at a fixed interval or whenever it changes
 * enough. `AddTrendLogObject` stores the reference and buffer size, but nothing is collected until
 * one of the two type setters has run. `collect` then ends whatever was going on and starts `poll`
 * or `watchChanges`, which look the property up and hand samples to the log; the log gets the same
 * `collect` as a callback. The state's `stop` is the single handle on running timers and watches.
 * `ReadTrendLogRecord` and `InsertTrendLogRecord` carry records out and back, so that a log can be
 * rebuilt.
 */
import { bitString, enumerated, unsigned } from '../../Codec/Primitives';
import { decode, encode } from '../../Codec/Type';
import { deviceObjectPropertyReference } from '../../Types/Common';
import { logDatum, logRecord } from '../../Types/Logs';
import { isBufferSize, Log, rowsOfLogs, savedLogEnable, writableOfLogs } from '../Logs/Log';
import { look, sampleOf, type Sample } from '../Logs/Samples';
import { areFlags, isWhole } from '../Model/Device';
import type { Cancel } from '../Model/Due';
import { properties } from '../Model/PropertyNumbers';
import { heldType, value, type At, type Building } from '../Properties/HeldType';
import { dateTimeOf } from '../Properties/LocalTime';
import { referenced, referenceOf, uninitialized, type Reference } from '../Properties/References';
import { hasChanged, ownIncrement, type Told } from '../Subscriptions/Subscriptions';

/** BACnetLoggingType. */
export const loggingTypes = { polled: 0, cov: 1, triggered: 2 } as const;

/**
 * `stop` must at all times end the collection that is running. `collect` replaces it as a whole,
 * so callers have to read it from the state when they need it and not keep an earlier one.
 */
interface TrendLog {
    readonly log: Log<Sample>;
    logged: Reference;
    /** Undefined until it is set for the first time. */
    loggingType: number | undefined;
    /** In hundredths of a second. */
    logInterval: number;
    /** Ends the collection that is going on. */
    stop: Cancel;
}

const TREND_LOG = 20;
const HIGHEST_U32 = 2 ** 32 - 1;
/**
 * Stands in where nothing runs, so that stopping needs no check.
 */
const idle: Cancel = () => {};

// Either way the first record comes with the next tick: the system may put older ones back before.

/** One record at once, then one for each interval that passes; after a long gap one, not all that it missed. */
function poll({ object, state, hosting }: At<TrendLog>): Cancel {
    const { due, transport } = hosting;
    // Hundredths become seconds, the unit of the elapsed time: 1000 gives 10.
    const interval = state.logInterval / 100;
    let next = transport.elapsed();
    const take = () => {
        const now = transport.elapsed();
        // Counting from the planned time keeps a late tick from shifting the rhythm: planned for
        // 10 and run at 11 with an interval of 10, the next is 20, not 21. After a gap, planned
        // for 20 and run at 7215, 30 has already passed, so the next is 7225.
        next = next + interval > now ? next + interval : now + interval;
        // Planned before recording on purpose. If the record makes the log call `collect`, `stop`
        // then finds this new timer and cancels it; planned afterwards, it would outlive the stop.
        cancel = due.at(next, take);
        // A failed look-up is recorded too, as an error in place of the value.
        state.log.record(sampleOf(look(object.device, state.logged, hosting)));
    };
    let cancel = due.at(next, take);
    // Reads `cancel` when called, since `take` replaces it each time.
    return () => cancel();
}

/** One record at once, then one for each change that a subscriber would be told. */
function watchChanges({ object: { device }, state, hosting }: At<TrendLog>): Cancel {
    const { due, changes } = hosting;
    const { objectIdentifier, propertyIdentifier } = state.logged;
    let told: Told | undefined;
    let isReported = false;
    let cancel = idle;
    const take = () => {
        // Cleared before the early returns; otherwise one failed look-up would block all later
        // reports.
        isReported = false;
        const object = referenced(device, state.logged);
        const now = look(device, state.logged, hosting);
        // Unlike polling, a missing object or an error leaves no record, and the last value told
        // stays the one to compare with.
        if (!object || 'error' in now) return;
        if (!hasChanged(now, told, ownIncrement({ object, property: propertyIdentifier }, hosting.reader))) return;
        // Moves on only with a record, so slow drift adds up: with a step of 1 after 21, the value
        // 21.9 is passed over and 22.5 is still measured from 21.
        told = now;
        state.log.record(sampleOf(now));
    };
    // Whoever reports a change may still be at work on the object.
    const report = () => {
        // Several reports before `take` runs, such as a value and its flags changing together,
        // lead to one look-up and at most one record.
        if (!isReported) cancel = due.in(0, take);
        isReported = true;
    };
    const stops = [propertyIdentifier, properties.statusFlags].map(property =>
        changes.watch(device, { ...objectIdentifier, property }, report),
    );
    // The first record takes the same path: nothing has been told yet.
    report();
    // The list is built when stopping, so it holds the timer planned last as well as both watches.
    return () => [cancel, ...stops].forEach(stop => stop());
}

/**
 * Safe to repeat after any change of settings, as the old collection ends first. A log that is
 * disabled or has no type yet ends up idle.
 */
function collect(at: At<TrendLog>): void {
    const { state } = at;
    state.stop();
    if (!state.log.isEnabled || state.loggingType === undefined) state.stop = idle;
    else state.stop = state.loggingType === loggingTypes.cov ? watchChanges(at) : poll(at);
}

/** Clause 12.25. */
export const trendLog = heldType<TrendLog>({
    type: TREND_LOG,
    begin(object, hosting) {
        // Tells the log how to write its own notes, such as being switched or cleared, in the
        // shape of a sample.
        const form = { type: logRecord, status: (logStatus: boolean[]): Sample => ({ logDatum: { logStatus } }) };
        // The callback refers to `state` while it is still being built, so it works only once this
        // assignment is complete.
        const state: TrendLog = {
            log: new Log(form, object, hosting, () => collect({ object, state, hosting })),
            logged: uninitialized,
            loggingType: undefined,
            logInterval: 0,
            stop: idle,
        };
        // Wrapped in a function because `collect` keeps replacing `stop`; the function itself
        // would be the idle one from the start.
        object.endings.push(() => state.stop());
        return state;
    },
    rows: {
        ...rowsOfLogs,
        [properties.logEnable]: savedLogEnable,
        [properties.logDeviceObjectProperty]: value(deviceObjectPropertyReference, ({ state }) => state.logged),
        [properties.loggingType]: value(enumerated, ({ state }) => state.loggingType ?? loggingTypes.polled),
        [properties.logInterval]: value(unsigned, ({ state }) => state.logInterval),
    },
    more: [properties.logDeviceObjectProperty, properties.logInterval],
    writable: writableOfLogs,
});

/** A record's time as the system keeps it while a log is rebuilt. */
const HUNDREDTHS = 100;
/** The datum's choice in a record. */
const NULL_VALUE = 7;

export function trendLogFunctions(building: Building) {
    /**
     * Records stay, and a log that has stopped when it was full stays so. The first setting is no change of the log's operation,
     * which would be a record of its own.
     */
    const set = (device: number, instance: number, loggingType: number, interval: number, isEnabled: boolean, stops: boolean) =>
        building.change(trendLog, device, instance, at => {
            const { log } = at.state;
            if (at.state.loggingType === undefined) Object.assign(log, { isEnabled, stopsWhenFull: stops });
            else log.set(isEnabled && !log.hasEnded(stops), stops);
            // Must come before `collect`, which reads both: on a first setting the type would
            // still be undefined and the log would stay idle.
            Object.assign(at.state, { loggingType, logInterval: interval });
            collect(at);
            return true;
        });
    return {
        AddTrendLogObject: (
            device: number,
            instance: number,
            loggedType: number,
            loggedInstance: number,
            property: number,
            useIndex: boolean,
            index: number,
            bufferSize: number,
            ..._reserved: unknown[]
        ): boolean => {
            // A reference that can't be formed, or an unfit buffer size, gives false before
            // anything is created.
            const logged = referenceOf([loggedType, loggedInstance, property, useIndex, index]);
            return (
                logged !== undefined &&
                isBufferSize(bufferSize) &&
                building.create(trendLog, device, instance, ({ state }) => {
                    state.logged = logged;
                    state.log.records.size = bufferSize;
                })
            );
        },

        SetTrendLogTypeToCOV: (
            device: number,
            type: number,
            instance: number,
            isEnabled: boolean,
            stopsWhenFull: boolean,
            ..._reserved: unknown[]
        ): boolean =>
            type === TREND_LOG &&
            areFlags(isEnabled, stopsWhenFull) &&
            set(device, instance, loggingTypes.cov, 0, isEnabled, stopsWhenFull),

        // The interval runs from 1 to 4294967295 hundredths. Zero is refused, as it would plan the
        // next sample for the very moment of the last.
        SetTrendLogTypeToPolled: (
            device: number,
            type: number,
            instance: number,
            isEnabled: boolean,
            stopsWhenFull: boolean,
            interval: number,
        ): boolean =>
            type === TREND_LOG &&
            areFlags(isEnabled, stopsWhenFull) &&
            isWhole(interval, HIGHEST_U32) &&
            interval > 0 &&
            set(device, instance, loggingTypes.polled, interval, isEnabled, stopsWhenFull),

        /** Without a record of this offset the datum's type stays as it was. */
        ReadTrendLogRecord: (
            device: number,
            instance: number,
            offset: number,
            timestampArea: Buffer,
            datumTypeArea: Buffer,
            datumArea: Buffer,
            datumLengthArea: Buffer,
            _datumSize: number,
            statusFlagsArea: Buffer,
            statusFlagsLengthArea: Buffer,
            _statusFlagsSize: number,
            moreArea: Buffer,
        ): boolean =>
            building.change(trendLog, device, instance, ({ state: { log } }) => {
                const { records } = log;
                // With five records the offsets 0 to 4 pass. An empty log has an upper limit of
                // -1, so none does.
                if (!isWhole(offset, records.count - 1)) return false;
                const record = decode(logRecord, records.item(offset));
                const datum = encode(logDatum, record.logDatum);
                // Rounding is needed because `BigInt` throws on a fraction, and 0.29 * 100 gives
                // 28.999999999999996.
                timestampArea.writeBigInt64LE(BigInt(Math.round(records.time(offset) * HUNDREDTHS)));
                // The upper four bits of the first octet are the context tag, which is the choice:
                // a Real starts with 0x2C, giving 2.
                datumTypeArea.writeUInt8(datum[0]! >> 4);
                // A Null has no content.
                datumLengthArea.writeUInt32LE('nullValue' in record.logDatum ? 0 : Buffer.from(datum).copy(datumArea));
                const statusFlags = record.statusFlags && Buffer.from(encode(bitString, record.statusFlags));
                // The length is what was copied; a record without flags reports 0 and leaves the
                // area alone.
                statusFlagsLengthArea.writeUInt32LE(statusFlags?.copy(statusFlagsArea) ?? 0);
                // Of five records, offset 3 gives 1 and offset 4 gives 0.
                moreArea.writeUInt8(Number(offset + 1 < records.count));
                return true;
            }),

        InsertTrendLogRecord: (
            device: number,
            instance: number,
            timestamp: bigint | number,
            datumType: number,
            datum: Uint8Array,
            datumLength: number,
            statusFlags: Uint8Array,
            statusFlagsLength: number,
        ): boolean =>
            building.change(trendLog, device, instance, ({ state: { log } }) => {
                const octets = datum.subarray(0, datumLength);
                const flags = statusFlags.subarray(0, statusFlagsLength);
                // The reverse of the reading above. A Null was handed out with length 0, so its
                // type alone has to restore it, and flags of length 0 become undefined again. The
                // record keeps its old time rather than the present one.
                return log.append(
                    {
                        logDatum: datumType === NULL_VALUE ? { nullValue: null } : decode(logDatum, octets),
                        statusFlags: flags.length > 0 ? decode(bitString, flags) : undefined,
                    },
                    dateTimeOf(Number(timestamp) / HUNDREDTHS),
                );
            }),
    };
}
