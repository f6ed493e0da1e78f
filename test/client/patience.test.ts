/*
 * Runs backups, restores and uploads against a simulated device that falls into trouble part-way,
 * and checks what the device and the user are left with. `meet` hooks into the device's requests,
 * starts the trouble at the first one that matches and returns once it has begun; the test then
 * interrupts the run or leaves it alone and lets time pass. The large table crosses each trouble
 * with each way of interrupting, so a new interruption needs an ending in every row.
 */
import { writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { BrokerNames as Names } from '../../src/Common/BrokerNames';
import type { ProcedureProgressMessage } from '../../src/Common/Records/Procedures';
import { PROPERTY } from '../../src/Enumerations/Identifiers';
import type { Asked } from '../site';
import { Breakdown, ContentOf, PlayedFile, Refusal, Restorable, Scrambled } from '../site';
import type { ProcedureBench } from './Procedures';
import { StartProcedureBench } from './Procedures';

const STATE = 'backup-and-restore-state';
const [IDLE, PERFORMING_A_RESTORE] = [0, 4];
const END_RESTORE = 5;
const SAVED = Scrambled(3000, 1);

/** What a device does for some seconds, from the first request on that `begins` it. */
interface Trouble {
    begins(asked: Asked): boolean;
    seconds: number;
    /** Nothing gets to it or out of it, but for that first request. */
    isSilent?: true;
    /**
     * Gets each request from the first one until `seconds` are over; `isFirst` holds for the one
     * that began the trouble. What it throws takes the place of the device's answer, or of any
     * answer at all.
     */
    meets?(asked: Asked, isFirst: boolean): void;
    ends?(device: ProcedureBench['device']): void;
}

const isWrite = ({ service }: Asked) => service === 'atomicWriteFile';
const isEnd = ({ service, request }: Asked) =>
    service === 'reinitializeDevice' && request.reinitializedStateOfDevice === END_RESTORE;

/** Answers when it has begun. */
async function meet({ device, client }: ProcedureBench, { begins, seconds, isSilent, meets, ends }: Trouble): Promise<void> {
    let since: 'before' | 'first' | 'later' | 'over' = 'before';
    device.traits.before = asked => {
        // Has to stand ahead of the next check: below it, the beginning request would turn to
        // 'later' at once, and `meets` would never see a first.
        if (since === 'first') since = 'later';
        if (since === 'before' && begins(asked)) {
            since = 'first';
            // Set while the beginning request is already being handled, so that one still takes
            // effect and just its answer is lost.
            if (isSilent) device.traits.silent = true;
            client.site.after(seconds * 1000, () => {
                since = 'over';
                device.traits.silent = false;
                ends?.(device);
            });
        }
        if (since === 'first' || since === 'later') meets?.(asked, since === 'first');
    };
    // Steps of 10 ms give the caller control almost as soon as the trouble begins. If no request
    // ever matches, this loop does not end by itself.
    while (since === 'before') await client.run(10);
}

const interruptions = {
    'left alone': () => undefined,
    cancelled: (bench: ProcedureBench) => bench.cancel('restore'),
    disconnected: ({ client }: ProcedureBench) => client.tell(Names.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, 'BACnetIP'),
    'closed with the program': ({ client }: ProcedureBench) => client.StopClient(),
};

/** What the device has in the end, whether it has left its restore, and what the user reads. */
type Ending = [has: 'the backup' | 'its files' | 'parts of them', isOut: boolean, told: string | RegExp];
const done: Ending = ['the backup', true, 'succeeded'];
const aborted: Ending = [
    'parts of them',
    true,
    /^cancelled The device's files may be partly written.* Cancelled\. The device acknowledged abort restore\.$/,
];
const leftBehind: Ending = ['parts of them', false, /^cancelled .* may still be in restore mode.*Backup_Failure_Timeout/];
const unconfirmed = /^failed The restore was not confirmed.* Cancelled\. It may still be storing the files, or/;

it.each<[string, Trouble, Record<keyof typeof interruptions, Ending>]>([
    [
        'is busy for 20 s',
        {
            begins: isWrite,
            seconds: 20,
            // Refuses whatever is asked during the 20 s, not just writes, so a cancel after 3 s
            // has to outlast the trouble before its abort is acknowledged.
            meets() {
                throw new Refusal('device', 'device-busy');
            },
        },
        { 'left alone': done, cancelled: aborted, disconnected: leftBehind, 'closed with the program': leftBehind },
    ],
    [
        'is silent for 25 s while it erases',
        { begins: ({ service }) => service === 'writeProperty', seconds: 25, isSilent: true },
        { 'left alone': done, cancelled: aborted, disconnected: leftBehind, 'closed with the program': leftBehind },
    ],
    [
        'never hears the first end',
        {
            begins: isEnd,
            seconds: 0.1,
            // Lasts 0.1 s, so one end is lost and a second would be heard. The interruption comes
            // after 3 s, while the client still waits out its 6 s for the first, and no second end
            // follows: the files are whole but the device is still in its restore.
            meets() {
                throw Breakdown.silence();
            },
        },
        {
            'left alone': done,
            cancelled: ['its files', false, unconfirmed],
            disconnected: ['its files', false, unconfirmed],
            'closed with the program': ['its files', false, unconfirmed],
        },
    ],
    [
        'loses its answer to the end',
        { begins: isEnd, seconds: 0.1, isSilent: true },
        {
            'left alone': done,
            cancelled: ['the backup', true, unconfirmed],
            disconnected: ['the backup', true, unconfirmed],
            'closed with the program': ['the backup', true, unconfirmed],
        },
    ],
    [
        'loses that answer, and stores for a minute',
        {
            begins: isEnd,
            seconds: 60,
            meets(asked, isFirst) {
                if (isFirst) throw Breakdown.silence();
                if (isEnd(asked)) throw new Refusal('device', 'configuration-in-progress');
            },
            ends({ self }) {
                // Does nothing if the device is no longer in its restore. Otherwise it plays the
                // end of the storing, since the ends sent meanwhile were dropped or refused and
                // changed nothing.
                if (self.get(STATE) !== PERFORMING_A_RESTORE) return;
                self.set(STATE, 'idle');
                self.set('last-restore-time', { sequenceNumber: 99 });
            },
        },
        {
            'left alone': done,
            cancelled: ['the backup', true, unconfirmed],
            disconnected: ['the backup', true, unconfirmed],
            'closed with the program': ['the backup', true, unconfirmed],
        },
    ],
    [
        'never answers again',
        { begins: isWrite, seconds: 1000, isSilent: true },
        {
            'left alone': [
                'parts of them',
                false,
                /^failed The device's files may be partly written.* Writing File 1 .* may still be in restore mode/,
            ],
            cancelled: leftBehind,
            disconnected: leftBehind,
            'closed with the program': leftBehind,
        },
    ],
])('a restore into a device that %s', async (_, trouble, endings) => {
    for (const [name, interrupt] of Object.entries(interruptions)) {
        const bench = await StartProcedureBench(Restorable(7, { objects: [PlayedFile(1, SAVED)] }));
        const { client, device } = bench;
        expect(await bench.run('backup')).toMatchObject({ status: 'succeeded' });
        // Other content under the same file, so bytes equal to SAVED at the end can only come from
        // the restore.
        device.add(PlayedFile(1, Scrambled(2000)));
        let hasTakenIt = false;
        device.on('change', (_object, property) => (hasTakenIt ||= property === PROPERTY.LAST_RESTORE_TIME));

        const run = bench.start('restore', { apduTimeoutMs: 6000 });
        await meet(bench, trouble);
        // Long enough to be past the start of the trouble, yet shorter than the 6 s timeout, so a
        // request that got no answer has not been sent again.
        await client.run(3000);
        void interrupt(bench);
        // By some seconds after the device is well again, all has been done.
        await client.run(Math.min(trouble.seconds, 240) * 1000 + 10_000);

        // The wait above is capped: a trouble of 60 s is judged after 70 s, the one of 1000 s
        // after 250 s, with the device still silent.
        const { status, reason, abortReply } = run.messages.at(-1)! as ProcedureProgressMessage;
        const isWhole = SAVED.equals(ContentOf(device.object('file 1')) as Buffer);
        // Whole files do not yet mean a finished restore: unless the device has also renewed its
        // last restore time, it counts as having just its files.
        const has = isWhole ? (hasTakenIt ? 'the backup' : 'its files') : 'parts of them';
        const told = [status, reason, abortReply].filter(Boolean).join(' ');
        const ending = endings[name as keyof typeof endings];
        // The name stands first so that a failure shows which interruption it belongs to. After a
        // close the text is not compared, just that there is one.
        expect([name, has, device.self.get(STATE) === IDLE, told]).toEqual([
            name,
            ...ending.slice(0, 2),
            name.startsWith('closed') ? expect.anything() : expect.stringMatching(ending[2]),
        ]);
    }
});

it.each([
    ['backup', 'atomicReadFile'],
    ['upload', 'writeProperty'],
    ['upload', 'atomicWriteFile'],
] as const)('a %s goes on when its device was silent for 25 s from %s on', async (mode, service) => {
    const bench = await StartProcedureBench(Restorable(7, { objects: [PlayedFile(1, Scrambled(2000))] }));
    writeFileSync(bench.path, SAVED.subarray(0, 50));
    const run = bench.start(mode);
    await meet(bench, { begins: asked => asked.service === service, seconds: 25, isSilent: true });
    expect(await run.end()).toMatchObject({ status: 'succeeded', warnings: [] });
});

it('a close takes the device out at once while a cancelled restore still asks whether it must', async () => {
    const bench = await StartProcedureBench(Restorable(7, { objects: [PlayedFile(1, SAVED)] }));
    const { client, device } = bench;
    await bench.run('backup');
    bench.start('restore', { apduTimeoutMs: 6000 });
    await meet(bench, { begins: isWrite, seconds: 12, isSilent: true });
    bench.cancel('restore');
    // Half a second past the 12 s of silence: the device answers again but is still in its
    // restore.
    await client.run(12_500);
    expect(device.self.get(STATE)).toBe(PERFORMING_A_RESTORE);
    void client.StopClient();
    await client.run(500);
    expect(device.self.get(STATE)).toBe(IDLE);
});

it('shows how a device is as soon as it has left its mode', async () => {
    const bench = await StartProcedureBench(Restorable(7));
    const { client, device } = bench;
    const statusReads = () =>
        client.site
            .asked('readProperty')
            .filter(({ request }) => request.propertyIdentifier === PROPERTY.SYSTEM_STATUS && device.self.get(STATE) === IDLE);
    for (const mode of ['backup', 'restore'] as const) {
        expect((await bench.run(mode)).status).toBe('succeeded');
        await client.run(2000);
    }
    const aborted = bench.start('restore');
    // With 0 s there is no real trouble; this just waits for the first write, so that the cancel
    // falls amid the files.
    await meet(bench, { begins: isWrite, seconds: 0 });
    bench.cancel('restore');
    expect((await aborted.end()).status).toBe('cancelled');
    await client.run(2000);
    // One status read for each of the three runs, the cancelled one included.
    expect(statusReads()).toHaveLength(3);
});
