/** The client's list of our COV subscriptions, as the rows of their page. */
import { LocalTimeOfDay, twoDigits } from '../../../Common/BACnetDateFormat';
import { DeviceText } from '../../../Common/ProcedureWords';
import {
    IsLiveCovSubscription,
    type CovSubscription,
    type CovSubscriptionStatus,
} from '../../../Common/Records/CovSubscriptions';

/** In the order of the rows. */
export const STATUS_LABELS: Record<CovSubscriptionStatus, string> = {
    active: 'Active',
    sent: 'Waiting for the device',
    cancelling: 'Cancelling',
    noReply: 'No reply',
    refused: 'Refused',
    expired: 'Expired',
};

export type NameLookup = (value: number, enumerationName: string) => string | false | undefined;
export type CovSubscriptionRow = ReturnType<typeof ToCovSubscriptionRow>;

export function FormatDuration(seconds: number): string {
    const whole = Math.max(0, Math.floor(seconds) || 0);
    const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60];
    return `${hours > 0 ? `${hours}:${twoDigits(minutes)}` : minutes}:${twoDigits(whole % 60)}`;
}

function Named(value: number, enumerationName: string, lookup: NameLookup): string {
    const name = lookup(value, enumerationName);
    return name ? `${name} (${value})` : String(value);
}

export function ToCovSubscriptionRow(entry: CovSubscription, now: number, lookup: NameLookup) {
    const {
        status,
        lifetime,
        expiresAt,
        monitoredPropertyIdentifier: property,
        propertyArrayIndex: index,
        lastNotificationAt,
    } = entry;
    const timeLeft = expiresAt === null ? "Doesn't expire" : FormatDuration((expiresAt - now) / 1000);
    const last = lastNotificationAt ? `, last ${LocalTimeOfDay(lastNotificationAt)}` : '';
    return {
        id: entry.id,
        device: DeviceText(entry.networkKey),
        object: `${Named(entry.monitoredObjectType, 'BACnetObjectType', lookup)}, ${entry.monitoredObjectInstance}`,
        property:
            property === null ? '' : Named(property, 'BACnetPropertyIdentifier', lookup) + (index === null ? '' : ` [${index}]`),
        processIdentifier: entry.subscriberProcessIdentifier,
        notifications: entry.issueConfirmedNotifications ? 'Confirmed' : 'Unconfirmed',
        lifetime: lifetime > 0 ? FormatDuration(lifetime) : 'No expiry',
        status,
        statusLabel: STATUS_LABELS[status],
        detail: entry.detail,
        timeLeft: status === 'active' ? timeLeft : '',
        received: entry.notifications > 0 ? `${entry.notifications}${last}` : 'None yet',
        renewals: entry.renewals,
        autoRenew: entry.autoRenew,
        canAutoRenew: lifetime > 0 && status !== 'cancelling',
        canRenew: status !== 'cancelling',
        canCancel: IsLiveCovSubscription(entry),
    };
}

export function ToCovSubscriptionRows(list: readonly CovSubscription[], now: number, lookup: NameLookup): CovSubscriptionRow[] {
    const rank = (row: CovSubscriptionRow) => Object.keys(STATUS_LABELS).indexOf(row.status);
    return list
        .map(entry => ToCovSubscriptionRow(entry, now, lookup))
        .sort((a, b) => rank(a) - rank(b) || a.device.localeCompare(b.device) || a.object.localeCompare(b.object));
}
