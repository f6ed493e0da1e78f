/*
 * Moves one running program between BACnet/IP, a played MS/TP trunk and BACnet/SC hubs, and leaves
 * each network while work is still going on there. `goTo` works the connect dialog, and `isOn`
 * then proves that the network left behind is quiet and starts a scan and a subscription on the
 * new one. `startBackup` adds a backup for the next move to interrupt. So `isOn` follows each
 * completed move, and its checks on arrival judge what the previous visit left. `visits` and
 * `arrivals` carry over from one visit to the next.
 */
import { execFileSync } from 'node:child_process';
import type { Locator, Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { IsLiveCovSubscription } from '../../src/Common/Records/CovSubscriptions';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { ServiceOf } from '../../src/Common/Packet';
import { PlayedTrunk } from '../bus/PlayedTrunk';
import { Decode } from '../Packets';
import { Analog, PlayedFile, Restorable, Scrambled, Site, SubscriptionsOf, type DeviceDescription } from '../site';
import { canIsolate, sendUntil, StartProgram, until } from '.';
import { OpenCommands } from './CommandsWindow';
import { Mouse, TreeRow } from './Hands';
import { choose, chooseHubs, chooseTrunk, nodeAddress, OUR_MAC } from './Links';
import { ScanBar, StartFullScan } from './Scanning';
import { asking } from './VirtualDevices';

/**
 * The octets looked for in `isFound` end in 1388, which is 5000 in hex. Whoever changes this
 * number has to change them too.
 */
const VIRTUAL = 5000;
/** So far up no station looks for managers. */
const UNHEARD_MAC = 40;

/** One that can be backed up, and one that keeps a scan busy until the network is left. */
const building = (first: number, name: string): DeviceDescription[] => [
    Restorable(first, {
        name,
        objects: [PlayedFile(1, Scrambled(60_000)), Analog('analog-value 1', `${name} Setpoint`, 21, 'degrees-celsius')],
    }),
    {
        instance: first + 1,
        name: `${name} Meter`,
        delayMs: 1000,
        objects: Array.from({ length: 200 }, (_, at) => Analog(`analog-input ${at + 1}`, `${name} Phase ${at + 1}`, at, 'volts')),
    },
];

it.runIf(canIsolate)(
    'goes from each network to each other in the middle of its work, and leaves nothing behind',
    async () => {
        const [onTrunk, behindHubs] = [building(2000, 'Cellar'), building(3000, 'Tower')];
        // `building(2000, …)` gives instances 2000 and 2001, which become stations 1 and 2.
        const trunk = new PlayedTrunk({ devices: { 1: onTrunk[0]!, 2: onTrunk[1]! }, managers: { maxMaster: OUR_MAC } });
        onTestFinished(() => trunk.close());
        await trunk.open();
        // The trunk has to be open by now, because the program is started with the environment
        // that leads to it.
        const { environment } = trunk.startOptions();
        const devices = building(1000, 'Hall');
        // On a busy machine the slow meter would be given up, and the notice of that would cover the dialogs.
        const settings = { apduTimeout: 10, showNotificationWindowOnError: false };
        const program = await StartProgram({ devices, hubs: 'beside', environment, settings });
        const { main, computer } = program;
        const { primary, failover, wire } = program.hubs!;
        // These devices live on the hubs' wire, which exists only once the program has been
        // started with its hubs.
        const hubSite = new Site(behindHubs);
        onTestFinished(() => hubSite.close());
        await hubSite.open(wire);
        const dialog = main.getByRole('dialog', { name: 'Connect to a BACnet network' });
        const press = (name: string, within: Locator | Page = main) =>
            within.getByRole('button', { name, exact: true }).first().click();

        // For each network: the site with its devices, the one that is worked on, and the address
        // under which that site reaches the program. `us` is a function so that the address is
        // looked up when it is needed.
        const places = {
            'BACnet/IP': { site: program.site, instance: 1000, name: 'Hall', us: () => `${computer.address}:47808` },
            'BACnet MS/TP': { site: trunk.site, instance: 2000, name: 'Cellar', us: () => String(OUR_MAC) },
            'BACnet/SC': { site: hubSite, instance: 3000, name: 'Tower', us: () => nodeAddress(program.hubs!) },
        };
        type Network = keyof typeof places;
        // Names the networks that the program holds open, seen from outside it: sockets as `ss`
        // lists them in the program's namespace, and the holders of the trunk's adapter. The names
        // come as a list, so two open networks show up as two.
        const openPorts = () => {
            const [file, ...options] = computer.namespace.command('ss', '-Htuan');
            const sockets = execFileSync(file, options, { encoding: 'utf8' });
            return [
                /^udp .*:47808 /m.test(sockets) && 'BACnet/IP',
                trunk.adapter.holders.length > 0 && 'BACnet MS/TP',
                /^tcp +(?!TIME-WAIT).*:4443 /m.test(sockets) && 'BACnet/SC',
            ].filter(Boolean);
        };

        const subscriptions = await program.listen(BrokerNames.EVENT_FRONTEND_COV_SUBSCRIPTIONS);
        const { ask } = await asking(program);
        const { simulation } = await ask({ action: 'add', instance: VIRTUAL, template: 'sample-points' });
        // Networks whose object is already on the monitoring list, which must not be added twice.
        const visits = new Set<Network>();
        let arrivals = 0;

        /** All that the program shows and does is of this network alone. */
        async function isOn(network: Network): Promise<void> {
            const { site, instance, name, us } = places[network];
            const device = site.device(instance);
            await main.getByRole('button', { name: network, exact: true }).waitFor();
            // Joined, two open networks would read "BACnet/IP,BACnet/SC" and equal neither name.
            // The wait therefore ends only when the old one is closed and the new one open.
            await until(`only ${network} is open`, () => openPorts().join() === network);
            // `startBackup` leaves the command window open. What it was opened on belongs to the
            // network left behind and has to go before the window is closed.
            if (await main.locator('[data-command]').isVisible()) {
                const context = main.getByText('Context', { exact: true });
                await expect.poll(() => context.count(), { message: 'what the commands were opened on' }).toBe(0);
                await Mouse.leave(main.getByRole('dialog'));
            }
            // Text left in the search field could hide rows, and the counts of 0 below would then
            // prove nothing.
            await main.getByRole('searchbox').first().fill('');
            const elsewhere = Object.values(places).filter(place => place.site !== site);
            for (const place of elsewhere) {
                // The device left behind must be free of subscriptions and out of its backup, and
                // its row must be gone from the tree. These are polled, as the clean-up may still
                // be under way on arrival.
                const left = place.site.device(place.instance);
                await expect.poll(() => SubscriptionsOf(left)).toEqual([]);
                await expect.poll(() => left.self.get('backup-and-restore-state'), { message: place.name }).toBe(0);
                await expect.poll(() => TreeRow(main, place.name).count(), { message: `${place.name} in the tree` }).toBe(0);
                // From here on that site's record covers this visit alone. The last check of
                // `isOn` expects it to be still empty.
                place.site.forget();
            }
            // Each event carries a whole list, so the last one is the present state. Before the
            // first event there is none, which counts as empty.
            await expect.poll(() => (subscriptions.at(-1) ?? []).filter(IsLiveCovSubscription)).toEqual([]);

            // It speaks up once nobody here has its instance.
            await TreeRow(main, String(VIRTUAL)).waitFor();
            // Forgets the requests of earlier visits, which would otherwise make the new scan look
            // as if it were in its middle at once.
            site.forget();
            await StartFullScan(program);
            await TreeRow(main, String(VIRTUAL)).waitFor();
            // The meter at `instance + 1` has 200 objects and takes a second for an answer, so a
            // second request to it shows a scan that is far from its end.
            const isInItsMiddle = async () => {
                if (site.asked('readPropertyMultiple', instance + 1).length > 1) return true;
                // On a busy machine a scan of the played trunk may miss a station: it is started again, as by its user.
                if (network === 'BACnet MS/TP' && (await ScanBar(program).count()) === 0) await StartFullScan(program);
                return false;
            };
            await until('the scan is in its middle', isInItsMiddle, 60_000);
            const behind = { network: simulation.networkInStack!, address: Buffer.of() };
            // Looks for the I-Am of the virtual device in what the site has heard. It checks the
            // service as well as the octets, since the same octets could stand in another kind of
            // packet.
            const isFound = (octets: Uint8Array) =>
                ServiceOf(Decode(octets)) === 'iAm' && Buffer.from(octets).includes('c402001388', 'hex');
            await sendUntil(
                'the virtual device has answered',
                () => device.tell('whoIs', {}, { address: us(), behind }),
                () => site.heard.some(({ octets }) => isFound(octets)),
            );

            await Mouse.select(main, `${name} Setpoint`);
            // On a later visit the object is still on the list from the first one. Adding it again
            // would spoil the count of one entry below.
            if (!visits.has(network)) await press('Add Object to Monitoring List');
            visits.add(network);
            // Counts up from 30.25 to 31.25 and so on, so the value shown can't stem from an
            // earlier visit.
            const value = 30.25 + arrivals++;
            device.object('analog-value 1').set('present-value', value);
            const list = await program.page('MonitorList');
            await press('Refresh', list);
            await list.getByRole('article').getByText(String(value)).waitFor();
            // One entry, although other networks may have theirs from earlier visits: the list
            // shows this network's alone.
            expect(await list.getByRole('article').count()).toBe(1);

            const { open, chooseDevice, type, send } = await OpenCommands(program);
            await open('Subscribe COV');
            await chooseDevice(instance);
            // With 600 seconds to run, the subscription shouldn't expire by itself before the
            // move. The next `isOn` finds it gone from the device only if the program cancelled
            // it.
            await type({ monitoredObjectType: 'Analog Value', monitoredObjectInstance: '1', lifetime: '600' });
            await send();
            await until('the device has the subscription', () => SubscriptionsOf(device).length > 0);
            await open('COV Subscriptions');
            await main.getByRole('row', { name: new RegExp(`Device ${instance} .* Active`) }).waitFor();
            expect(await main.getByRole('row', { name: /Device \d+ / }).count()).toBe(1);
            await Mouse.leave(main.getByRole('dialog'));
            // While all this went on here, the other two sites have heard nothing.
            expect(elsewhere.flatMap(place => place.site.heard)).toEqual([]);
        }

        // Returns while the backup is still reading, with the command window open. Both are meant
        // to be in the way of the next `goTo`.
        async function startBackup(network: Network): Promise<void> {
            const { site, instance } = places[network];
            const { open, chooseDevice, press } = await OpenCommands(program);
            await open('Backup and Restore');
            await chooseDevice(instance);
            // The answer has to be in place before the button opens the file dialog.
            program.dialogs.answer(program.file('backup.json'));
            await press('Choose…');
            await press('Start backup');
            // The file holds 60,000 octets and takes many reads, so after the third one the backup
            // is still busy.
            await until('the backup reads', () => site.asked('atomicReadFile').length > 2, 60_000);
        }

        // By default just the network is picked, and the dialog must still know the rest. That is
        // why the first visits to the trunk and to the hubs pass a `setUp` of their own.
        async function goTo(network: Network, setUp = () => choose(Mouse, dialog, network)): Promise<void> {
            await press('Connect', main.getByRole('toolbar'));
            await setUp();
            await dialog.locator('button[type=submit]').click();
        }

        // These moves take each of the six directions between the three networks once, for example
        // SC to IP here and IP to SC later.
        await isOn('BACnet/IP');
        await goTo('BACnet MS/TP', () => chooseTrunk(Mouse, dialog));
        await isOn('BACnet MS/TP');
        await startBackup('BACnet MS/TP');
        await goTo('BACnet/SC', () => chooseHubs(program, Mouse, dialog));
        await isOn('BACnet/SC');
        await goTo('BACnet/IP');
        await isOn('BACnet/IP');
        await startBackup('BACnet/IP');
        await goTo('BACnet/SC');
        await isOn('BACnet/SC');
        await startBackup('BACnet/SC');
        await goTo('BACnet MS/TP');
        await isOn('BACnet MS/TP');
        await goTo('BACnet/IP');
        await isOn('BACnet/IP');

        // Now the connecting itself is broken off. The hubs let nobody in, and the count of dials
        // is taken before the move so that a rise proves a new attempt.
        for (const hub of [primary, failover]) hub.traits.accept = 'never';
        const dials = primary.dials;
        await goTo('BACnet/SC');
        await until('it waits for the hub', () => primary.dials > dials);
        await press('Close', dialog);
        await goTo('BACnet MS/TP');
        await isOn('BACnet MS/TP');
        for (const hub of [primary, failover]) hub.traits.accept = undefined;
        // The same trunk, but from a MAC address that is never offered a turn, so the program
        // stays at connecting until the dialog is closed.
        await goTo('BACnet MS/TP', () => Mouse.type(dialog.getByLabel('MS/TP MAC address'), String(UNHEARD_MAC)));
        await dialog.getByText('Connecting through').waitFor();
        await press('Close', dialog);
        await goTo('BACnet/SC');
        await isOn('BACnet/SC');

        expect(program.consoleProblems).toEqual([]);
        // On a busy trunk the meter answers later than anybody waits.
        expect(program.logProblems().filter(line => !line.includes('Late ComplexAckPDU'))).toEqual([]);
        await program.quit();
        // With the program gone, no socket may stay open and nobody may hold the trunk's adapter.
        await expect.poll(openPorts).toEqual([]);
    },
    600_000,
);
