/*
 * Stops the processes of a running program in the middle of a test sequence and a renewed
 * subscription, lets them go on later, and checks that they then only read and look for devices.
 * The pump answers and the boiler doesn't, so the sleep begins while one write is pending and
 * another still waits behind it. The record of the played site is emptied during the stop, so what
 * it holds at the end was sent after waking.
 */
import { expect, it } from 'vitest';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { Analog, Breakdown } from '../site';
import { canIsolate, StartProgram, until } from '.';
import { OpenCommands } from './CommandsWindow';

const SLEEP_MS = 33_000;
/** Long enough for each retry, and for the renewal of a subscription. */
const MORNING_MS = 20_000;
const BOILER = { instance: 11, networkKey: '/IP/10.47.16.1:47808/0//11' };
const PUMP = { instance: 12, networkKey: '/IP/10.47.16.2:47808/0//12' };

/**
 * Present Value (85) of analog-value 1, written as a Real (4). The retries matter: an unanswered
 * write still has some left when the processes are stopped.
 */
const writes = ({ networkKey }: typeof PUMP, value: number) => ({
    commandName: 'SendWriteProperty',
    title: `Write ${value}`,
    action: BrokerNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY,
    payload: {
        networkKey,
        properties: [{ objectType: 2, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: String(value) }],
        _meta: { retryCount: 5 },
    },
    expectation: { kind: 'simple-ack' },
});

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));

it.runIf(canIsolate)(
    'falls asleep in one building, and changes nothing in the next, where others have the same addresses',
    async () => {
        // The first step succeeds, the second hangs at the silent boiler, and the third must not
        // reach the pump after the sleep.
        const steps = [writes(PUMP, 1), writes(BOILER, 2), writes(PUMP, 3)];
        const program = await StartProgram({
            devices: [BOILER, PUMP].map(({ instance }) => ({
                instance,
                objects: [Analog('analog-value 1', 'Setpoint', 21.5, 'degrees-celsius')],
            })),
            documents: { 'test_sequences.json': [{ id: 'one', name: 'Start-up', steps }] },
        });
        const { main, site } = program;
        const { open, press, page } = await OpenCommands(program);

        const subscriptions = await program.listen(BrokerNames.EVENT_FRONTEND_COV_SUBSCRIPTIONS);
        const monitored = { subscriberProcessIdentifier: 1, monitoredObjectType: 2, monitoredObjectInstance: 1 };
        await program.send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_PUSH, {
            action: BrokerNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV,
            parameters: { networkKey: PUMP.networkKey, ...monitored, lifetime: 60 },
        });
        // The entry's `id` is needed to switch on the renewal, so the subscription has to be
        // listed first.
        await until('the device has subscribed us', () => subscriptions.at(-1)?.[0]?.status === 'active');
        const { id } = subscriptions.at(-1)![0]!;
        await program.send(BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS_CONTROL, { command: 'autoRenew', id, autoRenew: true });

        await open('Test Sequences');
        const boiler = site.device(BOILER.instance).traits;
        boiler.before = ({ service }) => {
            if (service === 'writeProperty') throw Breakdown.silence();
        };
        await press('Run');
        // Two writes are the pump's, which was answered, and the first try at the boiler. The
        // sequence now stands at its second step.
        await until('the boiler has been written to', () => site.asked('writeProperty').length === 2);

        // To a process a stop is what a sleep is on Windows: the time goes on.
        const { processes } = program.process;
        for (const each of processes) process.kill(each.id, 'SIGSTOP');
        await pause(SLEEP_MS);
        // Both happen while the processes are stopped. The boiler answers again, as a foreign
        // device at its address would, and no request can slip in between the emptied record and
        // the waking.
        boiler.before = undefined;
        site.forget();
        for (const each of processes) process.kill(each.id, 'SIGCONT');
        await pause(MORNING_MS);

        // Reading and discovery change nothing in a device. A write, or a renewed subscription,
        // would appear here as a further service and fail the test.
        const asked = new Set(site.asked().map(({ service }) => service));
        expect([...asked].filter(service => !['readProperty', 'readPropertyMultiple', 'whoIs', 'iAm'].includes(service))).toEqual(
            [],
        );
        // The last step is refused when it is sent before the window has heard of the sleep.
        await page.getByText(/1 passed, [12] failed/).waitFor();
        // The subscription stays in the list, with its renewal switched off and the reason given.
        expect(subscriptions.at(-1)).toMatchObject([
            { autoRenew: false, detail: expect.stringContaining('this computer was asleep') },
        ]);
        await main.getByRole('button', { name: /^Open notifications/ }).click();
        await main.getByText('The test sequence Start-up was stopped').waitFor();
        await main.getByText('COV subscriptions are no longer renewed').waitFor();
    },
    180_000,
);
