import type { BrowserSession } from './BrowserConnection';
import { within } from './ShellError';

/** A window that closes meanwhile never tells the end. */
const TRACE_LIMIT_MS = 5_000;

interface TraceEvent {
    name?: string;
    args?: { data?: { frames?: { processId?: number }[] } };
}

let lastTrace: Promise<unknown> = Promise.resolve();

async function trace(session: BrowserSession): Promise<number | undefined> {
    let processId: number | undefined;
    const stopTaking = session.on('Tracing.dataCollected', ({ value }) => {
        for (const { name, args } of value as TraceEvent[]) {
            if (name === 'TracingStartedInBrowser') processId = args?.data?.frames?.[0]?.processId;
        }
    });
    let stopWaiting = () => {};
    const complete = new Promise<void>(resolve => (stopWaiting = session.on('Tracing.tracingComplete', () => resolve())));
    try {
        const traceConfig = { includedCategories: ['disabled-by-default-devtools.timeline'], excludedCategories: ['*'] };
        await session.send('Tracing.start', { transferMode: 'ReportEvents', traceConfig });
        await session.send('Tracing.end');
        await within(complete, TRACE_LIMIT_MS, 'The trace');
        return processId;
    } finally {
        stopTaking();
        stopWaiting();
    }
}

/** The process that runs a page: only the start of a trace tells it, and one trace runs at a time. */
export function processIdOf(session: BrowserSession): Promise<number | undefined> {
    const result = lastTrace.then(() => trace(session));
    lastTrace = result.catch(() => undefined);
    return result;
}
