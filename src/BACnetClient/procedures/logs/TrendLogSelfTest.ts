/*
 * Checks a trend log by reading its Record_Count, then its Log_Buffer from index 1 on, and
 * comparing the sum of the items received with that count. The run and its inner loop share one
 * result object, which the loop fills as it goes, so a failed run still reports the pages and
 * requests it got to. Failures come back as a text in the result.
 */
import { Member, NumberOf, TextOf } from '../../../Common/Packet';
import type { ReadRangePage, TrendLogSelfTestResult } from '../../../Common/Records/BrindorState';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { DescribeReply, ReadNumberValue, ReplyTooLarge, type ConfirmedReply } from '../replies/ConfirmedReplies';
import type { StackProcedureClient } from '../replies/StackProcedureClient';

/**
 * Also the upper limit: a caller can ask for smaller pages, not larger ones.
 */
export const DEFAULT_PAGE_SIZE = 50;
/** Beside one request for each record: those that are asked again for fewer. */
const SPARE_REQUESTS = 10;

type TrendLogSelfTestClient = Pick<StackProcedureClient, 'ReadProperty' | 'ReadRangeByPosition' | 'clock'>;

/** Null for anything but a readable ReadRange-ACK. */
export function ReadReadRangePage(reply: ConfirmedReply, referenceIndex: number): ReadRangePage | null {
    const ack = reply.kind === 'complexAck' ? Member(reply.ack, 'ReadRangeAck') : undefined;
    const itemCount = NumberOf(ack, 'ItemCount');
    // Three bits, with or without a leading b; whatever follows them is ignored. "b101" gives
    // first item true, last item false, more items true.
    const flags = /^b?([01])([01])([01])/.exec(TextOf(ack, 'ResultFlags') ?? '');
    // A count of 0 is a valid, empty page and must stay distinct from null, which ends the test
    // with a problem.
    if (itemCount === undefined || !Number.isInteger(itemCount) || itemCount < 0 || !flags) return null;
    const [, firstItem, lastItem, moreItems] = flags.map(flag => flag === '1');
    return { referenceIndex, itemCount, firstItem: firstItem!, lastItem: lastItem!, moreItems: moreItems! };
}

/** Reads a whole log page by page, as any client would, and compares what came with its Record_Count. */
export async function RunTrendLogSelfTest(
    client: TrendLogSelfTestClient,
    { objectType, objectInstance }: { objectType: number; objectInstance: number },
    { pageSize = DEFAULT_PAGE_SIZE } = {},
): Promise<TrendLogSelfTestResult> {
    const startedAt = client.clock.elapsed();
    // The page size is clamped: 200 becomes 50, and 0 becomes 1.
    const result: TrendLogSelfTestResult = {
        ok: false,
        objectType,
        objectInstance,
        recordCount: null,
        recordsRead: 0,
        requests: 0,
        pages: [],
        pageSize: Math.min(Math.max(pageSize, 1), DEFAULT_PAGE_SIZE),
        elapsedMs: 0,
    };
    const problem = await readAll(client, result);
    result.elapsedMs = Math.round(client.clock.elapsed() - startedAt);
    if (problem === undefined) return { ...result, ok: true };
    // Reply descriptions mostly bring their own full stop, so trailing ones are cut before one is
    // added.
    return { ...result, problem: `${problem.replace(/\.+$/, '')}.` };
}

/** Answers what went wrong. */
async function readAll(client: TrendLogSelfTestClient, result: TrendLogSelfTestResult): Promise<string | undefined> {
    const { objectType, objectInstance } = result;
    result.requests++;
    const counted = await client.ReadProperty(objectType, objectInstance, PROPERTY.RECORD_COUNT);
    const recordCount = (result.recordCount = ReadNumberValue(counted));
    if (recordCount === null) return `Reading Record_Count: ${DescribeReply(counted)}`;

    // For 100 records this is 110. The Record_Count request is already counted, so up to 110 range
    // requests can follow, enough even for pages of one record after halving from 50.
    const most = recordCount + SPARE_REQUESTS;
    for (let index = 1; recordCount > 0 && result.requests <= most;) {
        result.requests++;
        const reply = await client.ReadRangeByPosition(objectType, objectInstance, PROPERTY.LOG_BUFFER, index, result.pageSize);
        // The index stays, so the same records are asked for again in a smaller page. At a page
        // size of 1 the refusal falls through and is reported as the problem.
        if (ReplyTooLarge(reply) && result.pageSize > 1) {
            result.pageSize = Math.floor(result.pageSize / 2);
            continue;
        }
        const page = ReadReadRangePage(reply, index);
        if (!page) return `ReadRange from index ${index}: ${DescribeReply(reply)}`;
        result.pages.push(page);
        result.recordsRead += page.itemCount;
        // An empty page would leave the index where it is and repeat the same request until the
        // limit.
        if (page.lastItem || page.itemCount === 0) break;
        // Moves on by what came, not by what was asked: 20 items from index 1 lead to index 21.
        index += page.itemCount;
    }
    // An empty log skips the loop and passes with 0 equal to 0; running out of requests shows up
    // here as too few records.
    return result.recordsRead === recordCount ? undefined : `Read ${result.recordsRead} records; Record_Count is ${recordCount}.`;
}
