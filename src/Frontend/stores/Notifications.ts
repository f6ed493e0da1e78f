import { shallowReactive } from 'vue';
import { NETWORK_CONNECTION_NOTIFICATION } from '../../Common/Records/Notifications';
import type { NotificationRecord, StoredNotification } from '../../Common/Records/Notifications';
import { logger } from '../bridge';
import { IsFailureKind } from './FailureKinds';

export { NETWORK_CONNECTION_NOTIFICATION };
export type { NotificationRecord, StoredNotification };

/** A site with silent devices fails thousands of reads in one scan: the newest stay. */
export const MAX_BACNET_FAILURE_NOTIFICATIONS = 500;

const TAGS = /<[^>]+>/g;

type Pushed = NotificationRecord | string | null | undefined;

const NormalizePayload = (name: string, pushed: Pushed): NotificationRecord =>
    pushed && typeof pushed === 'object' ? { ...pushed } : { message: pushed || name };
export const NormalizeType = (type: unknown): string => String(type || 'info').toLowerCase();
export const StripHtml = (text: string): string => text.replace(TAGS, '').trim();
const GetHeadingFromMessage = StripHtml;
const HasHtml = (message: string): boolean => message.search(TAGS) >= 0;

/** The window's notifications, each under a name: a newer one of the same name takes the older one's place. */
export class Notifications {
    readonly list = shallowReactive(new Map<string, StoredNotification>());
    /** The names of the BACnet failures, the latest pushed last. */
    private readonly failures = new Set<string>();

    push(name: string, notification?: Pushed): void {
        const record = this.NormalizeNotification(name, notification);
        this.list.set(name, record);
        // Details can hold whole packets and what was read from devices.
        logger.debug(`Adding Notification: ${name} ${JSON.stringify({ type: record.type, heading: record.heading })}`);
        this.failures.delete(name);
        if (IsFailureKind(record.subType)) this.failures.add(name);
        for (const oldest of this.failures) {
            if (this.failures.size <= MAX_BACNET_FAILURE_NOTIFICATIONS) break;
            this.drop(oldest);
        }
    }

    remove(name: string): void {
        logger.debug(`Removing Notification: ${name}`);
        this.drop(name);
    }

    clear(): void {
        logger.debug('Clearing Notifications');
        this.list.clear();
        this.failures.clear();
    }

    ForgetTree(): void {
        for (const [name, { isOfTree }] of this.list) if (isOfTree) this.remove(name);
    }

    /** A network has connected: the failure to connect is over, while a warning about the network stays. */
    ResolveNetworkConnected(): void {
        if (this.list.get(NETWORK_CONNECTION_NOTIFICATION)?.type === 'danger') this.remove(NETWORK_CONNECTION_NOTIFICATION);
    }

    length(): number {
        return this.list.size;
    }

    NormalizeNotification(name: string, notification?: Pushed): StoredNotification {
        const record = NormalizePayload(name, notification);
        const message = String(record.message ?? '');
        if (!record.fullDescription && message !== '' && !HasHtml(message)) record.fullDescription = message;
        if (!record.subType && (record.pinned || record.bacnetError)) record.subType = record.pinned ? 'pinned' : 'bacnetError';
        return {
            ...record,
            type: NormalizeType(record.type),
            timestamp: record.timestamp || record.timeStamp || new Date().toISOString(),
            heading: record.heading || GetHeadingFromMessage(message) || name,
        };
    }

    private drop(name: string): void {
        this.list.delete(name);
        this.failures.delete(name);
    }
}

export const NotificationsInstance = new Notifications();
