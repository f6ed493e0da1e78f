/*
 * Words a BACnet object's title, such as "Type 300 5" where the type has no name, and appends a
 * given name in quotes.
 */
import { BACnetEnumerations } from '../../bridge';

export const ObjectTitle = (type: number, instance: number): string =>
    `${BACnetEnumerations.GetNameByValue(type, 'BACnetObjectType') || `Type ${type}`} ${instance}`;

export const WithName = (title: string, name: unknown): string => (name ? `${title} "${String(name)}"` : title);
