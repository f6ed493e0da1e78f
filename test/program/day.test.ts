/*
 * Plays a working day at a building against the running program, once for each combination of
 * network, input and look in the table at the end. AtWork bundles the page, the played site and a
 * hand, which is either mouse or keyboard, so the same steps serve both. The steps run in the
 * order of STEPS on one program and build on each other: the first connects and scans, and the
 * last writes reports on what the others changed. After a restart findAllAsItWas looks for what
 * had to be remembered, and then the console and the log are searched for unexplained problems.
 */
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Locator, Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { canIsolate, until } from '.';
import { AwaitsAcknowledgement, ContentOf, RaiseEvent, RecordValue } from '../site';
import { AIR_HANDLER, CHILLER, DayBuilding, DOUBLED, LOSSY } from './DayBuilding';
import type { Look } from './Driver';
import { Keys, Mouse, TreeRow, type Hand } from './Hands';
import { Links, type Link } from './Links';
import { ReportsWritten } from './Reporting';
import { ScanBar, ScanEnded } from './Scanning';

/**
 * Answers like the others until findTheSilentAndTheDoubled mutes it, and again when that step is
 * over.
 */
const SILENT = 2102;
const PATIENCE_MS = 60_000;
/** A folder for a picture of every screen on the way. */
const PICTURES = process.env.DAY_PICTURES;

/**
 * Takes the first match where several buttons bear the name. Playwright ignores exact when the
 * name is a pattern.
 */
const button = (within: Page | Locator, name: string | RegExp) => within.getByRole('button', { name, exact: true }).first();
const shows = (within: Page | Locator, text: string | RegExp) => within.getByText(text).first().waitFor();

/** An engineer at the running program, and what there is to see. */
function AtWork(link: Link, hand: Hand, look: Look) {
    const { program } = link;
    const { main } = program;
    // Set on the context, so the longer patience also holds for the other windows of the program,
    // such as the monitor list.
    main.context().setDefaultTimeout(PATIENCE_MS);
    const pane = main.getByRole('region', { name: 'Properties', exact: true });
    // Matches whichever dialog is open. With two open at once an action on it would be ambiguous,
    // so acknowledgeAnAlarm closes its dialogs by name.
    const dialog = main.getByRole('dialog');
    // Pressing goes through the hand, so by keyboard alone the button also has to be reachable by
    // keys.
    const press = (name: string | RegExp, within: Page | Locator = main) => hand.press(button(within, name));
    return {
        ...{ link, program, hand, main, pane, dialog, press },
        site: program.site,
        airHandler: program.site.device(AIR_HANDLER),
        drawer: main.getByRole('complementary', { name: 'Notifications' }),
        open: (name: string | RegExp) => press(name, main.getByRole('toolbar')),
        select: (text: string) => hand.select(main, text),
        property: (number: number) => pane.locator(`[data-property="${number}"]`),
        // Does nothing unless a folder for pictures was given, so the steps can call it freely.
        async picture(name: string, page = main): Promise<void> {
            if (PICTURES) await program.screenshot(join(PICTURES, `${look.theme}-${name}.png`), { page, theme: look.theme });
        },
        async startScan(): Promise<void> {
            await press('Scan');
            // With a device selected the dialog offers that one alone, and this choice drops the filters.
            await hand.press(dialog.getByText('Devices only', { exact: true }));
            await hand.press(dialog.getByText('Full', { exact: true }));
            await press('Start scan');
            // Returns once the scan bar is there, so that a wait for the end can't be over before
            // the scan has begun.
            await ScanBar(program).waitFor();
        },
    };
}
type Work = ReturnType<typeof AtWork>;

async function connectAndScan({ link, program, hand, main, pane, dialog, press, open, select, startScan, picture }: Work) {
    await press('Suggest a device instance');
    await link.setUp(hand, dialog);
    // Links without a capture skip this, and the later checks that need one ask for the same
    // field.
    if (link.capture) await hand.press(main.getByLabel('Wireshark capture'));
    await picture('connect');
    await press('Connect', dialog);
    await shows(dialog, 'What you can do in this version');
    await hand.leave(dialog);

    await open('Settings');
    // A short interval lets the silent device be noticed within the patience of the later step.
    // The 5000 below it is looked up again after the restart.
    await hand.type(dialog.getByLabel('Device Health Poll Interval (s)'), '10');
    await hand.type(dialog.getByLabel('Max record count'), '5000');
    await hand.leave(dialog);

    await startScan();
    await ScanEnded(program);
    // Lost frames can leave the air handler out of the first scan, and this is the one case in
    // which a second scan is granted.
    if (link.losesFrames && !(await TreeRow(main, 'AHU').isVisible())) {
        await startScan(); // as its user would
        await ScanEnded(program);
    }
    await select('AHU');
    await pane.getByRole('row', { name: /Supply Air Temp .*Degrees Celsius/ }).waitFor();
    await press('Star device');
    await picture('device');
}

async function watchTheSupplyTemperature({ program, hand, airHandler, pane, dialog, press, select, picture }: Work) {
    airHandler.object('analog-input 1').set('present-value', 27.5);
    // Record 1 gets 12.75 and record 60 gets 12.5 + 60 / 4 = 27.5, the value that the last row of
    // the log has to show.
    for (let record = 1; record <= 60; record++) RecordValue(airHandler.object('trend-log 1'), 12.5 + record / 4);
    for (const [name, value] of Object.entries({ 'Supply Air Temp': '27.50', 'Supply Air Setpoint': '18.00' })) {
        await select(name);
        await shows(pane.locator('[data-hero]'), value);
        await press('Add Object to Monitoring List');
    }
    const list = await program.page('MonitorList');
    for (const name of ['Supply Air Temp', 'Supply Air Setpoint'])
        await hand.press(list.getByRole('article').filter({ hasText: name }).getByRole('switch', { name: 'Add to graph' }));
    await shows(list, '2 objects · 2 graphed');
    // Changed on the device behind the program's back, so the new number can appear only through a
    // fresh reading. It is also the value expected after the restart.
    airHandler.object('analog-input 1').set('present-value', 26.25);
    await press('Refresh', list);
    await shows(list, '26.25');
    await picture('graph', list);
    await press('Close', list);

    await select('Temp Log');
    await press('View log');
    await dialog.getByRole('row', { name: /^60 .* 27.5 Normal$/ }).waitFor();
    const count = dialog.getByText(/60 records in the log, \d+ shown/);
    // Each press brings some older records. The wait yields undefined while the text is unchanged
    // and otherwise the new text, so the loop never judges by a count from before the press.
    for (let text = await count.innerText(); !text.includes('60 shown');) {
        await press('Load older records');
        text = await until('older ones have come', async () => [await count.innerText()].find(next => next !== text));
    }
    await picture('trend');
    await hand.leave(dialog);
}

async function overrideTheValve({ hand, airHandler, pane, dialog, drawer, press, select, property, picture }: Work) {
    const slot = pane.locator('[data-tip="Write Present Value at priority 8"]');
    const value = dialog.getByRole('textbox', { name: /^Value/ });
    const hasFocus = (control: Locator) => control.and(control.page().locator(':focus')).waitFor();
    async function write(text: string): Promise<void> {
        await hand.press(slot);
        // Typing may start only when the dialog has put the focus in the value field, as both
        // hands would find it.
        await hasFocus(value);
        await hand.type(value, text);
        await press('Send request');
    }
    await select('Cooling Valve');
    await write('80');
    await shows(dialog, /The device says.*= 80/);
    await hand.leave(dialog);
    // Closing the dialog has to give the focus back to the slot that opened it, or a keyboard user
    // would lose their place.
    await hasFocus(slot);
    await shows(property(87), '80.00');
    await picture('override');

    await hand.press(pane.locator('[data-release="8"]'));
    await press('Release', pane.getByRole('alertdialog'));
    // With the slot at priority 8 empty the output returns to 35, and the next line confirms that
    // on the device itself.
    await shows(pane.locator('[data-hero]'), '35.00');
    expect(airHandler.object('analog-output 1').get('present-value')).toBe(35);

    await write('150');
    await shows(dialog.locator('.news'), /outside the range/);
    await shows(dialog, 'The value is outside the range that this property accepts.');
    await picture('refused');
    // The drawer may or may not have opened by now, and while it is open it could cover what the
    // next step needs.
    if (await drawer.isVisible()) await hand.leave(drawer);
    await hand.leave(dialog);
}

async function changeFriday({ hand, airHandler, dialog, press, select, property, picture }: Work) {
    const schedule = airHandler.object('schedule 1');
    // The encoded entries of each day as hexadecimal text, which lets one comparison cover the
    // whole week.
    const days = () => [1, 2, 3, 4, 5, 6, 7].map(day => Buffer.from(schedule.read(123, day)).toString('hex'));
    const before = days();
    await select('Office Hours');
    await press('Edit weekly schedule');
    await hand.type(dialog.getByRole('textbox', { name: 'Row 10 Time' }), '16:00');
    await press('Send request');
    await shows(dialog, 'Simple Ack - Write Property');
    await hand.leave(dialog);
    await property(123)
        .getByRole('row', { name: /Friday 06:00.* 16:00/ })
        .waitFor();
    await picture('schedule');
    // Index 4 is the fifth day, Friday. The byte after b4 is the hour: 0x13 is 19 and 0x10 is the
    // 16 that was typed. The other six days must be byte for byte as before.
    expect(days()).toEqual(before.with(4, before[4]!.replace('b413000000', 'b410000000')));
}

async function acknowledgeAnAlarm({ link, hand, main, airHandler, dialog, press, open, picture }: Work) {
    // The address is asked for at this moment, so that the event goes to where the program is now
    // reachable.
    RaiseEvent(airHandler, 'analog-input 1', 'high-limit', { to: { address: link.address() }, message: 'Supply air too warm' });
    // The filter ties the locator to a count with a 1 in it, so the button counts as detached once
    // the alarm is acknowledged and the number goes.
    const counted = button(main.getByRole('toolbar'), /^Alarms/).filter({ hasText: '1' });
    await counted.waitFor();
    await open(/^Alarms/);
    await shows(dialog, 'Supply air too warm');
    await picture('alarms');
    await press('Acknowledge…');
    await picture('acknowledge');
    await press('Send request');
    await counted.waitFor({ state: 'detached' });
    expect(AwaitsAcknowledgement(airHandler, 'analog-input 1')).toBe(false);
    for (const name of ['BACnet Commands', 'Alarms and Events']) await hand.leave(main.getByRole('dialog', { name }));
}

async function findTheSilentAndTheDoubled({
    link,
    program,
    hand,
    site,
    main,
    pane,
    dialog,
    drawer,
    press,
    select,
    picture,
}: Work) {
    site.device(SILENT).traits.silent = true;
    // Devices are polled only while the main window has the focus.
    await main.bringToFront();
    await press(/^Open notifications/);
    // A node of a hub takes a new address at will, so two addresses are no sign of two devices there.
    if (link.capture) await shows(drawer, `Duplicate device ID ${DOUBLED} detected`);
    await shows(drawer, `Device: ${SILENT} isn't answering`);
    await picture('notifications');
    await press('Dismiss All');
    if (await drawer.isVisible()) await hand.leave(drawer);

    // Selecting the device makes the program read from it, and with the device mute this ends in a
    // timeout.
    await select(String(SILENT));
    await shows(pane, /^Timed out at/);
    const timeout = drawer.getByRole('article', { name: `Device: ${SILENT} - Timeout` }).first();
    await timeout.waitFor();
    // Each further timeout would open the drawer again.
    await TreeRow(main, String(SILENT))
        .getByRole('img', { name: /in flight/ })
        .waitFor({ state: 'detached' });
    await picture('silent');
    await press('View in Activity Log', timeout);
    await dialog
        .getByRole('row', { name: new RegExp(`outbound.*device \\(${SILENT}\\)`) })
        .first()
        .waitFor();
    await picture('activity');
    // It answers again before the step ends, because the later scans and the reports take in every
    // played device.
    site.device(SILENT).traits.silent = false;
    if (await drawer.isVisible()) await hand.leave(drawer);
    await hand.leave(dialog);

    if (!link.capture) return;
    const { file, sender } = link.capture;
    const capture = join(program.documents, 'sessions', file);
    // The played devices live in this process: while it waits for another, a trunk falls silent and loses its token.
    const senders = async (filter: string) => {
        const { stdout } = await promisify(execFile)('tshark', ['-r', capture, '-Y', filter, '-T', 'fields', '-e', sender]);
        // The output ends in a line break, which gives an empty last part. That is dropped, and
        // the set keeps each sender once.
        return new Set(stdout.split('\n').filter(Boolean));
    };
    // Unconfirmed service 0 is I-Am in BACnet. Two different senders announce the same instance,
    // which is what the program reported as a duplicate.
    expect((await senders(`bacapp.unconfirmed_service == 0 && bacapp.instance_number == ${DOUBLED}`)).size).toBe(2);
    expect((await senders('_ws.malformed')).size).toBe(0);
}

async function backUpAndRestore({ program, hand, site, main, dialog, press, open, select, picture }: Work) {
    const file = program.file('chiller.json');
    // The same file answers the question where to save and later which backup to restore. The hint
    // disappears once the choice has arrived, and the start button is pressed only after that.
    async function choose(): Promise<void> {
        program.dialogs.answer(file);
        await press('Choose…');
        await dialog.getByText(/^Still needed: (where|the backup)/).waitFor({ state: 'detached' });
    }
    const content = () => ContentOf(site.device(CHILLER).object('file 1')) as Buffer;
    // Buffer.from makes a copy, so the clearing further down can't change what the result is
    // compared with.
    const saved = Buffer.from(content());
    await select('Chiller');
    await open('Commands');
    await hand.type(dialog.getByLabel('Filter commands'), 'backup');
    await main.keyboard.press('Enter');
    await shows(dialog, 'Still needed');
    await choose();
    await press('Start backup');
    await shows(dialog, `Saved the backup to ${file}.`);

    // Without this the comparison at the end would hold even if the restore had written nothing.
    content().fill(0);
    await hand.press(dialog.getByText('Restore', { exact: true }));
    await choose();
    await hand.press(dialog.getByText('I understand this replaces'));
    await press('Start restore');
    await shows(dialog, "The device's configuration was restored.");
    await picture('restore');
    expect(content().equals(saved)).toBe(true);
    await hand.leave(dialog);
}

async function loseTheNetwork({ link, program, hand, site, main, dialog, drawer, press, startScan, picture }: Work) {
    // Forgets the earlier requests, so that the next wait sees a read from this scan and the cut
    // falls in its midst.
    site.forget();
    await startScan();
    await until('the scan reads', () => site.asked('readPropertyMultiple', LOSSY).length > 0, PATIENCE_MS);
    await link.cut();
    // A link with a loss text of its own shows it in the dialog, and the others mark the values on
    // the main page as no longer connected.
    await shows(link.loss ? dialog : main, link.loss ?? 'Not connected: these values');
    await picture('lost');
    await link.mend();
    // Where the connection itself ended, the user has to connect again and the scan has stopped.
    // On the other links the scan goes on to its end once the network is back.
    if (link.loss) {
        await press('Refresh', dialog);
        await press('Connect', dialog);
        await dialog.waitFor({ state: 'detached' });
        await shows(drawer, 'Scan stopped before its end');
    } else await ScanEnded(program);
    // The outage must not be held against a single device, so the chiller carries no danger mark.
    expect(await TreeRow(main, 'Chiller').locator('[data-tone=danger]').count()).toBe(0);
    if (await drawer.isVisible()) await hand.leave(drawer);
    // Renamed before the new scan. The reports are later checked for every object name, so an old
    // name kept from the first scan would be found out.
    site.device(LOSSY).object('analog-input 20').set('object-name', 'Ramp Temp');
    await startScan();
    await ScanEnded(program);
}

async function writeTheReports({ program, site, drawer, open, picture }: Work) {
    await open('Report');
    const folder = await ReportsWritten(program);
    await shows(drawer, 'The reports were saved to');
    await picture('reports');
    const list = readFileSync(
        join(
            folder,
            readdirSync(folder).find(name => name.startsWith('object-list'))!,
        ),
        'utf8',
    );
    const names = site.devices.flatMap(({ objects }) => objects.map(object => String(object.get('object-name'))));
    // Comparing the missing names with an empty list makes a failure say which objects the report
    // left out.
    expect(names.filter(name => !list.includes(name))).toEqual([]);
}

async function findAllAsItWas({ link, program, hand, main, dialog, press, open }: Work) {
    if (link.capture) await button(main, 'Recording a capture').waitFor();
    await open('Settings');
    expect(await dialog.getByLabel('Max record count').inputValue()).toBe('5000');
    await hand.leave(dialog);
    await open('Scan');
    await press('Start scan');
    await TreeRow(main, String(AIR_HANDLER)).getByRole('img', { name: 'Starred' }).waitFor();
    await open('Monitor List');
    const list = await program.page('MonitorList');
    await shows(list.getByRole('article').filter({ hasText: 'Supply Air Temp' }), '26.25');
    await shows(list, 'Supply Air Setpoint');
}

/**
 * The order matters: without the first scan there is nothing to select, and the rename in
 * loseTheNetwork has to come before the reports.
 */
const STEPS = [
    connectAndScan,
    watchTheSupplyTemperature,
    overrideTheValve,
    changeFriday,
    acknowledgeAnAlarm,
    findTheSilentAndTheDoubled,
    backUpAndRestore,
    loseTheNetwork,
    writeTheReports,
];

/** Of the day's faults only the lost network is a matter for the log; with the scan that it ends, and replies that it held up. */
const AFTERMATH =
    /Discovery \S+ failed: The network connection ended|Could not find the request for the ComplexAckPDU|Late ComplexAckPDU/;

describe.runIf(canIsolate)('a day on site', { timeout: 900_000 }, () => {
    it.each<[keyof typeof Links, string, Hand, Look]>([
        ['BACnet/IP', 'by mouse', Mouse, { size: [1366, 768], theme: 'light' }],
        ['BACnet/IP', 'by keyboard alone', Keys, { size: [1920, 1080], theme: 'dark' }],
        ['MS/TP', 'by mouse', Mouse, { size: [1366, 768], theme: 'dark' }],
        ['BACnet/SC', 'by keyboard alone', Keys, { size: [1366, 768], theme: 'light' }],
    ])('on %s is worked through %s', async (network, _how, hand, look) => {
        const link = await Links[network]({ devices: DayBuilding(), firstRun: true });
        const { program } = link;
        await program.screenshot(program.file('start.png'), look);
        const work = AtWork(link, hand, look);
        for (const step of STEPS) {
            // Takes a picture of the screen as it was at the failure and passes the error on, so
            // the test still fails with the original reason.
            await step(work).catch(async (error: unknown) => {
                await work.picture('failed');
                throw error;
            });
        }
        await program.restart();
        // A new AtWork is needed, because the locators of the first one belong to the page from
        // before the restart.
        await findAllAsItWas(AtWork(link, hand, look));

        expect(await program.quit()).toBe(0);
        expect(program.consoleProblems).toEqual([]);
        // A problem in the log is accepted if the link itself accounts for it or if it follows
        // from the cut network.
        const isExplained = (line: string) => link.logged.test(line) || AFTERMATH.test(line);
        expect(program.logProblems().filter(line => !isExplained(line))).toEqual([]);
    });
});
