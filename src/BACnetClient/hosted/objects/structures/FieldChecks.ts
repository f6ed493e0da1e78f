/** The fields of saved structures: each check answers the value in the form that is saved, or refuses with one sentence. */
import { HasPoint } from '../../../../Common/taskParameters';
import { isRecord } from '../../../../Common/Unknown';
import { Accept, IsWhole, MAX_UNSIGNED, ReadNumber, Refuse, type Checked } from '../ValueChecks';

class Refused extends Error {}

export function fail(sentence: string): never {
    throw new Refused(sentence);
}

/** Lets checks be written as plain functions of their values; no refusal leaves here as an exception. */
export function Checking<T>(check: () => T): Checked<T> {
    try {
        return Accept(check());
    } catch (error) {
        if (error instanceof Refused) return Refuse(error.message);
        throw error;
    }
}

/** A field that the user has left empty. */
export const isEmpty = (raw: unknown) => raw === undefined || raw === null || raw === '';

/** NaN for what is no number. A field that was emptied is none, nor is null, as which NaN comes from the main window. */
export const ToNumber = (raw: unknown): number => (raw === null ? NaN : ReadNumber(raw));

export function Integer(raw: unknown, label: string, min: number, max: number, ...extras: number[]): number {
    const value = HasPoint(raw) ? NaN : ToNumber(raw);
    if (IsWhole(value, min, max) || extras.includes(value)) return value;
    const alternatives = extras.length > 0 ? ` (or ${extras.join(', ')})` : '';
    return fail(`${label} must be a whole number from ${min} to ${max}${alternatives}.`);
}

export function FiniteNumber(raw: unknown, label: string, fallback = NaN): number {
    const value = isEmpty(raw) ? fallback : ToNumber(raw);
    // As a REAL, which is what it becomes.
    return Number.isFinite(Math.fround(value)) ? value : fail(`${label} must be a number.`);
}

export const Bool = (raw: unknown): boolean => raw === true || raw === 'true' || raw === 1;

export function Choice<T extends string>(raw: unknown, label: string, choices: readonly T[]): T {
    return choices.find(choice => choice === raw) ?? fail(`${label} must be one of ${choices.join(', ')}.`);
}

export const fieldsOf = (raw: unknown): Record<string, unknown> => (isRecord(raw) ? raw : {});
export const listOf = (raw: unknown): unknown[] => (Array.isArray(raw) ? Array.from<unknown>(raw) : []);

export const MAX_OBJECT_TYPE = 1023;
export const MAX_OBJECT_INSTANCE = 4194302;
export const MAX_PROPERTY = 4194303;
/** 4294967295 stands for all elements. */
export const MAX_ARRAY_INDEX = MAX_UNSIGNED - 1;
