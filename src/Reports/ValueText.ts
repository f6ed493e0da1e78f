import { BACnetEnumerations } from '../Common/Host/BACnetEnumerations';
import { IsNode } from '../Common/Packet';
import type { PropertyEntry } from '../Common/Records/Properties';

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

/** Of a list all elements, of a constructed value its first member that says anything, of a priority array its commanded slots. */
export function normalizePropertyValue(value: unknown): string {
    if (Array.isArray(value)) return value.map(normalizePropertyValue).filter(Boolean).join(' | ');
    if (!IsNode(value)) return String(value ?? '');
    const own = value._text ?? value._value;
    if (own !== undefined) return String(own);

    let text = '';
    for (const name in value) {
        if (name.startsWith('_') || name === 'lastUpdated') continue;
        text = normalizePropertyValue(value[name]);
        if (text) break;
    }
    return value._priority === undefined || value.Null ? text : `${value._priority}: ${text}`;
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
