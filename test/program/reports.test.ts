/*
 * Scans simulated sites, has the program write its reports and reads the files back from disk. The
 * first test adds a device whose names are hard on CSV, paths and spreadsheets, and compares each
 * table with the objects that the site was built from. The second reaches the reports by two other
 * ways, and before that makes an export fail on a full disk. In both, the scan has to end before
 * anything is reported.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram } from '.';
import { ReadCsv } from '../ReadCsv';
import { until } from '../shell/Parts';
import { SmallBuilding } from '../site';
import { Analog } from '../site/Buildings';
import { ReportsWritten } from './Reporting';
import { ScanEnded, StartFullScan } from './Scanning';

/**
 * Contains the separators of both table formats, quotes, line breaks, other scripts and the start
 * of a formula. Each of them must come back from the files unchanged.
 */
const NAMES = ['Zone, north', 'The "big" one', 'a;b', 'two\r\nlines', 'cut\rshort', '送风温度', 'Температура', '"=HYPERLINK(1)"'];
/**
 * The values -0.5, -1.5, -2.5 and so on tell the objects apart. The device's name holds path
 * steps, yet its file has to land in the report folder, where it is looked for by the prefix
 * "77-".
 */
const odd = {
    instance: 77,
    name: '../../Außen',
    objects: NAMES.map((name, index) => Analog(`analog-input ${index}`, name, -index - 0.5, 'luxes')),
};

it.runIf(canIsolate)(
    'reports every object of a scanned site once, with its values, in files that read back',
    async () => {
        const devices = [...SmallBuilding(), odd];
        const program = await StartProgram({ devices });
        const { main } = program;
        await StartFullScan(program);
        await ScanEnded(program);
        await main.getByRole('button', { name: 'Report', exact: true }).click();
        const folder = await ReportsWritten(program);
        await main.getByText('The reports were saved to').first().waitFor();

        const files = readdirSync(folder);
        const read = (start: string) =>
            readFileSync(
                join(
                    folder,
                    files.find(name => name.startsWith(start))!,
                ),
                'utf8',
            );
        // The first rows of this table are a preamble and not objects, as are those of the points
        // map below.
        const list = ReadCsv(read('object-list')).slice(4);
        const ede = ReadCsv(read('ede'), ';');
        const points = ReadCsv(read('VQ_points-map')).slice(6);
        // Reduces each table to its distinct row widths. A name with a badly quoted comma would
        // give the object list [9, 10] instead of [9].
        expect([list, ede, points].map(rows => [...new Set(rows.map(row => row.length))])).toEqual([[9], [17], [5]]);
        // This file holds several tables with blank lines between them. Each may have its own
        // width, but the rows below a table's heading must agree.
        for (const table of read('vq-config')
            .split('\n\n')
            .filter(block => !block.startsWith('//')))
            expect(
                new Set(
                    ReadCsv(table)
                        .slice(1)
                        .map(row => row.length),
                ).size,
            ).toBe(1);

        const markdown = read('reports.md');
        for (const { instance, objects = [] } of devices) {
            // Type 8 is the device object itself, which the site's list of objects does not
            // contain. Both sides are sorted, because only the set of names matters, and a
            // duplicate would still show.
            const listed = list.filter(row => row[4] === `${instance}` && row[5] !== '8').map(row => row[7]);
            expect(listed.sort()).toEqual(objects.map(object => object.name).sort());
            expect(ede.filter(row => row[1] === `${instance}`)).toHaveLength(objects.length + 1);
            // The text before the first object's heading is a piece too, so a device with 8
            // objects gives 9 pieces.
            expect(markdown.split(`#### Device: ${instance} `)[1]!.split('\n#### ')[0]!.split('\n##### ')).toHaveLength(
                objects.length + 1,
            );
            expect(files.filter(name => name.startsWith(`${instance}-`))).toHaveLength(1);
        }
        expect(new Set(ede.map(row => row[0])).size).toBe(ede.length);
        // Type 0 is analog input, and 37 is the BACnet number of the unit luxes.
        expect(ede.filter(row => row[1] === '77' && row[3] === '0').map(row => [row[6], row[14]])).toEqual(
            NAMES.map((_, index) => [`${-index - 0.5}`, '37']),
        );
        expect(markdown).toContain('- **Priority Array (87):** 8: 80.0 | 16: 62.0');
        expect(Object.keys(JSON.parse(read('reports.json')) as object)).toHaveLength(list.length);
        expect(files).not.toContain('INCOMPLETE.txt');
        expect(program.consoleProblems).toEqual([]);
    },
    180_000,
);

it.runIf(canIsolate)(
    "reports from the scan's notice and from the menu, and shows an export that met a full disk",
    async () => {
        const program = await StartProgram();
        const { main } = program;
        // Opens the first menu and goes down `place` entries: 1 is the export of the database and
        // 2 the reports.
        const chooseInFileMenu = async (place: number) => {
            for (const key of ['F10', ...Array<string>(place).fill('ArrowDown'), 'Enter']) await main.keyboard.press(key);
        };
        await StartFullScan(program);
        await ScanEnded(program);

        const path = program.file('database.json');
        // Everything written to /dev/full fails for lack of space. The link has the name of the
        // temporary file that the program writes before the real one, so the export fails and
        // `path` must never appear.
        symlinkSync('/dev/full', `${path}.${program.process.id}.tmp`);
        program.dialogs.answer(path);
        await chooseInFileMenu(1);
        await main.getByText(`The program can't write to ${path}: the disk is full.`).waitFor();
        expect(existsSync(path)).toBe(false);

        await main.getByRole('button', { name: 'Generate reports' }).click();
        const markdown = readFileSync(join(await ReportsWritten(program), 'reports.md'), 'utf8');
        expect(markdown).toMatch(/Weekly Schedule \(123\):\*\* Monday: [\d:.]+ → \S+, .* \| Sunday: /);
        await chooseInFileMenu(2);
        // Counts the successes in the whole log, so the run started from the notice is the first
        // of the two. Without any match the result is null, which also keeps the wait going.
        await until('the second run is done', () => program.log().match(/Generating Reports Success/g)?.length === 2);
        expect(readdirSync(join(program.documents, 'reports'))).toHaveLength(2);
    },
    180_000,
);
