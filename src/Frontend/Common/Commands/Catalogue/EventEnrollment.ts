/*
 * Describes the two pages that write the algorithm parameters of an Event Enrollment. In each
 * section the choice of algorithm comes first, and the conditions built by under and changeBy
 * compare against it to decide which of the other fields appear. The finished sections go to
 * constructedWrite together with a write target from ofEnrollment, and Category turns the results
 * into page definitions. The algorithm names are plain strings repeated between the option lists
 * and the conditions, so the two must stay in step.
 */
import { BOUNDS } from '../../../../Common/taskParameters';
import { COMMAND_CATEGORIES } from '../Definitions';
import { StatusFlagFields } from './Alarms';
import { LockedWriteTarget, NO_INDEX_OR_PRIORITY, ReferenceFields } from './Blocks';
import * as F from './Fields';
import { Category, constructedWrite, target } from './Pages';

/**
 * Event algorithms that need a property reference besides their limits. The list is spread into
 * the condition of the reference fields, so an entry must be spelled exactly like a key of
 * eventAlgorithms, or the fields stay hidden for it.
 */
export const REFERENCE_EVENT_ALGORITHMS: readonly string[] = ['floating-limit', 'command-failure'];
/**
 * The same for the fault section. With fault-out-of-range or fault-characterstring chosen, the
 * reference fields don't apply.
 */
export const REFERENCE_FAULT_ALGORITHMS: readonly string[] = ['fault-status-flags', 'fault-listed'];

/**
 * Each key becomes the option's value and each text its label, in the order written here. Renaming
 * a key also means changing it in the lists and conditions of this module that mention it.
 */
const eventAlgorithms = F.named({
    'out-of-range': 'Out of range',
    'floating-limit': 'Floating limit',
    'command-failure': 'Command failure',
    'change-of-value': 'Change of value',
    'change-of-bitstring': 'Change of bit string',
    'change-of-characterstring': 'Change of character string',
    'change-of-status-flags': 'Change of status flags',
    'buffer-ready': 'Buffer ready',
    'unsigned-range': 'Unsigned range',
    'unsigned-out-of-range': 'Unsigned out of range',
    'signed-out-of-range': 'Signed out of range',
    'double-out-of-range': 'Double out of range',
    none: 'None',
});
/**
 * The labels drop the word fault, but the values keep their prefix, so they can't be confused with
 * the event algorithm out-of-range.
 */
const faultAlgorithms = F.named({
    none: 'None',
    'fault-out-of-range': 'Out of range',
    'fault-characterstring': 'Character string',
    'fault-status-flags': 'Status flags',
    'fault-listed': 'Listed faults',
});

/**
 * Algorithms that have two fixed limits and a deadband. Two others fit only halfway and are added
 * where they're needed: unsigned-range has the limits but no deadband, and floating-limit has a
 * deadband but measures its limits from a setpoint.
 */
const WITH_DEADBAND = ['out-of-range', 'unsigned-out-of-range', 'signed-out-of-range', 'double-out-of-range'];
/**
 * Gives a field one visibility condition that names several algorithms. A second condition trait
 * on the same field would replace this one instead of narrowing it, so all the algorithms belong
 * in one call.
 */
const under = (...algorithms: readonly string[]) => F.when(F.is('algorithm', ...algorithms));
/**
 * A pair of conditions and not a finished trait, so that it can be spread into F.when or stand as
 * one branch of anyOf. The algorithm has to be tested too: covCriteria is preset to increment, so
 * a test of that field alone would also match when another algorithm is chosen.
 */
const changeBy = (criteria: string) => [F.is('algorithm', 'change-of-value'), F.is('covCriteria', criteria)];

/**
 * The bit mask has two ways to appear: with change-of-bitstring, or with change-of-value once
 * covCriteria is bitmask. In the second case the increment field is hidden, since its pair of
 * conditions asks for increment. The time delay names the algorithms that lack it, so an algorithm
 * added later shows it unless it's listed there. The deadband has a floor of 0 but no upper bound,
 * as one of its algorithms works on doubles, which go beyond the range of REAL_FROM_ZERO.
 */
export const sections = F.DefineSections({
    EVENT_PARAMETERS: [
        'Event algorithm',
        '',
        [
            F.choice('algorithm', 'Algorithm', eventAlgorithms, F.preset('out-of-range')),
            F.number(
                'timeDelay',
                'Time delay (s)',
                BOUNDS.uint32,
                F.preset(0),
                F.when(F.isNot('algorithm', 'none', 'buffer-ready')),
                'How long the condition must last before it counts.',
            ),
            F.choice(
                'covCriteria',
                'Change by',
                F.named({ increment: 'Increment', bitmask: 'Bit mask' }),
                F.preset('increment'),
                under('change-of-value'),
            ),
            F.real('increment', 'Increment', F.REAL_FROM_ZERO, F.when(...changeBy('increment'))),
            F.code(
                'bitmask',
                'Bit mask',
                F.example('e.g. b1011'),
                F.when({ anyOf: [F.is('algorithm', 'change-of-bitstring'), changeBy('bitmask')] }),
                'The bits that are watched.',
            ),
            F.area(
                'alarmValues',
                'Alarm values',
                under('change-of-bitstring', 'change-of-characterstring'),
                'Bit strings such as b1000, split by blanks or commas; texts, one on each line.',
            ),
            // What these may be depends on the algorithm, so the encoder is the one that checks them.
            F.real('lowLimit', 'Low limit', null, under(...WITH_DEADBAND, 'unsigned-range')),
            F.real('highLimit', 'High limit', null, under(...WITH_DEADBAND, 'unsigned-range')),
            F.real('lowDiffLimit', 'Below the setpoint by', F.REAL_FROM_ZERO, under('floating-limit')),
            F.real('highDiffLimit', 'Above the setpoint by', F.REAL_FROM_ZERO, under('floating-limit')),
            F.real(
                'deadband',
                'Deadband',
                null,
                { min: 0 },
                F.preset(0),
                under(...WITH_DEADBAND, 'floating-limit'),
                'How far inside the limit the value must come to be normal again.',
            ),
            F.number('notificationThreshold', 'Notify after (records)', BOUNDS.uint32, under('buffer-ready')),
            F.number(
                'previousNotificationCount',
                'Record count at the last notification',
                BOUNDS.uint32,
                F.preset(0),
                under('buffer-ready'),
            ),
            ...StatusFlagFields('flag', under('change-of-status-flags')),
            ...ReferenceFields(under(...REFERENCE_EVENT_ALGORITHMS)),
        ],
    ],
    FAULT_PARAMETERS: [
        'Fault algorithm',
        '',
        [
            F.choice('algorithm', 'Algorithm', faultAlgorithms, F.preset('none')),
            F.choice(
                'valueType',
                'Datatype',
                F.named({ real: 'Real', unsigned: 'Unsigned', double: 'Double', integer: 'Signed' }),
                F.preset('real'),
                under('fault-out-of-range'),
            ),
            F.real('minNormalValue', 'Lowest normal value', null, under('fault-out-of-range')),
            F.real('maxNormalValue', 'Highest normal value', null, under('fault-out-of-range')),
            F.area('faultValues', 'Fault texts', under('fault-characterstring'), 'One on each line.'),
            ...ReferenceFields(under(...REFERENCE_FAULT_ALGORITHMS)),
        ],
    ],
});

/**
 * The number sets the property that is written and the name goes into the locked target, so both
 * must mean the same property. NO_INDEX_OR_PRIORITY is spread last and wins wherever both sets of
 * overrides hold the same field.
 */
const ofEnrollment = (propertyIdentifier: number, name: string) => ({
    ...target(9, propertyIdentifier),
    fieldOverrides: { ...LockedWriteTarget('Event Enrollment', name), ...NO_INDEX_OR_PRIORITY },
});

/**
 * The last text of each heading is the type of the constructed value, not a service;
 * constructedWrite fills in WriteProperty as the service for both pages.
 */
export const pages = Category(COMMAND_CATEGORIES.ALARM, [
    constructedWrite(
        ['SendWriteEventParameters', 'Write Event Parameters', 'eventParameters'],
        'Sets when an Event Enrollment raises its alarm.',
        sections.EVENT_PARAMETERS,
        ofEnrollment(83, 'Event_Parameters'),
    ),
    constructedWrite(
        ['SendWriteFaultParameters', 'Write Fault Parameters', 'faultParameters'],
        'Sets when an Event Enrollment reports a fault.',
        sections.FAULT_PARAMETERS,
        ofEnrollment(358, 'Fault_Parameters'),
    ),
]);
