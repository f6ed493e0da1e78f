import { join } from 'node:path';
import { startDisplay } from '../scripts/display.mjs';
import { canIsolate, RunningProgram } from '../test/program/RunningProgram';
import type { Benchmark } from './Benchmark';

const ALLOWED_S = 3;

/** From the command to the main window before the user's eyes. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const display = await startDisplay({ windowManager: true });
    const times: number[] = [];
    for (let run = 0; run < (load === 'full' ? 9 : 1); run++) {
        const start = performance.now();
        const environment = { DISPLAY: display.name, SHELL_HEADLESS: undefined };
        const program = await RunningProgram.start(environment, join('scripts', 'start.mjs'));
        await program.logged('Startup complete');
        times.push((performance.now() - start) / 1000);
        process.kill(program.id, 'SIGTERM');
        await program.ended;
        program.end();
    }
    display.stop();
    const median = times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
    const yardstick = `the ${ALLOWED_S} s allowed`;
    return [{ name: 'Command to main window shown', figure: median, unit: 's', ratio: median / ALLOWED_S, yardstick }];
};

export default benchmark;
