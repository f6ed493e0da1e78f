/*
 * Scans a site of devices that break the rules, then checks through the window that the program
 * still reads and writes the right ones. The scan comes first, as the later steps click on the
 * tree that it fills.
 */
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { PITFALLS, Pitfalls } from '../site';
import { ScanEnded, StartFullScan } from './Scanning';

it.runIf(canIsolate)('is led astray by no device that breaks the rules', async () => {
    const program = await StartProgram({ devices: Pitfalls() });
    const { main, site } = program;
    await StartFullScan(program);
    await ScanEnded(program);
    const drawer = main.getByRole('complementary', { name: 'Notifications' });
    await drawer.getByText('1 device with an Object_List that was read in part').first().waitFor();
    // Bounds the effort spent on this device, whatever its list claims.
    expect(site.asked('readProperty', PITFALLS.FALSE_LIST).length).toBeLessThanOrEqual(30);
    // Emptied here, so that the count of 0 at the end means no new notification since the scan.
    await drawer.getByRole('button', { name: 'Dismiss All' }).click();

    // Recorded from here on by device name, without the requests of the scan.
    const heard = new Map(site.devices.map(device => [device.self.get('object-name'), [] as string[]]));
    for (const device of site.devices)
        device.traits.before = ({ service }) => void heard.get(device.self.get('object-name'))!.push(service);
    await main.getByRole('treeitem').filter({ hasText: 'West Enable' }).click();
    await main.getByRole('navigation', { name: 'Selection' }).getByText('Network: 2002 MAC: 0x04').waitFor();
    await main.getByRole('button', { name: 'On', exact: true }).click();
    await main.getByRole('alertdialog').getByRole('button', { name: 'Write' }).click();
    await until('the write has arrived', () => heard.get('Fan Coil West')!.includes('writeProperty'));
    // Checked once the write has reached West, so a stray one to East isn't simply still awaited.
    expect(heard.get('Fan Coil East')).not.toContain('writeProperty');

    const small = site.device(PITFALLS.APDU_50);
    // Changes twelve objects, those at index 1 to 12, after the scan has read them. Only a refresh
    // can bring the 77 to the screen.
    for (const { id } of small.objects.slice(1, 13)) small.object(id).set('present-value', 77);
    await main
        .getByRole('treeitem')
        .filter({ hasText: String(PITFALLS.APDU_50) })
        .first()
        .click({ button: 'right' });
    await main.getByRole('menuitem', { name: 'Refresh present values' }).click();
    await main.getByRole('treeitem').filter({ hasText: 'Damper 12' }).click();
    await main.locator('[data-hero]', { hasText: '77' }).waitFor();
    expect(await drawer.count()).toBe(0);
    expect(program.consoleProblems).toEqual([]);
});
