/*
 * Builds the program's own device from a store, the virtual devices, a BACnet server and a
 * control, and returns one object whose methods pass calls on to them. The parts need each other
 * in a circle, so the links between them are closures that look up `server`, `control`,
 * `registry()` and `procedures()` only when they are called. None of them may be called while the
 * parts are still being made: reading a `const` before its line has run throws. All parts share
 * one configuration and one store, so what one part changes there the others see.
 */
import {
    NETWORK_TYPE_IP_ENUMERATION,
    NETWORK_TYPE_MSTP_ENUMERATION,
    NETWORK_TYPE_SC_ENUMERATION,
} from '../../../Common/NetworkKey';
import { NetworkOf } from '../../../Common/Networks';
import { BrindorConfiguration } from '../../config/BrindorConfiguration';
import type { Messenger, NetworkPorts, OwnDevice, Procedures } from '../../contracts';
import type { NetworkRegistry } from '../../networking/core/NetworkRegistry';
import { GetConnectionBuffer } from '../../requests/Connections';
import { BACnetServer, type ServerOptions } from '../server/BACnetServer';
import { DeviceStore } from '../store/DeviceStore';
import { CreateVirtualDevices } from '../virtual/CreateVirtualDevices';
import type { LinkAddresses } from '../virtual/VirtualNetwork';
import { BrindorControl, type ControlOptions } from './BrindorControl';
import { NotifyTakenNumbers } from './TakenNumbers';

/**
 * An MS/TP address is a single byte, and 255 addresses every node.
 */
const MSTP_BROADCAST = Uint8Array.of(255);

export type OwnDeviceOptions = Pick<ServerOptions, 'stack' | 'getAdapter'> &
    Pick<ControlOptions, 'messenger' | 'clock' | 'connections'> &
    Pick<LinkAddresses, 'ownAddress' | 'toOthers'> & {
        /**
         * Left out, a new one is made. A caller that passes its own shares it with all parts, and
         * `Flush` flushes it too.
         */
        configuration?: BrindorConfiguration;
        messenger: Pick<Messenger, 'SendBACnetMessageQueue'>;
        /** These two are made after the device. */
        registry(): Pick<
            NetworkRegistry,
            'isOwnAddress' | 'isAlone' | 'ownHosts' | 'noteSubnets' | 'hasAsked' | 'getGap' | 'noteGiven'
        >;
        procedures(): Pick<Procedures, 'RunTrendLogSelfTest' | 'ReadPresentValue'>;
    };

/** Puts the program's own device together, with those behind it. `connections` is not asked before `Register`. */
export function CreateOwnDevice({ configuration = new BrindorConfiguration(), ...options }: OwnDeviceOptions) {
    // These names stay in `options` as well, so `common` still carries them to each part.
    const { ownAddress, toOthers, connections, procedures, registry, messenger } = options;
    const store = new DeviceStore();
    const links: LinkAddresses = {
        ownAddress,
        toOthers,
        // `registry()` is called anew inside each function: a single call up here would come
        // before the registry exists.
        isOwnAddress: (networkType, address) => registry().isOwnAddress(networkType, address),
        ownHosts: () => [NETWORK_TYPE_IP_ENUMERATION, NETWORK_TYPE_SC_ENUMERATION].flatMap(type => registry().ownHosts(type)),
        noteSubnets: networkType => registry().noteSubnets(networkType),
        hasAsked: (networkType, peer) => registry().hasAsked(networkType, peer),
        // MS/TP has a fixed broadcast address, and IP takes the address and UDP port that the
        // server's IP port has at the time of the call, so a changed port needs no new wiring.
        // `server` is declared further down, which is fine as long as nobody asks during
        // construction. A missing buffer becomes null.
        broadcastAddress(networkType) {
            if (networkType === NETWORK_TYPE_MSTP_ENUMERATION) return MSTP_BROADCAST;
            // On BACnet/SC all go to the hub.
            if (networkType !== NETWORK_TYPE_IP_ENUMERATION) return ownAddress(networkType);
            const { broadcastAddress, udpPort } = server.ports.IpPort();
            return GetConnectionBuffer(networkType, `${broadcastAddress}:${udpPort}`) || null;
        },
    };
    const common = { ...options, configuration, store };
    const virtual = CreateVirtualDevices({
        ...common,
        links,
        activeTransport: () => connections.GetConnectionState().activeTransport,
        readPresentValue: source => procedures().ReadPresentValue(source),
        recorded: () => control.PublishSoon(),
        link: {
            // Without an active transport the optional chain can hand on undefined as the type, so
            // `isAlone` must cope with that.
            isAlone: () => registry().isAlone(NetworkOf(connections.GetConnectionState().activeTransport)?.typeNumber),
            hasGap: () => registry().getGap() !== undefined,
            noteGiven: () => registry().noteGiven(),
        },
        announceBrindor: () => control.AnnounceBrindor(),
        // The user's notice and the published state are separate. PublishSoon joins a publication
        // that is already waiting, so several notices in quick succession can end in one state.
        tellTaken(numbers) {
            NotifyTakenNumbers(messenger, numbers, store.Brindor()?.instance, virtual.network.NetworkNumberInStack());
            control.PublishSoon();
        },
    });
    // `virtual` is spread after `common`, so its entries win where both have the same name.
    // Calling `added` starts the 10 second wait before the startup I-Am.
    const server = new BACnetServer({ ...common, ...virtual, added: () => control.ScheduleStartupIAm() });
    // The written type spares the compiler from inferring it out of an initializer that leads back
    // to `control` by way of `virtual`.
    const control: BrindorControl = new BrindorControl({
        ...common,
        server,
        virtual,
        runSelfTest: (networkKey, target) => procedures().RunTrendLogSelfTest(networkKey, target),
    });
    return {
        ports: server.ports as NetworkPorts,
        StartDB: () => server.StartDB(),
        // Wrapped in an arrow function because `Register` is an ordinary method that needs its
        // `this`.
        Register: () => control.Register(),
        BuildState: () => control.BuildState(),
        GetLocalDeviceInstances: () => server.GetLocalDeviceInstances(),
        GetDatabaseDiagnostics: () => server.GetDatabaseDiagnostics(),
        Renumber(instance, newInstance) {
            const isVirtual = store.Get(instance)?.role === 'virtual';
            // The manager answers undefined when it has renumbered a device, hence the comparison.
            // An instance that the store doesn't know goes to the server as well.
            const isDone = isVirtual
                ? virtual.manager.Renumber(instance, newInstance) === undefined
                : server.Renumber(instance, newInstance);
            if (isDone) control.PublishState();
            return isDone;
        },
        // Behind a hub a network is known by its number alone: another one of the same number is the site's.
        VirtualNetwork() {
            const isOthers = connections.GetConnectionState().activeTransport === 'BACnetSC' && virtual.presence.IsNetworkTaken();
            // Null without virtual devices. A taken number counts only on BACnet/SC; on other
            // transports the number is returned all the same.
            return store.HasVirtual() && !isOthers ? virtual.network.NetworkNumberInStack() : null;
        },
        NoteReceivedPacket: virtual.NoteReceivedPacket,
        NoteSentPacket: virtual.NoteSentPacket,
        ReportIAm: virtual.presence.ReportIAm,
        ReportRouter: virtual.presence.ReportRouter,
        NoteMove: () => control.NoteMove(),
        Flush() {
            // Stopping first drops the subscription to the save status, so what the flush reports
            // no longer publishes a state.
            control.Stop();
            return configuration.Flush();
        },
    } satisfies OwnDevice & { ports: NetworkPorts };
}
