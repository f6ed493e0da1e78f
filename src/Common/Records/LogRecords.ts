/** The records of a log object's Log_Buffer, as they travel in a ReadRange-ACK under `DecodedLogRecords`. */

/** The shortest decimal of the REAL, or a Double. JSON has no number for "NaN", "Infinity" and "-Infinity": they travel as these texts. */
export type LoggedReal = number | string;

export interface LoggedNotification {
    kind: 'notification';
    initiatingDevice?: number;
    eventObjectType?: number;
    eventObjectInstance?: number;
    eventType?: number;
    notifyType?: number;
    fromState?: number;
    toState?: number;
}

export type LogValue =
    | { kind: 'log-status'; logDisabled: boolean; bufferPurged: boolean; logInterrupted: boolean }
    | { kind: 'boolean'; value: boolean }
    | { kind: 'real' | 'time-change'; value: LoggedReal }
    | { kind: 'enumerated' | 'unsigned' | 'integer'; value: number }
    | { kind: 'bitstring'; bits: boolean[] }
    | { kind: 'null' }
    | { kind: 'failure'; errorClass: number; errorCode: number }
    | { kind: 'any'; hex: string }
    | { kind: 'values'; values: LogValue[] }
    | LoggedNotification;

export interface LogRecord {
    /** "2024-03-05 14:07:09.00", with "*" for what is unspecified. */
    timestamp: string;
    datum: LogValue;
    statusFlags?: { inAlarm: boolean; fault: boolean; overridden: boolean; outOfService: boolean };
}

export interface ReadRangeRecords {
    recordType: 'log' | 'log-multiple' | 'event-log';
    objectType: number;
    objectInstance: number;
    /** As the device has sent it. */
    itemCount: number;
    records: LogRecord[];
    resultFlags?: { firstItem: boolean; lastItem: boolean; moreItems: boolean };
    firstSequenceNumber?: number;
}
