import type { NotificationKind } from '../../Common/Settings';
import type { Tone } from '../../PageCommon/Kit';

interface FailureKind {
    /** In the menu that silences it. */
    label: string;
    severity: 'error' | 'warning';
    /** Without a `tone` it has that of its severity, with an undefined one none. */
    badge: { text: string; tone?: Tone; variant?: 'solid' };
}

/** The kinds of BACnet failure, in the order in which they are listed and saved. */
export const FAILURE_KINDS: Readonly<Record<NotificationKind, FailureKind>> = {
    bacnetTimeout: { label: 'Timeouts', severity: 'error', badge: { text: 'BACnet Timeout', tone: 'warning' } },
    bacnetReject: { label: 'Rejects', severity: 'error', badge: { text: 'BACnet Reject', tone: undefined } },
    bacnetAbort: {
        label: 'Aborts',
        // It often only says that the reply needs another way of asking.
        severity: 'warning',
        badge: { text: 'BACnet Abort', tone: 'danger', variant: 'solid' },
    },
    bacnetError: { label: 'Errors from devices', severity: 'error', badge: { text: 'BACnet Error' } },
};

export const IsFailureKind = (kind: string | undefined): kind is NotificationKind =>
    kind !== undefined && Object.hasOwn(FAILURE_KINDS, kind);
