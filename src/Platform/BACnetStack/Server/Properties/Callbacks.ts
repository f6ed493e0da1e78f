/*
 * Keeps the functions that the system registers by name and turns property reads and writes into
 * calls with flat arguments. A read allocates the datatype's areas, lets the getter fill them and
 * decodes them once it answers `true`. A write spreads its value into arguments first, then calls
 * and throws a `Refusal` unless the setter answers `true`. Callbacks are looked up at the moment
 * of the call, so a later registration replaces an earlier one at once.
 */
import type { Transport } from '../../Engine/Contracts';
import type { HostedObject } from '../Model/Device';
import { errorCodes, Refusal } from '../Model/Refusal';
import { callbackDatatypes, type CallbackDatatype, type DatatypeName } from './Datatypes';

/** What the system answers for; the arguments of each are fixed with its callers. */
type Callback = (...values: never[]) => unknown;

const datatypeNames = Object.keys(callbackDatatypes);

/** The names behind `RegisterCallback`. */
const serviceCallbacks = [
    'SetPropertyNull',
    'ReadFile',
    'WriteFile',
    'ListChanged',
    'CreateObject',
    'DeleteObject',
    'DeviceCommunicationControl',
    'ReinitializeDevice',
    'SetSystemTime',
    'PrepareBackup',
    'CompleteBackup',
    'PrepareRestore',
    'CompleteRestore',
    'MaySpeak',
] as const;

export type CallbackName =
    `GetProperty${DatatypeName}` | `SetProperty${DatatypeName}` | (typeof serviceCallbacks)[number] | 'TextMessage';

/**
 * The text message hook has a prefix of its own, so it is taken out of the names that get
 * `RegisterCallback`.
 */
type Registration = `RegisterCallback${Exclude<CallbackName, 'TextMessage'>}` | 'RegisterHookTextMessage';
export type Registrations = Record<Registration, (callback: unknown) => boolean>;

/** One element of an array, counted from 1; 0 is the array's size. */
export type ArrayIndex = number | undefined;

export type Setter = (object: HostedObject, property: number, priority: number, index?: ArrayIndex) => void;

const NO_CODE = 0xffffffff;

/** The system's side of the hosted devices. Whatever goes wrong there counts as a refusal. */
export class Callbacks {
    private readonly registered = new Map<CallbackName, Callback>();

    constructor(private readonly log: Transport['log']) {}

    has(name: CallbackName): boolean {
        return this.registered.has(name);
    }

    /**
     * A callback that isn't registered and one that throws both give undefined, so one failing
     * callback doesn't break the request; `has` tells whether one is there.
     */
    call(name: CallbackName, ...values: unknown[]): unknown {
        try {
            return (this.registered.get(name) as ((...values: unknown[]) => unknown) | undefined)?.(...values);
        } catch (error) {
            this.log(`The callback ${name} failed: ${String(error)}`, 'error');
            return undefined;
        }
    }

    /** A value of the system's tables; undefined when they don't hold it. */
    get<N extends DatatypeName>(name: N, object: HostedObject, property: number, index?: ArrayIndex): ValueFor<N> | undefined {
        const datatype = callbackDatatypes[name] as unknown as CallbackDatatype<ValueFor<N>>;
        const areas = datatype.areas();
        // The area starts as all ones, which is `NO_CODE`: a getter that fails without touching it
        // just doesn't hold the value, while a code written there becomes a refusal.
        const failure = datatype.constructed ? [Buffer.alloc(4, 0xff)] : [];
        if (
            this.call(`GetProperty${name}`, ...place(object, property), ...areas, index !== undefined, index ?? 0, ...failure) ===
            true
        ) {
            return datatype.take(areas);
        }
        // Plain datatypes have no such area, so a failed read of them ends as undefined and never
        // throws here.
        const code = failure[0]?.readUInt32LE(0) ?? NO_CODE;
        if (code !== NO_CODE) throw Refusal.ofProperty(code);
        return undefined;
    }

    /** What hands a peer's value to the system's tables or throws its refusal. The value has to fit the callback first. */
    setter<N extends DatatypeName>(name: N, value: ValueFor<N>): Setter {
        // The conversion runs when the setter is made, not when it is used, so a value that
        // doesn't fit is refused before the system is called.
        const values = (callbackDatatypes[name] as unknown as CallbackDatatype<ValueFor<N>>).give(value);
        return (object, property, priority, index) => this.write(`SetProperty${name}`, object, property, values, priority, index);
    }

    relinquish(object: HostedObject, property: number, priority: number): void {
        this.write('SetPropertyNull', object, property, [], priority);
    }

    /** Each `RegisterCallback…` function of the layer. */
    registrations(): Registrations {
        const names = [
            ...datatypeNames.flatMap(name => [`GetProperty${name}`, `SetProperty${name}`]),
            ...serviceCallbacks,
        ] as CallbackName[];
        return Object.fromEntries([
            ...names.map(name => [`RegisterCallback${name}`, this.registration(name)]),
            ['RegisterHookTextMessage', this.registration('TextMessage')],
        ]) as Registrations;
    }

    private registration(name: CallbackName): (callback: unknown) => boolean {
        // Anything but a function answers false and leaves the earlier registration in place.
        return callback => {
            if (typeof callback !== 'function') return false;
            this.registered.set(name, callback as Callback);
            return true;
        };
    }

    private write(
        name: CallbackName,
        object: HostedObject,
        property: number,
        values: unknown[],
        priority: number,
        index?: ArrayIndex,
    ): void {
        const code = Buffer.alloc(4);
        // The flag before the index tells an element from the whole: index 0, the array's size,
        // goes as `true, 0`, and no index as `false, 0`.
        const taken = this.call(name, ...place(object, property), ...values, index !== undefined, index ?? 0, priority, code);
        // Here the area starts at zero, so a setter that refuses without a code, fails or isn't
        // registered ends as `other`.
        if (taken !== true) throw Refusal.ofProperty(code.readUInt32LE(0) || errorCodes.other);
    }
}

type ValueFor<N extends DatatypeName> = (typeof callbackDatatypes)[N] extends CallbackDatatype<infer T> ? T : never;

/**
 * These four numbers lead the arguments of getters and setters alike.
 */
function place({ device, identifier }: HostedObject, property: number): number[] {
    return [device.instance, identifier.type, identifier.instance, property];
}
