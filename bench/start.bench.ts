/*
 * Measures how long the program takes from its launch to its log line about a complete startup,
 * and from SIGTERM to its end. Each run gets a namespace and a home of its own, while all runs
 * share one virtual display with a window manager. Runs without services alternate with runs whose
 * services never answer, so a drift in the computer's speed touches both groups, and medians of
 * the two are reported.
 */
import { join } from 'node:path';
import { startDisplay } from '../scripts/display.mjs';
import { Namespace } from '../test/program/Namespace';
import { canIsolate, Home, RunningProgram } from '../test/program/RunningProgram';
import { Services } from '../test/program/Services';
import { bar, median, type Benchmark } from './Benchmark';

const ALLOWED_START_S = 3;
const ALLOWED_LONGER_MS = 1500;

async function startAndClose(display: string, withSilentServices: boolean): Promise<{ start: number; close: number }> {
    const [namespace, home] = [await Namespace.open(), new Home()];
    const services = withSilentServices ? await Services.open(join(home.folder, 'services'), namespace.listen) : undefined;
    if (services) services.otherwise = { silent: true };
    // The services' variables are spread last and win over the others; without services, spreading
    // undefined adds nothing.
    const environment = { DISPLAY: display, SHELL_HEADLESS: undefined, ...services?.environment };
    const started = performance.now();
    const program = new RunningProgram(namespace, home, environment, join('scripts', 'start.mjs'));
    try {
        await program.logged('Startup complete');
        const shown = performance.now();
        process.kill(program.id, 'SIGTERM');
        await program.ended;
        // Both figures are in seconds: a start of 2400 ms becomes 2.4.
        return { start: (shown - started) / 1000, close: (performance.now() - shown) / 1000 };
    } finally {
        // This also runs when the log line never comes and the wait throws, so neither the program
        // nor the services outlive a failed run.
        program.end();
        services?.close();
    }
}

/** From the command to the main window before the user's eyes, and from a signal to the end. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const display = await startDisplay({ windowManager: true });
    type Times = Awaited<ReturnType<typeof startAndClose>>;
    const [alone, silent]: [Times[], Times[]] = [[], []];
    for (let run = 0; run < (load === 'full' ? 7 : 1); run++) {
        alone.push(await startAndClose(display.name, false));
        silent.push(await startAndClose(display.name, true));
    }
    display.stop();
    const medianOf = (runs: Times[], time: keyof Times) => median(runs.map(run => run[time]));
    return [
        bar('Command to main window shown', medianOf(alone, 'start'), 's', ALLOWED_START_S),
        bar('The same while all services are silent', medianOf(silent, 'start'), 's', ALLOWED_START_S),
        bar(
            'Close while all services are silent, longer by',
            1000 * (medianOf(silent, 'close') - medianOf(alone, 'close')),
            'ms',
            ALLOWED_LONGER_MS,
        ),
    ];
};

export default benchmark;
