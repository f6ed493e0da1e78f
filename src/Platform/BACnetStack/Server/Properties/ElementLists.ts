import { isSame } from '../../Codec/Octets';
import { unsigned } from '../../Codec/Primitives';
import { TagReader } from '../../Codec/TagReader';
import { encode, type Type } from '../../Codec/Type';
import { findObject, type HeldProperty, type HeldWrite, type HostedObject } from '../Model/Device';
import { atPart, errorCodes, Refusal } from '../Model/Refusal';
import { asValue, readAs } from './GivenValues';
import type { At, Row } from './HeldType';

/** A list or an array that the layer keeps and peers edit. */
interface Declaration<State, T> {
    /** Of one element. */
    type: Type<T>;
    /** The state's own array, which is filled anew in place. */
    of(state: State): T[];
    /** As many as the system can save. */
    most: number;
    /** Throws the refusal of an element that means nothing here or that the system couldn't save. */
    check(element: T, at: At<State>): void;
    /** The element as the system saves it. */
    saved(element: T): unknown;
    /** Whether an element to be removed stands for this one; usually both are the same octet by octet. */
    stands?(given: T, element: T): boolean;
    /** What follows from a change. */
    changed?(at: At<State>): void;
    /** Of an array that peers make longer: what a new place holds at first. The place after the last may be written at once. */
    blank?(): T;
    /** Of an array: it always has so many elements. */
    isFixed?: boolean;
}

/** What peers have changed in a request; the system hears of each list once, before the answer goes out. */
export class ChangedLists {
    private readonly changed = new Map<string, () => void>();

    note({ object, hosting: { callbacks } }: At<unknown>, property: number, elements: () => unknown[]): void {
        const { device, identifier } = object;
        const { type, instance } = identifier;
        this.changed.set([device.instance, type, instance, property].join(), () => {
            // A new object whose initial values were refused is gone again.
            if (findObject(device, identifier) !== object) return;
            callbacks.call('ListChanged', device.instance, type, instance, property, elements());
        });
    }

    tell(): void {
        const all = [...this.changed.values()];
        this.changed.clear();
        for (const tell of all) tell();
    }
}

export function elements<State, T>({
    type,
    of,
    most,
    check,
    saved,
    stands,
    changed,
    blank,
    isFixed,
}: Declaration<State, T>): Row<State> {
    const isAlike = (one: T, other: T) => isSame(encode(type, one), encode(type, other));

    return find => {
        /** The whole change has been checked: from here on nothing fails. */
        const take = (at: At<State>, property: number, fresh: readonly T[]) => {
            const kept = of(at.state);
            kept.splice(0, kept.length, ...fresh);
            at.hosting.changedLists.note(at, property, () => kept.map(saved));
            at.hosting.changes.changed(at.object, property);
            changed?.(at);
        };
        const edit = (
            object: HostedObject,
            property: number,
            octets: Uint8Array,
            one: (list: T[], element: T, at: At<State>) => void,
        ) => {
            const at = find(object);
            const list = [...of(at.state)];
            readElements(type, octets).forEach((element, index) => atPart({ element: index + 1 }, () => one(list, element, at)));
            take(at, property, list);
        };
        const resized = (kept: readonly T[], size: number): T[] => {
            if (!blank) throw new Refusal(errorCodes.writeAccessDenied);
            if (size > most) throw new Refusal(errorCodes.noSpaceToWriteProperty);
            return Array.from({ length: size }, (_, at) => kept[at] ?? blank());
        };
        const write = (object: HostedObject, { property, index, value }: HeldWrite) => {
            const at = find(object);
            const kept = of(at.state);
            if (index === 0) return take(at, property, resized(kept, readAs(unsigned, value)));
            if (index !== undefined && index > kept.length + (blank ? 1 : 0)) throw new Refusal(errorCodes.invalidArrayIndex);
            const fresh = index === undefined ? readElements(type, value) : [readAs(type, value)];
            for (const element of fresh) check(element, at);
            const list = index === undefined ? fresh : [...kept.slice(0, index - 1), ...fresh, ...kept.slice(index)];
            if (isFixed && list.length !== kept.length) throw new Refusal(errorCodes.writeAccessDenied);
            if (list.length > most) throw new Refusal(errorCodes.noSpaceToWriteProperty);
            take(at, property, list);
        };
        return {
            tableFirst: false,
            read: object => of(find(object).state).map(element => encode(type, element)),
            write,
            add(object, property, octets) {
                edit(object, property, octets, (list, element, at) => {
                    check(element, at);
                    if (list.some(each => isAlike(element, each))) return;
                    if (list.length >= most) throw new Refusal(errorCodes.noSpaceToAddListElement);
                    list.push(element);
                });
            },
            remove(object, property, octets) {
                edit(object, property, octets, (list, element) => {
                    const found = list.findIndex(each => (stands ?? isAlike)(element, each));
                    if (found < 0) throw new Refusal(errorCodes.listElementNotFound);
                    list.splice(found, 1);
                });
            },
        } satisfies HeldProperty;
    };
}

function readElements<T>(type: Type<T>, octets: Uint8Array): T[] {
    const reader = new TagReader(octets);
    const values: T[] = [];
    while (!reader.ended) {
        const start = reader.offset;
        values.push(atPart({ element: values.length + 1 }, () => asValue(() => type.read(reader))));
        if (reader.offset === start) throw new Refusal(errorCodes.invalidDataType);
    }
    return values;
}
