import { Datatype, NumberOf, PropertyResultsOf } from '../../../../Common/Packet';
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import type { CommandResultEntry, ReplyDetail } from '../Results/CommandResultEntry';

/** An array doesn't grow by a write behind its end: its size, at index 0, has to be written first (clause 12.1.5.1). */

const REFERENCE = 'EnlargeArray';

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
    parameters: { networkKey: write.networkKey, properties: [sizeOf(write)], _meta: write._meta },
});

/** None unless the reply to that read shows the array to end before the element. */
export function EnlargingFor(write: TaskParameters, { decoded }: ReplyDetail): Task | undefined {
    const size = NumberOf(PropertyResultsOf(decoded.BACnetPacket)[0]?.value, 'UnsignedInteger');
    const needed = Number(write.propertyArrayIndex);
    if (size === undefined || size >= needed) return undefined;
    const properties = [{ ...sizeOf(write), dataType: Datatype.UnsignedInteger, value: String(needed) }];
    // A resend could come after the next enlargement, and undo it.
    const _meta = { ...write._meta, reference: REFERENCE, retryCount: 0 };
    return { action: 'bacnetClient:SendWriteProperty', parameters: { networkKey: write.networkKey, properties, _meta } };
}

/** Sent again later, it would cut off what has been added since. */
export const IsEnlarging = ({ payload }: CommandResultEntry): boolean => payload._meta?.reference === REFERENCE;
