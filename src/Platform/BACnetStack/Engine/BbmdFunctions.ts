/*
 * Lets the system manage the broadcast distribution table and the foreign device table of the
 * engine's BBMD. The functions check what the caller passes, then read or change the state that
 * `engine.bbmd` holds; they keep none of their own. An index is a position in the list as it is
 * now, so deleting an entry moves those behind it down by one.
 */
import { octetsOf } from './AddressGroups';
import type { Engine } from './Engine';

const IP_PORT = 56;
const NETWORK_PORT = 56;
const OBJECT_IDENTIFIER = 75;
const ADDRESS_LENGTH = 6;
const MASK_LENGTH = 4;

/**
 * False too when `octetsOf` yields nothing, as undefined equals no length.
 */
const has = (length: number, area: unknown, count: unknown) => octetsOf(area, count)?.length === length;

/** The system's calls for the own BBMD. Indices count from 0; the two Get functions answer the octets of the address, or 0. */
export function bbmdFunctions(engine: Engine) {
    const { bbmd } = engine;
    return {
        SetBBMD(device: number, port: number): boolean {
            // 56 is both the instance of the BACnet/IP port and the object type Network Port. A
            // device that serves no identifier for that object can't carry the BBMD.
            if (port !== IP_PORT || !engine.hosted.value(device, NETWORK_PORT, port, OBJECT_IDENTIFIER)) return false;
            if (bbmd.enable()) return true;
            engine.log('SetBBMD: a BBMD needs BACnet/IP connected on one adapter, with an address of its own.', 'error');
            return false;
        },

        // Both areas are copied, so the peer keeps its octets when the caller fills the buffers
        // anew.
        AddBDTEntry: (port: number, address: Uint8Array, addressLength: number, mask: Uint8Array, maskLength: number): boolean =>
            port === IP_PORT &&
            has(ADDRESS_LENGTH, address, addressLength) &&
            has(MASK_LENGTH, mask, maskLength) &&
            bbmd.addPeer({ address: Uint8Array.from(address), mask: Uint8Array.from(mask) }),

        GetBDTEntry(
            port: number,
            index: number,
            address: Uint8Array,
            addressLength: number,
            mask: Uint8Array,
            maskLength: number,
        ): number {
            const peer = port === IP_PORT && bbmd.peers[index];
            if (!peer || !has(ADDRESS_LENGTH, address, addressLength) || !has(MASK_LENGTH, mask, maskLength)) return 0;
            // Written only after all checks, so an answer of 0 leaves the caller's buffers as they
            // were.
            address.set(peer.address);
            mask.set(peer.mask);
            return ADDRESS_LENGTH;
        },

        // The lookup comes first because `splice` counts a negative index from the end: -1 would
        // delete the last peer.
        DeleteBDTEntry: (index: number): boolean => bbmd.peers[index] !== undefined && bbmd.peers.splice(index, 1).length > 0,

        ResetBroadcastDistributionTable(): boolean {
            bbmd.peers = [];
            return true;
        },

        GetFDTEntry(
            port: number,
            index: number,
            address: Uint8Array,
            addressLength: number,
            timeToLive: Uint8Array,
            timeRemaining: Uint8Array,
        ): number {
            const device = port === IP_PORT && bbmd.foreignDevices()[index];
            const areTimes = [timeToLive, timeRemaining].every(area => octetsOf(area, 2));
            if (!device || !has(ADDRESS_LENGTH, address, addressLength) || !areTimes) return 0;
            // Low octet first: 300 seconds become 44 and 1.
            const littleEndian = (seconds: number) => [seconds & 0xff, seconds >> 8];
            address.set(device.address);
            timeToLive.set(littleEndian(device.timeToLive));
            timeRemaining.set(littleEndian(bbmd.secondsLeft(device)));
            return ADDRESS_LENGTH;
        },

        DeleteFDTEntry: (index: number): boolean => bbmd.dropForeignDevices((_device, at) => at === index),

        ResetForeignDeviceTable(): boolean {
            bbmd.dropForeignDevices(() => true);
            return true;
        },
    };
}
