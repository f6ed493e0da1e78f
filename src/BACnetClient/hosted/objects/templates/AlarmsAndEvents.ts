/*
 * Builds the object database of a small virtual device whose values move by themselves, so that
 * alarms, events and logs have something to record. The simulated temperature and door are the
 * sources. Two event enrollments watch them and report through notification class 1, whose
 * recipient comes from the instance passed in. Without an integer instance the recipient list is
 * empty. Trend logs poll the same two inputs, and an event log holds the notifications.
 */
import { OBJECT_TYPE } from '../../../../Enumerations/Identifiers';
import type { ObjectDatabase } from '../ObjectDatabase';
import {
    alarm,
    alarmClass,
    eventHistory,
    halfHourLog,
    named,
    simulate,
    structured,
    WATCHED_BY_EVENT_ENROLLMENT,
} from './Scenario';

const DEGREES_CELSIUS = 62;

/** A room temperature that crosses its limits every minute, and a door. */
export function AlarmsAndEventsObjects(brindorInstance?: number | null): ObjectDatabase {
    // Both enrollments pass these limits because alarm() requires them, though the door is judged
    // by change-of-state. With the deadband, a high alarm raised above 26 clears below 25.5, and a
    // low one raised below 18 clears above 18.5.
    const limits = { lowLimit: 18, highLimit: 26, deadband: 0.5 };
    return {
        'analog-input': {
            1: named('Room temperature', 'Swings between 16 and 28 °C once a minute, through the 18 and 26 °C alarm limits', {
                'present-value': 22,
                units: DEGREES_CELSIUS,
                ...WATCHED_BY_EVENT_ENROLLMENT,
                BrindorOptions: simulate('sine', { min: 16, max: 28, periodSeconds: 60, phaseSeconds: 0 }),
            }),
        },
        'binary-input': {
            1: named('Door contact', 'Opens and closes every 15 seconds', {
                'present-value': 0,
                ...WATCHED_BY_EVENT_ENROLLMENT,
                BrindorOptions: simulate('square', { onValue: 1, offValue: 0, onSeconds: 15, offSeconds: 15 }),
            }),
        },
        'notification-class': { 1: alarmClass('Alarms to this Brindor', brindorInstance) },
        'event-enrollment': {
            1: structured(
                'Temperature alarm',
                'Out of range: below 18 or above 26 °C for 2 seconds',
                alarm(OBJECT_TYPE.ANALOG_INPUT, limits, { timeDelay: 2 }),
            ),
            2: structured(
                'Door event',
                'Change of state: the door opens',
                alarm(OBJECT_TYPE.BINARY_INPUT, limits, { algorithm: 'change-of-state', notifyType: 'event', timeDelay: 2 }),
            ),
        },
        'trend-log': {
            1: halfHourLog('Temperature log', 'Room temperature every 5 seconds', OBJECT_TYPE.ANALOG_INPUT),
            2: halfHourLog('Door log', 'Door contact every 5 seconds', OBJECT_TYPE.BINARY_INPUT),
        },
        'event-log': { 1: eventHistory('Event history', 'The alarm and event notifications, for ReadRange') },
    };
}
