/*
 * Gathers the process's memory figures, its active resources and the sizes of the queues, caches
 * and database behind the runtime, and logs them as a single JSON line.
 */
import { loggerObj } from '../../Common/Host/Logger';
import { ToMB } from '../diagnostics/BACnetDiagnostics';
import type { Runtime } from './Runtime';

const logger = loggerObj.child({ label: 'BACnetLoops' });

/** One line for support, of all that could grow in this process. What its source can't tell is null. */
export function logMemoryUsage(context: 'startup' | 'periodic' | 'shutdown', runtime: Runtime): void {
    const memory = process.memoryUsage();
    // Node gives one type name for each resource that keeps the event loop alive, so names repeat.
    // Those containing "Req" count as requests and the rest, timers included, as handles:
    // FSReqCallback, TCPSocketWrap and Timeout make 1 request and 2 handles.
    const resources = process.getActiveResourcesInfo();
    const activeRequests = resources.filter(name => /Req/.test(name)).length;
    // Undefined when there is no such adapter or it keeps no buffer statistics. The udp && guards
    // below then keep ToMB from being called without a number.
    const udp = runtime.registry.getNetworkAdapter('BACnetIP')?.getReceiveBufferStats?.();
    const cache = runtime.networkCatch.stats();
    const database = runtime.ownDevice.GetDatabaseDiagnostics();
    const counters = runtime.diagnostics.getSnapshot();
    const figures = {
        rssMB: ToMB(memory.rss),
        heapTotalMB: ToMB(memory.heapTotal),
        heapUsedMB: ToMB(memory.heapUsed),
        externalMB: ToMB(memory.external),
        arrayBuffersMB: ToMB(memory.arrayBuffers),
        activeHandles: resources.length - activeRequests,
        activeRequests,
        udpRecvQueueLength: udp?.queueLength,
        udpRecvQueueMB: udp && ToMB(udp.queueBytes),
        udpRecvDroppedMessages: udp?.droppedMessages,
        udpRecvDroppedMB: udp && ToMB(udp.droppedBytes),
        actionQueueLength: runtime.messenger.BACnetQueueLength(),
        confirmedRequestCacheSize: runtime.inFlight.size(),
        reducedNetworkCatchSize: cache.dbReduced,
        networkCatchSeenPropertyCount: cache.seenProperties,
        networkCatchUnavailablePropertyCount: cache.unavailableProperties,
        dbObjectTypeCount: database?.objectTypeCount,
        dbObjectInstanceCount: database?.objectInstanceCount,
        dbObjectPropertyCount: database?.objectPropertyCount,
        dbLargestObjectTypeByInstances: database?.largestObjectTypeByInstances,
        dbLargestObjectTypeInstanceCount: database?.largestObjectTypeInstanceCount,
        decodeMessageCount: counters.decodeMessageCount,
        decodeObjectCountAverage: counters.decodeObjectCountAverage,
        decodeObjectCountMax: counters.decodeObjectCountMax,
        resultMessageCount: counters.resultMessageCount,
        resultObjectCountAverage: counters.resultObjectCountAverage,
        resultObjectCountMax: counters.resultObjectCountMax,
        outboundIpcMessageCount: counters.outboundIpcMessageCount,
        outboundIpcMBTotal: counters.outboundIpcMBTotal,
        outboundIpcTopEvent: counters.outboundIpcTopEvent,
        outboundIpcTopEventMB: ToMB(counters.outboundIpcTopEventBytes),
        uptimeSeconds: Math.round(process.uptime()),
    };
    // JSON.stringify would leave out undefined fields. The replacer turns them into null, so every
    // line has the same keys and a missing figure can be told from a real 0, which ?? leaves
    // alone.
    logger.info(`memory:bacnetLoops:${context}: ${JSON.stringify(figures, (_, value) => value ?? null)}`);
}
