/*
 * Runs the whole program with virtual devices and checks it from three sides: the page, the saved
 * brindor.json and the frames that the simulated site has heard. Actions sent through `ask` create
 * devices and objects, while the page is worked with mouse and keyboard as a user would. The first
 * test takes the network link down, the second puts a peer on the network, and the third provokes
 * messages to the user. A restart needs fresh handles and counts of log lines, because the log
 * still holds the lines of the run before.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { ServiceOf } from '../../src/Common/Packet';
import { OBJECT_TYPE } from '../../src/Enumerations/Identifiers';
import { readFrame } from '../../src/Platform/BACnetStack/Frame/Frame';
import { networkMessages } from '../../src/Platform/BACnetStack/Frame/NetworkMessages';
import { any, Decode, ValueOctets } from '../Packets';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { Keys, Mouse } from './Hands';
import { AcknowledgeAlarm, SubscribeAndRestore } from './Maintenance';
import { ExportDatabase, ExportedEntries, ScanEnded, StartFullScan } from './Scanning';
import { asking } from './VirtualDevices';

/**
 * The position decides the instance number: 'empty' becomes 5000 and 'trend-log-multiple', at
 * index 6, becomes 5006.
 */
const TEMPLATES = [
    'empty',
    'sample-points',
    'writable-outputs',
    'alarms-and-events',
    'utility-meter',
    'hvac-control',
    'trend-log-multiple',
];
const FIRST = 5000;
/**
 * Index 3 makes this 5003. If the template were renamed in the list alone, indexOf would give -1
 * and this would silently become 4999.
 */
const ALARMING = FIRST + TEMPLATES.indexOf('alarms-and-events');
/**
 * A string, because it is compared with the keys that Object.entries gives.
 */
const LOG_BUFFER = '131';
/**
 * Searched for in the raw text of the saved file, so it must not occur there for another reason.
 */
const LATER = 'Made after the backup';

/**
 * Reads the disk anew at each call, so a polling `until` sees the latest save.
 */
const saved = (program: Driver) => readFileSync(join(program.documents, 'brindor.json'), 'utf8');

async function readLogAndEditSchedule({ main }: Driver): Promise<void> {
    // A locator is resolved at each use, so this one serves the log's dialog and then the
    // schedule's. The first has to be left before the second opens.
    const dialog = main.getByRole('dialog');
    await Mouse.select(main, 'Temperature log');
    await main.getByRole('button', { name: 'View log' }).click();
    await dialog.getByRole('row', { name: /^2 .* Normal$/ }).waitFor();
    await Mouse.leave(dialog);

    await Mouse.select(main, 'Setpoint schedule');
    await main.getByRole('button', { name: 'Edit weekly schedule', exact: true }).click();
    await Mouse.type(dialog.getByRole('textbox', { name: 'Row 1 Time' }), '05:15');
    await dialog.getByRole('button', { name: 'Send request' }).click();
    await dialog.getByText('Simple Ack - Write Property').first().waitFor();
    await Mouse.leave(dialog);
    // The acknowledgement proves that the device accepted the request; this row proves that the
    // page shows the new time as well.
    await main
        .locator('[data-property="123"]')
        .getByRole('row', { name: /Monday 05:15/ })
        .waitFor();
}

it.runIf(canIsolate)(
    'is a building without any network: devices are scanned, written, backed up and restored, alarms acknowledged and logs read',
    async () => {
        const program = await StartProgram({
            devices: [],
            settings: { network: { BACnetIP: { enabled: true, adapter: 'unbound' } } },
        });
        const first = await asking(program);
        // Added one after the other, so that the devices arrive in the order of TEMPLATES.
        for (const [at, template] of TEMPLATES.entries()) await first.ask({ action: 'add', instance: FIRST + at, template });
        // The link goes down before the restart, so the second run has no network from its very
        // start.
        program.computer.namespace.ip('link set eth0 down');
        await program.restart();

        const { main } = program;
        await main.getByRole('dialog').getByRole('button', { name: 'Connect', exact: true }).click();
        // Splitting at a text that occurs n times gives n + 1 parts. More than two parts therefore
        // means a second connection in the log; the line of one run is not enough.
        await until('it is connected', () => program.log().split('BACnet network connected').length > 2);
        await StartFullScan(program);
        await ScanEnded(program);
        const devices: string[] = [];
        const failures: string[] = [];
        for await (const [key, entry] of ExportedEntries(await ExportDatabase(program))) {
            // A key such as /IP/address/0//999 splits into '', 'IP', the address, '0', '' and
            // '999', which puts the device at index 5. A seventh part exists for entries below a
            // device, so entries without one are counted as the devices.
            const [, , , , , device = '', type] = key.split('/');
            if (type === undefined) devices.push(device);
            // A property without a value counts as a failed read; the log buffer is exempt.
            for (const [property, node] of Object.entries(entry))
                if (!node.PropertyValue && property !== LOG_BUFFER) failures.push(`${key}: ${property}`);
        }
        // The numbers are sorted as strings, character by character, which is why '4000002' comes
        // before '5000'. A device exported twice would fail here too.
        expect(devices.toSorted()).toEqual(['4000002', ...TEMPLATES.map((_, at) => String(FIRST + at))]);
        expect(failures).toEqual([]);

        // The handle from before the restart is not used again; this one belongs to the second
        // run.
        const { ask, states } = await asking(program);
        const { simulation } = await ask({ action: 'describeObjectTypes' });
        const id = simulation.devices.at(-1)!.id;
        await ask({ action: 'selfTest', id });
        const test = await until('the self-test has ended', () => states.at(-1)?.selfTests[id]?.result);
        expect(test).toMatchObject({ ok: true, recordsRead: 150 });

        // count() does not wait, so the check makes sense here, after the scan and the self-test
        // have ended.
        await expect(main.getByText('no device answered').count()).resolves.toBe(0);
        await main.locator('#notification-drawer').getByRole('button', { name: 'Close' }).click();
        await readLogAndEditSchedule(program);
        // Before the restore, with which the device forgets its alarms.
        await AcknowledgeAlarm(program);

        const alarming = simulation.devices.find(({ instance }) => instance === ALARMING)!;
        await SubscribeAndRestore(program, ALARMING, async () => {
            // The object has to reach the file before the restore goes on. Otherwise the later
            // check that the name is gone could pass because it had not been written yet.
            await ask({ action: 'addObject', id: alarming.id, objectType: 'analog-value', objectInstance: 77, name: LATER });
            await until('the object is saved', () => saved(program).includes(LATER));
        });
        await until('the object is gone', () => !saved(program).includes(LATER));
        expect(program.consoleProblems).toEqual([]);
    },
    400_000,
);

const PEER = 999;
const { ANALOG_OUTPUT, DEVICE, NOTIFICATION_CLASS } = OBJECT_TYPE;
/**
 * Covers the seven days from the first to the last hundredth of a second, so the recipient gets
 * its alarms whenever the test runs.
 */
const wholeDay = {
    validDays: new Array<boolean>(7).fill(true),
    fromTime: { hour: 0, minute: 0, second: 0, hundredths: 0 },
    toTime: { hour: 23, minute: 59, second: 59, hundredths: 99 },
};

it.runIf(canIsolate)(
    'serves a peer on the network, keeps what it has written after a kill too, and is never asked there by ourselves',
    async () => {
        const program = await StartProgram({ devices: [{ instance: PEER }] });
        const { site } = program;
        const peer = site.device(PEER);
        await program.logged('BACnet network connected');
        const { ask } = await asking(program);
        await ask({ action: 'add', instance: FIRST, template: 'writable-outputs' });
        const { simulation } = await ask({ action: 'add', instance: ALARMING, template: 'alarms-and-events' });
        const network = simulation.networkInStack!;
        // A virtual device is addressed as a station on a network behind the program's own
        // address. Its station address is the instance in two octets, high one first: 5003 gives
        // 19 and 139, since 19 * 256 + 139 = 5003. Instances above 65535 would lose their upper
        // bits.
        const at = (instance: number) => ({
            address: `${program.computer.address}:47808`,
            behind: { network, address: Buffer.of(instance >> 8, instance & 0xff) },
        });
        // Sees what the site has heard since the last `forget`, so each phase that counts messages
        // clears the record first.
        const heard = (service: string) => site.heard.map(({ octets }) => Decode(octets)).filter(it => ServiceOf(it) === service);

        site.forget();
        await StartFullScan(program);
        await ScanEnded(program);
        // A request to a virtual device over the wire would name its network as the destination.
        // The scan must reach these devices without sending such a frame.
        const toUs = site.heard.filter(({ octets }) => readFrame(0, octets)?.npdu?.destination?.network === network);
        expect(toUs).toEqual([]);

        site.forget();
        peer.station.sendNetworkMessage('whoIsRouterToNetwork', { networkNumber: network });
        const isRouter = ({ octets }: { octets: Uint8Array }) =>
            readFrame(0, octets)?.npdu?.messageType === networkMessages.iAmRouterToNetwork.type;
        await until('the router has answered', () => site.heard.some(isRouter));
        // An empty station address means a broadcast on that network, so both devices answer.
        // `at(0)` supplies just the address of the program; its `behind` is replaced.
        peer.tell('whoIs', {}, { ...at(0), behind: { network, address: Buffer.of() } });
        await until('both devices have answered', () => heard('iAm').length >= 2);
        const recipient = { device: { type: DEVICE, instance: PEER } };
        const destination = { ...wholeDay, recipient, processIdentifier: 42, issueConfirmedNotifications: true };
        const recipients = { objectIdentifier: { type: NOTIFICATION_CLASS, instance: 1 }, propertyIdentifier: 102 };
        // Makes the peer a recipient of the device's alarms, for all three kinds of transition.
        const listOfElements = ValueOctets('notification-class', 'recipient-list', [
            { ...destination, transitions: [true, true, true] },
        ]);
        await expect(peer.ask('addListElement', { ...recipients, listOfElements }, at(ALARMING))).resolves.toBe('simpleAck');
        await until('the alarm has come', () => heard('confirmedEventNotification')[0], 60_000);
        const valve = { objectIdentifier: { type: ANALOG_OUTPUT, instance: 1 }, propertyIdentifier: 85 };
        // 37.5 is exact in a REAL (tag 4), so its octets can be searched for in the answer after
        // the restart.
        const command = { ...valve, propertyValue: any(4, 37.5), priority: 8 };
        await expect(peer.ask('writeProperty', command, at(FIRST))).resolves.toBe('simpleAck');
        // The value must be on disk before the kill, as the test is about what survives it.
        await until('it is saved', () => saved(program).includes('37.5'));

        program.process.kill();
        await program.process.ended;
        await program.restart();
        await until('the device is back', () => program.log().split(`Virtual device ${FIRST} (`).length > 2);
        await until('it is connected', () => program.log().split('BACnet network connected').length > 2);
        // Without this, the alarm from before the kill would satisfy the last wait at once.
        site.forget();
        await expect(peer.ask('readProperty', valve, at(FIRST))).resolves.toBe('complexAck');
        // A complexAck says that a value came back, not which one, so the encoded 37.5 is looked
        // for inside the frames.
        expect(site.heard.some(({ octets }) => Buffer.from(octets).includes(Buffer.from(any(4, 37.5))))).toBe(true);
        await until('alarms come again', () => heard('confirmedEventNotification')[0], 60_000);
    },
    240_000,
);

it.runIf(canIsolate)(
    'tells the user of a schedule that drives nothing, a refused object, a file that takes no changes and a silent source',
    async () => {
        const source = { id: 'analog-input 1', properties: { 'present-value': 21.5 } };
        const program = await StartProgram({ devices: [{ instance: PEER, objects: [source] }] });
        await program.logged('BACnet network connected');
        const { ask } = await asking(program);
        const { lastResult } = await ask({ action: 'add', instance: FIRST, template: 'empty' });
        const device = { id: lastResult!.deviceId };
        await ask({ action: 'addObject', ...device, objectType: 'binary-output', name: 'Fan' });
        const { main } = program;
        const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true }).first();
        const openPage = async () => {
            await program.main.getByRole('button', { name: 'Settings', exact: true }).first().click();
            await program.main.getByRole('button', { name: /^Virtual devices/ }).click();
        };
        await openPage();
        await button(/^Add an object to/).click();
        const form = main.getByRole('dialog').last();
        await Keys.type(form.getByRole('combobox', { name: 'Object type' }), 'Schedule');
        await main.keyboard.press('Enter');
        await button('Add reference').click();
        const valueType = form.getByLabel('Value type');
        // The type follows the reference by itself after a moment. REAL is chosen after that, so
        // that it contradicts a type already known.
        await until('the schedule takes the type of the fan', async () => /Enumerated/.test(await valueType.innerText()));
        await valueType.click();
        await main.getByRole('option', { name: 'REAL' }).click();
        await form.getByText('This property takes Enumerated values, not REAL').waitFor();

        // The binary output made above already has this name, so the device refuses the object.
        await Mouse.type(form.getByLabel('Object_Name'), 'Fan');
        await main.mouse.click(3, 300);
        await form.getByRole('switch', { name: 'View raw' }).scrollIntoViewIfNeeded();
        await form.getByRole('button', { name: 'Add object' }).click();
        const refusal = form.getByText('already named');
        await refusal.waitFor();
        // Being visible to Playwright does not mean being on screen. elementFromPoint gives null
        // outside the viewport and the covering element under an overlay; `contains` is false for
        // both.
        const isShown = (element: HTMLElement | SVGElement) => {
            const { x, y } = element.getBoundingClientRect();
            return element.contains(document.elementFromPoint(x + 1, y + 1));
        };
        expect(await refusal.evaluate(isShown)).toBe(true);
        await main.keyboard.press('Escape');
        // Filtered by the refusal, because `last()` alone could match another dialog once this one
        // has closed.
        await form.filter({ has: refusal }).waitFor({ state: 'detached' });

        // No file can take the place of a folder.
        const path = join(program.documents, 'brindor.json');
        // The file must go first: mkdirSync fails where a file stands, even with `recursive`.
        rmSync(path);
        mkdirSync(join(path, 'folder'), { recursive: true });
        const { station, traits } = program.site.device(PEER);
        const networkKey = `/IP/${station.address}/0//${PEER}`;
        const simulation = {
            algorithm: 'follow',
            parameters: { source: { networkKey, objectType: 'analog-input', objectInstance: 1 } },
        };
        // Two objects follow the same source, so the single notice expected at the end shows that
        // their timeouts are gathered into one.
        for (const name of ['One', 'Other'])
            await ask({ action: 'addObject', ...device, objectType: 'analog-value', name, simulation });
        await main.getByText('could not be saved').waitFor();

        traits.silent = true;
        await button('Close').click();
        await button(/notification/i).click();
        const notices = main.getByRole('complementary', { name: 'Notifications' }).getByText("isn't answering");
        // Waits until the notice has counted more than one timeout; the first alone would not show
        // that later ones join it.
        await notices.filter({ hasText: /[2-9] background reads timed out/ }).waitFor({ timeout: 60_000 });
        expect(await notices.count()).toBe(1);
    },
    240_000,
);
