import { Writer } from '../Codec/Writer';
import type { Field } from '../Frame/Layout';
import { changeListEntry, covReference, readElement, valueElement, writeElement } from './Packed';

/** What the sends take in place of a list. */
export interface PackedList {
    buffer: Buffer;
    count: number;
}

export interface ReadPropertyElement {
    objectType: number;
    objectInstance: number;
    propertyIdentifier: number;
    /** Negative: the whole property. */
    propertyArrayIndex: number;
}

export interface WritePropertyElement extends ReadPropertyElement {
    /** 0: none. */
    priority: number;
    datatype: number;
    /** The value as text; a number stands for its decimal text. */
    value: string | number;
}

export interface CreateObjectInitialValue {
    propertyIdentifier: number;
    /** Negative: the whole property. */
    propertyArrayIndex: number;
    /** 0: none. */
    priority: number;
    datatype: number;
    value: Uint8Array;
}

export interface WriteGroupChangeListEntry {
    channel: number;
    /** 0: none. */
    overridingPriority: number;
    valueDatatype: number;
    value: Uint8Array;
}

export interface CovPropertyMultipleReference {
    monitoredObjectType: number;
    monitoredObjectInstance: number;
    propertyIdentifier: number;
    usePropertyArrayIndex: boolean;
    propertyArrayIndex: number;
    useCovIncrement: boolean;
    covIncrement: number;
    timestamped: boolean;
}

/** A packer of lists; it throws when a value doesn't fit its field. */
function packer<Given, Packed>(layout: Field<Packed>, fieldsOf: (element: Given) => Packed) {
    return (elements: readonly Given[]): PackedList => {
        const writer = new Writer();
        for (const element of elements) layout.write(writer, fieldsOf(element));
        return { buffer: Buffer.from(writer.finish()), count: elements.length };
    };
}

function withIndex<T extends { propertyArrayIndex: number }>(element: T) {
    // What is no number at all must not pass for the whole property.
    const usePropertyArrayIndex = !(element.propertyArrayIndex < 0);
    return { ...element, usePropertyArrayIndex, propertyArrayIndex: usePropertyArrayIndex ? element.propertyArrayIndex : 0 };
}

export const encodeReadPropertyArrays = packer(readElement, (element: ReadPropertyElement) => withIndex(element));
export const encodeWritePropertyArrays = packer(writeElement, ({ value, ...element }: WritePropertyElement) =>
    withIndex({ ...element, value: Buffer.from(typeof value === 'number' ? String(value) : value) }),
);
export const encodeCreateObjectInitialValues = packer(valueElement, (element: CreateObjectInitialValue) => withIndex(element));
export const encodeWriteGroupChangeList = packer(changeListEntry, ({ valueDatatype, ...entry }: WriteGroupChangeListEntry) => ({
    ...entry,
    datatype: valueDatatype,
}));
export const encodeCovPropertyMultipleReferences = packer(covReference, (reference: CovPropertyMultipleReference) => reference);
