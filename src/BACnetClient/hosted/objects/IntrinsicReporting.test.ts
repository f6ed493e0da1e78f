/*
 * Pins down how CheckIntrinsic judges and completes alarm settings, and how NotificationClassOf
 * reads the class from saved ones. The rows of the table run through one test, in which an
 * expected text means refusal with that error and an expected object means acceptance with that
 * value.
 */
import { expect, it } from 'vitest';
import { CheckIntrinsic, NotificationClassOf } from './IntrinsicReporting';

/**
 * `more` goes into the limits; settings outside them are changed by spreading around the result.
 */
const limits = (more: object = {}) => ({ notificationClass: 1, outOfRange: { lowLimit: 10, highLimit: 20, ...more } });
/**
 * The completed settings: what the input leaves out appears here with its default.
 */
const value = { notificationClass: 1, notifyType: 'alarm', eventEnable: [true, true, true], timeDelay: 0, timeDelayNormal: null };
const outOfRange = { lowLimit: 10, highLimit: 20, deadband: 0, enableLowLimit: true, enableHighLimit: true };

// Some rows show finer rules. A short eventEnable is filled up with true, but entries that are
// there and aren't booleans become false: [false] gives false, true, true and [1, 1, 1] gives
// three times false. Equal limits of 20 are refused while both are enabled and accepted once one
// is off. An empty Low_Limit is refused even when that limit is disabled.
it.each<[string, unknown, string | object]>([
    ['large-analog-value', limits(), "This object type can't report its own alarms."],
    ['analog-value', null, 'The alarm reporting settings are missing.'],
    ['analog-value', limits(), { ...value, outOfRange }],
    ['analog-value', { ...limits(), notificationClass: 2 }, "Notification Class 2 isn't on this device. Add it first."],
    ['analog-value', { ...limits(), timeDelay: 3601 }, 'Time_Delay must be a whole number from 0 to 3600.'],
    ['analog-value', { ...limits(), timeDelayNormal: 0, notifyType: 'EVENT' }, { ...value, timeDelayNormal: 0, outOfRange }],
    ['analog-value', { ...limits(), eventEnable: [false] }, { ...value, eventEnable: [false, true, true], outOfRange }],
    ['analog-value', { ...limits(), eventEnable: [1, 1, 1] }, { ...value, eventEnable: [false, false, false], outOfRange }],
    ['analog-value', limits({ lowLimit: '', enableLowLimit: false }), 'Low_Limit must be a number.'],
    ['analog-value', limits({ deadband: -1 }), "Deadband can't be negative."],
    ['analog-value', limits({ lowLimit: 20 }), 'Low_Limit must be below High_Limit.'],
    [
        'analog-value',
        limits({ lowLimit: 20, enableHighLimit: false }),
        { ...value, outOfRange: { ...outOfRange, lowLimit: 20, enableHighLimit: false } },
    ],
    [
        'analog-value',
        limits({ enableLowLimit: false, enableHighLimit: false }),
        'Turn on the high limit, the low limit, or both.',
    ],
    ['binary-input', { ...limits(), alarmValue: 'true' }, { ...value, alarmValue: true }],
    ['multi-state-input', { notificationClass: 1, alarmValue: 4 }, 'The alarm state must be a whole number from 1 to 3.'],
])('%s %j', (objectType, raw, expected) => {
    // Only Notification Class 1 exists and there are three states, which is why class 2 and alarm
    // state 4 are refused.
    const context = { notificationClassExists: (instance: number) => instance === 1, numberOfStates: 3 };
    const checked = CheckIntrinsic(objectType, raw, context);
    expect(checked).toEqual(typeof expected === 'string' ? { ok: false, error: expected } : { ok: true, value: expected });
    // A checked value must pass a second time unchanged, so settings that were saved can be
    // checked again without drifting.
    if (checked.ok) expect(CheckIntrinsic(objectType, checked.value, context)).toEqual(checked);
});

it('finds the Notification Class that a saved setting names', () => {
    // A class given as text is read as a number; settings that are missing or name no class give
    // null.
    expect([limits(), { notificationClass: '3' }, {}, { notificationClass: null }, undefined].map(NotificationClassOf)).toEqual([
        1,
        3,
        null,
        null,
        null,
    ]);
});
