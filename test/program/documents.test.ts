/*
 * Swaps a filled folder into the place of the documents folder while the program runs, as a late
 * mount would, and follows what becomes of its files when the user connects. The settings found
 * there are replaced but kept as a .bak copy, the file with the other device stays as it was, and
 * a restart then loads that device.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { ADAPTER, canIsolate, StartProgram } from '.';

it.runIf(canIsolate)('loses nothing of a documents folder that is mounted after the start', async () => {
    const program = await StartProgram({ devices: [], firstRun: true });
    const { documents, main } = program;
    await main.getByRole('button', { name: 'Suggest a device instance' }).waitFor();

    const objects = { device: { 21: { 'object-name': 'Boiler' } } };
    const virtual = { id: 'boiler', instance: 21, name: 'Boiler', enabled: true, template: 'empty', objects };
    const files = {
        'settings.json': { pollingRate: 7, network: { BACnetIP: { enabled: true, adapter: ADAPTER } } },
        'monitor_list.json': { monitoredNetworkKeys: ['/IP/10.0.0.5:47808/0//7/2/1'] },
        'brindor.json': {
            version: 1,
            brindor: { instance: 20, name: '', objects: { device: { 20: {} } } },
            simulation: { networkNumber: null, devices: [virtual] },
        },
    };
    // The files are written before the swap, so the new folder appears at the documents path
    // complete. The mode is set by chmodSync because the one that mkdirSync gives is cut by the
    // umask.
    const mounted = program.file('mounted');
    mkdirSync(mounted);
    chmodSync(mounted, 0o777);
    for (const [name, content] of Object.entries(files)) writeFileSync(join(mounted, name), JSON.stringify(content));
    renameSync(documents, `${documents}-before`);
    renameSync(mounted, documents);

    await main.getByRole('button', { name: 'Suggest a device instance' }).click();
    await main.getByRole('button', { name: 'Connect', exact: true }).last().click();
    const read = (name: string) => JSON.parse(readFileSync(join(documents, name), 'utf8')) as unknown;
    const kept = () => readdirSync(documents).filter(name => name.endsWith('.bak'));
    await main
        .getByRole('button', { name: /notification/i })
        .first()
        .click();
    await main.getByText('Another settings.json was replaced').first().waitFor();
    expect(kept().map(read)).toEqual([files['settings.json']]);
    await main.getByText("Changes to the Brindor's devices aren't saved").first().waitFor();
    expect(read('brindor.json')).toEqual(files['brindor.json']);

    // After the restart the log names instance 20 and the one entry of simulation.devices, both
    // from the untouched file.
    await program.restart();
    expect(program.log()).toContain('Loaded configuration. Brindor device 20, 1 virtual device(s).');
});
