import { boolean, enumerated } from '../../Codec/Primitives';
import { encode, type Type } from '../../Codec/Type';
import type { Hosting } from '../Hosting';
import { createObject } from '../Model/Creation';
import { findObject, isObjectIdentifier, type HeldProperty, type HostedDevice, type HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import { readAs } from './GivenValues';
import { fixed, otherwise, type Held } from './Held';

/** One object of a held type, with what the layer keeps for it. */
export interface At<State> {
    readonly object: HostedObject;
    readonly state: State;
    readonly hosting: Hosting;
}

/** How a held type serves one property. */
export type Row<State> = (find: (object: HostedObject) => At<State>) => HeldProperty;

interface Declaration<State> {
    readonly type: number;
    /** What a new object has. Timers, watches and whatever else must end with it go to `object.endings`. */
    begin(object: HostedObject, hosting: Hosting): State;
    readonly rows: Readonly<Record<number, Row<State>>>;
    /** What it lists beside the properties that the standard requires. */
    readonly more?: readonly number[];
    /** What peers may write without the system's leave. */
    readonly writable?: readonly number[];
}

/** A type of object whose lists, constructed values or logs the layer keeps. */
export interface HeldType<State = unknown> {
    readonly type: number;
    readonly more: readonly number[];
    held(hosting: Hosting): Held;
    begin(object: HostedObject, hosting: Hosting): void;
    at(object: HostedObject, hosting: Hosting): At<State>;
}

/** What the system's table holds of these objects, while it holds none. */
const startValues: Held = new Map([
    [properties.reliability, otherwise(fixed(enumerated, 0))],
    [properties.outOfService, otherwise(fixed(boolean, false))],
]);

export function heldType<State>({ type, begin, rows, more = [], writable = [] }: Declaration<State>): HeldType<State> {
    const states = new WeakMap<HostedObject, State>();
    /** The rows are the same for all objects behind one layer. */
    const held = new WeakMap<Hosting, Held>();
    const at = (object: HostedObject, hosting: Hosting) => ({ object, state: states.get(object)!, hosting });
    return {
        type,
        more,
        at,
        held(hosting) {
            const known = held.get(hosting);
            if (known) return known;
            const served = Object.entries(rows).map(([property, row]): [number, HeldProperty] => [
                Number(property),
                row(object => at(object, hosting)),
            ]);
            const fresh = new Map([...startValues, ...served]);
            held.set(hosting, fresh);
            return fresh;
        },
        begin(object, hosting) {
            states.set(object, begin(object, hosting));
            for (const property of writable) object.writable.add(property);
        },
    };
}

export const isOutOfService = ({ object, hosting }: At<unknown>): boolean =>
    hosting.callbacks.get('Bool', object, properties.outOfService) === true;

/** A property of one value. `write` throws its refusal before it changes anything. */
export function value<State, T>(
    type: Type<T>,
    read: (at: At<State>) => T | undefined,
    write?: (at: At<State>, value: T) => void,
): Row<State> {
    return find => ({
        tableFirst: false,
        read(object) {
            const current = read(find(object));
            return current === undefined ? undefined : encode(type, current);
        },
        ...(write && {
            write(object, { property, value: octets }) {
                const at = find(object);
                write(at, readAs(type, octets));
                at.hosting.changes.changed(object, property);
            },
        }),
    });
}

/** What the object works out by itself takes a value only while that is cut off, so that peers can try what depends on it. */
export function triedValue<State, T>(
    type: Type<T>,
    read: (at: At<State>) => T | undefined,
    write: (at: At<State>, value: T) => void,
): Row<State> {
    return find => {
        const held = value(type, read, write)(find);
        return {
            ...held,
            write(object, ...given) {
                if (!isOutOfService(find(object))) throw new Refusal(errorCodes.writeAccessDenied);
                held.write?.(object, ...given);
            },
        };
    };
}

/** An array or a list that nobody writes. */
export function values<State, T>(type: Type<T>, read: (at: At<State>) => readonly T[]): Row<State> {
    return find => ({ tableFirst: false, read: object => read(find(object)).map(element => encode(type, element)) });
}

/** What the system's calls that build held objects share: wrong arguments and missing objects answer false. */
export class Building {
    constructor(
        readonly hosting: Hosting,
        private readonly devices: ReadonlyMap<number, HostedDevice>,
    ) {}

    find(device: number, type: number, instance: number): HostedObject | undefined {
        const hosted = this.devices.get(device);
        return hosted && isObjectIdentifier(type, instance) ? findObject(hosted, { type, instance }) : undefined;
    }

    /** Changes an object that is there. */
    change<State>(type: HeldType<State>, device: number, instance: number, change: (at: At<State>) => boolean): boolean {
        const object = this.find(device, type.type, instance);
        return object !== undefined && change(type.at(object, this.hosting));
    }

    /** Creates the object, for the calls that come without `AddObject`. */
    create<State>(type: HeldType<State>, device: number, instance: number, change: (at: At<State>) => void): boolean {
        const hosted = this.devices.get(device);
        const identifier = { type: type.type, instance };
        if (!hosted || !isObjectIdentifier(type.type, instance) || findObject(hosted, identifier)) return false;
        change(type.at(createObject(hosted, identifier, this.hosting), this.hosting));
        return true;
    }
}
