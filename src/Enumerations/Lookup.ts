import { defaultBACnetEnumerations, numbersByName } from './NameTables';
import { BACnetObjectsProperties } from './ObjectProperties';
import type { PropertyRecord } from './ObjectProperties';

export type { PropertyRecord } from './ObjectProperties';

// The standard's tables by number, for code that meets them in every frame. What users add to the tables isn't seen here.

const enumerations = new Map(Object.entries(defaultBACnetEnumerations.en ?? {}));
const numbers = new Map([...enumerations].map(([table, names]) => [table, numbersByName(names)]));

/** The kebab-case name of a value, such as "analog-input" for 0 in "BACnetObjectType". */
export function enumerationName(table: string, value: number): string | undefined {
    return enumerations.get(table)?.[value];
}

export function enumerationValue(table: string, name: string): number | undefined {
    return numbers.get(table)?.get(name);
}

const propertiesByType = new Map<number, ReadonlyMap<number, PropertyRecord>>();
for (const [typeName, properties] of Object.entries(BACnetObjectsProperties)) {
    const byNumber = new Map<number, PropertyRecord>();
    for (const [name, record] of Object.entries(properties)) {
        byNumber.set(enumerationValue('BACnetPropertyIdentifier', name) ?? -1, record);
    }
    propertiesByType.set(enumerationValue('BACnetObjectType', typeName) ?? -1, byNumber);
}

/** Records of the properties whose datatype is the same on every standard object type that has them. */
const agreedRecords = new Map<number, PropertyRecord | undefined>();
for (const properties of propertiesByType.values()) {
    for (const [property, record] of properties) {
        const known = agreedRecords.has(property) ? agreedRecords.get(property) : record;
        agreedRecords.set(property, known?.Datatype === record.Datatype ? known : undefined);
    }
}

/** The properties of a standard object type by their number. */
export function objectProperties(objectType: number): ReadonlyMap<number, PropertyRecord> | undefined {
    return propertiesByType.get(objectType);
}

/**
 * What the standard says of a property. Devices have properties where it gives them none, and object types that it doesn't
 * know: there a property has the datatype on which all standard types agree; one on which they differ, such as
 * Present_Value, has none.
 */
export function propertyRecord(objectType: number, property: number): PropertyRecord | undefined {
    return propertiesByType.get(objectType)?.get(property) ?? agreedRecords.get(property);
}
