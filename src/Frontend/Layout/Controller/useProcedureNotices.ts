import { CertifiedDevice, ProcedureSubject, StartOf, type RunningProcedure } from '../../../Common/ProcedureWords';
import type { AnyProgressMessage } from '../../../Common/Records/Procedures';
import { AwaitsCertificate, type ScCertificateProgressMessage } from '../../../Common/Records/ScCertificates';
import { useChannel } from '../../../PageCommon/useChannel';
import { EventNames, MessageChannels } from '../../bridge';
import { EscapeHtml } from '../../../Common/EscapeHtml';
import { NewRequest, TakeProcedure } from '../../Common/Fates';
import { StationOf } from '../../Common/Values/Elements';
import { EndText } from '../../Common/Wording/ProcedureTexts';
import { NameOfProcedure } from '../../Common/Wording/RequestStates';
import { useDeviceSettingsStore } from '../../stores/DeviceSettings';
import { NotificationsInstance } from '../../stores/Notifications';
import { IsRequestOnShow } from '../../stores/RequestsOnShow';
import { Toasts } from '../../stores/Toasts';

const ENDS = {
    succeeded: { type: 'success', words: 'is complete' },
    cancelled: { type: 'warning', words: 'was cancelled' },
    failed: { type: 'error', words: 'failed' },
    partlyWritten: { type: 'error', words: 'has ended, and not all is written' },
    unanswered: { type: 'error', words: 'has ended, and no answer came' },
} as const;

/** `more` is a line of the details. */
function tellEnd(name: string, message: RunningProcedure, more = ''): void {
    const state = NameOfProcedure(message);
    if (!(state in ENDS)) return;
    const { type, words } = ENDS[state as keyof typeof ENDS];
    const { requestId } = message;
    if (type !== 'error' && IsRequestOnShow({ _meta: { requestId } })) return;

    const advice = EndText(message);
    NotificationsInstance.push(name, {
        // A success has nothing to tell but its warnings.
        type: type === 'success' && advice ? 'warning' : type,
        heading: `${ProcedureSubject(message)} ${words}`,
        advice,
        htmlDescription: true,
        fullDescription: [advice, more].map(text => text && `<p>${EscapeHtml(text)}</p>`).join(''),
        isDismissable: true,
    });
    if (type !== 'error') return;
    const request = NewRequest({ requestId, commandName: '', action: StartOf(message), payload: { ...message } });
    TakeProcedure(request, message);
    Toasts.Show({ key: requestId, request, isFailure: true });
}

/** A success makes good the earlier failures of the same on that device, or with that file of it. */
function takeProgress(message: AnyProgressMessage): void {
    const { mode, networkKey, deviceInstance, status, procedureId, filePath } = message;
    // Several devices may have the same number.
    const device = `${StationOf(networkKey)}/${deviceInstance}`;
    const subject = `procedure:${mode}:${device}:${'fileInstance' in message ? message.fileInstance : ''}:`;
    if (status === 'succeeded') {
        for (const [name, { type }] of NotificationsInstance.list)
            if (type === 'error' && name.startsWith(subject)) NotificationsInstance.remove(name);
    }
    tellEnd(subject + procedureId, message, `File: ${filePath}`);
}

function takeCertificateProgress(message: ScCertificateProgressMessage): void {
    const { requestId, networkKey, status } = message;
    const awaits = AwaitsCertificate(message);
    if (awaits !== undefined) useDeviceSettingsStore().setAwaitsCertificate(networkKey, awaits);
    const name = `certificate:${requestId}`;
    // That it waits to be signed is over, also when the page that shows its end has ended it.
    if (NotificationsInstance.list.has(name)) NotificationsInstance.remove(name);
    if (status !== 'waiting-for-signature') tellEnd(name, message);
    else if (!IsRequestOnShow({ _meta: { requestId } })) {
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
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, takeProgress);
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS, takeCertificateProgress);
}
