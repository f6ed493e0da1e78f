/** What a new or incomplete object starts with. Every default is a new value. */
import { PROPERTY } from '../../../Enumerations/Identifiers';
import type { ObjectEntry } from './ObjectDatabase';
import { ObjectTypeNumber } from './Names';
import { IsCommandable, RelinquishedSlot } from './ObjectState';
import { IsHostedObjectType, IsMultiStateType } from './ObjectTypes';
import {
    BitNames,
    MAX_ARRAY_LENGTH,
    PRIORITY_ARRAY_SIZE,
    RequiredEditableProperties,
    type EditorKind,
    type PropertySpec,
} from './PropertySpecs';

/**
 * Given to an Accumulator alone; in other types Max_Pres_Value falls back to the default of its
 * kind.
 */
export const ACCUMULATOR_MAX_PRES_VALUE = 999999;
const DEFAULT_NUMBER_OF_STATES = 3;
const NO_UNITS = 95;

/** One name for each state: those that are there, then "State n". None for a count that no State_Text can have. */
export function StateTextFor(count: unknown, names: readonly unknown[] = []): unknown[] | undefined {
    // NaN, fractions, 0 and text all end here, so callers may pass an unchecked value.
    if (typeof count !== 'number' || !Number.isInteger(count) || count < 1 || count > MAX_ARRAY_LENGTH) return undefined;
    // StateTextFor(3, ['Off']) gives Off, State 2, State 3. Names beyond the count are dropped,
    // and an empty name is kept because it is neither null nor undefined.
    return Array.from({ length: count }, (_, at) => names[at] ?? `State ${at + 1}`);
}

/**
 * The weekday counts from Monday as 1, and 1 January 2026 is a Thursday: whoever changes the date
 * must change the 4 with it.
 */
const date = () => ({ year: 2026, month: 1, day: 1, weekday: 4 });
const time = () => ({ hour: 0, minute: 0, second: 0, hundredthSecond: 0 });

/** An array of these starts empty. */
const PLAIN_DEFAULTS: Partial<Record<EditorKind, unknown>> = {
    real: 0,
    double: 0,
    unsigned: 0,
    integer: 0,
    enumerated: 0,
    boolean: false,
    string: '',
};

/**
 * Functions, so that each object gets arrays and records of its own; with shared ones, editing one
 * object would alter another.
 */
const BUILT_DEFAULTS: Partial<Record<EditorKind, (spec: PropertySpec) => unknown>> = {
    // One zero for each named bit: a table of three names gives '000', an unknown table an empty
    // text.
    bitstring: ({ table }) => '0'.repeat(BitNames(table)?.length ?? 0),
    octets: () => [],
    date,
    time,
    datetime: () => ({ date: date(), time: time() }),
    'priority-array': () => Array.from({ length: PRIORITY_ARRAY_SIZE }, RelinquishedSlot),
    'setpoint-reference': () => null,
    scale: () => ({ float: 1 }),
};

function DefaultForKind(spec: PropertySpec): unknown {
    // Builders go before the array test, so a kind with a builder keeps its built value even where
    // the spec is an array. A kind in neither table yields undefined.
    const build = BUILT_DEFAULTS[spec.kind];
    if (build) return build(spec);
    return spec.array ? [] : PLAIN_DEFAULTS[spec.kind];
}

/** References begin by naming their own object, which is certain to exist. */
function SpecificDefault(objectType: string, name: string, objectInstance: number): unknown {
    const itself = { objectType: ObjectTypeNumber(objectType), objectInstance };
    const firstState = IsMultiStateType(objectType) ? 1 : undefined;
    const defaults: Record<string, unknown> = {
        'controlled-variable-reference': { ...itself, propertyIdentifier: PROPERTY.CONTROLLED_VARIABLE_VALUE },
        'manipulated-variable-reference': { ...itself, propertyIdentifier: PROPERTY.PRESENT_VALUE },
        'input-reference': { ...itself, propertyIdentifier: PROPERTY.PRESENT_VALUE },
        represents: itself,
        'priority-for-writing': PRIORITY_ARRAY_SIZE,
        'controlled-variable-units': NO_UNITS,
        'output-units': NO_UNITS,
        units: NO_UNITS,
        'scale-factor': 1,
        'max-pres-value': objectType === 'accumulator' ? ACCUMULATOR_MAX_PRES_VALUE : undefined,
        'number-of-states': DEFAULT_NUMBER_OF_STATES,
        'state-text': StateTextFor(DEFAULT_NUMBER_OF_STATES),
        'present-value': firstState,
        'relinquish-default': firstState,
    };
    // Undefined sends the caller on to the default of the kind. That is how Present_Value starts
    // at 1 for multi-state types, whose states count from 1, and at the kind's usual value for
    // others.
    return defaults[name];
}

/** Undefined for a property without one. */
export function DefaultFor(objectType: string, spec: PropertySpec, objectInstance = 0): unknown {
    return SpecificDefault(objectType, spec.name, objectInstance) ?? DefaultForKind(spec);
}

/** All but Object_Name, which the caller gives. */
export function DefaultProperties(objectType: string, objectInstance = 0): ObjectEntry {
    const properties: ObjectEntry = {};
    for (const spec of RequiredEditableProperties(objectType)) {
        const value = DefaultFor(objectType, spec, objectInstance);
        // A property without a default stays absent instead of being present as undefined, which
        // matters to the `in` tests here and in FillRequiredProperties.
        if (value !== undefined) properties[spec.name] = value;
    }
    // Optional in the standard, but every state should have a name.
    if (IsMultiStateType(objectType) && 'number-of-states' in properties) {
        properties['state-text'] ??= StateTextFor(DEFAULT_NUMBER_OF_STATES);
    }
    return properties;
}

/** Completes the object in place and answers the names it added. */
export function FillRequiredProperties(objectType: string, entry: ObjectEntry, objectInstance = 0): string[] {
    if (!IsHostedObjectType(objectType)) return [];
    // Settled before the loop, which adds properties and could change the answer midway. An object
    // that has a Present_Value but isn't commandable gets neither a priority array nor a
    // Relinquish_Default.
    const staysUncommanded = !IsCommandable(entry) && 'present-value' in entry;
    const added: string[] = [];
    for (const [name, usual] of Object.entries(DefaultProperties(objectType, objectInstance))) {
        if (name in entry || (staysUncommanded && (name === 'priority-array' || name === 'relinquish-default'))) continue;
        // Follows the object's own count: with 5 states it gets State 1 to State 5, not the usual
        // three. Number_Of_States must be in the entry by now; without it the count is NaN and
        // State_Text is skipped.
        const value = name === 'state-text' ? StateTextFor(Number(entry['number-of-states'])) : usual;
        if (value === undefined) continue;
        entry[name] = value;
        added.push(name);
    }
    return added;
}
