import type { Transport } from '../Engine/Contracts';
import type { Notifications } from './Alarms/Notifications';
import type { Addresses } from './Model/Addresses';
import type { Due } from './Model/Due';
import type { Callbacks } from './Properties/Callbacks';
import type { ChangedLists } from './Properties/ElementLists';
import type { HeldType } from './Properties/HeldType';
import type { PropertyReader } from './Properties/Reading';
import type { PropertyWriter } from './Properties/Writing';
import type { Changes } from './Subscriptions/Changes';
import type { OpenNotifications } from './Subscriptions/OpenNotifications';
import type { Subscriptions } from './Subscriptions/Subscriptions';

/** What the services of all hosted devices share. */
export interface Hosting {
    readonly transport: Transport;
    readonly callbacks: Callbacks;
    readonly reader: PropertyReader;
    readonly writer: PropertyWriter;
    readonly subscriptions: Subscriptions;
    /** What happens later, of all devices. */
    readonly due: Due;
    /** Where other devices are. */
    readonly addresses: Addresses;
    readonly open: OpenNotifications;
    readonly notifications: Notifications;
    readonly changes: Changes;
    readonly changedLists: ChangedLists;
    /** The types whose objects the layer keeps, by their number. */
    readonly heldTypes: ReadonlyMap<number, HeldType>;
}
