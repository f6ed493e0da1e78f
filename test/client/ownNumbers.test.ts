/** What was built at the desk meets the building: nothing of ours is announced that is there already. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { BrindorConfiguration } from '../../src/BACnetClient/config/BrindorConfiguration';
import { BuildDefaults } from '../../src/BACnetClient/config/ConfigurationFile';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { Member, NumberOf, ObjectIdOf, RoutedNetworksOf } from '../../src/Common/Packet';
import type { DeviceDescription, MemoryWire } from '../site';
import { Writer } from '../../src/Platform/BACnetStack/Codec/Writer';
import { writeApduHeader } from '../../src/Platform/BACnetStack/Frame/Apdu';
import { writeBvll } from '../../src/Platform/BACnetStack/Frame/Bvll';
import { readFrame } from '../../src/Platform/BACnetStack/Frame/Frame';
import { networkMessages } from '../../src/Platform/BACnetStack/Frame/NetworkMessages';
import { writeNpduHeader, type NpduHeader } from '../../src/Platform/BACnetStack/Frame/Npdu';
import { Decode } from '../Packets';
import { VirtualMac } from '../../src/BACnetClient/hosted/virtual/VirtualNetwork';
import { CreateTestClient, OWN_ADDRESS, OWN_INSTANCE } from '.';
import { PeerOf } from './VirtualDevices';

const NETWORK = 2001;
const ROUTER_ADDRESS = '10.47.0.8:47808';
/**
 * The four octets of the IP address and two for the UDP port, high octet first: 0xba, 0xc0 is
 * 47808.
 */
const OUR_OCTETS = [10, 47, 0, 2, 0xba, 0xc0];

/** Both its ports lead to us. */
function PlugInRouter(wire: MemoryWire): void {
    // Sends our own frames back to us as a router would that has two ports on our network. A
    // global broadcast returns as if it came from network 77, a message to network 77 returns to
    // us alone as if from 78, and an I-Am-Router-To-Network is simply repeated. Frames of others
    // and those that can't be read are ignored, so the router never answers itself.
    const outlet = wire.join((octets, from) => {
        const { npdu, body, apdu } = readFrame(0, octets) ?? {};
        if (from !== OWN_ADDRESS || !npdu || !body) return;
        const { destination, source, messageType } = npdu;
        // Builds the frame anew around the old content: a fresh network header, the application
        // header if there was one, then the rest of the body untouched.
        const send = (header: Partial<NpduHeader>, to: string) => {
            const writer = new Writer();
            writeNpduHeader(writer, { expectingReply: false, priority: 0, ...header });
            if (apdu) writeApduHeader(writer, apdu);
            writer.take(body.rest());
            outlet.send(writeBvll('originalBroadcastNPDU', {}, writer.finish()), to);
        };
        // A source that is already there, such as that of a virtual device, must be kept, as a
        // router does. Without one the sender is a station on the port's own network and gets our
        // address there.
        const asFrom = (network: number) => source ?? { network, address: Uint8Array.from(OUR_OCTETS) };
        if (messageType === networkMessages.iAmRouterToNetwork.type) send({ messageType }, wire.broadcast);
        else if (destination?.network === 65535) send({ destination, source: asFrom(77) }, wire.broadcast);
        else if (destination?.network === 77) send({ source: asFrom(78) }, OWN_ADDRESS);
    }, ROUTER_ADDRESS);
}

/** Connected to such a site with the virtual devices 1001 to 1003 and 1500 of last week. */
async function arriveAt(devices: DeviceDescription[], { isLooped = false, hasAnnounced = false, ms = 5000 } = {}) {
    const saved = [1001, 1002, 1003, 1500].map(instance => ({
        ...{ id: `id-${instance}`, instance, name: `Desk ${instance}`, enabled: true },
        objects: { device: { [instance]: { 'object-name': `Desk ${instance}` } } },
    }));
    // A folder for each call, so that one test never finds the settings of another.
    const path = join(mkdtempSync(join(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR!, 'desk-')), 'brindor.json');
    const brindor = { instance: OWN_INSTANCE, name: '', objects: {} };
    // These settings stand for what an earlier session has saved. Spreading `false` adds nothing,
    // so announcedNetworkNumber is absent, not undefined, unless the test wants it.
    const data = {
        ...BuildDefaults(),
        brindor,
        simulation: { networkNumber: NETWORK, ...(hasAnnounced && { announcedNetworkNumber: NETWORK }), devices: saved },
    };
    writeFileSync(path, JSON.stringify(data));
    const client = await CreateTestClient(devices, { configuration: new BrindorConfiguration(path) });
    const peer = PeerOf(client, () => NETWORK);
    // Plugged in before the start, so that it also returns the very first frames. The time after
    // the connect lets the questions run out and the announcements follow.
    if (isLooped) PlugInRouter(client.wire);
    await client.StartClient();
    await client.connect();
    await client.run(ms);

    /** "iAm 1001", "router 2001", "whoIs 1001-1003" */
    const sent = () =>
        client.adapter.sent.flatMap(({ frame }) => {
            // Each frame becomes a short text for what it announces or asks. Frames of another
            // kind give an empty list and vanish, so tests can compare the whole sequence.
            const packet = Decode(frame);
            const device = ObjectIdOf(Member(packet.UnconfirmedRequestPDU, 'IAmRequest'), 'IAmDeviceIdentifier');
            const asked = Member(packet.UnconfirmedRequestPDU, 'WhoIsRequest');
            const [low, high] = ['Low', 'High'].map(end => NumberOf(asked, `DeviceInstanceRange${end}Limit`));
            return [
                ...(device ? [`iAm ${device.instance}`] : []),
                ...(asked ? [`whoIs ${low}-${high}`] : []),
                ...(RoutedNetworksOf(packet) ?? []).map(network => `router ${network}`),
            ];
        });
    // Takes the first "message" text out of each queued message, wherever it is nested; messages
    // without one are left out.
    const notices = () =>
        client
            .sent(N.EVENT_BROKER_MESSAGE_QUEUE_PUSH)
            .flatMap(message => /"message":"(.*?)"/.exec(JSON.stringify(message))?.[1] ?? []);
    // Reads the last state sent, as earlier ones may still list a device as silent that has since
    // been cleared, or the other way round.
    const silenced = () => {
        const { simulation } = client.sent(N.EVENT_BROKER_BRINDOR_CONFIG_STATE).at(-1)!;
        return simulation.devices.flatMap(({ status, instance }) => (status === 'silent' ? instance : []));
    };
    return { client, peer, sent, notices, silenced };
}

/**
 * Neighbouring instances are asked for in one range, a lone one by itself: 1001 to 1003 need one
 * question, 1500 another, and the Brindor's own a third. The order is that of sending.
 */
const questions = ['whoIs 1001-1003', 'whoIs 1500-1500', `whoIs ${OWN_INSTANCE}-${OWN_INSTANCE}`];
/**
 * Already in the order that sort() gives, because the tests compare it with sorted lists;
 * filtering keeps that order.
 */
const everything = ['iAm 1001', 'iAm 1002', 'iAm 1003', 'iAm 1500', `iAm ${OWN_INSTANCE}`, `router ${NETWORK}`];
const readName = (instance: number) => ({ objectIdentifier: { type: 8, instance }, propertyIdentifier: 77 });

// Each row gives the devices on the site, what may still be announced, which of 1001 and 1002
// answer a peer, and the notices to the user. A taken instance silences just its own device, even
// if the other one is behind a router on network 5, as instances are unique across networks. A
// taken network number silences the virtual network as a whole and leaves the Brindor's own I-Am.
it.each<[string, DeviceDescription[], string[], number[], string[]]>([
    ['nothing of ours', [{ instance: 7 }], everything, [1001, 1002], []],
    [
        'a real 1001 and 1500',
        [{ instance: 1001 }, { instance: 1500, network: 5 }],
        everything.filter(each => !/1001|1500/.test(each)),
        [1002],
        ['a virtual device of yours: 1001, 1500.'],
    ],
    [
        'a router for 2001',
        [{ instance: 7, routes: [NETWORK] }],
        [`iAm ${OWN_INSTANCE}`],
        [],
        [`Another router leads to network ${NETWORK}`],
    ],
    [
        "the Brindor's instance",
        [{ instance: OWN_INSTANCE }],
        everything.filter(each => each !== `iAm ${OWN_INSTANCE}`),
        [1001, 1002],
        [`the Brindor's own instance ${OWN_INSTANCE}`],
    ],
])('on a site with %s', async (_, devices, announced, answering, told) => {
    const { client, peer, sent, notices, silenced } = await arriveAt(devices);
    // The questions go out before the first announcement; announcing first would already be the
    // conflict that they are meant to find.
    expect(sent().slice(0, 3)).toEqual(questions);
    expect(sent().slice(3).sort()).toEqual(announced);
    expect(notices()).toEqual(told.map(text => expect.stringContaining(text)));
    // Checks both sides of the silence: a device that doesn't answer the peer must also be listed
    // as silent in the state, and one that answers must not.
    for (const instance of [1001, 1002]) {
        const isAnswering = (await peer.ask(instance, 'readProperty', readName(instance))) !== undefined;
        expect([isAnswering, silenced().includes(instance)]).toEqual([answering.includes(instance), !isAnswering]);
    }

    // Silence holds towards the network only. This computer can still read the name of virtual
    // device 1001 in each row, including those where a peer gets no answer.
    const networkKey = `/IP/${OWN_ADDRESS}/${NETWORK}/${VirtualMac(1001)}/1001`;
    const properties = [{ objectType: 8, objectInstance: 1001, propertyIdentifier: 77 }];
    const { replies } = await client.ask(N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, { networkKey, properties });
    expect(JSON.stringify(replies), 'to this computer').toContain('Desk 1001');

    // Forgets the start, so that what follows is the reply to Who-Is alone: a silenced device must
    // not give itself away there either.
    client.adapter.sent.length = 0;
    peer.tell('whoIs', {});
    await client.run(1000);
    expect(sent().sort()).toEqual(announced.filter(each => each.startsWith('iAm')));
    client.page.replies.length = 0;
    // Asked from this computer, the Brindor itself is heard in each row, even where another device
    // has its instance and the network hears nothing of it.
    await client.ask(N.EVENT_BACNET_CLIENT_SEND_WHO_IS, { networkKey: '/IP/255.255.255.255:47808/65535', broadcast: true });
    await client.run(1000);
    const heard = client.page.replies.flatMap(reply => Object.keys(reply));
    expect(heard, 'by this computer').toContain(`/IP/${OWN_ADDRESS}/0//${OWN_INSTANCE}`);
    expect(client.logged()).toEqual([]);
});

it('says why nothing is sent in the name of a virtual device that stays silent', async () => {
    const { client } = await arriveAt([{ instance: 7, routes: [NETWORK] }]);
    const everyone = { networkKey: '/IP/10.47.255.255:47808/0', broadcast: true };
    const monitored = { monitoredObjectType: 8, monitoredObjectInstance: 1001, propertyIdentifier: 77 };
    // Two of these speak for device 1001 and the third for the network number. Each has to come
    // back as a failed result with the reason, since a message that is quietly dropped would look
    // as if it had been sent.
    for (const [action, fields] of [
        [N.EVENT_BACNET_CLIENT_SEND_I_AM, { deviceInstance: 1001 }],
        [N.EVENT_BACNET_CLIENT_SEND_UNSUBSCRIBED_UNCONFIRMED_COV_NOTIFICATION, { initiatingDeviceInstance: 1001, ...monitored }],
        [N.EVENT_BACNET_CLIENT_SEND_NETWORK_NUMBER_IS, { networkNumber: 5, networkNumberQuality: 1 }],
    ] as const) {
        const { results } = await client.ask(action, { ...everyone, ...fields });
        expect(results).toMatchObject([{ ok: false, reason: expect.stringContaining('stays silent on this network') }]);
    }
});

// The last column tells whether the number is still free. A router may know 2001 merely from our
// earlier announcement, so its claim alone proves nothing; a device that answers from behind it
// does. In the last row 0x03, 0xe9 is 1001 in two octets, so both instance and address look like
// ours and the number still counts as taken.
it.each<[string, DeviceDescription[], boolean]>([
    ['only remembers us', [], true],
    // By its address there, as a trunk may number them.
    ['leads to a real trunk', [{ instance: 5, network: NETWORK, mac: [5] }], false],
    ['is another computer with a copy of our settings', [{ instance: 1001, network: NETWORK, mac: [0x03, 0xe9] }], false],
])('across a router that %s, with a number that we have announced before', async (_, behind, isFree) => {
    const devices = [{ instance: 7, routes: [NETWORK] }, ...behind];
    const { peer, sent, notices } = await arriveAt(devices, { hasAnnounced: true, ms: 10_000 });
    // Repeats and questions are left out here: the check of the router takes further questions,
    // and what counts is which names were used.
    const announced = [...new Set(sent().filter(each => !each.startsWith('whoIs')))];
    expect(announced.sort()).toEqual(isFree ? everything : [`iAm ${OWN_INSTANCE}`]);
    expect(notices()).toEqual(isFree ? [] : [expect.stringContaining(`leads to network ${NETWORK}`)]);
    expect((await peer.ask(1001, 'readProperty', readName(1001))) !== undefined).toBe(isFree);
});

it('takes no answer of its own for that of another, though a router brings it back', async () => {
    // Our own I-Ams return from networks 77 and 78, addresses that aren't ours. Taken for another
    // device, they would silence each virtual device and bring up notices.
    const { client, sent, notices } = await arriveAt([], { isLooped: true });
    await client.run(10_000);
    expect([...new Set(sent().slice(3))].sort()).toEqual(everything);
    // The router says that it leads to our network too: that is checked, once.
    expect(sent().filter(each => each.startsWith('router'))).toHaveLength(2);
    expect(notices()).toEqual([]);
});

it('can still be found when its own I-Am comes back from a BBMD that knows it by the address of a NAT router', async () => {
    const { client, peer, sent } = await arriveAt([]);
    const originatingAddress = Uint8Array.of(203, 0, 113, 9, 0xba, 0xc0);
    // Goes through a copy, as receiving a frame may add to the list of sent ones. The first four
    // octets are the link header of the original frame; a new one wraps the rest as forwarded from
    // the outside address.
    for (const { frame } of [...client.adapter.sent])
        client.adapter.receive(writeBvll('forwardedNPDU', { originatingAddress }, frame.subarray(4)), '10.99.0.1:47808');
    // What leads to our virtual network there is checked first.
    await client.run(10_000);
    // From here on only the answer to the Who-Is counts: the virtual devices must still reply with
    // their I-Ams after hearing their own from elsewhere.
    client.adapter.sent.length = 0;
    peer.tell('whoIs', {});
    await client.run(1000);
    expect(sent().sort()).toEqual(everything.filter(each => each.startsWith('iAm')));
});

it('gives way to a device and a router that speak up later, until the next connect', async () => {
    const { client, peer, sent, notices } = await arriveAt([]);
    const boiler = await client.site.add({ instance: 1002 });
    // The device came after our questions were over, so its own I-Am is what gives the conflict
    // away.
    boiler.announce();
    await client.run(1000);
    expect(notices()).toEqual([expect.stringContaining('a virtual device of yours: 1002.')]);
    // Only the device with the taken instance goes silent; its neighbour 1001 still answers.
    expect([
        await peer.ask(1002, 'readProperty', readName(1002)),
        typeof (await peer.ask(1001, 'readProperty', readName(1001))),
    ]).toEqual([undefined, 'object']);

    const router = await client.site.add({ instance: 7, routes: [NETWORK] });
    // A real station behind the router, so that its claim to the network holds up when it is
    // checked.
    await client.site.add({ instance: 8, network: NETWORK });
    router.station.sendNetworkMessage('iAmRouterToNetwork', { networkNumbers: [NETWORK] });
    await client.run(5000);
    expect(notices().at(-1)).toContain(`leads to network ${NETWORK}`);
    expect(await peer.ask(1001, 'readProperty', readName(1001))).toBeUndefined();

    // Both fall silent before the new connect, whose questions then find no one. The earlier
    // conflicts must not be remembered: 1002 and the whole virtual network are announced again.
    boiler.traits.silent = router.traits.silent = true;
    client.adapter.sent.length = 0;
    await client.connect();
    await client.run(5000);
    expect(sent().slice(3).sort()).toEqual(everything);
});

it('asks anew when a BBMD takes us in, those behind it and those around us', async () => {
    const { client, sent } = await arriveAt([{ instance: 1002 }]);
    const bbmd = '10.99.0.1:47808';
    // The first round is over and forgotten, so the questions found below were asked again because
    // of the registration.
    client.adapter.sent.length = 0;
    await client.ask(N.EVENT_BACNET_CLIENT_SEND_REGISTER_FOREIGN_DEVICE, { networkKey: `/IP/${bbmd}/0`, timeToLive: 600 });
    // Plays the BBMD's answer by hand: a BVLC-Result with code 0, which accepts the registration.
    client.adapter.receive(Buffer.from('810000060000', 'hex'), bbmd);
    await client.run(10_000);
    // Compared without repeats or order, since the same questions may go both to the BBMD and to
    // the local network. Device 1002 is still there and stays left out.
    expect([...new Set(sent())].sort()).toEqual([...questions, ...everything.filter(each => each !== 'iAm 1002')].sort());
});

it('asks anew after a sleep of the computer, which the link may have outlived at another site', async () => {
    const { client, peer, sent, notices } = await arriveAt([]);
    // Joins without announcing itself, so the client can learn of it only by asking again.
    await client.site.add({ instance: 1002 });
    client.adapter.sent.length = 0;
    client.sleep();
    await client.run(2000);
    // Two seconds after waking the answers aren't all in yet, and until then even 1001, which
    // turns out to be free, doesn't answer.
    expect(await peer.ask(1001, 'readProperty', readName(1001))).toBeUndefined();
    await client.run(10_000);
    // The first three entries are the questions once more; after them come the announcements
    // without 1002, though no new connect took place.
    expect(sent().slice(3).sort()).toEqual(everything.filter(each => each !== 'iAm 1002'));
    expect(notices()).toEqual([expect.stringContaining('a virtual device of yours: 1002.')]);
});
