/*
 * Composes the records that the different logs keep. Each record pairs a timestamp under tag 0
 * with its content under tag 1, and that content is a choice between a log status, a change of
 * time and what the log is there to record. The tag of the chosen alternative tells which it is.
 * Timestamp, status and the common run of values are defined once and shared.
 */
import { choice, inline, listOf, named, optional, sequence } from '../Codec/Constructed';
import { bitString, boolean, enumeration, nothing, real, signed, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import { dateTime, error } from './Common';
import { auditNotification, eventNotification } from './Notifications';
import { anyValue } from './Values';

const timestamp = tagged(0, dateTime);
/**
 * Has tag 0 like the timestamp, without a clash: the status stands inside the content under tag 1,
 * the timestamp beside it.
 */
const logStatus = tagged(0, bitString);

/** The values that a log can hold, tagged in a row from a first number on. */
const loggedValues = (first: number) => ({
    booleanValue: tagged(first, boolean),
    realValue: tagged(first + 1, real),
    enumeratedValue: tagged(first + 2, enumeration()),
    unsignedValue: tagged(first + 3, unsigned),
    signedValue: tagged(first + 4, signed),
    bitstringValue: tagged(first + 5, bitString),
    nullValue: tagged(first + 6, nothing),
    failure: tagged(first + 7, error),
});

/**
 * The status has tag 0, so the shared values start at 1 and fill 1 to 8; that leaves 9 and 10 for
 * the two members after them.
 */
export const logDatum = choice({
    logStatus,
    ...loggedValues(1),
    timeChange: tagged(9, real),
    anyValue: tagged(10, anyValue),
});

export const logRecord = named(
    'LogRecord',
    sequence({ timestamp, logDatum: tagged(1, logDatum), statusFlags: optional(tagged(2, bitString)) }),
);

/**
 * The inner choice has no status or time change, so its shared values start at 0, fill 0 to 7, and
 * anyValue follows at 8. A Real is therefore tagged 1 here but 2 in logDatum.
 */
export const logMultipleRecord = named(
    'LogMultipleRecord',
    sequence({
        timestamp,
        logData: tagged(
            1,
            choice({
                logStatus,
                logData: tagged(
                    1,
                    listOf(choice({ ...loggedValues(0), anyValue: tagged(8, anyValue) }), {
                        element: 'LogDatum',
                        uncounted: true,
                    }),
                ),
                timeChange: tagged(2, real),
            }),
        ),
    }),
);

export const eventLogRecord = named(
    'EventLogRecord',
    sequence({
        timestamp,
        logDatum: tagged(1, choice({ logStatus, notification: tagged(1, eventNotification), timeChange: tagged(2, real) })),
    }),
);

/**
 * Laid out like an event log's record, except that the choice is wrapped in inline.
 */
export const auditLogRecord = named(
    'AuditLogRecord',
    sequence({
        timestamp,
        logDatum: tagged(
            1,
            inline(choice({ logStatus, auditNotification: tagged(1, auditNotification), timeChange: tagged(2, real) })),
        ),
    }),
);
