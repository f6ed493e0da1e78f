import { boolean, unsigned } from '../../Codec/Primitives';
import { encode, type Type } from '../../Codec/Type';
import type { Hosting } from '../Hosting';
import { areFlags, isWhole, type HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import { value, type Building, type HeldType, type Row } from '../Properties/HeldType';
import { dateTimeOf, localTime, secondsOf, type DateTime } from '../Properties/LocalTime';
import { RecordBuffer } from './RecordBuffer';

/** BACnetLogStatus. */
type LogStatus = [isDisabled: boolean, isPurged: boolean, isInterrupted: boolean];

/** How one type of log writes its records. */
export interface LogForm<Content> {
    readonly type: Type<Content & { timestamp: DateTime }>;
    status(flags: LogStatus): Content;
}

const DEFAULT_SIZE = 100;
/** An AuditLogQuery looks at all of them. */
const MOST_RECORDS = 10_000;
/** Log_Buffer is read with ReadRange alone, and a record that no APDU carries would end every reading there. */
const LONGEST_RECORD = 1400;

export function isBufferSize(size: unknown): boolean {
    return isWhole(size, MOST_RECORDS) && size > 0;
}

/** What the four types of log have in common (clauses 12.25, 12.27, 12.30 and 12.64). */
export class Log<Content> {
    readonly records = new RecordBuffer(DEFAULT_SIZE);
    isEnabled = false;
    stopsWhenFull = false;

    constructor(
        private readonly form: LogForm<Content>,
        private readonly object: HostedObject,
        private readonly hosting: Hosting,
        /** Hears when the log is enabled and disabled. */
        private readonly switched: () => void = () => {},
    ) {}

    /** Keeps a record while the log is enabled. */
    record(content: Content): void {
        if (!this.isEnabled) return;
        if (!this.hasEnded(this.stopsWhenFull)) return void this.append(content);
        this.set(false, true);
        this.hosting.changes.changed(this.object, properties.logEnable);
    }

    set(isEnabled: boolean, stopsWhenFull: boolean): void {
        const isSwitched = isEnabled !== this.isEnabled;
        if (isSwitched && isEnabled && this.hasEnded(stopsWhenFull)) throw new Refusal(errorCodes.logBufferFull);
        this.stopsWhenFull = stopsWhenFull;
        if (!isSwitched) return;
        this.isEnabled = isEnabled;
        this.append(this.form.status([!isEnabled, false, false]));
        this.switched();
    }

    clear(): void {
        this.records.clear();
        this.append(this.form.status([!this.isEnabled, true, false]));
    }

    append(content: Content, timestamp = this.now()): boolean {
        const record = encode(this.form.type, { timestamp, ...content });
        if (record.length > LONGEST_RECORD) {
            const { type, instance } = this.object.identifier;
            this.hosting.transport.log(`A record of ${record.length} octets is too long for log ${type}, ${instance}.`, 'info');
            return false;
        }
        this.records.append(record, secondsOf(timestamp)!);
        return true;
    }

    /** The last place of a log that stops when it is full is for the note that it has stopped. */
    hasEnded(stopsWhenFull: boolean): boolean {
        return stopsWhenFull && this.records.count >= this.records.size - 1;
    }

    /** Who reads by time goes on from the last record that came: those of one moment are a hundredth of a second apart. */
    private now(): DateTime {
        const { callbacks, transport } = this.hosting;
        const now = localTime(callbacks, this.object.device, transport.now());
        const { count } = this.records;
        const ahead = count > 0 ? this.records.time(count - 1) - secondsOf(now)! : -1;
        return ahead >= 0 && ahead < 1 ? dateTimeOf(this.records.time(count - 1) + 0.01) : now;
    }
}

/** Peers may always switch a log and clear it. */
export const writableOfLogs = [properties.logEnable, properties.recordCount];

/** Log_Enable of a log whose settings the system saves: what a peer has switched stays so after the next start. */
export const savedLogEnable: Row<{ readonly log: Log<unknown> }> = value(
    boolean,
    ({ state }) => state.log.isEnabled,
    (at, isEnabled) => {
        const { log } = at.state;
        log.set(isEnabled, log.stopsWhenFull);
        at.hosting.changedLists.note(at, properties.logEnable, () => [isEnabled]);
    },
);

/** Switches a log as a peer does, and gives it another size: the newest records that fit stay. */
export function setLog<Content>(
    building: Building,
    type: HeldType<{ log: Log<Content> }>,
    [device, instance, bufferSize, isEnabled]: [number, number, number, boolean],
): boolean {
    return (
        isBufferSize(bufferSize) &&
        areFlags(isEnabled) &&
        building.change(type, device, instance, ({ state: { log } }) => {
            log.records.size = bufferSize;
            log.set(isEnabled, log.stopsWhenFull);
            return true;
        })
    );
}

/** What the types of log serve alike. */
export const rowsOfLogs: Readonly<Record<number, Row<{ readonly log: Log<unknown> }>>> = {
    [properties.bufferSize]: value(unsigned, ({ state }) => state.log.records.size),
    [properties.logBuffer]: find => ({
        tableFirst: false,
        read() {
            throw new Refusal(errorCodes.readAccessDenied);
        },
        items: object => find(object).state.log.records,
    }),
    [properties.logEnable]: value(
        boolean,
        ({ state }) => state.log.isEnabled,
        ({ state: { log } }, isEnabled) => log.set(isEnabled, log.stopsWhenFull),
    ),
    [properties.recordCount]: value(
        unsigned,
        ({ state }) => state.log.records.count,
        ({ state }, count) => {
            if (count !== 0) throw new Refusal(errorCodes.valueOutOfRange);
            state.log.clear();
        },
    ),
    [properties.stopWhenFull]: value(boolean, ({ state }) => state.log.stopsWhenFull),
    [properties.totalRecordCount]: value(unsigned, ({ state }) => state.log.records.total),
};
