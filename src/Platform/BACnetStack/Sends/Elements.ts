import { EncodeError } from '../Codec/DecodeError';
import type { ObjectIdentifier } from '../Codec/Primitives';
import type { Reader } from '../Codec/Reader';
import { made, octets, u32, type Argument } from './Arguments';
import { unpack, type valueElement } from './Packed';
import { rawValue } from './Values';

// Packed lists as arguments, and what their elements say in a message.

/** Elements packed into one buffer, their count in front and the buffer's length behind. */
export function packedElements<const N extends string, T>(
    name: N,
    element: { read(reader: Reader): T },
): Argument<[elementCount: number, elements: Uint8Array, length: number], Record<N, T[]>> {
    return made(
        [u32('count'), octets('octets')],
        ({ count, octets }) => ({ [name]: unpack(element, octets, count) }) as Record<N, T[]>,
    );
}

/** Elements packed into one buffer, their count behind. */
export function countedElements<const N extends string, T>(
    name: N,
    element: { read(reader: Reader): T },
): Argument<[elements: Uint8Array, elementCount: number], Record<N, T[]>> {
    return {
        count: 2,
        read(elements, count) {
            if (!(elements instanceof Uint8Array)) throw new EncodeError('The elements must come as octets.');
            return { [name]: unpack(element, elements, u32('count').read(count).count) } as Record<N, T[]>;
        },
    };
}

interface IndexedProperty {
    propertyIdentifier: number;
    usePropertyArrayIndex: boolean;
    propertyArrayIndex: number;
}

export function propertyOf({ propertyIdentifier, usePropertyArrayIndex, propertyArrayIndex }: IndexedProperty) {
    return { propertyIdentifier, propertyArrayIndex: usePropertyArrayIndex ? propertyArrayIndex : undefined };
}

/** 0 stands for no priority. */
export function priorityOf(priority: number): number | undefined {
    return priority === 0 ? undefined : priority;
}

type ValueElement = ReturnType<typeof valueElement.read>;

export function propertyValues(elements: readonly ValueElement[]) {
    return elements.map(element => ({
        ...propertyOf(element),
        value: rawValue(element.datatype, element.value),
        priority: priorityOf(element.priority),
    }));
}

/** Neighbouring elements of one object share an entry; the order stays. */
export function byObject<E, T>(elements: readonly E[], objectOf: (element: E) => ObjectIdentifier, itemOf: (element: E) => T) {
    const entries: { object: ObjectIdentifier; items: T[] }[] = [];
    for (const element of elements) {
        const object = objectOf(element);
        const last = entries.at(-1);
        if (last?.object.type === object.type && last.object.instance === object.instance) last.items.push(itemOf(element));
        else entries.push({ object, items: [itemOf(element)] });
    }
    return entries;
}
