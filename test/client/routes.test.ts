/*
 * Checks that a client still pairs replies with its requests when frames from a device on a remote
 * network come in by a second router. Tests start a client with one played device, swap the sender
 * of received frames through answerThroughBoth, and then read or write. The swap has to come
 * before the request, since frames received earlier keep their true sender.
 */
import { expect, it } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { PropertyResultsOf } from '../../src/Common/Packet';
import type { PropertyElement } from '../../src/Common/Tasks';
import type { DeviceDescription } from '../site';
import { Breakdown } from '../site';
import type { TestClient } from '.';
import { OWN_ADDRESS, StartTestClient } from '.';

const OTHER_ROUTER = '10.47.0.9:47808';

const device = (more: Partial<DeviceDescription> = {}): DeviceDescription => ({
    instance: 7,
    network: 5,
    objects: Array.from({ length: 200 }, (_, index) => ({
        id: `analog-value ${index + 1}`,
        properties: { 'present-value': 21 },
    })),
    ...more,
});

/** From now on frames of the played devices come through a second router too: every `nth` of them. It passes on what is sent to it. */
async function answerThroughBoth({ adapter, wire, site }: TestClient, nth = 1): Promise<void> {
    const { address } = site.device(7).station;
    const asClient = await wire.open(OWN_ADDRESS, () => {});
    await wire.open(OTHER_ROUTER, frame => asClient.send(frame, address));
    // Binding the old method before it is replaced matters: the replacement calls it, and looking
    // it up on the adapter at call time would recurse without end.
    const receive = adapter.receive.bind(adapter);
    let frames = 0;
    // With nth at 1 each frame changes its sender; with 2 it is frames 2, 4, 6 and so on.
    adapter.receive = (frame, from) => receive(frame, ++frames % nth === 0 ? OTHER_ROUTER : from);
}

const presentValue = { objectType: 2, objectInstance: 1, propertyIdentifier: 85 };
const write = { ...presentValue, dataType: 4, value: '22' };
/**
 * The answer has 201 entries for this device: its 200 analog values and the device object itself.
 */
const objectList = { objectType: 8, objectInstance: 7, propertyIdentifier: 76 };

// Each row holds the element to ask for, how the device deviates from the default, and the one
// kind of PDU that must come back.
it.each<[string, PropertyElement, Partial<DeviceDescription>, string]>([
    ['a value', presentValue, {}, 'ComplexAckPDU'],
    ['an acknowledgement', write, {}, 'SimpleAckPDU'],
    ['an Error', { ...presentValue, propertyIdentifier: 600 }, {}, 'ErrorPDU'],
    ['a Reject', presentValue, { without: ['readProperty'] }, 'RejectPDU'],
    [
        'an Abort',
        presentValue,
        {
            before() {
                throw Breakdown.abort('out-of-resources');
            },
        },
        'AbortPDU',
    ],
    ['a late acknowledgement', write, { delayMs: 3800 }, 'SimpleAckPDU'],
])('%s that comes back through another router answers its request', async (_, element, traits, pdu) => {
    const client = await StartTestClient([device(traits)]);
    await answerThroughBoth(client);
    const action = 'value' in element ? N.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY : N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
    // The 6000 ms leave room for the slowest row, which answers after 3800 ms.
    const { replies } = await client.ask(action, { networkKey: client.keyOf(7), properties: [element] }, 6000);
    expect(replies).toMatchObject([{ [pdu]: {} }]);
    // Who answers late only counts as slow.
    expect(client.runtime.inFlight.isSilent(client.keyOf(7))).toBe('delayMs' in traits);
});

it('joins a long reply whose segments come through two routers', async () => {
    // An encoded object identifier takes 5 bytes, so 201 of them need about 1005 bytes and cannot
    // fit into one APDU of 206.
    const client = await StartTestClient([device({ maxApdu: 206, delayMs: 1800 })]);
    await answerThroughBoth(client, 2);
    const networkKey = client.keyOf(7);
    const { replies, notices } = await client.ask(
        N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY,
        { networkKey, properties: [objectList] },
        30_000,
    );
    expect([replies.map(reply => PropertyResultsOf(reply)[0]?.value?.ObjectIdentifier), notices]).toMatchObject([
        [{ length: 201 }],
        [],
    ]);
});

it('sends no write again by one router after a later one has gone to the device by the other', async () => {
    const client = await StartTestClient([device({ silent: true })]);
    await answerThroughBoth(client);
    const played = client.site.device(7);
    const networkKey = client.keyOf(7);
    const send = (networkKey: string, value: string, ms: number) => {
        const parameters = { networkKey, properties: [{ ...write, value }], _meta: { retryCount: 2 } };
        return client.ask(N.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY, parameters, ms);
    };
    // The device is silent, so this write is still unanswered, with retries left, when the next
    // one goes out.
    await send(networkKey, '22', 1000);
    played.traits.silent = false;
    // Only the address inside the key changes, so the same device is now reached by the other
    // router.
    await send(networkKey.replace(/[\d.]+:\d+/, OTHER_ROUTER), '30', 20_000);
    // A late retry of the first write would put 22 back over the 30.
    expect(played.object('analog-value 1').get('present-value')).toBe(30);
});
