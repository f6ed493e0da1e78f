import type { AnyProgressMessage } from '../../../Common/Records/Procedures';
import { useChannel } from '../../../PageCommon/useChannel';
import { ApplicationSettings, EventNames, MessageChannels } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { EscapeHtml } from '../../Common/Wording/EscapeHtml';
import { Join } from '../../Common/Wording/Words';
import { PARTLY_WRITTEN } from '../../Components/Properties/FileTransfers';
import { NotificationsInstance } from '../../stores/Notifications';
import { IsRequestOnShow } from '../../stores/RequestsOnShow';

const ENDS = {
    succeeded: { type: 'success', words: 'is complete' },
    cancelled: { type: 'warning', words: 'was cancelled' },
    failed: { type: 'error', words: 'failed' },
} as const;

function subjectOf(message: AnyProgressMessage): string {
    const file = 'fileInstance' in message ? `File ${message.fileInstance} of ` : '';
    return `The ${message.mode} of ${file}device ${message.deviceInstance}`;
}

function adviceOf(message: AnyProgressMessage): string {
    const { reason = '', warnings = [], status } = message;
    // A cancel is among the warnings too. The reason of a failed upload says by itself what is left on the device.
    const isSaid = warnings.some(warning => warning.startsWith(reason));
    const isCut = status === 'cancelled' && message.mode === 'upload' && message.deviceFileChanged;
    return Join([isSaid ? '' : reason, ...warnings, isCut ? PARTLY_WRITTEN : ''], ' ');
}

/** A backup, a restore or a transfer goes on when its page is left: its end must not pass unseen. */
export function useProcedureNotices(): void {
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, message => {
        const { status, requestId, procedureId, warnings = [], filePath } = message;
        if (status === 'running') return;
        const isOnShow = IsRequestOnShow({ _meta: { requestId } });
        if (isOnShow && status !== 'failed') return;

        const { type, words } = ENDS[status];
        const name = `procedure:${procedureId}`;
        const advice = adviceOf(message);
        NotificationsInstance.push(name, {
            type: type === 'success' && warnings.length > 0 ? 'warning' : type,
            heading: `${subjectOf(message)} ${words}`,
            advice,
            htmlDescription: true,
            fullDescription: [advice, `File: ${filePath}`].map(text => text && `<p>${EscapeHtml(text)}</p>`).join(''),
            isDismissable: true,
        });
        if (status === 'failed' && !isOnShow && ApplicationSettings.settings.showNotificationWindowOnError !== false)
            emitter.emit('notifications:openDrawer', { filterType: 'error', highlightName: name });
    });
}
