import { enumeration, objectIdentifier, unsigned } from '../Codec/Primitives';
import { primitive, type Primitive } from '../Codec/Tagged';
import type { TreeReader } from '../Codec/TreeReader';

// Fields that say whose value follows: the tree names a value after the property's datatype.

function noticed<T>({ datatype, name, content }: Primitive<T>, notice: (reader: TreeReader, value: T) => void): Primitive<T> {
    return primitive(datatype, name!, {
        ...content,
        show(reader, at, length, node) {
            notice(reader, content.get(reader.octets, at, length));
            content.show(reader, at, length, node);
        },
    });
}

export const subjectObject = noticed(objectIdentifier, (reader, { type }) => {
    reader.objectType = type;
});

export const subjectType = noticed(enumeration('BACnetObjectType'), (reader, type) => {
    reader.objectType = type;
});

export const subjectProperty = noticed(enumeration('BACnetPropertyIdentifier'), (reader, property) => {
    reader.property = property;
    reader.arrayIndex = undefined;
});

export const subjectIndex = noticed(unsigned, (reader, index) => {
    reader.arrayIndex = index;
});

/** Stands in front of what an operation was done to, which may be left out. */
export const auditedOperation = noticed(enumeration('BACnetAuditOperation'), reader => {
    reader.objectType = undefined;
    reader.property = undefined;
});
