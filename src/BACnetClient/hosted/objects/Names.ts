/** The stack speaks of types and properties by number, the object tables by name. */
import { BACnetEnumerations } from '../../../Common/Host/BACnetEnumerations';
import { Capitalise } from '../../../Common/TextTransforms';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';

export const DEVICE_OBJECT_TYPE = OBJECT_TYPE.DEVICE;

export function NumberIn(table: string, name: string): number | undefined {
    const number = BACnetEnumerations.GetValueByName(name, table);
    return number === false ? undefined : number;
}

/** The empty name, which finds nothing in an object table, for a number that has none. */
export const NameIn = (table: string, number: number): string => BACnetEnumerations.GetNameByValue(number, table) || '';

export const ObjectTypeNumber = (name: string) => NumberIn('BACnetObjectType', name);
export const ObjectTypeName = (number: number) => NameIn('BACnetObjectType', number);
export const PropertyNumber = (name: string) => NumberIn('BACnetPropertyIdentifier', name);
export const PropertyName = (number: number) => NameIn('BACnetPropertyIdentifier', number);

const ABBREVIATIONS = new Set(['cov', 'id', 'ip', 'udp', 'mac', 'apdu']);

/** As the standard spells it: "Max_APDU_Length_Accepted". */
export function PropertyLabel(name: string): string {
    const spell = (word: string) => (ABBREVIATIONS.has(word) ? word.toUpperCase() : Capitalise(word));
    return name.split('-').map(spell).join('_');
}
