/*
 * Gathers the handlers of all service groups into one table for confirmed and one for unconfirmed
 * requests, each looked up by service choice. The tables are separate because the two kinds number
 * their choices independently. Handlers for incoming notifications are added here, some of which
 * only take the message and do nothing with it. The set of implemented services and the list of
 * those always supported are derived from the tables when the module loads, so they have to come
 * after them.
 */
import type { ValueOf } from '../../Codec/Type';
import { confirmedServices, unconfirmedServices } from '../../Messages/Services';
import type { auditNotifications } from '../../Messages/Unconfirmed';
import type { eventNotification } from '../../Types/Notifications';
import { noteAudit } from '../Objects/AuditLog';
import { noteNotification } from '../Objects/EventLog';
import { channelGroupServices } from './ChannelGroups';
import { alarmServices } from './Alarms';
import { subscriptionServices } from './CovSubscriptions';
import { discoveryServices } from './Discovery';
import { fileServices } from './Files';
import { logServices } from './Logs';
import { managementServices, unconfirmedManagementServices } from './Management';
import { objectServices } from './Objects';
import { propertyServices } from './Properties';
import { confirmed, unconfirmed, type Call, type ConfirmedService, type UnconfirmedService } from './Service';

/** The system reads notifications from the frames by itself: here they are acknowledged, and logged by the device's own logs. */
const noteEvent = (notification: ValueOf<typeof eventNotification>, { device }: Call) => {
    // A broadcast comes back to its sender, whose log has it already.
    if (notification.initiatingDeviceIdentifier.instance !== device.instance) noteNotification(device, notification);
};
/**
 * One message can carry several notifications; they are noted in the order in which they came.
 */
const noteAudits = ({ notifications }: ValueOf<typeof auditNotifications>, { device }: Call) =>
    notifications.forEach(notification => noteAudit(device, notification));

const acknowledged = [
    confirmed(confirmedServices.confirmedCovNotification, 1, () => {}),
    confirmed(confirmedServices.confirmedEventNotification, 2, noteEvent),
    confirmed(confirmedServices.confirmedCovNotificationMultiple, 42, () => {}),
    confirmed(confirmedServices.confirmedAuditNotification, 44, noteAudits),
];
const heard = [
    unconfirmed(unconfirmedServices.unconfirmedCovNotification, 28, () => {}),
    unconfirmed(unconfirmedServices.unconfirmedEventNotification, 29, noteEvent),
    unconfirmed(unconfirmedServices.unconfirmedCovNotificationMultiple, 43, () => {}),
    unconfirmed(unconfirmedServices.unconfirmedAuditNotification, 46, noteAudits),
];

/** Numbers of BACnetServicesSupported for what a device sends of its own accord. */
const I_HAVE = 27;

/**
 * A choice that occurs twice in one list would silently keep only the later handler, so choices
 * must be unique within each table.
 */
const byChoice = <S extends { choice: number }>(services: readonly S[]) =>
    new Map(services.map(service => [service.choice, service]));

export const confirmedByChoice: ReadonlyMap<number, ConfirmedService> = byChoice([
    ...propertyServices,
    ...subscriptionServices,
    ...fileServices,
    ...logServices,
    ...objectServices,
    ...managementServices,
    ...alarmServices,
    ...acknowledged,
]);
export const unconfirmedByChoice: ReadonlyMap<number, UnconfirmedService> = byChoice([
    ...discoveryServices,
    ...unconfirmedManagementServices,
    ...channelGroupServices,
    ...heard,
]);

/**
 * Holds the `supported` numbers, not the choices. Confirmed and unconfirmed services share that
 * one numbering, such as 2 and 29 for the two event notifications, so a single set is enough.
 */
const implemented = new Set([
    I_HAVE,
    ...[...confirmedByChoice.values(), ...unconfirmedByChoice.values()].map(({ supported }) => supported),
]);

/**
 * Expects a number of BACnetServicesSupported: 40 stands for WriteGroup here, whatever its choice
 * is.
 */
export function isImplemented(service: number): boolean {
    return implemented.has(service);
}

/**
 * The numbers are taken from the registered handlers, so they can't drift from them. If one of
 * these services were removed from its group, loading the module would throw.
 */
export const alwaysSupported: readonly number[] = [
    ...[confirmedServices.readProperty, confirmedServices.subscribeCov, confirmedServices.subscribeCovProperty].map(
        ({ choice }) => confirmedByChoice.get(choice)!.supported,
    ),
    ...[unconfirmedServices.whoIs, unconfirmedServices.whoHas].map(({ choice }) => unconfirmedByChoice.get(choice)!.supported),
];
