/*
 * Turns the text of a debug log into a short report. Lines are picked by their marker, and the
 * JSON behind it is parsed back into snapshots. Progress snapshots are grouped by run id and give
 * two report lines per run; queue snapshots are summed up together, whatever the run. Both rely on
 * the order of the log, since the last snapshot tells how things ended.
 */
import { isRecord } from '../../Common/Unknown';

/** Behind each marker a log line has a blank and one JSON object. */
export const QUEUE_MARKER = 'BACnetQueueDiagnosticsSnapshot:';
export const PROGRESS_MARKER = 'DiscoveryProgressSnapshot:';

type Snapshot = Record<string, unknown>;

/** The logger may have put fields of its own behind the object. */
function readSnapshot(line: string, marker: string): Snapshot | undefined {
    const text = line.slice(line.indexOf(marker) + marker.length);
    // Tries each closing brace in turn until the text up to it parses. For `{"a":{"b":1}} {"c":2}`
    // the first brace leaves the object open, the second completes it, and the rest is never
    // looked at.
    for (let end = text.indexOf('}'); end >= 0; end = text.indexOf('}', end + 1)) {
        try {
            const snapshot: unknown = JSON.parse(text.slice(0, end + 1));
            if (isRecord(snapshot)) return snapshot;
        } catch {
            // An inner object has ended here, or the line was cut off.
        }
    }
    return undefined;
}

/**
 * The peak of one field, with 0 for a field that is missing or no number. Peaks of different
 * fields may come from different snapshots.
 */
const most = (snapshots: Snapshot[], field: string) =>
    snapshots.reduce((high, each) => Math.max(high, Number(each[field]) || 0), 0);

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function describeRun(runId: string, snapshots: Snapshot[]): string[] {
    // Only the last snapshot decides: a run that looked complete earlier and then got more work
    // counts as not finished.
    const last = snapshots.at(-1) ?? {};
    const ending = last.isBackendDiscoveryCompleteCandidate
        ? 'finished'
        : `not finished, last held up by ${listOf(last.discoveryCompletionBlockers).join(', ')}`;
    return [
        `Run ${runId}: ${ending} (${snapshots.length} snapshots)`,
        `  at most ${most(snapshots, 'discoveryRunPendingCount')} tasks waiting, ${most(snapshots, 'discoveryRunActiveConfirmedCount')} requests out, ` +
            `${most(snapshots, 'pendingIAmBootstrapCount')} I-Am reads pending, ${most(snapshots, 'blockedConnectionCount')} connections full`,
    ];
}

function describeQueue(snapshots: Snapshot[]): string[] {
    if (snapshots.length === 0) return [];
    // Successive snapshots may repeat the same samples; the set lists each once.
    const strangers = new Set(snapshots.flatMap(each => listOf(each.unknownOriginSamples)));
    return [
        `Queue: at most ${most(snapshots, 'totalPendingCount')} tasks waiting, ${most(snapshots, 'blockedCount')} of them for a free slot, ` +
            `at the end ${String(snapshots.at(-1)?.totalPendingCount)} (${snapshots.length} snapshots)`,
        ...Array.from(strangers, sample => `  task of unknown origin: ${String(sample)}`),
    ];
}

/** Tells from a customer's log how its scans went, and what kept one from ending. */
export function AnalyzeDiscoveryFieldLog(text: string): string {
    const lines = text.split('\n');
    // The order of the markers must match that of the names on the left. What can't be read stays
    // in as undefined, to be counted below.
    const [queue = [], progress = []] = [QUEUE_MARKER, PROGRESS_MARKER].map(marker =>
        lines.filter(line => line.includes(marker)).map(line => readSnapshot(line, marker)),
    );
    const runs = new Map<string, Snapshot[]>();
    for (const snapshot of progress) {
        const runId = snapshot?.discoveryRunId;
        // `Map.set` returns the map, so a new run's list is created and fetched in one expression.
        // Runs are reported in the order in which they first appear.
        if (snapshot && typeof runId === 'string') (runs.get(runId) ?? runs.set(runId, []).get(runId))?.push(snapshot);
    }
    const unreadable = [...queue, ...progress].filter(snapshot => !snapshot).length;
    const report = [
        ...Array.from(runs, ([runId, snapshots]) => describeRun(runId, snapshots)).flat(),
        ...describeQueue(queue.filter(isRecord)),
        ...(unreadable > 0 ? [`Snapshots that could not be read: ${unreadable}`] : []),
    ];
    // Without a run, a queue snapshot or an unreadable line the report is empty, and this sentence
    // takes its place.
    return report.join('\n') || 'The log tells of no scan. Snapshots are written at the log level "debug".';
}
