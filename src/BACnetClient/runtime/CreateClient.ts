/*
 * Builds the objects of the client window and ties them together. Many of them need each other, so
 * the early ones get closures over constants that are declared further down; such a closure must
 * not be called before its constant is set. Everything meets in `runtime`, which the loops, the
 * sweep and the action handlers share. Waiting frames and queued tasks call `wake`, and a sleep or
 * a possible change of network leads to `EndChanges`.
 */
import { GetAdapterByName } from '../../Common/Host/GetAdapters';
import { ApplicationSettings } from '../../Common/Host/Settings';
import { SleepWatch } from '../../Common/Host/SleepWatch';
import { networkKeyDecoder, type NetworkTypeNumber } from '../../Common/NetworkKey';
import { actions } from '../actions';
import type { ActionTable, BACnetStack, ClientLink, Clock, Collaborators } from '../contracts';
import { systemClock } from '../contracts';
import { CBACnetDiagnostics } from '../diagnostics/BACnetDiagnostics';
import { ScanLog } from '../diagnostics/ScanLog';
import { DiscoveryScheduler } from '../discovery/DiscoveryScheduler';
import type { OwnDeviceOptions } from '../hosted/control/CreateOwnDevice';
import { CreateOwnDevice } from '../hosted/control/CreateOwnDevice';
import { LocalLoopback } from '../networking/core/LocalLoopback';
import { NetworkConnectionManager } from '../networking/core/NetworkConnectionManager';
import type { NetworkAdapters } from '../networking/core/NetworkRegistry';
import { NetworkRegistry } from '../networking/core/NetworkRegistry';
import { CBACnetIP } from '../networking/ip/BACnetIP';
import { CBACnetMSTP } from '../networking/mstp/BACnetMSTP';
import { BacnetScAdapter } from '../networking/sc/BacnetScAdapter';
import { CreateCovSubscriptions, CreateProcedures } from '../procedures';
import { CBACnetConfirmRequestCatch } from '../requests/BACnetConfirmRequestCatch';
import { CreateBACnetHelpers } from '../requests/BACnetHelpers';
import { CBACnetNetworkCatch } from '../requests/BACnetNetworkCatch';
import { EndChanges } from './AfterSleep';
import { RegisterAnswers } from './Answers';
import { BACnetLoops } from './BACnetLoops';
import { BACnetWindowMessenger } from './BACnetWindowMessenger';
import { StartClient, StopClient } from './Lifecycle';
import type { Runtime } from './Runtime';
import { TimeoutSweep } from './TimeoutSweep';

/**
 * Only the stack and the link are required.
 */
export interface ClientOptions {
    stack: BACnetStack;
    link: ClientLink;
    clock?: Clock;
    /** Seconds since this computer was started, those included in which it has slept. */
    uptime?: () => number;
    /** Each of these takes the place of the program's own. */
    settings?: Runtime['settings'];
    configuration?: OwnDeviceOptions['configuration'];
    getAdapter?: OwnDeviceOptions['getAdapter'];
    /**
     * This replaces the whole set: the three usual adapters are not made, and none of them is
     * added to it.
     */
    adapters?: NetworkAdapters;
    /**
     * These are laid over the program's own by name, so a table with one action leaves the others
     * in place.
     */
    actions?: ActionTable;
    /**
     * Called once, with the runtime already built. The members it returns replace those of the
     * same name.
     */
    collaborators?: (runtime: Runtime) => Partial<Collaborators>;
}

export interface Client {
    runtime: Runtime;
    StartClient(): Promise<void>;
    StopClient(): Promise<void>;
}

/** Puts the client window together, for the program and for tests alike. Nothing runs before `StartClient`. */
export function CreateClient({
    stack,
    link,
    clock = systemClock,
    settings = ApplicationSettings,
    ...given
}: ClientOptions): Client {
    const inFlight = new CBACnetConfirmRequestCatch(() => clock.elapsed());
    const networkCatch = new CBACnetNetworkCatch();
    const diagnostics = new CBACnetDiagnostics();
    const loopback = new LocalLoopback();
    // `loops` is declared near the end. Calling this before that line has run would throw a
    // ReferenceError.
    const wake = () => loops.wake();
    const sleepWatch = new SleepWatch(() => EndChanges(runtime, sweep, 'asleep'), given.uptime);
    const messenger = new BACnetWindowMessenger({
        link,
        clock,
        inFlight,
        diagnostics,
        wake,
        // The runtime itself is handed out, so members that are replaced further down are found
        // here too.
        collaborators: () => runtime,
        linkGap: () => registry.getGap(),
        session: () => connections.GetConnectionState().sessionId,
        noticeSleep: sleepWatch.Look,
    });

    // The device's Network Ports and the links need each other; the device first asks when it registers.
    const ownDevice = CreateOwnDevice({
        stack,
        clock,
        messenger,
        configuration: given.configuration,
        getAdapter: given.getAdapter ?? GetAdapterByName,
        // The wrapper is needed because the constant `ownAddress` is declared below. Passing it
        // directly would read it too early.
        ownAddress: type => ownAddress(type),
        toOthers: loopback.ToOthers,
        registry: () => registry,
        procedures: () => runtime.procedures,
        connections: {
            // Wrapped for the same reason: the connection manager is made only after the device,
            // whose ports it needs.
            GetConnectionState: () => connections.GetConnectionState(),
            OnConnectionStateChanged: listener => connections.OnConnectionStateChanged(listener),
        },
    });
    const { ports } = ownDevice;
    const registry: NetworkRegistry = new NetworkRegistry(
        given.adapters ?? {
            BACnetIP: new CBACnetIP({ messenger, ports }),
            BACnetMSTP: new CBACnetMSTP({ messenger }),
            BACnetSC: new BacnetScAdapter({ stack, messenger }),
        },
    );
    // Null covers both a type without an adapter and an adapter that has no address to tell.
    const ownAddress = (type: NetworkTypeNumber) => registry.getNetworkAdapterByType(type)?.GetOwnConnectionString?.() ?? null;
    const ownScVmac = () => registry.getNetworkAdapter('BACnetSC')?.GetLocalVmac?.() ?? null;
    // The loopback was made first because the device needs `ToOthers`. Its questions about
    // addresses can be answered only now that the registry exists.
    loopback.Configure({
        ownAddress,
        ownScVmac,
        isOwnIpAddress: source => registry.getNetworkAdapter('BACnetIP')?.IsOwnConnectionString?.(source) ?? false,
        virtualNetwork: () => ownDevice.VirtualNetwork(),
    });
    const connections: NetworkConnectionManager = new NetworkConnectionManager({
        messenger,
        registry,
        ports,
        loopback,
        inFlight,
        // Procedures and subscriptions are cancelled side by side. The joint promise settles when
        // both have finished, or as soon as one fails.
        beforeTakeDown: names =>
            Promise.all([
                runtime.procedures.CancelProceduresForNetworkChange(names),
                runtime.covSubscriptions.CancelCovSubscriptionsForNetworkChange(names),
            ]),
        // The procedures leave before the stack does.
        leaveNetwork() {
            runtime.procedures.LeaveNetwork();
            stack.LeaveNetwork();
        },
    });

    // These instances are shared: the runtime, the subscriptions and the discovery scheduler must
    // work with the same queue and the same requests in flight.
    const core = { stack, clock, messenger, inFlight, networkCatch, helpers: CreateBACnetHelpers(registry) };
    // Procedures and subscriptions get `() => runtime`, since the constant has no value while this
    // literal is being evaluated.
    const runtime: Runtime = {
        ...core,
        procedures: CreateProcedures(() => runtime),
        covSubscriptions: CreateCovSubscriptions(core, () => runtime),
        ownDevice,
        connections,
        discovery: new DiscoveryScheduler(core),
        actions: { ...actions, ...given.actions },
        ipLink: registry.getNetworkAdapter('BACnetIP'),
        IsDisconnected(networkKey) {
            const type = networkKeyDecoder.GetNetworkTypeEnumeration(networkKey);
            // True only if an adapter is found and says that it isn't connected. An unknown
            // network type or a missing adapter counts as not disconnected.
            return type !== false && registry.getNetworkAdapterByType(type)?.IsConnected() === false;
        },
        IsLinkInterrupted: () => registry.getGap() !== undefined,
        ReachesNobody: () => registry.reachesNobody(),
        ShownCertificates: () => registry.getNetworkAdapter('BACnetSC')?.GetShownCertificates?.(),
        CountLinkReturns: () => linkReturns,
        // The dispatcher calls this before it sends a change. Either look may find that the
        // session is no longer the one in which the change was queued.
        NoticeSleepOrMove() {
            sleepWatch.Look();
            registry.lookForReturn();
        },
        registry,
        loopback,
        diagnostics,
        settings,
        scanLog: new ScanLog(clock),
    };
    let linkReturns = 0;
    const sweep = new TimeoutSweep(runtime);
    const loops = new BACnetLoops(runtime, sweep, sleepWatch.Look);
    // The object is changed in place, because the loops, the sweep and the closures above already
    // hold it. A merged copy would leave them with the old members.
    Object.assign(runtime, given.collaborators?.(runtime));
    registry.listen({
        frameWaiting: wake,
        // Every move counts as a return of the link. If the computer may now be on another
        // network, the changes are ended; otherwise the stack and the device only note the move.
        linkMoved(mayBeElsewhere) {
            linkReturns++;
            if (mayBeElsewhere) return EndChanges(runtime, sweep, 'away');
            stack.NoteMove();
            ownDevice.NoteMove();
        },
        // The timeout starts again when the request really leaves, so time spent waiting in an
        // adapter isn't held against the device.
        requestLeft: ({ connectionString, invokeId, station }) => inFlight.restartTimeout(connectionString, invokeId, station),
        answersLost: () => inFlight.noteLostAnswers(),
    });
    // This comes after the replacements, so the answers are registered on the final members.
    RegisterAnswers(runtime);
    return { runtime, StartClient: () => StartClient(runtime, loops), StopClient: () => StopClient(runtime, loops) };
}
