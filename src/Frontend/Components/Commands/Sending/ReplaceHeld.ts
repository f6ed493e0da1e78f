import type { Task, TaskParameters } from '../../../../Common/Tasks';
import { IsSameStation } from '../Results/AutoRead';
import type { CommandResultEntry } from '../Results/CommandResultEntry';

/** A page shows what was read some time ago. Before it replaces that on the device, the same is read again. */

const HELD_REFERENCE = 'ReadHeldValue';

export const HELD_CHANGED = 'Nothing was sent: the device holds something else by now, which this would replace.';
export const HELD_UNSHOWN =
    'Nothing was sent: the device holds something else by now, which this would replace and this page has no fields for.';
export const HELD_UNKNOWN =
    "Nothing was sent: the device didn't say what it holds now, and somebody may have changed it since this page was filled in.";
export const NETWORK_LEFT = 'Nothing was sent: the network was left before the device had said what it holds now.';

const elementOf = ({ objectType, objectInstance, propertyIdentifier, ...write }: TaskParameters) => ({
    objectType: Number(objectType),
    objectInstance: Number(objectInstance),
    propertyIdentifier: Number(propertyIdentifier),
    usePropertyArrayIndex: Boolean(write.usePropertyArrayIndex),
    propertyArrayIndex: Number(write.propertyArrayIndex ?? 0),
});

export const HeldReadFor = (write: TaskParameters): Task => ({
    action: 'bacnetClient:SendReadProperty',
    parameters: {
        networkKey: write.networkKey,
        properties: [elementOf(write)],
        _meta: { ...write._meta, reference: HELD_REFERENCE },
    },
});

/** The card of its write tells how it went. */
export const IsHeldRead = ({ payload }: CommandResultEntry): boolean => payload._meta?.reference === HELD_REFERENCE;

export const IsSameTarget = (one: TaskParameters, other: TaskParameters): boolean =>
    IsSameStation(one.networkKey, other.networkKey) && JSON.stringify(elementOf(one)) === JSON.stringify(elementOf(other));
