import { Datatype, NumberOf, PropertyResultsOf } from '../../../../Common/Packet';
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import { ENLARGING, IsEnlarging } from '../../../Common/Commands/Enlarging';
import type { ReplyDetail } from '../Results/CommandResultEntry';

/** An array doesn't grow by a write behind its end: its size, at index 0, has to be written first (clause 12.1.5.1). */

const SIZE_REFERENCE = 'ReadArraySize';

/** The number that the page came with is a guess: a value that couldn't be decoded counts as empty, and others add theirs. */
export const SIZE_UNKNOWN =
    'The device doesn\'t say how many exceptions it holds: turn off "Add as a new exception" and choose a free exception number yourself.';

export const SIZE_UNANSWERED = "Nothing was written: the device didn't answer how many exceptions it holds.";
export const MAY_BE_ENLARGED =
    "The exception wasn't written: the device didn't answer whether it has made room for it. An empty exception for any date may have stayed there: read the Exception Schedule again.";
export const MAY_STAY_EMPTY =
    'The device had already made room for the exception: read the Exception Schedule again, since an empty one for any date may have stayed there.';
export const STAYS_EMPTY =
    'The device had already made room for the exception: an empty one for any date has stayed in the Exception Schedule.';

const sizeOf = (write: TaskParameters) => ({
    objectType: Number(write.objectType),
    objectInstance: Number(write.objectInstance),
    propertyIdentifier: Number(write.propertyIdentifier),
    usePropertyArrayIndex: true,
    propertyArrayIndex: 0,
});

/** The size is asked for anew: one that a page shows may be old, and too small a size cuts elements off. */
export const SizeReadFor = (write: TaskParameters): Task => ({
    action: 'bacnetClient:SendReadProperty',
    parameters: {
        networkKey: write.networkKey,
        properties: [sizeOf(write)],
        _meta: { ...write._meta, reference: SIZE_REFERENCE },
    },
});

/** The index behind the last element: others may have added some since the page was opened. None when the size was refused. */
export function IndexBehind({ decoded }: ReplyDetail): number | undefined {
    const size = NumberOf(PropertyResultsOf(decoded.BACnetPacket)[0]?.value, 'UnsignedInteger');
    return size === undefined ? undefined : size + 1;
}

export function EnlargingFor(write: TaskParameters): Task {
    const properties = [{ ...sizeOf(write), dataType: Datatype.UnsignedInteger, value: String(write.propertyArrayIndex) }];
    // A resend could come after the next enlargement, and undo it.
    const _meta = { ...write._meta, reference: ENLARGING, retryCount: 0 };
    return { action: 'bacnetClient:SendWriteProperty', parameters: { networkKey: write.networkKey, properties, _meta } };
}

/** Of no use alone: the size, written again later, would cut off what has been added since. */
export const IsPreparation = ({ payload }: { payload: Partial<TaskParameters> }): boolean =>
    IsEnlarging(payload) || payload._meta?.reference === SIZE_REFERENCE;
