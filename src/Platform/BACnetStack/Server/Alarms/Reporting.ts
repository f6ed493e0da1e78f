import { objectProperties } from '../../../../Enumerations/Lookup';
import { findApplicationValue, numberIn, type ApplicationValue } from '../../Codec/ApplicationValue';
import { bitString, enumerated } from '../../Codec/Primitives';
import { decode, encode, type Type, type ValueOf } from '../../Codec/Type';
import { deviceObjectPropertyReference } from '../../Types/Common';
import type { eventValues } from '../../Types/Events';
import type { Hosting } from '../Hosting';
import { deviceObject, type HeldProperty, type HostedObject } from '../Model/Device';
import type { Cancel } from '../Model/Due';
import { properties } from '../Model/PropertyNumbers';
import { inhibitorOf } from '../Properties/Inhibition';
import { localTime, type DateTime } from '../Properties/LocalTime';
import { readReference, referenced } from '../Properties/References';
import {
    eventStates,
    eventTypes,
    type Algorithm,
    type EventState,
    type Observation,
    type PropertyReference,
    type Surroundings,
    type Transition,
} from './Algorithms';
import { notificationClassOf } from './NotificationClass';
import type { Notification } from './Notifications';
import { heldByReporting } from './Properties';

type EventValues = ValueOf<typeof eventValues>;
type Told = Pick<Notification, 'notifyType' | 'eventType' | 'toState'> & Partial<Notification>;

/** What an object reports of, and through whom. */
export interface Terms {
    readonly monitored: PropertyReference;
    readonly notificationClass: number;
    /** 0 alarm, 1 event. */
    readonly notifyType: number;
    /** Event_Detection_Enable. */
    readonly isDetecting: boolean;
    /** By transition, as Event_Enable. */
    readonly eventEnable: boolean[];
}

export interface Detection {
    readonly algorithm: Algorithm;
    readonly timeDelay: number;
    /** Undefined: the same as Time_Delay. */
    readonly timeDelayNormal: number | undefined;
    /** Of a floating limit. */
    readonly setpoint?: PropertyReference | undefined;
    /** The properties by which the object itself tells the parameters. */
    readonly served?: ReadonlyMap<number, HeldProperty>;
}

const ACK_NOTIFICATION = 2;

/** The place of a state's transition in Event_Enable, Acked_Transitions, Event_Time_Stamps and a class's Priority. */
export function transitionTo(state: number): number {
    if (state === eventStates.normal) return 2;
    return state === eventStates.fault ? 1 : 0;
}

const ANY = 255;
const NEVER: DateTime = {
    date: { year: ANY, month: ANY, day: ANY, weekday: ANY },
    time: { hour: ANY, minute: ANY, second: ANY, hundredths: ANY },
};

const NO_FAULT = 0;
const CONFIGURATION_ERROR = 10;
const MONITORED_OBJECT_FAULT = 14;
/** What a notification tells of the surroundings has to leave it room in every recipient's APDU. */
const LONGEST_VALUE = 100;

/** Event state detection of one object (clause 13.2): of its own value, or by an Event Enrollment of another's. */
export class Reporting {
    state: EventState = eventStates.normal;
    /** By transition, as the two properties have them. */
    readonly acked = [true, true, true];
    readonly timeStamps = [NEVER, NEVER, NEVER];
    /** To which state the last transitions have led and by what type of event, in the same order. */
    private readonly lastTransitions: { to: EventState; eventType: number }[] = [];
    /** Reliability of the monitored object at the last look. */
    private reliability = NO_FAULT;
    /** The monitored value at the last transition, and before the first one that of the first look. */
    private last: ApplicationValue | undefined;
    /** A transition that its delay holds up. */
    private pending: { to: EventState; at: number; cancel: Cancel } | undefined;
    /** The look that comes with the next tick. */
    private look: Cancel | undefined;
    private isLooking = false;
    private readonly watches: Cancel[] = [];
    private readonly listed: number[] = [];

    constructor(
        readonly object: HostedObject,
        private readonly hosting: Hosting,
        public terms: Terms,
        public detection?: Detection,
    ) {
        this.start();
    }

    /** Event_State and what has been acknowledged outlive a change of the settings. */
    change(terms: Terms, detection: Detection | undefined): void {
        this.stop();
        this.terms = terms;
        this.detection = detection;
        this.start();
    }

    /** Of an object that reports no longer. */
    end(): void {
        this.stop();
        this.unlist();
        this.object.reporting = undefined;
        this.tellState();
    }

    /** A property that it serves for its object. */
    held(property: number): HeldProperty | undefined {
        return this.detection?.served?.get(property) ?? heldByReporting.get(property);
    }

    stop(): void {
        this.forgetPending();
        this.look?.();
        for (const stop of this.watches.splice(0)) stop();
    }

    /** As Status_Flags tells it. */
    get isInAlarm(): boolean {
        return this.state !== eventStates.normal;
    }

    /** What an Event Enrollment has as its own Reliability. */
    get ownReliability(): number {
        if (this.state !== eventStates.fault) return NO_FAULT;
        return referenced(this.object.device, this.terms.monitored) ? MONITORED_OBJECT_FAULT : CONFIGURATION_ERROR;
    }

    /** Whether the last transition of its kind led to this state; an off-normal one may be named in general. */
    isLast(state: number): boolean {
        const last = this.lastTransitions[transitionTo(state)]?.to;
        return last !== undefined && (last === state || state === eventStates.offnormal);
    }

    /** Clause 13.5: also the recipients hear of it. */
    acknowledge(state: number): void {
        const transition = transitionTo(state);
        this.acked[transition] = true;
        this.hosting.changes.changed(this.object, properties.ackedTransitions);
        const { eventType } = this.lastTransitions[transition] ?? this;
        this.notify(transition, this.now(), { notifyType: ACK_NOTIFICATION, toState: state, eventType });
    }

    get eventType(): number {
        return this.detection?.algorithm.eventType ?? eventTypes.none;
    }

    private tellState(): void {
        const { changes } = this.hosting;
        for (const property of [properties.eventState, properties.statusFlags]) changes.changed(this.object, property);
    }

    /** The system lists properties or takes them out, some of which are listed here as well. */
    relist<T>(change: () => T): T {
        this.unlist();
        const result = change();
        this.list();
        return result;
    }

    /** Adds to Property_List what the standard gives the type and the system hasn't listed. */
    private list(): void {
        const { enabled, identifier } = this.object;
        const { served = [], timeDelayNormal } = this.detection ?? {};
        this.unlist();
        for (const [property] of [...heldByReporting, ...served]) {
            if (enabled.has(property) || !objectProperties(identifier.type)?.has(property)) continue;
            if (property === properties.timeDelayNormal && timeDelayNormal === undefined) continue;
            enabled.add(property);
            this.listed.push(property);
        }
    }

    private unlist(): void {
        for (const property of this.listed.splice(0)) this.object.enabled.delete(property);
    }

    private start(): void {
        this.list();
        if (!this.terms.isDetecting) return;
        const look = () => this.evaluate();
        const { monitored } = this.terms;
        const reliability = { ...monitored, propertyIdentifier: properties.reliability };
        for (const each of [monitored, reliability, this.detection?.setpoint, inhibitorOf(this.object)]) {
            if (!each) continue;
            const place = { ...each.objectIdentifier, property: each.propertyIdentifier };
            this.watches.push(this.hosting.changes.watch(this.object.device, place, look));
        }
        // The system may still be building what is monitored.
        this.lookSoon();
    }

    /** What it reports may bring it back here, by way of another enrollment. */
    private evaluate(): void {
        if (this.isLooking) return this.lookSoon();
        this.isLooking = true;
        try {
            if (this.detection) this.detect(this.detection);
        } finally {
            this.isLooking = false;
        }
    }

    private detect(detection: Detection): void {
        const { state } = this;
        const monitored = referenced(this.object.device, this.terms.monitored);
        // What isn't there can't be judged, and an alarm of it would never end.
        const reliability = monitored
            ? (this.read(monitored, properties.reliability, enumerated) ?? NO_FAULT)
            : CONFIGURATION_ERROR;
        if (reliability !== this.reliability) return this.changeReliability(reliability);
        const seen = reliability === NO_FAULT ? this.observe(detection) : undefined;
        const next = seen && this.next(detection, seen);
        if (!next) return this.forgetPending();
        if (!next.isImmediate && !this.hasWaited(next.to, detection)) return;
        this.last = seen.value;
        this.enter(next.to, detection.algorithm.eventType, () =>
            detection.algorithm.values(state, next.to, seen, this.surroundings()),
        );
    }

    private next({ algorithm }: Detection, seen: Observation): Transition | undefined {
        const inhibitor = this.readValue(inhibitorOf(this.object));
        if (!inhibitor || numberIn(inhibitor) !== 1) return algorithm.next(this.state, seen);
        return this.state === eventStates.normal ? undefined : { to: eventStates.normal, isImmediate: true };
    }

    private observe({ setpoint: reference }: Detection): Observation | undefined {
        const value = this.readValue(this.terms.monitored);
        const setpoint = reference ? this.readValue(reference) : undefined;
        const centre = setpoint ? numberIn(setpoint) : 0;
        if (!value || (reference && !setpoint) || centre === undefined) return undefined;
        this.last ??= value;
        return { value, last: this.last, setpoint: centre };
    }

    /** Whether what calls for the transition has held for the delay. A repeat doesn't begin it anew. */
    private hasWaited(to: EventState, { timeDelay, timeDelayNormal = timeDelay }: Detection): boolean {
        const { due, transport } = this.hosting;
        const isReturn = this.state !== eventStates.normal && to === eventStates.normal;
        const delay = isReturn ? timeDelayNormal : timeDelay;
        if (delay === 0) return true;
        if (this.pending?.to === to) return this.pending.at <= transport.elapsed();
        this.forgetPending();
        const at = transport.elapsed() + delay;
        this.pending = { to, at, cancel: due.at(at, () => this.evaluate()) };
        return false;
    }

    private forgetPending(): void {
        this.pending?.cancel();
        this.pending = undefined;
    }

    /** Each other fault is an event of its own (clause 13.2.2). */
    private changeReliability(reliability: number): void {
        this.reliability = reliability;
        this.last = undefined;
        const to = reliability === NO_FAULT ? eventStates.normal : eventStates.fault;
        this.enter(to, eventTypes.changeOfReliability, () => {
            const { monitored } = this.terms;
            const isOwn = referenced(this.object.device, monitored) === this.object;
            const { statusFlags } = properties;
            return {
                changeOfReliability: {
                    reliability: isOwn ? reliability : this.ownReliability,
                    statusFlags: this.flagsOf(this.object),
                    propertyValues: isOwn
                        ? this.valuesOf(monitored, monitored.propertyIdentifier)
                        : [
                              {
                                  propertyIdentifier: properties.objectPropertyReference,
                                  value: encode(deviceObjectPropertyReference, monitored),
                              },
                              ...this.valuesOf(monitored, monitored.propertyIdentifier, properties.reliability, statusFlags),
                          ],
                },
            };
        });
    }

    private enter(to: EventState, eventType: number, values: () => EventValues): void {
        this.forgetPending();
        const from = this.state;
        const transition = transitionTo(to);
        const { device } = this.object;
        const { ackRequired } = notificationClassOf(device, this.terms.notificationClass, this.hosting);
        const timestamp = this.now();
        this.state = to;
        this.lastTransitions[transition] = { to, eventType };
        this.timeStamps[transition] = timestamp;
        this.acked[transition] = !ackRequired[transition];
        this.tellState();
        if (this.terms.eventEnable[transition]) {
            this.notify(transition, timestamp, {
                notifyType: this.terms.notifyType,
                eventType,
                ackRequired: ackRequired[transition],
                fromState: from,
                toState: to,
                eventValues: values(),
            });
        }
        // The value may call for the next transition already.
        this.lookSoon();
    }

    private lookSoon(): void {
        this.look?.();
        this.look = this.hosting.due.in(0, () => this.evaluate());
    }

    private notify(transition: number, timestamp: DateTime, told: Told): void {
        const { object, hosting, terms } = this;
        const { priority, recipients } = notificationClassOf(object.device, terms.notificationClass, hosting);
        hosting.notifications.distribute(object, recipients, transition, {
            initiatingDeviceIdentifier: deviceObject(object.device).identifier,
            eventObjectIdentifier: object.identifier,
            timestamp: { dateTime: timestamp },
            notificationClass: terms.notificationClass,
            priority: priority[transition]!,
            ...told,
        });
    }

    private now(): DateTime {
        const { callbacks, transport } = this.hosting;
        return localTime(callbacks, this.object.device, transport.now());
    }

    private surroundings(): Surroundings {
        const { monitored } = this.terms;
        const object = referenced(this.object.device, monitored);
        const [presentValue] = this.valuesOf(monitored, properties.presentValue);
        return { monitored, statusFlags: this.flagsOf(object), presentValue: presentValue?.value };
    }

    private flagsOf(object: HostedObject | undefined): boolean[] {
        return (object && this.read(object, properties.statusFlags, bitString)) ?? [false, false, false, false];
    }

    /** The wanted properties that the object has, with their values. */
    private valuesOf(place: PropertyReference, ...wanted: number[]) {
        return wanted.flatMap(propertyIdentifier => {
            const value = readReference(this.object.device, { ...place, propertyIdentifier }, this.hosting);
            return value && value.length <= LONGEST_VALUE ? [{ propertyIdentifier, value }] : [];
        });
    }

    private read<T>(object: HostedObject, property: number, type: Type<T>): T | undefined {
        const value = this.hosting.reader.find(object, property);
        return value && decode(type, value);
    }

    /** Undefined also for a constructed value: no algorithm looks at one. */
    private readValue(reference: PropertyReference): ApplicationValue | undefined {
        const octets = readReference(this.object.device, reference, this.hosting);
        return octets && findApplicationValue(octets);
    }
}
