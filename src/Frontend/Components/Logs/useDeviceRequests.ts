import { ref, shallowRef } from 'vue';
import { IsUnsent } from '../../../Common/Outcomes';
import type { BACnetJSONPacket } from '../../../Common/Packet';
import type { Task, TaskParameters } from '../../../Common/Tasks';
import { useChannel } from '../../../PageCommon/useChannel';
import { NOT_TAKEN, SendBACnetAction } from '../../BACnetActions/Senders';
import { EventNames, MessageChannels } from '../../bridge';
import { useRequestsOnShow } from '../../stores/RequestsOnShow';

/** Ends a reading; its message is for the user. */
export class ReadFailure extends Error {}

export interface StatusMessage {
    text: string;
    tone: 'info' | 'warning' | 'danger';
}

/**
 * For a dialog that asks a device one thing after another. The client ends every request with a reply or a failed result, so
 * there is no timer here. A reading that the dialog's closing interrupts simply never goes on.
 */
export function useDeviceRequests(reference: string) {
    const busy = ref(false);
    const message = shallowRef<StatusMessage>();
    let pending: { requestId: string; resolve(reply: BACnetJSONPacket): void; reject(failure: ReadFailure): void } | undefined;

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON, received => {
        if (!pending || received.requestId !== pending.requestId) return;
        const key = Object.keys(received).find((name): name is `/${string}` => name.startsWith('/'));
        pending.resolve((key && received[key]) || { BACnetPacket: {} });
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, ({ requestId, ok, outcome, reason = '' }) => {
        if (ok || requestId !== pending?.requestId) return;
        const saysAll = !IsUnsent(outcome) || outcome === 'noTurn';
        pending.reject(new ReadFailure(saysAll ? reason : `The request wasn't sent. ${reason}`.trim()));
    });

    useRequestsOnShow(({ _meta }) => _meta?.reference === reference);

    /** Answers whatever the device replies, a refusal too. */
    function Ask(action: Task['action'], parameters: TaskParameters): Promise<BACnetJSONPacket> {
        return new Promise((resolve, reject) => {
            const requestId = crypto.randomUUID();
            pending = { requestId, resolve, reject };
            const _meta = { reference, requestId, ...parameters._meta };
            if (!SendBACnetAction(action, { ...parameters, _meta }, reference)) reject(new ReadFailure(NOT_TAKEN));
        });
    }

    /** One reading at a time. */
    async function Run(reading: () => Promise<void>): Promise<void> {
        if (busy.value) return;
        busy.value = true;
        message.value = undefined;
        try {
            await reading();
        } catch (error) {
            if (!(error instanceof ReadFailure)) throw error;
            message.value = { text: error.message, tone: 'danger' };
        } finally {
            busy.value = false;
        }
    }

    return { busy, message, Ask, Run };
}
