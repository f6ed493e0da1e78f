import { readFileSync, writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { ReadZipEntries, WriteZip } from '../../src/PageServices/BacnetSc/Zip';

it.runIf(canIsolate)(
    'asks an authority for a certificate, imports the answer, and joins the hub with it, now and after a restart',
    async () => {
        const network = { BACnetIP: { enabled: false }, BACnetSC: { enabled: true } };
        const program = await StartProgram({
            hubs: true,
            instance: 1234,
            settings: { network },
            environment: { LOG_LEVEL: 'silly' },
        });
        const { main, dialogs, hubs } = program;
        const { primary, authority } = hubs!;
        const connect = main.getByRole('dialog', { name: 'Connect to a BACnet network' });
        const press = (name: string) => main.getByRole('button', { name, exact: true }).last().click();

        await connect.getByText('Certificate from the Quorvane BACnet SC Certificate Authority').click();
        const zip = program.file('request.zip');
        dialogs.answer(zip);
        await press('Request a certificate');
        await connect.getByText(`Saved ${zip}`).waitFor();

        const entries = await ReadZipEntries(readFileSync(zip));
        const request = entries.find(({ name }) => name.endsWith('.pem'))!;
        writeFileSync(program.file('request.pem'), await request.read());
        authority.sign(program.file('request.pem'), program.file('signed.pem'));
        const response = await WriteZip({
            'set/issuer/iss-1.pem': readFileSync(authority.certificate),
            'set/device-1234/port-1/opr-1.pem': readFileSync(program.file('signed.pem')),
        });
        writeFileSync(program.file('response.zip'), response);

        await press('Import the signed certificate');
        dialogs.answer(program.file('response.zip'));
        await press('Choose a file…');
        const importing = main.getByRole('dialog', { name: 'Import BACnet/SC certificates' });
        await importing.getByLabel('Hub address', { exact: true }).fill(primary.uri);
        await press('Import and test');
        await connect.getByText('The test has passed.').waitFor({ timeout: 30_000 });
        await connect.getByText('Certificate installed.').waitFor();
        await press('Connect');
        await until('the program is at the hub', () => primary.nodes.size === 1, 30_000);
        await connect.waitFor({ state: 'detached' });
        await program.restart();
        await until('the program is at the hub again', () => primary.nodes.size === 1, 30_000);

        const kept = /\/\S+bacnet-sc-requests\/device-1234-[-\d]+/.exec(program.log())?.[0];
        const secret = readFileSync(`${kept}/key-brindor.pem`, 'utf8').split('\n')[1]!;
        expect(program.log()).not.toContain(secret);
        expect(program.consoleProblems).toEqual([]);
    },
    240_000,
);
