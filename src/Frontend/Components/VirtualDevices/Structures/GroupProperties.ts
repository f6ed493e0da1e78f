/** The properties of a Group's member as one line of text: "85, 87[16]". */
import type { GroupMemberProperty } from '../../../../Common/Records/ObjectStructures';

export const PropertiesText = (properties: readonly GroupMemberProperty[] = []): string =>
    properties
        .map(({ propertyIdentifier, arrayIndex }) => `${propertyIdentifier}${arrayIndex === undefined ? '' : `[${arrayIndex}]`}`)
        .join(', ');

/** What can't be read stays as it is, so that the client names it. */
export const PropertiesFromText = (text: string): { propertyIdentifier: number | string; arrayIndex?: number }[] =>
    text
        .split(',')
        .map(part => part.trim())
        .filter(Boolean)
        .map(part => {
            const [, identifier, index] = /^(\d+)\s*(?:\[\s*(\d+)\s*\])?$/.exec(part) ?? [];
            if (identifier === undefined) return { propertyIdentifier: part };
            return { propertyIdentifier: Number(identifier), ...(index !== undefined && { arrayIndex: Number(index) }) };
        });
