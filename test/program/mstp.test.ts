/*
 * Runs the whole program as one station on a played MS/TP trunk and checks how it joins, works,
 * loses the link and tells the user why. `start` opens the trunk first, since the program's start
 * options come from it, and hands back helpers for the connect dialog and the connected state. The
 * tests then disturb something, such as the address, a process or the adapter, and look for the
 * effect in the windows, the log, the frames on the bus and the processes that hold the port.
 */
import { existsSync } from 'node:fs';
import { expect, it, onTestFinished } from 'vitest';
import { BrokerNames as Names } from '../../src/Common/BrokerNames';
import type { Task } from '../../src/Common/Tasks';
import { frameTypes } from '../../src/Platform/MSTPThread/Frame';
import { canIsolate, sendUntil, StartProgram, until } from '.';
import { PATIENT_MS, PlayedManager } from '../bus/PlayedManager';
import { PlayedTrunk, type TrunkOptions } from '../bus/PlayedTrunk';
import { Analog, PlayedFile, Restorable, Scrambled, SubscriptionsOf } from '../site';
import { ScanEnded, StartFullScan } from './Scanning';
import { asking } from './VirtualDevices';

const OURS = 4;
const OWN_INSTANCE = 400;
const VIRTUAL_INSTANCE = 5000;
/** In three segments on this bus. */
const LONG_TEXT = 'Serves the south wing. '.repeat(50);
/**
 * A function, so that each device gets an object of its own and a write to one leaves the others
 * at 21.5.
 */
const setpoint = () => ({ objects: [Analog('analog-value 1', 'Setpoint', 21.5, 'degrees-celsius')] });

async function start(options: TrunkOptions, settings?: object) {
    // The played managers look for others up to address 20 unless a test says otherwise, because
    // `options` is spread last. A program set to 40 is thus never offered the token, which two of
    // the tests build on.
    const trunk = await new PlayedTrunk({ managers: { maxMaster: 20 }, ...options }).open();
    onTestFinished(() => trunk.close());
    const program = await StartProgram({ ...trunk.startOptions(settings), instance: OWN_INSTANCE });
    const connect = program.main.getByRole('dialog', { name: 'Connect to a BACnet network' });
    const connected = () => program.main.getByRole('button', { name: 'BACnet MS/TP' }).waitFor({ timeout: 40_000 });
    return { trunk, program, connect, connected };
}

it.runIf(canIsolate)(
    'waits where nobody lets it in, is told which address is taken, joins with a free one, and works as on any network',
    async () => {
        // Devices are keyed by MAC address, so 9 is taken, as the dialog is soon to say. 140 lies
        // above the manager addresses, which end at 127, so that station can answer but never
        // holds the token.
        const { trunk, program, connect, connected } = await start(
            {
                devices: {
                    1: { instance: 11, name: 'VAV-1', ...setpoint() },
                    2: { instance: 12, name: 'Slow', ...setpoint(), delayMs: 400 },
                    9: Restorable(13, {
                        name: 'Files',
                        objects: [
                            PlayedFile(1, Scrambled(1500)),
                            Analog('analog-value 2', 'Wordy', 5, 'percent', { description: LONG_TEXT }),
                        ],
                    }),
                    140: { instance: 14, name: 'Meter', ...setpoint() },
                },
                baudRate: 76800,
            },
            // No station looks for managers so far up.
            { MSTPAddress: 40, maxMaster: 40, recordWiresharkLog: true },
        );
        await until('it waits for the token', () => trunk.adapter.holders.length > 0);
        await program.main.getByRole('button', { name: 'BACnet MS/TP', exact: true }).click();
        await connect.getByLabel('MS/TP MAC address').fill('9');
        await connect.getByRole('button', { name: 'Connect', exact: true }).click();
        await connect.getByText('has the MAC address 9. Addresses heard: 1, 2, 9.').waitFor();
        await program.main.getByRole('button', { name: 'Open notifications (1)' }).waitFor();
        await expect.poll(() => trunk.adapter.holders).toEqual([]);
        await connect.getByLabel('MS/TP MAC address').fill(String(OURS));
        await connect.getByRole('button', { name: 'Connect', exact: true }).click();
        await connected();

        await StartFullScan(program);
        await ScanEnded(program);
        const row = (text: string) => program.main.getByRole('treeitem').filter({ hasText: text }).first();
        for (const name of ['11 - VAV-1', '12 - Slow', '13 - Files', 'This Brindor']) await row(name).waitFor();
        // `count` doesn't wait, so this comes after the other rows are there. The device at 140
        // isn't found by the scan, though `push` can read it below by its address.
        expect(await program.main.getByText('Meter').count()).toBe(0);
        await program.main.getByRole('searchbox').first().fill('Wordy');
        await row('Wordy').click();
        // 50 times 23 characters make 1150, shown whole only once all segments have come and been
        // put together. The last repetition ends in a space, hence `trim`.
        await program.main.getByText(LONG_TEXT.trim()).first().waitFor();
        await program.main.getByRole('searchbox').first().fill('');

        // Both listeners are in place before the first command, or an early result could be
        // missed.
        const [results, progress] = await Promise.all([
            program.listen(Names.EVENT_FRONTEND_COMMAND_RESULT),
            program.listen(Names.EVENT_FRONTEND_PROCEDURE_PROGRESS),
        ]);
        // Puts one command in the queue and waits for the result with its id. The id is made of
        // action and MAC, so a second push of the same pair would find the first one's result.
        // With MAC 1 the instance is looked up as 11 and the key becomes '/MSTP/1/0//11'; a MAC
        // without a device throws.
        const push = async (action: Task['action'], mac: number, fields: object) => {
            const [requestId, instance] = [
                `${action} ${mac}`,
                trunk.site.devices.find(({ address }) => address === String(mac))!.instance,
            ];
            // On a busy machine a frame may be lost.
            const _meta = { requestId, retryCount: 3 };
            const parameters = { networkKey: `/MSTP/${mac}/0//${instance}`, ...fields, _meta };
            await program.send(Names.EVENT_BROKER_BACNET_QUEUE_PUSH, { action, parameters });
            return until(`${requestId} has left`, () => results.find(result => result.requestId === requestId));
        };
        const value = { objectType: 2, objectInstance: 1, propertyIdentifier: 85 };
        await push(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, 140, { properties: [value] });
        // The result says no more than that the request is out, so its arrival at the device is
        // awaited separately.
        await until('the subordinate is read', () => trunk.site.asked('readProperty', 14).length > 0);
        await push(Names.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY, 1, {
            properties: [{ ...value, datatype: 4, value: 19, priority: 8 }],
        });
        await until('the value is written', () => trunk.site.device(11).object('analog-value 1').get('present-value') === 19);
        await push(Names.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, 1, {
            monitoredObjectType: 2,
            monitoredObjectInstance: 1,
            lifetime: 0,
        });
        await until('the device has the subscription', () => SubscriptionsOf(trunk.site.device(11)).length > 0);

        const filePath = program.file('files.json');
        program.dialogs.answer(filePath);
        await program.main.evaluate(`MessageChannels.invoke('${Names.EVENT_MAIN_SAVE_FILE}', {})`);
        await push(Names.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE, 9, { mode: 'backup', deviceInstance: 13, filePath });
        // Progress comes as a run of messages; the first that isn't 'running' is the end, good or
        // bad, and its status is checked next.
        const end = await until('the backup has ended', () => progress.find(({ status }) => status !== 'running'), 60_000);
        expect([end.status, existsSync(filePath)]).toEqual(['succeeded', true]);

        const us = { address: String(OURS) };
        const asked = { objectIdentifier: { type: 8, instance: OWN_INSTANCE }, propertyIdentifier: 77 };
        expect(await trunk.site.device(11).ask('readProperty', asked, us)).toBe('complexAck');

        const { ask } = await asking(program);
        // Device 11 is there already.
        await ask({ action: 'add', instance: 11, template: 'empty' });
        const { simulation } = await ask({ action: 'add', instance: VIRTUAL_INSTANCE, template: 'sample-points' });
        // Addresses a station behind the program: ours on the trunk, then the virtual network and
        // the address in it. An empty address stands for all stations of that network.
        const at = (address: number[]) => ({
            ...us,
            behind: { network: simulation.networkInStack!, address: Buffer.from(address) },
        });
        // The identifier ends in the instance in hexadecimal: 1388 is 5000 and 0b is 11.
        const tellsOf = (identifier: string) =>
            trunk.site.heard.some(({ octets }) => Buffer.from(octets).includes(`1000c4${identifier}`, 'hex'));
        trunk.site.forget();
        await sendUntil(
            'the virtual device has answered',
            () => trunk.site.device(11).tell('whoIs', {}, at([])),
            () => tellsOf('02001388'),
        );
        // Checked only after 5000 has answered, so the question is known to have got through. The
        // virtual 11 must keep quiet, since a device on the trunk has that instance.
        expect(tellsOf('0200000b')).toBe(false);
        // The instance in two octets, high one first: 5000 gives 19 and 136, as 19 * 256 + 136 is
        // 5000.
        const virtual = at([VIRTUAL_INSTANCE >> 8, VIRTUAL_INSTANCE & 0xff]);
        const named = { objectIdentifier: { type: 8, instance: VIRTUAL_INSTANCE }, propertyIdentifier: 77 };
        expect(await trunk.site.device(11).ask('readProperty', named, virtual)).toBe('complexAck');

        await program.main.getByRole('button', { name: 'Settings' }).click();
        await program.main.getByRole('button', { name: 'MS/TP diagnostics' }).click();
        await program.main.getByText('MACs: 1, 2, 9, 140').waitFor();
        expect(program.consoleProblems).toEqual([]);
        await program.quit();
        await expect.poll(() => trunk.adapter.holders).toEqual([]);
    },
    240_000,
);

it.runIf(canIsolate)(
    'keeps the token while the client stands still, and frees the port however the link ends',
    async () => {
        const { trunk, program, connect, connected } = await start({ devices: { 1: { instance: 11 }, 9: { instance: 13 } } });
        await connected();
        // Just this process is stopped. The port is served by another one, which is why frames
        // from 'ours' can still appear in the log.
        const client = program.process.processes.find(({ command }) => command.includes('BACnetClient.js'))!;
        trunk.bus.log.length = 0;
        process.kill(client.id, 'SIGSTOP');
        const asked = { objectIdentifier: { type: 8, instance: OWN_INSTANCE }, propertyIdentifier: 77 };
        // Not awaited yet: the answer can't come before the client runs again, and waiting here
        // would never reach SIGCONT.
        const answer = trunk.site.device(11).ask('readProperty', asked, { address: String(OURS) });
        // The third octet of a frame is its type. The log was emptied just before the stop, so
        // more than 20 tokens mean that the ring kept turning meanwhile.
        const ours = (type: number) => trunk.bus.log.filter(({ from, octets }) => from === 'ours' && octets[2] === type);
        await until('the request is postponed', () => ours(frameTypes.replyPostponed).length > 0);
        await until('we pass the token on', () => ours(frameTypes.token).length > 20);
        process.kill(client.id, 'SIGCONT');
        expect(await answer).toBe('complexAck');

        trunk.adapter.pullOut();
        await connect.getByText('The MS/TP port has failed').waitFor();
        trunk.adapter.plugIn();
        await connect.getByRole('button', { name: 'Connect', exact: true }).click();
        await connected();

        // The client gets no chance to close anything, so the process that holds the port has to
        // notice and leave by itself.
        process.kill(client.id, 'SIGKILL');
        await until('the port is free', () => trunk.adapter.holders.length === 0);
    },
    180_000,
);

it.runIf(canIsolate)(
    'leaves a trunk that is plugged in after the connect to the controller with its address, and says so',
    async () => {
        const { trunk, program, connect, connected } = await start({ devices: { 140: { instance: 14 } } });
        await until('it is alone on the trunk', () => program.log().includes('Connected to MSTP network'));
        const traits = { maxMaster: 20, patienceMs: PATIENT_MS };
        // Both stations come onto the trunk, but just the first is kept: the one with the address
        // the program already uses.
        const [twin] = [OURS, 9].map(address => new PlayedManager(trunk.bus, address, traits));
        await connect.getByText('The connection was lost.').waitFor({ timeout: 90_000 });
        await connect.getByText(`Another device on the bus has the MAC address ${OURS}. Addresses heard: `).waitFor();
        await until('the port is free', () => trunk.adapter.holders.length === 0);
        // A copy of the number at this moment, while `twin.tokens` goes on counting: more than 20
        // further turns show that the program no longer gets in the way.
        const { tokens } = twin!;
        await until('the controller has its turns', () => twin!.tokens > tokens + 20);

        await connect.getByLabel('MS/TP MAC address').fill('5');
        await connect.getByRole('button', { name: 'Connect', exact: true }).click();
        await connected();
    },
    180_000,
);

it.runIf(canIsolate)(
    'says that nobody passes it the token, blames no device for it, and ends its scan',
    async () => {
        const { program, connect, connected } = await start({
            devices: { 1: { instance: 11, ...setpoint() }, 9: { instance: 13 } },
        });
        const { main } = program;
        const status = main.getByRole('button', { name: 'BACnet MS/TP', exact: true });
        // Anchored at both ends, so that 'MAC 40' would not be taken for the former address.
        const formerSelf = main.getByRole('treeitem').filter({ hasText: /^MAC 4$/ });
        await connected();
        await StartFullScan(program);
        await ScanEnded(program);
        expect(await formerSelf.count()).toBe(1);
        await status.click();
        // At 40 the program hears the others but is never asked in. The dialog closes all the
        // same, and the trouble shows in the status instead.
        await connect.getByLabel('MS/TP MAC address').fill('40');
        await connect.getByLabel('Max Manager').fill('40');
        await connect.getByRole('button', { name: 'Apply and reconnect' }).click();
        await connect.waitFor({ state: 'detached', timeout: 60_000 });
        await until('the status says so', async () =>
            /Try a lower MAC/.test((await status.getAttribute('aria-description')) ?? ''),
        );
        expect(await formerSelf.count()).toBe(0);

        await main.getByRole('treeitem').filter({ hasText: '11 - ' }).first().click();
        await main.getByRole('button', { name: 'Refresh objects' }).click();
        await main.getByText('Not sent: this station gets no token.').first().waitFor();
        await main.getByRole('button', { name: 'Close', exact: true }).click();
        await StartFullScan(program);
        await ScanEnded(program);
        await main.getByText('Scan stopped before its end').waitFor();
        await main
            .getByText(/No station passes us the token.*Try a lower MAC address/)
            .last()
            .waitFor();
        // Requests that never left say nothing about the devices, so the log may not call them
        // missing.
        expect(program.log()).not.toMatch(/isn't answering|Duplicate device|poll timed out/);
    },
    240_000,
);

it.runIf(canIsolate)(
    'says that nobody is heard when the cable is pulled, blames no device for it, and goes on by itself',
    async () => {
        const { trunk, program, connected } = await start({
            devices: { 1: { instance: 11, ...setpoint() }, 9: { instance: 13, ...setpoint() } },
        });
        const { main } = program;
        const status = main.getByRole('button', { name: 'BACnet MS/TP', exact: true });
        const advice = async () => (await status.getAttribute('aria-description')) ?? '';
        await connected();
        await StartFullScan(program);
        await ScanEnded(program);
        // The adapter stays in place, unlike with `pullOut`, so the port doesn't fail; there is
        // just nothing to hear.
        trunk.adapter.isOnTrunk = false;
        await main.getByRole('treeitem').filter({ hasText: '11 - ' }).first().click();
        await until('the status says so', async () => /No other station is heard/.test(await advice()), 120_000);
        await main.getByRole('button', { name: /^Open notifications/ }).click();
        await main
            .getByText('No other station is heard. Check the cable, and that the others are switched on.')
            .first()
            .waitFor();
        expect(await main.getByText(/isn't answering/).count()).toBe(0);
        trunk.adapter.isOnTrunk = true;
        await until('the status is well again', async () => /^Connected/.test(await advice()), 60_000);
        // Emptied so that tokens from before don't count: each of the three stations has to pass
        // the token on anew.
        trunk.bus.log.length = 0;
        const passesOn = (from: unknown) =>
            trunk.bus.log.some(frame => frame.from === from && frame.octets[2] === frameTypes.token);
        await until('all have their turns', () => [1, 9, 'ours'].every(passesOn));
    },
    240_000,
);
