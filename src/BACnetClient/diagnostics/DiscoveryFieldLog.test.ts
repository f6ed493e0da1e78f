/*
 * Runs the analysis over a small log in which good, foreign and damaged lines are mixed, and
 * compares the whole report.
 */
import { expect, it } from 'vitest';
import { AnalyzeDiscoveryFieldLog } from './DiscoveryFieldLog';

const progress = (fields: object) => `12:00 DEBUG [BACnetWindowMessenger] DiscoveryProgressSnapshot: ${JSON.stringify(fields)}`;

// The snapshot without a run id is left out silently. The second of run `a` has another object
// behind it and is still read. The last line is cut off: it counts as unreadable, so `b` keeps one
// snapshot.
it('tells how each run ended, whatever else the log holds', () => {
    const log = [
        progress({ discoveryRunId: null }),
        progress({ discoveryRunId: 'a', discoveryRunPendingCount: 900, discoveryRunActiveConfirmedCount: 20 }),
        `${progress({ discoveryRunId: 'a', isBackendDiscoveryCompleteCandidate: true })} {"more":1}`,
        progress({ discoveryRunId: 'b', discoveryCompletionBlockers: ['pending-i-am-bootstrap'], pendingIAmBootstrapCount: 2 }),
        'BACnetQueueDiagnosticsSnapshot: {"totalPendingCount":7,"blockedCount":3,"totalPendingByOrigin":{"user":7},"unknownOriginSamples":["x"]}',
        'DiscoveryProgressSnapshot: {"discoveryRunId":"b","disc',
    ];
    // The lines are joined with CR LF but split at LF: the CR left behind the JSON must do no
    // harm.
    expect(AnalyzeDiscoveryFieldLog(log.join('\r\n')).split('\n')).toEqual([
        'Run a: finished (2 snapshots)',
        '  at most 900 tasks waiting, 20 requests out, 0 I-Am reads pending, 0 connections full',
        'Run b: not finished, last held up by pending-i-am-bootstrap (1 snapshots)',
        '  at most 0 tasks waiting, 0 requests out, 2 I-Am reads pending, 0 connections full',
        'Queue: at most 7 tasks waiting, 3 of them for a free slot, at the end 7 (1 snapshots)',
        '  task of unknown origin: x',
        'Snapshots that could not be read: 1',
    ]);
    expect(AnalyzeDiscoveryFieldLog('')).toMatch(/no scan/);
});
