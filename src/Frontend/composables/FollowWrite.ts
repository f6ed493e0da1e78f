/*
 * Sends one write and follows its request by id until its time is up. The request is a reactive
 * record that results and replies from the client are entered into; toasts are shown from it, and
 * the caller gets the same record to watch. Listening begins before the write is sent, so an early
 * answer finds its listener.
 */
import { effectScope, shallowReactive } from 'vue';
import type { TaskParameters } from '../../Common/Tasks';
import { useChannel } from '../../PageCommon/useChannel';
import { NOT_TAKEN, SendBACnetAction } from '../BACnetActions/Senders';
import { EventNames, MessageChannels } from '../bridge';
import { NewRequest, TakeReply, TakeResult } from '../Common/Fates';
import { DescribeReply } from '../Common/Wording/ReplyText';
import type { CommandResultEntry } from '../Components/Commands/Results/CommandResultEntry';
import { Toasts } from '../stores/Toasts';
import { useChangeToasts } from './useChangeToasts';

/** For so long the client knows which request a late reply is for. */
const FOLLOWED_MS = 5 * 60_000;

/** Sends a write from outside the commands window, and tells its user how it went, wherever he is by then. */
export function SendFollowedWrite(parameters: TaskParameters, reference: string): CommandResultEntry {
    // Travels in `_meta` and comes back with results and replies; by it those of other requests
    // are passed over.
    const requestId = crypto.randomUUID();
    const action = EventNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY;
    const payload = { ...parameters, _meta: { reference, requestId } };
    const request = shallowReactive(NewRequest({ requestId, commandName: '', action, payload }));

    // It outlives the view that sends.
    const scope = effectScope(true);
    // What is set up inside belongs to this detached scope, not to the component that happens to
    // call.
    scope.run(() => {
        useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, result => {
            if (result.requestId !== requestId) return;
            TakeResult(request, result);
            // Only success is told here; what went wrong, or may have, is left to useChangeToasts.
            if (result.ok) Toasts.Show({ key: requestId, request, isFailure: false });
        });
        // The same id may be on the outgoing message too, so only an inbound one counts as the
        // reply.
        useChannel(MessageChannels, EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, message => {
            if (message.requestId === requestId && message.direction === 'inbound')
                TakeReply(request, DescribeReply(message, parameters));
        });
        useChangeToasts(() => [request]);
    });
    // Stops the following after 300,000 ms, whether or not an answer has come.
    setTimeout(() => scope.stop(), FOLLOWED_MS);

    const timeStamp = request.sentAt;
    // A write that isn't taken gets no result from the client, so one is entered here, and the
    // caller receives a request that has already ended.
    if (!SendBACnetAction(action, payload, reference))
        TakeResult(request, { requestId, ok: false, outcome: 'notTaken', reason: NOT_TAKEN, action, timeStamp });
    return request;
}
