/** Which objects can be simulated, and how a value is fitted to one. */
import type { SimulationFamily } from '../../../Common/Records/Simulations';
import type { ObjectEntry } from '../objects/ObjectDatabase';
import { IsCommandable } from '../objects/ObjectState';
import { ObjectValueKind } from '../objects/templates/CreatableObjectTypes';

const FAMILIES: readonly SimulationFamily[] = ['analog', 'integer', 'binary', 'multistate'];

const NEVER_NEGATIVE = ['positive-integer-value', 'accumulator'];

/** Null for a type whose value can't change over time. */
export function SimulationFamilyOf(objectType: string): SimulationFamily | null {
    const kind = ObjectValueKind(objectType);
    return FAMILIES.find(family => family === kind) ?? null;
}

/** A commandable object shows its Relinquish_Default while nothing commands it. */
export const TargetProperty = (entry: ObjectEntry): 'relinquish-default' | 'present-value' =>
    IsCommandable(entry) ? 'relinquish-default' : 'present-value';

/** At least one. */
export const StatesOf = (entry: ObjectEntry): number => Math.max(1, Number(entry['number-of-states']) || 1);

export const Clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));

export function Shape(family: SimulationFamily, value: number, entry: ObjectEntry, objectType = ''): number {
    switch (family) {
        case 'binary':
            return value > 0 ? 1 : 0;
        case 'multistate':
            return Clamp(Math.round(value), 1, StatesOf(entry));
        case 'integer':
            return NEVER_NEGATIVE.includes(objectType) ? Math.max(0, Math.round(value)) : Math.round(value);
        case 'analog':
            return Math.round(value * 10000) / 10000;
    }
}
