/*
 * Runs one after another the benchmarks whose file name contains a word from the command line, or
 * all if none is given, and prints a line per result. Only the chosen modules are loaded, and
 * --small asks them for a light load.
 */
import type { Benchmark } from './Benchmark';

const files = import.meta.glob<{ default: Benchmark }>('./*.bench.ts');
const asked = process.argv.slice(2).filter(argument => !argument.startsWith('--'));
const load = process.argv.includes('--small') ? 'small' : 'full';

const chosen = Object.entries(files).filter(([file]) => asked.length === 0 || asked.some(name => file.includes(name)));
if (chosen.length === 0) {
    console.error(`No benchmark is called ${asked.join(' or ')}. There are: ${Object.keys(files).join(', ')}`);
    process.exitCode = 1;
}
for (const [, open] of chosen) {
    for (const { name, figure, unit, ratio, yardstick } of await (await open()).default(load)) {
        // 1234.5 is shown as 1,235 and 0.01234 as 0.0123.
        const shown = figure >= 100 ? Math.round(figure).toLocaleString('en') : figure.toPrecision(3);
        console.log(`${name}: ${shown} ${unit}${ratio === undefined ? '' : `, ${ratio.toFixed(2)} x ${yardstick}`}`);
    }
}
