import { DEFAULT_HOP_COUNT } from '../../../Common/RequestEnvelope';
import { BOUNDS, IsPresent, QuotedValue } from '../../../Common/taskParameters';
import { Addressed, AddressedOrBroadcast, ConfirmedAction, Counted, UnconfirmedAction } from '../frame';
import type { TaskFields } from '../frame';

/** Requests as the user has typed them, for a service without a page or to see how a device takes a malformed one. */

const MAX_RAW_SERVICE_BYTES = 8192;
const MAX_RAW_UNCONFIRMED_SERVICE_BYTES = 1480;
/** In the order of their numbers, clause 6.2.2. */
const NETWORK_PRIORITIES: readonly unknown[] = ['normal', 'urgent', 'critical', 'lifeSafety'];

export const SendRawConfirmedRequest = ConfirmedAction('SendRawConfirmedRequest', {
    read: fields => [
        fields.number('serviceChoice', BOUNDS.uint8),
        ...Counted(fields.data('serviceBytesHex', MAX_RAW_SERVICE_BYTES)),
    ],
    oversized: 'The raw confirmed request',
    testTool: 'Sending a raw confirmed request',
    send: (stack, request, to, invokeId) => stack.SendConfirmedRequestRaw(invokeId, ...request, ...Addressed(to)),
});

function networkPriority(fields: TaskFields): number {
    const name = fields.given.npduPriority;
    const priority = IsPresent(name) ? NETWORK_PRIORITIES.indexOf(name) : 0;
    if (priority < 0) fields.invalid(`npduPriority=${QuotedValue(name)} (expected normal, urgent, critical or lifeSafety)`);
    return priority;
}

export const SendRawUnconfirmedRequest = UnconfirmedAction('SendRawUnconfirmedRequest', {
    read: fields => ({
        choice: fields.number('serviceChoice', BOUNDS.uint8),
        hopCount: fields.optional('hopCount', BOUNDS.uint8) ?? DEFAULT_HOP_COUNT,
        priority: networkPriority(fields),
        octets: fields.data('serviceBytesHex', MAX_RAW_UNCONFIRMED_SERVICE_BYTES),
    }),
    oversized: 'The raw unconfirmed request',
    testTool: 'Sending a raw unconfirmed request',
    send: (stack, { choice, octets, priority, hopCount }, to, broadcast) =>
        stack.SendUnconfirmedRequestRaw(choice, ...Counted(octets), ...AddressedOrBroadcast(to, broadcast), priority, hopCount),
});
