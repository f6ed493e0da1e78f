/*
 * Lets an object's event settings and states be read as BACnet properties: each entry pairs a
 * property number with a reader that picks a value from the object's Reporting and encodes it.
 * Reporting falls back on this map when its detection serves no property of that number, and also
 * takes the numbers from it that it adds to the object's list.
 */
import { bitString, boolean, enumerated, unsigned } from '../../Codec/Primitives';
import { encode, type Type } from '../../Codec/Type';
import { timeStamp } from '../../Types/Common';
import type { HeldProperty } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { always, type Held } from '../Properties/Held';
import type { Reporting } from './Reporting';

/**
 * An object without reporting, or a reporting without the value, such as a delay when there is no
 * detection, gives undefined.
 */
function one<T>(type: Type<T>, read: (reporting: Reporting) => T | undefined): HeldProperty {
    return always(({ reporting }) => {
        const value = reporting && read(reporting);
        // Compared with undefined because 0 and false are values too: a notifyType of 0 (alarm)
        // has to be encoded.
        return value === undefined ? undefined : encode(type, value);
    });
}

/** What every object with event reporting tells of it. */
export const heldByReporting: Held = new Map<number, HeldProperty>([
    [properties.eventState, one(enumerated, ({ state }) => state)],
    [properties.ackedTransitions, one(bitString, ({ acked }) => acked)],
    [properties.notificationClass, one(unsigned, ({ terms }) => terms.notificationClass)],
    [properties.notifyType, one(enumerated, ({ terms }) => terms.notifyType)],
    [properties.eventEnable, one(bitString, ({ terms }) => terms.eventEnable)],
    [properties.eventDetectionEnable, one(boolean, ({ terms }) => terms.isDetecting)],
    [properties.timeDelay, one(unsigned, ({ detection }) => detection?.timeDelay)],
    // The system may have listed it for an object that returns after the same delay.
    [properties.timeDelayNormal, one(unsigned, ({ detection }) => detection?.timeDelayNormal ?? detection?.timeDelay)],
    [
        properties.eventTimeStamps,
        always(({ reporting }) => reporting?.timeStamps.map(dateTime => encode(timeStamp, { dateTime }))),
    ],
]);
