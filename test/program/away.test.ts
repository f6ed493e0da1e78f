/** A switch restarts, or its cable is pulled for longer: what goes on, what ends, and what the devices get of it. */
import { expect, it } from 'vitest';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { ServiceOf } from '../../src/Common/Packet';
import { Decode } from '../Packets';
import { Analog, Breakdown } from '../site';
import { ADAPTER, canIsolate, StartProgram, until } from '.';
import { Mouse, TreeRow } from './Hands';
import { ScanEnded, StartFullScan } from './Scanning';
import { asking } from './VirtualDevices';

/**
 * The last part of the network key repeats the instance number, 11. push() puts this key into each
 * queued request, so the two values have to change together.
 */
const BOILER = { instance: 11, networkKey: '/IP/10.47.16.1:47808/0//11' };
const VIRTUAL = 5000;
const pause = (seconds: number) => new Promise(resolve => setTimeout(resolve, seconds * 1000));

// The whole scenario runs twice, once with the program bound to the adapter and once with
// 'unbound'. The %s in the title tells the two runs apart.
it.runIf(canIsolate).each([ADAPTER, 'unbound'])(
    'waits for a network that is away, and changes nothing by itself on the one that comes back late (%s)',
    async adapter => {
        const program = await StartProgram({
            devices: [{ instance: BOILER.instance, objects: [Analog('analog-value 1', 'Setpoint', 21.5, 'degrees-celsius')] }],
            settings: { network: { BACnetIP: { enabled: true, adapter } } },
        });
        const { main, site, computer } = program;
        const device = site.device(BOILER.instance);
        const { ask, states } = await asking(program);
        await ask({ action: 'add', instance: VIRTUAL, template: 'sample-points' });
        await StartFullScan(program);
        await ScanEnded(program);
        await Mouse.select(main, 'Setpoint');

        const subscriptions = await program.listen(BrokerNames.EVENT_FRONTEND_COV_SUBSCRIPTIONS);
        const monitored = { subscriberProcessIdentifier: 1, monitoredObjectType: 2, monitoredObjectInstance: 1 };
        const push = (action: `bacnetClient:${string}`, parameters: object) =>
            program.send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_PUSH, {
                action: action as typeof BrokerNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY,
                parameters: { networkKey: BOILER.networkKey, ...parameters },
            });
        await push(BrokerNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, { ...monitored, lifetime: 60 });
        await until('the device has subscribed us', () => subscriptions.at(-1)?.[0]?.status === 'active');
        const { id } = subscriptions.at(-1)![0]!;
        // Automatic renewal is switched on here so that the two outages can be told apart later:
        // the short one leaves it true, the long one turns it to false.
        await program.send(BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS_CONTROL, { command: 'autoRenew', id, autoRenew: true });

        // Type 2, instance 1 and property 85 address the present-value of analog-value 1, which
        // the expectation after the short outage reads back from the device. The retry count of 20
        // lets a write stay in progress while nothing answers.
        const write = (value: number) =>
            push(BrokerNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY, {
                properties: [{ objectType: 2, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: String(value) }],
                _meta: { retryCount: 20 },
            });
        const written = () => site.asked('writeProperty').length;
        // An I-Am carries the device's object identifier behind the tag c4. For 5000 the sum is
        // 0x2001388, padded to c402001388. Without the padding the hex text would have an odd
        // number of digits, and Buffer would drop the last one.
        const isIAm = (octets: Uint8Array) =>
            ServiceOf(Decode(octets)) === 'iAm' &&
            Buffer.from(octets).includes(`c4${(0x2000000 + VIRTUAL).toString(16).padStart(8, '0')}`, 'hex');
        const isFound = () => site.heard.some(({ octets }) => isIAm(octets));
        const badge = main.getByRole('button', { name: 'BACnet/IP is away' });

        await computer.pullCable();
        await badge.and(main.locator('[aria-description*="eth0 has lost its connection"]')).waitFor();
        await write(1);
        await pause(12);
        // Forgetting just before the cable is plugged in makes written() and isFound() count what
        // arrives after the return of the network, not what was heard earlier.
        site.forget();
        await computer.plugCable();
        await until('the write goes on', () => written() > 0);
        await until('the virtual device speaks up', isFound);
        await main.locator('[aria-description^="Connected through BACnet/IP"]').waitFor();
        expect([device.object('analog-value 1').get('present-value'), subscriptions.at(-1)]).toMatchObject([
            1,
            [{ status: 'active', autoRenew: true }],
        ]);

        // The device receives the write but gives no answer, so the write of 2 is still open when
        // the address goes. The first write is counted since the last forget(), hence the wait for
        // more than one.
        device.traits.before = ({ service }) => {
            if (service === 'writeProperty') throw Breakdown.silence();
        };
        await write(2);
        await until('the device was written to', () => written() > 1);
        computer.namespace.ip(`address flush dev ${ADAPTER}`);
        await pause(34);
        // The device would answer again from here on. A write repeated after the network is back
        // would therefore show up in the record, which starts empty.
        device.traits.before = undefined;
        site.forget();
        computer.changeAddress(computer.address);
        await until('the virtual device speaks up', isFound);
        // The next expectation is that something does not happen, so it needs time in which a
        // leftover write or a renewal could still have come.
        await pause(20);
        const asked = new Set(site.asked().map(({ service }) => service));
        expect([...asked].filter(service => /write|subscribe/i.test(service))).toEqual([]);
        expect(subscriptions.at(-1)).toMatchObject([
            { autoRenew: false, detail: expect.stringContaining('the network was away') },
        ]);
        await main.getByRole('button', { name: /^Open notifications/ }).click();
        await main.getByText('COV subscriptions are no longer renewed').waitFor();
        await TreeRow(main, 'Setpoint').waitFor();
        // Under another address the tree would lose them with all that was read.
        expect(JSON.stringify(states.map(({ hostedDevices }) => hostedDevices))).not.toContain('/IP/0.0.0.0');
        await push(BrokerNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY, {
            properties: [{ objectType: 2, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: '3' }],
        });
        // Exactly one write since the last forget() means that the new value arrived and that the
        // abandoned write of 2 did not follow it.
        await until('a new write arrives', () => written() === 1);
    },
    300_000,
);
