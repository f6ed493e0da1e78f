/*
 * Runs PushLoop on fake timers against a scripted site, so that hours of outage pass in moments.
 * setUp starts the loop and hands back the site with a pass function; a test writes the statuses
 * to come into answers, lets time pass, and reads from taken what arrived, in which order and
 * under which token. Each push carries the next whole number as its value, so a lost, doubled or
 * misplaced upload shows in that list.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { loggerObj } from '../Common/Host/Logger';
import { MAX_BUFFER, PUSH_INTERVAL_MS, PushLoop } from './PushLoop';

beforeEach(() => void vi.useFakeTimers());

function setUp() {
    const site = {
        isEnabled: true,
        token: 'a',
        value: 0,
        /** The statuses of the next uploads; 0: no connection. After them all are taken. */
        answers: [] as number[],
        /** What was taken, as "token:value". */
        taken: [] as string[],
        /** An upload takes this long. */
        delayMs: 0,
        uploads: 0,
        problem: '',
    };
    const loop = new PushLoop(
        {
            IsEnabled: () => site.isEnabled,
            GetToken: () => site.token,
            GetData: () => ({ device: { object: { value: ++site.value, _updatedAt: '' } } }),
            NoteProblem: problem => void (site.problem = problem),
            async Upload(token, envelope) {
                site.uploads++;
                const status = site.answers.shift() ?? 200;
                if (site.delayMs) await new Promise(resolve => setTimeout(resolve, site.delayMs));
                if (status === 0) throw new Error('ECONNREFUSED');
                const { data } = JSON.parse(envelope) as { data: { device: { object: { value: number } } } };
                if (status < 300) site.taken.push(`${token}:${data.device.object.value}`);
                return status;
            },
        },
        loggerObj,
    );
    onTestFinished(() => {
        loop.Stop();
        vi.useRealTimers();
    });
    loop.Start();
    // The first push is due at time zero and the next ones an interval apart, so the first pass
    // sees one push more than its number: pass(1) covers those at 0 and 10 seconds.
    return { site, loop, pass: (pushes: number) => vi.advanceTimersByTimeAsync(pushes * PUSH_INTERVAL_MS) };
}

it('delivers after an outage what had to wait, in order and to the site it was meant for', async () => {
    const { site, pass } = setUp();
    site.answers = [0, 503, 0];
    await pass(1);
    site.token = 'b';
    await pass(1);
    expect([site.taken, site.problem]).toEqual([[], expect.stringContaining('ECONNREFUSED')]);
    await pass(2);
    expect(site.taken).toEqual(['b:4', 'a:1', 'a:2', 'b:3', 'b:5']);
    expect(site.problem).toBe('');
});

it('drops what would be refused for ever, and waits with what may be taken later', async () => {
    const { site, pass } = setUp();
    // Values 1 to 3 are buffered, 4 is dropped on 401, and 5 is taken, which sets off the buffer:
    // 1 is dropped on 404, 2 is taken, and 429 keeps 3 until the next push succeeds.
    site.answers = [0, 0, 0, 401, 200, 404, 200, 429];
    await pass(4);
    expect(site.taken).toEqual(['a:5', 'a:2']);
    await pass(1);
    expect(site.taken).toEqual(['a:5', 'a:2', 'a:6', 'a:3']);
});

it('sends nothing more once it is switched off, and runs once after being switched off and on during a slow push', async () => {
    const { site, loop, pass } = setUp();
    site.answers = [0, 0, 0];
    await pass(2);
    site.delayMs = 5000;
    await pass(1.7); // the new upload has been taken, and a buffered one is under way
    site.isEnabled = false;
    loop.Stop();
    await pass(3);
    expect(site.taken).toEqual(['a:4', 'a:1']);

    site.isEnabled = true;
    loop.Start();
    await pass(0.2);
    loop.Stop();
    loop.Start();
    site.delayMs = 0;
    await pass(1);
    const before = site.uploads;
    // The run that was stopped during its slow push must not set its timer again; with two runs
    // alive the difference would be 6.
    await pass(3);
    expect(site.uploads - before).toBe(3);
    expect(new Set(site.taken).size).toBe(site.taken.length);
});

it('keeps the newest uploads of a long outage', async () => {
    const { site, pass } = setUp();
    // One failure more than the buffer holds, so value 1 falls out. The next push delivers 1002
    // first and then 2 to 1001.
    site.answers = Array<number>(MAX_BUFFER + 1).fill(0);
    await pass(MAX_BUFFER);
    await pass(1);
    expect([site.taken.length, site.taken[1]]).toEqual([MAX_BUFFER + 1, 'a:2']);
});
