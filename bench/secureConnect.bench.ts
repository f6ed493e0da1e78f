import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { ScanEnded, StartFullScan } from '../test/program/Scanning';
import { until } from '../test/shell/Parts';
import { Campus } from '../test/site';
import { bar, type Benchmark } from './Benchmark';
import { watchPage, workDuring } from './UserAtWork';

const OBJECTS = 50;

/** Scans, and throws unless every read is answered. Behind hubs it is told how long the change to the other one takes. */
async function scan(devices: number, hubs: boolean) {
    const requests = devices * OBJECTS;
    const program = await Driver.start({ devices: Campus({ devices, objects: OBJECTS }), hubs });
    try {
        await program.main.evaluate(watchPage, requests);
        await StartFullScan(program);
        await program.main.getByText('Step 3 of 3').waitFor({ timeout: 120_000 });
        const { replies, firstReply, lastReply, clicks } = await workDuring(program, ScanEnded(program));
        if (replies !== requests) throw new Error(`${replies} replies of ${requests} reached the page.`);
        const start = performance.now();
        program.hubs?.primary.die();
        if (program.hubs) await until('the other hub is joined', () => program.hubs!.failover.nodes.size > 0);
        return {
            seconds: (lastReply - firstReply) / 1000,
            slowestClick: Math.max(0, ...clicks),
            change: (performance.now() - start) / 1000,
        };
    } finally {
        await program.end();
    }
}

/** The same site on BACnet/IP and behind a hub of BACnet/SC. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const devices = load === 'small' ? 20 : 1000;
    const onIp = await scan(devices, false);
    const { seconds, slowestClick, change } = await scan(devices, true);
    return [
        {
            name: `Scan through a hub, ${devices * OBJECTS} reads, none lost`,
            figure: seconds,
            unit: 's',
            ratio: seconds / onIp.seconds,
            yardstick: 'the same on BACnet/IP',
        },
        bar('Scan through a hub: click to next frame, worst', slowestClick, 'ms', 100),
        bar('Change to the other hub', change, 's', 1),
    ];
};

export default benchmark;
