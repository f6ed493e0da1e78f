import { computed, ref, shallowRef } from 'vue';
import { NumberOf, PropertyResultsOf, ValueMember, type BACnetJSONPacket, type ObjectId } from '../../../Common/Packet';
import type { ReadRangeRecords } from '../../../Common/Records/LogRecords';
import type { Task, TaskMeta } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { TOO_LONG } from '../../Common/Values/TooLong';
import { EventNames, logger } from '../../bridge';
import {
    DEFAULT_PAGE_SIZE,
    FindReadRangeAck,
    FirstRange,
    LOG_BUFFER_PROPERTY,
    LogRecordsOf,
    MayLackNewest,
    NewerRange,
    OlderRange,
    PositionsFor,
    RowsFor,
    type LogRange,
    type LogRow,
} from '../../Common/Logs/LogViewerModel';
import { ReadFailure, useDeviceRequests } from './useDeviceRequests';

/** More-items says only that the reply could not hold all that was asked for; a full page leaves last-item clear. */
const hasNewerRecords = ({ resultFlags, records }: ReadRangeRecords, count: number) =>
    resultFlags?.moreItems || (records.length === count && !resultFlags?.lastItem);

/**
 * Whether a page by sequence number ends where one by position was meant to. Some devices don't number their records as their total
 * says. At most `moved` records have come since that page was asked for: so far it may end behind its place.
 */
function endsAlike(bySequence: ReadRangeRecords, { records }: ReadRangeRecords, moved: number): boolean {
    const newest = JSON.stringify(bySequence.records.at(-1));
    return moved >= records.length || records.slice(-moved - 1).some(record => JSON.stringify(record) === newest);
}

/** So often a page is asked for while records come in between, and sequence numbers don't help. */
const MOST_TRIES = 4;

const ALL_GONE = 'The log no longer holds these records. "Read newest" shows what it holds now.';

/** The device has answered, though not with records. */
class RangeRefused extends ReadFailure {}

interface LogPagesOptions {
    networkKey: string;
    object: ObjectId;
    /** As the opener knows it. It is shown until the log has been asked. */
    knownCount?: number;
}

/**
 * Reads a log page by page. In a full log every new record moves all positions down by one, so each page begins with the
 * question how many records have dropped out: Total_Record_Count less Record_Count.
 */
export function useLogPages({ networkKey, object, knownCount }: LogPagesOptions) {
    const { busy, message, Ask, Run } = useDeviceRequests('LogViewer');
    /** Highest position first. */
    const rows = shallowRef<LogRow[]>([]);
    const replies = shallowRef<{ range: LogRange; reply: BACnetJSONPacket }[]>([]);
    const recordCount = ref(knownCount);
    const finished = ref(false);
    /** Where the next page lies, while there is one. */
    const direction = ref<LogRange['direction']>();
    /** By the positions of the rows. */
    let dropped: number | undefined;
    let lastTotal = 0;
    let pageSize = DEFAULT_PAGE_SIZE;

    const target = {
        objectType: object.type,
        objectInstance: object.instance,
        usePropertyArrayIndex: false,
        propertyArrayIndex: 0,
    };

    async function readCount(propertyIdentifier: number): Promise<number | undefined> {
        // Logs of early revisions lack the total, which is no news to the user.
        const _meta: TaskMeta = { objectRead: 'standard-property' };
        const properties = [{ ...target, propertyIdentifier }];
        const reply = await Ask(EventNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, { networkKey, properties, _meta });
        return NumberOf(ValueMember(PropertyResultsOf(reply.BACnetPacket)[0]?.value)?.node);
    }

    /** Undefined when the device can't send so many: the page is smaller from then on. */
    async function ReadRange(range: LogRange, action: Task['action'], reference: object): Promise<ReadRangeRecords | undefined> {
        const reply = await Ask(action, {
            networkKey,
            ...target,
            propertyIdentifier: LOG_BUFFER_PROPERTY,
            ...reference,
            count: range.count,
        });
        replies.value = [...replies.value, { range, reply }];
        const records = LogRecordsOf(reply.BACnetPacket);
        if (records && MayLackNewest(records, range.count)) {
            pageSize = records.records.length;
            return undefined;
        }
        if (records) return records;
        const asked = Math.abs(range.count);
        if (TOO_LONG.has(reply.BACnetPacket.AbortPDU?._abortReason ?? '') && asked > 1) {
            pageSize = Math.floor(asked / 2);
            return undefined;
        }
        const reason = FindReadRangeAck(reply.BACnetPacket)
            ? "the Brindor couldn't read the records in the reply"
            : 'the device answered with an error or reject (see View raw or the Activity Log)';
        throw new RangeRefused(`The log couldn't be read: ${reason}.`);
    }

    const moveRows = (moved: number) => (rows.value = rows.value.map(row => ({ ...row, position: row.position - moved })));

    /** Answers the total, where the log tells it. A record that comes between the two reads never counts as dropped. */
    async function catchUp(): Promise<number | undefined> {
        const total = await readCount(PROPERTY.TOTAL_RECORD_COUNT);
        recordCount.value = await readCount(PROPERTY.RECORD_COUNT);
        if (total === undefined || recordCount.value === undefined) {
            // It has told before, so it is busy: by positions that may have moved, records would be missing.
            if (dropped !== undefined)
                throw new ReadFailure("The log couldn't be read: the device didn't say how far it has moved.");
            return undefined;
        }
        // Many devices begin to count anew when their log is cleared. Then it holds none of the rows.
        const isAnew = total < lastTotal;
        const droppedNow = Math.max(total - recordCount.value, isAnew ? 0 : (dropped ?? 0));
        const moved = isAnew ? (rows.value[0]?.position ?? 0) : droppedNow - (dropped ?? droppedNow);
        moveRows(moved);
        dropped = droppedNow;
        lastTotal = total;
        return total;
    }

    function nextRange(): LogRange | undefined {
        const [highest, lowest] = [rows.value[0], rows.value.at(-1)];
        if (!highest || !lowest) return FirstRange(recordCount.value, pageSize);
        return direction.value === 'older' ? OlderRange(lowest.position, pageSize) : NewerRange(highest.position, pageSize);
    }

    /** A log that counts anew since it was cleared may have passed its old total: what it has in place of older records is later. */
    async function isOfOtherLog([record]: readonly LogRow[]): Promise<boolean> {
        const [newest, lowest] = [rows.value[0], rows.value.at(-1)];
        if (!record || !newest || !lowest || record.timestamp <= newest.timestamp) return false;
        // Or the clock was set back between the two pages.
        const { position: referenceIndex, timestamp } = lowest;
        const range: LogRange = { direction: 'older', referenceIndex, count: -1 };
        const held = await ReadRange(range, EventNames.EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_POSITION, { referenceIndex });
        return held?.records[0]?.timestamp !== timestamp;
    }

    function endList(): void {
        direction.value = undefined;
        if (rows.value[0] && rows.value[0].position < 1) message.value = { text: ALL_GONE, tone: 'warning' };
    }

    /** Undefined when the device can't send so many at once; "moved" when they may lie elsewhere by now. */
    async function readRecords(
        range: LogRange,
        total: number | undefined,
        isLastTry: boolean,
    ): Promise<ReadRangeRecords | 'moved' | undefined> {
        const { referenceIndex, count } = range;
        const byPosition = await ReadRange(range, EventNames.EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_POSITION, {
            referenceIndex,
        });
        if (!byPosition || total === undefined) return byPosition;
        const moved = ((await readCount(PROPERTY.TOTAL_RECORD_COUNT)) ?? NaN) - total;
        if (moved === 0) return byPosition;

        // A record came while the page was asked for: nobody can tell whether the positions had moved yet. Sequence numbers never do.
        const reference = { referenceSequenceNumber: referenceIndex + (dropped ?? 0) };
        const action = EventNames.EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_SEQUENCE_NUMBER;
        try {
            const bySequence = await ReadRange(range, action, reference);
            if (!bySequence || count > 0 || endsAlike(bySequence, byPosition, moved)) return bySequence;
        } catch (error) {
            // Early revisions know positions alone.
            if (!(error instanceof RangeRefused)) throw error;
        }
        // A record more or less at the page's edge is better than no log.
        return isLastTry ? byPosition : 'moved';
    }

    async function readPage(attempt = 1): Promise<void> {
        const total = await catchUp();
        const range = nextRange();
        if (!range) return endList();

        const { referenceIndex, count } = range;
        logger.info(`LogViewer: reading ${networkKey} Log_Buffer from position ${referenceIndex}, count ${count}`);
        const page = await readRecords(range, total, attempt >= MOST_TRIES);
        if (page === 'moved') return readPage(attempt + 1);
        if (!page) return readPage(attempt);

        const { length } = page.records;
        const read = RowsFor(page, PositionsFor(range, length)).reverse();
        if (count < 0 && (await isOfOtherLog(read))) {
            moveRows(rows.value[0]?.position ?? 0);
            return endList();
        }
        rows.value = count < 0 ? [...rows.value, ...read] : [...read, ...rows.value];
        const hasMore = count < 0 ? !!OlderRange(rows.value.at(-1)?.position ?? 0) : hasNewerRecords(page, count);
        direction.value = hasMore && rows.value.length > 0 ? range.direction : undefined;
        finished.value = true;
        if (length === 0) message.value = { text: 'The device returned no records for that range.', tone: 'info' };
    }

    const ReadFirstPage = () =>
        Run(() => {
            rows.value = [];
            replies.value = [];
            finished.value = false;
            direction.value = undefined;
            return readPage();
        });

    const ReadNextPage = () => Run(() => readPage());

    const isEmpty = computed(() => finished.value && !busy.value && rows.value.length === 0);
    return { rows, replies, recordCount, direction, isEmpty, busy, message, ReadFirstPage, ReadNextPage };
}
