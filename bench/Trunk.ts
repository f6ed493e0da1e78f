import { frameTypes } from '../src/Platform/MSTPThread/Frame';
import type { Sending } from '../test/bus/Bus';
import { judge } from '../test/bus/Judge';
import { PlayedTrunk } from '../test/bus/PlayedTrunk';
import { Campus } from '../test/site';

/** A played MS/TP trunk in a process of its own: its clock must not wait for the benchmark. */

export interface TrunkLoad {
    baudRate: number;
    devices: number;
    objects: number;
    /** Of every other device. */
    delayMs: number;
}

export interface TrunkFigures {
    outOfTurn: string[];
    /** From the token to our first octet. */
    delays: number[];
    /** Of ours, those sent again included. */
    requests: number;
    /** In those of our turns that had any. */
    requestsPerTurn: number;
}

const OURS = 64;
const RECOVERY_MS = 100;

function countRequests(log: readonly Sending[]): Pick<TrunkFigures, 'requests' | 'requestsPerTurn'> {
    const turns = [0];
    for (const { from, octets } of log) {
        if (from === 'ours' && octets[2] === frameTypes.token) turns.push(0);
        if (from === 'ours' && octets[2] === frameTypes.dataExpectingReply) turns[turns.length - 1]!++;
    }
    const used = turns.filter(Boolean);
    const requests = used.reduce((sum, count) => sum + count, 0);
    return { requests, requestsPerTurn: requests / used.length };
}

const { baudRate, devices, objects, delayMs } = JSON.parse(process.argv[2]!) as TrunkLoad;
const played = Campus({ devices, objects }).map((device, index) => [index + 1, { ...device, delayMs: (index % 2) * delayMs }]);
const trunk = await new PlayedTrunk({ baudRate, devices: Object.fromEntries(played) }).open();
process.send!(trunk.startOptions({ MSTPAddress: OURS, maxMaster: 127, recordWiresharkLog: true }));
process.on('disconnect', () => void trunk.close().finally(() => process.exit(0)));
process.on('message', () => {
    const { outOfTurn, delays } = judge(trunk.bus.log, OURS, baudRate);
    // What this process plays late meets what the line says in time.
    const isOwnFault = (at: number) => trunk.clock.stalls.some(stall => Math.abs(stall - at) < RECOVERY_MS);
    const figures: TrunkFigures = {
        outOfTurn: outOfTurn.filter(({ at }) => !isOwnFault(at)).map(({ at, text }) => `${at.toFixed(1)} ms: ${text}`),
        delays,
        ...countRequests(trunk.bus.log),
    };
    process.send!(figures);
});
