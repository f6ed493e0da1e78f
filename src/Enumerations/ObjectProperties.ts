import { defaultBACnetBitStrings, defaultBACnetEnumerations } from './NameTables';
import { EVERY_OBJECT, OBJECT_TYPE_PROPERTIES } from './ObjectTypeProperties';
import type { ObjectTypeSource } from './ObjectTypeProperties';
import { PROPERTY_DATATYPES } from './PropertyDatatypes';

export interface PropertyRecord {
    /** As the standard writes it: "BACnetARRAY[N] of BACnetPropertyIdentifier". */
    Datatype: string;
    /** Required, required and writable, optional. */
    Conformance: 'R' | 'W' | 'O';
    IsList: boolean;
    /** False for a Priority_Array, whose datatype "BACnetPriorityArray" is one value of 16 slots. */
    IsArray: boolean;
    /** The datatype of one element; for an enumeration or a bit string the name of its table. */
    ReducedDatatype: string;
    /**
     * The application datatype that carries an element: "BOOLEAN", "Unsigned", "INTEGER", "REAL", "Double", "OctetString",
     * "CharacterString", "BitString", "Enumerated", "Date", "Time", "BACnetObjectIdentifier"; "N/A" for a constructed one.
     */
    PrimitiveDatatype: string;
}
/** Property name to its record. */
export type ObjectTypeRecord = Readonly<Record<string, Readonly<PropertyRecord>>>;

const words = (text = '') => text.split(/\s+/).filter(word => word !== '');

function byProperty(datatypes: Readonly<Record<string, string>> = {}): Map<string, string> {
    return new Map(Object.entries(datatypes).flatMap(([datatype, names]) => words(names).map(name => [name, datatype])));
}
const usualDatatypes = byProperty(PROPERTY_DATATYPES);

const PRIMITIVES =
    /^(BOOLEAN|Unsigned|INTEGER|REAL|Double|OctetString|CharacterString|BitString|Date|Time|BACnetObjectIdentifier)\b/;

function primitiveOf(datatype: string): string {
    if (datatype in (defaultBACnetBitStrings.en ?? {})) return 'BitString';
    if (datatype in (defaultBACnetEnumerations.en ?? {})) return 'Enumerated';
    if (datatype === 'BACnetAccessThreatLevel') return 'Unsigned';
    // "Unsigned8" and "Unsigned(1..16)" travel as Unsigned.
    return PRIMITIVES.exec(datatype.replace(/^Unsigned\d+/, 'Unsigned'))?.[1] ?? 'N/A';
}

/** Equal records are one object: most properties stand on many object types. */
const records = new Map<string, Readonly<PropertyRecord>>();
function recordOf(Datatype: string, Conformance: PropertyRecord['Conformance']): Readonly<PropertyRecord> {
    const key = `${Conformance} ${Datatype}`;
    let record = records.get(key);
    if (!record) {
        const ReducedDatatype = Datatype.replace(/^BACnet(ARRAY\[\w+\]|LIST) of /, '');
        record = Object.freeze({
            Datatype,
            Conformance,
            IsList: Datatype.startsWith('BACnetLIST of '),
            IsArray: Datatype.startsWith('BACnetARRAY['),
            ReducedDatatype,
            PrimitiveDatatype: primitiveOf(ReducedDatatype),
        });
        records.set(key, record);
    }
    return record;
}

function readObjectType(source: ObjectTypeSource): ObjectTypeRecord {
    const own = byProperty(source.datatypes);
    const properties: Record<string, Readonly<PropertyRecord>> = {};
    for (const { R, W, O } of [EVERY_OBJECT, source]) {
        for (const [conformance, names] of [
            ['R', R],
            ['W', W],
            ['O', O],
        ] as const) {
            for (const name of words(names)) {
                const datatype = own.get(name) ?? usualDatatypes.get(name);
                if (datatype === undefined) throw new Error(`The property ${name} has no datatype.`);
                properties[name] = recordOf(datatype, conformance);
            }
        }
    }
    return Object.freeze(properties);
}

/** Object type name, property name, record. */
export const BACnetObjectsProperties: Readonly<Record<string, ObjectTypeRecord>> = Object.freeze(
    Object.fromEntries(Object.entries(OBJECT_TYPE_PROPERTIES).map(([name, source]) => [name, readObjectType(source)])),
);
