import { numbersByName } from '../Enumerations/NameTables';
import type { Names, NameTables } from '../Enumerations/NameTables';

/** Values that the standard took back. A user's file still holds them when it was made from an older table. */
export const REMOVED_STANDARD_VALUES = [
    { language: 'en', table: 'BACnetObjectType', value: 38, name: 'network-security' },
] as const;

/** The entries of a record that came from outside; a name such as "constructor" would reach into every object. */
export const outsideEntries = (record: unknown): [string, unknown][] =>
    record !== null && typeof record === 'object' ? Object.entries(record).filter(([key]) => !(key in Object.prototype)) : [];

/** The installed tables with what a user's file adds to them. What isn't a name for a number is left out. */
export function MergeNameTables(installed: NameTables, user: unknown): NameTables {
    const merged = structuredClone(installed);
    for (const [language, tables] of outsideEntries(user)) {
        for (const [table, names] of outsideEntries(tables)) {
            for (const [value, name] of outsideEntries(names)) {
                if (typeof name !== 'string' || name === '' || !/^(0|[1-9]\d*)$/.test(value)) continue;
                ((merged[language] ??= {})[table] ??= {})[value] ??= name;
            }
        }
    }
    return merged;
}

/** Removes what the standard took back, unless the user gave the value a name of his own. Answers what it removed. */
export function DropRemovedStandardValues(tables: NameTables): readonly (typeof REMOVED_STANDARD_VALUES)[number][] {
    return REMOVED_STANDARD_VALUES.filter(({ language, table, value, name }) => {
        const names = tables[language]?.[table];
        if (names?.[value] !== name) return false;
        delete names[value];
        return true;
    });
}

/**
 * The questions that a process asks its enumeration tables. They never throw: what isn't there answers false.
 * The tables are loaded with the first question; `save` keeps a value that the user added.
 */
export function CreateEnumerations(load: () => NameTables, save: (tables: NameTables) => boolean = () => false) {
    let loaded: NameTables | undefined;
    const numbers = new WeakMap<Names, ReadonlyMap<string, number>>();

    const tablesOf = (language: string): Record<string, Names> | undefined => {
        loaded ??= load();
        return Object.hasOwn(loaded, language) ? loaded[language] : undefined;
    };
    const tableOf = (type: string, language: string): Names | undefined => {
        const tables = tablesOf(language);
        return tables && Object.hasOwn(tables, type) ? tables[type] : undefined;
    };

    return {
        GetValueByName(name: string, type: string, language = 'en'): number | false {
            const names = tableOf(type, language);
            if (!names) return false;
            let known = numbers.get(names);
            if (!known) numbers.set(names, (known = numbersByName(names)));
            return known.get(name) ?? false;
        },
        GetNameByValue(value: number | string, type: string, language = 'en'): string | false {
            const names = tableOf(type, language);
            return names && Object.hasOwn(names, value) ? (names[value] ?? false) : false;
        },
        /** The whole table, the process's own: callers don't change it. */
        GetEnumerationObjectByName: (type: string, language = 'en'): Readonly<Names> | false => tableOf(type, language) ?? false,
        DoesEnumerationTypeExist: (type: string, language = 'en'): boolean => tableOf(type, language) !== undefined,
        GetAllEnumerationKeysByLanguage: (language = 'en'): string[] => Object.keys(tablesOf(language) ?? {}),
        /** A value of the standard has its own name again after the next start. */
        AddCustomEnumeration(name: string, value: number, type: string, language = 'en'): boolean {
            const names = tableOf(type, language);
            if (!names || !loaded || !name || !Number.isSafeInteger(value) || value < 0) return false;
            names[value] = name;
            numbers.delete(names);
            return save(loaded);
        },
    };
}

export type Enumerations = ReturnType<typeof CreateEnumerations>;
