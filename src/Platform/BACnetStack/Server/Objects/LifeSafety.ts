/*
 * Holds Life Safety Points and Zones, which share one declaration and one shape of state, and
 * carries out life safety operations on them. An operation reaches one object, a zone with its
 * members, or all points and zones of a device, and changes nothing but their silenced state. The
 * exported functions add the objects and set accepted modes and zone members. A test value of the
 * present value lasts until the object is no longer out of service.
 */
import { enumerationName } from '../../../../Enumerations/Lookup';
import { enumerated, type ObjectIdentifier } from '../../Codec/Primitives';
import { deviceObjectReference } from '../../Types/Common';
import type { Hosting } from '../Hosting';
import { findObject, isObjectIdentifier, isWhole, requireObject, type HostedDevice, type HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorClasses, errorCodes, Refusal } from '../Model/Refusal';
import { heldType, isOutOfService, triedValue, value, values, type Building, type HeldType } from '../Properties/HeldType';

interface LifeSafety {
    /** Quiet, but for a test value. */
    present: number;
    /**
     * Empty at first, so no write to the mode passes until SetLifeSafetyAcceptedModes has been
     * called.
     */
    acceptedModes: readonly number[];
    mode: number;
    /** BACnetSilencedState, whose bits are the audible and the visible signal. */
    silenced: number;
    /** Of a zone: the points and zones that it sums up. */
    members: readonly ObjectIdentifier[];
}

const POINT = 21;
const ZONE = 22;
const QUIET = 0;
const FIRST_VENDOR_STATE = 256;
const NO_OPERATION = 0;
const HIGHEST_MODE = 14;
const MOST_MEMBERS = 1000;

/** Of BACnetLifeSafetyState, or a vendor's own. */
const isState = (value: number) =>
    enumerationName('BACnetLifeSafetyState', value) !== undefined || (value >= FIRST_VENDOR_STATE && value <= 0xffff);

/** Clauses 12.15 and 12.16. Nothing but a test trips them, so they read quiet. */
const declare = (type: number): HeldType<LifeSafety> =>
    heldType<LifeSafety>({
        type,
        begin(object, hosting) {
            const state: LifeSafety = { present: QUIET, acceptedModes: [], mode: 0, silenced: 0, members: [] };
            const back = () => {
                // Runs when Out_Of_Service changes. Nothing is to be done if no test value is in
                // place or if the object is out of service now.
                if (state.present === QUIET || isOutOfService({ object, state, hosting })) return;
                state.present = QUIET;
                // The value goes back without a write of its own, so the change has to be
                // announced here.
                hosting.changes.changed(object, properties.presentValue);
            };
            const place = { ...object.identifier, property: properties.outOfService };
            // What watch returns is kept among the object's endings, so that the watch ends with
            // the object.
            object.endings.push(hosting.changes.watch(object.device, place, back));
            return state;
        },
        rows: {
            [properties.presentValue]: triedValue(
                enumerated,
                ({ state }) => state.present,
                (at, present) => {
                    // A vendor's state such as 300 passes without having a name; 70000 is refused.
                    if (!isState(present)) throw new Refusal(errorCodes.valueOutOfRange);
                    at.state.present = present;
                },
            ),
            [properties.trackingValue]: value(enumerated, () => QUIET),
            [properties.operationExpected]: value(enumerated, () => NO_OPERATION),
            [properties.silenced]: value(enumerated, ({ state }) => state.silenced),
            [properties.acceptedModes]: values(enumerated, ({ state }) => state.acceptedModes),
            [properties.mode]: value(
                enumerated,
                ({ state }) => state.mode,
                (at, mode) => {
                    if (!at.state.acceptedModes.includes(mode)) throw new Refusal(errorCodes.valueOutOfRange);
                    at.state.mode = mode;
                    // Noted as a list of one. The function reads the state when it is called, so
                    // it gives the mode that holds then.
                    at.hosting.changedLists.note(at, properties.mode, () => [at.state.mode]);
                },
            ),
            [properties.zoneMembers]: values(deviceObjectReference, ({ state }) =>
                state.members.map(objectIdentifier => ({ objectIdentifier })),
            ),
        },
    });
/**
 * The order must stay: operate takes index 0 for a point and 1 for a zone, and the next line names
 * them by position.
 */
export const lifeSafetyTypes = [declare(POINT), declare(ZONE)] as const;
const [lifeSafetyPoint, lifeSafetyZone] = lifeSafetyTypes;

/**
 * One bit for each signal: 3 is both silenced, and taking AUDIBLE out of 3 leaves 2.
 */
const AUDIBLE = 1;
const VISIBLE = 2;
/**
 * Gives the same number back, which operate takes as no change and doesn't announce.
 */
const keep = (silenced: number) => silenced;
/** What each BACnetLifeSafetyOperation makes of Silenced. Nothing is latched, so a reset finds nothing to do. */
const operations: readonly ((silenced: number) => number)[] = [
    keep,
    () => AUDIBLE | VISIBLE,
    silenced => silenced | AUDIBLE,
    silenced => silenced | VISIBLE,
    keep,
    keep,
    keep,
    () => 0,
    silenced => silenced & ~AUDIBLE,
    silenced => silenced & ~VISIBLE,
];

/** On the object, and on all members of a zone; without an object on everything of the device (clause 13.13). */
export function operate(device: HostedDevice, operation: number, wanted: ObjectIdentifier | undefined, hosting: Hosting): void {
    // The operation's number is the index, 0 to 9. Any other finds no entry and is refused before
    // an object is touched.
    const change = operations[operation];
    if (!change) throw new Refusal(errorCodes.parameterOutOfRange);
    const isLifeSafety = ({ identifier: { type } }: HostedObject) => type === POINT || type === ZONE;
    // A wanted object goes in whatever its type and is judged in the loop; without one, only
    // points and zones are gathered.
    const reached = new Set(wanted ? [requireObject(device, wanted)] : [...device.objects.values()].filter(isLifeSafety));
    // Members join the set while it is gone through.
    for (const object of reached) {
        // Only the wanted object can fail here, since the others are filtered on their way into
        // the set. It is the first one reached, so nothing has been changed yet.
        if (!isLifeSafety(object)) throw new Refusal(errorCodes.optionalFunctionalityNotSupported, errorClasses.object);
        const { state } = lifeSafetyTypes[object.identifier.type === POINT ? 0 : 1].at(object, hosting);
        for (const identifier of state.members) {
            const member = findObject(device, identifier);
            // A Set also goes through what is added during the loop, and takes nothing twice. So
            // zones within zones are followed, and two zones that name each other still come to an
            // end. Members that don't exist or have another type are passed over.
            if (member && isLifeSafety(member)) reached.add(member);
        }
        const silenced = change(state.silenced);
        // Must come after the members have joined: a zone that is silenced already still passes
        // the operation on to members that aren't.
        if (silenced === state.silenced) continue;
        state.silenced = silenced;
        hosting.changes.changed(object, properties.silenced);
    }
}

export function lifeSafetyFunctions(building: Building) {
    return {
        AddLifeSafetyPointObject: (device: number, instance: number): boolean =>
            building.change(lifeSafetyPoint, device, instance, () => true),

        AddLifeSafetyZoneObject: (device: number, instance: number): boolean =>
            building.change(lifeSafetyZone, device, instance, () => true),

        /** Mode begins with the lowest of them, unless another is given. */
        SetLifeSafetyAcceptedModes(
            device: number,
            type: number,
            instance: number,
            modes: readonly number[],
            mode?: number,
        ): boolean {
            const held = lifeSafetyTypes.find(each => each.type === type);
            // An empty list passes, because every holds for it; after that no mode can be written.
            if (!held || !Array.isArray(modes) || !modes.every(each => isWhole(each, HIGHEST_MODE))) return false;
            return building.change(held, device, instance, ({ state }) => {
                // Math.min of nothing is Infinity, hence the 0 for an empty list.
                const lowest = modes.length > 0 ? Math.min(...modes) : 0;
                // A copy, so later changes to the caller's array don't reach the object.
                state.acceptedModes = [...modes];
                // With modes 3, 1 and 7, a mode of 7 is taken, while 5 or none gives 1. A mode
                // outside the list is replaced, not refused.
                state.mode = mode !== undefined && modes.includes(mode) ? mode : lowest;
                return true;
            });
        },

        SetLifeSafetyZoneMembers(
            device: number,
            instance: number,
            types: readonly number[],
            instances: readonly number[],
        ): boolean {
            if (!Array.isArray(types) || !Array.isArray(instances) || types.length !== instances.length) return false;
            // Paired by position: types 21 and 22 with instances 4 and 9 make 21,4 and 22,9. The
            // equal lengths checked above ensure that each type finds its instance.
            const members = types.map((type, at): ObjectIdentifier => ({ type, instance: instances[at]! }));
            // Only the form of the identifiers is checked. A member needn't exist yet, as operate
            // looks it up each time.
            if (members.length > MOST_MEMBERS || !members.every(each => isObjectIdentifier(each.type, each.instance)))
                return false;
            return building.change(lifeSafetyZone, device, instance, ({ state }) => {
                // Replaces the whole list, so empty arrays clear it.
                state.members = members;
                return true;
            });
        },
    };
}
