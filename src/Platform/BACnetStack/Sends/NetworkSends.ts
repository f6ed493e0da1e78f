import { EncodeError } from '../Codec/DecodeError';
import { A6, A7, A7Local, flag, localBroadcast, made, octets, u16, u8, when, type Argument } from './Arguments';
import { networkMessage, send } from './Send';

/** Network numbers of two octets, and how many they are. */
function networks(
    order: 'bigEndian' | 'littleEndian',
): Argument<[networks: Uint8Array, count: number], { networkNumbers: number[] }> {
    return {
        count: 2,
        read(list, count) {
            const { octets: numbers } = octets('octets').read(list, u16('count').read(count).count * 2);
            const view = new DataView(numbers.buffer, numbers.byteOffset, numbers.length);
            return {
                networkNumbers: Array.from({ length: count }, (_, at) => view.getUint16(at * 2, order === 'littleEndian')),
            };
        },
    };
}

const networkNumber = u16('networkNumber');

/** Four areas side by side, one place in each for a row; the port infos are of any length. */
const routingTable: Argument<
    [networks: Uint8Array, portIds: Uint8Array, infoLengths: Uint8Array, infos: Uint8Array, infosLength: number, count: number],
    { portMappings: { connectedNetwork: number; portId: number; portInfo: Uint8Array }[] }
> = {
    count: 6,
    read(numbers, portIds, infoLengths, infos, infosLength, count) {
        const rows = u8('count').read(count).count;
        const { networkNumbers } = networks('littleEndian').read(numbers, rows);
        octets('portIds').read(portIds, rows);
        octets('infoLengths').read(infoLengths, rows);
        octets('infos').read(infos, infosLength);
        let end = 0;
        const portMappings = networkNumbers.map((connectedNetwork, row) => ({
            connectedNetwork,
            portId: portIds[row]!,
            portInfo: infos.subarray(end, (end += infoLengths[row]!)),
        }));
        if (end !== infos.length) throw new EncodeError('The port infos have other lengths.');
        return { portMappings };
    },
};

const LEARNED = 1;
const CONFIGURED = 3;

/** Every row names the arguments in the order in which callers pass them. */
export const networkSends = {
    SendWhoIsRouterToNetwork: networkMessage('whoIsRouterToNetwork', [
        made([u16('number'), flag('isUsed')], ({ number, isUsed }) => ({ networkNumber: isUsed ? number : undefined })),
        A7,
    ]),
    SendIAmRouterToNetwork: send([networks('bigEndian'), A7], false, ({ networkNumbers, to }, outbox) => {
        const announced = networkNumbers.length > 0 ? networkNumbers : (outbox.hosted.routedNetworks?.() ?? []);
        if (announced.length === 0) throw new EncodeError('No hosted device routes a network.');
        return outbox.sendNetworkMessage(to, 'iAmRouterToNetwork', { networkNumbers: [...announced] });
    }),
    SendICouldBeRouterToNetwork: networkMessage('iCouldBeRouterToNetwork', [networkNumber, u8('performanceIndex'), A7]),
    SendRejectMessageToNetwork: networkMessage('rejectMessageToNetwork', [u8('rejectReason'), networkNumber, A7]),
    SendRouterBusyToNetwork: networkMessage('routerBusyToNetwork', [networks('littleEndian'), localBroadcast]),
    SendRouterAvailableToNetwork: networkMessage('routerAvailableToNetwork', [networks('littleEndian'), A6]),
    SendInitializeRoutingTable: networkMessage('initializeRoutingTable', [routingTable, A7]),
    SendEstablishConnectionToNetwork: networkMessage('establishConnectionToNetwork', [networkNumber, u8('terminationTime'), A7]),
    SendDisconnectConnectionToNetwork: networkMessage('disconnectConnectionToNetwork', [networkNumber, A7]),
    SendWhatIsNetworkNumber: networkMessage('whatIsNetworkNumber', [A7Local]),
    SendNetworkNumberIs: send([networkNumber, u8('quality'), A7Local], false, ({ networkNumber, quality, to }, outbox) => {
        if (quality !== LEARNED && quality !== CONFIGURED) throw new EncodeError(`Quality ${quality} can not be announced.`);
        if (!outbox.hosted.routedNetworks?.().length) throw new EncodeError('No hosted device routes a network.');
        return outbox.sendNetworkMessage(to, 'networkNumberIs', { networkNumber, flag: quality === CONFIGURED ? 1 : 0 });
    }),
    SendUnknownNetworkLayerMessage: send(
        [u8('type'), when([u16('vendor')]), octets('data'), A7],
        false,
        ({ type, vendor, data, to }, outbox) => outbox.sendRawNetworkMessage(to, type, vendor, data),
    ),
};
