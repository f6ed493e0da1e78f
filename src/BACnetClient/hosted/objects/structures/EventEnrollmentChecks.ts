/*
 * Checks the part of an Event Enrollment that depends on its algorithm and answers it in the form
 * that is saved. A table maps each algorithm to its own check, and the table's keys are also
 * exported as the list of algorithms to choose from. CheckEventEnrollmentAlgorithm looks the check
 * up and runs it inside Checking, so a refusal raised with fail comes back as a Checked result
 * instead of an exception. The algorithm's name and the monitored reference have to be checked
 * beforehand, since both are used here as given.
 */
import type {
    EventEnrollmentAlgorithm,
    EventEnrollmentSettings,
    ObjectPropertyReference,
} from '../../../../Common/Records/ObjectStructures';
import { PROPERTY } from '../../../../Enumerations/Identifiers';
import { MAX_UNSIGNED, type Checked } from '../ValueChecks';
import {
    Bool,
    Checking,
    fail,
    fieldsOf,
    FiniteNumber,
    Integer,
    listOf,
    MAX_OBJECT_INSTANCE,
    MAX_OBJECT_TYPE,
    MAX_PROPERTY,
} from './FieldChecks';
import type { StructureContext } from './StructureChecks';

const MAX_BITMASK_BITS = 32;

/**
 * Without a fallback an empty field is refused as no number; with one, as for the deadband, it
 * takes the fallback.
 */
function NotNegative(raw: unknown, label: string, fallback?: number): number {
    const value = FiniteNumber(raw, label, fallback);
    return value < 0 ? fail(`${label} can't be negative.`) : value;
}

/**
 * The first argument is the whole raw structure, from which each check picks the key named after
 * its algorithm.
 */
type SettingsCheck = (
    raw: Record<string, unknown>,
    monitored: ObjectPropertyReference,
    context: StructureContext,
) => EventEnrollmentSettings;

/** The settings of each algorithm that no other has. */
const SETTINGS: Record<EventEnrollmentAlgorithm, SettingsCheck> = {
    'out-of-range': () => ({}),
    'change-of-state': () => ({}),
    'floating-limit'({ floatingLimit }, _monitored, context) {
        // What is no object becomes an empty one, so a missing part ends in a sentence about its
        // first field and not in a TypeError.
        const settings = fieldsOf(floatingLimit);
        const given = fieldsOf(settings.setpoint);
        const setpoint = {
            objectType: Integer(given.objectType, "The setpoint object's type", 0, MAX_OBJECT_TYPE),
            objectInstance: Integer(given.objectInstance, "The setpoint object's instance", 0, MAX_OBJECT_INSTANCE),
            propertyIdentifier: Integer(
                given.propertyIdentifier ?? PROPERTY.PRESENT_VALUE,
                'The setpoint property',
                0,
                MAX_PROPERTY,
            ),
        };
        if (!context.objectExists(setpoint.objectType, setpoint.objectInstance))
            fail("The setpoint object isn't on this device.");
        return {
            floatingLimit: {
                setpoint,
                lowDiffLimit: NotNegative(settings.lowDiffLimit, 'Low_Diff_Limit'),
                highDiffLimit: NotNegative(settings.highDiffLimit, 'High_Diff_Limit'),
                deadband: NotNegative(settings.deadband, 'Deadband', 0),
            },
        };
    },
    'unsigned-range'({ unsignedRange }) {
        const settings = fieldsOf(unsignedRange);
        const lowLimit = Integer(settings.lowLimit, 'Low_Limit', 0, MAX_UNSIGNED);
        const highLimit = Integer(settings.highLimit, 'High_Limit', 0, MAX_UNSIGNED);
        // Equal limits are refused too: 10 and 10 fail, 10 and 11 pass.
        if (lowLimit >= highLimit) fail('Low_Limit must be below High_Limit.');
        return { unsignedRange: { lowLimit, highLimit } };
    },
    'change-of-value'({ changeOfValue }) {
        const settings = fieldsOf(changeOfValue);
        const criteria = settings.criteria === 'bitmask' ? 'bitmask' : 'increment';
        // A missing bitmask becomes four cleared bits. That passes the length check and is saved
        // with the increment criteria, but the bitmask criteria then refuse it because no bit is
        // set.
        const bitmask = Array.isArray(settings.bitmask) ? listOf(settings.bitmask).map(Bool) : [false, false, false, false];
        if (bitmask.length < 1 || bitmask.length > MAX_BITMASK_BITS) fail(`The bitmask has 1 to ${MAX_BITMASK_BITS} bits.`);
        const increment = FiniteNumber(settings.increment, 'Increment', 1);
        if (criteria === 'increment' && increment < 0) fail("Increment can't be negative.");
        if (criteria === 'bitmask' && !bitmask.includes(true)) fail('Select at least one bit to watch.');
        return { changeOfValue: { criteria, increment, bitmask } };
    },
    'change-of-status-flags'({ changeOfStatusFlags }, { propertyIdentifier }) {
        if (propertyIdentifier !== PROPERTY.STATUS_FLAGS)
            fail(`Change_Of_Status_Flags watches Status_Flags (property ${PROPERTY.STATUS_FLAGS}).`);
        const given = listOf(fieldsOf(changeOfStatusFlags).selectedFlags);
        // Reads four fixed positions, so a short list is filled up with false and further items
        // are dropped: [true] becomes [true, false, false, false].
        const selectedFlags = [0, 1, 2, 3].map(flag => Bool(given[flag]));
        if (!selectedFlags.includes(true)) fail('Select at least one flag to watch.');
        return { changeOfStatusFlags: { selectedFlags } };
    },
};

/**
 * StructureChecks lets only these names through, which is what makes the lookup in SETTINGS
 * certain to find a check.
 */
export const EVENT_ENROLLMENT_ALGORITHMS = Object.freeze(Object.keys(SETTINGS)) as readonly EventEnrollmentAlgorithm[];

export function CheckEventEnrollmentAlgorithm(
    algorithm: EventEnrollmentAlgorithm,
    raw: Record<string, unknown>,
    monitored: ObjectPropertyReference,
    context: StructureContext,
): Checked<EventEnrollmentSettings> {
    return Checking(() => SETTINGS[algorithm](raw, monitored, context));
}
