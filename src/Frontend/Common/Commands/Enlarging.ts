import type { BACnetErrorNotice } from '../../../Common/Records/Replies';
import type { TaskParameters } from '../../../Common/Tasks';

/** The reference of the write that makes room in an array. */
export const ENLARGING = 'EnlargeArray';

export const IsEnlarging = (request: Partial<TaskParameters> | undefined): boolean => request?._meta?.reference === ENLARGING;

/** Some devices keep the size to themselves, and grow by the write that follows: only its failure is news. */
export const IsRefusedEnlarging = ({ _synthetic, requestData }: Partial<BACnetErrorNotice>): boolean =>
    !_synthetic && IsEnlarging(requestData?.parameters);
