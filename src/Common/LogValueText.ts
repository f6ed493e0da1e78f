/*
 * Words one logged value as a single text, picking the form by the value's kind. A list of values
 * goes back through the same function for its members, so lists within lists come out flat, while
 * a notification is put together from whichever details it has.
 */
import type { LoggedNotification, LogValue } from './Records/LogRecords';

/**
 * The filter drops empty texts as well as false, so neither leaves a stray comma.
 */
const joined = (parts: (string | false)[]) => parts.filter(Boolean).join(', ');

function notificationText(value: LoggedNotification): string {
    const { initiatingDevice, eventObjectType, eventObjectInstance, eventType, notifyType, fromState, toState } = value;
    return `Event notification ${joined([
        initiatingDevice !== undefined && `from device ${initiatingDevice}`,
        eventObjectType !== undefined && `object ${eventObjectType}:${eventObjectInstance}`,
        eventType !== undefined && `event type ${eventType}`,
        notifyType !== undefined && `notify type ${notifyType}`,
        toState !== undefined && (fromState === undefined ? `to state ${toState}` : `state ${fromState} to ${toState}`),
    ])}`.trimEnd();
}

/** One logged value, for a table cell. */
export function LogValueText(value: LogValue): string {
    switch (value.kind) {
        case 'log-status': {
            const { logDisabled, bufferPurged, logInterrupted } = value;
            const flags = joined([
                logDisabled && 'log disabled',
                bufferPurged && 'buffer purged',
                logInterrupted && 'log interrupted',
            ]);
            return `Log status: ${flags || 'running'}`;
        }
        case 'boolean':
        case 'unsigned':
        case 'integer':
        case 'real':
            return String(value.value);
        case 'enumerated':
            return `${value.value} (enumerated)`;
        case 'bitstring':
            // The bits true, false, true read 101; no bits at all give an empty text, hence the
            // fallback.
            return value.bits.map(Number).join('') || '(empty)';
        case 'null':
            return 'Null';
        case 'failure':
            return `Failure: error class ${value.errorClass}, error code ${value.errorCode}`;
        case 'time-change':
            return `Clock changed by ${value.value} s`;
        case 'any':
            // Two hex digits make an octet: "0A1B" counts as 2.
            return `Value (${value.hex.length / 2} octets): ${value.hex}`;
        case 'values':
            return value.values.map(LogValueText).join(', ');
        case 'notification':
            return notificationText(value);
        default:
            return '';
    }
}
