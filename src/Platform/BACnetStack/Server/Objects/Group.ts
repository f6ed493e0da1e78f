/*
 * Holds Group objects, which read properties of several objects of their device at once. Members
 * come from AddGroupMember or from peers that edit the list, and both ways refuse the present
 * value of a group and keep to the same limits. A read of the present value expands the members
 * into single properties and passes them to readAccess. The expansion isn't kept, so the next read
 * follows the members and objects as they are then.
 */
import { readAccessResult, readAccessSpecification } from '../../Types/Properties';
import { findObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import { elements } from '../Properties/ElementLists';
import { heldType, values, type At, type Building } from '../Properties/HeldType';
import { namedProperties, readAccess, type ReadSpecification } from '../Properties/ReadAccess';
import { referenceOf, type ReferenceArguments } from '../Properties/References';

interface Group {
    /**
     * Kept in the order of adding. Two members may name the same object.
     */
    readonly members: ReadSpecification[];
}

const MOST_MEMBERS = 64;
const MOST_PROPERTIES = 16;
const GROUP = 11;
const GLOBAL_GROUP = 26;

/** Groups don't read each other (clause 12.14). */
function isGroupsValue({ type }: { type: number }, property: number): boolean {
    // Keeps reads from going in a circle, as when one Group reads a second that reads the first.
    return property === properties.presentValue && (type === GROUP || type === GLOBAL_GROUP);
}

function presentValue({ object: { device }, state, hosting }: At<Group>) {
    // The filter has to follow the expansion: a reference to all properties isn't itself the
    // present value, but what it expands to includes it.
    const members = state.members.map(({ objectIdentifier, listOfPropertyReferences }) => ({
        objectIdentifier,
        listOfPropertyReferences: listOfPropertyReferences
            .flatMap(reference => namedProperties(findObject(device, objectIdentifier), reference))
            .filter(({ propertyIdentifier }) => !isGroupsValue(objectIdentifier, propertyIdentifier)),
    }));
    return readAccess(members, device, hosting.reader, Infinity);
}

function requireMember({ objectIdentifier, listOfPropertyReferences }: ReadSpecification, { object }: At<Group>): void {
    // Tested first, so a member with 17 properties is refused for space even if one of them is
    // invalid as well.
    if (listOfPropertyReferences.length > MOST_PROPERTIES) throw new Refusal(errorCodes.noSpaceToWriteProperty);
    const { type, instance } = objectIdentifier;
    // The empty list is tested apart, because every holds for it. All properties of a Group pass
    // here, and presentValue drops the one that can't be read.
    const isReadable =
        listOfPropertyReferences.length > 0 &&
        listOfPropertyReferences.every(
            ({ propertyIdentifier, propertyArrayIndex: index }) =>
                !isGroupsValue(objectIdentifier, propertyIdentifier) &&
                // The wildcard instance and numbers beyond the standard's couldn't be saved.
                referenceOf([type, instance, propertyIdentifier, index !== undefined, index ?? 0]) !== undefined,
        );
    // The object must exist when a peer adds it; presentValue looks it up anew at each read.
    if (!isReadable || !findObject(object.device, objectIdentifier)) throw new Refusal(errorCodes.valueOutOfRange);
}

/**
 * The properties play no part, so a peer can remove a member by naming its object alone.
 */
const isSameObject = ({ objectIdentifier: one }: ReadSpecification, { objectIdentifier: other }: ReadSpecification) =>
    one.type === other.type && one.instance === other.instance;

export const group = heldType<Group>({
    type: GROUP,
    begin: () => ({ members: [] }),
    rows: {
        [properties.listOfGroupMembers]: elements({
            type: readAccessSpecification,
            of: ({ members }) => members,
            most: MOST_MEMBERS,
            check: requireMember,
            stands: isSameObject,
            // The form in which the list is handed out for saving, with type and instance side by
            // side. The index is left out, not set to undefined, when the reference has none.
            saved: ({ objectIdentifier: { type, instance }, listOfPropertyReferences }) => ({
                objectType: type,
                objectInstance: instance,
                properties: listOfPropertyReferences.map(({ propertyIdentifier, propertyArrayIndex: arrayIndex }) =>
                    arrayIndex === undefined ? { propertyIdentifier } : { propertyIdentifier, arrayIndex },
                ),
            }),
        }),
        [properties.presentValue]: values(readAccessResult, presentValue),
    },
});

export function groupFunctions(building: Building) {
    return {
        AddGroupObject: (device: number, instance: number): boolean => building.change(group, device, instance, () => true),

        /** The properties of one object that come one after the other make one member. */
        AddGroupMember: (device: number, instance: number, ...given: ReferenceArguments): boolean =>
            building.change(group, device, instance, ({ state: { members } }) => {
                const reference = referenceOf(given);
                // Unlike requireMember, this doesn't ask whether the object exists, so a member
                // can be named before its object is added.
                if (!reference || isGroupsValue(reference.objectIdentifier, reference.propertyIdentifier)) return false;
                // Splits off the object, which the member names once for all its properties.
                const { objectIdentifier, ...property } = reference;
                const member = { objectIdentifier, listOfPropertyReferences: [property] };
                const last = members.at(-1);
                // Only the last member is compared, so the order of calls matters: 2,1 then 2,2
                // then 2,1 again gives three members. A 17th property of the same object begins a
                // new member.
                if (last && isSameObject(last, member) && last.listOfPropertyReferences.length < MOST_PROPERTIES) {
                    last.listOfPropertyReferences.push(property);
                    return true;
                }
                // push returns the new length, which is at least 1, so this is true whenever there
                // was room. With 64 members push isn't reached and the answer is false.
                return members.length < MOST_MEMBERS && members.push(member) > 0;
            }),
    };
}
