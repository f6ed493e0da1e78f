/** Who gets the steps of a saved test sequence, on the played devices' side. */
import { DOMWrapper, flushPromises, mount } from '@vue/test-utils';
import { expect, onTestFinished, test, vi } from 'vitest';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import CommandCatalog from '../../src/Frontend/Components/Commands/CommandCatalog.vue';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { textOf } from '../../src/Platform/BACnetStack/Codec/CharacterSets';
import { Analog, Breakdown, Refusal, type DeviceTraits } from '../site';
import { StartMainData } from './MainData';

/**
 * BACnet's number for the Device object type; it picks out the identity checks in `checks` and the
 * keys that the last test of slow devices looks for in headings.
 */
const DEVICE = 8;
const headings = () => [...NotificationsInstance.list.values()].map(({ heading }) => heading);
/**
 * Present value (85) of analog-value 1, the one object that `start` gives to each device, so a
 * write is accepted wherever it arrives.
 */
const SETPOINT = { objectType: 2, objectInstance: 1, propertyIdentifier: 85 };

/** Devices 1 to 3, each with a setpoint, and the page of the test sequences. */
async function start() {
    const objects = [Analog('analog-value 1', 'Setpoint', 18, 'degrees-celsius', { 'relinquish-default': 18 })];
    const window = await StartMainData([1, 2, 3].map(instance => ({ instance, objects })));
    const { client, host } = window;
    DeviceHealthPoller.Resume();

    return {
        ...window,
        site: client.site,
        /** A command for the device, saved when that had the address where `at` is now. */
        write(device: number, at = device, _meta = { timeoutMs: 1000 }) {
            // Puts another instance behind the address of `at`: for write(2, 3) the key of device
            // 3 loses its last digits and ends in 2/2/1. The step then names device 2 while its
            // frame would reach device 3. With one argument, both are the same device.
            const networkKey = client.keyOf(at).replace(/\d+$/, `${device}/2/1`);
            const properties = [{ ...SETPOINT, dataType: 4, value: '21.5', usePriority: true, priority: 8 }];
            return {
                ...{ commandName: 'SendWriteProperty', action: 'bacnetClient:SendWriteProperty' },
                payload: { networkKey, properties, _meta },
                expectation: { kind: 'simple-ack' },
            };
        },
        // Saves the steps, mounts the page and presses Run, so the caller gets a run that has
        // ended or stands at a question. The sequence must be saved before the page is mounted,
        // and the dynamic imports must have settled before a button can be found.
        async run(...steps: object[]) {
            host.savedTestSequences = [{ id: 'one', name: 'One', steps }];
            const context = { options: { commandName: 'TestSequences' } };
            const page = mount(CommandCatalog, { props: { context, actions: {} } as never });
            onTestFinished(() => page.unmount());
            await vi.dynamicImportSettled();
            await flushPromises();
            // Finds a button by its exact text, in an open question or on the command page, and
            // throws where there is none. Each press then runs the client for 10 000 ms; a test
            // with longer timeouts has to add time of its own.
            const press = async (name: string) => {
                const buttons = page.findAll('[role=alertdialog] button, [data-command] button');
                await buttons.find(button => button.text() === name)!.trigger('click');
                await client.run(10_000);
            };
            await press('Run');
            return { press, text: () => page.text(), asks: () => page.find('[role=alertdialog]').exists() };
        },
        /** The devices that were written to, in order. */
        written: () => client.site.asked('writeProperty').map(({ device }) => device),
        /** How often the devices at that address were asked for the Device object. */
        checks: (instance: number) =>
            client.site
                .asked('readProperty')
                .filter(
                    ({ request }) => request.objectIdentifier.type === DEVICE && request.objectIdentifier.instance === instance,
                ).length,
    };
}

// Steps two and three name device 2 at the address of device 3. The first write passes, and the
// run must stand at a question before anything reaches device 3.
test('a run stops where another device has the address, and goes on only when told to', async () => {
    const { run, write, written, checks, deviceTree } = await start();
    const { press, asks, text } = await run(write(1), write(2, 3), write(2, 3), write(1));
    expect([written(), asks(), checks(2)]).toEqual([[1], true, 1]);
    expect(deviceTree.HasDevice(2)).toBe(false);

    await press('Stop');
    expect([written(), asks()]).toEqual([[1], false]);
    expect(text()).toContain('Last run: 1 passed, 0 failed, 0 sent with no expectation, 3 not run.');

    DeviceHealthPoller.Pause(); // it asks the same once the values of that device are in the tree
    await press('Run');
    await press('Go on all the same');
    // The lists go on over both runs: [1] from the stopped one, then 1, 3, 3, 1. The writes for
    // device 2 land on 3, which has the address. Two checks in all means one for each run, though
    // two steps share that target.
    expect([written(), asks(), checks(2)]).toEqual([[1, 1, 3, 3, 1], false, 2]);
    expect(text().match(/Another device answers/g)).toHaveLength(2);
    expect(headings()).toEqual([]);
});

/** The device's behaviour when it is asked for its Device object, each time anew. */
function onRead(...answers: (() => Breakdown | Refusal)[]): Partial<DeviceTraits> {
    return {
        before({ service }) {
            // Another service uses up no answer, but a readProperty of any object does. Once the
            // list is empty, the device answers as usual.
            const answer = service === 'readProperty' && answers.shift();
            if (answer) throw answer();
        },
    };
}

// Only the first read is swallowed, so the question has to be asked again before device 3 can show
// that it is not device 2.
test.each([1000, 25_000])('one lost frame lets no write pass, with a timeout of %i ms', async timeoutMs => {
    const { run, write, written, site, client } = await start();
    Object.assign(site.device(3).traits, onRead(Breakdown.silence));
    const { asks } = await run(write(2, 3, { timeoutMs }));
    // `press` covers 10 000 ms, which is less than the longer timeout of 25 000.
    await client.run(timeoutMs);
    expect([written(), asks()]).toEqual([[], true]);
});

// The first step has no expectation, so the run goes on to the second while the first is still
// unanswered. Stop must end the repeats of both.
test('nothing of a stopped run is sent again, nor of the steps whose answer it has not waited for', async () => {
    const { run, write, written, site, client } = await start();
    // Reads are still answered, so the address check passes and the writes do go out.
    for (const instance of [1, 2])
        site.device(instance).traits.before = ({ service }) => {
            if (service === 'writeProperty') throw Breakdown.silence();
        };
    // The 10 000 ms of a press hold three timeouts of 3000, so some of the five retries are still
    // to come when Stop is pressed.
    const meta = { timeoutMs: 3000, retryCount: 5 };
    const { press, text } = await run({ ...write(1, 1, meta), expectation: undefined }, write(2, 2, meta));
    expect(written()).toEqual(expect.arrayContaining([1, 1, 2, 2]));
    const before = written();
    await press('Stop');
    await client.run(10_000);
    expect(text()).toContain('Stopped. The device may have carried it out.');
    expect(written()).toEqual(before);
});

// Each row holds the title's words, the traits of device 1, the devices written to and the
// outcome. A delay of 900 stays below the timeout of 1000. A refusal is an answer too, so the
// steps are sent; with no answer at all they fail unsent, and no question is shown.
test.each<[string, Partial<DeviceTraits>, number[], string]>([
    ['is slow', { delayMs: 900 }, [1, 1], '2 passed'],
    ['is silent for a moment', onRead(Breakdown.silence, Breakdown.silence), [1, 1], '2 passed'],
    ['refuses to tell', onRead(() => new Refusal('device', 'operational-problem')), [1, 1], '2 passed'],
    ['has moved, and left its address to nobody', { silent: true }, [], '0 passed, 2 failed'],
])('a device that %s gets its steps as ever', async (_, traits, expected, outcome) => {
    const { run, write, written, site } = await start();
    Object.assign(site.device(1).traits, traits);
    const { text, asks } = await run(write(1), write(1));
    expect([written(), asks()]).toEqual([expected, false]);
    expect(text()).toContain(`Last run: ${outcome}`);
    // That the question had no answer is nothing to the user.
    expect(headings().filter(heading => heading.includes(`(${DEVICE}:`))).toEqual([]);
});

test('what waits behind a silent device for longer than its step is never sent, and neither is a write to an address unchecked', async () => {
    const { run, write, written, site, client } = await start();
    site.device(3).traits.before = ({ service }) => {
        if (service === 'writeProperty') throw Breakdown.silence();
    };
    // Without an expectation the run doesn't wait, so all eleven steps pile up at device 3. Ten
    // are sent and stay open for 50 000 ms; the eleventh waits behind them until its own time is
    // over, and so does the check for device 2.
    const unawaited = { ...write(3, 3, { timeoutMs: 50_000 }), expectation: undefined };
    const { text } = await run(...Array<object>(11).fill(unawaited), write(2, 3));
    await client.run(60_000);
    expect(written()).toEqual(Array(10).fill(3));
    expect(text()).toContain('Not sent: It was given up before it was sent.');
    expect(text()).toContain('Not sent: it could not be checked whether its device still has the address.');
});

test('a step that expects its password to be refused is sent a wrong one, and needs no question', async () => {
    const { run, site, client } = await start();
    const { traits } = site.device(1);
    traits.password = 'open sesame';
    const restart = (expectation: object) => ({
        ...{ commandName: 'SendReinitializeDevice', action: 'bacnetClient:SendReinitializeDevice', expectation },
        payload: { networkKey: client.keyOf(1), reinitializedStateOfDevice: 1, password: '', _meta: { timeoutMs: 1000 } },
    });
    // The refusal is expected by name, by number and as any error at all; each of the three must
    // lead to a wrong password.
    const refused = [...['password-failure', '26'].map(errorCode => ({ kind: 'error', errorCode })), { kind: 'error' }].map(
        restart,
    );
    // Counts from the start of the test, which is why the second run's passwords are cut out below
    // with `refused.length`.
    const passwords = () => site.asked('reinitializeDevice').map(({ request: { password } }) => textOf(password!));

    const { text } = await run(...refused);
    expect(text()).toContain('Last run: 3 passed, 0 failed');
    expect(passwords()).toEqual(Array(3).fill(expect.stringMatching(/^.{20}$/)));

    // The state that the device doesn't know is only looked at after the password.
    await run(
        ...['serviceRequestDenied', 'pasword-failure'].map(errorCode => restart({ kind: 'error', errorCode })),
        ...[{ kind: 'error', errorCode: 'parameterOutOfRange' }, { kind: 'simple-ack' }].map(restart),
    );
    // The dialog is looked up in the whole document, since it need not lie within the mounted
    // page.
    const form = new DOMWrapper(document.querySelector('[role=dialog] form')!);
    expect(form.text()).toContain('Type the right ones');
    await form.find('input').setValue(traits.password);
    await form.trigger('submit');
    await client.run(30_000);
    // In the order of the steps: the first two go out without the right password, the last two
    // with the one typed into the form.
    expect(
        passwords()
            .slice(refused.length)
            .map(sent => sent === traits.password),
    ).toEqual([false, false, true, true]);
});
