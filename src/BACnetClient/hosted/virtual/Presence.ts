import { VENDOR_IDENTIFIER } from '../../../Common/BuildSettings';
import { PortInstanceToNetworkType } from '../../networking/core/NetworkPortInstances';
import type { InstanceProbe } from './InstanceProbe';
import { OwnNumbers, type OwnNumber, type OwnNumbersOptions } from './OwnNumbers';
import type { VirtualNetwork, VirtualNetworkOptions } from './VirtualNetwork';

export interface PresenceOptions extends Pick<VirtualNetworkOptions, 'store' | 'activeTransport' | 'links' | 'configuration'> {
    link: OwnNumbersOptions['link'];
    network: VirtualNetwork;
    probe: InstanceProbe;
    /** Nobody else has the Brindor device's instance: it may make itself known. */
    announceBrindor(): void;
    tellTaken(numbers: readonly OwnNumber[]): void;
}

type Place = 'here' | 'asked' | 'unasked';

/** Lets our devices speak up on a network once nobody there has their numbers, and makes them give way to whoever has. */
export class Presence {
    private readonly numbers: OwnNumbers;
    private places = new WeakMap<Uint8Array, Place>();
    /** On the present connection. */
    private hasAnnounced = false;
    /** Our instances that devices of other makers have said are theirs. */
    private readonly ofOtherMakers = new Set<number>();

    constructor(private readonly options: PresenceOptions) {
        const { configuration, link, network, store, tellTaken } = options;
        this.numbers = new OwnNumbers({
            link,
            ask(question) {
                if (question === 'network') network.SendWhoIsRouter();
                else if ('behind' in question) network.SendWhoIsBehind(question.behind);
                else network.SendWhoIs(question);
            },
            hasAnnouncedNetwork: () => configuration.virtualDevices.HasAnnounced(network.NetworkNumberInStack()),
            found: free => this.announce(free),
            tell: taken => tellTaken(taken.filter(number => number === 'network' || store.Get(number))),
        });
    }

    IsFree = (instance: number): boolean => this.numbers.IsFree(instance);
    IsNetworkTaken = (): boolean => this.numbers.IsTaken('network');

    /**
     * Whether others may learn of one of our devices: also its answers would lead them to it. Null while that isn't known yet, of
     * this peer or at all. This computer hears all of its own devices.
     */
    MaySpeak = (instance: number, port?: number, peer?: Uint8Array): boolean | null => {
        const place = port === undefined || !peer ? 'asked' : this.placeOf(port, peer);
        if (place === 'here') return true;
        const isBrindor = this.options.store.Brindor()?.instance === instance;
        const isTaken = this.numbers.IsTaken(instance);
        // A BBMD beyond a NAT router knows us by an address that we don't know: our own I-Am comes back as another's.
        if (isBrindor ? isTaken && this.ofOtherMakers.has(instance) : isTaken || this.IsNetworkTaken()) return false;
        return place === 'asked' && this.isAnnounced(instance) ? true : null;
    };

    /** A virtual device that runs, while others have its number. */
    IsSilenced = (instance: number): boolean =>
        this.options.store.Get(instance) !== undefined && (this.IsNetworkTaken() || this.numbers.IsTaken(instance));

    /** We are on another network, or on none. */
    ChangeNetwork(): void {
        this.Stop();
        this.options.network.NoteSubnets();
        this.Claim(this.options.store.Instances());
    }

    /** These devices have come or have got another instance. They are announced when it is free. */
    Claim = (instances: readonly number[]): void => {
        const { activeTransport, store } = this.options;
        if (!activeTransport() || instances.length === 0) return;
        const needsNetwork = store.HasVirtual() && !this.numbers.IsKnown('network');
        this.numbers.Claim(needsNetwork ? ['network', ...instances] : instances);
    };

    /** Of every I-Am that is heard, at any time; behind a hub with the virtual address of the node that it came from. */
    ReportIAm = (instance: number, networkKey: string, vendor?: number, hubNode?: string): void => {
        const { network, probe, store } = this.options;
        if (network.IsStranger(instance, networkKey, { hubNode, haveOursSpoken: this.hasAnnounced }))
            this.numbers.Lose('network');
        if (network.IsOwnAnswer(instance, networkKey)) return;
        probe.ReportIAm(instance, networkKey);
        if (!store.Get(instance)) return;
        if (vendor !== VENDOR_IDENTIFIER) this.ofOtherMakers.add(instance);
        this.numbers.Lose(instance);
    };

    ReportRouter = (networks: readonly number[], networkKey: string): void => {
        const { network } = this.options;
        const number = network.NetworkNumberInStack();
        if (number !== null && networks.includes(number) && !network.IsOwnNode(networkKey)) this.numbers.HearRouter(networkKey);
    };

    Stop(): void {
        this.numbers.Leave();
        this.places = new WeakMap();
        this.hasAnnounced = false;
        this.ofOtherMakers.clear();
    }

    private isAnnounced = (instance: number) => this.numbers.IsFree('network') && this.numbers.IsFree(instance);

    /** All of our devices are asked for, one after the other, by the same peer. */
    private placeOf(port: number, peer: Uint8Array): Place {
        const known = this.places.get(peer);
        if (known) return known;
        const { links } = this.options;
        const type = PortInstanceToNetworkType(port);
        const place =
            type === undefined || links.isOwnAddress(type, peer) ? 'here' : links.hasAsked(type, peer) ? 'asked' : 'unasked';
        this.places.set(peer, place);
        return place;
    }

    private announce(free: readonly OwnNumber[]): void {
        const { configuration, link, network, store, announceBrindor } = this.options;
        const isNews = ({ instance }: { instance: number }) => free.includes(instance);
        const devices = store.All().filter(({ role, instance }) => role === 'virtual' && this.isAnnounced(instance));
        const instancesOf = (some: typeof devices) => some.map(({ instance }) => instance);
        this.hasAnnounced ||= devices.length > 0;
        if (free.includes('network')) {
            if (devices.length > 0 && !link.isAlone()) configuration.virtualDevices.NoteAnnounced(network.NetworkNumberInStack());
            network.Announce(instancesOf(devices));
        } else network.AnnounceDevices(instancesOf(devices.filter(isNews)));
        const brindor = store.Brindor();
        if (!brindor || !this.IsFree(brindor.instance)) return;
        if (isNews(brindor)) announceBrindor();
        // It tells the new devices where to send the alarms that they have for it.
        else if (devices.some(isNews)) network.AnnounceDevices([brindor.instance]);
    }
}
