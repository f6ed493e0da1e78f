/** Whom the frame of a task reaches, as the protocol layer puts it on its link. */
import { ActionBench, type ActionName } from '../../src/BACnetClient/actions/testing/ActionBench';
import type { NetworkTypeName } from '../../src/Common/NetworkKey';
import { NetworkOf } from '../../src/Common/Networks';
import type { Task } from '../../src/Common/Tasks';
import { readFrame } from '../../src/Platform/BACnetStack/Frame/Frame';
import { Wire } from '../../src/Platform/BACnetStack/testing/Wire';

const PORTS = { IP: 56, MSTP: 58, SC: 57 } as const;
const OWN_ADDRESSES = { IP: [10, 0, 0, 200, 0xba, 0xc0], MSTP: [99], SC: [2, 0, 0, 0, 0, 99] };

const hex = (octets: Uint8Array) => Buffer.from(octets).toString('hex').toUpperCase();

function stationText(octets: Buffer, network: NetworkTypeName): string {
    if (octets.every(octet => octet === 255) || /^F{8}/.test(hex(octets))) return 'everyone';
    if (network === 'SC') return hex(octets);
    return network === 'MSTP' ? String(octets[0]) : `${octets.subarray(0, 4).join('.')}:${octets.readUInt16BE(4)}`;
}

/** These leave a connected program with devices of its own only. A question to the same destination stands for them. */
const NOT_ON_THE_BENCH = /:Send(IAm|UnsubscribedUnconfirmedCOVNotification|NetworkNumberIs)$/;

/** As "everyone 5 / FF", or "10.0.0.1:47808 5 / 0A" for a device behind that router. */
export function ReachOf({ action, parameters }: Task, network: NetworkTypeName): string {
    const bench = new ActionBench();
    const { sent } = new Wire().join(bench.stack, Uint8Array.from(OWN_ADDRESSES[network]), PORTS[network]);
    const name = NOT_ON_THE_BENCH.test(action) ? 'SendInitializeRoutingTableQuery' : (action.split(':')[1] as ActionName);
    const { reason } = bench.run(name, parameters);
    const [frame] = sent;
    if (!frame) return `nobody: ${reason}`;
    const { sc, npdu } = readFrame(NetworkOf(network)!.typeNumber, frame.octets)!;
    const station = stationText(sc ? Buffer.from(sc.destination!) : frame.destination, network);
    const route = npdu?.destination && [npdu.destination.network, hex(npdu.destination.address)].filter(Boolean).join(' / ');
    return [station, route].filter(Boolean).join(' ');
}
