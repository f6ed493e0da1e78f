import { propertyRecord } from '../../../Enumerations/Lookup';
import { datatypes } from '../Codec/ApplicationValue';
import { begins } from '../Codec/Constructed';
import { DecodeError } from '../Codec/DecodeError';
import { enumerationLeaf } from '../Codec/Leaves';
import { date, enumerated, time } from '../Codec/Primitives';
import type { TreeReader } from '../Codec/TreeReader';
import { mark, showInto, type TreeNode, type Type } from '../Codec/Type';
import type { Writer } from '../Codec/Writer';

// Values of any datatype. In programs they are their tagged octets; the tree has them under the name of their datatype.

const PRESENT_VALUE = 85;

const write = (writer: Writer, octets: Uint8Array) => writer.take(octets);

/** What may stand beside the primitive datatypes: the tree's name and the type with its tag. */
type Constructed = Readonly<Record<string, Type<unknown>>>;

/** One value: `add` gets the name of its datatype and its node. */
export function showOne(reader: TreeReader, constructed: Constructed, add: (name: string, node: TreeNode) => void): void {
    const type = datatypes[reader.key];
    if (type) return showInto(type, reader, node => add(type.name!, node));
    for (const [name, other] of Object.entries(constructed)) {
        if (other.keys?.includes(reader.key)) return showInto(other, reader, node => add(name, node));
    }
    throw reader.surprise();
}

/** CHOICE of all primitive datatypes and some constructed ones. */
export function oneValue(constructed: Constructed = {}): Type<Uint8Array> {
    return {
        form: { kind: 'value', others: constructed },
        write,
        keys: [...datatypes.keys(), ...Object.values(constructed).flatMap(({ keys }) => keys ?? [])],
        read: reader => reader.takeElement().slice(),
        show: (reader, node) => showOne(reader, constructed, (name, value) => (node[name] = value)),
    };
}

/** A value that the object's Present_Value has or could have: the same enumeration names it. */
export function likePresentValue(type: Type<Uint8Array>): Type<Uint8Array> {
    return {
        ...type,
        show(reader, node) {
            const record = reader.objectType === undefined ? undefined : propertyRecord(reader.objectType, PRESENT_VALUE);
            if (reader.key !== enumerated.datatype || record?.PrimitiveDatatype !== 'Enumerated') return type.show(reader, node);
            node.Enumerated = enumerationLeaf({}, record.ReducedDatatype, enumerated.read(reader));
        },
    };
}

const primitiveValue = oneValue();

/** One primitive value, or the Date and the Time of a BACnetDateTime. */
export const valueOrDateTime: Type<Uint8Array> = {
    ...primitiveValue,
    read(reader) {
        const start = reader.offset;
        const { key } = reader;
        reader.takeElement();
        if (key === date.datatype && reader.key === time.datatype) reader.takeElement();
        return reader.octets.slice(start, reader.offset);
    },
    show(reader, node) {
        const isDate = reader.key === date.datatype;
        const value: TreeNode = {};
        primitiveValue.show(reader, value);
        if (!isDate || reader.key !== time.datatype) return void Object.assign(node, value);
        primitiveValue.show(reader, value);
        node.DateTime = value;
    },
};

/** SEQUENCE OF such a choice; the tree has the values by datatype, several of one as an array. */
export function manyValues(constructed: Constructed = {}): Type<Uint8Array> {
    return {
        form: { kind: 'value' },
        write,
        keys: undefined,
        read: reader => reader.takeTagged().slice(),
        show(reader, node) {
            const { offset, level } = reader;
            const values = new Map<string, TreeNode[]>();
            let count = 0;
            try {
                for (; !reader.ended; count++) {
                    showOne(reader, constructed, (name, value) => {
                        const others = values.get(name);
                        if (others) others.push(value);
                        else values.set(name, [value]);
                    });
                }
                if (reader.cutOff) throw reader.surprise();
            } catch (error) {
                if (!(error instanceof DecodeError)) throw error;
                // Never half a value: one that is only partly known could be taken for whole.
                reader.goBack(offset, level);
                return passOver(reader, node);
            }
            reader.count = count;
            for (const [name, same] of values) node[name] = same.length > 1 ? same : same[0];
        },
    };
}

function passOver(reader: TreeReader, node: TreeNode): void {
    mark(node);
    try {
        reader.skipTagged();
    } catch (error) {
        if (error instanceof DecodeError) error.isShown = true;
        throw error;
    }
}

/** ABSTRACT-SYNTAX of which nothing is known. */
export const anyValue = manyValues();

/** The value of the property that was named last. One of another datatype than the property's is shown as what it is. */
export const propertyValue: Type<Uint8Array> = {
    ...anyValue,
    show(reader, node) {
        const { objectType, property, arrayIndex, offset, level, faults } = reader;
        const type =
            objectType === undefined || property === undefined
                ? undefined
                : reader.findPropertyType(objectType, property, arrayIndex);
        if (!type || (!reader.ended && !begins(type, reader))) return anyValue.show(reader, node);
        const names = Object.keys(node);
        try {
            type.show(reader, node);
            if (reader.ended && !reader.cutOff && reader.faults === faults) return;
        } catch (error) {
            if (!(error instanceof DecodeError)) throw error;
        } finally {
            // The value may have named objects of its own.
            reader.objectType = objectType;
            reader.property = property;
            reader.arrayIndex = arrayIndex;
            reader.faults = faults;
        }
        reader.goBack(offset, level);
        for (const name of Object.keys(node)) if (!names.includes(name)) delete node[name];
        anyValue.show(reader, node);
    },
};

/** Elements for a list property, counted in the tree. */
export const listOfElements: Type<Uint8Array> = {
    ...propertyValue,
    show(reader, node) {
        reader.count = 1;
        const elements: TreeNode = {};
        try {
            propertyValue.show(reader, elements);
            node._count = String(Object.keys(elements).length === 0 ? 0 : reader.count);
        } finally {
            Object.assign(node, elements);
        }
    },
};

/** A value that the tree leaves out on purpose. */
export const unread: Type<Uint8Array> = { ...anyValue, show: passOver };
