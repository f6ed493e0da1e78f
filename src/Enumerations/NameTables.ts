import { BIT_STRING_NAMES, ENUMERATION_NAMES } from './EnumerationNames';
import { PROPERTY_NAMES } from './PropertyNames';

/** Names by their number as decimal text. */
export type Names = Record<string, string>;
/** Language code, table name, number, name. */
export type NameTables = Record<string, Record<string, Names>>;

/** Reads the compact form of the name lists: "N:" gives the number of the name after it. */
function readNames(text: string): Names {
    const names: Names = {};
    let next = 0;
    for (const word of text.split(/\s+/)) {
        if (word === '') continue;
        if (word.endsWith(':')) next = Number(word.slice(0, -1));
        else names[next++] = word;
    }
    return names;
}

/** The lowest number counts where several have one name. */
export function numbersByName(names: Readonly<Names>): ReadonlyMap<string, number> {
    const numbers = new Map<string, number>();
    // Records hand out their numeric keys in ascending order.
    for (const [value, name] of Object.entries(names)) if (!numbers.has(name)) numbers.set(name, Number(value));
    return numbers;
}

const readTables = (texts: Readonly<Record<string, string>>) =>
    Object.fromEntries(Object.entries(texts).map(([table, text]) => [table, readNames(text)]));

/** The standard's bit strings: bit number to bit name. */
export const defaultBACnetBitStrings: NameTables = { en: readTables(BIT_STRING_NAMES) };

/** The standard's enumerations: number to name. Two bit strings are looked up as enumerations too. */
export const defaultBACnetEnumerations: NameTables = {
    en: readTables({
        ...ENUMERATION_NAMES,
        BACnetPropertyIdentifier: PROPERTY_NAMES,
        BACnetPriorityFilter: BIT_STRING_NAMES.BACnetPriorityFilter,
        BACnetServicesSupported: BIT_STRING_NAMES.BACnetServicesSupported,
    }),
};
