/*
 * Takes one property value from a peer's tagged octets to the callbacks' setters, or refuses it
 * with an error code. `write` first asks whether the property exists and whether the peer may
 * write it, then hands over to `writeValue`, which can also be entered directly to skip those two
 * questions. There the value goes one of four ways: to the held property's own `write`, to
 * `relinquish`, to a single setter, or element by element through `writeArray`. Octets are decoded
 * into ready setters before the first of these is called. The only state kept between writes is
 * the set of tried priorities of each object.
 */
import { propertyRecord } from '../../../../Enumerations/Lookup';
import { listOf } from '../../Codec/Constructed';
import type { Type } from '../../Codec/Type';
import type { Transport } from '../../Engine/Contracts';
import { dateTime } from '../../Types/Common';
import type { HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import type { ArrayIndex, Callbacks, Setter } from './Callbacks';
import { callbackDatatypes, type DatatypeName } from './Datatypes';
import { readAs } from './GivenValues';
import { heldProperty } from './Held';
import { hasProperty, PRIORITIES, tableDatatype, type PropertyReader, type TableDatatype } from './Reading';

/** One value that a peer wants to write, as its tagged octets. */
interface PropertyWrite {
    propertyIdentifier: number;
    /**
     * Absent means the whole property, 0 the size of an array, and 1 upwards its elements.
     */
    propertyArrayIndex?: ArrayIndex;
    value: Uint8Array;
    priority?: number | undefined;
}

/** Whether a peer can be allowed to write it at all. */
export function canBeWritable(object: HostedObject, property: number): boolean {
    // A property that isn't held lives behind the callbacks and is written there. A held one needs
    // a `write` of its own, unless the table goes first for it.
    const held = heldProperty(object, property);
    return property !== properties.priorityArray && (!held || held.tableFirst || held.write !== undefined);
}

/**
 * An application-tagged Null is one octet: tag number 0 with length 0.
 */
const isNull = (value: Uint8Array) => value.length === 1 && value[0] === 0;

/** Carries out what peers write. Nothing reaches a setter before the whole value has passed the layer's checks. */
export class PropertyWriter {
    /** The priorities at which peers have tried objects that are otherwise not theirs to command. The system saves them. */
    private readonly tried = new WeakMap<HostedObject, Set<number>>();

    constructor(
        private readonly callbacks: Callbacks,
        private readonly reader: PropertyReader,
        private readonly log: Transport['log'],
    ) {}

    /** As they were saved. */
    setTried(object: HostedObject, priorities: readonly number[]): void {
        // Replaces whatever was noted for the object, and copies the list, so later trials don't
        // alter the caller's array.
        this.tried.set(object, new Set(priorities));
    }

    write(object: HostedObject, write: PropertyWrite): void {
        const property = write.propertyIdentifier;
        if (!hasProperty(object, property)) throw new Refusal(errorCodes.unknownProperty);
        // `allowsTrial` notes priorities as it decides, so it must run only for a property that
        // isn't writable anyway. The order of the two conditions sees to that.
        if (!object.writable.has(property) && !this.allowsTrial(object, write)) throw new Refusal(errorCodes.writeAccessDenied);
        this.writeValue(object, write);
    }

    /**
     * Out of service, an object takes any Present_Value, so that a peer can try what depends on it (clause 12.2.4). Back in
     * service, what was commanded then can still be released: an output would stay there for good.
     */
    private allowsTrial(object: HostedObject, { propertyIdentifier, value, priority = PRIORITIES }: PropertyWrite): boolean {
        if (propertyIdentifier !== properties.presentValue) return false;
        // A new set enters the map only when a trial is noted below, so a denied write leaves no
        // entry behind.
        const priorities = this.tried.get(object) ?? new Set();
        const isOut = this.callbacks.get('Bool', object, properties.outOfService) === true;
        // Out of service, such a priority is let through, so that `writeValue` answers
        // `parameterOutOfRange` instead of a denial. It never gets into the set.
        if (priority < 1 || priority > PRIORITIES) return isOut;
        const isRelease = isNull(value);
        // Has to be read before the set changes: both the report and the verdict compare with it.
        const wasTried = priorities.has(priority);
        // With 8 tried and the object back in service, a Null at 8 empties the set and is allowed.
        // A second Null at 8 finds nothing and is denied.
        if (isRelease) priorities.delete(priority);
        else if (isOut) this.tried.set(object, priorities.add(priority));
        // Reported only when the set really changed, so repeated writes at one priority cause one
        // report.
        if (priorities.has(priority) !== wasTried && hasProperty(object, properties.priorityArray)) {
            const { device, identifier } = object;
            const place = [device.instance, identifier.type, identifier.instance, properties.priorityArray];
            this.callbacks.call('ListChanged', ...place, [...priorities]);
        }
        return isOut || (isRelease && wasTried);
    }

    /** As `write`, without asking what peers may write: for the device's own objects, and for what a new object begins with. */
    writeValue(
        object: HostedObject,
        { propertyIdentifier: property, propertyArrayIndex: index, value, priority = PRIORITIES }: PropertyWrite,
    ): void {
        // Asked here too, because callers that come in directly have not passed the checks of
        // `write`.
        if (!canBeWritable(object, property)) throw new Refusal(errorCodes.writeAccessDenied);
        if (priority < 1 || priority > PRIORITIES) throw new Refusal(errorCodes.parameterOutOfRange);
        const { type } = object.identifier;
        const isArray = propertyRecord(type, property)?.IsArray === true;
        if (!isArray && index !== undefined) throw new Refusal(errorCodes.propertyIsNotAnArray);
        const held = heldProperty(object, property);
        // Goes before the handling of Null, so a held property gets the Null octet and the
        // priority as they came and has to deal with both.
        if (held?.write) return held.write(object, { property, index, value, priority }, this.reader);
        // Only for Present_Value does Null release a priority. Elsewhere it is decoded as the
        // property's datatype like any other value.
        if (property === properties.presentValue && isNull(value)) {
            return this.callbacks.relinquish(object, property, priority);
        }

        const datatype = tableDatatype(type, property);
        if (!datatype) throw new Refusal(errorCodes.datatypeNotSupported);
        if (!isArray) return this.setter(datatype, value)(object, property, priority);
        if (index === undefined) return this.writeArray(object, property, datatype as DatatypeName, value);
        const size = this.reader.tableSize(object, property);
        // With a size of 3, index 3 passes and 4 is refused. An unknown size sets no limit here.
        if (size !== undefined && index > size) throw new Refusal(errorCodes.invalidArrayIndex);
        // Index 0 is the size of the array, so its value is decoded as an unsigned number and not
        // as an element.
        this.setter(index === 0 ? 'UnsignedInteger' : datatype, value)(object, property, priority, index);
    }

    /** The whole array, or none of it: a refused element brings the old ones back. */
    private writeArray(object: HostedObject, property: number, datatype: DatatypeName, octets: Uint8Array): void {
        const values = readAs(listOf(callbackDatatypes[datatype].type as Type<unknown>), octets);
        // All setters are made before the first is called: a third element that can't be converted
        // is found while the first two are still untouched.
        const elements = values.map(value => this.callbacks.setter(datatype, value as never));
        const size = this.reader.tableSize(object, property);
        if (size === undefined) throw new Refusal(errorCodes.unknownProperty);
        // Read before the resize, since shrinking could drop the last elements. Elements count
        // from 1, places in `old` from 0.
        const old = Array.from({ length: size }, (_, at) => this.callbacks.get(datatype, object, property, at + 1));
        const resize = (length: number) => this.callbacks.setter('UnsignedInteger', length)(object, property, PRIORITIES, 0);

        const isResized = elements.length !== size;
        if (isResized) resize(elements.length);
        // Counts the setters that have returned. If the third one throws, it is 2.
        let taken = 0;
        try {
            for (const set of elements) {
                set(object, property, PRIORITIES, taken + 1);
                taken++;
            }
        } catch (refusal) {
            // The size goes back first, so that the old elements have their places again when they
            // are written.
            if (isResized) this.restore(object, property, () => resize(size));
            // After a resize every old element is written again, otherwise only those already
            // replaced. With 4 elements, an unchanged size and the third refused, elements 1 and 2
            // are restored.
            for (const [at, value] of old.slice(0, isResized ? size : taken).entries()) {
                if (value === undefined) continue;
                const set = () => this.callbacks.setter(datatype, value as never)(object, property, PRIORITIES, at + 1);
                this.restore(object, property, set);
            }
            throw refusal;
        }
    }

    /**
     * A step that fails is logged and swallowed, so the remaining steps still run and the peer
     * gets the original refusal, not this error.
     */
    private restore({ identifier: { type, instance } }: HostedObject, property: number, step: () => void): void {
        try {
            step();
        } catch (error) {
            this.log(
                `Property ${property} of object ${type}, ${instance} could not be restored after a refused write: ${String(error)}`,
                'error',
            );
        }
    }

    private setter(datatype: TableDatatype, octets: Uint8Array): Setter {
        if (datatype !== 'DateTime') {
            return this.callbacks.setter(datatype, readAs(callbackDatatypes[datatype].type as Type<unknown>, octets) as never);
        }
        const value = readAs(dateTime, octets);
        // A DateTime is stored through two callbacks. Both setters are made before either is
        // called, so a bad time can't leave a new date behind.
        const [date, time] = [this.callbacks.setter('Date', value.date), this.callbacks.setter('Time', value.time)];
        return (object, property, priority) => {
            date(object, property, priority);
            time(object, property, priority);
        };
    }
}
