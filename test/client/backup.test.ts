/*
 * Checks backup and restore from the user's action to the file on disk and the state of a played
 * device. A test takes a bench, often with a backup already saved, and plants a fault in the
 * device's traits, the adapter or the file. It then compares the final message with the
 * ReinitializeDevice requests that the device has heard. A hook in `traits.before` runs as a
 * request comes in, and a fault thrown there takes the place of the answer. Such a request still
 * counts as heard, whereas one to a silent device doesn't.
 */
import { createHash } from 'node:crypto';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { describe, expect, it, vi } from 'vitest';
import { StackProcedureClient } from '../../src/BACnetClient/procedures/replies/StackProcedureClient';
import { BrokerNames as Names } from '../../src/Common/BrokerNames';
import type { Asked, DeviceDescription } from '../site';
import { Breakdown, ContentOf, PlayedFile, Refusal, Restorable, Scrambled } from '../site';
import { MoveOn } from '.';
import type { ProcedureBench } from './Procedures';
import { StartProcedureBench } from './Procedures';

const STATE = 'backup-and-restore-state';
/**
 * The numbers that BACnet gives these states in a ReinitializeDevice request. End backup (3) and
 * abort restore (6) are also what the client sends to take a device out of a procedure that has
 * failed or was cancelled.
 */
const [START_BACKUP, END_BACKUP, START_RESTORE, END_RESTORE, ABORT_RESTORE] = [2, 3, 4, 5, 6];
const IDLE = 0;

/**
 * Turns the contents into plain text, so that a copy taken before a restore can be compared with
 * the files after it. The flag tells a record file from a stream: a stream "ab" gives [false,
 * ['6162']], two records "a" and "b" give [true, ['61', '62']].
 */
const filesOf = ({ device }: ProcedureBench) =>
    [1, 2, 3]
        .map(instance => ContentOf(device.object(`file ${instance}`)))
        .map(content => [Array.isArray(content), [content].flat().map(octets => octets.toString('hex'))]);

/** With a backup on disk, and what that took forgotten. */
async function backedUp(more?: Partial<DeviceDescription>) {
    const bench = await StartProcedureBench(Restorable(7, more));
    expect(await bench.run('backup')).toMatchObject({ status: 'succeeded' });
    // Without this the start and end of the backup would stand in front of the requests that the
    // tests expect of a restore.
    bench.client.site.forget();
    return bench;
}

/**
 * Makes a hook that acts on one kind of ReinitializeDevice request and lets the others pass. A
 * fault thrown by `act` goes through to the device.
 */
const onState = (state: number, act: () => unknown) => (asked: Asked) => {
    if (asked.service === 'reinitializeDevice' && asked.request.reinitializedStateOfDevice === state) act();
};
const raise = (fault: unknown) => () => {
    throw fault;
};

it('saves a backup in its format, and keeps the password to itself', async () => {
    const objects = [
        PlayedFile(4, Buffer.from('abc'), { name: 'a' }),
        { id: 'analog-value 1' },
        PlayedFile(5, [Buffer.from('ab'), Buffer.from('c')]),
    ];
    // The analog value is no file, so the saved list below holds Files 4 and 5, and one warning
    // speaks of skipping. The firmware revision is taken away to show that a property without a
    // value is saved as null.
    const bench = await StartProcedureBench(
        Restorable(7, { objects, password: 'sésame', properties: { 'firmware-revision': undefined } }),
    );
    const backup = bench.start('backup', { password: 'sésame' });
    expect(await backup.end()).toMatchObject({
        procedureId: 'backup-restore-1',
        status: 'succeeded',
        warnings: [expect.stringContaining('skipped')],
    });
    // The sequence numbers of a run start at 1 and have no holes.
    expect(backup.messages.map(({ sequence }) => sequence)).toEqual(backup.messages.map((_, at) => at + 1));
    // Takes octets as hex. For a record file the hash covers the length of each record in four
    // octets before its content: 00000002 6162, then 00000001 63. So "ab", "c" hashes differently
    // from "a", "bc", while the size of 3 counts the content alone.
    const sha256 = (hex: string) => createHash('sha256').update(hex, 'hex').digest('hex');
    expect(JSON.parse(readFileSync(bench.path, 'utf8'))).toEqual({
        format: 'quorvane-bacnet-brindor-backup',
        version: 1,
        createdAt: expect.stringMatching(/\.\d{3}Z$/),
        device: {
            deviceInstance: 7,
            vendorIdentifier: 999,
            modelName: 'PC-100',
            firmwareRevision: null,
            applicationSoftwareVersion: '1.0',
            objectName: 'Device 7',
        },
        files: [
            { fileInstance: 4, objectName: 'a', access: 'stream', size: 3, sha256: sha256('616263'), data: 'YWJj' },
            {
                fileInstance: 5,
                objectName: 'file 5',
                access: 'record',
                size: 3,
                sha256: sha256('0000000261620000000163'),
                records: ['YWI=', 'Yw=='],
            },
        ],
    });
    // No second file, such as a half-written one, is left beside the backup.
    expect(bench.onDisk()).toEqual(['saved']);
    // The password is looked for as text and as hex, in either case of letters, in everything the
    // client has told its page.
    expect(JSON.stringify(bench.client.messages)).not.toMatch(new RegExp(`sésame|${Buffer.from('sésame').toString('hex')}`, 'i'));
});

/** The loss begins after so many datagrams, so that it meets each kind of request in one of the runs. */
const phases = [0, 1, 2, 3, 4, 5, 6];

async function loseEverySeventh({ device, client }: ProcedureBench, phase: number) {
    // Set before the loop, because the discoveries are there to use up places in the count of
    // seven. Phase 0 sends none, and the phases 0 to 6 shift the loss through all seven places.
    device.traits.loseEvery = 7;
    for (let sent = 0; sent < phase; sent++) {
        await client.ask(Names.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, { networkKey: client.keyOf(7), broadcast: false });
    }
}

describe('A device that is busy', () => {
    const faults = [Breakdown.abort('out-of-resources'), new Refusal('device', 'device-busy')];

    it('for a moment, with any request, is backed up and restored all the same', async () => {
        const bench = await StartProcedureBench(Restorable(7));
        const before = filesOf(bench);
        let asked = 0;
        bench.device.traits.before = () => {
            // Odd requests fail and even ones pass, so a repeat gets through. The two faults take
            // turns: request 1 gets the abort, request 3 the error, request 5 the abort again.
            if (++asked % 2) throw faults[(asked >> 1) % 2];
        };
        expect(await bench.run('backup')).toMatchObject({ status: 'succeeded', warnings: [] });
        // With the files gone, equal contents afterwards can only come from the restore.
        for (const instance of [1, 2, 3]) bench.device.remove(`file ${instance}`);
        expect(await bench.run('restore')).toMatchObject({ status: 'succeeded', warnings: [] });
        expect([filesOf(bench), bench.device.self.get(STATE)]).toEqual([before, IDLE]);
    });

    it('with storing the files when the restore is to end, keeps them', async () => {
        const bench = await backedUp();
        let isStoring: boolean | undefined;
        bench.device.traits.before = onState(END_RESTORE, () => {
            // The timer starts with the first end and is set once. The flag goes from undefined to
            // true and after 15 s to false, which `??=` leaves alone, so the next end is accepted.
            if (isStoring === undefined) bench.client.site.after(15_000, () => (isStoring = false));
            isStoring ??= true;
            if (isStoring) throw faults[1];
        });
        expect(await bench.run('restore')).toMatchObject({ status: 'succeeded', warnings: [] });
        // A device that is busy with the end hasn't refused it: an abort here would throw away
        // files that were already written.
        expect(bench.reinitialized()).not.toContain(ABORT_RESTORE);
    });

    it('for good ends the restore, and a cancel does so at once', async () => {
        const bench = await backedUp();
        const { device, client } = bench;
        device.traits.before = ({ service }) => {
            if (service === 'atomicWriteFile') throw faults[0];
        };
        expect(await bench.run('restore')).toMatchObject({ status: 'failed', reason: expect.stringContaining('outOfResources') });
        // Makes the loop below wait for a write of the second run and not count those of the
        // first.
        client.site.forget();
        const run = bench.start('restore');
        while (client.site.asked('atomicWriteFile').length === 0) await client.run(10);
        // Gives the refusal time to arrive, so that the cancel falls into the wait before the next
        // try. That just one write is counted in the end shows that this try was dropped.
        await client.run(100);
        bench.cancel('restore');
        expect(await run.end()).toMatchObject({ status: 'cancelled', abortReply: 'The device acknowledged abort restore.' });
        expect([client.site.asked('atomicWriteFile').length, device.self.get(STATE)]).toEqual([1, IDLE]);
    });
});

describe('With every seventh datagram lost', () => {
    it.each(phases)('a backup restored into the emptied device gives the same files (%i)', async phase => {
        const bench = await StartProcedureBench(Restorable(7));
        const before = filesOf(bench);
        await loseEverySeventh(bench, phase);
        expect(await bench.run('backup')).toMatchObject({ status: 'succeeded' });
        for (const instance of [1, 2, 3]) bench.device.remove(`file ${instance}`);
        expect(await bench.run('restore')).toMatchObject({ status: 'succeeded' });
        expect(filesOf(bench)).toEqual(before);
        expect(bench.device.self.get(STATE)).toBe(IDLE);
        // Neither "unknown object" nor a timeout that a resend has mended is news for the user.
        expect(bench.client.notices()).toEqual([]);
    });

    // The cancel names the backup even where a restore runs. That works because both modes share
    // one cancel action, which carries no mode.
    const interruptions = {
        'a cancel': (bench: ProcedureBench) => bench.cancel('backup'),
        'a disconnect': ({ client }: ProcedureBench) => client.tell(Names.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, 'BACnetIP'),
        'a close': ({ client }: ProcedureBench) => client.StopClient(),
    };
    it('a close repeats the abort of a restore that was cancelled just before', async () => {
        const bench = await backedUp();
        const { device, client } = bench;
        // The first write brings the cancel, and the cancel brings the abort. That abort closes
        // the client and stays unanswered, so the device can only become idle through another one.
        // The hook is taken away first, or it would swallow the repeat as well.
        device.traits.before = ({ service }) => {
            if (service === 'atomicWriteFile') bench.cancel('restore');
            if (!bench.reinitialized().includes(ABORT_RESTORE)) return;
            device.traits.before = undefined;
            void client.StopClient();
            throw Breakdown.silence();
        };
        expect(await bench.run('restore', { apduTimeoutMs: 6000 })).toMatchObject({ status: 'cancelled' });
        expect(device.self.get(STATE)).toBe(IDLE);
    });

    // Three interruptions, two modes and both values of the flag make twelve cases.
    const cases = Object.entries(interruptions).flatMap(([name, interrupt]) =>
        (['backup', 'restore'] as const).flatMap(mode => [false, true].map(isEndLost => ({ name, interrupt, mode, isEndLost }))),
    );
    it.each(cases)(
        '$name takes the device out of its $mode (first try lost: $isEndLost)',
        async ({ interrupt, mode, isEndLost }) => {
            const bench = await backedUp();
            const { device, client } = bench;
            const earlier = readFileSync(bench.path, 'utf8');
            let [transfers, ends] = [0, 0];
            await loseEverySeventh(bench, 0);
            device.traits.before = ({ service }) => {
                // Counts the reads and writes of files and interrupts at the tenth, once. Chunks
                // of 100 octets make sure that a run gets that far.
                if (service.startsWith('atomic') && ++transfers === 10) void interrupt(bench);
                // The ends are counted from the interruption on, so the start of the procedure
                // isn't taken for one. The first end stays unanswered and its repeat gets through.
                if (transfers >= 10 && service === 'reinitializeDevice' && isEndLost && ++ends === 1) throw Breakdown.silence();
            };
            const run = bench.start(mode, { chunkBytes: 100 });
            // A backup changes nothing on the device, so only an interrupted restore has to say
            // that files may be partly written.
            const done = mode === 'restore' ? 'partly' : undefined;
            const reason = expect.stringMatching(done ? /may be partly written.* Cancelled\.$/ : /^Cancelled\.$/);
            // An expected undefined still wants the key to be there. It is put in first, and a
            // value in the message itself would replace it.
            expect({ done: undefined, ...(await run.end()) }).toMatchObject({
                status: 'cancelled',
                done,
                reason,
                abortSent: true,
            });
            // Leaves time for late repeats, which must not bring a second final message.
            await client.run(20_000);
            expect(run.messages.filter(({ status }) => status !== 'running')).toHaveLength(1);
            expect(device.self.get(STATE)).toBe(IDLE);
            // An interrupted backup leaves the earlier file at this path as it was.
            expect([bench.onDisk(), readFileSync(bench.path, 'utf8')]).toEqual([['saved'], earlier]);
        },
    );
});

it.each([
    ['backup', 'connect', "didn't answer"],
    ['restore', 'connect', "didn't answer"],
    ['backup', 'sleep', 'may still be in backup mode'],
    ['restore', 'sleep', 'may still be in restore mode'],
] as const)('sends nothing of a %s on the next network after a %s', async (mode, by, told) => {
    const bench = await backedUp();
    const { device, client } = bench;
    // The device falls silent with its first file transfer, so that it can't acknowledge an abort.
    device.traits.before = ({ service }) => {
        if (service.startsWith('atomic')) device.traits.silent = true;
    };
    const run = bench.start(mode);
    expect(await MoveOn(client, device, by)).toEqual([]);
    const warnings = expect.arrayContaining([expect.stringContaining(told)]);
    // Before a connect to the next network an abort still goes out, but nobody answers it. Before
    // a sleep none is sent, so the warning says in which mode the device may remain.
    expect(run.messages.at(-1)).toMatchObject({ status: 'cancelled', abortSent: by === 'connect', warnings });
    // The refusal names our own run, until the device has been seen idle.
    const ours = `probably the ${mode} that this Brindor started last`;
    const reasonOfNext = async () => (await bench.run('backup')).reason;
    expect(await reasonOfNext()).toContain(ours);
    device.self.set(STATE, 'idle');
    // This success clears the memory of our own run. The same state afterwards is therefore put
    // down to somebody else, as the last line expects.
    expect((await bench.run('backup')).status).toBe('succeeded');
    device.self.set(STATE, `performing-a-${mode}`);
    expect(await reasonOfNext()).toContain('Wait for the other backup or restore');
});

// The columns are the seconds of absence, the state that the device is then found in, the expected
// end, and whether writing continues. The limit lies at 30 seconds: after 5 or 20 the device's
// state decides, after 40 the run is over whatever it says.
it.each([
    ['is still performing it, it goes on', 20, 'performing-a-restore', { status: 'succeeded', warnings: [] }, true],
    ['is out of reach for 45 s more, it goes on', 5, 'performing-a-restore', { status: 'succeeded', warnings: [] }, true],
    ['has restarted, it ends', 20, 'idle', { status: 'failed', reason: expect.stringContaining('left restore mode') }, false],
    [
        'may be another one, it ends',
        40,
        'performing-a-restore',
        { status: 'cancelled', reason: expect.stringContaining('the network was away for more than 30 seconds') },
        false,
    ],
])('asks after an absence of the network, and where the device %s', async (_, seconds, state, ending, goesOn) => {
    const bench = await backedUp();
    const { device, client } = bench;
    const run = bench.start('restore', { chunkBytes: 100 });
    // Goes away in the middle of the writing, where small chunks leave enough still to be written.
    while (client.site.asked('atomicWriteFile').length < 5) await client.run(1);
    await client.away(seconds, () => {
        device.self.set(STATE, state);
        // Forgotten during the absence, so that the list below begins with the first request after
        // the return.
        client.site.forget();
        // A switch that has just started passes nothing on for a while.
        device.traits.silent = seconds === 5;
        client.site.after(45_000, () => (device.traits.silent = false));
    });
    expect(await run.end()).toMatchObject(ending);
    await client.run(60_000);
    const sent = client.site.asked().map(({ service }) => service);
    // Discovery traffic is left out. After a short absence the state must be read before the next
    // write, as the device may have restarted; after 40 seconds nothing at all may follow.
    expect(sent.filter(service => service !== 'whoIs' && service !== 'iAm')[0]).toBe(seconds > 30 ? undefined : 'readProperty');
    expect(sent.includes('atomicWriteFile')).toBe(goesOn);
});

it.each([
    ['before the end leaves, it is asked first', 'readProperty', 'left restore mode', [START_RESTORE]],
    ['as the end leaves, idle is no success', 'reinitializeDevice', 'not confirmed by the device', [START_RESTORE, END_RESTORE]],
] as const)('where the device restarts with the network %s', async (_, service, reason, sent) => {
    const bench = await backedUp({ objects: [PlayedFile(1, Scrambled(100))] });
    const { device, client } = bench;
    // Without this property the client can't learn from a new restore time that the files were
    // taken over.
    device.self.set('last-restore-time', undefined);
    let isWritten = false;
    let absence: Promise<unknown> | undefined;
    device.traits.before = asked => {
        isWritten ||= asked.service === 'atomicWriteFile';
        // The absence begins once, at the first request of the chosen service after a write.
        // Waiting for the write keeps the start of the restore, itself a ReinitializeDevice
        // request, from setting it off.
        if (!isWritten || absence || asked.service !== service) return;
        absence = client.away(10, () => device.self.set(STATE, 'idle'));
        // The end has been heard but gets no answer. When the client then finds the device idle,
        // that may be a finished restore or just a restart, so it must not be told as a success.
        if (service === 'reinitializeDevice') throw Breakdown.silence();
    };
    const run = bench.start('restore');
    while (!absence) await client.run(1);
    await absence;
    expect(await run.end()).toMatchObject({ status: 'failed', reason: expect.stringContaining(reason), abortSent: false });
    expect(bench.reinitialized()).toEqual(sent);
});

it('writes nothing more once it was cancelled while the network is away', async () => {
    const bench = await backedUp();
    const { client } = bench;
    const run = bench.start('restore', { chunkBytes: 100 });
    while (client.site.asked('atomicWriteFile').length < 5) await client.run(1);
    await client.away(20, async () => {
        client.site.forget();
        bench.cancel('restore');
        // The cancel has a second to take effect while nothing can be sent. The abort has to wait
        // for the return.
        await client.run(1000);
    });
    expect(await run.end()).toMatchObject({ status: 'cancelled', abortSent: true });
    expect(client.site.asked('atomicWriteFile')).toEqual([]);
    // The start is missing here because it was forgotten during the absence.
    expect(bench.reinitialized()).toEqual([ABORT_RESTORE]);
});

/**
 * The service choice of AtomicWriteFile in BACnet, which loseTokenAt looks for in the frames.
 */
const ATOMIC_WRITE_FILE = 7;
/** Each answers what mends it. */
const troubles = {
    'gives us no turn': (bench: ProcedureBench) => bench.loseTokenAt(ATOMIC_WRITE_FILE),
    'is cut, and nobody is heard': ({ device: { traits }, client: { adapter } }: ProcedureBench) => {
        Object.assign(adapter, { HearsNobody: () => traits.silent });
        // Silent from the first write on. The mending function must take away the hook too, or the
        // next write would silence the device again.
        traits.before = ({ service }) => (traits.silent ||= service === 'atomicWriteFile');
        return () => Object.assign(traits, { silent: false, before: undefined });
    },
};
/** Where the device is found after the wait, and what has been sent to it by the end. */
const returns: [string, (device: ProcedureBench['device']) => unknown, number[]][] = [
    ['is still performing it, it goes on', () => undefined, [END_RESTORE]],
    ['has given it up, nothing more is written', ({ self }) => self.set(STATE, 'idle'), []],
    ['is another one, that hears nothing of it', ({ self }) => Object.assign(self.id, { instance: 9 }), []],
];
// Both troubles meet all three findings, which makes six cases.
it.each(
    Object.entries(troubles).flatMap(([name, cause]) =>
        returns.map(([found, ...rest]) => [name, found, cause, ...rest] as const),
    ),
)('waits while the bus %s, and where the device then %s', async (_, _found, cause, arrange, sent) => {
    const bench = await backedUp();
    const { device, client } = bench;
    const mend = cause(bench);
    const run = bench.start('restore');
    // Five minutes, ten times the limit for an absence of the network. A bus in trouble doesn't
    // end the run.
    await client.run(300_000);
    arrange(device);
    client.site.forget();
    mend();
    expect((await run.end()).status).toBe(sent.length > 0 ? 'succeeded' : 'failed');
    const [first, ...others] = client.site.asked().map(({ service }) => service);
    // The first request after the mending asks the device for its state; writes follow only where
    // it is still in the restore.
    expect([first, others.includes('atomicWriteFile')]).toEqual(['readProperty', sent.length > 0]);
    expect(bench.reinitialized()).toEqual(sent);
    // The trouble is told once and not again with each try.
    expect(run.messages.filter(({ event }) => event?.message.startsWith('No device can be reached'))).toHaveLength(1);
});

it('waits for the device, and not for the bus, where the only one on it restarts at the end', async () => {
    const { client, device, start } = await backedUp({ restartsAtOnce: true });
    // On a bus with a single device its restart looks like a dead bus, since nobody is heard. At
    // the end of a restore a restart is expected, so the message about an unreachable bus must not
    // appear.
    Object.assign(client.adapter, { HearsNobody: () => device.traits.silent });
    const run = start('restore');
    expect((await run.end()).status).toBe('succeeded');
    expect(run.messages.map(({ event }) => event?.message)).not.toContainEqual(
        expect.stringContaining('No device can be reached'),
    );
});

it('says that an abort was not sent where the bus gave no turn for it', async () => {
    const bench = await backedUp();
    // The function that would mend the bus is not kept, so the token stays away to the end and the
    // abort can't leave.
    bench.loseTokenAt(ATOMIC_WRITE_FILE);
    const run = bench.start('restore');
    await bench.client.run(300_000);
    bench.cancel('restore');
    expect(await run.end()).toMatchObject({
        status: 'cancelled',
        abortSent: false,
        warnings: expect.arrayContaining([
            expect.stringMatching(/abort restore wasn't sent.*by itself after its Backup_Failure_Timeout/),
        ]),
    });
});

// The columns are the reason, what is odd about the device, and the ReinitializeDevice requests it
// hears. A refused start needs no end. An unanswered one is tried three times and then followed by
// an end, because the device may have begun all the same.
it.each<[string, Partial<DeviceDescription>, number[]]>([
    ["doesn't support backup and restore", { properties: { [STATE]: undefined } }, []],
    ['is performing-a-restore, not idle', { properties: { [STATE]: 'performing-a-restore' } }, []],
    ['the password is wrong', { password: 'other' }, [START_BACKUP]],
    [
        "didn't accept start backup. The device didn't answer in time.",
        { before: onState(START_BACKUP, raise(Breakdown.silence())) },
        [START_BACKUP, START_BACKUP, START_BACKUP, END_BACKUP],
    ],
    ["Couldn't read Configuration_Files.", { properties: { 'configuration-files': undefined } }, [START_BACKUP, END_BACKUP]],
    ['File_Access_Method of File 9', { properties: { 'configuration-files': ['file 1', 'file 9'] } }, [START_BACKUP, END_BACKUP]],
])('a backup fails with "%s", and saves nothing', async (reason, more, sent) => {
    const bench = await StartProcedureBench(Restorable(7, more));
    expect(await bench.run('backup')).toMatchObject({
        status: 'failed',
        reason: expect.stringContaining(reason),
        abortSent: sent.includes(END_BACKUP),
    });
    expect([bench.reinitialized(), bench.onDisk()]).toEqual([sent, []]);
});

it('reads to its end a file of a device that gives no real size for it', async () => {
    // The file claims 4294967295 octets and holds 3. It has to be read until the device says that
    // the end is reached, and without a warning about the size.
    const objects = [PlayedFile(1, Buffer.from('abc'), { properties: { 'file-size': 0xffffffff } })];
    const bench = await StartProcedureBench(Restorable(7, { objects }));
    for (const mode of ['backup', 'download'] as const)
        expect(await bench.run(mode)).toMatchObject({ status: 'succeeded', warnings: [] });
});

it('reads no file whose size alone passes what is left of the room for a backup', async () => {
    const sized = (instance: number, size: number) =>
        PlayedFile(instance, Buffer.from('abc'), { properties: { 'file-size': size } });
    const room = 64 * 1024 * 1024;
    // File 1 claims exactly the whole room, which is allowed, but gives 3 octets. That leaves room
    // - 3, and File 2 claims room - 2, one octet too many. So what counts is what was really read,
    // and File 2 is refused before its first read.
    const bench = await StartProcedureBench(Restorable(7, { objects: [sized(1, room), sized(2, room - 2)] }));
    expect(await bench.run('backup')).toMatchObject({
        status: 'failed',
        reason: expect.stringContaining(`larger than ${room} bytes`),
        abortSent: true,
    });
    expect(bench.client.site.asked('atomicReadFile').map(({ request }) => request.fileIdentifier.instance)).toEqual([1]);
    expect([bench.reinitialized(), bench.onDisk()]).toEqual([[START_BACKUP, END_BACKUP], []]);
});

it('ends a backup whose start took effect too late to be seen, so that the repeated start was refused', async () => {
    const bench = await StartProcedureBench(Restorable(7));
    const { traits, self } = bench.device;
    let starts = 0;
    // The first start stays unanswered. By the second the device is already in its backup and
    // refuses it. The client must not take this refusal for proof that nothing runs, and sends an
    // end, which makes the device idle.
    traits.before = onState(START_BACKUP, () => {
        if (++starts === 1) throw Breakdown.silence();
        self.set(STATE, 'performing-a-backup');
    });
    expect(await bench.run('backup')).toMatchObject({ status: 'failed', abortSent: true });
    expect(self.get(STATE)).toBe(IDLE);
});

it('starts a restore once when the device may have begun it, and says nothing more', async () => {
    const bench = await backedUp();
    const { traits } = bench.device;
    const fallSilent = raise(Breakdown.silence());
    // The hook puts a lasting silence in its own place, so all later requests fail as well. Unlike
    // the start of a backup, that of a restore is not repeated: one start and one abort are all
    // that the device hears.
    traits.before = onState(START_RESTORE, () => {
        traits.before = fallSilent;
        fallSilent();
    });
    expect(await bench.run('restore')).toMatchObject({ status: 'failed', abortSent: true });
    expect(bench.reinitialized()).toEqual([START_RESTORE, ABORT_RESTORE]);
});

it('gives up on a device that never gets ready, and says when a backup could not be saved', async () => {
    const bench = await StartProcedureBench(Restorable(7));
    const { traits, self } = bench.device;
    // State 3 is performing-a-backup. Each request that finds the device there throws it back to
    // preparing, so the client polls until its 32 seconds are over.
    traits.before = () => self.get(STATE) === 3 && self.set(STATE, 'preparing-for-backup');
    expect(await bench.run('backup')).toMatchObject({
        reason: "The device wasn't performing-a-backup after 32 seconds. The device is preparing-for-backup.",
        abortReply: 'The device acknowledged end backup.',
    });
    // The folder disappears as the backup ends, after all files were read and before they are
    // saved. The device has left its backup in the regular way by then, so no abort is counted.
    traits.before = onState(END_BACKUP, () => rmSync(bench.folder, { recursive: true }));
    expect(await bench.run('backup')).toMatchObject({
        status: 'failed',
        reason: expect.stringContaining("couldn't be saved"),
        abortSent: false,
    });
});

// An idle device has nothing left to be ended, so the start stands alone. One that shows a failure
// still gets the end or the abort.
it.each<['backup' | 'restore', string, number[]]>([
    ['backup', 'idle', [START_BACKUP]],
    ['backup', 'backup-failure', [START_BACKUP, END_BACKUP]],
    ['restore', 'idle', [START_RESTORE]],
    ['restore', 'restore-failure', [START_RESTORE, ABORT_RESTORE]],
])('a %s fails when the device has left it meanwhile and is %s', async (mode, state, sent) => {
    const bench = await backedUp();
    const { device, client } = bench;
    const earlier = readFileSync(bench.path, 'utf8');
    let transfers = 0;
    device.traits.before = ({ service }) => {
        if (service.startsWith('atomic') && ++transfers === 5) device.self.set(STATE, state);
    };
    expect(await bench.run(mode)).toMatchObject({
        status: 'failed',
        reason: expect.stringContaining(`The device left ${mode} mode`),
        abortSent: sent.length > 1,
    });
    // Even a failing backup keeps the file of the earlier one.
    expect([bench.reinitialized(), readFileSync(bench.path, 'utf8')]).toEqual([sent, earlier]);
    expect(client.notices()).toEqual([]);
});

it('ends no backup of a device that was never told to start one', async () => {
    // The service choice of ReinitializeDevice. The bus is lost with the very first start, which
    // therefore doesn't leave; a device that wasn't told to start needs no end.
    const REINITIALIZE_DEVICE = 20;
    const bench = await StartProcedureBench(Restorable(7));
    bench.loseTokenAt(REINITIALIZE_DEVICE);
    const reason = "The device didn't accept start backup. Not sent: this station gets no token.";
    expect(await bench.run('backup')).toMatchObject({ status: 'failed', reason, abortSent: false });
});

describe('A restore', () => {
    it('replaces longer files and other records, also after a restore that has failed', async () => {
        const bench = await backedUp();
        const before = filesOf(bench);
        const others = [
            PlayedFile(1, Scrambled(30_000, 1)),
            PlayedFile(2, Array<Buffer>(30).fill(Buffer.of(1))),
            PlayedFile(3, Scrambled(9)),
        ];
        for (const file of others) bench.device.add(file);
        // A failure left over from an earlier restore must not keep a new one from starting.
        bench.device.self.set(STATE, 'restore-failure');
        expect(await bench.run('restore')).toMatchObject({ status: 'succeeded', warnings: [] });
        expect(filesOf(bench)).toEqual(before);
        expect(bench.client.site.asked('whoIs')).toHaveLength(1);
    });

    it.each([
        ['goes on while the device still shows the failure of the last one', 'performing-a-restore', 'succeeded'],
        ['fails when the device shows a failure of its own after that of the last one', 'restore-failure', 'failed'],
    ])('%s', async (_, becomes, status) => {
        const bench = await backedUp();
        const { traits, self } = bench.device;
        // The states that the client sees one after the other once the start was heard. The first
        // failure is still the old one; after the device has moved on to preparing, a second
        // failure is its own and ends the run.
        const polled = ['restore-failure', 'preparing-for-restore', becomes];
        self.set(STATE, 'restore-failure');
        traits.before = ({ service }) => {
            if (service === 'readProperty' && bench.reinitialized().length === 1 && polled.length > 0)
                self.set(STATE, polled.shift());
        };
        expect((await bench.run('restore')).status).toBe(status);
        // The request after the start tells how the client has judged: an end where it went on, an
        // abort where it gave up.
        expect(bench.reinitialized()[1]).toBe(status === 'failed' ? ABORT_RESTORE : END_RESTORE);
    });

    // The last column allows another identity. It is true for the vendor and the record size,
    // which shows that the permission doesn't help there. A Max_APDU of 1024 leaves 1006 octets
    // for an encoded record here, fewer than the 1204 needed.
    it.each<[string, Record<string, string | number>, boolean]>([
        ["can't move between vendors", { 'vendor-identifier': 5 }, true],
        ['model "PC-100" in the backup, "PC-2" on the device. Allow', { 'model-name': 'PC-2' }, false],
        ['on the device. If it is another device, choose a backup of this one.', { 'object-name': 'Chiller East' }, false],
        ['Record 5 of File 2 is 1204 octets encoded, more than the 1006', { 'max-apdu-length-accepted': 1024 }, true],
    ])('does not start where %s', async (reason, properties, allowIdentityMismatch) => {
        const bench = await backedUp();
        for (const [name, value] of Object.entries(properties)) bench.device.self.set(name, value);
        expect({ done: undefined, ...(await bench.run('restore', { allowIdentityMismatch })) }).toMatchObject({
            status: 'failed',
            done: undefined,
            reason: expect.stringContaining(reason),
        });
        // All of this is found out before the start, so the device doesn't enter its restore at
        // all.
        expect(bench.reinitialized()).toEqual([]);
    });

    // File 2 has 10 records in the backup. With 99 on the device the writable record count lets
    // the surplus be cut off. Where the count can't be written, 10 are simply overwritten, but of
    // 11 the last would stay behind as old data.
    it.each<[string, string[], number, string]>([
        ['its File_Size', ['file-size'], 99, 'succeeded'],
        ['any size, but holds no more records', ['file-size', 'record-count'], 10, 'succeeded'],
        ['any size, and holds more records', ['file-size', 'record-count'], 11, 'failed'],
    ])('into a device that lets nobody write %s: %s, %i records', async (_, readOnly, count, status) => {
        const bench = await backedUp();
        const before = filesOf(bench);
        bench.device.add(PlayedFile(2, Array<Buffer>(count).fill(Buffer.of(1)), { readOnly }));
        const end = await bench.run('restore');
        expect(end.status).toBe(status);
        if (status === 'succeeded') expect(filesOf(bench)).toEqual(before);
        else expect(end.reason).toMatch(/^The device's files may be partly written.*old data would remain/);
    });

    it('goes into another device only when allowed', async () => {
        const bench = await backedUp();
        // Makes the backup claim to come from device 8. The checksums cover the contents of the
        // files, so this change isn't taken for damage.
        writeFileSync(bench.path, readFileSync(bench.path, 'utf8').replace('"deviceInstance": 7', '"deviceInstance": 8'));
        // Of another model too: the advice to allow that would bring the other device's identity here.
        bench.device.self.set('model-name', 'PC-2');
        expect(await bench.run('restore')).toMatchObject({
            reason: expect.stringMatching(/from device 8 \(.*this is device 7 \(.*Choose a backup of this device\./),
        });
        expect(bench.reinitialized()).toEqual([]);
        expect(await bench.run('restore', { allowIdentityMismatch: true })).toMatchObject({ status: 'succeeded' });
    });

    it('that ends with a fault of ours takes the device out of its restore', async () => {
        const bench = await backedUp();
        bench.device.traits.before = ({ service }) => {
            if (service !== 'atomicWriteFile') return;
            // Planted while the device handles a write, so it strikes the client's next WriteFile
            // call. The error arises on our own side and is no answer of the device, yet the abort
            // must still go out.
            vi.spyOn(StackProcedureClient.prototype, 'WriteFile').mockRejectedValueOnce(new Error('a slip'));
        };
        expect(await bench.run('restore')).toMatchObject({
            status: 'failed',
            reason: expect.stringMatching(/may be partly written.* The procedure stopped unexpectedly. a slip/),
            abortSent: true,
        });
        expect(bench.device.self.get(STATE)).toBe(IDLE);
    });

    it('goes on into another model when allowed', async () => {
        const bench = await backedUp();
        bench.device.self.set('model-name', 'PC-2');
        // The permission is given as text here and has to work like the boolean.
        expect(await bench.run('restore', { allowIdentityMismatch: 'true' })).toMatchObject({
            status: 'succeeded',
            warnings: [expect.stringContaining('PC-2')],
        });
    });

    /** All files were written: it is no use to call them partly so. */
    const unconfirmed = (why: string) => ({
        ...{ status: 'failed', done: 'perhaps', abortSent: false },
        reason: expect.stringMatching(`^The restore was not confirmed by the device.*${why}.*If it hasn't, restore again.$`),
    });
    // Leaves the end unanswered and lets the device fall back to idle two seconds later, as one
    // does that has given up waiting.
    const giveUpUnheard = ({ device, client }: ProcedureBench) =>
        (device.traits.before = onState(END_RESTORE, () => {
            client.site.after(2000, () => device.self.set(STATE, 'idle'));
            throw Breakdown.silence();
        }));
    // The columns are what the device does, how that is arranged, the expected end, and the
    // requests heard after the first end of the restore. The list is empty where no repeat reaches
    // the device or none is needed.
    it.each<[string, (bench: ProcedureBench) => unknown, object, number[]]>([
        [
            'restarts before it answers',
            ({ device }) => (device.traits.restartsAtOnce = true),
            { status: 'succeeded', warnings: [expect.stringContaining("didn't acknowledge")] },
            [],
        ],
        [
            'loses its answer, goes on for a while and then restarts for long',
            ({ device: { traits }, client }) =>
                (traits.before = onState(END_RESTORE, () => {
                    // The silence begins 5 s after the first unanswered end. Two repeats are heard
                    // before that, which is why two more ends are expected.
                    client.site.after(5000, () => (traits.silent = true));
                    throw Breakdown.silence();
                })),
            unconfirmed('It may still be restarting,'),
            [END_RESTORE, END_RESTORE],
        ],
        [
            'is cut off before the end reaches it',
            ({ device: { traits } }) =>
                (traits.before = onState(END_RESTORE, () => {
                    // Silent as soon as the first end comes in, so its repeats aren't heard and
                    // the list stays empty.
                    traits.silent = true;
                    throw Breakdown.silence();
                })),
            unconfirmed('It may still be restarting,'),
            [],
        ],
        [
            'acknowledges the end and restarts for long',
            ({ device: { traits }, client }) =>
                (traits.before = onState(END_RESTORE, () => client.site.after(1, () => (traits.silent = true)))),
            { status: 'succeeded', warnings: [expect.stringContaining('It may be restarting')] },
            [],
        ],
        [
            'misses the first end',
            ({ device: { traits } }) =>
                (traits.before = onState(END_RESTORE, () => {
                    // The hook removes itself, so the repeated end is answered and the restore
                    // succeeds without a doubt.
                    traits.before = undefined;
                    throw Breakdown.silence();
                })),
            { status: 'succeeded' },
            [END_RESTORE],
        ],
        [
            'never hears the end and gives the restore up',
            giveUpUnheard,
            unconfirmed('Last_Restore_Time shows no new restore.'),
            [END_RESTORE],
        ],
        [
            'never hears the end, gives the restore up and has no Last_Restore_Time',
            bench => {
                // Without Last_Restore_Time the client has nothing to compare, so the message says
                // less firmly that the device may have given up.
                bench.device.self.set('last-restore-time', undefined);
                giveUpUnheard(bench);
            },
            unconfirmed('may have given the restore up'),
            [END_RESTORE],
        ],
        [
            'never hears the end',
            ({ device }) => (device.traits.before = onState(END_RESTORE, raise(Breakdown.silence()))),
            unconfirmed('It may still be storing the files,'),
            [END_RESTORE, END_RESTORE],
        ],
        [
            'refuses the end',
            ({ device }) => (device.traits.before = onState(END_RESTORE, raise(new Refusal('device', 'other')))),
            { status: 'failed', done: 'partly', reason: expect.stringContaining("didn't accept end restore") },
            [ABORT_RESTORE],
        ],
        [
            'finds fault with the files',
            ({ device, client }) =>
                (device.traits.before = onState(END_RESTORE, () =>
                    client.site.after(1, () => device.self.set(STATE, 'restore-failure')),
                )),
            { status: 'failed', done: 'partly', reason: expect.stringContaining('restore-failure after end restore') },
            [],
        ],
        [
            'is cancelled as it ends',
            bench => (bench.device.traits.before = onState(END_RESTORE, () => bench.cancel('restore'))),
            { status: 'succeeded', warnings: [expect.stringContaining('Stopped waiting')] },
            [],
        ],
    ])('into a device that %s', async (_, arrange, ending, sentAfter) => {
        const bench = await backedUp();
        arrange(bench);
        expect(await bench.run('restore')).toMatchObject(ending);
        // The backup's own requests were forgotten, so the list starts with the restore. Each case
        // must get as far as one end.
        expect(bench.reinitialized()).toEqual([START_RESTORE, END_RESTORE, ...sentAfter]);
    });

    it('whose end never reached its device is named when it stands in the way of the next', async () => {
        const bench = await backedUp();
        const { traits } = bench.device;
        traits.before = onState(END_RESTORE, () => {
            traits.silent = true;
            throw Breakdown.silence();
        });
        await bench.run('restore');
        // The device can be reached again but is still in the restore that it never saw ended. The
        // next run is refused and names our own restore as the likely cause.
        traits.silent = false;
        expect((await bench.run('restore')).reason).toContain('probably the restore that this Brindor started last');
    });

    it('refuses a damaged file before anything is sent', async () => {
        const bench = await backedUp();
        const text = readFileSync(bench.path, 'utf8');
        // Each entry gives what to look for, what to put there, and a part of the expected
        // refusal. A text pattern changes its first occurrence only: "record" is thus the access
        // of File 2. AAAA is valid base64 for three more octets, so the checksum has to find it,
        // and 65536 is one more than 16 bits can hold.
        const damages: [string | RegExp, string, string][] = [
            [/}$/, '', "isn't valid JSON"],
            ['quorvane', 'other', "isn't a BACnet Brindor backup"],
            ['"version": 1', '"version": 2', 'is version 2'],
            ['"files"', '"others"', 'missing its device or file list'],
            ['"fileInstance": 2', '"fileInstance": "2"', 'File 2 has no valid'],
            ['"record"', '"stream"', 'File 2 (File 2) has no content'],
            ['"data": "', '"data": "AAAA', "File 1 (File 1) doesn't match its checksum"],
            ['"size": 20000', '"size": 2', 'says it is 2 octets but holds 20000'],
            ['"vendorIdentifier": 999', '"vendorIdentifier": 65536', 'vendor identifier'],
            ['"PC-100"', '5', "isn't text"],
        ];
        for (const [good, bad, reason] of damages) {
            // Starts from the undamaged text each time, so that the damages don't add up and each
            // refusal has a single cause.
            writeFileSync(bench.path, text.replace(good, bad));
            expect(await bench.start('restore').refusal()).toContain(reason);
        }
        // Looked at after all ten damages: not even a discovery was sent for any of them.
        expect(bench.client.site.asked()).toEqual([]);
    });
});
