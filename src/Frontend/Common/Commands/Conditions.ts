/** What a page holds by field key, or one row of a list by column key. Values stay as they were typed. */
export type CommandForm = Record<string, unknown>;

export type Condition =
    | readonly Condition[]
    | { readonly anyOf: readonly Condition[] }
    | { readonly key: string; readonly values: readonly unknown[] }
    | { readonly key: string; readonly notValues: readonly unknown[] }
    | { readonly key: string; readonly value?: unknown };

/** A choice list holds its value as text, a default as a number: both mean the same. */
const isSame = (a: unknown, b: unknown) => a === b || (a != null && b != null && String(a) === String(b));
const isList = (condition: Condition): condition is readonly Condition[] => Array.isArray(condition);

export const IsValueIn = (value: unknown, list: readonly unknown[]): boolean => list.some(member => isSame(value, member));
export const IsChecked = (value: unknown): boolean => isSame(value, true);
export const IsNumberText = (value: unknown): boolean => value != null && value !== '' && Number.isFinite(Number(value));

export function MatchesVisibleWhen(condition: Condition | null | undefined, state?: Readonly<CommandForm> | null): boolean {
    if (!condition) return true;
    if (isList(condition)) return condition.every(part => MatchesVisibleWhen(part, state));
    if ('anyOf' in condition) return condition.anyOf.some(part => MatchesVisibleWhen(part, state));
    const value = state?.[condition.key];
    if ('values' in condition) return IsValueIn(value, condition.values);
    if ('notValues' in condition) return !IsValueIn(value, condition.notValues);
    return isSame(value, condition.value);
}
