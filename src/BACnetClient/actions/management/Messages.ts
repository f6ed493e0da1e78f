import { BOUNDS } from '../../../Common/taskParameters';
import { BACnetConstants } from '../../contracts';
import { Addressed, AddressedOrBroadcast, ConfirmedAction, Counted, MISSING_KEY_OR_PROPERTIES } from '../frame';
import { UnconfirmedAction } from '../frame';
import type { TaskFields } from '../frame';

/** Text messages and private transfers. */

const MAX_PRIVATE_TRANSFER_PARAMETER_BYTES = 8192;
/** Of the message class and of the message. */
const CHARACTER_SETS = [BACnetConstants.CHARACTER_SET_UTF8, BACnetConstants.CHARACTER_SET_UTF8] as const;

function readTextMessage(fields: TaskFields) {
    fields.requireKey(MISSING_KEY_OR_PROPERTIES);
    const source = fields.optional('sourceDeviceInstance', BOUNDS.instance) ?? 0;
    const classNumber = fields.optional('messageClassUnsigned', BOUNDS.uint32) ?? 0;
    const priority = fields.optional('messagePriority', BOUNDS.uint8) ?? 0;
    const classText = fields.buffer('messageClassString', 'message parameters');
    const messageClass = [fields.isSet('useMessageClass'), classText.length === 0, classNumber, ...Counted(classText)] as const;
    return [source, ...messageClass, priority, ...Counted(fields.buffer('message', 'message parameters'))] as const;
}

export const SendConfirmedTextMessage = ConfirmedAction('SendConfirmedTextMessage', {
    read: readTextMessage,
    send: (stack, message, to, invokeId) =>
        stack.SendConfirmedTextMessage(invokeId, ...message, ...Addressed(to), ...CHARACTER_SETS),
});

export const SendUnconfirmedTextMessage = UnconfirmedAction('SendUnconfirmedTextMessage', {
    read: fields => ({ message: readTextMessage(fields), broadcast: fields.isSet('broadcast') }),
    send: (stack, { message, broadcast }, to) =>
        stack.SendUnconfirmedTextMessage(...message, ...AddressedOrBroadcast(to, broadcast), ...CHARACTER_SETS),
});

function ParsePrivateTransfer(fields: TaskFields) {
    return [
        fields.number('vendorId', BOUNDS.uint16),
        fields.number('serviceNumber', BOUNDS.uint32),
        ...Counted(fields.data('serviceParametersHex', MAX_PRIVATE_TRANSFER_PARAMETER_BYTES)),
    ] as const;
}

export const SendConfirmedPrivateTransfer = ConfirmedAction('SendConfirmedPrivateTransfer', {
    read: ParsePrivateTransfer,
    oversized: 'The ConfirmedPrivateTransfer',
    testTool: 'Sending a ConfirmedPrivateTransfer',
    send: (stack, values, to, invokeId) => stack.SendConfirmedPrivateTransfer(invokeId, ...values, ...Addressed(to)),
});

export const SendUnconfirmedPrivateTransfer = UnconfirmedAction('SendUnconfirmedPrivateTransfer', {
    read: ParsePrivateTransfer,
    oversized: 'The UnconfirmedPrivateTransfer',
    testTool: 'Sending an UnconfirmedPrivateTransfer',
    send: (stack, values, to, broadcast) =>
        stack.SendUnconfirmedPrivateTransfer(...values, ...AddressedOrBroadcast(to, broadcast)),
});
