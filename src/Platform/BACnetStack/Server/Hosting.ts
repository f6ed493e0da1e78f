import type { Transport } from '../Engine/Contracts';
import type { Addresses } from './Addresses';
import type { Notifications } from './Alarms/Notifications';
import type { Callbacks } from './Callbacks';
import type { Changes } from './Changes';
import type { Due } from './Due';
import type { ChangedLists } from './ElementLists';
import type { HeldType } from './HeldType';
import type { OpenNotifications } from './OpenNotifications';
import type { PropertyReader } from './Reading';
import type { Subscriptions } from './Subscriptions';
import type { PropertyWriter } from './Writing';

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
