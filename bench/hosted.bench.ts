/*
 * Measures what a BACnet stack pays for hosting many idle devices, and what full trend logs cost
 * in memory and reading time. `linked` replaces the network with a plain object: a measurement
 * puts a request into `next`, ticks until the stack has no more to do, then looks at `sent` or
 * `last`. Results go to `bar` with a limit, either a fixed number or one derived from a yardstick
 * timed in the same rounds.
 */
import { OBJECT_TYPE, PROPERTY } from '../src/Enumerations/Identifiers';
import { CreateBACnetStack, type BACnetStack } from '../src/Platform/BACnetStack';
import { encodeApplicationValue } from '../src/Platform/BACnetStack/Codec/ApplicationValue';
import { decode, encode } from '../src/Platform/BACnetStack/Codec/Type';
import { confirmedServices } from '../src/Platform/BACnetStack/Messages/Services';
import { HostedTable } from '../src/Platform/BACnetStack/Server/testing/HostedTable';
import { frameWith } from '../src/Platform/BACnetStack/testing/Frames';
import { bar, median, type BenchmarkLoad, type BenchmarkResult } from './Benchmark';

const [OURS, NETWORK, FIRST] = [1, 900, 1000];
const { ANALOG_VALUE, SCHEDULE, TREND_LOG } = OBJECT_TYPE;
const { LOG_BUFFER, PRESENT_VALUE } = PROPERTY;
const [LOGS, ALARMS] = [5, 5];
const READ_RANGE = 35;
/** Of a full log. */
const RECORDS = 10_000;
/** Octets of the link and of the Complex-ACK before its parameters. */
const ACK_HEADER = 9;
const PEER = Buffer.from('c0000202bac0', 'hex');
const ALWAYS = [0, 255, 255, 0, 255, 255] as const;

/** A layer whose link hands over one frame at a time, and whose clock stands still. */
function linked() {
    const stack = CreateBACnetStack();
    const link = { next: undefined as Uint8Array | undefined, sent: 0, last: Buffer.alloc(0) as Buffer };
    stack.RegisterCallbackSystemTime(() => 1_750_000_000);
    stack.RegisterCallbackOwnAddress(() => Buffer.from('c0000201bac0', 'hex'));
    stack.RegisterCallbackSendMessage((frame: Buffer, length: number) => {
        link.sent++;
        link.last = frame;
        return length;
    });
    stack.RegisterCallbackRecvMessage(
        (
            frame: Buffer,
            _size: number,
            source: Buffer,
            length: Buffer,
            _to: Buffer,
            _toLength: Buffer,
            _most: number,
            port: Buffer,
        ) => {
            // The frame is cleared before it is handed over, so the stack gets it once and the
            // next call reports 0 octets. Otherwise a loop of `Tick` would be fed the same request
            // again and again.
            const { next } = link;
            if (!next) return 0;
            link.next = undefined;
            frame.set(next);
            length[0] = PEER.copy(source);
            port.writeUInt32LE(56);
            return next.length;
        },
    );
    return { stack, link };
}

/** A device as a template makes it: values with alarms, a Schedule that writes one of them, and logs. */
function furnish(stack: BACnetStack, device: number): void {
    stack.AddNotificationClassObject(device, 1, 3, 3, 3, false, false, false);
    // Values and logs are numbered alike, so log 3 records ANALOG_VALUE 3. LOGS must not exceed
    // ALARMS, or a log would point at a value that is not added here.
    for (let value = 1; value <= ALARMS; value++) {
        stack.AddObject(device, ANALOG_VALUE, value);
        stack.SetPropertyWritable(device, ANALOG_VALUE, value, PRESENT_VALUE, true);
        stack.SetAlarmsAndEventsForObjectEnabled(device, ANALOG_VALUE, value, 1, 0, true, true, true, true, true);
        stack.SetIntrinsicOutOfRangeAlgorithm(device, ANALOG_VALUE, value, 0, 100, 1, true, true, 10, false, 0, true);
    }
    stack.AddObject(device, SCHEDULE, 1);
    stack.AddScheduleObject(device, 1);
    stack.SetScheduleDefault(device, 1, 4, 0, 21.5);
    stack.SetScheduleEffectivePeriod(device, 1, ...ALWAYS);
    stack.AddScheduleObjectPropertyReference(device, 1, 4194303, ANALOG_VALUE, 1, PRESENT_VALUE, false, 0);
    for (let log = 1; log <= LOGS; log++) {
        stack.AddTrendLogObject(device, log, ANALOG_VALUE, log, PRESENT_VALUE, false, 0, 1000, false, 0);
        stack.SetTrendLogTypeToPolled(device, TREND_LOG, log, true, false, 6000);
    }
}

/** Nanoseconds that one call takes. */
function time(times: number, run: () => unknown): number {
    // 20,000 calls in 40 ms give 40 * 1e6 / 20,000 = 2000 ns. The cost of the loop itself is
    // included.
    const start = performance.now();
    for (let count = 0; count < times; count++) run();
    return ((performance.now() - start) * 1e6) / times;
}

/**
 * Returns two medians, not their quotient. Both functions are timed in each of nine rounds, so a
 * slow spell of the machine tends to touch both, and the median drops single outliers.
 */
function ratioOf(times: number, run: () => unknown, yardstick: () => unknown): [figure: number, yardstick: number] {
    const rounds = Array.from({ length: 9 }, () => [time(times, run), time(times, yardstick)] as const);
    return [median(rounds.map(([figure]) => figure)), median(rounds.map(([, beside]) => beside))];
}

/**
 * Segmented responses are refused, so an answer has to fit into one frame. That is why a long log
 * comes in pages.
 */
const header = {
    kind: 'confirmedRequest',
    invokeId: 1,
    segmentedResponseAccepted: false,
    maxSegments: 0,
    maxApdu: 5,
} as const;

/**
 * RECORDS is both the size of the log and the number inserted. `readAll` counts up to the same
 * number, so a refused record must stop the run rather than leave a shorter log.
 */
function addFullLog(stack: BACnetStack, log: number): void {
    const flags = encodeApplicationValue({ datatype: 8, value: [false, false, false, false] });
    stack.AddTrendLogObject(OURS, log, ANALOG_VALUE, 1, PRESENT_VALUE, false, 0, RECORDS, false, 0);
    for (let record = 0; record < RECORDS; record++) {
        // As `ReadTrendLogRecord` gives a REAL.
        const datum = Buffer.of(0x2c, 0x42, 0x91, 0, record & 255);
        const time = 175_000_000_000n + BigInt(record * 1000);
        const isTaken = stack.InsertTrendLogRecord(OURS, log, time, 2, datum, datum.length, flags, flags.length);
        if (!isTaken) throw new Error('A record was not taken.');
    }
}

/** Megabytes in use. */
function memory(): number {
    // `gc` exists only when Node runs with `--expose-gc`; without it, garbage is counted too.
    // Contents of buffers lie outside the V8 heap, so they are added separately.
    globalThis.gc?.();
    const { heapUsed, arrayBuffers } = process.memoryUsage();
    return (heapUsed + arrayBuffers) / 1e6;
}

/** What full logs take, and how long a peer reads one of them. */
function measureLogs(load: BenchmarkLoad): BenchmarkResult[] {
    const [logs, rounds] = load === 'full' ? [100, 7] : [1, 1];
    const { choice, request, ack } = confirmedServices.readRange;
    const { stack, link } = linked();
    stack.AddDevice(OURS);
    stack.SetServiceEnabled(OURS, READ_RANGE, true);
    const before = memory();
    for (let log = 0; log < logs; log++) addFullLog(stack, log);
    const used = memory() - before;

    const readAll = () => {
        // Positions start at 1, and each request asks for all RECORDS although the answer holds
        // only what fits. If a first page brings 50 items, `read` becomes 50 and the next request
        // starts at 51.
        for (let read = 0; read < RECORDS;) {
            const range = { byPosition: { referenceIndex: read + 1, count: RECORDS } };
            const log = { objectIdentifier: { type: TREND_LOG, instance: 0 }, propertyIdentifier: LOG_BUFFER, range };
            link.next = frameWith({ ...header, service: choice }, encode(request, log)).octets;
            while (stack.Tick());
            read += decode(ack, link.last.subarray(ACK_HEADER)).itemCount;
        }
    };
    const paging = median(Array.from({ length: rounds }, () => time(1, readAll) / 1e6));
    return [
        bar(`A log of ${RECORDS} records read page by page`, paging, 'ms', 300),
        bar(`${logs * RECORDS} log records`, used, 'MB', 100),
    ];
}

/** Many hosted devices that have nothing to do, and reads of one of them beside reads of our own. */
export default function measureHosted(load: BenchmarkLoad): BenchmarkResult[] {
    const [devices, times] = load === 'full' ? [200, 20_000] : [5, 100];
    const { stack, link } = linked();
    new HostedTable({ [`${ANALOG_VALUE},1`]: { [PRESENT_VALUE]: 21.5 } }, stack);
    stack.AddDevice(OURS);
    stack.AddVirtualNetwork(OURS, NETWORK, 60);
    furnish(stack, OURS);
    for (let device = FIRST; device < FIRST + devices; device++) {
        stack.AddDeviceToVirtualNetwork(device, NETWORK);
        furnish(stack, device);
    }
    // Work left over from the setup is done here, so that it does not count as idle time below.
    while (stack.Tick());

    // A stack without devices gives the yardstick: a tick with all the idle devices may take up to
    // twice as long.
    const empty = linked().stack;
    const [idle, emptyIdle] = ratioOf(
        times * 10,
        () => stack.Tick(),
        () => empty.Tick(),
    );

    const read = Buffer.from('0c008000011955', 'hex');
    const direct = frameWith({ ...header, service: 12 }, read).octets;
    // The same frame with the network and address of a device behind ours.
    const routed = Buffer.concat([direct.subarray(0, 5), Buffer.of(0x24, 0x03, 0x84, 2, 0x03, 0xe9, 0xff), direct.subarray(6)]);
    // Seven octets replace one, so the frame is 6 longer and its length field has to be written
    // again. In the inserted part 0x0384 is 900, NETWORK, and 0x03e9 is 1001, the second device
    // made above.
    routed.writeUInt16BE(routed.length, 2);
    // Exactly one frame must go out for each read. None means no answer, and more would mean that
    // the timing includes other traffic.
    const ask = (frame: Uint8Array) => () => {
        link.next = frame;
        const before = link.sent;
        while (stack.Tick());
        if (link.sent !== before + 1) throw new Error('A read was not answered.');
    };
    // Dividing by 0.8 allows a quarter more: if our own read takes 8000 ns, the routed one may
    // take 10,000.
    const [behind, own] = ratioOf(times, ask(routed), ask(direct));
    return [
        bar(`Tick of ${devices} idle devices`, idle, 'ns', emptyIdle * 2),
        bar('Read of a device behind ours', behind, 'ns', own / 0.8),
        ...measureLogs(load),
    ];
}
