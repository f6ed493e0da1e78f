/*
 * Runs the report writer against a temporary folder and checks the folders, the files and the
 * result sent to the window. The setup fixes the clock, records each path that is written and can
 * make chosen writes fail halfway. The cases cover folder names, runs that overlap, input without
 * devices, one failing device and a full disk.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { FakeProgram } from '../../test/fakes/Program';
import type { PropertyMapRecord } from '../Common/Records/Properties';
import { WriteInPieces } from './ReportFiles';
import { CreateReportWriter } from './Reports';
import { Entry, KeptLog, Named } from './testing';

/**
 * The run's folder is named to the minute, while file names carry the seconds as well.
 */
const RUN = '2025-MAR-07-0905';
/**
 * In the order of a plain sort, capitals first. INCOMPLETE.txt is absent, so a match also proves
 * that the mark was removed.
 */
const FILES = [
    'VQ_points-map-2025-MAR-07-090512.csv',
    'ede.csv',
    'object-list.csv',
    'reports.json',
    'reports.md',
    'vq-config-2025-MAR-07-090512.csv',
];
const twoDevices: PropertyMapRecord = { '/IP/10.0.0.1:47808/0//1': Named('A'), '/IP/10.0.0.2:47808/0//2': Named('B') };

/** A write whose path holds `failAt` breaks off in the middle with that code. */
function setUp(failAt?: string, code?: string) {
    // Only Date is faked: timers stay real, or the pause while the keys are read would never end.
    // Month 2 is March.
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(2025, 2, 7, 9, 5, 12) });
    const reportsDir = mkdtempSync(join(tmpdir(), 'reports-'));
    onTestFinished(() => {
        vi.useRealTimers();
        rmSync(reportsDir, { recursive: true });
    });
    function* brokenOff() {
        // More than the 256 * 1024 characters gathered for one write, so a piece is handed on
        // before the error comes.
        yield 'x'.repeat(1e6);
        throw Object.assign(new Error(`${code}: write`), { code });
    }
    const written: string[] = [];
    const writer = CreateReportWriter({
        reportsDir,
        logger: KeptLog().logger,
        write(path, pieces) {
            // Noted before the write starts, so failed writes are listed too.
            written.push(path);
            return WriteInPieces(path, failAt && path.includes(failAt) ? brokenOff() : pieces);
        },
    });
    const { frontend } = FakeProgram();
    return {
        reportsDir,
        written,
        list: (...path: string[]) => readdirSync(join(reportsDir, ...path)).sort(),
        async run(map: PropertyMapRecord) {
            await writer.GenerateReports(map, frontend);
            return frontend.sent.at(-1)?.payload;
        },
    };
}

it('gives every device a folder of its own inside the run, whatever it calls itself', async () => {
    const { run, list, reportsDir } = setUp();
    const twin = Entry('device', { 'object-name': 'AHU-1 (Roof)', 'vendor-name': 'Frère Contrôle, Inc.' });
    const result = await run({
        '/IP/10.0.0.1:47808/0': {},
        '/IP/10.0.0.1:47808/0//1205': twin,
        '/IP/10.0.0.1:47808/0//1205/0/1': Named('First'),
        '/IP/10.0.0.2:47808/0//1205': twin,
        '/IP/10.0.0.3:47808/0//3': Entry('device', { 'object-name': '../..\\up', 'vendor-name': '厂商' }),
        '/IP/10.0.0.4:47808/0//4': Named('n'.repeat(120)),
    });
    expect(result).toEqual({ state: 'success', reportsFolderName: RUN, reportsFolderPath: join(reportsDir, RUN) });
    const first = '1205-FrereControleInc-AHU-1Roof';
    // Accents, blanks and punctuation go, a name with nothing left gets the fallback, and 120
    // letters are cut to 96. The twins share an instance but not an address, so the second gets
    // "-2".
    expect(list(RUN)).toEqual([first, `${first}-2`, '3-UnknownVendor-up', `4-UnknownVendor-${'n'.repeat(96)}`, ...FILES]);
    expect(list(RUN, first)).toEqual(FILES);
    expect(readFileSync(join(reportsDir, RUN, `${first}-2`, 'object-list.csv'), 'utf8')).not.toContain('10.0.0.1');
});

it('writes two runs of one minute one after the other, into two folders', async () => {
    const { run, list, written } = setUp();
    await Promise.all([run(twoDevices), run(twoDevices)]);
    expect(list()).toEqual([RUN, `${RUN}-2`]);
    const isSecond = written.map(path => path.includes(`${RUN}-2`));
    // The second run's first path comes right after the first run's last one, so no writes were
    // interleaved.
    expect(isSecond.indexOf(true)).toBe(isSecond.lastIndexOf(false) + 1);
});

it('makes no folder when no key names a device, and is ready for the next run', async () => {
    const { run, list } = setUp();
    expect(await run({ '/IP/10.0.0.1:47808/0': {}, nonsense: {} })).toEqual({
        state: 'error',
        message: 'Empty Properties List, Aborting Report Generation',
    });
    expect(list()).toEqual([]);
    // The same writer is used again: a failed run must not block the queue.
    expect(await run(twoDevices)).toMatchObject({ state: 'success' });
});

it('goes on after one device has failed, and says so', async () => {
    const { run, list } = setUp(join('1-UnknownVendor-A', 'reports.md'), 'EIO');
    expect(await run(twoDevices)).toMatchObject({
        state: 'success',
        partial: true,
        message: 'Reports were generated, but 1 of 2 device folder(s) are incomplete. See application.log for details.',
    });
    // reports.json was written before the failure. The broken file leaves nothing, and the
    // generators after it don't run for this device.
    expect(list(RUN, '1-UnknownVendor-A')).toEqual(['reports.json']);
    expect(list(RUN, '2-UnknownVendor-B')).toContain('ede.csv');
});

// The disk fills up at the mark, at a report for all devices, and at the first file of a device
// folder. The second path can't match a device's reports.md, which has a folder in between.
it.each([join(RUN, 'INCOMPLETE.txt'), join(RUN, 'reports.md'), '1-UnknownVendor-A'])(
    'stops at a disk that is full at %s, and leaves nothing behind',
    async failAt => {
        const { run, list, reportsDir } = setUp(failAt, 'ENOSPC');
        expect(await run(twoDevices)).toEqual({
            state: 'error',
            message: `The program can't write to ${reportsDir}: the disk is full.`,
        });
        expect(list()).toEqual([]);
    },
);
