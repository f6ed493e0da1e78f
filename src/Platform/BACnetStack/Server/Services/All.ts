import { confirmedServices, unconfirmedServices } from '../../Messages/Services';
import { subscriptionServices } from './CovSubscriptions';
import { discoveryServices } from './Discovery';
import { fileServices } from './Files';
import { managementServices, unconfirmedManagementServices } from './Management';
import { objectServices } from './Objects';
import { propertyServices } from './Properties';
import { confirmed, type ConfirmedService, type UnconfirmedService } from './Service';

/** The system reads notifications from the frames by itself: here they are acknowledged. */
const acknowledged = [
    confirmed(confirmedServices.confirmedCovNotification, 1, () => {}),
    confirmed(confirmedServices.confirmedEventNotification, 2, () => {}),
    confirmed(confirmedServices.confirmedCovNotificationMultiple, 42, () => {}),
    confirmed(confirmedServices.confirmedAuditNotification, 44, () => {}),
];
const heard = [
    [unconfirmedServices.unconfirmedCovNotification, 28],
    [unconfirmedServices.unconfirmedEventNotification, 29],
    [unconfirmedServices.unconfirmedCovNotificationMultiple, 43],
    [unconfirmedServices.unconfirmedAuditNotification, 46],
] as const;

/** Numbers of BACnetServicesSupported for what a device sends of its own accord. */
const I_AM = 26;
const I_HAVE = 27;

const byChoice = <S extends { choice: number }>(services: readonly S[]) =>
    new Map(services.map(service => [service.choice, service]));

export const confirmedByChoice: ReadonlyMap<number, ConfirmedService> = byChoice([
    ...propertyServices,
    ...subscriptionServices,
    ...fileServices,
    ...objectServices,
    ...managementServices,
    ...acknowledged,
]);
export const unconfirmedByChoice: ReadonlyMap<number, UnconfirmedService> = byChoice([
    ...discoveryServices,
    ...unconfirmedManagementServices,
    ...heard.map(([{ choice }, supported]) => ({ choice, supported, take() {} })),
]);

const implemented = new Set([
    I_AM,
    I_HAVE,
    ...[...confirmedByChoice.values(), ...unconfirmedByChoice.values()].map(({ supported }) => supported),
]);

export function isImplemented(service: number): boolean {
    return implemented.has(service);
}

/** ReadProperty, Who-Is, Who-Has, SubscribeCOV, SubscribeCOVProperty. */
export const alwaysSupported: readonly number[] = [12, 34, 33, 5, 38];
