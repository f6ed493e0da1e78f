/*
 * Joins the facts on object types, properties, enumerations and datatypes with written entries and
 * turns them into drafts of pages that link to one another by path. PropertyPages has to run
 * before ObjectPages, which takes its drafts and falls back on their summaries where an entry says
 * nothing of its own on a property. Gaps don't stop the work: they are pushed on the findings
 * handed in, as faults where an entry names a property that its type lacks, and as holes where a
 * sentence is still wanted.
 */
import { OBJECT_TYPE_ABBREVIATIONS } from '../../src/Enumerations/ObjectTypeAbbreviations';
import errors from '../../src/Frontend/Common/Wording/errors.json';
import { DefinitionOf } from './Definitions';
import { table, summaryOf, type Draft, type Entries, type Findings } from './Draft';
import {
    CONFORMANCE,
    datatypeText,
    DATATYPES,
    ENUMERATIONS,
    OBJECT_TYPES,
    PROPERTIES,
    propertiesOf,
    type ObjectTypeFacts,
    type PropertyOnObject,
} from './Facts';
import { letters } from './Names';
import { FirstSentence, JoinText, SectionText, TakeList, type Entry } from './Prose';

/** The pages that follow the standard's tables: object types, properties, enumerations and datatypes. */

export function PropertyPages(entries: Entries): Draft[] {
    return PROPERTIES.map(({ name, identifier, title, users }) => {
        const entry = entries.take(name);
        // Object types can give the same property different datatypes. The draft names one only if
        // all users agree; with two in the set, or no users at all, it stays undefined and only
        // the table tells.
        const datatypes = new Set(users.map(({ record }) => record.Datatype));
        const rows = users.map(({ type, record }) => [
            `[[objects/${type.name}#${name}|${type.title}]]`,
            datatypeText(record.Datatype),
            CONFORMANCE[record.Conformance],
        ]);
        return {
            path: `properties/${name}.md`,
            title,
            kind: 'property',
            aliases: entry.aliases,
            propertyIdentifier: identifier,
            datatype: datatypes.size === 1 ? [...datatypes][0] : undefined,
            summary: summaryOf(entry),
            text: JoinText(
                `# ${title}`,
                entry.text,
                ...entry.sections.map(SectionText),
                `Property identifier ${identifier}.`,
                '## Object types that have it',
                table(['Object type', 'Datatype', 'Conformance'], rows),
            ),
        };
    });
}

const PRESENT_VALUE = 'present-value';

function objectPage(type: ObjectTypeFacts, entry: Entry, general: ReadonlyMap<string, string>, findings: Findings): Draft {
    const known = new Map(PROPERTIES.map(({ name }) => [name, true]));
    // A section headed with a property's name is this type's own text on it. The test is against
    // all properties, not just the type's, so that a section on a property the type lacks gets
    // this far and is reported as a fault below. If a heading occurs twice, the later text wins.
    const own = new Map(entry.sections.filter(({ heading }) => known.has(heading)).map(({ heading, text }) => [heading, text]));
    const onType = new Set(type.properties.map(({ name }) => name));
    for (const name of own.keys()) if (!onType.has(name)) findings.faults.push(`${entry.place}: it has no ${name}`);
    // Other properties may fall back on the general summary without a word, but present-value
    // needs text for each type that has it. An empty section counts as a hole, too.
    if (onType.has(PRESENT_VALUE) && !own.get(PRESENT_VALUE)) findings.holes.push(`objects/${type.name}#${PRESENT_VALUE}`);

    // The fallback uses || and not ??, so that a section with a heading but no text also gives way
    // to the general summary.
    const sectionOf = ({ name, title, record }: PropertyOnObject) =>
        JoinText(
            `## ${title}`,
            own.get(name) || general.get(name),
            `${datatypeText(record.Datatype)}. ${CONFORMANCE[record.Conformance]}. [[properties/${name}|${title} in general]]`,
        );
    const rows = type.properties.map(({ name, title, identifier, record }) => [
        `[[objects/${type.name}#${name}|${title}]]`,
        identifier,
        datatypeText(record.Datatype),
        CONFORMANCE[record.Conformance],
    ]);
    // Stands first among the aliases and is filtered out of the entry's own, so that it isn't
    // listed twice. Without one, the sentence on drawings and point lists is cut short as well.
    const abbreviation = OBJECT_TYPE_ABBREVIATIONS.get(type.name);
    return {
        path: `objects/${type.name}.md`,
        title: type.title,
        kind: 'object',
        aliases: [...(abbreviation ? [abbreviation] : []), ...entry.aliases.filter(alias => alias !== abbreviation)],
        objectType: type.number,
        summary: summaryOf(entry),
        propertySummaries: Object.fromEntries(
            type.properties.flatMap(({ name, identifier }) => {
                // Only the type's own text counts here. A property that has just the general
                // summary gets no key, so readers of propertySummaries must expect gaps.
                const text = own.get(name);
                return text ? [[identifier, FirstSentence(text)]] : [];
            }),
        ),
        text: JoinText(
            `# ${type.title}`,
            entry.text,
            ...entry.sections.filter(({ heading }) => !known.has(heading)).map(SectionText),
            `Object type ${type.number}${abbreviation ? `, on drawings and point lists ${abbreviation}` : ''}.`,
            '## Its properties',
            table(['Property', 'Identifier', 'Datatype', 'Conformance'], rows),
            ...type.properties.map(sectionOf),
        ),
    };
}

export function ObjectPages(entries: Entries, properties: readonly Draft[], findings: Findings): Draft[] {
    // Gets the property's name back from the path that PropertyPages built:
    // properties/present-value.md becomes present-value. A change to that path's form has to be
    // made here as well.
    const general = new Map(properties.map(({ path, summary }) => [path.slice('properties/'.length, -3), summary]));
    return OBJECT_TYPES.map(type => objectPage(type, entries.take(type.name), general, findings));
}

/**
 * Takes the table first and the name later, so that one table can serve as an entry of LOOKED_UP.
 * A name whose letters are no key gives undefined, which lets the caller try elsewhere.
 */
const errorSentence = (sentences: Readonly<Record<string, string>>) => (name: string) => sentences[letters(name)];

/** People look these values up one by one, so that each has a heading and a sentence. Some sentences the program has already. */
const LOOKED_UP: Readonly<Record<string, (name: string) => string | undefined>> = {
    BACnetErrorClass: errorSentence(errors.errorClasses),
    BACnetErrorCode(name) {
        // For abort-buffer-overflow, kind is abort and reason is buffer-overflow. The sentence for
        // the whole name is tried first, then the one for the reason alone among the abort
        // reasons. A name with neither prefix leaves kind undefined, so that only the error codes
        // are asked.
        const [, kind, reason = ''] = /^(abort|reject)-(.+)/.exec(name) ?? [];
        const passedOn = kind && (kind === 'abort' ? errors.abortReasons : errors.rejectReasons);
        return errorSentence(errors.errorCodes)(name) ?? (passedOn ? errorSentence(passedOn)(reason) : undefined);
    },
    BACnetAbortReason: errorSentence(errors.abortReasons),
    BACnetRejectReason: errorSentence(errors.rejectReasons),
    // The program has no sentence to offer, but being listed matters: the values get headings
    // instead of a table, and one that the entry doesn't explain becomes a hole. The same goes for
    // the next line.
    BACnetReliability: () => undefined,
    BACnetEventState: () => undefined,
};

const propertyList = (datatype: string): string | false => {
    const links = propertiesOf(datatype).map(({ name }) => `[[properties/${name}]]`);
    // False where no property has the datatype, so that no heading stands above an empty list.
    return links.length > 0 && JoinText('## Properties that have it', links.join(', '));
};

const LINKED_VALUES: Readonly<Record<string, string>> = {
    BACnetObjectType: 'objects',
    BACnetPropertyIdentifier: 'properties',
    BACnetServicesSupported: 'concepts',
};

export function EnumerationPages(entries: Entries, findings: Findings): Draft[] {
    const linkable = new Set([...OBJECT_TYPES.map(({ name }) => name), ...PROPERTIES.map(({ name }) => name)]);
    return [...ENUMERATIONS].map(([name, { names, isBitString }]) => {
        const entry = entries.take(name);
        const values = Object.entries(names);
        const isValue = (word: string) => values.some(([, value]) => value === word);
        // Splits the entry's text: items named after a value of this enumeration become meanings,
        // and the remaining prose opens the page and gives the summary.
        const { named, rest } = TakeList(entry.text, isValue);
        const sentence = LOOKED_UP[name];
        const section = LINKED_VALUES[name];
        // Values under concepts need no check, since ServicePages writes a page for each value of
        // BACnetServicesSupported. Elsewhere a value that is neither a known object type nor a
        // known property stays plain text.
        const linked = (value: string) =>
            section && (section === 'concepts' || linkable.has(value)) ? `[[${section}/${value}]]` : value;
        const rows = values.map(([number, value]) => {
            const text = [sentence?.(value), named.get(value)].filter(Boolean).join(' ');
            // Only enumerations in LOOKED_UP must explain each value; in the others a cell for the
            // meaning may stay empty.
            if (sentence && !text) findings.holes.push(`enumerations/${name}: ${value}`);
            return { number, value, text };
        });
        const head = [isBitString ? 'Bit' : 'Value', 'Name', 'Meaning'];
        return {
            path: `enumerations/${name}.md`,
            title: name,
            kind: 'enumeration',
            aliases: entry.aliases,
            summary: FirstSentence(rest),
            text: JoinText(
                `# ${name}`,
                rest,
                ...entry.sections.map(SectionText),
                isBitString ? '## Bits' : '## Values',
                ...(sentence
                    ? rows.map(({ number, value, text }) => JoinText(`### ${value}`, `${number}: ${text}`))
                    : [table(head, rows.map(({ number, value, text }) => [number, linked(value), text]))]), // prettier-ignore
                propertyList(name),
            ),
        };
    });
}

export function DatatypePages(entries: Entries): Draft[] {
    return DATATYPES.map(name => {
        const entry = entries.take(name);
        return {
            path: `datatypes/${name}.md`,
            title: name,
            kind: 'datatype',
            aliases: entry.aliases,
            summary: summaryOf(entry),
            text: JoinText(`# ${name}`, entry.text, ...entry.sections.map(SectionText), DefinitionOf(name), propertyList(name)),
        };
    });
}
