/*
 * Builds read tasks from loosely filled targets. taskFor completes the meta, gives each target an
 * object address or drops it, removes what the discovery run has asked for already, and wraps the
 * rest in one task. The runs map is the state that lasts between calls. A property is marked as
 * asked when its task is built, not when an answer comes, so a caller that discards the task won't
 * get that property again while the run is remembered.
 */
import { BrokerNames } from '../../Common/BrokerNames';
import { loggerObj } from '../../Common/Host/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { TASK_PRIORITY } from '../../Common/TaskPriorities';
import type { PropertyElement, Task, TaskMeta } from '../../Common/Tasks';
import { isRecord } from '../../Common/Unknown';
import type { Clock, ReadTarget } from '../contracts';
import { AgedMap } from '../requests/AgedMap';

const logger = loggerObj.child({ label: 'BACnetWindowMessenger' });

/**
 * Ten minutes, counted anew from each call that yields at least one fresh target.
 */
const DISCOVERY_READ_DEDUPE_TTL_MS = 10 * 60_000;
/** Beyond these the oldest are forgotten, which costs a repeated read at most. Outside a scan every device makes two runs. */
const MAX_REMEMBERED_RUNS = 20_000;
const MAX_KEYS_PER_RUN = 250_000;

/**
 * The keys serve as a set of bounded size; the value true carries nothing.
 */
interface DiscoveryReadDedupeState {
    expiresAtMs: number;
    keys: AgedMap<string, true>;
}

const isText = (value: unknown): value is string => typeof value === 'string';
const isDiscoveryReference = (reference: unknown) => isText(reference) && reference.startsWith('discover-');

function completeMeta(given: TaskMeta = {}): TaskMeta {
    const isFollowUp = isText(given.backendNotes);
    const isDiscovery = isText(given.discoveryRunId) || isText(given.discoveryPhase) || isDiscoveryReference(given.reference);
    // The caller's own origin and priority win. Otherwise a task with both backendNotes and a
    // discoveryPhase gets the origin "discovery" but the SCAN priority, because priority looks at
    // the notes alone.
    const origin = given.origin ?? (isDiscovery ? 'discovery' : isFollowUp ? 'decode-follow-up' : undefined);
    return { ...given, priority: given.priority ?? (isFollowUp ? TASK_PRIORITY.SCAN : TASK_PRIORITY.REFRESH), origin };
}

/** Turns what code of the client window wants read into tasks. Within a discovery run each property is asked for once. */
export class ReadRequests {
    /** The one that expires first stands first. */
    private readonly runs = new Map<string, DiscoveryReadDedupeState>();

    constructor(private readonly clock: Clock) {}

    /** Undefined when nothing is left to read. */
    taskFor(networkKey: string, targets: readonly ReadTarget[], given?: TaskMeta): Task | undefined {
        const _meta = completeMeta(given);
        const log = _meta.reference === 'discover-devices' ? logger.debug : logger.warn;
        const addressed = targets
            .filter(target => isRecord(target))
            .flatMap(target => {
                const objectType = target.objectType ?? networkKeyDecoder.GetObjectType(networkKey);
                const objectInstance = target.objectInstance ?? networkKeyDecoder.GetObjectInstance(networkKey);
                // Compared with false itself, since 0 is a valid object type and a valid instance
                // number.
                if (objectType !== false && objectInstance !== false) return { ...target, objectType, objectInstance };
                log(
                    `Skipping SendReadProperty target with unresolved object address. networkKey=${networkKey} property=${JSON.stringify(target)}`,
                );
                return [];
            });
        const properties = this.FilterDuplicateDiscoveryReadProperties(networkKey, addressed, _meta);
        if (properties.length > 0)
            return { action: BrokerNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, parameters: { networkKey, properties, _meta } };
        // Targets that were all duplicates are normal within a run and go to debug. Having no
        // addressable target at all is a warning, except for "discover-devices".
        (addressed.length > 0 ? logger.debug : log)(
            `Skipping SendReadProperty with no valid non-duplicate property targets. networkKey=${networkKey} properties=${JSON.stringify(targets)} meta=${JSON.stringify(_meta)}`,
        );
        return undefined;
    }

    private FilterDuplicateDiscoveryReadProperties(
        networkKey: string,
        targets: PropertyElement[],
        meta: TaskMeta,
    ): PropertyElement[] {
        // Without a run id, a reference such as "discover-x" makes the run "reference:discover-x",
        // shared by all calls with that reference. With neither, the targets pass unfiltered,
        // duplicates included.
        const runId = meta.discoveryRunId || (isDiscoveryReference(meta.reference) && `reference:${meta.reference}`);
        if (!runId) return targets;
        const now = this.clock.elapsed();
        // Every run gets the same lifetime, so the first live one ends the search unless the map
        // is over its limit. With 20,001 live runs, one is dropped and the loop stops. An expired
        // run is gone before the lookup below and starts with no keys.
        for (const [id, { expiresAtMs }] of this.runs) {
            if (expiresAtMs > now && this.runs.size <= MAX_REMEMBERED_RUNS) break;
            this.runs.delete(id);
        }
        const keys = this.runs.get(runId)?.keys ?? new AgedMap<string, true>(MAX_KEYS_PER_RUN);
        const fresh = targets.filter(
            ({ objectType, objectInstance, propertyIdentifier, usePropertyArrayIndex, propertyArrayIndex }) => {
                // A whole property and one of its elements are different reads: property 85 ends
                // in "85|value|", its element 3 in "85|array|3".
                const element = usePropertyArrayIndex === true ? ['array', propertyArrayIndex] : ['value', ''];
                const key = [networkKey, objectType, objectInstance, propertyIdentifier, ...element].join('|');
                if (keys.has(key)) {
                    logger.debug(
                        `Skipping duplicate discovery read-property target. discoveryRunId=${runId}, discoveryPhase=${meta.discoveryPhase ?? ''}, networkKey=${networkKey}, propertyIdentifier=${propertyIdentifier}, objectType=${objectType}, objectInstance=${objectInstance}`,
                    );
                    return false;
                }
                // Set while filtering, so a target that occurs twice in the same list is also
                // caught.
                keys.set(key, true);
                return true;
            },
        );
        // A try that was dropped renews nothing, or a read that failed once could never be tried again.
        if (fresh.length > 0) {
            // A Map keeps the place of a key that is set again. Deleting it first moves the run to
            // the end, which the expiry loop above relies on.
            this.runs.delete(runId);
            this.runs.set(runId, { keys, expiresAtMs: now + DISCOVERY_READ_DEDUPE_TTL_MS });
        }
        return fresh;
    }
}
