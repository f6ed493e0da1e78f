/*
 * Turns the flat tuples that the alarm calls take into the records that reporting works with, or
 * into undefined as soon as one number is out of range. The results fit together: what `placeOf`
 * returns can go straight into `termsOf`, which passes a missing place on, so a caller needs to
 * test only the last result. Nothing here keeps state.
 */
import { isObjectIdentifier, isWhole } from '../Model/Device';
import { outOfRange, type Algorithm, type PropertyReference } from './Algorithms';
import type { Detection, Terms } from './Reporting';

// What the system's calls have in common that set alarms up.

/** An object on the same device and one of its properties. */
export type Place = [type: number, instance: number, property: number];
export type Flags = [toOffnormal: boolean, toFault: boolean, toNormal: boolean];
export type Common = [notificationClass: number, notifyType: number, isDetecting: boolean, ...eventEnable: Flags];
export type Delays = [timeDelay: number, hasTimeDelayNormal: boolean, timeDelayNormal: number];
export type Band = [low: number, high: number, deadband: number, isLowEnabled: boolean, isHighEnabled: boolean];

const HIGHEST_U32 = 2 ** 32 - 1;
const EVENT = 1;

export function placeOf([type, instance, propertyIdentifier]: Place): PropertyReference | undefined {
    if (!isObjectIdentifier(type, instance) || !isWhole(propertyIdentifier, HIGHEST_U32)) return undefined;
    return { objectIdentifier: { type, instance }, propertyIdentifier };
}

export function termsOf(
    monitored: PropertyReference | undefined,
    [notificationClass, notifyType, isDetecting, ...eventEnable]: Common,
): Terms | undefined {
    // Type 0 only fills the first argument: what counts is that the class number would do as an
    // instance. The notify type may be 0 or 1.
    if (!monitored || !isObjectIdentifier(0, notificationClass) || !isWhole(notifyType, EVENT)) return undefined;
    return {
        monitored,
        notificationClass,
        notifyType,
        isDetecting: Boolean(isDetecting),
        eventEnable: eventEnable.map(Boolean),
    };
}

export function delaysOf([timeDelay, hasTimeDelayNormal, timeDelayNormal]: Delays):
    Pick<Detection, 'timeDelay' | 'timeDelayNormal'> | undefined {
    // The normal delay is checked even when its flag is clear, so a call without one still has to
    // pass a valid number, such as 0.
    if (!isWhole(timeDelay, HIGHEST_U32) || !isWhole(timeDelayNormal, HIGHEST_U32)) return undefined;
    return { timeDelay, timeDelayNormal: hasTimeDelayNormal ? timeDelayNormal : undefined };
}

/** Numbers that a REAL can carry. */
export function areReal(...values: unknown[]): boolean {
    // Rounding to single precision comes first: 1e39 is finite as a double but becomes Infinity as
    // a REAL, and is refused.
    return values.every(value => typeof value === 'number' && Number.isFinite(Math.fround(value)));
}

export function areUnsigned(...values: unknown[]): boolean {
    return values.every(value => isWhole(value, HIGHEST_U32));
}

export function outOfRangeOf([low, high, deadband, isLowEnabled, isHighEnabled]: Band): Algorithm | undefined {
    if (!areReal(low, high, deadband) || deadband < 0) return undefined;
    return outOfRange(low, high, deadband, Boolean(isLowEnabled), Boolean(isHighEnabled));
}
