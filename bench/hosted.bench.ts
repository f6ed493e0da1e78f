import { CreateBACnetStack, type BACnetStack } from '../src/Platform/BACnetStack';
import { HostedTable } from '../src/Platform/BACnetStack/Server/testing/HostedTable';
import { frameWith } from '../src/Platform/BACnetStack/testing/Frames';
import { bar, median, type BenchmarkLoad, type BenchmarkResult } from './Benchmark';

const [OURS, NETWORK, FIRST] = [1, 900, 1000];
const [ANALOG_VALUE, SCHEDULE, TREND_LOG] = [2, 17, 20];
const PRESENT_VALUE = 85;
const [LOGS, ALARMS] = [5, 5];
const PEER = Buffer.from('c0000202bac0', 'hex');
const ALWAYS = [0, 255, 255, 0, 255, 255] as const;

/** A layer whose link hands it what `waiting` gives, and whose clock stands still. */
function linked(waiting: () => Uint8Array | undefined = () => undefined) {
    const stack = CreateBACnetStack();
    const link = { sent: 0 };
    stack.RegisterCallbackSystemTime(() => 1_750_000_000);
    stack.RegisterCallbackOwnAddress(() => Buffer.from('c0000201bac0', 'hex'));
    stack.RegisterCallbackSendMessage((_frame: Buffer, length: number) => (link.sent++, length));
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
            const next = waiting();
            if (!next) return 0;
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
    const built = [stack.AddNotificationClassObject(device, 1, 3, 3, 3, false, false, false)];
    for (let value = 1; value <= ALARMS; value++) {
        built.push(
            stack.AddObject(device, ANALOG_VALUE, value),
            stack.SetPropertyWritable(device, ANALOG_VALUE, value, PRESENT_VALUE, true),
            stack.SetAlarmsAndEventsForObjectEnabled(device, ANALOG_VALUE, value, 1, 0, true, true, true, true, true),
            stack.SetIntrinsicOutOfRangeAlgorithm(device, ANALOG_VALUE, value, 0, 100, 1, true, true, 10, false, 0, true),
        );
    }
    built.push(
        stack.AddObject(device, SCHEDULE, 1),
        stack.AddScheduleObject(device, 1),
        stack.SetScheduleDefault(device, 1, 4, 0, 21.5),
        stack.SetScheduleEffectivePeriod(device, 1, ...ALWAYS),
        stack.AddScheduleObjectPropertyReference(device, 1, 4194303, ANALOG_VALUE, 1, PRESENT_VALUE, false, 0),
    );
    for (let log = 1; log <= LOGS; log++) {
        built.push(
            stack.AddTrendLogObject(device, log, ANALOG_VALUE, log, PRESENT_VALUE, false, 0, 1000, false, 0),
            stack.SetTrendLogTypeToPolled(device, TREND_LOG, log, true, false, 6000),
        );
    }
    if (built.includes(false)) throw new Error(`Call ${built.indexOf(false)} for device ${device} was refused.`);
}

/** Nanoseconds that one call takes. */
function time(times: number, run: () => unknown): number {
    const start = performance.now();
    for (let count = 0; count < times; count++) run();
    return ((performance.now() - start) * 1e6) / times;
}

function ratioOf(times: number, run: () => unknown, yardstick: () => unknown): [figure: number, yardstick: number] {
    const rounds = Array.from({ length: 9 }, () => [time(times, run), time(times, yardstick)] as const);
    return [median(rounds.map(([figure]) => figure)), median(rounds.map(([, beside]) => beside))];
}

/** Many hosted devices that have nothing to do, and reads of one of them beside reads of our own. */
export default function measureHosted(load: BenchmarkLoad): BenchmarkResult[] {
    const [devices, times] = load === 'full' ? [200, 20_000] : [5, 100];
    let next: Uint8Array | undefined;
    const { stack, link } = linked(() => {
        const frame = next;
        next = undefined;
        return frame;
    });
    new HostedTable({ [`${ANALOG_VALUE},1`]: { [PRESENT_VALUE]: 21.5 } }, stack);
    stack.AddDevice(OURS);
    stack.AddVirtualNetwork(OURS, NETWORK, 60);
    furnish(stack, OURS);
    for (let device = FIRST; device < FIRST + devices; device++) {
        stack.AddDeviceToVirtualNetwork(device, NETWORK);
        furnish(stack, device);
    }
    while (stack.Tick());

    const empty = linked().stack;
    const [idle, emptyIdle] = ratioOf(
        times * 10,
        () => stack.Tick(),
        () => empty.Tick(),
    );

    const read = Buffer.from('0c008000011955', 'hex');
    const header = {
        kind: 'confirmedRequest',
        service: 12,
        invokeId: 1,
        segmentedResponseAccepted: false,
        maxSegments: 0,
        maxApdu: 5,
    } as const;
    const direct = frameWith(header, read).octets;
    // The same frame with the network and address of a device behind ours.
    const routed = Buffer.concat([direct.subarray(0, 5), Buffer.of(0x24, 0x03, 0x84, 2, 0x03, 0xe9, 0xff), direct.subarray(6)]);
    routed.writeUInt16BE(routed.length, 2);
    const ask = (frame: Uint8Array) => () => {
        next = frame;
        const before = link.sent;
        while (stack.Tick());
        if (link.sent !== before + 1) throw new Error('A read was not answered.');
    };
    const [behind, own] = ratioOf(times, ask(routed), ask(direct));
    return [
        bar(`Tick of ${devices} idle devices`, idle, 'ns', emptyIdle * 2),
        bar('Read of a device behind ours', behind, 'ns', own / 0.8),
    ];
}
