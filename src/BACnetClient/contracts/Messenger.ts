import type { BrokerNames } from '../../Common/BrokerNames';
import type { QueuedMessage } from '../../Common/Channels';
import type { Hears, Link } from '../../Common/Link';
import type { ActivityLogMessage, BACnetErrorNotice } from '../../Common/Records/Replies';
import type { CommandResult, PropertyElement, Task, TaskMeta } from '../../Common/Tasks';

export type ClientLink = Link<'bacnetClient'>;

/** Takes what arrives on one of the client window's channels. */
export type Hook<Channel extends keyof Hears<'bacnetClient'>> = (payload: Hears<'bacnetClient'>[Channel]) => unknown;

/** The path of a statistic, such as ["IP", "Messages", "Sent"]. */
export type StatsPath = readonly string[];

/** A property to read. Without type and instance the object is that of the network key. */
export type ReadTarget = Partial<PropertyElement> & Pick<PropertyElement, 'propertyIdentifier'>;

type Names = typeof BrokerNames;

/** The client window's door to the main process, and to its own task queue. */
export interface Messenger {
    /** Never throws. The payload is written out at once: the caller may go on changing it. */
    Send: ClientLink['send'];
    On: ClientLink['on'];

    SendBACnetError(error: BACnetErrorNotice | string): void;
    /** A message for the main window by way of the broker: notifications and dialogs are paced there. */
    SendBACnetMessageQueue(message: QueuedMessage): void;
    ActivityLogMessage(message: ActivityLogMessage): void;
    CommandResult(result: CommandResult): void;

    /** Statistics are gathered, and leave four times a second. */
    StatsSet(key: StatsPath, value: unknown): void;
    StatsIncrement(key: StatsPath, amount?: number): void;

    BACnetQueuePush(task: Task): void;
    /** For what was sent without the queue: nothing earlier that is to be sent again may undo it. */
    NoteSentPastQueue(task: Task): void;
    BACnetQueueLength(): number;
    /** Empties the queue and the broker's mirror; whoever waits for a task is told. */
    BACnetQueueClear(): void;
    /** Takes out of the queue what scans and announcements want of the station of this key, for whoever calls to end it. */
    TakeFollowUps(networkKey: string): Task[];
    /** Queues one read of those properties that this discovery run has not asked for yet. False: nothing was queued. */
    SendReadProperty(networkKey: string, properties: readonly ReadTarget[], meta?: TaskMeta): boolean;

    RegisterNetworkConnectCallback(hook: Hook<Names['EVENT_BACNET_CLIENT_NETWORK_CONNECT']>): void;
    RegisterNetworkDisconnectCallback(hook: Hook<Names['EVENT_BACNET_CLIENT_NETWORK_DISCONNECT']>): void;
    RegisterBacnetScTestConnectionCallback(hook: Hook<Names['EVENT_BACNET_CLIENT_BACNET_SC_TEST_CONNECTION']>): void;
    RegisterBrindorConfigCallbacks(
        get: () => unknown,
        setIdentity: Hook<Names['EVENT_BACNET_CLIENT_BRINDOR_CONFIG_SET_IDENTITY']>,
        virtualDevice?: Hook<Names['EVENT_BACNET_CLIENT_BRINDOR_VIRTUAL_DEVICE']>,
        reset?: () => unknown,
    ): void;
}
