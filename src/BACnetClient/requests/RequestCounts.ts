/*
 * Both functions walk the given requests once and tally them under several keys at the same time,
 * then hand the tallies out as plain records. One groups by what a task addresses, the other by
 * the router it went through, its origin and the discovery runs it serves. Nothing is kept between
 * calls, so the figures hold for the moment of the call.
 */
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { RunsOf } from '../../Common/Tasks';
import type { ConfirmedRequestDiagnostics, ConfirmedRequestsUpdate } from '../../Common/Tasks';
import { Tally } from '../scheduling/Tally';
import type { OpenRequest } from './OpenRequest';

/** What open requests ask for. */
export function CountByTarget(requests: Iterable<OpenRequest>): ConfirmedRequestsUpdate {
    const byDevice = new Tally();
    const byObject = new Tally();
    for (const { task } of requests) {
        const networkKey = task.parameters?.networkKey;
        const device = networkKeyDecoder.GetDeviceNetworkKey(networkKey);
        const object = networkKeyDecoder.GetObjectNetworkKey(networkKey);
        // A key that yields both a device and an object counts in both tallies; one that yields
        // neither is left out.
        if (device) byDevice.add(device);
        if (object) byObject.add(object);
    }
    return { byDeviceNetworkKey: byDevice.toRecord(), byObjectNetworkKey: byObject.toRecord() };
}

/** Where they went, and for whom. */
export function CountByPurpose(requests: Iterable<OpenRequest>) {
    const byRouter = new Tally();
    const byOrigin = new Tally();
    const byDiscoveryRunId = new Tally();
    for (const { routerNetworkKey, task } of requests) {
        const meta = task.parameters?._meta;
        byRouter.add(routerNetworkKey);
        byOrigin.add(meta?.origin || 'unknown');
        // A request that serves runs A and B counts under both, so the counts by run can add up to
        // more than the open requests.
        for (const run of RunsOf(meta)) if (run) byDiscoveryRunId.add(run);
    }
    return {
        activeByRouterNetworkKey: byRouter.toRecord(),
        activeByOrigin: byOrigin.toRecord(),
        activeByDiscoveryRunId: byDiscoveryRunId.toRecord(),
    } satisfies Partial<ConfirmedRequestDiagnostics>;
}
