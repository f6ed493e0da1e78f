import { CertifiedDevice, ProcedureSubject } from '../../../Common/ProcedureWords';
import type { AnyProgressMessage } from '../../../Common/Records/Procedures';
import { AwaitsCertificate, type ScCertificateProgressMessage } from '../../../Common/Records/ScCertificates';
import { useChannel } from '../../../PageCommon/useChannel';
import { ApplicationSettings, EventNames, MessageChannels } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { EscapeHtml } from '../../../Common/EscapeHtml';
import { DescribeScCertificateFailure } from '../../Common/Wording/SCCertificateFailure';
import { Join } from '../../Common/Wording/Words';
import { PARTLY_WRITTEN } from '../../Components/Properties/FileTransfers';
import { useDeviceSettingsStore } from '../../stores/DeviceSettings';
import { NotificationsInstance } from '../../stores/Notifications';
import { IsRequestOnShow } from '../../stores/RequestsOnShow';

const ENDS = {
    succeeded: { type: 'success', words: 'is complete' },
    cancelled: { type: 'warning', words: 'was cancelled' },
    failed: { type: 'error', words: 'failed' },
} as const;

function adviceOf(message: AnyProgressMessage): string {
    const { reason = '', warnings = [], status } = message;
    // A cancel is among the warnings too. The reason of a failed upload says by itself what is left on the device.
    const isSaid = warnings.some(warning => warning.startsWith(reason));
    const isCut = status === 'cancelled' && message.mode === 'upload' && message.deviceFileChanged;
    return Join([isSaid ? '' : reason, ...warnings, isCut ? PARTLY_WRITTEN : ''], ' ');
}

interface End {
    name: string;
    requestId: string;
    status: keyof typeof ENDS;
    subject: string;
    advice: string;
    hasWarnings?: boolean;
    /** A line of the details. */
    more?: string;
}

function tellEnd({ name, requestId, status, subject, advice, hasWarnings, more = '' }: End): void {
    const isOnShow = IsRequestOnShow({ _meta: { requestId } });
    if (isOnShow && status !== 'failed') return;

    const { type, words } = ENDS[status];
    NotificationsInstance.push(name, {
        type: type === 'success' && hasWarnings ? 'warning' : type,
        heading: `${subject} ${words}`,
        advice,
        htmlDescription: true,
        fullDescription: [advice, more].map(text => text && `<p>${EscapeHtml(text)}</p>`).join(''),
        isDismissable: true,
    });
    if (status === 'failed' && !isOnShow && ApplicationSettings.settings.showNotificationWindowOnError !== false)
        emitter.emit('notifications:openDrawer', { filterType: 'error', highlightName: name });
}

function takeCertificateProgress(message: ScCertificateProgressMessage): void {
    const { requestId, networkKey, status, reason = '' } = message;
    const awaits = AwaitsCertificate(message);
    if (awaits !== undefined) useDeviceSettingsStore().setAwaitsCertificate(networkKey, awaits);
    const name = `certificate:${requestId}`;
    // That it waits to be signed is over, also when the page that shows its end has ended it.
    if (NotificationsInstance.list.has(name)) NotificationsInstance.remove(name);
    if (status === 'running') return;
    if (status !== 'waiting-for-signature') {
        const advice = status === 'failed' ? DescribeScCertificateFailure(message) : reason;
        tellEnd({ name, requestId, status, subject: ProcedureSubject(message), advice, hasWarnings: reason !== '' });
    } else if (!IsRequestOnShow({ _meta: { requestId } })) {
        NotificationsInstance.push(name, {
            type: 'warning',
            heading: `The new certificate of ${CertifiedDevice(message)} waits to be signed`,
            message: 'Its signing request is in the commands window, on the page BACnet/SC Certificates.',
            isDismissable: true,
        });
    }
}

/** All of these go on when their page is left: their end must not pass unseen, nor that one waits for its user. */
export function useProcedureNotices(): void {
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, message => {
        const { status, requestId, procedureId, warnings = [], filePath } = message;
        if (status === 'running') return;
        tellEnd({
            ...{
                name: `procedure:${procedureId}`,
                requestId,
                status,
                subject: ProcedureSubject(message),
                advice: adviceOf(message),
            },
            hasWarnings: warnings.length > 0,
            more: `File: ${filePath}`,
        });
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS, takeCertificateProgress);
}
