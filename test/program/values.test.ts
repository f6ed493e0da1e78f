/*
 * Opens values of played devices in the property pane, sends changes through the commands window,
 * and compares what reaches the device with what was expected. A table of values drives the first
 * test, which edits or removes each one unchanged and checks the request octet by octet. The
 * others write a priority slot, extend a calendar and a schedule, and move a file in both
 * directions. They share a pattern: the record of the site is emptied before an action where
 * earlier requests would be mistaken for its result.
 */
import { readFileSync, writeFileSync, existsSync } from 'node:fs';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { Breakdown, ContentOf, PlayedFile, Scrambled, SmallBuilding, Tagged } from '../site';
import { encodeValue, joined, objectId, propertyNumber, type Given } from '../site/Values';
import { OpenDevice } from './PropertyPane';

/**
 * In BACnet dates and times 255 stands for "any".
 */
const anyDate = { year: 255, month: 255, day: 255, weekday: 255 };
/**
 * Years count from 1900 and weekdays from Monday as 1, so this is Thursday, 17 September 2026.
 */
const day = { year: 126, month: 9, day: 17, weekday: 4 };
const dayWithoutWeekday = { ...day, day: 30, weekday: 255 };
const time = (hour: number, hundredths = 0) => ({ hour, minute: 0, second: 0, hundredths });
/**
 * The position of a value becomes its hour: the second one gets 01:00:00.05. The hundredths are
 * there because an editor that keeps only whole seconds would lose them.
 */
const times = (...values: Uint8Array[]) => values.map((value, hour) => ({ time: time(hour, 5), value }));
/**
 * A weekly schedule has seven days, whatever is given. Days left out become empty lists, so
 * `week()` is a week without any entry.
 */
const week = (...days: Uint8Array[][]) => Array.from({ length: 7 }, (_, at) => ({ daySchedule: times(...(days[at] ?? [])) }));
const event = (period: object, ...values: Uint8Array[]) => ({ period, listOfTimeValues: times(...values), eventPriority: 3 });
const point = { objectIdentifier: objectId('analog-input 0'), propertyIdentifier: 85 };
/**
 * `more` is spread last and so replaces the defaults. The days and transitions are mixed, so that
 * a swapped or shifted bit changes the octets.
 */
const destination = (recipient: object, more?: object) => ({
    validDays: [false, true, true, false, false, false, true],
    fromTime: time(8, 5),
    toTime: time(17),
    recipient,
    processIdentifier: 0,
    issueConfirmedNotifications: true,
    transitions: [true, false, true],
    ...more,
});
/**
 * An empty `hex` gives an address without octets, which stands for a broadcast on that network.
 */
const address = (networkNumber: number, hex: string) => ({ address: { networkNumber, macAddress: Buffer.from(hex, 'hex') } });
const { Null, Real, Enumerated, Text, Octets } = Tagged;

/**
 * Includes the special patterns of the standard: month 13 for odd and 14 for even months, day 32
 * for the last of a month, and week 6 for its last seven days. An editor that takes them for
 * mistakes, or turns them into real dates, changes the value.
 */
const calendarEntries = [
    { date: day },
    { date: dayWithoutWeekday },
    { date: { ...anyDate, weekday: 1 } },
    { date: { ...anyDate, month: 13, day: 32 } },
    { dateRange: { startDate: dayWithoutWeekday, endDate: anyDate } },
    { weekNDay: Uint8Array.of(255, 6, 1) },
    { weekNDay: Uint8Array.of(14, 255, 255) },
];

/** Object type, property and value. Of a list whose rows have buttons, each element goes its way alone. */
const editable: [string, string, Given][] = [
    ['schedule', 'weekly-schedule', week([Enumerated(1), Enumerated(0)], [], [Null])],
    [
        'schedule',
        'weekly-schedule',
        week([], [Real(21.3), Real(0), Real(-1e-7), Real(3e30), Null], [], [], [], [], [Tagged.Double(0.1)]),
    ],
    ['schedule', 'weekly-schedule', week([Tagged.Boolean(false), Tagged.Boolean(true), Tagged.Unsigned(0), Tagged.Signed(-3)])],
    [
        'schedule',
        'weekly-schedule',
        week([Text('007'), Text(' Süd '), Text(''), Octets('0012'), Octets(''), Tagged.Bits('0010')]),
    ],
    [
        'schedule',
        'weekly-schedule',
        week([Tagged.Date(dayWithoutWeekday), Tagged.Time({ ...time(7), second: 255 }), Tagged.Object('device 99')]),
    ],
    ['schedule', 'weekly-schedule', week()],
    [
        'schedule',
        'exception-schedule',
        [
            event({ calendarReference: objectId('calendar 0') }, Enumerated(0), Null),
            event({ calendarReference: objectId('calendar 2') }),
            ...calendarEntries.map(calendarEntry => event({ calendarEntry }, Real(18.5))),
        ],
    ],
    ['schedule', 'effective-period', { startDate: anyDate, endDate: anyDate }],
    ['schedule', 'effective-period', { startDate: day, endDate: dayWithoutWeekday }],
    ['calendar', 'date-list', [...calendarEntries, { dateRange: { startDate: { ...anyDate, month: 1, day: 1 }, endDate: day } }]],
    [
        'notification-class',
        'recipient-list',
        [
            destination({ device: objectId('device 0') }),
            destination({ device: objectId('device 389999') }, { transitions: [false, false, false] }),
            destination(address(0, 'C0A803FFBAC0')),
            destination(address(5, '0012'), { toTime: { hour: 255, minute: 255, second: 255, hundredths: 255 } }),
            destination(address(65535, '')),
        ],
    ],
    ['trend-log', 'log-device-object-property', { ...point, propertyArrayIndex: 0, deviceIdentifier: objectId('device 1200') }],
    ['event-enrollment', 'object-property-reference', { objectIdentifier: objectId('130 4194303'), propertyIdentifier: 9000 }],
    ['loop', 'controlled-variable-reference', point],
    ['loop', 'setpoint-reference', Tagged.Raw('0e 0c00000000 1955 0f')],
    [
        'group',
        'list-of-group-members',
        [
            {
                objectIdentifier: point.objectIdentifier,
                listOfPropertyReferences: [{ propertyIdentifier: 87, propertyArrayIndex: 0 }],
            },
        ],
    ],
];

/**
 * The numbers of the two services that a button in this table leads to, as they stand in the
 * request.
 */
const WRITE_PROPERTY = 15;
const REMOVE_LIST_ELEMENT = 9;
/** In a confirmed request to a device of the local network. */
const SERVICE_OFFSET = 9;
const hex = (octets: Uint8Array | number[]) => Buffer.from(octets).toString('hex');
const closeCommands = ({ main }: Driver) => main.getByRole('button', { name: 'Commands', exact: true }).click();

it.runIf(canIsolate)('changes nothing when a value is edited and sent as it is', async () => {
    // The position in the table is also the object's instance, which keeps objects of one type
    // apart and lets the loop below find each again.
    const objects = editable.map(([type, property, value], at) => ({ id: `${type} ${at}`, properties: { [property]: value } }));
    const program = await StartProgram({ devices: [{ instance: 1001, objects }] });
    const { main, site } = program;
    const { pane, open } = await OpenDevice(program, 1001);
    // In front of the service number stand four octets of BVLC, two of NPDU and three of the
    // request's own header: 4 + 2 + 3 = 9. Reads and other traffic drop out here.
    const changes = () =>
        site.heard.filter(({ octets }) => [WRITE_PROPERTY, REMOVE_LIST_ELEMENT].includes(octets[SERVICE_OFFSET]!));

    for (const [instance, [type, name, value]] of editable.entries()) {
        const id = objectId(`${type} ${instance}`);
        const property = propertyNumber(name);
        const encoded = encodeValue(id.type, property, value);
        // A list is taken apart, since each of its rows has its own button. The weekly schedule is
        // an array too, but is edited as a whole, so its days are joined into one value, as are
        // the parts of a single one.
        const elements = Array.isArray(encoded) && name !== 'weekly-schedule' ? encoded : [joined(encoded)];
        // The lookahead passes over the device's own entry, and the colon with the end of the line
        // keeps instance 1 from matching 11.
        await open(new RegExp(`^(?!Dev).*: ${instance}$`, 'i'));
        // From the last one, as a removal moves those behind it.
        for (const [index, element] of [...elements.entries()].reverse()) {
            const label = `${type} ${instance}, ${name}, ${index + 1}`;
            // `changes()[0]` is then the request for this element and not for the one before.
            site.forget();
            await pane
                .locator(`[data-property="${property}"]`)
                .locator('button', { hasText: /Edit|Remove/ })
                .nth(index)
                .click();
            const send = main.getByRole('button', { name: 'Send request' });
            await send.waitFor();
            // The reasons the window gives for not sending. They are checked softly, so that one
            // bad value doesn't hide the results of the rest of the table; the button is left
            // alone if there are any.
            const refusals = await main.locator('[data-send-reason]').allInnerTexts();
            expect.soft(refusals, label).toEqual([]);
            if (refusals.length === 0) {
                await send.click();
                const failure = main.getByText('Failed', { exact: true });
                // A failed command ends the wait as well. If nothing was sent, the comparison
                // below reports "not sent" under this label instead of running into a timeout.
                await until(label, async () => changes().length > 0 || (await failure.count()) > 0);
                // Tag 0c holds the object identifier, ten bits of type and 22 of instance. For a
                // schedule, type 17, 17 >> 2 is 4 and (17 & 3) << 6 is 0x40, so instance 3 gives
                // 0c 04 40 00 03. Tag 19 holds the property. Instance and property must stay below
                // 256, as each has a single octet here.
                const target = [0x0c, id.type >> 2, (id.type & 3) << 6, 0, instance, 0x19, property];
                // An exception schedule is an array whose elements are written one by one, so tag
                // 29 adds the index, counted from 1. The other lists have no index.
                const place = name === 'exception-schedule' ? [0x29, index + 1] : [];
                const sent = changes()[0]?.octets.subarray(SERVICE_OFFSET + 1);
                // 3e and 3f open and close the value in both services. As the whole rest of the
                // request is compared, an added priority would fail too.
                expect.soft(sent ? hex(sent) : 'not sent', label).toBe(`${hex([...target, ...place])}3e${hex(element)}3f`);
            }
            // Also after a refusal, so that the pane is free for the next element.
            await closeCommands(program);
        }
    }
    expect(program.consoleProblems).toEqual([]);
});

it.runIf(canIsolate)('writes a priority slot, and a property from its menu, through the commands window', async () => {
    const program = await StartProgram({ devices: SmallBuilding().slice(0, 1) });
    const { main, site } = program;
    const { pane, open } = await OpenDevice(program, 1001);
    await open('AO: 2');

    // Sends what the window proposes without touching it, and returns the request as the device
    // decoded it. The record is emptied first, so the first write in it is this one.
    async function sendAsItIs() {
        site.forget();
        await main.getByRole('button', { name: 'Send request' }).click();
        await until('the write', () => site.asked('writeProperty').length > 0);
        await closeCommands(program);
        return site.asked('writeProperty')[0]?.request;
    }

    await pane.locator('[data-tip="Write Present Value at priority 16"]').click();
    const slot = await sendAsItIs();
    expect(slot).toMatchObject({ objectIdentifier: objectId('analog-output 2'), propertyIdentifier: 85, priority: 16 });
    // 62 was not typed by the test; the window has to bring the value along by itself.
    expect(hex(slot?.propertyValue ?? [])).toBe(hex(Real(62)));

    // Units (117) is reached through the context menu instead of a button of its own.
    await pane.locator('[data-property="117"]').click({ button: 'right' });
    await main.getByRole('menuitem', { name: 'Write' }).click();
    // The empty object stands in when no request was recorded, so the comparison fails with
    // readable values instead of an exception.
    const { propertyIdentifier, propertyValue = [] } = (await sendAsItIs()) ?? {};
    expect([propertyIdentifier, hex(propertyValue)]).toEqual([117, hex(Enumerated(98))]);
});

it.runIf(canIsolate)('adds a date to a Calendar', async () => {
    const program = await StartProgram({ devices: SmallBuilding().slice(0, 1) });
    const { main } = program;
    const { pane, open } = await OpenDevice(program, 1001);
    await open('Calendar: 1');
    await pane.getByRole('button', { name: 'Add date', exact: true }).click();
    // The star leaves the year open: every first of January.
    await main.getByRole('textbox', { name: /date/i }).fill('*-01-01');
    await main.getByRole('button', { name: 'Send request' }).click();
    await until('the request', () => program.site.asked('addListElement').length > 0);
    await main
        .getByRole('article')
        .getByText(/Simple Ack/)
        .waitFor();
    await closeCommands(program);
    // The old entry must still be there next to the new one, which shows that the date was added
    // and the list not replaced. The pane has to read the property again by itself.
    await pane.locator('[data-property="23"]', { hasText: /\*-Dec-25.*\*-Jan-01/ }).waitFor();
});

it.runIf(canIsolate)('adds one exception after another to a Schedule whose list must be enlarged first', async () => {
    // The list begins with one element, so the first addition has to enlarge it to two.
    const properties = { 'exception-schedule': [event({ calendarReference: objectId('calendar 2') })] };
    const program = await StartProgram({ devices: [{ instance: 1001, objects: [{ id: 'schedule 1', properties }] }] });
    const { main, site } = program;
    const { pane, open } = await OpenDevice(program, 1001);
    const exceptions = pane.locator('[data-property="38"]');
    await open('Schedule: 1');
    await main.setViewportSize({ width: 1024, height: 640 });
    // Slows each answer, which leaves time to click into the field while the later requests are
    // still under way.
    site.device(1001).traits.delayMs = 500;
    for (const month of ['05', '10']) {
        await pane.getByRole('button', { name: 'Add exception', exact: true }).click();
        await main.getByLabel('Date', { exact: true }).fill(`*-${month}-01`);
        await main.getByRole('button', { name: 'Send request' }).click();
        await main.getByRole('article').first().waitFor();
        // The other requests follow by themselves, and leave the field in its place to which its user has gone back.
        const target = main.getByLabel('Connection String');
        await target.click();
        // Measured before the second answer arrives and again after it. If the additional output
        // pushed the field away, the user would be typing into something that moves.
        const place = await target.boundingBox();
        await main
            .getByText(/Simple Ack/)
            .nth(1)
            .waitFor();
        expect(await target.boundingBox()).toEqual(place);
        // The size, sent again later, would cut the list back.
        expect(await main.getByRole('button', { name: 'Send again' }).count()).toBe(1);
        await closeCommands(program);
        await exceptions.getByText(month === '05' ? '*-May-01' : '*-Oct-01').waitFor();
    }
    // The order counts: the exception from the start comes first, then the two additions as they
    // were made.
    expect(await exceptions.innerText()).toMatch(/Calendar 2.*May-01.*Oct-01/s);
    // Index 0 of a BACnet array is its size. Each addition first writes the size and then the new
    // last element: 0 and 2 for the list of two, 0 and 3 for the list of three.
    expect(site.asked('writeProperty').map(({ request }) => request.propertyArrayIndex)).toEqual([0, 2, 0, 3]);
    expect(program.consoleProblems).toEqual([]);
});

it.runIf(canIsolate)('downloads and uploads a File from its page, and cancels', async () => {
    const content = Scrambled(20_000);
    const program = await StartProgram({
        devices: [{ instance: 1001, objects: [PlayedFile(3, content, { name: 'Settings' })] }],
    });
    const device = program.site.device(1001);
    const { pane, open, press } = await OpenDevice(program, 1001);
    const line = (text: string | RegExp) => pane.getByRole('status').filter({ hasText: text }).waitFor();
    await open(/^F.*: 3$/);

    // The device falls silent after a few chunks, so that the transfer stands at a known place.
    const stallAfter = (chunks: number) => {
        // The count lives in the closure and is compared before it is lowered, so `stallAfter(5)`
        // lets five file requests through and silences the sixth. Each call installs a fresh hook
        // with its own count. `Infinity` stays what it is when lowered, and the device then
        // answers everything. Other services, such as reads of properties, are not touched.
        device.traits.before = ({ service }) => {
            if (service.startsWith('atomic') && chunks-- <= 0) throw Breakdown.silence();
        };
    };
    const saved = program.file('settings.bin');
    stallAfter(5);
    // The answer is laid ready before the button is pressed, since the press brings up the file
    // dialog.
    program.dialogs.answer(saved);
    await press('Download file');
    // Five chunks of 1024 octets are 5120, and 5120 of 20000 is 25.6%, shown rounded.
    await line('Read 5120 of 20000 octets (26%)');
    await press('Cancel download');
    await line('Download cancelled. Nothing was saved.');
    // Neither the whole file nor a part of it may be left under the chosen name.
    expect(existsSync(saved)).toBe(false);

    stallAfter(Infinity);
    program.dialogs.answer(saved);
    await press('Download file');
    await line(`Saved 20000 octets to ${saved}`);
    expect(readFileSync(saved).equals(content)).toBe(true);

    const chosen = program.file('new.bin');
    // Shorter than the file on the device, and with other content, so that leftovers of the old
    // one would be noticed.
    writeFileSync(chosen, Scrambled(5000, 1));
    async function upload(): Promise<void> {
        program.dialogs.answer(chosen);
        await press('Upload file');
        // An upload replaces the device's file, so the page asks once more after the file is
        // chosen.
        await press('Replace it');
    }
    stallAfter(1);
    await upload();
    // One chunk got through: 1024 of 5000 is 20.48%.
    await line('Wrote 1024 of 5000 octets (20%)');
    await press('Cancel upload');
    // Unlike a download, a cancelled upload leaves its mark: the chunk that was acknowledged is
    // already in the device.
    await line("Upload cancelled. The device's file may be partly written.");

    stallAfter(Infinity);
    await upload();
    await line(`Uploaded 5000 octets from ${chosen}`);
    // Equal in length too: of the former 20000 octets none may remain behind the new 5000.
    expect(ContentOf(device.object('file 3'))).toEqual(Scrambled(5000, 1));
    // File Size (42) in the pane has to follow the upload without being asked for by the test.
    await pane.locator('[data-property="42"]', { hasText: '5000' }).waitFor();
    expect(program.consoleProblems).toEqual([]);
});
