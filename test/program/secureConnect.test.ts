/*
 * Takes the program through a day of trouble with two hubs, a primary and a failover, and checks
 * after each change that values still arrive. Control alternates between the hubs, which are
 * stopped, silenced or started again, and `shows`, which sends a new number from the device to all
 * the places that display it. In between, an extra node on the site's wire asks the program for
 * properties of its own port. At the end the recorded frames and the log are examined as a whole.
 */
import { readFileSync } from 'node:fs';
import { expect, it, onTestFinished } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { tsharkDecode } from '../../src/Platform/BACnetStack/testing/Tshark';
import { Frames } from '../Packets';
import { OpenCommands } from './CommandsWindow';
import { Mouse } from './Hands';
import { ScanEnded, StartFullScan } from './Scanning';

/**
 * The first octet of a BACnet/SC message is its function, and this one announces an orderly
 * disconnect.
 */
const DISCONNECT_REQUEST = 8;
/** Of our port: its address, its hub's state and the file of its certificate. */
const ports = { macAddress: 423, hubConnectorState: 4194318, operationalCertificateFile: 4194306 };

it.runIf(canIsolate)(
    'scans, watches and answers behind a hub, and goes on by itself when hubs die and return',
    async () => {
        // The most talkative log level makes the search for the private key at the end as strict
        // as it can be.
        const environment = { LOG_LEVEL: 'silly', BACNET_SC_VERBOSE_TRANSPORT_LOGS: 'true' };
        const program = await StartProgram({ hubs: true, environment });
        const { main, site } = program;
        const { primary, failover, identity } = program.hubs!;
        const rows = (text: string) => main.getByRole('treeitem').filter({ hasText: text });
        const joined = (hub: typeof primary) => until('the program is at the hub', () => [...hub.nodes.values()][0], 60_000);
        const value = site.device(1001).object('analog-input 2');
        const subscriptions = await program.listen(BrokerNames.EVENT_FRONTEND_COV_SUBSCRIPTIONS);
        const notifications = () => subscriptions.at(-1)?.[0]?.notifications ?? 0;
        /** In the pane, which reads it, in the monitor list, and by the device's own notification. */
        const shows = async (number: number) => {
            // Noted before the value changes, because the notification may arrive while the page
            // is still being awaited.
            const before = notifications();
            value.set('present-value', number);
            await main.locator('[data-hero]', { hasText: number.toFixed(2) }).waitFor({ timeout: 60_000 });
            const list = await program.page('MonitorList');
            await list.getByRole('article').getByText(String(number), { exact: true }).waitFor({ timeout: 60_000 });
            await until('the device has notified', () => notifications() > before);
        };

        await joined(primary);
        await StartFullScan(program);
        // The hub must die in the middle of the scan, so some reads have to be under way first.
        await until('the scan reads', () => site.asked('readPropertyMultiple').length > 5);
        primary.die();
        await joined(failover);
        await ScanEnded(program);
        for (const name of ['AHU-1', 'Boiler', 'VAV-1.01']) {
            await main.getByRole('searchbox').first().fill(name);
            await expect.poll(() => rows(name).count(), { message: name }).toBe(2);
        }

        const { page, open, chooseDevice, type, send } = await OpenCommands(program);
        await open('Subscribe COV');
        await chooseDevice(1001);
        await type({ monitoredObjectType: 'Analog Input', monitoredObjectInstance: '2', lifetime: '600' });
        await send();
        // The counter itself is the condition: 0 keeps waiting, and the first notification ends
        // the wait.
        await until('the subscription holds', notifications);
        const sentTo = page.getByText(/^to device 1001 at wss:.* MAC [0-9A-F]{12}$/);
        // The difference is the width of the text that doesn't fit, so 0 means that the whole
        // address can be read.
        expect(await sentTo.evaluate(text => text.scrollWidth - text.clientWidth), 'what is cut of the address').toBe(0);
        await Mouse.leave(main.getByRole('dialog'));
        await Mouse.select(main, 'Return Air Temp');
        await main.getByRole('button', { name: 'Add Object to Monitoring List' }).click();
        await main.getByRole('button', { name: 'Auto refresh', exact: true }).click();
        await shows(23);
        // The failover hub still works at this point, so the program has to go back to the primary
        // of its own accord.
        await primary.start();
        await until('the failover hub is left', () => failover.nodes.size === 0, 60_000);
        expect(primary.nodes.size).toBe(1);
        await shows(24);

        const peer = await joined(primary);
        const answers: Buffer[] = [];
        const wire = site.wire!;
        const outlet = await wire.open(wire.addressOf(100), frame => void answers.push(Buffer.from(frame)));
        onTestFinished(() => outlet.close());
        // Writes the six octets of the address as four decimal numbers and a port. Last octets of
        // BA C0, for example, give port 47808.
        const us = `${peer.address.subarray(0, 4).join('.')}:${peer.address.readUInt16BE(4)}`;
        const read = async (propertyIdentifier: number) => {
            // Drops earlier answers, so that the wait below can only end with the one to this
            // request.
            answers.length = 0;
            const objectIdentifier = { type: 56, instance: 57 };
            outlet.send(Frames.Request('readProperty', { objectIdentifier, propertyIdentifier }), us);
            return (await until('our port answers', () => answers[0])).toString('hex');
        };
        // 3e and 3f open and close the value in the answer, and 65 06 announces six octets: the
        // very address under which the hub knows the program.
        expect(await read(ports.macAddress)).toContain(`3e6506${peer.address.toString('hex')}3f`);
        // 91 01 is an enumerated value of 1, which stands for a connection to the primary hub.
        expect(await read(ports.hubConnectorState)).toContain('3e91013f');
        expect(await read(ports.operationalCertificateFile)).toContain('3ec402');

        primary.takeLeave();
        await joined(failover);
        await shows(25);
        const notice = main.getByText('Not connected: these values');
        await until('the failover hub is left', () => failover.nodes.size === 0, 60_000);
        // Unlike a hub that dies or takes leave, a silent one gives no sign of its own, so the
        // program has to notice the missing answers.
        primary.traits.silent = true;
        await joined(failover);
        await shows(25.5);
        expect(await notice.count()).toBe(0);
        // With both hubs gone there is nowhere left to turn, and only now may the notice appear.
        for (const hub of [primary, failover]) hub.die();
        await notice.waitFor({ timeout: 30_000 });
        await notice.getByText('keeps trying to restore it').waitFor();
        primary.traits.silent = false;
        for (const hub of [primary, failover]) await hub.start();
        await joined(primary);
        await shows(26);
        expect(await notice.count()).toBe(0);
        expect(await rows('AHU-1').count()).toBe(1);

        await program.quit();
        await until('the program has taken leave', () => primary.heard.at(-1)![0] === DISCONNECT_REQUEST);
        const frames = [...primary.heard, ...failover.heard].map(octets => ({ networkType: 2 as const, octets }));
        expect(tsharkDecode(frames).flatMap(({ complaints }) => complaints)).toEqual([]);
        // The first line of a PEM file is its header, so the second is the first with key
        // material.
        const secret = readFileSync(identity.key, 'utf8').split('\n')[1]!;
        expect(program.log()).not.toContain(secret);
        expect(program.consoleProblems).toEqual([]);
    },
    300_000,
);
