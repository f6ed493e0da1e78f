import type { BACnetJSONPacket } from '../../Common/Packet';
import type { RequestData } from '../../Common/Records/Replies';
import { RunsOf } from '../../Common/Tasks';
import { logger } from '../bridge';

export interface ReplyQueueItem {
    /** The request's for a matched reply, else the sender's. */
    networkKey: string;
    payload: BACnetJSONPacket;
    requestData: RequestData;
    timeStamp: string;
    /** Its number among the replies that the client has published. */
    sequence?: number;
}

export const PROCESS_QUEUE_WARNING_THRESHOLD = 1000;

export const RunOf = (requestData: RequestData | undefined): string | undefined => requestData?.parameters?._meta?.discoveryRunId;

/** The replies that wait to be applied. The oldest goes first: the last write to a property must be its newest value. */
export class Queue {
    /** Taking from the front of one long array would move all the others each time. */
    private arriving: ReplyQueueItem[] = [];
    private leaving: ReplyQueueItem[] = [];
    private hasWarned = false;

    Push(item: ReplyQueueItem): void {
        this.arriving.push(item);
        if (this.hasWarned || this.Length() <= PROCESS_QUEUE_WARNING_THRESHOLD) return;
        this.hasWarned = true;
        logger.warn(
            `Process queue backlog warning: ${this.Length()} queued items (threshold: ${PROCESS_QUEUE_WARNING_THRESHOLD})`,
        );
    }

    Pop(): ReplyQueueItem | undefined {
        if (this.leaving.length === 0) [this.leaving, this.arriving] = [this.arriving.reverse(), this.leaving];
        const item = this.leaving.pop();
        if (this.Length() <= PROCESS_QUEUE_WARNING_THRESHOLD) this.hasWarned = false;
        return item;
    }

    Length(): number {
        return this.arriving.length + this.leaving.length;
    }

    LengthForDiscoveryRun(discoveryRunId?: string): number {
        if (!discoveryRunId) return this.Length();
        return [...this.leaving, ...this.arriving].filter(item =>
            RunsOf(item.requestData.parameters?._meta).includes(discoveryRunId),
        ).length;
    }

    Clear(): void {
        this.arriving = [];
        this.leaving = [];
        this.hasWarned = false;
    }
}
