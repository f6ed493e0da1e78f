import { BACnetEnumerations } from '../Common/Host/BACnetEnumerations';
import { EntriesOf, IsNode, Member, TextOfLeaf, ValueMember, type PacketNode } from '../Common/Packet';
import type { PropertyEntry } from '../Common/Records/Properties';
import { ConstructedText, PLACED_LISTS, UNDECODED } from './ConstructedText';

/** How a decoded value reads in every report. */

export const PROPERTY_IDS = {
    notificationClass: 17,
    covIncrement: 22,
    description: 28,
    highLimit: 45,
    lowLimit: 59,
    maxPresValue: 65,
    minPresValue: 69,
    objectName: 77,
    presentValue: 85,
    stateText: 110,
    units: 117,
    vendorName: 121,
    clientCovIncrement: 127,
} as const;

/** A primitive value reads as the decoder gives it. */
function elementText(name: string, element: unknown): string {
    if (!IsNode(element)) return String(element ?? '');
    const own = TextOfLeaf(element);
    if (own !== undefined) return String(own);
    return ValueMember(element) || name === UNDECODED ? ConstructedText(name, element) : '';
}

/** An empty string keeps its place before others: the third text of a State_Text is that of state 3. */
function listTexts(name: string, list: unknown[]): string[] {
    const placed = PLACED_LISTS[name];
    if (placed) return placed(list);
    const texts = list.map(element => elementText(name, element));
    if (name !== 'CharacterString') return texts.filter(Boolean);
    return texts.slice(0, texts.findLastIndex(Boolean) + 1).map(text => text || '""');
}

/** All that a `PropertyValue` holds; of a priority array the commanded slots. Some devices send the NUL that ends their texts. */
export function normalizePropertyValue(value: PacketNode | undefined): string {
    const texts: string[] = [];
    for (const [name, member] of EntriesOf(value)) {
        if (Array.isArray(member)) texts.push(listTexts(name, member).join(' | '));
        else if (name === 'PriorityArray') texts.push(normalizePropertyValue(Member(value, name)));
        else texts.push(elementText(name, member));
    }
    return texts.filter(Boolean).join(' | ').replaceAll('\0', '');
}

/** Empty when the property wasn't read or was refused. */
export const extractStringValue = (properties: PropertyEntry, propertyId: number | string): string =>
    normalizePropertyValue(properties[propertyId]?.PropertyValue);

/** A device that sends its units as a plain number gets their name too. */
export function UnitsText(properties: PropertyEntry): string {
    const text = extractStringValue(properties, PROPERTY_IDS.units);
    return (/^\d+$/.test(text) && BACnetEnumerations.GetNameByValue(text, 'BACnetEngineeringUnits')) || text;
}

export const LettersAndDigits = (text: string): string => text.replace(/[^A-Za-z0-9]/g, '');
