import type { Benchmark } from './Benchmark';

const files = import.meta.glob<{ default: Benchmark }>('./*.bench.ts');
const asked = process.argv.slice(2).filter(argument => !argument.startsWith('--'));
const load = process.argv.includes('--small') ? 'small' : 'full';

for (const [file, open] of Object.entries(files)) {
    if (asked.length > 0 && !asked.some(name => file.includes(name))) continue;
    for (const { name, figure, unit, ratio, yardstick } of await (await open()).default(load)) {
        const shown = figure >= 100 ? Math.round(figure).toLocaleString('en') : figure.toPrecision(3);
        console.log(`${name}: ${shown} ${unit}${ratio === undefined ? '' : `, ${ratio.toFixed(2)} x ${yardstick}`}`);
    }
}
