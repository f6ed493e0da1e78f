/*
 * Measures what a BACnet/SC hub costs. First an adapter in this process joins and leaves a local
 * hub many times, which gives the time to join and what each round leaves in memory or open; this
 * needs no isolation. Then, where isolation is possible, the real program scans the same site
 * twice, on BACnet/IP and behind two hubs, and the first scan is the yardstick for the second.
 * Resources left open or replies missing behind the hubs throw.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { AdapterOnStack } from '../src/BACnetClient/networking/sc/testing/OnStack';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { ScanEnded, StartFullScan } from '../test/program/Scanning';
import { until } from '../test/shell/Parts';
import { Campus, CertificateAuthority, PlayedHub } from '../test/site';
import { bar, median, type Benchmark } from './Benchmark';
import { watchPage, workDuring } from './UserAtWork';

const OBJECTS = 50;

/** Scans. Behind hubs it throws unless every read is answered, and tells how long the change to the other one takes. */
async function scan(devices: number, hubs: boolean) {
    const requests = devices * OBJECTS;
    const program = await Driver.start({ devices: Campus({ devices, objects: OBJECTS }), hubs });
    try {
        // The watcher has to be in the page before the scan, as the first and last reply are taken
        // from its notes.
        await program.main.evaluate(watchPage, requests);
        await StartFullScan(program);
        await program.main.getByText('Step 3 of 3').waitFor({ timeout: 120_000 });
        const { replies, firstReply, lastReply, clicks } = await workDuring(program, ScanEnded(program));
        if (hubs && replies !== requests) throw new Error(`${replies} replies of ${requests} reached the page.`);
        const start = performance.now();
        // The primary hub dies only after the scan, so the change does not slow the replies.
        // Without hubs nothing happens here, and the time for the change is next to zero and not
        // used.
        program.hubs?.primary.die();
        if (program.hubs) await until('the other hub is joined', () => program.hubs!.failover.nodes.size > 0);
        // These values are worked out before the program is ended below, so its shutdown is not
        // part of the change.
        return {
            seconds: (lastReply - firstReply) / 1000,
            slowestClick: Math.max(0, ...clicks),
            change: (performance.now() - start) / 1000,
        };
    } finally {
        await program.end();
    }
}

/** Joins a hub and leaves it, or is left by it, again and again: what a round leaves behind would add up. */
async function rejoin(rounds: number) {
    // Holds the certificates and keys of this run, and is removed at the end.
    const folder = mkdtempSync(join(tmpdir(), 'bench-hub-'));
    const authority = new CertificateAuthority(folder);
    const own = authority.issue('Brindor');
    const hub = new PlayedHub({ host: '127.0.0.1' }, { ...authority.issue('Hub'), authority: authority.certificate });
    await hub.start();
    const nothing = () => undefined;
    const { adapter, end } = AdapterOnStack({ Send: () => true, ActivityLogMessage: nothing, StatsIncrement: nothing });
    const times: number[] = [];
    async function repeat(count: number) {
        for (let round = 0; round < count; round++) {
            const start = performance.now();
            await adapter.Connect({
                primaryHub: hub.uri,
                caCertificateFile: authority.certificate,
                clientCertificateFile: own.certificate,
                clientPrivateKeyFile: own.key,
            });
            times.push(performance.now() - start);
            // In odd rounds the hub goes first and the adapter has to clean up a lost connection;
            // in even rounds the adapter leaves by itself. The hub is started again after an odd
            // round, or the next Connect would find nobody.
            if (round % 2) hub.die();
            await adapter.Disconnect();
            if (round % 2) await hub.start();
        }
        await sleep(1500); // longer than any socket may take to close
        globalThis.gc?.();
        // Node lists here what keeps its event loop alive, such as sockets and timers, so a rising
        // count shows what was not closed.
        return { heap: process.memoryUsage().heapUsed, open: process.getActiveResourcesInfo().length };
    }
    // The first rounds load and compile what all later ones use.
    const before = await repeat(50);
    const after = await repeat(rounds);
    await end();
    // The last round has an odd index, as the counts are even, so the hub is running again and has
    // to be stopped.
    hub.die();
    rmSync(folder, { recursive: true });
    // Growth is counted from the end of the first 50 rounds: 400,000 bytes over 200 rounds are 2
    // kB each. The median includes those first rounds.
    return { join: median(times), open: after.open - before.open, grown: (after.heap - before.heap) / rounds / 1000 };
}

/** The same site on BACnet/IP and behind a hub of BACnet/SC. */
const benchmark: Benchmark = async load => {
    const rounds = load === 'small' ? 50 : 200;
    const joining = await rejoin(rounds);
    // Even one more than after the first rounds fails; fewer is no error.
    if (joining.open > 0) throw new Error(`${rounds} reconnects leave ${joining.open} sockets or timers.`);
    const results = [
        bar('Join a hub', joining.join, 'ms', 500),
        bar(`Memory that each of ${rounds} reconnects leaves`, joining.grown, 'kB', 5),
    ];
    if (!canIsolate) return results;
    const devices = load === 'small' ? 20 : 1000;
    // The scans follow each other, so neither takes computing time from the other.
    const onIp = await scan(devices, false);
    const { seconds, slowestClick, change } = await scan(devices, true);
    return [
        ...results,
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
