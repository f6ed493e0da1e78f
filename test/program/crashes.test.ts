/*
 * Kills the processes of a program one kind after another while it keeps saving, then fills its
 * disk, and checks after each stage that the saved documents and the capture are whole. One long
 * test carries the state along: a played MS/TP trunk with one monitored value, a virtual device
 * that is edited all the time, and a documents folder that outlives each restart. Between the
 * faults isAtWork proves that values flow again from the trunk to the cloud service. The files are
 * compared against patterns, because the moment of the last save is left to chance.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { copyFolder } from '../../scripts/copy.mjs';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { PageServiceChannel } from '../../src/PageServices/Contracts';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { isRunning } from '../shell/Processes';
import { PlayedTrunk } from '../bus/PlayedTrunk';
import { Analog } from '../site';
import { asking } from './VirtualDevices';

/**
 * The same key stands in the monitor list, in the list of pushed values and in the edits below, so
 * every save has to keep it.
 */
const WATCHED = '/MSTP/1/0//11/2/1';
const VIRTUAL_INSTANCE = 5000;
const FILES = ['settings.json', 'monitor_list.json', 'push_to_cloud.json', 'brindor.json'];
/**
 * Size of the small disk and also of the filler. A file as large as the whole disk can't fit
 * beside the documents, so writing it must fail.
 */
const DISK_BYTES = 32 * 2 ** 20;

const site = { siteId: 'plant', name: 'Plant', mode: 'anonymous', registeredAt: '2026-01-01T00:00:00.000Z', token: 'site-token' };
const documents = {
    'monitor_list.json': { pollingRate: 1000, userHeadingKeys: [77, 85, 111], monitoredNetworkKeys: [WATCHED] },
    'push_to_cloud.json': { activeSiteId: site.siteId, savedSites: [site], enabledKeys: [WATCHED], isEnabled: true },
};

/** Changes all that is saved over and over, from the main window's page and for as long as that lives. */
async function keepChanging({ main }: Driver, id: string): Promise<void> {
    const service = (name: Parameters<typeof PageServiceChannel>[0]) => JSON.stringify(PageServiceChannel(name));
    // The braces make the script a block and keep its constants out of the page's global scope.
    // Every 50 ms two documents are saved synchronously and two messages are sent. Change 1 gives
    // treeWidth 401 and change 100 gives 400 again, so successive saves differ while the values
    // stay between 400 and 499.
    await main.evaluate(`{
        const { settings } = MessageChannels.invokeSync(${service('LoadSettings')});
        const { settings: list } = MessageChannels.invokeSync(${service('LoadMonitorList')});
        let change = 0;
        setInterval(() => {
            change++;
            MessageChannels.invokeSync(${service('SaveSettings')}, { ...settings, treeWidth: 400 + (change % 100) });
            MessageChannels.invokeSync(${service('SaveMonitorList')}, { ...list, pollingRate: 1000 + (change % 100) });
            const watched = { networkKey: '${WATCHED}', enabled: true };
            MessageChannels.send('${BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_TOGGLE_KEY}', watched);
            const edit = { action: 'update', id: '${id}', name: 'Edited ' + change };
            MessageChannels.send('${BrokerNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE}', edit);
        }, 50);
    }`);
}

function expectWholeSettings({ documents: folder }: Driver): void {
    // JSON.parse throws on a file that was cut short, so the reading itself is the check for
    // wholeness. The four names follow the order of FILES.
    const [settings, list, push, brindor] = FILES.map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')) as unknown);
    expect(settings).toMatchObject({ treeWidth: expect.any(Number), network: { BACnetMSTP: { recordWiresharkLog: true } } });
    expect(list).toMatchObject({ monitoredNetworkKeys: [WATCHED] });
    expect(push).toMatchObject({ activeSiteId: site.siteId, enabledKeys: [WATCHED], savedSites: [{ siteId: site.siteId }] });
    // toMatchObject compares the length of arrays too, so there must be exactly one device, and
    // its name shows that an edit reached the file.
    const devices = [{ instance: VIRTUAL_INSTANCE, name: expect.stringMatching(/^Edited \d+$/) }];
    expect(brindor).toMatchObject({ simulation: { devices } });
}

function expectWholeCapture({ documents: folder }: Driver): void {
    // It fails when a record is cut short.
    const options = ['-r', join(folder, 'sessions', 'session-mstp.pcap'), '-Y', 'bacapp'];
    // An error exit of tshark makes execFileSync throw. The text check adds that the capture holds
    // real traffic and isn't merely a valid empty file.
    expect(execFileSync('tshark', options, { encoding: 'utf8', stdio: 'pipe' })).toContain('readPropertyMultiple');
}

/** Their folder becomes a disk of its own, which is small enough to be filled. */
function moveToSmallDisk(folder: string): void {
    const former = `${folder}-before`;
    // The documents are set aside first, because a mount would hide what lies in the folder. This
    // has to happen while the program isn't running.
    renameSync(folder, former);
    mkdirSync(folder);
    execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${DISK_BYTES},mode=777`, 'documents', folder]);
    // A lazy unmount succeeds even if some process still has a file open there.
    onTestFinished(() => void execFileSync('umount', ['--lazy', folder]));
    copyFolder(former, folder);
    rmSync(former, { recursive: true });
}

/**
 * The failed write leaves behind what fitted, and that is what keeps the disk full afterwards.
 */
const fillDisk = (filler: string) => expect(() => writeFileSync(filler, Buffer.alloc(DISK_BYTES))).toThrow('ENOSPC');

/** The driver reads there when the program has started, also when that finds a full disk. */
function moveLogToOtherDisk(program: Driver): void {
    const log = join(program.documents, 'application.log');
    const elsewhere = program.file('application.log', readFileSync(log));
    rmSync(log);
    symlinkSync(elsewhere, log);
}

// Mounting the small disk needs root, hence the check of the user id.
it.runIf(canIsolate && process.getuid?.() === 0)(
    'finds every file whole after each of its processes was killed at work, and after a full disk',
    async () => {
        const trunk = await new PlayedTrunk({
            devices: { 1: { instance: 11, objects: [Analog('analog-value 1', 'Setpoint', 21.5, 'degrees-celsius')] } },
            managers: { maxMaster: 20 },
        }).open();
        onTestFinished(() => trunk.close());
        const program = await StartProgram({
            ...trunk.startOptions({ recordWiresharkLog: true }),
            documents,
            services: services => services.answer('/api/telemetry', {}),
        });
        const { dialogs } = program;
        // Looks up program.main at each call, since the page is replaced when it is reloaded or
        // the program restarts.
        const button = (name: string) => program.main.getByRole('button', { name, exact: true });
        const pushes = () => program.services!.requestsTo('/api/telemetry').length;
        const isAtWork = async () => {
            await button('BACnet MS/TP').waitFor({ timeout: 40_000 });
            await button('Monitor List').click();
            const list = await program.page('MonitorList');
            await list.getByRole('article').filter({ hasText: 'Setpoint' }).getByText('Pushing').waitFor();
            // Counted before the wait, so that pushes from before a crash don't pass for new ones.
            const before = pushes();
            await until('values are pushed', () => pushes() > before, 30_000);
        };
        const killAll = (command: RegExp) => {
            const found = program.process.processes.filter(one => command.test(one.command));
            // A pattern that matches no process would otherwise kill nothing and let the test
            // pass.
            expect(found).not.toEqual([]);
            for (const { id } of found) process.kill(id, 'SIGKILL');
        };
        const isTold = async (heading: string) => {
            const drawer = program.main.locator('#notification-drawer');
            if (!(await drawer.isVisible())) await program.main.getByRole('button', { name: /^Open notifications/ }).click();
            await drawer.getByText(heading).first().waitFor();
        };
        // The count covers all boxes since the start and not just the new ones, which is why the
        // calls go from 2 to 3 to 4.
        const boxes = (count: number) => until(`box ${count} is shown`, () => dialogs.asked.length >= count);

        await isAtWork();
        const { ask } = await asking(program);
        const { simulation } = await ask({ action: 'add', instance: VIRTUAL_INSTANCE, template: 'sample-points' });
        const { id } = simulation.devices[0]!;
        await keepChanging(program, id);

        trunk.adapter.holders.forEach(line => process.kill(line, 'SIGKILL'));
        const connect = program.main.getByRole('dialog', { name: 'Connect to a BACnet network' });
        await connect.getByText('The MS/TP port has failed').waitFor();
        await connect.getByRole('button', { name: 'Connect', exact: true }).click();
        await isAtWork();

        // The main window and the monitor list each lose their page, so two boxes appear and both
        // need an answer.
        killAll(/--type=renderer/);
        await boxes(2);
        dialogs.answer(0);
        dialogs.answer(0);
        // Split into three parts means that the text occurs twice in the log: once from the start
        // and once from the reload.
        await until('the page is back', () => program.log().split('triggered: frontend-window').length === 3);
        await program.findPagesAgain();
        await isAtWork();
        // The timer ended with the killed page and has to be set up again.
        await keepChanging(program, id);

        killAll(/BACnetClient\.js/);
        await boxes(3);
        dialogs.answer(0);
        // The lookahead leaves out command lines with a --type= after the flag, which Chromium
        // gives to its child processes, so the browser's main process is hit.
        killAll(/--remote-debugging-pipe(?!.*--type=)/);
        await boxes(4);
        dialogs.answer(0);
        expect(await program.process.ended).toBe(1);
        expect(dialogs.asked.map(box => 'text' in box && box.text)).toEqual([
            expect.stringContaining('Reload the window?'),
            expect.stringContaining('Reload the window?'),
            expect.stringContaining('BACnet communication has stopped'),
            expect.stringContaining('The browser that shows the windows has stopped'),
        ]);
        expectWholeSettings(program);
        expectWholeCapture(program);

        moveToSmallDisk(program.documents);
        await program.restart();
        await isAtWork();
        await keepChanging(program, id);
        const filler = join(program.documents, 'filler');
        fillDisk(filler);
        await isTold("Settings, logs and captures can't be saved");
        await isTold('Packet capture stopped');
        // Noted before the kill, so that there is a list of the processes whose end is awaited.
        const { processes } = program.process;
        process.kill(program.process.id, 'SIGKILL');
        await until('the others have ended with the main process', () => !processes.some(isRunning));
        expectWholeSettings(program);
        expectWholeCapture(program);

        moveLogToOtherDisk(program);
        // A half-written temporary file that bears the id of the killed process, since the restart
        // comes later. At the end no file of this kind may be left.
        writeFileSync(join(program.documents, `monitor_list.json.${program.process.id}.tmp`), 'half a li');
        fillDisk(filler);
        await program.restart();
        await isAtWork();
        await isTold("Settings, logs and captures can't be saved");
        // Starting on a full disk must not damage what was saved earlier, even though nothing new
        // can be written.
        expectWholeSettings(program);
        rmSync(filler);
        await keepChanging(program, id);
        const settings = join(program.documents, 'settings.json');
        const full = readFileSync(settings, 'utf8');
        // Any difference will do: with room on the disk again, the steady edits have to reach the
        // file.
        await until('the settings are saved again', () => readFileSync(settings, 'utf8') !== full);
        expect(await program.quit()).toBe(0);
        expectWholeSettings(program);
        expect(readdirSync(program.documents).filter(name => name.endsWith('.tmp'))).toEqual([]);
    },
    400_000,
);
