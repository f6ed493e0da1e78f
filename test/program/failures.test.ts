/*
 * Disturbs a running program on a small played site and checks what its user is told: about a
 * device with the program's own instance, a second router, refused reads, a lost cable, a changed
 * address and killed processes. Every test begins with openSite, which hands over a program whose
 * full scan has ended, along with finders for tree rows and buttons. Those finders give Playwright
 * locators, looked up at each use. Several checks count how often a phrase stands in the program's
 * log by splitting the log at it.
 */
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { Refusal, SmallBuilding } from '../site';
import { ReportsWritten } from './Reporting';
import { ScanBar, ScanEnded, StartFullScan } from './Scanning';

/**
 * By default the site has one device. The instance is the program's own, and passing 1001 makes it
 * the same as that device's. Rows are matched by a part of their text, buttons by their whole
 * name.
 */
async function openSite(instance?: number, devices = SmallBuilding().slice(0, 1)) {
    const program = await StartProgram({ devices, instance });
    await StartFullScan(program);
    await ScanEnded(program);
    const { main } = program;
    return {
        program,
        rows: (text: string) => main.getByRole('treeitem').filter({ hasText: text }),
        button: (name: string) => main.getByRole('button', { name, exact: true }),
    };
}

/** A second router to the network of that device announces it once more, and brings all its replies. */
async function addRouter({ site }: Driver, instance: number): Promise<void> {
    const { wire } = site;
    const { station } = site.device(instance);
    const { outlet } = station;
    if (!wire || !outlet) throw new Error('The site is on no wire.');
    const second = await wire.open(wire.addressOf(40), () => {});
    // Broadcasts leave by both outlets, which is how the network comes to be announced twice;
    // every other frame leaves by the second alone. The first outlet was taken from the station
    // beforehand: calling station.outlet in here would make send call itself.
    station.outlet = {
        close: () => [outlet, second].forEach(each => each.close()),
        send: (frame, to) => (to === wire.broadcast ? [outlet, second] : [second]).forEach(each => each.send(frame, to)),
    };
}

async function reconnect({ main }: Driver, field: string, text: string): Promise<void> {
    await main.getByRole('button', { name: 'Connect', exact: true }).click();
    await main.getByLabel(field).fill(text);
    await main.keyboard.press('Enter');
    await main.getByRole('dialog').waitFor({ state: 'detached' });
}

it.runIf(canIsolate)(
    'tells its own device from a controller of the same instance, and leaves no former self behind',
    async () => {
        const { program, rows, button } = await openSite(1001);
        // Exactly one row may be the program's own, and it must not have taken the name of the
        // controller that shares its instance.
        expect(await rows('This Brindor').allInnerTexts()).toEqual([expect.not.stringContaining('AHU-1')]);
        await program.main.getByRole('button', { name: 'Open notifications' }).click();
        await program.main.getByText('Duplicate device ID 1001 detected').waitFor();
        await button('Dismiss All').click();

        await reconnect(program, 'Device instance', '77');
        await rows('This Brindor').filter({ hasText: '77' }).waitFor();
        // With the program's own instance moved to 77, both rows that still hold 1001 must belong
        // to AHU-1. The tree may catch up some time after the dialog has closed, hence the poll.
        await expect.poll(() => rows('1001').allInnerTexts()).toEqual(Array(2).fill(expect.stringContaining('AHU-1')));

        await reconnect(program, 'UDP port', '47809');
        await rows(`${program.computer.address}:47809`).waitFor();
        await expect.poll(() => rows(`${program.computer.address}:47808`).count()).toBe(0);
        // The port has changed while the instance stayed 77, so the program's former address could
        // pass for a second device 77.
        expect(program.log()).not.toContain('duplicate-device-id-77');
    },
);

it.runIf(canIsolate)('reads a device that answers through another router, and says that two lead to its network', async () => {
    const room = { ...SmallBuilding()[0]!, network: 5 };
    const { program, rows, button } = await openSite(undefined, [room]);
    const { main, site } = program;
    await addRouter(program, 1001);
    await rows('Return Air Temp').click();
    // Replies to a single address now leave by the second router alone, so 23.00 on screen proves
    // that they are accepted from there.
    site.device(1001).object('analog-input 2').set('present-value', 23);
    await button('Auto refresh').click();
    await main.locator('[data-hero]', { hasText: '23.00' }).waitFor();

    // This broadcast goes out through both routers, which gives the program two ways to network 5
    // but still a single device.
    site.device(1001).announce();
    await main.getByRole('button', { name: 'Open notifications' }).click();
    await main.getByText('Several routers lead to network 5').waitFor();
    if (process.env.LOOK) await program.screenshot(`${process.env.LOOK}/two-routers.png`);
    expect(await rows('Duplicate ID').count()).toBe(0);
    await button('Open Networks').click();
    await main.getByText('Networks it reaches').waitFor();
    expect(program.consoleProblems).toEqual([]);
});

it.runIf(canIsolate)(
    'lets the user work on while a repeated read is refused, and says when the network is away, and when another has come',
    async () => {
        const { program, rows, button } = await openSite();
        const { main, site, computer } = program;
        await rows('Return Air Temp').click();
        site.device(1001).object('analog-input 2').set('present-value', 23);
        await button('Auto refresh').click();
        await main.locator('[data-hero]', { hasText: '23.00' }).waitFor();
        site.device(1001).traits.before = ({ service }) => {
            if (service === 'readPropertyMultiple' || service === 'readProperty') throw new Refusal('device', 'device-busy');
        };
        // Two occurrences cut the log into three pieces, so a length above 2 means that the
        // refusal came at least twice.
        await until('it is refused', () => program.log().split('Device Busy').length > 2, 60_000);
        expect(await main.getByRole('complementary', { name: 'Notifications' }).count()).toBe(0);

        await computer.pullCable();
        const badge = main.getByRole('button', { name: 'BACnet/IP is away' });
        await badge.waitFor();
        await computer.plugCable();
        await badge.waitFor({ state: 'detached' });
        const { address } = computer;
        computer.changeAddress(address.replace(/\d+$/, '77'));
        await main.getByText(/^The connection was lost\.\s+The address of the network adapter eth0/).waitFor();
        await main.keyboard.press('Escape');
        await rows('This Brindor').waitFor();
        computer.changeAddress(address);
        await button('Connect…').click();
        await main.getByRole('dialog').getByRole('button', { name: 'Connect', exact: true }).click();
        await button('Connect…').waitFor({ state: 'detached' });
        await rows('This Brindor').waitFor();
        expect(program.consoleProblems).toEqual([]);
    },
);

it.runIf(canIsolate)('says that BACnet has stopped when its process dies, and still writes a report', async () => {
    const { program, rows, button } = await openSite();
    const { main, dialogs } = program;
    await rows('Return Air Temp').click();
    await StartFullScan(program);
    const client = program.process.processes.find(({ command }) => command.includes('BACnetClient.js'));
    // SIGKILL can't be caught, so the client gets no chance to sign off or to end the scan that
    // was started just above.
    process.kill(client!.id, 'SIGKILL');
    await until('a box is shown', () => dialogs.asked.length > 0);
    expect(dialogs.asked).toMatchObject([
        { text: expect.stringMatching(/BACnet communication has stopped\..*start it again\./s) },
    ]);
    dialogs.answer(0);
    await main.getByRole('contentinfo').getByText('BACnet communication has stopped').waitFor();
    await main.getByText('these values were read earlier').waitFor();
    expect(await ScanBar(program).count()).toBe(0);
    if (process.env.LOOK) await program.screenshot(`${process.env.LOOK}/stopped.png`);

    await button('Connect').click();
    await main.getByRole('dialog').getByRole('button', { name: 'Connect', exact: true }).click();
    await main.getByRole('dialog').getByText('BACnet communication has stopped.').waitFor();
    if (process.env.LOOK) await program.screenshot(`${process.env.LOOK}/stopped-connect.png`);
    await main.keyboard.press('Escape');

    await button('Report').click();
    await ReportsWritten(program);
});

it.runIf(canIsolate)('says after a crash of its page that the scan has ended, unless that had finished before', async () => {
    const { program } = await openSite();
    // The piece before the first occurrence is dropped, so the length is the number of reloads so
    // far.
    const reloads = () => program.log().split('The page was loaded anew').slice(1);
    async function crash(): Promise<void> {
        const before = reloads().length;
        for (const reload of [0, 0]) program.dialogs.answer(reload); // of this page, and of one that is made ahead
        for (const { id, command } of program.process.processes)
            if (command.includes('--type=renderer')) process.kill(id, 'SIGKILL');
        await until('the page is back', () => reloads().length > before, 30_000);
        // The renderers behind the pages in hand were killed, so the driver has to look the pages
        // up again before program.main is used.
        await program.findPagesAgain();
    }
    await crash();
    // openSite had waited for its scan to end, so the first crash came with no scan running; this
    // scan is cut off midway.
    await StartFullScan(program);
    expect(reloads()).toHaveLength(1);
    // Nothing waits in the client, or for an answer.
    await ScanBar(program).getByText('for I-Am replies').waitFor();
    await crash();
    await program.main.getByText('The scan has ended: scan again').first().waitFor();
});
