import { BOUNDS } from '../../../Common/taskParameters';
import { Addressed, AddressedOrBroadcast, Counted, Refuse, SILENT_SENDS_NOTHING, TargetOf, UnconfirmedAction } from '../frame';
import type { ActionRun, TaskFields } from '../frame';
import { NETWORK_NUMBER, ParseNetworkList, ParseRoutingTableEntries } from './routerMessageParameters';

/** The messages of the network layer (clause 6.4). They have no invoke id: an answer arrives like any other frame. */

const MAX_RAW_NETWORK_MESSAGE_BYTES = 1497;
/** BACnetNetworkNumberQuality, which the stack takes in place of the message's flag. */
const QUALITY_LEARNED = 1;
const QUALITY_CONFIGURED = 3;
const NONE = new Uint8Array();

const withoutRouter = (name: string) => `${name} failed. The stack may be built without router support.`;

function namedNetwork(fields: TaskFields, field: string): number {
    const { min, max } = NETWORK_NUMBER;
    return fields.number(field, { max }) || fields.invalid(`${field} must be ${min} to ${max}`);
}

function requireLocalNetwork({ fields, context }: ActionRun, refusal: string): void {
    if (TargetOf(fields.given.networkKey, context).destinationNetwork !== 0)
        Refuse(`${refusal}; send it on the local network only.`);
}

export const SendWhoIsRouterToNetwork = UnconfirmedAction('SendWhoIsRouterToNetwork', {
    read: fields => fields.part('useNetworkNumber', ['network', NETWORK_NUMBER]),
    send: (stack, [isNamed, network], to, broadcast) =>
        stack.SendWhoIsRouterToNetwork(network, isNamed, ...AddressedOrBroadcast(to, broadcast)),
});

/** The empty list stands for all networks that we route to. */
export const SendIAmRouterToNetwork = UnconfirmedAction('SendIAmRouterToNetwork', {
    read: fields => fields.isSet('broadcast'),
    send: (stack, broadcast, to) => stack.SendIAmRouterToNetwork(NONE, 0, ...AddressedOrBroadcast(to, broadcast)),
});

export const SendICouldBeRouterToNetwork = UnconfirmedAction('SendICouldBeRouterToNetwork', {
    read: fields => [namedNetwork(fields, 'networkNumber'), fields.number('performanceIndex', BOUNDS.uint8)],
    testTool: 'Sending I-Could-Be-Router-To-Network',
    send: (stack, offer, to, broadcast) => stack.SendICouldBeRouterToNetwork(...offer, ...AddressedOrBroadcast(to, broadcast)),
    failure: withoutRouter('SendICouldBeRouterToNetwork'),
});

export const SendRejectMessageToNetwork = UnconfirmedAction('SendRejectMessageToNetwork', {
    read: fields => [fields.number('rejectionReason', BOUNDS.uint8), fields.number('dnet', BOUNDS.uint16)],
    testTool: 'Sending Reject-Message-To-Network',
    send: (stack, rejection, to, broadcast) =>
        stack.SendRejectMessageToNetwork(...rejection, ...AddressedOrBroadcast(to, broadcast)),
    failure: withoutRouter('SendRejectMessageToNetwork'),
});

/** Always a local broadcast: the key only chooses the link. */
export const SendRouterBusyToNetwork = UnconfirmedAction('SendRouterBusyToNetwork', {
    read: ParseNetworkList,
    testTool: 'Sending Router-Busy-To-Network',
    send: (stack, networks, to) =>
        stack.SendRouterBusyToNetwork(...networks, ...Counted(to.connectionString), to.networkPortInstance),
    failure: withoutRouter('SendRouterBusyToNetwork'),
});

export const SendRouterAvailableToNetwork = UnconfirmedAction('SendRouterAvailableToNetwork', {
    read: ParseNetworkList,
    testTool: 'Sending Router-Available-To-Network',
    send: (stack, networks, to) => stack.SendRouterAvailableToNetwork(...networks, ...Addressed(to)),
    failure: withoutRouter('SendRouterAvailableToNetwork'),
});

export const SendInitializeRoutingTable = UnconfirmedAction('SendInitializeRoutingTable', {
    read: ParseRoutingTableEntries,
    testTool: 'Sending Initialize-Routing-Table',
    send: (stack, table, to, broadcast) => stack.SendInitializeRoutingTable(...table, ...AddressedOrBroadcast(to, broadcast)),
    failure: withoutRouter('SendInitializeRoutingTable'),
    // It changes a router for good, so the log keeps what was sent.
    sent: ([, , , , , count], { logger, task: { parameters } }) =>
        logger.info(
            `SendInitializeRoutingTable sent ${count} entries to ${parameters.networkKey}: ${JSON.stringify(parameters.entries)}`,
        ),
});

/** Clause 6.4.7: a table without entries asks for the router's own. */
export const SendInitializeRoutingTableQuery = UnconfirmedAction('SendInitializeRoutingTableQuery', {
    read() {},
    testTool: 'Sending Initialize-Routing-Table',
    send: (stack, _nothing, to, broadcast) =>
        stack.SendInitializeRoutingTable(NONE, NONE, NONE, NONE, 0, 0, ...AddressedOrBroadcast(to, broadcast)),
    failure: withoutRouter('SendInitializeRoutingTable'),
});

export const SendEstablishConnectionToNetwork = UnconfirmedAction('SendEstablishConnectionToNetwork', {
    read: fields => [namedNetwork(fields, 'dnet'), fields.number('terminationTime', BOUNDS.uint8)],
    testTool: 'Sending Establish-Connection-To-Network',
    send: (stack, connection, to, broadcast) =>
        stack.SendEstablishConnectionToNetwork(...connection, ...AddressedOrBroadcast(to, broadcast)),
    failure: withoutRouter('SendEstablishConnectionToNetwork'),
});

export const SendDisconnectConnectionToNetwork = UnconfirmedAction('SendDisconnectConnectionToNetwork', {
    read: fields => namedNetwork(fields, 'dnet'),
    testTool: 'Sending Disconnect-Connection-To-Network',
    send: (stack, network, to, broadcast) =>
        stack.SendDisconnectConnectionToNetwork(network, ...AddressedOrBroadcast(to, broadcast)),
    failure: withoutRouter('SendDisconnectConnectionToNetwork'),
});

export const SendWhatIsNetworkNumber = UnconfirmedAction('SendWhatIsNetworkNumber', {
    read: (_fields, run) =>
        requireLocalNetwork(
            run,
            'What-Is-Network-Number is never routed (135-2024 clause 6.4.19) and devices ignore one with a destination network',
        ),
    testTool: 'Sending What-Is-Network-Number',
    send: (stack, _nothing, to, broadcast) => stack.SendWhatIsNetworkNumber(...AddressedOrBroadcast(to, broadcast)),
});

export const SendNetworkNumberIs = UnconfirmedAction('SendNetworkNumberIs', {
    read(fields, run) {
        const network = namedNetwork(fields, 'networkNumber');
        const isConfigured = fields.number('networkNumberQuality', { max: 1 }) === 1;
        requireLocalNetwork(run, 'Network-Number-Is is never routed (135-2024 clause 6.4.20)');
        return [network, isConfigured ? QUALITY_CONFIGURED : QUALITY_LEARNED];
    },
    send: (stack, number, to, broadcast) => stack.SendNetworkNumberIs(...number, ...AddressedOrBroadcast(to, broadcast)),
    failure:
        'SendNetworkNumberIs failed. The stack sends Network-Number-Is only while the Brindor acts as a router, ' +
        `as it does when it hosts virtual devices; see the log for the stack's reason. ${SILENT_SENDS_NOTHING}`,
});

export const SendRawNetworkMessage = UnconfirmedAction('SendRawNetworkMessage', {
    read: fields => [
        fields.number('messageType', BOUNDS.uint8),
        ...fields.part('useVendorIdentifier', ['vendorIdentifier', BOUNDS.uint16]),
        ...Counted(fields.data('messageDataHex', MAX_RAW_NETWORK_MESSAGE_BYTES)),
    ],
    oversized: 'The raw network layer message',
    testTool: 'Sending a raw network layer message',
    send: (stack, message, to, broadcast) =>
        stack.SendUnknownNetworkLayerMessage(...message, ...AddressedOrBroadcast(to, broadcast)),
});
