/*
 * Plays one BACnet object in memory: it holds properties as encoded octets, fills in what the
 * standard requires, and answers reads and writes with values or the Refusal a peer would get.
 * Values lie in two layers: one shared between objects of a type and left unchanged, and the
 * object's own, which takes changes and hides what lies below. A peer's write is checked and then
 * stored through the same path as a test's change, which reports it to a callback. On a
 * commandable object it fills a priority slot instead, and present-value is worked out from the
 * slots when read.
 */
import { enumerationName, objectProperties, propertyRecord } from '../../src/Enumerations/Lookup';
import { decodeApplicationValue } from '../../src/Platform/BACnetStack/Codec/ApplicationValue';
import { textOf } from '../../src/Platform/BACnetStack/Codec/CharacterSets';
import { DecodeError } from '../../src/Platform/BACnetStack/Codec/DecodeError';
import { datatypeOf } from '../../src/Platform/BACnetStack/Types/PropertyTypes';
import { sampleOf } from './Samples';
import { encodeValue, joined, objectId, propertyNumber, Refusal, splitElements, Tagged } from './Values';
import type { Encoded, Given, Named, ObjectIdentifier } from './Values';

/** By name or number. `undefined` takes away a property that the standard requires. */
export type Properties = Readonly<Record<string, Given | undefined>>;

/** What the standard requires and the description leaves out is filled in. With a "relinquish-default" it is commandable. */
export interface ObjectDescription {
    /** Such as "analog-input 1". */
    id: string;
    name?: string;
    properties?: Properties;
    /** One record for many objects of a type: it is encoded once. */
    shared?: Properties;
    /** Beside those that no device lets a peer write. */
    readOnly?: Named[];
}

/**
 * A Refusal is thrown when the property is read, a function is called anew at each read, and
 * undefined means that the object lacks the property.
 */
type Held = Encoded | Refusal | (() => Given) | undefined;
type Layer = Map<number, Held>;

const IDENTIFIER = propertyNumber('object-identifier');
const NAME = propertyNumber('object-name');
const TYPE = propertyNumber('object-type');
const PROPERTY_LIST = propertyNumber('property-list');
const PRESENT_VALUE = propertyNumber('present-value');
const PRIORITY_ARRAY = propertyNumber('priority-array');
const RELINQUISH_DEFAULT = propertyNumber('relinquish-default');
const COMMAND_PRIORITY = propertyNumber('current-command-priority');
const LOWEST_PRIORITY = 16;
/** The one array whose size a peer may write, and what its new places hold. */
const EXCEPTION_SCHEDULE = propertyNumber('exception-schedule');
const NO_EXCEPTION = Tagged.Raw('0e 0cffffffff 0f 2e2f 3910');

/**
 * These bind peers only; `set` ignores them. The priority-array is among them because a peer
 * changes a slot by writing present-value with a priority.
 */
const neverWritten = new Set(
    `object-identifier object-type property-list status-flags event-state priority-array current-command-priority object-list
    system-status vendor-name vendor-identifier model-name firmware-revision protocol-version protocol-revision
    protocol-services-supported protocol-object-types-supported max-apdu-length-accepted segmentation-supported
    database-revision local-date local-time log-buffer`
        .split(/\s+/)
        .map(propertyNumber),
);

const isNull = (octets: Uint8Array) => octets.length === 1 && octets[0] === 0;

/**
 * Plain values are encoded here, once. Functions stay uncalled, so that what they return is
 * current when somebody reads it.
 */
function hold(type: number, property: number, value: Given | undefined): Held {
    if (value === undefined || value instanceof Refusal) return value;
    return typeof value === 'function' ? (value as () => Given) : encodeValue(type, property, value);
}

/**
 * Later entries win: `below` goes in first and `properties` overwrite it, so a description can
 * replace even the built-in object-name.
 */
function layerOf(type: number, properties: Properties, below: Iterable<[number, Held]> = []): Layer {
    const layer: Layer = new Map(below);
    for (const [name, value] of Object.entries(properties))
        layer.set(propertyNumber(name), hold(type, propertyNumber(name), value));
    return layer;
}

/**
 * One constant for all objects without a shared record. A fresh empty object for each would miss
 * the cache below, which goes by identity.
 */
const NOTHING: Properties = {};
const sharedLayers = new WeakMap<Properties, Map<number, Layer>>();

/**
 * Layers are kept by record and type, since the same property may be encoded differently in
 * another type. The samples of required properties lie lowest and the record overrides them.
 * Changing a record after its first use has no effect on that type's layer.
 */
function sharedLayer(type: number, shared = NOTHING): Layer {
    const byType = sharedLayers.get(shared) ?? new Map<number, Layer>();
    if (!byType.has(type)) {
        const required = [...(objectProperties(type) ?? [])].filter(([, record]) => record.Conformance !== 'O');
        const filled = required.map(([property, record]): [number, Held] => [property, sampleOf(record, false)]);
        sharedLayers.set(shared, byType.set(type, layerOf(type, shared, filled)));
    }
    return byType.get(type)!;
}

/** One object of a played device. Tests use `get` and `set`; services use `read` and `write`, which keep the standard's rules. */
export class PlayedObject {
    readonly id: ObjectIdentifier;
    private readonly shared: Layer;
    private readonly own: Layer;

    constructor(
        readonly description: ObjectDescription,
        private readonly onChange: (object: PlayedObject, property: number) => void,
    ) {
        const { id, name = id, properties = {}, shared } = description;
        this.id = objectId(id);
        const { type } = this.id;
        this.shared = sharedLayer(type, shared);
        // These are functions so that the property list follows later calls of `set`. It leaves
        // out itself and the three properties that identify the object.
        this.own = layerOf(type, properties, [
            [IDENTIFIER, () => this.id],
            [NAME, () => name],
            [TYPE, () => type],
            [
                PROPERTY_LIST,
                () => this.properties.filter(property => ![IDENTIFIER, NAME, TYPE, PROPERTY_LIST].includes(property)),
            ],
        ]);
        if (!this.has(RELINQUISH_DEFAULT)) return;
        if (!this.has(PRIORITY_ARRAY)) this.own.set(PRIORITY_ARRAY, Array<Uint8Array>(LOWEST_PRIORITY).fill(Tagged.Null));
        // The object's own present-value becomes its default unless it brings a default of its
        // own: with present-value 20 and empty slots it reads 20. This must come before
        // present-value is replaced below, or the default would be read through the function that
        // itself reads the default, without end.
        if (this.own.has(PRESENT_VALUE) && !this.own.has(RELINQUISH_DEFAULT))
            this.own.set(RELINQUISH_DEFAULT, this.own.get(PRESENT_VALUE));
        this.own.set(PRESENT_VALUE, () => this.commandedValue());
        this.own.set(COMMAND_PRIORITY, () => (this.commandPriority ? Tagged.Unsigned(this.commandPriority) : null));
    }

    get properties(): number[] {
        // Keys that hold undefined are dropped here, so a property taken away in the own layer is
        // not listed although the shared layer has it.
        return [...new Set([...this.shared.keys(), ...this.own.keys()])].filter(property => this.has(property));
    }

    has(property: Named): boolean {
        // A property that holds a Refusal counts as present, and functions are not called.
        return this.held(propertyNumber(property)) !== undefined;
    }

    /** A primitive value as a number, boolean, text or null. */
    get(property: Named, index?: number): unknown {
        const decoded = decodeApplicationValue(this.read(property, index));
        return decoded.datatype === 7 ? textOf(decoded.value) : decoded.value;
    }

    /** The device's own doing: no rule applies. On a commandable object "present-value" ends the commanding. */
    set(property: Named, value: Given | undefined): void {
        const number = propertyNumber(property);
        this.own.set(number, hold(this.id.type, number, value));
        // Comes after the value is stored, so the callback already reads the new one. It is called
        // even when the value is the same as before.
        this.onChange(this, number);
    }

    /** The tagged octets; throws the Refusal that a peer gets. */
    read(property: Named, index?: number): Uint8Array {
        const number = propertyNumber(property);
        if (index === undefined) return joined(this.value(number));
        const elements = this.array(number);
        // Places count from 1, and index 0 asks for the size: with 16 slots, index 0 gives 16,
        // index 16 the last slot, and index 17 is refused.
        const element = index === 0 ? Tagged.Unsigned(elements.length) : elements[index - 1];
        if (!element) throw new Refusal('property', 'invalid-array-index');
        return element;
    }

    /** Of an array or a list. */
    elements(property: Named): Uint8Array[] {
        const number = propertyNumber(property);
        const value = this.value(number);
        // An array that is held comes back itself, not a copy, and may belong to the shared layer,
        // so callers must not change it.
        return Array.isArray(value) ? value : this.split(number, value);
    }

    /** As a peer writes; throws the Refusal that it gets. */
    write(property: Named, octets: Uint8Array, { index, priority }: { index?: number; priority?: number } = {}): void {
        const number = propertyNumber(property);
        // Read first, so that a missing property is refused as unknown and not as write-protected.
        const before = this.value(number);
        if (!this.isWritable(number)) throw new Refusal('property', 'write-access-denied');
        if (number === PRESENT_VALUE && this.has(PRIORITY_ARRAY)) return this.command(octets, priority ?? LOWEST_PRIORITY);
        if (index === undefined) {
            // The property's record decides between many values and one. Without a record, the
            // form of the value held so far does.
            const record = propertyRecord(this.id.type, number);
            const isMany = record ? record.IsArray || record.IsList : Array.isArray(before);
            return this.set(number, isMany ? this.split(number, octets) : this.checked(number, octets));
        }
        const elements = this.array(number);
        if (index === 0 && number === EXCEPTION_SCHEDULE) {
            // Entries that still fit are kept: from two entries, size 3 adds an empty one and size
            // 1 leaves the first.
            const resized = Array.from({ length: octets.at(-1) ?? 0 }, (_, at) => elements[at] ?? NO_EXCEPTION);
            return this.set(number, resized);
        }
        if (index === 0) throw new Refusal('property', 'write-access-denied');
        if (index > elements.length) throw new Refusal('property', 'invalid-array-index');
        // `with` makes a copy. Changing the array in place could alter the shared layer, and with
        // it other objects.
        this.set(number, elements.with(index - 1, this.checked(number, octets)));
    }

    private held(property: number): Held {
        // Asks `has` instead of falling back on undefined, because an own undefined must hide the
        // shared value.
        return (this.own.has(property) ? this.own : this.shared).get(property);
    }

    private value(property: number): Encoded {
        const held = this.held(property) ?? new Refusal('property', 'unknown-property');
        if (held instanceof Refusal) throw held;
        return typeof held === 'function' ? encodeValue(this.id.type, property, held()) : held;
    }

    private array(property: number): Uint8Array[] {
        const value = this.value(property);
        // Lists are held as arrays too, but their record says that they are none, so they can't be
        // read or written by index.
        const isArray = property === PRIORITY_ARRAY || (propertyRecord(this.id.type, property)?.IsArray ?? Array.isArray(value));
        if (!isArray) throw new Refusal('property', 'property-is-not-an-array');
        return Array.isArray(value) ? value : this.split(property, value);
    }

    split(property: number, octets: Uint8Array): Uint8Array[] {
        const record = propertyRecord(this.id.type, property);
        const type = record && datatypeOf(record);
        try {
            // Without a known datatype the octets stay together as one copied element. Octets that
            // don't decode become a Refusal, while other errors pass through unchanged.
            return type ? splitElements(type, octets) : [Uint8Array.from(octets)];
        } catch (error) {
            throw error instanceof DecodeError ? new Refusal('property', 'invalid-data-type') : error;
        }
    }

    /** One value of the property's datatype and within the object's range. */
    private checked(property: number, octets: Uint8Array): Uint8Array {
        const [value = octets, ...more] = this.split(property, octets);
        if (more.length > 0) throw new Refusal('property', 'invalid-data-type');
        // Only present-value has a range, and both bounds belong to it: with number-of-states 3,
        // the values 1 to 3 pass, while 0 and 4 are refused.
        const range = property === PRESENT_VALUE && this.range();
        if (!range) return value;
        const number = Number(decodeApplicationValue(value).value);
        if (number < range[0] || number > range[1]) throw new Refusal('property', 'value-out-of-range');
        return value;
    }

    private range(): [number, number] | undefined {
        if (propertyRecord(this.id.type, PRESENT_VALUE)?.ReducedDatatype === 'BACnetBinaryPV') return [0, 1];
        if (this.has('number-of-states')) return [1, Number(this.get('number-of-states'))];
        if (!this.has('min-pres-value') || !this.has('max-pres-value')) return undefined;
        return [Number(this.get('min-pres-value')), Number(this.get('max-pres-value'))];
    }

    private isWritable(property: number): boolean {
        if (neverWritten.has(property) || this.description.readOnly?.map(propertyNumber).includes(property)) return false;
        const isInput = enumerationName('BACnetObjectType', this.id.type)?.endsWith('-input');
        // An input's present-value belongs to the device, so a peer may write it only while
        // out-of-service is true.
        return property !== PRESENT_VALUE || !isInput || this.get('out-of-service') === true;
    }

    private command(octets: Uint8Array, priority: number): void {
        if (priority < 1 || priority > LOWEST_PRIORITY) throw new Refusal('services', 'parameter-out-of-range');
        // Null gives the slot up, so it skips the checks of datatype and range.
        const value = isNull(octets) ? Tagged.Null : this.checked(PRESENT_VALUE, octets);
        const slot = this.holdsDateTime && !isNull(value) ? joined([Tagged.Raw('1e'), value, Tagged.Raw('1f')]) : value;
        this.set(PRIORITY_ARRAY, this.array(PRIORITY_ARRAY).with(priority - 1, slot));
        // `set` has reported the priority-array; this reports present-value as well, even if it
        // stays the same. With 50 in slot 8, writing 20 at priority 16 still reads 50, and 20
        // shows once slot 8 is Null.
        this.onChange(this, PRESENT_VALUE);
    }

    /** In a slot it stands between tags of its own (clause 21, BACnetPriorityValue). */
    private get holdsDateTime(): boolean {
        return propertyRecord(this.id.type, PRESENT_VALUE)?.ReducedDatatype === 'BACnetDateTime';
    }

    /** 0 when nobody commands. */
    private get commandPriority(): number {
        // The first filled slot wins, as lower numbers rank higher. Index 7 gives priority 8, and
        // the -1 of a search without a find gives 0.
        return this.array(PRIORITY_ARRAY).findIndex(slot => !isNull(slot)) + 1;
    }

    private commandedValue(): Uint8Array {
        if (this.commandPriority === 0) return this.read(RELINQUISH_DEFAULT);
        const slot = this.read(PRIORITY_ARRAY, this.commandPriority);
        // Takes off the opening and closing tag, one octet each, that `command` put around a date
        // and time.
        return this.holdsDateTime ? slot.subarray(1, -1) : slot;
    }
}
