/*
 * Describes the content of the network-layer messages once, as layouts that read, write and show
 * it, and turns received content into a tree member. A lookup built at load leads from a message
 * type to its name; the name picks the layout and, capitalised, labels the member. The reader must
 * already stand behind the NPDU header, where readNpduHeader leaves it.
 */
import { DecodeError } from '../Codec/DecodeError';
import type { Reader } from '../Codec/Reader';
import type { TreeNode } from '../Codec/Type';
import { attribute, countedOctets, layout, list, octets, optional, unsigned, upperCamel, type Layout } from './Layout';

const networkNumber = attribute(2);
const networkNumbers = { networkNumbers: list('NetworkNumber', unsigned(2)) };
const portMapping = layout({
    connectedNetwork: unsigned(2),
    portId: unsigned(1),
    portInfo: countedOctets,
});
/**
 * One octet in front holds the number of mappings. Content with no octets at all reads as an empty
 * list, so an acknowledgement without a table still decodes.
 */
const routingTable = { portMappings: list('PortMapping', portMapping, true) };
/**
 * The position is the value on the wire, so the order is fixed: 2 shows as routerBusy, while 7
 * gets nameOf's unknown text.
 */
const rejectReasons = [
    'other',
    'notDirectlyConnected',
    'routerBusy',
    'unknownMessageType',
    'messageTooLong',
    'securityError',
    'addressingError',
];

/** The messages of the network layer (clause 6.4), each with its type and its content. */
export const networkMessages = {
    whoIsRouterToNetwork: { type: 0x00, ...layout({ networkNumber: optional(networkNumber) }) },
    iAmRouterToNetwork: { type: 0x01, ...layout(networkNumbers) },
    iCouldBeRouterToNetwork: { type: 0x02, ...layout({ networkNumber, performanceIndex: attribute(1) }) },
    rejectMessageToNetwork: { type: 0x03, ...layout({ rejectReason: attribute(1, rejectReasons), networkNumber }) },
    routerBusyToNetwork: { type: 0x04, ...layout(networkNumbers) },
    routerAvailableToNetwork: { type: 0x05, ...layout(networkNumbers) },
    initializeRoutingTable: { type: 0x06, ...layout(routingTable) },
    initializeRoutingTableAck: { type: 0x07, ...layout(routingTable) },
    establishConnectionToNetwork: { type: 0x08, ...layout({ networkNumber, terminationTime: attribute(1) }) },
    disconnectConnectionToNetwork: { type: 0x09, ...layout({ networkNumber }) },
    whatIsNetworkNumber: { type: 0x12, ...layout({}) },
    networkNumberIs: { type: 0x13, ...layout({ networkNumber, flag: attribute(1, ['learned', 'configured']) }) },
} as const;

export type NetworkMessageName = keyof typeof networkMessages;
export type NetworkMessageContent<N extends NetworkMessageName> = (typeof networkMessages)[N] extends Layout<infer T> ? T : never;

const names = new Map<number, NetworkMessageName>();
for (const [name, { type }] of Object.entries(networkMessages)) names.set(type, name as NetworkMessageName);

/**
 * With no octets left, data stays undefined and the shown node is empty.
 */
const unknownMessage = layout({ data: optional(octets()) });

/** The member of the NPDU that shows a message; what can't be read leaves it empty. */
export function showNetworkMessage(type: number, reader: Reader): TreeNode {
    const name = names.get(type);
    if (!name) return { UnknownNetworkMessage: unknownMessage.show(unknownMessage.read(reader)) };
    const message = networkMessages[name] as Layout<unknown>;
    try {
        return { [upperCamel(name)]: message.show(message.read(reader)) };
    } catch (error) {
        // Only a decoding failure becomes an empty member, which drops fields read before it;
        // other errors go on to the caller.
        if (!(error instanceof DecodeError)) throw error;
        return { [upperCamel(name)]: {} };
    }
}
