import type { ValueOf } from '../../src/Platform/BACnetStack/Codec/Type';
import type { BvllContent, BvllFunction } from '../../src/Platform/BACnetStack/Frame/Bvll';
import type { NetworkMessageContent, NetworkMessageName } from '../../src/Platform/BACnetStack/Frame/NetworkMessages';
import type { confirmedServices, unconfirmedServices } from '../../src/Platform/BACnetStack/Messages/Services';
import type { PlayedDevice } from './PlayedDevice';
import type { Station } from './Station';

type Confirmed = typeof confirmedServices;
type Unconfirmed = typeof unconfirmedServices;
export type ConfirmedName = keyof Confirmed;
export type UnconfirmedName = keyof Unconfirmed;
export type ServiceName = ConfirmedName | UnconfirmedName;
export type RequestOf<Name extends ServiceName> = ValueOf<(Confirmed & Unconfirmed)[Name]['request']>;
type AckOf<Name extends ConfirmedName> = Confirmed[Name] extends { ack: infer Ack } ? ValueOf<Ack> : void;

/** Whom a device talks to: an address on the wire, and the node behind it when that is a router. */
export interface Peer {
    address: string;
    behind?: { network: number; address: Uint8Array } | undefined;
}

/**
 * The default export of a file in `services`; every such file is loaded. A handler refuses by throwing a Refusal or a
 * Breakdown. What a service must be told of a device it adds to `DeviceTraits` by `declare module`.
 */
export interface SiteService {
    confirmed?: { [Name in ConfirmedName]?: (device: PlayedDevice, request: RequestOf<Name>, peer: Peer) => AckOf<Name> };
    unconfirmed?: { [Name in UnconfirmedName]?: (device: PlayedDevice, request: RequestOf<Name>, peer: Peer) => void };
    network?: { [Name in NetworkMessageName]?: (station: Station, content: NetworkMessageContent<Name>, from: string) => void };
    link?: { [Name in BvllFunction]?: (station: Station, content: BvllContent<Name>, from: string) => void };
    /** Runs once for each device, when it is made. */
    setUp?(device: PlayedDevice): void;
}

/** What a service keeps for each device; a restart of the device forgets it. */
export function perDevice<State>(make: (device: PlayedDevice) => State): (device: PlayedDevice) => State {
    const key = Symbol();
    return device => {
        if (!device.memory.has(key)) device.memory.set(key, make(device));
        return device.memory.get(key) as State;
    };
}
