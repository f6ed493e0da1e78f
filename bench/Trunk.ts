import { constants, setPriority } from 'node:os';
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
setPriority(constants.priority.PRIORITY_HIGHEST);
// It never sleeps: waking up would take as long as what is measured.
const stayAwake = () => void setImmediate(stayAwake);
stayAwake();
const trunk = await new PlayedTrunk({ baudRate, devices: Object.fromEntries(played) }).open();
process.send!(trunk.startOptions({ MSTPAddress: OURS, maxMaster: 127, recordWiresharkLog: true }));
process.on('disconnect', () => void trunk.close().finally(() => process.exit(0)));
process.on('message', () => {
    const { outOfTurn, delays } = judge(trunk.bus.log, OURS, baudRate);
    const figures: TrunkFigures = {
        // What this process plays late meets what the line says in time.
        outOfTurn: outOfTurn.filter(({ at }) => !trunk.clock.hasStalled(at)).map(({ text }) => text),
        delays,
        ...countRequests(trunk.bus.log),
    };
    process.send!(figures);
});
