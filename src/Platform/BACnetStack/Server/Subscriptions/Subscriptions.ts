import { decodeApplicationValue } from '../../Codec/ApplicationValue';
import { isSame } from '../../Codec/Octets';
import { encode } from '../../Codec/Type';
import type { Address, Transport } from '../../Engine/Contracts';
import { confirmedServices, unconfirmedServices } from '../../Messages/Services';
import { DEVICE, deviceObject, type HostedDevice, type HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal, TooLong } from '../Model/Refusal';
import { localTime } from '../Properties/LocalTime';
import type { PropertyReader } from '../Properties/Reading';
import { hasMovedBy } from './Increments';
import type { OpenNotifications } from './OpenNotifications';

/** One property that a subscriber watches. */
export interface Watch {
    readonly object: HostedObject;
    readonly property: number;
    readonly index: number | undefined;
    /** Goes before the object's own COV_Increment. */
    readonly increment: number | undefined;
    readonly isTimestamped: boolean;
}

interface WatchState extends Watch {
    /** Reported since it was looked at last. */
    isReported: boolean;
    /** Seconds since 1970-01-01 UTC. */
    reported: number;
    /** What the subscriber knows; undefined until it has been told, and after a notification that didn't arrive. */
    told: { value: Uint8Array; statusFlags: Uint8Array | undefined } | undefined;
}

/** What one request has subscribed to (clauses 13.14 to 13.16). */
export interface Subscription {
    readonly kind: 'object' | 'property' | 'multiple';
    readonly device: HostedDevice;
    readonly key: string;
    readonly subscriber: Address;
    /** The subscriber's `peerKey`. */
    readonly peer: string;
    readonly processIdentifier: number;
    readonly isConfirmed: boolean;
    /** Octets that the first value of a notification may have. */
    readonly room: number;
    /** In seconds that have passed; undefined: without end. */
    ends: number | undefined;
    readonly watches: Map<string, WatchState>;
    /** By which the subscriber reached us. */
    readonly ownAddress: Uint8Array | undefined;
    /** When a notification that couldn't be sent is tried again. */
    retries: number | undefined;
}

/** What SubscribeCOV reports beside Present_Value and Status_Flags (clause 13.1). */
const reportedWith: Readonly<Record<number, readonly number[]>> = {
    12: [properties.setpoint, properties.controlledVariableValue],
    24: [properties.updateTime],
};

export type Told = NonNullable<WatchState['told']>;
type Change = { watch: WatchState; now: Told };

const { confirmedCovNotification, confirmedCovNotificationMultiple } = confirmedServices;
const { unconfirmedCovNotification, unconfirmedCovNotificationMultiple } = unconfirmedServices;

/** What stands around each further value of a notification, at most. */
const VALUE_OVERHEAD = 24;
/** Unsigned, INTEGER, REAL, Double. */
const NUMBER_TAGS = new Set([2, 3, 4, 5]);

const SWEEP_INTERVAL = 1;
const RETRY_INTERVAL = 10;

/** The subscriptions of all hosted devices and the notifications that they are owed. Everything leaves from `tick`. */
export class Subscriptions {
    private readonly byDevice = new Map<HostedDevice, Map<string, Subscription>>();
    private readonly byObject = new WeakMap<HostedObject, Set<Subscription>>();
    private readonly due = new Set<Subscription>();
    private swept = 0;

    constructor(
        private readonly transport: Transport,
        private readonly reader: PropertyReader,
        /** A subscription's next notification waits for the answer to the last one. */
        private readonly open: OpenNotifications,
    ) {}

    /** Adds the watches to the subscription of this key, or renews it; throws when the device has no room for them. */
    subscribe(terms: Omit<Subscription, 'watches' | 'ownAddress' | 'retries'>, watches: readonly Watch[]): void {
        const known = this.byDevice.get(terms.device)?.get(terms.key);
        const all = new Map(known?.watches);
        const reported = this.transport.now();
        for (const watch of watches) all.set(watchKey(watch), { ...watch, isReported: true, reported, told: undefined });
        const others = this.ofDevice(terms.device).filter(each => each !== known);
        const count = others.reduce((sum, { watches: { size } }) => sum + size, all.size);
        if (count > terms.device.maxSubscriptions) throw new Refusal(errorCodes.noSpaceToAddListElement);
        if (known) this.end(known);
        const ownAddress = this.transport.ownAddress(terms.subscriber.port);
        this.add({ ...terms, watches: all, ownAddress, retries: undefined });
    }

    /** Ends the subscription, or only these of its watches. What isn't there needs no cancellation. */
    cancel(device: HostedDevice, key: string, watches?: readonly Watch[]): void {
        const subscription = this.byDevice.get(device)?.get(key);
        if (!subscription) return;
        this.end(subscription);
        for (const watch of watches ?? []) subscription.watches.delete(watchKey(watch));
        if (watches && subscription.watches.size > 0) this.add(subscription);
    }

    ofDevice(device: HostedDevice): Subscription[] {
        return [...(this.byDevice.get(device)?.values() ?? [])];
    }

    /** Seconds until it ends; 0: without end. */
    timeRemaining({ ends }: Subscription): number {
        return ends === undefined ? 0 : Math.max(1, Math.ceil(ends - this.transport.elapsed()));
    }

    /** A property may have changed, and with it what the layer works out of it. */
    report(object: HostedObject, property: number): void {
        for (const subscription of this.byObject.get(object) ?? []) {
            for (const watch of subscription.watches.values()) {
                if (watch.object !== object) continue;
                if (watch.property === property || !watch.isReported) watch.reported = this.transport.now();
                watch.isReported = true;
            }
            this.due.add(subscription);
        }
    }

    forget(object: HostedObject): void {
        for (const subscription of this.byObject.get(object) ?? []) {
            const watches = [...subscription.watches.values()].filter(watch => watch.object === object);
            this.cancel(subscription.device, subscription.key, watches);
        }
        this.byObject.delete(object);
    }

    forgetDevice(device: HostedDevice): void {
        for (const subscription of this.ofDevice(device)) this.end(subscription);
        this.byDevice.delete(device);
    }

    /** With another address of ours we are most likely on another network, where a stranger may have the subscriber's. */
    leaveNetwork(): void {
        for (const subscription of this.all()) {
            const ownAddress = this.transport.ownAddress(subscription.subscriber.port);
            if (ownAddress && !isSame(ownAddress, subscription.ownAddress)) this.end(subscription);
        }
    }

    /** Sends one notification, if one is due. */
    tick(): boolean {
        const now = this.transport.elapsed();
        if (now - this.swept >= SWEEP_INTERVAL) this.sweep(now);
        // What the getters report meanwhile is for the next tick.
        for (const subscription of [...this.due]) {
            if (this.mustWait(subscription) || subscription.device.communication !== 'enabled') continue;
            this.due.delete(subscription);
            if (this.notify(subscription)) return true;
        }
        return false;
    }

    private all(): Subscription[] {
        return [...this.byDevice.keys()].flatMap(device => this.ofDevice(device));
    }

    private mustWait(subscription: Subscription): boolean {
        const { isConfirmed, peer, subscriber } = subscription;
        return isConfirmed && !this.open.hasRoom(peer, subscriber.port, subscription);
    }

    private sweep(now: number): void {
        this.swept = now;
        for (const subscription of this.all()) {
            if (subscription.ends !== undefined && subscription.ends <= now) this.end(subscription);
            else if (subscription.retries !== undefined && subscription.retries <= now) {
                subscription.retries = undefined;
                this.due.add(subscription);
            }
        }
    }

    private add(subscription: Subscription): void {
        const ofDevice = this.byDevice.get(subscription.device);
        if (ofDevice) ofDevice.set(subscription.key, subscription);
        else this.byDevice.set(subscription.device, new Map([[subscription.key, subscription]]));
        this.due.add(subscription);
        for (const { object } of subscription.watches.values()) {
            const subscriptions = this.byObject.get(object);
            if (subscriptions) subscriptions.add(subscription);
            else this.byObject.set(object, new Set([subscription]));
        }
    }

    private end(subscription: Subscription): void {
        this.open.withdraw(subscription.peer, subscription);
        this.byDevice.get(subscription.device)?.delete(subscription.key);
        this.due.delete(subscription);
        for (const { object } of subscription.watches.values()) this.byObject.get(object)?.delete(subscription);
    }

    /** Whether there was something to tell. */
    private notify(subscription: Subscription): boolean {
        const changes = this.changes(subscription);
        if (changes.length === 0) return false;
        const { device, subscriber, isConfirmed } = subscription;
        const common = {
            subscriberProcessIdentifier: subscription.processIdentifier,
            initiatingDeviceIdentifier: deviceObject(device).identifier,
            timeRemaining: this.timeRemaining(subscription),
        };
        const isMultiple = subscription.kind === 'multiple';
        const [confirmed, unconfirmed] = isMultiple
            ? [confirmedCovNotificationMultiple, unconfirmedCovNotificationMultiple]
            : [confirmedCovNotification, unconfirmedCovNotification];
        const body = isMultiple
            ? encode(confirmedCovNotificationMultiple.request, { ...common, ...this.groups(device, changes) })
            : encode(confirmedCovNotification.request, { ...common, ...this.values(subscription.kind, changes[0]!) });
        const isSent = isConfirmed
            ? this.startConfirmed(subscription, confirmed.choice, body, changes)
            : this.transport.sendUnconfirmed(subscriber, unconfirmed.choice, body, { sender: device });
        if (!isSent) {
            subscription.retries = this.transport.elapsed() + RETRY_INTERVAL;
            oweAgain(changes);
        }
        return true;
    }

    private startConfirmed(subscription: Subscription, service: number, body: Uint8Array, changes: readonly Change[]): boolean {
        const { subscriber: to, device: sender, peer } = subscription;
        return this.open.start(peer, subscription, {
            ...{ to, sender, service, body },
            done(kind) {
                if (kind === 'timeout') for (const { watch } of changes) watch.told = undefined;
            },
            // Watches may outlive the end of the others.
            withdrawn: () => oweAgain(changes),
        });
    }

    /** The reported watches whose subscriber knows another value, as many as fit one notification. */
    private changes(subscription: Subscription): Change[] {
        const changes: Change[] = [];
        let { room } = subscription;
        for (const watch of subscription.watches.values()) {
            if (!watch.isReported) continue;
            const now = this.look(watch, room);
            if (now === 'tooLong' && changes.length > 0) {
                // The next notification carries it.
                this.due.add(subscription);
                break;
            }
            watch.isReported = false;
            if (!now || now === 'tooLong' || !hasChanged(now, watch.told, watch.increment ?? ownIncrement(watch, this.reader)))
                continue;
            watch.told = now;
            changes.push({ watch, now });
            room -= now.value.length + VALUE_OVERHEAD;
        }
        return changes;
    }

    private look({ object, property, index }: Watch, room: number): Told | 'tooLong' | undefined {
        try {
            const value = this.reader.read(object, property, index, room);
            return { value, statusFlags: this.reader.find(object, properties.statusFlags) };
        } catch (error) {
            if (error instanceof TooLong) return 'tooLong';
            if (error instanceof Refusal) return undefined;
            throw error;
        }
    }

    private values(kind: Subscription['kind'], { watch, now }: Change) {
        const { object, property, index } = watch;
        const reported = kind === 'object' ? (reportedWith[object.identifier.type] ?? []) : [];
        const beside = reported.flatMap(propertyIdentifier => {
            const value = this.reader.find(object, propertyIdentifier);
            return value ? [{ propertyIdentifier, value }] : [];
        });
        const flags = property === properties.statusFlags ? undefined : now.statusFlags;
        return {
            monitoredObjectIdentifier: object.identifier,
            listOfValues: [
                { propertyIdentifier: property, propertyArrayIndex: index, value: now.value },
                ...(flags ? [{ propertyIdentifier: properties.statusFlags, value: flags }] : []),
                ...beside,
            ],
        };
    }

    private groups(device: HostedDevice, changes: readonly Change[]) {
        const local = (seconds: number) => localTime(this.reader.callbacks, device, seconds);
        const stamped = changes.filter(({ watch }) => watch.isTimestamped).map(({ watch }) => watch.reported);
        const byObject = new Map<HostedObject, Change[]>();
        for (const change of changes) byObject.set(change.watch.object, [...(byObject.get(change.watch.object) ?? []), change]);
        return {
            timestamp: stamped.length > 0 ? local(Math.max(...stamped)) : undefined,
            listOfCovNotifications: [...byObject].map(([{ identifier }, ofObject]) => ({
                monitoredObjectIdentifier: identifier,
                listOfValues: ofObject.map(({ watch, now }) => ({
                    propertyIdentifier: watch.property,
                    propertyArrayIndex: watch.index,
                    value: now.value,
                    timeOfChange: watch.isTimestamped ? local(watch.reported).time : undefined,
                })),
            })),
        };
    }
}

function oweAgain(changes: readonly Change[]): void {
    for (const { watch } of changes) Object.assign(watch, { isReported: true, told: undefined });
}

/** A Device object keeps its subscriptions when it is renumbered. */
export function watchKey({ object: { identifier }, property, index }: Watch): string {
    const { type, instance } = identifier;
    return `${type}/${type === DEVICE ? '' : instance}/${property}/${index ?? ''}`;
}

function numberOf(octets: Uint8Array): number | undefined {
    if (octets.length === 0 || !NUMBER_TAGS.has(octets[0]! >> 4)) return undefined;
    return decodeApplicationValue(octets).value as number;
}

/** What the object itself takes for a change of the property. */
export function ownIncrement(
    { object, property }: Pick<Watch, 'object' | 'property'>,
    reader: PropertyReader,
): number | undefined {
    const own = property === properties.presentValue ? reader.find(object, properties.covIncrement) : undefined;
    return own && numberOf(own);
}

export function hasChanged(now: Told, told: Told | undefined, increment: number | undefined): boolean {
    if (!told || !isSame(now.statusFlags, told.statusFlags)) return true;
    if (isSame(now.value, told.value)) return false;
    const [value, last] = increment === undefined ? [] : [numberOf(now.value), numberOf(told.value)];
    if (increment === undefined || value === undefined || last === undefined) return true;
    return hasMovedBy(increment, last, value);
}
