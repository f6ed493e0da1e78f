import { loggerObj } from '../../../Common/Host/Logger';
import {
    DESTINATION_ADDRESS_BROADCAST as GLOBAL_BROADCAST_NETWORK,
    NETWORK_TYPE_SC,
    networkKeyDecoder,
    type NetworkTypeNumber,
} from '../../../Common/NetworkKey';
import { NetworkOf, type Network } from '../../../Common/Networks';
import type { ConnectionState } from '../../../Common/Records/Network';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import type { BrindorConfiguration } from '../../config/BrindorConfiguration';
import type { BACnetStack } from '../../contracts';
import { NetworkTypeToPortInstance } from '../../networking/core/NetworkPortInstances';
import { ConnectionBufferToConnectionString, GetConnectionBuffer } from '../../requests/Connections';
import type { DeviceStore } from '../store/DeviceStore';

const log = loggerObj.child({ label: 'VirtualNetworkManager' });

export const VIRTUAL_NETWORK_PORT_INSTANCE = 60;
const VIRTUAL_NETWORK_PORT_NAME = 'Virtual';

/** The loop to our own devices holds 256 frames, and each I-Am goes to all of them. */
const ANNOUNCED_AT_ONCE = 32;
const ANNOUNCEMENT_INTERVAL_MS = 100;
const NOBODY = new Uint8Array();

/** Where our own device is on a link, and how all others there are reached. */
export interface LinkAddresses {
    ownAddress(networkType: NetworkTypeNumber): Uint8Array | null;
    broadcastAddress(networkType: NetworkTypeNumber): Uint8Array | null;
    /** Bound to all adapters, we are heard in subnets that a plain broadcast doesn't reach: theirs, as they are now. */
    noteSubnets(networkType: NetworkTypeNumber): Uint8Array[];
    /** Whether our questions have reached the peer's subnet. */
    hasAsked(networkType: NetworkTypeNumber, peer: Uint8Array): boolean;
    /** What is sent meanwhile is not for our own devices. */
    toOthers<T>(send: () => T): T;
    /** Of BACnet/IP and of BACnet/SC. */
    ownHosts(): string[];
    /** Bound to all adapters, we have several. */
    isOwnAddress(networkType: NetworkTypeNumber, address: Uint8Array): boolean;
}

interface Hearing {
    /** Behind a hub the key is the same for all who lead to a network. */
    hubNode: string | undefined;
    haveOursSpoken: boolean;
}

export interface VirtualNetworkOptions {
    stack: BACnetStack;
    store: DeviceStore;
    configuration: BrindorConfiguration;
    links: LinkAddresses;
    activeTransport(): ConnectionState['activeTransport'];
}

/** The stack gives each device its instance for an address, in the fewest whole octets; FF alone would be a broadcast. */
export function VirtualMac(instance: number): string {
    const digits = instance === 0xff ? '00FF' : instance.toString(16).toUpperCase();
    return digits.length % 2 ? `0${digits}` : digits;
}

/** The one network behind the Brindor device. It comes with the first device on it and stays until the program ends. */
export class VirtualNetwork {
    private networkInStack: number | null = null;
    /** The broadcast addresses of the further subnets in which we ask. */
    private subnets: Uint8Array[] = [];
    private waiting: number[] = [];
    private announcing: NodeJS.Timeout | undefined;

    constructor(private readonly options: VirtualNetworkOptions) {}

    NetworkNumberInStack = () => this.networkInStack;
    OwnHosts = () => this.options.links.ownHosts();

    /** The network's number, or why there is none. */
    EnsureNetwork(): number | string {
        if (this.networkInStack !== null) return this.networkInStack;
        const { stack, store, configuration } = this.options;
        const brindor = store.Brindor();
        if (!brindor) return "The Brindor's own device doesn't exist yet. Choose its device instance on the Connect page first.";
        const number = configuration.virtualDevices.EnsureVirtualNetworkNumber();
        if (!stack.AddVirtualNetwork(brindor.instance, number, VIRTUAL_NETWORK_PORT_INSTANCE))
            return `The BACnet stack could not create virtual network ${number}.`;
        this.networkInStack = number;
        (brindor.objects['network-port'] ??= {})[VIRTUAL_NETWORK_PORT_INSTANCE] = {
            'object-name': VIRTUAL_NETWORK_PORT_NAME,
            description: `The Brindor's virtual network ${number}. The Brindor routes it, and its virtual devices (Settings, Virtual devices) sit on it.`,
        };
        const port = [OBJECT_TYPE.NETWORK_PORT, VIRTUAL_NETWORK_PORT_INSTANCE, PROPERTY.DESCRIPTION] as const;
        if (!stack.SetPropertyEnabled(brindor.instance, ...port, true))
            log.warn('Could not enable Description on the virtual Network Port.');
        log.info(`Virtual network ${number} created on the Brindor's device ${brindor.instance}.`);
        return number;
    }

    /** The stack says nothing of the network unasked. */
    Announce(running: readonly number[]): void {
        const network = this.activeNetwork();
        if (this.networkInStack === null || running.length === 0 || !network) return;
        const broadcast = this.options.links.broadcastAddress(network.typeNumber);
        if (!broadcast) {
            log.warn(`No broadcast address on ${network.name} yet; the virtual network is not announced.`);
            return;
        }
        const port = NetworkTypeToPortInstance(network.typeNumber);
        const number = Uint8Array.of(this.networkInStack >> 8, this.networkInStack & 0xff);
        const { stack } = this.options;
        if (!stack.SendIAmRouterToNetwork(number, 1, broadcast, broadcast.length, port, true, 0, NOBODY, 0))
            log.warn(`I-Am-Router-To-Network for virtual network ${this.networkInStack} was not sent.`);
        this.AnnounceDevices(running);
    }

    /** A global broadcast for each, a few at a time. */
    AnnounceDevices(instances: readonly number[]): void {
        this.waiting = [...new Set([...this.waiting, ...instances])];
        if (!this.announcing) this.announceNext();
    }

    /** Whom we ask from now on is whoever is there now. */
    NoteSubnets(): void {
        const network = this.activeNetwork();
        this.subnets = network ? this.options.links.noteSubnets(network.typeNumber) : [];
    }

    /** Answers why the global Who-Is was not sent. */
    SendWhoIsForInstance = (instance: number): string | undefined => this.SendWhoIs({ low: instance, high: instance });

    SendWhoIs({ low, high }: { low: number; high: number }): string | undefined {
        const network = this.activeNetwork();
        if (!network) return 'The Brindor is not connected to a network.';
        const broadcast = this.options.links.broadcastAddress(network.typeNumber);
        if (!broadcast) return `No broadcast address on ${network.name} yet.`;
        const port = NetworkTypeToPortInstance(network.typeNumber);
        const isSent = this.askAll(broadcast, (to, isBroadcast) =>
            this.options.stack.SendWhoIsWithLimits(
                low,
                high,
                to,
                to.length,
                port,
                isBroadcast,
                GLOBAL_BROADCAST_NETWORK,
                NOBODY,
                0,
            ),
        );
        return isSent ? undefined : 'The stack did not send the Who-Is.';
    }

    /** Whoever leads to a network of our number is to say so. */
    SendWhoIsRouter(): void {
        const network = this.activeNetwork();
        const broadcast = network && this.options.links.broadcastAddress(network.typeNumber);
        if (!broadcast || this.networkInStack === null) return;
        const [number, port] = [this.networkInStack, NetworkTypeToPortInstance(network.typeNumber)];
        const isSent = this.askAll(broadcast, (to, isBroadcast) =>
            this.options.stack.SendWhoIsRouterToNetwork(number, true, to, to.length, port, isBroadcast, 0, NOBODY, 0),
        );
        if (!isSent) log.warn(`Who-Is-Router-To-Network for virtual network ${number} was not sent.`);
    }

    /** To the network of our number to which that router leads. */
    SendWhoIsBehind(router: string): void {
        const type = networkKeyDecoder.GetNetworkTypeEnumeration(router);
        const to = type !== false && GetConnectionBuffer(type, networkKeyDecoder.GetConnectionString(router) || '');
        if (!to || this.networkInStack === null) return;
        const there = [to, to.length, NetworkTypeToPortInstance(type), false, this.networkInStack, NOBODY, 0] as const;
        if (!this.options.links.toOthers(() => this.options.stack.SendWhoIs(...there)))
            log.warn(`The Who-Is for the network ${this.networkInStack} behind ${router} was not sent.`);
    }

    /** Whether a device that isn't ours has spoken from a network of our number. What ours have said, a router may bring back. */
    IsStranger(instance: number, networkKey: string, { hubNode, haveOursSpoken }: Hearing): boolean {
        if (this.networkInStack === null || networkKeyDecoder.GetDestinationNetwork(networkKey) !== this.networkInStack)
            return false;
        const type = networkKeyDecoder.GetNetworkTypeEnumeration(networkKey);
        const connection = networkKeyDecoder.GetConnectionString(networkKey) || '';
        const via = hubNode ? Buffer.from(hubNode, 'hex') : type !== false && GetConnectionBuffer(type, connection);
        // A trunk may number its devices by their addresses, as we do, and another computer may have a copy of our settings.
        const isOurs = haveOursSpoken && this.options.store.Get(instance) && this.IsOwnAnswer(instance, networkKey);
        return !isOurs && via !== false && !this.options.links.isOwnAddress(type as NetworkTypeNumber, via);
    }

    /** Our own devices hear each question too, and a router may bring their answers back. */
    IsOwnAnswer(instance: number, networkKey: string): boolean {
        if (networkKeyDecoder.GetDestinationNetwork(networkKey) === this.networkInStack)
            return networkKeyDecoder.GetDestinationAddress(networkKey) === VirtualMac(instance);
        return instance === this.options.store.Brindor()?.instance && this.IsOwnNode(networkKey);
    }

    /** Whether the key names the Brindor device itself, be it from behind a router. */
    IsOwnNode(networkKey: string): boolean {
        const type = networkKeyDecoder.GetNetworkTypeEnumeration(networkKey);
        const address = networkKeyDecoder.GetDestinationAddress(networkKey);
        if (type === false) return false;
        const octets = address
            ? Buffer.from(address, 'hex')
            : GetConnectionBuffer(type, networkKeyDecoder.GetConnectionString(networkKey) || '');
        return octets !== false && this.options.links.isOwnAddress(type, octets);
    }

    /** By which we ask a running device ourselves, as any client on the network would. */
    NetworkKeyForDevice(instance: number): { ok: true; networkKey: string } | { ok: false; error: string } {
        const fail = (error: string) => ({ ok: false, error }) as const;
        const network = this.activeNetwork();
        const role = this.options.store.Get(instance)?.role;
        if (!role) return fail(`Virtual device ${instance} isn't running.`);
        if (!network) return fail("The Brindor isn't connected to a network.");
        const own = this.options.links.ownAddress(network.typeNumber);
        const connection = own && ConnectionBufferToConnectionString(network.typeNumber, own);
        // On BACnet/SC its own address is that of the hub, at which the Brindor device is one of many.
        if (!connection || (role === 'brindor' && network.type === NETWORK_TYPE_SC))
            return fail(`The Brindor's own address on ${network.name} isn't known yet.`);
        const behind = role === 'virtual' && ([this.networkInStack, VirtualMac(instance)] as const);
        const networkKey = networkKeyDecoder.UpdateNetworkKey(
            '',
            network.type,
            connection,
            behind && behind[0],
            behind && behind[1],
            instance,
        );
        return networkKey ? { ok: true, networkKey } : fail(`Could not build the network key for device ${instance}.`);
    }

    Stop(): void {
        clearTimeout(this.announcing);
        this.waiting = [];
    }

    /** False when nothing has left. */
    private askAll(broadcast: Uint8Array, send: (to: Uint8Array, isBroadcast: boolean) => boolean): boolean {
        // Where a BBMD distributes our broadcasts, those around us get them only while the stack is in doubt about it.
        this.options.stack.NoteMove();
        const isSent = this.options.links.toOthers(() => [
            send(broadcast, true),
            ...this.subnets.map(subnet => send(subnet, false)),
        ]);
        return isSent.includes(true);
    }

    private activeNetwork(): Readonly<Network> | undefined {
        return NetworkOf(this.options.activeTransport());
    }

    private announceNext(): void {
        const { stack, store, links } = this.options;
        const network = this.activeNetwork();
        const broadcast = network && links.broadcastAddress(network.typeNumber);
        // The next connect announces them all.
        if (!broadcast) this.waiting = [];
        else {
            const port = NetworkTypeToPortInstance(network.typeNumber);
            for (const instance of this.waiting.splice(0, ANNOUNCED_AT_ONCE)) {
                if (store.Get(instance))
                    stack.SendIAm(instance, broadcast, broadcast.length, port, true, GLOBAL_BROADCAST_NETWORK, NOBODY, 0);
            }
        }
        const next = () => {
            this.announcing = undefined;
            this.announceNext();
        };
        this.announcing = this.waiting.length > 0 ? setTimeout(next, ANNOUNCEMENT_INTERVAL_MS).unref() : undefined;
    }
}
