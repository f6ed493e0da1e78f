/*
 * Checks for which device a chosen backup file stays chosen after a run, a change of device or a
 * return to the page. Show opens the composable on a fake bridge and returns actions that act as
 * the user or the broker. The helpers below it turn these actions into steps, and each row of the
 * table plays its steps in order before it compares the file and the start button. A file must be
 * chosen first, and a run must be started before its progress can be reported.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, it, onTestFinished } from 'vitest';
import { effectScope, reactive, type EffectScope } from 'vue';
import type { BackupRestoreParameters, ProcedureProgressMessage, ProcedureStatus } from '../../../../Common/Records/Procedures';
import { EventNames } from '../../../bridge';
import { FakeBridge } from '../../../bridge/testing';
import { NetworkSession } from '../../../stores/Brindor';
import type { CommandPageProps } from '../PageContract';
import { useBackupRestore } from './useBackupRestore';

/**
 * The last part of a key is the device number. ONE and NAMESAKE share 1200 at different addresses,
 * so the number alone must not make them the same device.
 */
const ONE = '/IP/10.0.0.11:47808/0//1200';
const OTHER = '/IP/10.0.0.12:47808/0//1201';
const NAMESAKE = '/IP/10.0.0.13:47808/0//1200';
/**
 * The first two keys name the same device address behind different hubs and count as one device.
 * The third has the first one's hub and number but another address, and counts as a different one.
 */
const ON_HUB = '/SC/wss%3A%2F%2Fhub/0/0A2F14010001/1200';
const BY_OTHER_HUB = '/SC/wss%3A%2F%2Ffailover/0/0A2F14010001/1200';
const NAMESAKE_ON_HUB = '/SC/wss%3A%2F%2Fhub/0/0A2F14010002/1200';

/** The page for one device after another, with the messages of its runs. */
async function Show(device: string) {
    // Set anew for each case, because the reconnecting step leaves it at 2.
    NetworkSession.value = 1;
    const host = FakeBridge();
    for (const channel of [EventNames.EVENT_MAIN_SAVE_FILE, EventNames.EVENT_MAIN_SELECT_FILE] as const)
        host.answer(channel, () => '/saved.json');
    // Reactive, so that the composable notices when `choose` puts in another key.
    const form = reactive({ networkKey: device });
    // The broker's memory of progress. It outlives the page, which is how a page that is opened
    // again finds a run under way.
    const kept: ProcedureProgressMessage[] = [];
    host.answer(EventNames.EVENT_BROKER_GET_PROCEDURE_PROGRESS, () => kept);
    // Gives each start an ID of its own, so messages of a second run can't be taken for those of
    // the first.
    let starts = 0;
    const props = {
        ...{ commandName: 'RunBackupRestore', parameterState: form, envelopeProblem: '' },
        ...{ tellInUse() {}, registerSentRequest() {}, generateRequestId: () => `${device} ${++starts}` },
    } as unknown as CommandPageProps;
    // Both are replaced when the page is opened again. Hence the returned object has a function
    // for the page, not the page itself.
    let scope: EffectScope;
    let page: ReturnType<typeof useBackupRestore>;
    const open = () => {
        scope = effectScope();
        page = scope.run(() => useBackupRestore(props))!;
        return flushPromises();
    };
    await open();
    onTestFinished(() => scope.stop());

    // Reports on the task that was pushed last, so it needs a start before it. Device and file
    // come from that task and not from the form: a run goes on for its own device even after
    // another was chosen.
    async function hear(status: ProcedureStatus): Promise<void> {
        const task = host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).at(-1)!
            .parameters as unknown as BackupRestoreParameters;
        const { mode, filePath, networkKey } = task;
        const requestId = task._meta!.requestId!;
        const deviceInstance = Number(task.deviceInstance);
        const run = { procedureId: requestId, requestId, mode, networkKey, deviceInstance, filePath };
        // Stored before it is delivered, so the memory already holds each message that the page
        // hears.
        kept.push({ ...run, sequence: kept.length + 1, status, timeStamp: '' });
        host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, kept.at(-1)!);
        await flushPromises();
    }
    return {
        page: () => page,
        hear,
        async choose(key: string) {
            form.networkKey = key;
            await flushPromises();
        },
        async start() {
            page.form.confirmRestore = true;
            page.Start();
            await hear('running');
        },
        // Ends the effects of the old page and opens a new one with the same props and the same
        // stored messages.
        comeBack() {
            scope.stop();
            return open();
        },
    };
}
type Shown = Awaited<ReturnType<typeof Show>>;

/**
 * Plays a whole run: start, then whatever happens meanwhile, then the final status. The extra step
 * falls between "running" and the end, which is when a change of device or a return to the page is
 * of interest.
 */
const ending =
    (status: ProcedureStatus, meanwhile: (shown: Shown) => unknown = () => undefined) =>
    async (shown: Shown) => {
        await shown.start();
        await meanwhile(shown);
        await shown.hear(status);
    };
const choosing = (key: string) => (shown: Shown) => shown.choose(key);
/**
 * The flush lets the watchers react before the next step or the final check.
 */
const typing = (instance: string) => async (shown: Shown) => {
    shown.page().form.deviceInstance = instance;
    await flushPromises();
};
/**
 * Comes back to the very same key, but in another session, so an equal key must not be enough to
 * keep the file.
 */
const reconnecting = async ({ choose }: Shown) => {
    await choose('');
    NetworkSession.value = 2;
    await choose(ONE);
};
const comingBack = (shown: Shown) => shown.comeBack();

// Each row gives the end of the title, the steps, whether the file stays, and the first device,
// which is ONE if left out. An empty text starts with no device chosen.
it.each<[what: string, steps: ((shown: Shown) => unknown)[], isKept: boolean, device?: string]>([
    ['the next try', [ending('failed')], true],
    ['the next try after a look at another device', [ending('cancelled'), choosing(OTHER), choosing(ONE)], true],
    ['the next try by another hub', [ending('failed'), choosing(BY_OTHER_HUB)], true, ON_HUB],
    ['the next try of a run that was found under way', [ending('failed', comingBack)], true],
    ['the device that is chosen after it', [choosing(OTHER)], true, ''],
    ['no second backup', [ending('succeeded')], false],
    ['no second backup after such a run', [ending('succeeded', comingBack)], false],
    ['no other device', [choosing(OTHER)], false],
    ['no other device that was chosen during the run', [ending('failed', choosing(OTHER))], false],
    ['no other device once it was chosen before any', [choosing(ONE), ending('failed'), choosing(OTHER)], false, ''],
    ['no other number', [ending('failed'), typing('1201')], false],
    ['no device of that number at another address', [ending('failed'), choosing(NAMESAKE)], false],
    ['no such device behind the same hub', [ending('failed', comingBack), choosing(NAMESAKE_ON_HUB)], false, ON_HUB],
    ['no device of the next network', [ending('failed'), reconnecting], false],
])('the file for a backup is for %s', async (_, steps, isKept, device = ONE) => {
    const shown = await Show(device);
    await shown.page().ChooseFile();
    for (const step of steps) await step(shown);
    // Path and button are compared together: a kept file must also be ready for another start, and
    // a dropped one must block it.
    expect([shown.page().filePath.value, shown.page().canStart.value]).toEqual(isKept ? ['/saved.json', true] : ['', false]);
});

// In restore mode the file survives success and a change of device, unlike in backup mode.
// Switching to backup must then ask for a place to save.
it('restores one device after another from the same file, and never saves to it', async () => {
    const shown = await Show(ONE);
    shown.page().SetMode('restore');
    await shown.page().ChooseFile();
    await ending('succeeded')(shown);
    await shown.choose(OTHER);
    expect(shown.page().filePath.value).toBe('/saved.json');
    shown.page().SetMode('backup');
    expect(shown.page().hint.value).toBe('Still needed: where to save the backup.');
});
