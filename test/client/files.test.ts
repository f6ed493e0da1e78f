/*
 * Runs file uploads and downloads against a played device, and tries bad starts of backup and
 * restore too. Afterwards it compares the procedure's messages, the octets that the device holds
 * and the files left on disk. A bench from withFile has device 7 with one file. A test prepares
 * the local file and the device's before hook, which sees a request ahead of the device and can
 * throw a fault in place of a reply, and then runs the transfer. Two tests go below that and drive
 * a Procedure directly with their own reply waiters.
 */
import { readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { ReadFileContent } from '../../src/BACnetClient/procedures/files/FileReader';
import { Procedure } from '../../src/BACnetClient/procedures/Procedure';
import { ProcedureReplyWaiters } from '../../src/BACnetClient/procedures/replies/ProcedureReplyWaiters';
import { StackProcedureClient } from '../../src/BACnetClient/procedures/replies/StackProcedureClient';
import { BrokerNames as Names } from '../../src/Common/BrokerNames';
import { MAX_UPLOAD_BYTES } from '../../src/Common/Records/Procedures';
import { messageOf } from '../../src/Common/Unknown';
import type { Asked, DeviceDescription, ObjectDescription } from '../site';
import { Breakdown, ContentOf, PlayedFile, Refusal, Scrambled } from '../site';
import type { ProcedureBench } from './Procedures';
import { StartProcedureBench } from './Procedures';

/**
 * A single Buffer makes a file of stream access, an array of them one of record access. The traits
 * are spread last, so a test can override the instance or the objects as well.
 */
const withFile = (content: Buffer | Buffer[], traits?: Partial<DeviceDescription>, more?: Partial<ObjectDescription>) =>
    StartProcedureBench({ instance: 7, objects: [PlayedFile(1, content, more)], ...traits });
/**
 * Gives the device's current content, so call it after the run to see the result. The Buffer is
 * the device's own: filling it changes the file.
 */
const held = ({ device }: ProcedureBench) => ContentOf(device.object('file 1')) as Buffer;

const [ATOMIC_WRITE_FILE, WRITE_PROPERTY] = [7, 15];

/**
 * Shared by the procedures that are built by hand here. Replies reach it only after a test has
 * made it the runtime's DeliverPacket; a test that mocks ReadProperty can do without.
 */
const waiters = new ProcedureReplyWaiters();
const procedureOn = (device: StackProcedureClient) =>
    new Procedure(device, { deviceInstance: 7, chunkBytes: 1024, requestRetries: 0, onEvent() {} });

const streamWrite = (asked: Asked) =>
    asked.service === 'atomicWriteFile' && 'streamAccess' in asked.request.accessMethod
        ? asked.request.accessMethod.streamAccess
        : undefined;
/**
 * Other services and record writes count as 0, the same as an empty stream write, so a hook that
 * tests for more than 0 reacts to real data alone.
 */
const writtenOctets = (asked: Asked) => streamWrite(asked)?.fileData.length ?? 0;
const failingAbove = (octets: number, fault: unknown) => (asked: Asked) => {
    if (writtenOctets(asked) > octets) throw fault;
};

it('keeps its chunks within what MS/TP carries, whatever the device says', async () => {
    const { client } = await withFile([]);
    const device = new StackProcedureClient('/MSTP/5/0//7', 1000, waiters, () => client.runtime);
    // The device claims 1476 octets and the procedure is set to 1024, yet 448 must come out: the
    // MS/TP link in the key sets a lower limit than either.
    vi.spyOn(device, 'ReadProperty').mockResolvedValue({
        kind: 'complexAck',
        ack: { ReadPropertyAck: { PropertyValue: { UnsignedInteger: { _value: '1476' } } } },
    });
    const run = procedureOn(device);
    await run.FitChunkToDevice();
    expect(run.chunkBytes).toBe(448);
});

// The room is inclusive: 3000 octets fit into 3000, and one octet less already fails with the
// caller's own text.
it.each([
    [3000, 3000],
    [2999, 'Too large.'],
])('reading 3000 octets with room for %i gives %s', async (room, outcome) => {
    const { client } = await withFile(Scrambled(3000));
    const device = new StackProcedureClient(client.keyOf(7), 1000, waiters, () => client.runtime);
    client.runtime.procedures.DeliverPacket = waiters.DeliverPacket;
    const place = { fileIndex: 0, fileCount: 1, fileInstance: 1, bytesTotal: null };
    // Both outcomes become a plain value at once. A failure that comes while the client runs is
    // thereby handled, and the length or the message can be compared with the same expectation.
    const reading = ReadFileContent(procedureOn(device), place, 'stream', { room, tooLarge: 'Too large.' }).then(
        ({ length }) => length,
        messageOf,
    );
    await client.run();
    expect(await reading).toBe(outcome);
});

it('asks for fewer records when they do not fit a reply, and joins them', async () => {
    // Four records from the start come to 200 + 200 + 0 + 200 = 600 octets, more than an
    // unsegmented reply of 480 can carry; two come to 400 and fit. The empty record in the middle
    // must not be taken for the end of the file.
    const records = [200, 200, 0, 200, 200].map(Scrambled);
    const bench = await withFile(records, { maxApdu: 480, segmentation: 'no-segmentation' });
    expect(await bench.run('download')).toMatchObject({
        status: 'succeeded',
        warnings: [expect.stringContaining('Reading 4 at'), expect.stringContaining('Reading 2 at')],
    });
    expect(readFileSync(bench.path)).toEqual(Buffer.concat(records));
    // The download has left a local file at the path, so the upload gets as far as learning the
    // access method. It must stop there, before it truncates anything.
    expect(await bench.run('upload')).toMatchObject({
        reason: expect.stringMatching(/is record access.*wasn't changed/),
    });
});

it('begins a download anew after a sleep of the computer: the rest may be of another device', async () => {
    const bench = await withFile(Scrambled(5000));
    const { client, device } = bench;
    device.traits.before = ({ service }) => {
        if (service !== 'atomicReadFile' || client.site.asked(service).length !== 3) return;
        client.sleep();
        // Changes the content in place between two reads. Had the client kept the octets from
        // before the sleep, the saved file would begin with the old data and end in ones.
        held(bench).fill(1);
    };
    expect((await bench.run('download')).warnings).toEqual([expect.stringContaining('again from its start')]);
    expect(readFileSync(bench.path)).toEqual(Buffer.alloc(5000, 1));
});

const streamAck = (fileStartPosition: number, length: number) => ({
    endOfFile: false,
    accessMethod: { streamAccess: { fileStartPosition, fileData: Buffer.alloc(length) } },
});

// Each answer denies the end of the file and would keep a careless loop going. With the first, the
// opening read at octet 0 gets 10 octets, and the next one, at octet 10, gets data from octet 0
// again. The empty records do move on by one each time, so there the lack of octets has to end it.
it.each<[string, Buffer | Buffer[], (reads: number) => object]>([
    ['answered a read at octet 10 with data from octet 0', Scrambled(1), () => streamAck(0, 10)],
    ['returned no data before its end', Scrambled(1), () => streamAck(0, 0)],
    [
        'keeps returning empty records',
        [],
        fileStartRecord => ({
            endOfFile: false,
            accessMethod: { recordAccess: { fileStartRecord, returnedRecordCount: 1, fileRecordData: [Buffer.alloc(0)] } },
        }),
    ],
])('a download fails when the file %s', async (reason, content, answer) => {
    const bench = await withFile(content);
    let reads = 0;
    // The replaced handler makes up all the answers, so the content given above matters only for
    // the kind of access. Counting the reads from 0 gives each empty record the number that
    // follows the last one.
    vi.spyOn(bench.client.site.handlers.application, 'atomicReadFile').mockImplementation(() => answer(reads++) as never);
    expect(await bench.run('download')).toMatchObject({ status: 'failed', reason: expect.stringContaining(reason) });
    expect(bench.onDisk()).toEqual([]);
});

it.each([
    ['refuses them as too large', Breakdown.abort('buffer-overflow')],
    ['never gets them', Breakdown.silence()],
])('writes smaller chunks to a device that %s', async (_, fault) => {
    // Both smaller sizes in the warnings follow from 460: a chunk of 512 still fails, one of 256
    // gets through, and the rest of the 3000 octets goes out without a further warning.
    const bench = await withFile(Scrambled(10), { before: failingAbove(460, fault) });
    writeFileSync(bench.path, Scrambled(3000, 1));
    expect(await bench.run('upload')).toMatchObject({
        status: 'succeeded',
        warnings: [expect.stringContaining('512 octets'), expect.stringContaining('256 octets')],
    });
    expect(held(bench)).toEqual(Scrambled(3000, 1));
});

const ERASES_FOR_MS = 20_000;
/** Each lets the device begin, and hears of it. */
const erasures: Record<string, (bench: ProcedureBench, begins: () => void) => DeviceDescription['before']> = {
    'hears nothing before it takes the first write': ({ device: { traits }, client: { site } }, begins) => {
        // Makes the erasure happen once. The first write with data is lost and the device stays
        // silent for 20 seconds; after that the flag lets the repeated write pass.
        let isErased = false;
        return asked => {
            if (isErased || writtenOctets(asked) === 0) return;
            begins();
            isErased = traits.silent = true;
            site.after(ERASES_FOR_MS, () => (traits.silent = false));
            throw Breakdown.silence();
        };
    },
    'hears nothing at each truncation': ({ device: { traits }, client: { site } }, begins) => {
        return ({ service }) => {
            if (service !== 'writeProperty') return;
            begins();
            traits.silent = true;
            site.after(ERASES_FOR_MS, () => (traits.silent = false));
        };
    },
    'answers late, and does so at each write to the start': ({ client: { adapter, site } }, begins) => {
        const receive = adapter.receive.bind(adapter);
        let endsAt = 0;
        // Holds back frames on their way to the client until the erasure is over. If it ends at
        // 21000 and a reply comes at 1500, that waits 19500 ms; with endsAt still 0 the difference
        // is negative and the delay is 0.
        adapter.receive = (frame, from) => site.after(Math.max(0, endsAt - Date.now()), () => receive(frame, from));
        return asked => {
            if (streamWrite(asked)?.fileStartPosition !== 0) return;
            begins();
            endsAt = Date.now() + ERASES_FOR_MS;
        };
    },
};

it.each(Object.entries(erasures))('writes as much as before to a device that erases and %s', async (_, arrange) => {
    const bench = await withFile(Scrambled(10));
    const begins = vi.fn();
    bench.device.traits.before = arrange(bench, begins);
    writeFileSync(bench.path, Scrambled(3000, 1));
    expect(await bench.run('upload', { requestRetries: 0 })).toMatchObject({ status: 'succeeded', warnings: [] });
    expect(held(bench)).toEqual(Scrambled(3000, 1));
    // In the second and third case a repeated truncation or a repeated write to the start would
    // begin the erasure anew and be counted. Once therefore means that the client waited instead
    // of sending it again.
    expect(begins).toHaveBeenCalledOnce();
});

it('writes no less on a line that loses many writes, once one of that size has got through', async () => {
    const bench = await withFile(Scrambled(10));
    let writes = 0;
    bench.device.traits.before = asked => {
        // The counter moves for writes with data alone. The first passes, the second to fifth are
        // lost and the sixth passes. As one of that size has got through, the losses say nothing
        // against the size, and no warning may appear.
        if (writtenOctets(asked) > 0 && ++writes > 1 && writes < 6) throw Breakdown.silence();
    };
    writeFileSync(bench.path, Scrambled(3000, 1));
    expect(await bench.run('upload', { requestRetries: 0 })).toMatchObject({ status: 'succeeded', warnings: [] });
    expect(held(bench)).toEqual(Scrambled(3000, 1));
});

it('repeats a lost truncation where File_Size is 0 whatever the file holds', async () => {
    // The property stays at 0, so reading it back doesn't show whether the lost truncation took
    // place. If the client believed it, octets 100 to 199 of the old content would remain behind
    // the new ones.
    const bench = await withFile(Scrambled(200), {}, { properties: { 'file-size': 0 } });
    bench.device.traits.before = ({ service }) => {
        if (service === 'writeProperty' && bench.client.site.asked(service).length === 1) throw Breakdown.silence();
    };
    writeFileSync(bench.path, Scrambled(100, 1));
    expect(await bench.run('upload')).toMatchObject({ status: 'succeeded' });
    expect(held(bench)).toEqual(Scrambled(100, 1));
});

it('ends an upload to a device that has gone, and writes no less to it', async () => {
    const bench = await withFile(Scrambled(10));
    bench.device.traits.before = asked => void (bench.device.traits.silent = writtenOctets(asked) > 0);
    writeFileSync(bench.path, Scrambled(3000, 1));
    const reason = expect.stringMatching(
        /^Writing File 1 at octet 0 failed\. The device didn't answer in time\..*partly written/,
    );
    // Silence at every size is no sign of a chunk that is too large, so there is no warning of
    // smaller ones. The reason still speaks of a partly written file, as a write without an answer
    // may have been carried out.
    expect(await bench.run('upload')).toMatchObject({ status: 'failed', reason, warnings: [] });
});

// The upload has 100 octets. Over 10 or 100 old ones it covers everything, so a missing truncation
// does no harm; over 200 the octets from 100 on would stay, and it has to fail before the first
// write.
it.each<[string, number, Partial<DeviceDescription>, object]>([
    ['is shorter', 10, {}, { status: 'succeeded', warnings: [expect.stringContaining("Couldn't truncate")] }],
    ['is as long', 100, {}, { status: 'succeeded', warnings: [] }],
    [
        'is longer',
        200,
        {},
        { status: 'failed', reason: expect.stringMatching(/old data would remain.*wasn't changed/), done: undefined },
    ],
    [
        'calls the data invalid',
        100,
        { before: failingAbove(0, new Refusal('services', 'invalid-configuration-data')) },
        {
            status: 'failed',
            reason: expect.stringContaining('may be partly written'),
            warnings: [expect.stringContaining('Sending it again')],
            done: 'partly',
        },
    ],
])('an upload over a file that cannot be truncated and %s', async (_, size, traits, ending) => {
    const bench = await withFile(Scrambled(size), traits, { readOnly: ['file-size'] });
    writeFileSync(bench.path, Scrambled(100, 1));
    // The key is filled in first because toMatchObject wants a property to exist even where
    // undefined is expected. A result that has its own value for it overrides this one.
    expect({ done: undefined, ...(await bench.run('upload')) }).toMatchObject(ending);
});

it('an upload waits for a link that changes hubs, and ends at once where none will come back', async () => {
    for (const gap of ['short', undefined] as const) {
        const bench = await withFile(Scrambled(10));
        const { adapter } = bench.client;
        const { SendMessage } = adapter;
        writeFileSync(bench.path, Scrambled(3000, 1));
        bench.device.traits.before = asked => {
            if (writtenOctets(asked) === 0) return;
            // Taken away at the first write with data, so the link breaks once. The original
            // SendMessage was kept above and comes back after 8 seconds; a procedure that waits
            // through the gap can then go on.
            bench.device.traits.before = undefined;
            Object.assign(adapter, { SendMessage: () => 0, GetGap: () => gap });
            setTimeout(() => Object.assign(adapter, { SendMessage, GetGap: undefined }), 8000);
        };
        expect((await bench.run('upload')).status).toBe(gap ? 'succeeded' : 'failed');
        expect(held(bench).equals(Scrambled(3000, 1))).toBe(gap !== undefined);
    }
});

// The request was never sent, so the reason can be definite where a timeout could not. Without the
// truncation the file is as before; with it done and the first write unsent, the file is empty.
it.each([
    ['truncation', WRITE_PROPERTY, "wasn't changed."],
    ['first write', ATOMIC_WRITE_FILE, 'was truncated, so it is empty now.'],
])('an upload whose %s finds no turn on the bus knows what it has done to the file', async (_, service, state) => {
    const bench = await withFile(Scrambled(200));
    writeFileSync(bench.path, Scrambled(100, 1));
    bench.loseTokenAt(service);
    const reason = expect.stringContaining(`Not sent: this station gets no token. The file on the device ${state}`);
    expect(await bench.run('upload')).toMatchObject({ status: 'failed', reason });
});

it('transfers nothing where another device has the address', async () => {
    const bench = await withFile(Scrambled(10));
    writeFileSync(bench.path, Scrambled(20, 1));
    for (const mode of ['upload', 'download'] as const) {
        // The device at the address is 7, so asking for 8 has to fail in both directions before
        // either side's file is touched.
        expect(await bench.run(mode, { deviceInstance: 8 })).toMatchObject({
            status: 'failed',
            reason: expect.stringContaining('Another device answers at this address.'),
        });
    }
    expect([held(bench), readFileSync(bench.path)]).toEqual([Scrambled(10), Scrambled(20, 1)]);
});

it('runs one transfer of a kind, and a cancel waits for no reply and leaves the earlier file', async () => {
    const bench = await withFile(Scrambled(5000), { silent: true });
    writeFileSync(bench.path, 'earlier');
    const [download, upload] = [bench.start('download', { apduTimeoutMs: 60_000 }), bench.start('upload')];
    expect([await download.refusal(), await upload.refusal()]).toEqual([undefined, undefined]);
    // Upload and download are separate kinds and run side by side, but a second download is turned
    // away. That comes before the check of its fields, or the empty path would be the reason
    // given.
    expect(await bench.start('download', { filePath: '' }).refusal()).toContain('A file download is already running.');
    bench.cancel('download');
    await bench.client.run();
    expect(download.messages.at(-1)).toMatchObject({ procedureId: 'file-download-1', status: 'cancelled', reason: 'Cancelled.' });
    // The cancelled download leaves no partial file beside the earlier one. The upload isn't
    // affected by the cancel and ends by its own timeout.
    expect([bench.onDisk(), readFileSync(bench.path, 'utf8')]).toEqual([['saved'], 'earlier']);
    expect(await upload.end()).toMatchObject({ status: 'failed', reason: expect.stringContaining("didn't answer in time") });
});

it('does not empty the file of a device that takes only the smallest APDU', async () => {
    // With 50 octets for a whole APDU little is left for data. The chunk size must still come out
    // above zero, or the upload would truncate the file and then have nothing to write.
    const bench = await withFile(Scrambled(10), { maxApdu: 50, segmentation: 'no-segmentation' });
    writeFileSync(bench.path, Scrambled(300, 1));
    expect(await bench.run('upload')).toMatchObject({ status: 'succeeded', warnings: [] });
    expect(await bench.run('download')).toMatchObject({ status: 'succeeded', warnings: [] });
    expect([held(bench), readFileSync(bench.path)]).toEqual([Scrambled(300, 1), Scrambled(300, 1)]);
});

const interruptions = {
    'a disconnect': ({ client }: ProcedureBench) => client.tell(Names.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, 'BACnetIP'),
    'a close': ({ client }: ProcedureBench) => client.StopClient(),
};

it.each(
    Object.entries(interruptions).flatMap(([name, interrupt]) =>
        (['download', 'upload'] as const).map(mode => ({ name, interrupt, mode })),
    ),
)('$name in the middle ends the $mode, and leaves the local file as it was', async ({ interrupt, mode }) => {
    // Large enough for the tenth transfer to fall in the middle: even with the largest chunk of
    // 1400 octets, 20000 octets take 15 reads.
    const bench = await withFile(Scrambled(20_000), { loseEvery: 7 });
    writeFileSync(bench.path, Scrambled(30_000, 1));
    let transfers = 0;
    bench.device.traits.before = ({ service }) => {
        if (service.startsWith('atomic') && ++transfers === 10) void interrupt(bench);
    };
    const run = bench.start(mode);
    expect(await run.end()).toMatchObject({ status: 'cancelled', ...(mode === 'upload' && { done: 'partly' }) });
    // Gives late repeats and timers the time to show themselves. The count must stay at 10, with a
    // single final message.
    await bench.client.run(20_000);
    expect([transfers, run.messages.filter(({ status }) => status !== 'running').length]).toEqual([10, 1]);
    expect([bench.onDisk(), readFileSync(bench.path).equals(Scrambled(30_000, 1))]).toEqual([['saved'], true]);
    expect(bench.client.adapter.IsConnected()).toBe(false);
});

it('refuses a bad start with one sentence, and sends nothing', async () => {
    const bench = await withFile(Scrambled(1));
    const { folder, path } = bench;
    writeFileSync(path, '');
    // Extends the file to one octet above the limit without having to write 16 MB of content.
    truncateSync(path, MAX_UPLOAD_BYTES + 1);
    const cases: [Parameters<typeof bench.start>[0], object, string][] = [
        ['backup', { mode: 'copy' }, 'mode must be'],
        ['backup', { deviceInstance: 4194304 }, 'The device instance must be 0 to 4194303.'],
        ['backup', { password: 'x'.repeat(21) }, 'at most 20 characters'],
        ['backup', { password: '😀'.repeat(20), filePath: 'relative' }, 'Choose where to save the backup.'],
        ['backup', { filePath: folder }, 'is a folder. Choose a file name for the backup.'],
        ['restore', { filePath: join(folder, 'none') }, "Couldn't read the backup file. ENOENT"],
        ['download', { fileInstance: '' }, 'The File object instance must be'],
        ['download', { apduTimeoutMs: null }, 'The request timeout must be 1000 to 60000 milliseconds.'],
        ['download', { chunkBytes: 63 }, 'The chunk size must be 64 to 1400 bytes.'],
        ['download', { chunkBytes: null, requestRetries: 11 }, 'Retries must be 0 to 10.'],
        ['download', { filePath: join(folder, 'none', 'a') }, "doesn't exist."],
        ['download', { filePath: join(path, 'a') }, "The file can't be saved to"],
        ['upload', { filePath: folder }, "isn't a file."],
        ['upload', {}, 'is 16777217 octets; at most 16777216 can be uploaded.'],
    ];
    for (const [mode, fields, reason] of cases) expect(await bench.start(mode, fields).refusal()).toContain(reason);
    expect([bench.client.site.asked(), bench.onDisk()]).toEqual([[], ['saved']]);
});
