/*
 * Mounts the certificate page on a fake bridge and checks what it shows and which tasks it queues
 * while progress messages come in. `show` builds the bridge and the page; a test then presses
 * buttons, delivers messages with `hear`, and reads the outcome from the page's text or from
 * `tasks`. The bridge sits in a module variable that each `show` replaces, so helpers kept from an
 * earlier `show` act on the newest bridge. What is remembered of a device outlasts one mounted
 * page, so a test that needs a device without a past has to give it an address of its own.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { ScCertificateProgressMessage } from '../../../../Common/Records/ScCertificates';
import { EventNames } from '../../../bridge';
import { FakeBridge, type FakeHost } from '../../../bridge/testing';
import SCCertificateProcedure from './SCCertificateProcedure.vue';

let host: FakeHost;
/**
 * Counts over a whole test, not per page: a second `show` in the same test goes on from the last
 * number instead of handing out r1 again.
 */
let requests: number;
enableAutoUnmount(afterEach);
// Pages that one test opens in turn share this Pinia; the next test gets a fresh one.
beforeEach(() => {
    setActivePinia(createPinia());
    requests = 0;
});

/**
 * By default a running message of procedure 5 on device 7. Its request id r1 is also the first one
 * that the mounted page is given, so progress fits the first Start of a test without further
 * fields. `more` is spread last and wins.
 */
const message = (sequence: number, more: Partial<ScCertificateProgressMessage> = {}): ScCertificateProgressMessage => ({
    ...{ procedureId: 5, requestId: 'r1', sequence, procedure: 'replaceOperational', networkKey: '/IP/10.0.0.9:47808/0//7' },
    ...{ targetNetworkPortInstance: 1, timeStamp: '', status: 'running' },
    ...more,
});

/**
 * `history` is what the bridge answers when the page asks for earlier progress, `settings` what
 * was saved before. `more` is spread over the props last, so a `parameterState` in it replaces the
 * default one as a whole.
 */
async function show(history: ScCertificateProgressMessage[] = [], more: object = {}, settings: object = {}) {
    host = FakeBridge({ settings });
    host.answer(EventNames.EVENT_BROKER_GET_SC_CERTIFICATE_PROGRESS, () => history);
    host.answer(EventNames.EVENT_MAIN_SELECT_FILE, () => '/ca/chosen.pem');
    const cards: object[] = [];
    const page = mount(SCCertificateProcedure, {
        attachTo: document.body,
        props: {
            commandName: 'RunSCCertificateProcedure',
            parameterState: { networkKey: '/IP/10.0.0.9:47808/0//7' },
            context: {},
            actions: { close() {}, send: () => true },
            envelopeProblem: '',
            tellInUse: () => undefined,
            pressSend: () => undefined,
            // Predictable ids: the first request of a test is r1, the second r2, and messages can
            // be written to match them.
            generateRequestId: () => `r${++requests}`,
            registerSentRequest: (...card: unknown[]) => void cards.push(card),
            ...more,
        } as never,
    });
    // Lets the page receive the history before a test looks at it or presses anything.
    await flushPromises();
    // The text must match the whole label. Where no button has it, the trigger throws, so each
    // press also proves that the button is there.
    const press = async (text: string) => {
        await page
            .findAll('button')
            .find(button => button.text() === text)!
            .trigger('click');
        await flushPromises();
    };
    // Delivers in the order given and waits once at the end, so a check after it sees the state
    // that the last message left.
    const hear = async (...messages: ScCertificateProgressMessage[]) => {
        for (const each of messages) host.deliver(EventNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS, each);
        await flushPromises();
    };
    // The parameters of each task queued on the current bridge, oldest first; `at(-1)` is thus the
    // latest Start.
    const tasks = () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).map(({ parameters }) => parameters);
    return { page, press, hear, tasks, cards };
}

it('starts a procedure, and shows its password nowhere', async () => {
    const { page, press, hear, tasks, cards } = await show();
    expect(page.text()).toContain(
        "Still needed: the target's BACnet/SC Network Port instance, the current issuer certificate, the new",
    );
    // Switches the procedure first, since the fields that are needed depend on it: a removal takes
    // the current issuer but no new one.
    await press('Remove issuer');
    await page.get('input[placeholder="e.g. 1"]').setValue('1');
    await page.get('input[type=password]').setValue('geheim');
    await press('Choose file');
    await press('Start');
    expect(tasks()).toMatchObject([
        {
            procedure: 'removeIssuer',
            targetNetworkPortInstance: 1,
            currentIssuerCertificatePath: '/ca/chosen.pem',
            password: 'geheim',
        },
    ]);
    // `toMatchObject` lets additional fields pass, so the absence of the new issuer's path needs a
    // check of its own.
    expect(tasks()[0]).not.toHaveProperty('newIssuerCertificatePath');
    await hear(message(1, { procedure: 'removeIssuer' }), message(2, { step: 1 }));
    await hear(message(3, { status: 'failed', step: 2, stepName: 'Read', errorClass: 65539, errorCode: 0 }));
    expect(page.text()).toContain('holds the current issuer certificate you gave');
    await press('View raw');
    // The raw view is opened before this, so that its text is searched too, along with the
    // registered cards and the bridge's log. The queued task is left out, because it has to carry
    // the password.
    expect(page.text() + JSON.stringify(cards) + host.log.join()).not.toContain('geheim');
});

it('takes no password on to another device', async () => {
    const { page } = await show();
    const password = () => page.get<HTMLInputElement>('input[type=password]').element.value;
    await page.get('input[type=password]').setValue('geheim');
    // A new object with the same key: a changed timeout must not cost the user the typed password.
    // What clears it is another device, as in the next step.
    await page.setProps({ parameterState: { networkKey: '/IP/10.0.0.9:47808/0//7', timeoutMs: 5000 } } as never);
    expect(password()).toBe('geheim');
    await page.setProps({ parameterState: { networkKey: '/IP/10.0.0.10:47808/0//8' } } as never);
    expect(password()).toBe('');
});

// The history holds two request ids but one procedure id, 5, and the page must take it for a
// single run. The upload then names that procedure under a new request id, r1.
it('takes up a run that waits for its certificate, and says why one was refused', async () => {
    const { page, press, hear, tasks } = await show([
        message(1, { requestId: 'earlier' }),
        message(2, { step: 4 }),
        message(3, { status: 'waiting-for-signature', step: 5, csrText: 'THE REQUEST', csrBase64: 'VEhF' }),
    ]);
    expect(page.text()).toContain('THE REQUEST');
    // While the run waits, the choice of a key pair for a new run is out of the way.
    expect(page.text()).not.toContain('Generate a new key pair and CSR');
    expect(page.text()).not.toContain("couldn't be read");
    await press('Choose signed certificate');
    expect(tasks()).toMatchObject([{ procedureId: 5, signedCertificatePath: '/ca/chosen.pem', _meta: { requestId: 'r1' } }]);
    // This refusal comes as the result of request r1 and not as progress, so the run itself hasn't
    // moved: the page must show the reason and still wait.
    const refusal = { ok: false, outcome: 'notSent', reason: 'It is for another key.' } as const;
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, { requestId: 'r1', ...refusal, action: '', timeStamp: '' });
    await flushPromises();
    expect(page.text()).toContain('It is for another key.');
    expect(page.text()).toContain('Waiting for the signed certificate.');
    // Here the run did go on with the certificate and came back to waiting, so the reason arrives
    // in the progress message itself.
    await hear(message(4, { step: 5 }), message(5, { status: 'waiting-for-signature', step: 5, reason: 'It is for clients.' }));
    expect(page.text()).toContain('It is for clients.');
    // Once the run moves again, the reason of the last refusal is out of date and has to go.
    await hear(message(6, { step: 5 }));
    expect(page.text()).not.toContain('It is for clients.');
    // The failure bears sequence 3 although 6 has been heard, so it is stale; the page must end on
    // the cancellation at 7.
    await hear(message(3, { status: 'failed' }), message(7, { status: 'cancelled', reason: 'Cancelled. The device' }));
    expect(page.text()).toContain('Cancelled. The device');
});

it('says so where no issuer of the device can be compared with the signed certificate', async () => {
    const { page } = await show([
        message(1, { status: 'waiting-for-signature', step: 5, csrBase64: 'VEhF', isIssuerUnknown: true }),
    ]);
    expect(page.text()).toContain("The issuers that the device trusts couldn't be read");
});

it('shows a finished run beside no other device or procedure, and one under way wherever its user looks meanwhile', async () => {
    // Address and instance both come from the number: `at(8)` is device 8 at 10.0.0.8. None of the
    // numbers used here is the run's own device, which is 7 at 10.0.0.9.
    const at = (instance: number) => ({ parameterState: { networkKey: `/IP/10.0.0.${instance}:47808/0//${instance}` } }) as never;
    const ended = [message(1), message(2, { step: 1 }), message(3, { status: 'succeeded' })];
    // The first two messages leave the run under way; the third, which ends it, is held back until
    // the page shows another device.
    const { page, press, hear, tasks } = await show(ended.slice(0, 2));
    await page.setProps(at(8));
    await press('Cancel');
    // The page stands on device 8, yet the cancellation must name the device and the procedure of
    // the run.
    expect(tasks()).toMatchObject([{ networkKey: '/IP/10.0.0.9:47808/0//7', procedureId: 5 }]);
    await hear(ended[2]!);
    expect(page.text()).toMatch(/Device 7 at 10\.0\.0\.9:47808.*Done\./);
    // The end was shown beside device 8 because its user was waiting for it. Moving on to another
    // device then drops it.
    await page.setProps(at(10));
    expect(page.text()).not.toContain('Progress');

    // Two ways to leave a finished run behind: the first pass changes the device, the second the
    // procedure.
    for (const isDevice of [true, false]) {
        const next = await show(ended);
        expect(next.page.text()).toContain('Done.');
        await (isDevice ? next.page.setProps(at(8)) : next.press('Remove issuer'));
        expect(next.page.text()).not.toContain('Done.');
    }
    // Opened on another device from the start, the page must not show the finished run from the
    // history either.
    expect((await show(ended, at(8))).page.text()).not.toContain('Done.');
});

it('keeps no issuer for the next procedure: the one to keep is then another', async () => {
    const { page, press } = await show();
    await press('Choose file');
    expect(page.text()).toContain('/ca/chosen.pem');
    await press('Remove issuer');
    expect(page.text()).not.toContain('/ca/chosen.pem');
    expect(page.text()).toContain('on the device is removed.');
});

// Follows one device through four starts. The first run fails at step 3 without reaching step 4,
// so the next start still makes a key pair. The second passes step 4 and fails at step 8, which
// leaves a request, so the third start makes none. The third succeeds and uses the request up, so
// the fourth makes a new pair.
it('goes on with the signing request that an unfinished run has left on its device, and on no other', async () => {
    const networkKey = '/IP/10.0.0.11:47808/0//7';
    const { page, press, hear, tasks } = await show();
    await page.setProps({ parameterState: { networkKey } } as never);
    // Presses Start in earnest, so each call queues a task and uses up a request id: r1, r2, r3
    // and r4 in this test.
    const makesKeyPair = async () => {
        await press('Start');
        return tasks().at(-1)?.generateNewKeyPair;
    };
    await press('Replace operational certificate');
    await page.get('input[placeholder="e.g. 1"]').setValue('1');
    expect(await makesKeyPair()).toBe(true);
    await hear(message(1, { networkKey, step: 1 }), message(2, { status: 'failed', step: 3, errorClass: 65538 }));
    expect(await makesKeyPair()).toBe(true);
    const second = { networkKey, procedureId: 6, requestId: 'r2' };
    // Steps and sequences differ: step 3 has sequence 2 and step 7 has sequence 6. The failure
    // follows with 9, so a gap in the sequence must do no harm.
    await hear(...[1, 3, 4, 5, 6, 7].map((step, at) => message(at + 1, { ...second, step })));
    await hear(message(9, { ...second, status: 'failed', step: 8, errorClass: 4, errorCode: 26 }));
    expect(page.text()).toContain('Generate a new key pair and CSR on the device');
    expect(page.text()).toContain('still fits');
    // Goes to another device and back: the note must vanish there, and the remembered request must
    // still be known on return.
    await page.setProps({ parameterState: { networkKey: '/IP/10.0.0.10:47808/0//8' } } as never);
    expect(page.text()).not.toContain('still fits');
    await page.setProps({ parameterState: { networkKey } } as never);
    expect(await makesKeyPair()).toBe(false);
    const third = { networkKey, procedureId: 7, requestId: 'r3' };
    await hear(message(1, { ...third, step: 4 }), message(2, { ...third, status: 'succeeded' }));
    expect(await makesKeyPair()).toBe(true);
});

it('makes no key pair that nobody has asked for: not after a device stayed silent, nor after another device had its turn', async () => {
    // One number makes both address and instance, so each device below has a past of its own. The
    // parameter hides the module's `host` inside this function.
    const at = (host: number) => `/IP/10.0.1.${host}:47808/0//${host}`;
    async function open(networkKey: string) {
        const { page, press, hear, tasks } = await show();
        await page.setProps({ parameterState: { networkKey } } as never);
        await press('Replace operational certificate');
        await page.get('input[placeholder="e.g. 1"]').setValue('1');
        /** Answers whether the device was to make one. */
        async function run(...ended: Partial<ScCertificateProgressMessage>[]) {
            await press('Start');
            const task = tasks().at(-1)!;
            // Takes the request id from the task just queued, as ids go on counting from page to
            // page. Each `open` has a new bridge, so the procedure ids begin at 1 again.
            const own = { networkKey, requestId: task._meta!.requestId!, procedureId: tasks().length };
            await hear(...ended.map((each, index) => message(index + 1, { ...own, ...each })));
            // What Start sent, fixed before the messages arrived; how the run ended shows in the
            // next run's answer.
            return task.generateNewKeyPair;
        }
        return { page, run };
    }
    const silent = { status: 'failed', step: 1, errorClass: 65538 } as const;
    // Past step 4 before it fails, so the device is left with a request that the next run can use.
    const wrongPassword = [{ step: 4 }, { status: 'failed', step: 8, errorClass: 4, errorCode: 26 }] as const;

    const byHand = await open(at(1));
    // The switch starts on, so one click turns it off. Neither of the two silent runs may turn it
    // on again.
    await byHand.page.get('[role=switch]').trigger('click');
    expect([await byHand.run(silent), await byHand.run(silent)]).toEqual([false, false]);

    // The order of these four counts. Device 2 makes a pair and keeps its request through the run
    // on device 3; its next run uses that request and succeeds, so the last one makes a pair
    // again.
    expect(await (await open(at(2))).run(...wrongPassword)).toBe(true);
    expect(await (await open(at(3))).run({ step: 4 }, { status: 'succeeded' })).toBe(true);
    expect(await (await open(at(2))).run({ step: 4 }, { status: 'succeeded' })).toBe(false);
    expect(await (await open(at(2))).run(silent)).toBe(true);
});

it('remembers over a restart that a request waits for its certificate, until the device has that', async () => {
    // It comes back with another address.
    const [before, after] = [20, 21].map(host => `/IP/10.0.2.${host}:47808/0//20`) as [string, string];
    const open = async (networkKey: string, settings = {}) => {
        const opened = await show([], { parameterState: { networkKey } }, settings);
        await opened.press('Replace operational certificate');
        // Reads the switch without starting a run, so that looking changes nothing that is saved.
        return { ...opened, makesKeyPair: () => opened.page.get('[role=switch]').attributes('aria-checked') === 'true' };
    };
    const first = await open(before);
    await first.hear(message(1, { networkKey: before, status: 'waiting-for-signature', step: 5, csrText: 'CSR' }));
    first.page.unmount();

    // The saved settings are read from the old bridge as the argument, before `show` puts a new
    // one in its place. The address is new, but instance 20 is enough to find the device again.
    const second = await open(after, host.savedSettings);
    expect([second.makesKeyPair(), second.page.text()]).toEqual([false, expect.stringContaining('still fits')]);
    // A cancelled run hasn't delivered the certificate, so the request still waits.
    await second.hear(message(1, { networkKey: after, step: 4 }), message(2, { networkKey: after, status: 'cancelled' }));
    expect(second.makesKeyPair()).toBe(false);
    second.page.unmount();

    const third = await open(after, host.savedSettings);
    const own = { networkKey: after, procedureId: 6 };
    await third.hear(message(1, { ...own, step: 4 }), message(2, { ...own, status: 'succeeded', step: 8 }));
    // Success clears the mark, and an entry with nothing else in it goes altogether.
    expect([third.makesKeyPair(), host.savedSettings.devices]).toEqual([true, {}]);

    // A device that has been replaced has no request at all.
    const replaced = await open(after, { devices: { 'IP:20': { starred: true, awaitsCertificate: true } } });
    expect(replaced.makesKeyPair()).toBe(false);
    await replaced.hear(message(1, { ...own, step: 1 }), message(2, { ...own, status: 'failed', step: 4, errorClass: 65542 }));
    // Just the mark is taken away; the star in the same entry belongs to the user and stays.
    expect([replaced.makesKeyPair(), host.savedSettings.devices]).toEqual([true, { 'IP:20': { starred: true } }]);
    expect(replaced.page.text()).toContain('Start again with a new key pair');
    replaced.page.unmount();

    // Where its instance isn't known, it goes by its address.
    const unnamed = { networkKey: '/IP/10.0.2.22:47808/0/', procedureId: 7 };
    const fourth = await open(unnamed.networkKey);
    await fourth.hear(message(1, { ...unnamed, status: 'waiting-for-signature', step: 5 }));
    // Looks at the values alone, so the test doesn't depend on how an address is written as a key.
    expect(Object.values(host.savedSettings.devices)).toEqual([{ awaitsCertificate: true }]);
    fourth.page.unmount();
    // The same address, now with instance 22: an entry filed under the address must still be
    // found.
    const fifth = await open(`${unnamed.networkKey}/22`, host.savedSettings);
    expect(fifth.makesKeyPair()).toBe(false);
    await fifth.hear(
        message(1, { ...unnamed, networkKey: `${unnamed.networkKey}/22`, step: 4 }),
        message(2, { status: 'succeeded', procedureId: 7 }),
    );
    // Success must also remove the entry that was filed before the instance was known.
    expect(host.savedSettings.devices).toEqual({});
});
