/*
 * Turns an event enrollment structure into stack calls, along one of two paths chosen by the
 * algorithm. Out-of-range, change-of-state and the bitmask form of change-of-value have a
 * constructor that takes everything at once. The others are created by the general constructor
 * with an event type number, and a second step then sets their parameters on the new object. The
 * argument groups for the monitored property, the common settings and the delays are prepared once
 * and spread into the calls, so their order must match what the calls expect.
 */
import type { EventEnrollmentStructure } from '../../../../Common/Records/ObjectStructures';
import type { StackBuilder } from './StackBuilder';

export const NOTIFY_TYPE = { alarm: 0, event: 1 };
/** BACnetEventType, for the stack's general constructor. */
const EVENT_TYPE = { changeOfValue: 2, floatingLimit: 4, unsignedRange: 11, changeOfStatusFlags: 18 };

export function BuildEventEnrollment(on: StackBuilder, structure: EventEnrollmentStructure): void {
    const { device, type, instance } = on;
    const { monitored, outOfRange, timeDelay, timeDelayNormal } = structure;
    const place = [monitored.objectType, monitored.objectInstance, monitored.propertyIdentifier] as const;
    const common = [
        structure.notificationClass,
        NOTIFY_TYPE[structure.notifyType],
        structure.eventDetectionEnable,
        ...structure.eventEnable,
    ] as const;
    // The flag keeps "not set" apart from a delay of zero: null gives [timeDelay, false, 0], while
    // 0 gives [timeDelay, true, 0].
    const delays = [timeDelay, timeDelayNormal !== null, timeDelayNormal ?? 0] as const;
    // Creates the object without its algorithm's parameters, so it must run before the Set calls
    // that address the same instance.
    const add = (eventType: number) => on.call('AddEventEnrollmentObject', device, instance, eventType, ...place, ...common);

    switch (structure.algorithm) {
        case 'out-of-range': {
            // An enrolled algorithm has no Limit_Enable: both limits count (clause 13.3.6).
            const limits = [outOfRange.lowLimit, outOfRange.highLimit, outOfRange.deadband, true, true] as const;
            const name = 'AddEventEnrollmentObjectWithOutOfRangeAlgorithm';
            on.call(name, device, instance, ...place, ...common, ...limits, ...delays);
            break;
        }
        case 'change-of-state': {
            const name = 'AddEventEnrollmentObjectWithChangeOfStateAlgorithm';
            on.call(name, device, instance, ...place, ...common, structure.alarmValue, ...delays);
            break;
        }
        case 'floating-limit': {
            // The assertion is for the compiler only: a structure with this algorithm but without
            // its part would throw here. The same holds for the three cases below.
            const { setpoint, lowDiffLimit, highDiffLimit, deadband } = structure.floatingLimit!;
            const { objectType, objectInstance, propertyIdentifier } = setpoint;
            const band = [lowDiffLimit, highDiffLimit, deadband, true, true] as const;
            add(EVENT_TYPE.floatingLimit);
            // The setpoint is read from another property, so it is passed as a reference; the
            // limits in the next call are differences from it.
            on.call(
                'SetEventEnrollmentAlgorithmPropertyReference',
                device,
                instance,
                objectType,
                objectInstance,
                propertyIdentifier,
            );
            on.call('SetIntrinsicFloatingLimitAlgorithm', device, type, instance, 0, ...band, ...delays, true);
            break;
        }
        case 'unsigned-range': {
            const { lowLimit, highLimit } = structure.unsignedRange!;
            // The structure has no deadband for this algorithm, so 0 is passed in its place; both
            // limits are enabled.
            const range = [lowLimit, highLimit, 0, true, true] as const;
            add(EVENT_TYPE.unsignedRange);
            on.call('SetIntrinsicUnsignedRangeAlgorithm', device, type, instance, ...range, ...delays, true);
            break;
        }
        case 'change-of-value': {
            const { criteria, increment, bitmask } = structure.changeOfValue!;
            // The bitmask criterion has a constructor of its own and is finished in one call, so
            // it leaves before the general path, which handles an increment.
            if (criteria === 'bitmask') {
                const name = 'AddEventEnrollmentObjectWithChangeOfValueAlgorithm';
                on.call(name, device, instance, ...place, ...common, bitmask, ...delays);
                break;
            }
            add(EVENT_TYPE.changeOfValue);
            on.call('SetIntrinsicChangeOfValueAlgorithm', device, type, instance, increment, ...delays, true);
            break;
        }
        case 'change-of-status-flags': {
            const { selectedFlags } = structure.changeOfStatusFlags!;
            // The first flag goes into the lowest bit: [true, false, true, false] gives 1 + 4 = 5,
            // and no selected flag gives 0.
            const flags = selectedFlags.reduce((all, isSelected, bit) => all | (Number(isSelected) << bit), 0);
            add(EVENT_TYPE.changeOfStatusFlags);
            on.call('SetIntrinsicChangeOfStatusFlagsAlgorithm', device, type, instance, flags, ...delays, true);
            break;
        }
    }
}
