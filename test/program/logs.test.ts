/*
 * Tests the program's alarm list and Activity Log against simulated devices that raise events,
 * refuse requests and send floods of messages. Most of the tests begin with `start`, which returns
 * once the program has noticed device 7, and they then set events off at the device and follow
 * them through the window. Alarm tests compare the counter on the toolbar with the state kept by
 * the device, since the two have to agree. Log tests check what the rows show and, where messages
 * are exported, the written files too.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram } from '.';
import { utf8 } from '../Packets';
import { Analog, AwaitsAcknowledgement, Campus, RaiseEvent, RecordValue, Refusal } from '../site';
import { sees } from './Hands';
import { ScanEnded, StartFullScan } from './Scanning';

/**
 * Where the simulated devices send their notifications and messages.
 */
const PROGRAM = { address: '10.47.0.2:47808' };
const SENSOR = 'analog-input 1';
/**
 * The trend log holds 120 records, fewer than a test below writes, so that the oldest ones are
 * pushed out.
 */
const objects = [
    Analog(SENSOR, 'Supply Temp', 35.5, 'degrees-celsius'),
    { id: 'trend-log 1', name: 'Supply Trend', properties: { 'buffer-size': 120 } },
];

async function start(settings?: Record<string, unknown>) {
    const devices = [
        { instance: 7, name: 'AHU', network: 5, objects },
        { instance: 8, name: 'Supervisor', network: 5, objects: [Analog('analog-input 2', 'Flapping', 1, 'percent')] },
    ];
    const program = await StartProgram({ devices, settings });
    // The device announces itself only after the network is up, as an earlier announcement could
    // go unheard. Waiting for its instance in the log makes sure that the tests start with a known
    // device.
    await program.logged('BACnet network connected');
    const device = program.site.device(7);
    device.announce();
    await program.logged('(instance 7)');
    const page = program.main;
    const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click();
    return { program, device, page, press, deviceKey: `/IP/${device.address}/5/01/7` };
}

it.runIf(canIsolate)(
    'an alarm waits until the device has accepted its acknowledgement',
    async () => {
        const { program, device, page, press } = await start();
        const alarms = page.getByRole('toolbar').getByRole('button', { name: /^Alarms/ });
        // The alarm is over again with the second event, yet the counter must stay at 1: it goes
        // by the missing acknowledgement, not by the present state.
        RaiseEvent(device, SENSOR, 'high-limit', { to: PROGRAM, message: 'Supply air too warm', quietAck: true });
        RaiseEvent(device, SENSOR, 'normal', { to: PROGRAM, unconfirmed: true });
        await expect.poll(() => alarms.innerText()).toMatch(/1/);

        // The hook sees every request but throws only for the acknowledgement, which the device
        // then answers with an error; other services go on working.
        device.traits.before = ({ service }) => {
            if (service === 'acknowledgeAlarm') throw new Refusal('services', 'service-request-denied');
        };
        await alarms.click();
        await page.getByRole('row', { name: /Normal → High limit.*Exceeding value: 35.5; Status flags: in alarm/ }).waitFor();
        await press('Acknowledge…');
        await press(/^Send/);
        await page.getByRole('article').getByText('Refused', { exact: true }).waitFor();
        await press('View in Activity Log');
        await page.getByRole('row', { name: /Error - Acknowledge Alarm: services, service request denied/ }).click();
        await page.getByRole('row', { name: /Confirmed Request - Acknowledge Alarm: analog input \(1\), high limit/ }).waitFor();
        // A refused acknowledgement must leave the alarm waiting. If the counter fell on sending
        // alone, this would fail.
        expect(await alarms.innerText()).toMatch(/1/);

        // Lifts the refusal, so that the same alarm can be acknowledged at the second attempt.
        device.traits.before = undefined;
        await alarms.click();
        await press('Acknowledge…');
        await press(/^Send/);
        await expect.poll(() => alarms.innerText()).not.toMatch(/1/);
        // The counter shows what the program believes; this asks the device whether the
        // acknowledgement has arrived.
        expect(AwaitsAcknowledgement(device, SENSOR)).toBe(false);

        // Over before anyone looks: only its notification still tells which limit it was.
        RaiseEvent(device, SENSOR, 'low-limit', { to: PROGRAM, timestamp: { sequenceNumber: 4 } });
        RaiseEvent(device, SENSOR, 'normal', { to: PROGRAM });
        await expect.poll(() => alarms.innerText()).toMatch(/1/);
        // Escape closes the dialog on top, so the names follow the order in which the dialogs lie
        // over each other. Both have to go before the tree can be clicked.
        for (const left of ['BACnet Commands', 'Alarms and Events']) {
            await page.getByRole('dialog', { name: left }).waitFor();
            await page.keyboard.press('Escape');
        }
        await page
            .getByRole('treeitem', { name: /AHU|\b7\b/ })
            .last()
            .click();
        await press('Active events');
        await page.getByText('1 object listed, 1 transition not acknowledged').waitFor();
        await press('Acknowledge…');
        await press(/^Send/);
        await expect.poll(() => alarms.innerText()).not.toMatch(/1/);
        expect(AwaitsAcknowledgement(device, SENSOR)).toBe(false);
        expect(program.consoleProblems).toEqual([]);
    },
    120_000,
);

it.runIf(canIsolate)(
    'an alarm that another device has passed on outlasts a flapping point, and is acknowledged where it was raised',
    async () => {
        const { program, device, page, press } = await start();
        const supervisor = program.site.device(8);
        const alarms = page.getByRole('toolbar').getByRole('button', { name: /^Alarms/ });
        // The notification arrives from the supervisor although device 7 raised the event, so the
        // sender's address is the wrong place for the acknowledgement.
        RaiseEvent(device, SENSOR, 'high-limit', { to: PROGRAM, through: supervisor });
        await expect.poll(() => alarms.innerText()).toMatch(/1/);
        // Each of the 600 events has its own sequence number and so counts as a new one. The pause
        // after every twentieth, 30 in all, gives the messages time to get out instead of piling
        // up in one go.
        for (let sequenceNumber = 0; sequenceNumber < 600; sequenceNumber++) {
            const timestamp = { sequenceNumber };
            RaiseEvent(supervisor, 'analog-input 2', 'high-limit', { to: PROGRAM, timestamp, unconfirmed: true });
            if (sequenceNumber % 20 === 0) await new Promise(resolve => setTimeout(resolve, 20));
        }
        // Together 601 notifications have come in, but the counter says 2: one for the alarm
        // passed on and one for the flapping point, however often it was raised.
        await expect.poll(() => alarms.innerText()).toMatch(/2/);
        await alarms.click();
        await page.getByRole('switch', { name: 'Show only notifications awaiting acknowledgement' }).click();
        await page
            .getByRole('row', { name: /analog input \(1\)/ })
            .getByRole('button', { name: 'Acknowledge…' })
            .click();
        await press(/^Send/);
        await expect.poll(() => alarms.innerText()).toMatch(/1/);
        // Checks both devices, as an acknowledgement sent to the supervisor by mistake would show
        // up here. Its own alarm must still be waiting.
        expect([AwaitsAcknowledgement(device, SENSOR), AwaitsAcknowledgement(supervisor, 'analog-input 2')]).toEqual([
            false,
            true,
        ]);
        expect(program.consoleProblems).toEqual([]);
    },
    120_000,
);

it.runIf(canIsolate)(
    'the activity log keeps a password out of sight, and leads from a ReadRange to the log itself',
    async () => {
        const { program, device, page, press, deviceKey } = await start({ showNotificationWindowOnError: false });
        // Puts a request straight into the queue, without going through the commands window. The
        // cast turns off type checking, so the parameters have to be right as written.
        const push = (action: string, parameters: object) =>
            program.send('broker:BACnetQueuePush', { action: `bacnetClient:${action}`, parameters } as never);
        await press('Activity Log');
        await push('SendDeviceCommunicationControl', {
            networkKey: deviceKey,
            enableDisable: 0,
            password: 'open-sesame',
            usePassword: true,
        });
        await page.getByRole('row', { name: /Confirmed Request - Device Communication Control/ }).click();
        await press('View raw JSON and bytes');
        const shown = await page.getByRole('treegrid').innerText();
        // 2A is the ASCII code of an asterisk: the raw octets have to be masked as well, not only
        // the readable text.
        expect(shown).toContain('2A 2A 2A');
        // The row need only exist, not be in view. Either answer of the device will do, as the
        // test is about the log.
        await page.getByRole('row', { name: /inbound.*(Reject|Device Communication Control)/ }).waitFor({ state: 'attached' });
        const texts = [shown];
        for (const format of ['CSV', 'JSON']) {
            const file = program.file(`log.${format.toLowerCase()}`);
            program.dialogs.answer(file);
            await press(`Export ${format}`);
            await page.getByText(new RegExp(`^Saved \\d+ messages to ${file}`)).waitFor();
            texts.push(readFileSync(file, 'utf8'));
        }
        for (const text of texts) {
            expect(text).toContain('Device Communication Control');
            // Looks for the password's end as text and for "sesa" as hex octets, with or without
            // spaces between them. The check before it makes sure that the message is there at
            // all, since an empty export would pass this one.
            expect(text).not.toMatch(/sesame|73 *65 *73 *61/i);
        }

        // Writes -1 to -130 into room for 120 records: the first ten drop out, and record 120 is
        // the newest with -130.
        for (let value = 1; value <= 130; value++) RecordValue(device.object('trend-log 1'), -value);
        // Asks for two records only. The viewer opened from this reply must fetch the log itself
        // to show 50 of 120.
        await push('SendReadRangeWithPosition', {
            networkKey: deviceKey,
            objectType: 20,
            objectInstance: 1,
            propertyIdentifier: 131,
            referenceIndex: 1,
            count: 2,
        });
        await page.getByLabel('Search').fill('complex read range');
        await page.getByRole('row', { name: /Complex Ack - Read Range/ }).click();
        await press('Open in Log Viewer');
        await page.getByText('120 records in the log, 50 shown').waitFor();
        await page.getByRole('row', { name: /^120 .* -130 Normal$/ }).waitFor();
        await sees(page.getByText('Copied'), () => press('Copy as CSV'));
        expect(program.consoleProblems).toEqual([]);
    },
    120_000,
);

it.runIf(canIsolate)(
    'a long reply can be read to its end, and its links lead to the objects',
    async () => {
        // With 300 objects the device's object list becomes a long reply, and the link clicked
        // below belongs to its far end. A reply that was cut short in the display would have no
        // such link.
        const program = await StartProgram({
            devices: Campus({ devices: 1, objects: 300 }),
            settings: { discoveryTimeout: 1, activityLogMaxRecordCount: 2000 },
        });
        const page = program.main;
        await StartFullScan(program);
        await ScanEnded(program);
        await page.getByRole('button', { name: 'Activity Log', exact: true }).click();
        await page.getByLabel('Search', { exact: true }).fill('100000 complex object list');
        await page
            .getByRole('row', { name: /inbound/ })
            .last()
            .click();
        await page.getByRole('heading', { name: 'Complex Ack' }).scrollIntoViewIfNeeded();
        await page.getByRole('link', { name: 'analog input (300)' }).click();
        await page.getByRole('region', { name: 'Properties' }).getByText('Analog Input (300)').first().waitFor();
    },
    120_000,
);

it.runIf(canIsolate)(
    'the row that is selected or scrolled to stays in its place while messages pour in',
    async () => {
        const { program, device, page, press } = await start({ activityLogMaxRecordCount: 1000 });
        let sent = 0;
        // Sends `count` messages and returns once the log shows them all. `sent` runs on across
        // calls and also numbers the objects, so each row can be found by its instance: 60, then
        // 210, then 360.
        async function pour(count: number): Promise<void> {
            // `end` is fixed before the first message; the `++sent` inside the message moves the
            // loop on.
            for (const end = sent + count; sent < end;)
                device.tell(
                    'iHave',
                    {
                        deviceIdentifier: device.self.id,
                        objectIdentifier: { type: 0, instance: ++sent },
                        objectName: utf8('Sensor'),
                    },
                    PROGRAM,
                );
            await page.getByText(new RegExp(`^Showing ${sent} of`)).waitFor();
        }
        const row = (instance: number) => page.getByRole('row', { name: new RegExp(`inbound.*analog input \\(${instance}\\)`) });
        // Gives undefined while the row isn't rendered, so a row that was pushed out of view can't
        // pass for one that stayed.
        const topOf = async (instance: number) => (await row(instance).boundingBox())?.y;
        await press('Activity Log');
        await page.getByLabel('Search').fill('i-have');
        await pour(60);

        await row(57).click();
        await page.getByRole('heading', { name: 'Message Details' }).waitFor();
        // Measured only after the details have opened, as their appearance may move the rows.
        const selectedAt = await topOf(57);
        await pour(150);
        await pour(150);
        await expect.poll(() => topOf(57)).toBe(selectedAt);

        await row(57).click();
        // Newer messages stand higher up, so scrolling upwards leads from row 57 to row 150. This
        // time the row to be kept in place is one that was only scrolled to.
        await page.mouse.wheel(0, -2400);
        await row(150).waitFor();
        await row(150).hover();
        const scrolledTo = await topOf(150);
        await pour(150);
        await expect.poll(() => topOf(150)).toBe(scrolledTo);

        // Home returns to the newest messages, and the list must follow them again: the last of
        // the ten new rows appears above the place where row 57 stood.
        await page.keyboard.press('Home');
        await pour(10);
        await expect.poll(() => topOf(sent)).toBeLessThan(selectedAt!);
        const file = program.file('log.json');
        program.dialogs.answer(file);
        await press('Export JSON');
        await page.getByText(`Saved ${sent} messages`).waitFor();
        // By now 520 messages have been sent, below the limit of 1000 set at the start, so none
        // may be missing from the file.
        expect(JSON.parse(readFileSync(file, 'utf8'))).toHaveLength(sent);

        await press('Clear log');
        // The confirmation has a button of the same name, so the search is confined to the alert
        // dialog.
        await page.getByRole('alertdialog').getByRole('button', { name: 'Clear log' }).click();
        await page.getByText('No messages match the current filters.').waitFor();
        expect(program.consoleProblems).toEqual([]);
    },
    120_000,
);
