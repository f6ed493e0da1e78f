import type { PlayedDevice } from '../PlayedDevice';
import type { PlayedObject } from '../PlayedObject';
import { perDevice, type Peer, type RequestOf, type SiteService } from '../Service';
import { propertyNumber, Refusal } from '../Values';

type Reference = RequestOf<'subscribeCovProperty'>['monitoredPropertyIdentifier'];

interface Subscription {
    peer: Peer;
    process: number;
    object: PlayedObject;
    reported: Reference[];
    isConfirmed: boolean;
    endsAt: number;
}

const PRESENT_VALUE = { propertyIdentifier: propertyNumber('present-value') };
const STATUS_FLAGS = { propertyIdentifier: propertyNumber('status-flags') };

const held = perDevice(() => new Map<string, Subscription>());

/** Without those whose lifetime is over. */
export const SubscriptionsOf = (device: PlayedDevice): Subscription[] =>
    [...held(device).values()].filter(({ endsAt }) => endsAt > Date.now());

function notify(device: PlayedDevice, { peer, process, object, reported, isConfirmed, endsAt }: Subscription): void {
    const notification = {
        subscriberProcessIdentifier: process,
        initiatingDeviceIdentifier: device.self.id,
        monitoredObjectIdentifier: object.id,
        timeRemaining: endsAt === Infinity ? 0 : Math.ceil((endsAt - Date.now()) / 1000),
        listOfValues: reported.map(each => ({ ...each, value: object.read(each.propertyIdentifier, each.propertyArrayIndex) })),
    };
    if (isConfirmed) void device.ask('confirmedCovNotification', notification, peer);
    else device.tell('unconfirmedCovNotification', notification, peer);
}

/** As a device broadcasts it after a restart. */
export function NotifyRestart(device: PlayedDevice): void {
    device.tell('unconfirmedCovNotification', {
        subscriberProcessIdentifier: 0,
        initiatingDeviceIdentifier: device.self.id,
        monitoredObjectIdentifier: device.self.id,
        timeRemaining: 0,
        listOfValues: ['system-status', 'time-of-device-restart', 'last-restart-reason']
            .map(propertyNumber)
            .map(propertyIdentifier => ({ propertyIdentifier, value: device.self.read(propertyNumber('system-status')) })),
    });
}

function subscribe(device: PlayedDevice, request: RequestOf<'subscribeCov'>, peer: Peer, property?: Reference): void {
    const { subscriberProcessIdentifier: process, monitoredObjectIdentifier, issueConfirmedNotifications, lifetime } = request;
    const key = JSON.stringify([peer, process, monitoredObjectIdentifier, property]);
    if (issueConfirmedNotifications === undefined && lifetime === undefined) return void held(device).delete(key);

    const object = device.object(monitoredObjectIdentifier);
    if (!object.has((property ?? PRESENT_VALUE).propertyIdentifier)) {
        throw property
            ? new Refusal('property', 'unknown-property')
            : new Refusal('object', 'optional-functionality-not-supported');
    }
    const reported = [property ?? PRESENT_VALUE, STATUS_FLAGS].filter(each => object.has(each.propertyIdentifier));
    const endsAt = lifetime ? Date.now() + lifetime * 1000 : Infinity;
    const subscription = { peer, process, object, reported, isConfirmed: issueConfirmedNotifications === true, endsAt };
    held(device).set(key, subscription);
    // after the acknowledgement
    device.site.after(0, () => notify(device, subscription));
}

/** Every `set` or write of a reported property is notified, whatever the increment; a value given as a function never is. */
export default {
    setUp(device) {
        device.on('change', (object, property) => {
            for (const each of SubscriptionsOf(device)) {
                if (each.object === object && each.reported.some(({ propertyIdentifier }) => propertyIdentifier === property))
                    notify(device, each);
            }
        });
    },
    confirmed: {
        subscribeCov: (device, request, peer) => subscribe(device, request, peer),
        subscribeCovProperty: (device, request, peer) => subscribe(device, request, peer, request.monitoredPropertyIdentifier),
    },
} satisfies SiteService;
