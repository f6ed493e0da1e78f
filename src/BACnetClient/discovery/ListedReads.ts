/*
 * Turns an answer about an Object_List or a Property_List into the reads that it calls for, and
 * counts what was queued. An Object_List length goes to `walks`, which queues a few indexes at a
 * time, so the end of those reads must come back through `noteEnded` or the walk stands still. A
 * Property_List is queued in one go by `ReadEach`. Neither leads to a read unless
 * `followUps.mayFollow` agrees, and both take the meta of their reads from `metaFor`.
 */
import { loggerObj } from '../../Common/Host/Logger';
import { ListOf, NumberOf } from '../../Common/Packet';
import type { PacketNode } from '../../Common/Packet';
import type { DiscoverySchedulerDiagnostics } from '../../Common/Records/Discovery';
import type { RequestData } from '../../Common/Records/Replies';
import type { TaskMeta } from '../../Common/Tasks';
import type { Clock } from '../contracts';
import type { FollowUps } from './FollowUps';
import { ObjectListWalks } from './ObjectListWalks';
import { ObjectOfKey, ReadEach, type Reader } from './PropertyReads';

const MAX_OBJECT_LIST_FOLLOW_UP_READS = 10000;
const MAX_PROPERTY_LIST_FOLLOW_UP_READS = 2000;

const logger = loggerObj.child({ label: 'DiscoveryScheduler' });

const noCounts = () => ({ objectListFollowUpCount: 0, propertyListFollowUpCount: 0 });

/** Reads what an Object_List or a Property_List names. */
export class ListedReads {
    private readonly walks: ObjectListWalks;
    private counts = noCounts();

    constructor(
        private readonly core: Reader & { clock: Clock },
        private readonly followUps: FollowUps,
    ) {
        this.walks = new ObjectListWalks(core);
    }

    /** Only the answer to index 0 holds a number. */
    readObjectList(objectNetworkKey: string, value: PacketNode, answered?: TaskMeta): number {
        const count = NumberOf(value, 'UnsignedInteger') ?? 0;
        // A missing or zero count stops here, before the key is decoded, so an empty list queues
        // nothing.
        const object = count > 0 && ObjectOfKey(objectNetworkKey);
        if (!object || !this.followUps.mayFollow(answered)) return 0;
        if (count > MAX_OBJECT_LIST_FOLLOW_UP_READS) {
            logger.warn(
                `Object-list count from the device exceeds the follow-up read cap and was truncated. networkKey=${objectNetworkKey}, reportedCount=${count}, cap=${MAX_OBJECT_LIST_FOLLOW_UP_READS}`,
            );
        }
        const meta = this.followUps.metaFor('object-list-index', answered);
        const last = Math.min(count, MAX_OBJECT_LIST_FOLLOW_UP_READS);
        // The claimed count goes along with the capped one: for 12000 entries `last` is 10000,
        // while `end` can still tell the user of 12000. At most 5 reads are queued now, and
        // `noteEnded` adds the later ones to the same counter.
        const queued = this.walks.start(object, count, last, meta);
        logger.debug(
            `Adding read property for BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST. propertyArrayIndex: 1 to ${last}, queued: ${queued}, networkKey: ${objectNetworkKey}`,
        );
        this.counts.objectListFollowUpCount += queued;
        return queued;
    }

    readPropertyList(objectNetworkKey: string, value: PacketNode, answered?: TaskMeta): number {
        // An entry without a number becomes an empty array and drops out of the list.
        const listed = ListOf(value, 'PropertyIdentifier').flatMap(entry => NumberOf(entry) ?? []);
        const isAskedFor = answered?.objectRead === 'property-list';
        // One entry is the answer to a read with an array index; inside an answer to ALL the list tells nothing new.
        const leadsOn = isAskedFor || (listed.length > 1 && answered?.objectRead !== 'all');
        if (!leadsOn || !this.followUps.mayFollow(answered)) return 0;
        const object = ObjectOfKey(objectNetworkKey);
        if (!object) {
            logger.error(`Invalid object type for PropertyList follow-up. networkKey: ${objectNetworkKey}`);
            return 0;
        }
        // A list asked for outside a scan has its properties read again even if their values are
        // known. In a scan, known ones are left out.
        const isRefresh = isAskedFor && !answered.discoveryRunId;
        const known: number[] = [];
        // `ReadEach` calls this after it has removed duplicates, so `known` names a property once
        // at most and is complete when `ReadEach` returns.
        const isWanted = (property: number) => {
            if (isRefresh || !this.core.networkCatch.has(objectNetworkKey, property)) return true;
            known.push(property);
            return false;
        };
        const meta = this.followUps.metaFor('property-list-follow-up', answered);
        // The cap applies to the listed properties alone. `ReadEach` puts the object name in
        // front, so a list of 2500 leads to at most 2001 reads.
        const queued = ReadEach(object, listed.slice(0, MAX_PROPERTY_LIST_FOLLOW_UP_READS), isWanted, meta, this.core);
        if (known.length > 0) {
            logger.debug(
                `Skipping PropertyList follow-up because property already exists. networkKey: ${objectNetworkKey}, propertyIdentifier: ${known.join()}`,
            );
        }
        this.counts.propertyListFollowUpCount += queued;
        return queued;
    }

    noteEnded(request: RequestData, isAnswered: boolean): void {
        this.counts.objectListFollowUpCount += this.walks.noteEnded(request, isAnswered);
    }

    endObjectList(request: RequestData): string | undefined {
        return this.walks.end(request);
    }

    /** What waited for this scan alone has left the queue. Without one: everything. */
    drop(discoveryRunId?: string): void {
        this.walks.drop(discoveryRunId);
    }

    diagnostics(): Pick<DiscoverySchedulerDiagnostics, keyof ReturnType<typeof noCounts>> {
        return this.counts;
    }

    /** The counts. A list that is being read is read on. */
    forget(): void {
        // `diagnostics` hands out the counts object itself. Replacing it, instead of setting its
        // fields to zero, leaves a result that was taken earlier with its numbers.
        this.counts = noCounts();
    }
}
