import { TASK_PRIORITY } from '../../Common/TaskPriorities';
import { ForRuns, IsBackgroundOrigin, SILENCE_PHASE, type TaskMeta } from '../../Common/Tasks';
import type { DiscoveryRuns } from './DiscoveryRuns';
import { OBJECT_LIST_INDEX_PHASE } from './ObjectListWalks';

export const LEFT_OUT_PHASE = 'property-all-follow-up';

const fallback = (backendNotes: string, objectRead?: TaskMeta['objectRead']) => ({
    discoveryPhase: 'segmentation-fallback',
    backendNotes,
    objectRead,
});

/** It goes before the long reads that wait: by then its device might have let too many of them time out. */
const afterSilence = (backendNotes: string, objectRead?: TaskMeta['objectRead']) => ({
    ...fallback(backendNotes, objectRead),
    discoveryPhase: SILENCE_PHASE,
    priority: TASK_PRIORITY.REFRESH,
});

/** Users see the notes beside the request. */
const FOLLOW_UPS = {
    'object-list-index': {
        discoveryPhase: OBJECT_LIST_INDEX_PHASE,
        backendNotes: 'On RP of ObjectList with Array index of zero - Automatically requested all of the object list one by one',
    },
    'property-list-follow-up': {
        discoveryPhase: 'property-list-follow-up',
        backendNotes: 'On RP of PropertyList - Automatically requested all properties defined in the list',
    },
    'property-all-to-left-out': {
        discoveryPhase: LEFT_OUT_PHASE,
        backendNotes: 'On a reply to property=all that leaves some out - Automatically request the other standard properties',
    },
    'property-all-to-property-list': fallback(
        'On Abort/Reject PDU for property=all - Automatically send request for property-list',
    ),
    'property-all-to-object-list-index-zero': fallback(
        'On Abort/Reject PDU for property=all on a Device - Automatically request object-list index=0',
        'object-list',
    ),
    'object-list-to-index-zero': fallback(
        'On Abort/Reject PDU for property=object-list using RPM - Automatically send request for object-list index=0',
        'object-list',
    ),
    'property-list-to-standard-properties': fallback(
        'On refusal of property=property-list - Automatically request the standard properties of the object type',
    ),
    'silence-to-property-list': afterSilence('On no answer to a long read - Automatically send request for property-list'),
    'silence-to-object-list-index-zero': afterSilence(
        'On no answer to property=object-list - Automatically send request for object-list index=0',
        'object-list',
    ),
};

export type FollowUp = keyof typeof FOLLOW_UPS;

const ENTRY_PHASES: unknown[] = [
    FOLLOW_UPS['object-list-index'].discoveryPhase,
    FOLLOW_UPS['property-list-follow-up'].discoveryPhase,
];

export const MetaOfRun = (discoveryRunId: string | undefined): TaskMeta => ({
    discoveryRunId,
    origin: discoveryRunId ? 'discovery' : 'decode-follow-up',
});

/** Which answers lead on to further reads, and for whom these are. */
export class FollowUps {
    constructor(private readonly runs: DiscoveryRuns) {}

    /** Whether it was for anything but cancelled scans. */
    isWanted(cause: TaskMeta | undefined): boolean {
        return this.runs.left(cause).length > 0;
    }

    /** The read of a list's entry leads no further: a device that answers it with the list again would be asked for ever. */
    mayFollow(answered: TaskMeta | undefined): boolean {
        return this.isWanted(answered) && !ENTRY_PHASES.includes(answered?.discoveryPhase);
    }

    /**
     * A follow-up belongs to those who wanted the request that led to it. A run stays active long after its scan, and what a
     * refresh leads to would be dropped there as read already.
     */
    metaFor(kind: FollowUp, cause: TaskMeta | undefined): TaskMeta {
        const runs = this.runs.left(cause);
        const { discoveryRunId, alsoFor } = ForRuns(runs);
        return {
            ...MetaOfRun(discoveryRunId),
            alsoFor,
            // Else its failures would pass for the user's own, anew every few seconds.
            ...(IsBackgroundOrigin(cause?.origin) && { origin: cause?.origin }),
            // Whoever asks outside a scan waits for these too; but none overtakes what the user has asked for himself.
            priority: runs.includes('')
                ? Math.max(TASK_PRIORITY.USER, Number(cause?.priority ?? TASK_PRIORITY.SCAN))
                : TASK_PRIORITY.SCAN,
            ...FOLLOW_UPS[kind],
        };
    }
}
