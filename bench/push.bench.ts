/*
 * Pushes a set of points again and again through a push loop whose upload is answered with 503,
 * and reports how far resident memory grew and the median time of one push. The points are built
 * once; changed() lays new values and times over them for each push. Memory is read after a
 * collection, before the first push and again while the loop still holds what it kept.
 */
import { loggerObj } from '../src/Common/Host/Logger';
import { PropertyValue } from '../test/Packets';
import { BuildCloudData, type RecordedItem } from '../src/PushToCloud/PushedPoints';
import { MAX_BUFFER, PushLoop } from '../src/PushToCloud/PushLoop';
import { bar, median, type Benchmark } from './Benchmark';

const POINTS = 1000;
const ALLOWED_MB = 200;
const ALLOWED_MS = 100;

/** An outage of some hours: every upload of a thousand points is kept for later. */
const benchmark: Benchmark = async load => {
    const capturedAt = new Date().toISOString();
    let pushes = 0;
    const points = Array.from({ length: POINTS }, (_, index): [string, RecordedItem] => {
        const name = PropertyValue('analog-input', 'object-name', `Room ${index} Temperature`);
        const value = PropertyValue('analog-input', 'present-value', 20 + Math.sin(index));
        const item = {
            77: { PropertyIdentifier: '77', PropertyValue: name },
            85: { PropertyIdentifier: '85', PropertyValue: value },
        };
        // Fifty neighbouring points share a number in the key: index 120 gives 3, and 1000 points
        // use 1 to 20.
        return [`/IP/10.0.0.1:47808/0//${1 + Math.floor(index / 50)}/0/${index}`, { item, capturedAt }];
    });
    /** Each upload has values and times of its own, as in a building. */
    const changed = () =>
        points.map(([key, { item }], index): [string, RecordedItem] => {
            // The counter rises with each point, not with each push, so after one push of 1000
            // points it stands at 1000 and every time lies a millisecond after the one before.
            const _value = (20 + Math.sin(index + ++pushes)).toFixed(3);
            const PropertyValue = { Real: { _value }, lastUpdated: new Date(Date.now() + pushes).toISOString() };
            return [key, { capturedAt, item: { ...item, 85: { PropertyIdentifier: '85', PropertyValue } } }];
        });
    const loop = new PushLoop(
        {
            IsEnabled: () => true,
            GetToken: () => 'token',
            GetData: () => BuildCloudData(changed(), new Map()),
            Upload: () => Promise.resolve(503),
            NoteProblem: () => undefined,
        },
        { ...loggerObj, warn: () => undefined },
    );
    const resident = () => {
        // Exists only when Node runs with --expose-gc; without it nothing is collected and the
        // figure includes garbage.
        globalThis.gc?.();
        return process.memoryUsage.rss() / 1e6;
    };
    const before = resident();
    const times: number[] = [];
    for (let count = 0; count < (load === 'full' ? MAX_BUFFER : 10); count++) {
        const start = performance.now();
        await loop.PushOnce();
        times.push(performance.now() - start);
    }
    const grown = resident() - before;
    loop.Stop(); // which it must live to hear
    return [
        bar('Cloud push: a full retry buffer', grown, 'MB', ALLOWED_MB),
        bar(`Cloud push: putting ${POINTS} points together, median`, median(times), 'ms', ALLOWED_MS),
    ];
};

export default benchmark;
