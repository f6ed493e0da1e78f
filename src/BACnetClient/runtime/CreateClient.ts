import { ApplicationSettings } from '../../Common/Host/Settings';
import type { ActionTable, BACnetStack, ClientLink, Clock, Collaborators } from '../contracts';
import { systemClock } from '../contracts';
import { CBACnetDiagnostics } from '../diagnostics/BACnetDiagnostics';
import { ScanLog } from '../diagnostics/ScanLog';
import { LocalLoopback } from '../networking/core/LocalLoopback';
import type { NetworkAdapters } from '../networking/core/NetworkRegistry';
import { NetworkRegistry } from '../networking/core/NetworkRegistry';
import { CBACnetConfirmRequestCatch } from '../requests/BACnetConfirmRequestCatch';
import { CreateBACnetHelpers } from '../requests/BACnetHelpers';
import { CBACnetNetworkCatch } from '../requests/BACnetNetworkCatch';
import { absentCollaborators } from './AbsentCollaborators';
import { RegisterAnswers } from './Answers';
import { BACnetLoops } from './BACnetLoops';
import { BACnetWindowMessenger } from './BACnetWindowMessenger';
import { StartClient, StopClient } from './Lifecycle';
import type { Runtime } from './Runtime';

export interface ClientOptions {
    stack: BACnetStack;
    link: ClientLink;
    clock?: Clock;
    /** Each of these takes the place of the program's own. */
    settings?: Runtime['settings'];
    adapters?: NetworkAdapters;
    actions?: ActionTable;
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
    const wake = () => loops.wake();
    const messenger = new BACnetWindowMessenger({ link, clock, inFlight, diagnostics, wake, collaborators: () => runtime });
    const registry = new NetworkRegistry(given.adapters);
    const core = { stack, clock, messenger, inFlight, networkCatch, helpers: CreateBACnetHelpers(registry) };

    const runtime: Runtime = {
        ...core,
        ...absentCollaborators,
        registry,
        loopback,
        diagnostics,
        settings,
        scanLog: new ScanLog(clock),
        actions: { ...given.actions },
    };
    const loops = new BACnetLoops(runtime);
    Object.assign(runtime, given.collaborators?.(runtime));
    registry.listen({ frameWaiting: wake });
    RegisterAnswers(runtime);
    return { runtime, StartClient: () => StartClient(runtime, loops), StopClient: () => StopClient(runtime, loops) };
}
