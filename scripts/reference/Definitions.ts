/*
 * Writes the "Definition" section of a datatype's page by walking the declaration that the
 * protocol layer uses. The walk stops at a type with a name, which becomes a link or plain text,
 * and spells out a type without one. Each step returns lines: the first continues the line of the
 * member above, the others go below it, one indent deeper per level. DefinitionOf begins with the
 * form itself, since beginning with the name would just give the datatype back.
 */
import type { Type } from '../../src/Platform/BACnetStack/Codec/Type';
import { propertyDatatypes } from '../../src/Platform/BACnetStack/Types/PropertyTypes';
import { datatypeText } from './Facts';
import { JoinText } from './Prose';

/** The members of a datatype, as the protocol layer declares them. */

/** What the protocol layer takes as plain bits or numbers, by the member's name. */
const MEMBER_DATATYPES: Readonly<Record<string, string>> = {
    accumulatorStatus: 'normal (0), starting (1), recovered (2), abnormal (3) or failed (4)',
    locationSpecifier: 'specified (0) or all (1)',
    logStatus: 'BACnetLogStatus',
    referencedFlags: 'BACnetStatusFlags',
    selectedFlags: 'BACnetStatusFlags',
    standard: 'BACnetAuthorizationScopeStandard',
    status: 'available (0), busy (1) or disconnected (2)',
    statusFlags: 'BACnetStatusFlags',
    timeRangeSpecifier: 'specified (0) or always (1)',
    transitions: 'BACnetEventTransitionBits',
    validDays: 'BACnetDaysOfWeek',
    value: 'BACnetPriorityFilter',
};

/** No property has these, so they have no page. */
const OTHER_DATATYPES: Readonly<Record<string, string>> = {
    BACnetPropertyStates: 'BACnetPropertyStates, a value of one of many enumerations',
};

/**
 * Enumerations share this number, so it can't tell them apart; nameOf goes by the type's own name
 * instead.
 */
const ENUMERATED = 9;
/** Markdown drops blanks at the start of a line, but for this one. */
const INDENT = '\u00a0'.repeat(4);

/**
 * Looked up by the identity of the form object: a form that is built anew, even with equal
 * members, has no name here and is spelled out.
 */
const namesByForm = new Map(Object.entries(propertyDatatypes).map(([name, { form }]) => [form, name]));
const primitives = new Map(
    Object.entries(propertyDatatypes).flatMap(([name, type]) => ('datatype' in type ? [[type.datatype, name]] : [])),
);

/** The datatype's name in the standard, where it has one. */
function nameOf(type: Type<unknown>): string | undefined {
    // Gives undefined for a type whose form isn't in the table, and that makes describe open it
    // up. A type with neither a datatype number nor a form is named after itself.
    if (!('datatype' in type)) return type.form ? namesByForm.get(type.form) : `BACnet${type.name}`;
    if (type.datatype !== ENUMERATED) return primitives.get(type.datatype) ?? type.name;
    return type.name === 'Enumerated' ? type.name : `BACnet${type.name}`;
}

/**
 * "timeRangeSpecifier" becomes "time-range-specifier". A run of digits counts as one part, and a
 * hyphen at the very start is dropped.
 */
const hyphenated = (name: string) => name.replace(/[A-Z]|\d+/g, part => `-${part.toLowerCase()}`).replace(/^-/, '');
const indented = (lines: readonly string[]) => lines.map(line => INDENT + line);

/** The first line goes on where the member is named. */
function describe(type: Type<unknown>): [string, ...string[]] {
    const name = nameOf(type);
    return name ? [OTHER_DATATYPES[name] ?? datatypeText(name)] : describeForm(type);
}

function describeForm({ form }: Type<unknown>): [string, ...string[]] {
    if (form?.kind === 'list') {
        // Gives "a list of X" for a named element, "a list, each with these members" for a
        // sequence and "a list, each one of these" for a choice.
        const [first, ...rest] = describe(form.element);
        const each = form.element.form?.kind === 'sequence' ? 'each with' : 'each';
        return [`a list${nameOf(form.element) ? ' of' : `, ${each}`} ${first}`, ...rest];
    }
    if (form?.kind === 'value') {
        // Absent and empty differ here: without "others" any datatype may stand, while an empty
        // record limits the value to primitive ones.
        if (!form.others) return ['a value of any datatype'];
        const others = Object.entries(form.others);
        if (others.length === 0) return ['a value of any primitive datatype'];
        return ['a value of any primitive datatype, or one of these', ...indented(others.flatMap(describeMember))];
    }
    if (form?.kind === 'sequence' || form?.kind === 'choice') {
        const members = Object.entries(form.members).flatMap(describeMember);
        return [form.kind === 'choice' ? 'one of these' : 'these members', ...indented(members)];
    }
    // A tagged form would end here as well, so describeMember takes the tag off before it
    // describes a member.
    throw new Error('A datatype without a form has a name.');
}

function describeMember([name, type]: [string, Type<unknown>]): string[] {
    const { form } = type;
    const [tag, inner] = form?.kind === 'tagged' ? [` [${form.number}]`, form.type] : ['', type];
    // The table by member name is asked just for a bare BitString or Enumerated. Names such as
    // "value" and "status" are common, and a member with a more telling type must keep that type.
    const given = ['BitString', 'Enumerated'].includes(nameOf(inner) ?? '') && MEMBER_DATATYPES[name];
    const [first, ...rest] = given ? [datatypeText(given)] : describe(inner);
    return [`**${hyphenated(name)}**${tag}${'optional' in type ? ', optional' : ''}: ${first}`, ...rest];
}

/** None for a datatype without members. */
export function DefinitionOf(datatype: string): string | undefined {
    const type = propertyDatatypes[datatype];
    if (!type?.form || datatype === 'Any') return undefined;
    const [first, ...rest] = describeForm(type);
    const text = [`${first.charAt(0).toUpperCase()}${first.slice(1)}`, ...rest].join('\n');
    return JoinText('## Definition', text);
}
