/*
 * Drives the memory sampling by hand, with a fake window, a clock that the test sets and a logger
 * that collects its lines. Each call of `sample` gives the window new figures, takes one sample
 * and hands back just the lines of that sample. The tests follow the state kept between samples:
 * the last figures, the raised warning and the note that a window can't be measured.
 */
import { expect, it } from 'vitest';
import { FakeWindow } from '../../test/fakes/Desktop';
import { FakeProgram } from '../../test/fakes/Program';
import { CreateLogger } from '../Common/Logger';
import { RENDERER_MEMORY_WARNING_MB, RendererMemorySampling } from './MemorySampling';

function setUp() {
    const { program, frontend } = FakeProgram();
    const lines: string[] = [];
    const time = { hours: 0 };
    // Cuts the time off the front, so that a line begins with its level and can be compared as a
    // whole.
    const logger = CreateLogger('debug', ({ line }) => void lines.push(line.replace(/^\S+Z /, '')));
    const sampling = new RendererMemorySampling(program.state, logger, () => time.hours * 3_600_000);
    /** Takes a sample with so much private memory, and answers what was logged. */
    const sample = async (privateMB?: number) => {
        const privateKB = (privateMB ?? 0) * 1024;
        // The resident memory is twice the private one, so its growth must come out doubled too:
        // 49.2 beside 24.6.
        const figures = { processId: 7, privateKB, residentKB: privateKB * 2, sharedKB: 1024 };
        Object.assign(frontend, { memory: async () => (privateMB === undefined ? undefined : figures) });
        await sampling.SampleRendererMemory();
        // Empties the array while answering its content; lines of an earlier sample would
        // otherwise be counted again.
        return lines.splice(0);
    };
    return { program, frontend, sampling, lines, time, sample };
}
const recordOf = (line?: string) => JSON.parse(line!.replace(/^INFO memory:renderer:frontend: /, '')) as Record<string, unknown>;

it('tells how fast a window grows, and starts anew with a new window', async () => {
    const { frontend, time, sample } = setUp();
    const unknown = { deltaPrivateMB: null, deltaResidentSetMB: null, growthPrivateMBPerHour: null };
    expect(recordOf((await sample(100))[0])).toMatchObject({
        status: 'ok',
        osProcessId: 7,
        privateMB: 100,
        sharedMB: 1,
        ...unknown,
    });
    // The clock hasn't moved since the first sample, so there is a difference but no rate:
    // dividing by zero hours is avoided with null.
    expect(recordOf((await sample(101))[0])).toMatchObject({ deltaPrivateMB: 1, growthPrivateMBPerHour: null });
    time.hours = 2;
    // 125.6 - 101 = 24.6 MB in two hours makes 12.3 MB per hour.
    const grown = { privateMB: 125.6, deltaPrivateMB: 24.6, deltaResidentSetMB: 49.2, growthPrivateMBPerHour: 12.3 };
    expect(recordOf((await sample(125.6))[0])).toMatchObject(grown);

    // A crashed window logs nothing and loses its last sample, so the next one has nothing to
    // compare with, although the figures are the same.
    frontend.crashed = true;
    expect(await sample(125.6)).toEqual([]);
    frontend.crashed = false;
    expect(recordOf((await sample(125.6))[0])).toMatchObject(unknown);
});

it('warns once of much memory, and again only after it has clearly fallen', async () => {
    const { sample } = setUp();
    const warnings = [];
    // With 1024 MB as the threshold, 0.9 is 921.6 MB and doesn't rearm the warning, as the limit
    // for that is 870.4 MB. 0.84 is about 860 MB and does, so only the last value warns again.
    for (const share of [0.99, 1, 1.2, 0.9, 1, 0.84, 1]) {
        const lines = await sample(RENDERER_MEMORY_WARNING_MB * share);
        warnings.push(lines.filter(line => line.startsWith('WARN memory:renderer:warning:frontend: ')).length);
    }
    expect(warnings).toEqual([0, 1, 0, 0, 0, 0, 1]);
});

it('says once that a window cannot be measured, and survives a failure', async () => {
    const { program, frontend, sampling, lines, sample } = setUp();
    expect(await sample()).toEqual([expect.stringContaining('"status":"unsupported"')]);
    expect(await sample()).toEqual([]);
    // A sample that works clears the note, and the next failure to measure is told anew.
    expect(await sample(100)).toHaveLength(1);
    expect(await sample()).toHaveLength(1);

    program.state.windows.client = new FakeWindow('bacnetClient');
    // Both windows fail, which shows that the first error doesn't keep the second window from
    // being sampled.
    for (const window of [frontend, program.state.windows.client]) window.memory = () => Promise.reject(new Error('denied'));
    await sampling.SampleRendererMemory();
    expect(lines).toEqual(
        ['frontend', 'bacnetClient'].map(name => `ERROR memory:renderer:${name}: failed to collect renderer memory: denied`),
    );
});
