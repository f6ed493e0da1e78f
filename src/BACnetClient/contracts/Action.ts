import type { TaskAction } from '../../Common/BrokerNames';
import type { SendOutcome, Task } from '../../Common/Tasks';
import type { BACnetStack } from '../../Platform/BACnetStack';
import type { Clock } from './Clock';
import type { Collaborators } from './Collaborators';
import type { Messenger } from './Messenger';
import type { BACnetHelpers, DevicePropertyCache, InFlightTable } from './Requests';

/** What exists before any collaborator is made. Each takes what it needs of it with `Pick`. */
export interface ClientCore {
    stack: BACnetStack;
    clock: Clock;
    messenger: Messenger;
    inFlight: InFlightTable;
    networkCatch: DevicePropertyCache;
    helpers: BACnetHelpers;
}

/** What the actions and subscriptions ask of the BACnet/IP adapter. */
export interface IpLink {
    IsConnected(): boolean;
    /** This computer's addresses, as far as others can see them. */
    GetOwnHosts?(): string[];
    /** Whether every node of a subnet of ours hears what is sent there. */
    IsBroadcastHost?(host: string): boolean;
    /** Why the last broadcast reaches nobody; empty once it has gone out. */
    BroadcastProblem?(): Promise<string>;
    /** Logs, that much later, which addresses have been heard meanwhile. */
    LogReceiveReportAfter?(label: string, delayMs: number): void;
}

/** What this computer and the hub in use have shown each other, each for the other to judge: PEM, their own certificate first. */
export interface ShownCertificates {
    /** '' without one. */
    ours: string;
    ofHub: string;
}

export interface ActionContext extends ClientCore, Collaborators {
    ipLink?: IpLink;
    /** Whether the data link that the key names isn't connected, be it only until it comes back. */
    IsDisconnected?(networkKey: string): boolean;
    /** Whether the link in use takes nothing just now, and comes back by itself. */
    IsLinkInterrupted?(): boolean;
    /** Whether the link in use reaches nobody just now: it is interrupted, or none of those that were there is heard any more. */
    ReachesNobody?(): boolean;
    /** Undefined without a hub. */
    ShownCertificates?(): ShownCertificates | undefined;
    /** How often the link has come back from an absence: another number, and a device may have restarted meanwhile. */
    CountLinkReturns?(): number;
    /**
     * Before a change leaves, and for whoever sends by a timer of his own: this computer may have been asleep until just now, or the
     * network away, and what he is at be over.
     */
    NoticeSleepOrMove?(): void;
}

/**
 * Checks a task, hands it to the stack and says how that went, without waiting for a reply. A confirmed request that the
 * stack has accepted is in `inFlight` by then. The debug lines of a scan's task are lowered to "silly" by the dispatcher.
 */
export type Action = (task: Task, context: ActionContext) => SendOutcome;

/** The rows of one family of actions. */
export type ActionTable = Partial<Record<TaskAction, Action>>;
