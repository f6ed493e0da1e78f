/*
 * Runs full scans against sites where something is missing and checks what the user is told. In
 * the first, devices make themselves known and then stop answering, while the others still have to
 * reach the export complete. In the second, the computer has no route for broadcasts.
 */
import { expect, it } from 'vitest';
import { TextOf } from '../../src/Common/Packet';
import { canIsolate, StartProgram } from '.';
import { Campus } from '../site';
import { ExportDatabase, ExportedEntries, ScanEnded, StartFullScan } from './Scanning';

it.runIf(canIsolate)(
    'scans a site, names the devices that fell silent, and exports what the others said',
    async () => {
        const program = await StartProgram({ devices: Campus({ devices: 35, objects: 2 }) });
        await program.logged('BACnet network connected');
        // Picks the instances 100005 to 100034 out of 35 devices, so that five go on answering.
        const silent = Array.from({ length: 30 }, (_, n) => program.site.device(100_005 + n));
        for (const device of silent) device.announce();
        // The last one announced must be known to the program before all fall silent, or the scan
        // would have no reason to miss them.
        await program.logged('(instance 100034)');
        for (const device of silent) device.traits.silent = true;

        await StartFullScan(program);
        await ScanEnded(program);
        await program.main.getByText("Scan finished: 30 devices didn't answer").waitFor();
        expect(
            await program.main
                .getByRole('listitem')
                .filter({ hasText: /^IP \(.*\) Device: 1000\d\d$/ })
                .count(),
        ).toBe(30);

        const names: unknown[] = [];
        // Property 77 is Object_Name.
        for await (const [, entry] of ExportedEntries(await ExportDatabase(program)))
            names.push(TextOf(entry[77]?.PropertyValue, 'CharacterString'));
        expect(names).toEqual(expect.arrayContaining(['Controller 0', 'Zone 0.1 Temp', 'Zone 4.2 Temp']));
        expect(program.consoleProblems).toEqual([]);
    },
    180_000,
);

it.runIf(canIsolate)('says that an adapter has to be chosen where a closed network gives broadcasts no way out', async () => {
    const program = await StartProgram({ settings: { network: { BACnetIP: { enabled: true, adapter: 'unbound' } } } });
    // The restart makes the program set up its network again, now without a default route.
    program.computer.namespace.ip('route delete default');
    await program.restart();
    await StartFullScan(program);
    await ScanEnded(program);
    await program.main
        .getByText(/Who-Is on BACnet\/IP: Broadcasts find no way out of this computer\. Choose a network adapter/)
        .first()
        .waitFor();
});
