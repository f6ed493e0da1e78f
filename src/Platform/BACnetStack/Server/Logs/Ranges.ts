import type { ValueOf } from '../../Codec/Type';
import type { confirmedServices } from '../../Messages/Services';
import { errorCodes, Refusal, TooLong } from '../Model/Refusal';
import { secondsOf } from '../Properties/LocalTime';

/** What ReadRange takes its items from, the oldest first. Positions count from 0. */
export interface Items {
    readonly count: number;
    item(position: number): Uint8Array;
    /** Sequence number of the oldest; absent where the items have none. */
    readonly firstSequenceNumber?: number;
    /** In seconds of the device's own clock; absent where the items have no time stamp. */
    time?(position: number): number;
}

export type Range = ValueOf<typeof confirmedServices.readRange.request>['range'];

/** Positions of the first and the last item; the last lies before the first when there is none. */
interface Span {
    first: number;
    last: number;
    isBackward: boolean;
}

function around(reference: number, size: number, count: number): Span {
    return size > 0
        ? { first: Math.max(0, reference), last: Math.min(count - 1, reference + size - 1), isBackward: false }
        : { first: Math.max(0, reference + size + 1), last: Math.min(count - 1, reference), isBackward: true };
}

/** The newest item before the moment, or the oldest after it; a position beyond the end for none. */
function besideTime(items: Required<Items>, moment: number, isBackward: boolean): number {
    let position = isBackward ? items.count - 1 : 0;
    const isBeside = () => (isBackward ? items.time(position) < moment : items.time(position) > moment);
    while (position >= 0 && position < items.count && !isBeside()) position += isBackward ? -1 : 1;
    return position;
}

/** The items that a request asks for (clause 15.8). */
function spanOf(range: Range, items: Items): Span {
    const { count } = items;
    if (!range) return { first: 0, last: count - 1, isBackward: false };
    const [{ count: size }] = Object.values(range) as [{ count: number }];
    if (size === 0) throw new Refusal(errorCodes.parameterOutOfRange);
    if ('byPosition' in range) return around(range.byPosition.referenceIndex - 1, size, count);
    if ('bySequenceNumber' in range) {
        const { firstSequenceNumber } = items;
        if (firstSequenceNumber === undefined) throw new Refusal(errorCodes.listItemNotNumbered);
        return around(range.bySequenceNumber.referenceSequenceNumber - firstSequenceNumber, size, count);
    }
    if (!items.time) throw new Refusal(errorCodes.listItemNotTimestamped);
    const moment = secondsOf(range.byTime.referenceTime);
    if (moment === undefined) throw new Refusal(errorCodes.parameterOutOfRange);
    return around(besideTime(items as Required<Items>, moment, size < 0), size, count);
}

/** As many of the wanted items as fit, beginning with the one that the request refers to. */
export function selectItems(range: Range, items: Items, room: number) {
    const { first, last, isBackward } = spanOf(range, items);
    const wanted = Math.max(0, last - first + 1);
    const taken: Uint8Array[] = [];
    for (let length = 0; taken.length < wanted;) {
        const item = items.item(isBackward ? last - taken.length : first + taken.length);
        length += item.length;
        if (length > room) break;
        taken.push(item);
    }
    if (wanted > 0 && taken.length === 0) throw new TooLong();
    const start = isBackward ? last - taken.length + 1 : first;
    if (isBackward) taken.reverse();
    const isNumbered = range !== undefined && !('byPosition' in range) && taken.length > 0;
    return {
        resultFlags: [
            taken.length > 0 && start === 0,
            taken.length > 0 && start + taken.length === items.count,
            taken.length < wanted,
        ],
        itemCount: taken.length,
        itemData: Buffer.concat(taken),
        firstSequenceNumber: isNumbered ? items.firstSequenceNumber! + start : undefined,
    };
}
