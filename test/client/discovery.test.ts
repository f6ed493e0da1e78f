/*
 * Drives a test client against a played BACnet site and checks what discovery brings to the page.
 * A test starts a client with device descriptions, pushes broker events or whole scans, lets time
 * run, and then compares the inbound entries of page.activity with what the played devices hold.
 * Request counts come from the site or the adapter, and messages to the user from notices(). Many
 * tests change a device's traits between steps, so the place of each run, forget and trait change
 * decides which requests are affected and counted.
 */
import { describe, expect, it } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { networkKeyDecoder } from '../../src/Common/NetworkKey';
import type { PropertyResult } from '../../src/Common/Packet';
import { ListOf, NumberOf, ObjectIdOf, PropertyResultsOf, TextOf } from '../../src/Common/Packet';
import type { TaskMeta } from '../../src/Common/Tasks';
import { PROPERTY } from '../../src/Enumerations/Identifiers';
import { Frames } from '../Packets';
import type { Asked, DeviceDescription } from '../site';
import { Analog, Breakdown, Refusal, SmallBuilding } from '../site';
import type { TestClient } from '.';
import { OWN_INSTANCE, StartTestClient } from '.';

const { OBJECT_LIST, OBJECT_NAME, PRESENT_VALUE } = PROPERTY;
/**
 * Network 65535 is BACnet's global broadcast number, so a Who-Is sent here is meant for every
 * network and not just the local one.
 */
const EVERYONE = '/IP/255.255.255.255:47808/65535';

const replies = (client: TestClient) =>
    client.page.activity.filter(({ direction, networkKey }) => direction === 'inbound' && networkKey);

/**
 * Takes the sender of any unconfirmed request as a device that has made itself known. The order is
 * that of first arrival, and a device that announces itself twice is listed once.
 */
function devicesHeard(client: TestClient): string[] {
    const keys = replies(client).flatMap(({ networkKey, payload }) =>
        payload.BACnetPacket.UnconfirmedRequestPDU ? networkKey! : [],
    );
    // The client's own instance is dropped, as the scan would otherwise go on to read the client
    // like a device of the site.
    return [...new Set(keys)].filter(key => networkKeyDecoder.GetDeviceInstance(key) !== OWN_INSTANCE);
}

/** Every value of one property that has reached the page, with the key of its device. */
function valuesOf(client: TestClient, property: number): (PropertyResult & { device: string })[] {
    // Results keep the order in which they arrived, so at(-1) on the outcome is the latest
    // reading. Results without a value, such as refused properties, are left out.
    return replies(client).flatMap(({ networkKey, payload }) =>
        PropertyResultsOf(payload.BACnetPacket)
            .filter(result => result.property === property && result.value)
            .map(result => ({ ...result, device: networkKeyDecoder.GetDeviceNetworkKey(networkKey) || '' })),
    );
}

/** The steps of a scan as the main window takes them. With a device key: "Discover Device", which sends no Who-Is. */
async function scan(client: TestClient, { deviceKey = '', readMode = 'auto', discoveryRunId = 'run' } = {}) {
    const _meta: TaskMeta = { discoveryRunId, priority: 200 };
    // Pushes one task for each key and only then lets time run, so the tasks of a step compete
    // with each other. The following step takes its keys from the answers, so it has to wait for
    // this run to end.
    const step = async (action: Parameters<TestClient['push']>[0], keys: Iterable<string>) => {
        for (const networkKey of keys) client.push(action, { networkKey, readMode, _meta });
        await client.run(2500);
    };
    await step(N.EVENT_BACNET_CLIENT_CLEAR_DISCOVERY_CACHE, [deviceKey]);
    if (!deviceKey) await step(N.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, [EVERYONE]);
    await step(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, deviceKey ? [deviceKey] : devicesHeard(client));
    // Works for a list that came whole and for one that came element by element, since every
    // result is flattened. Type 8 is the device object, which the step before has already asked
    // for. Analog value 2 of a device becomes its key followed by /2/2.
    const objects = valuesOf(client, OBJECT_LIST).flatMap(({ device, value }) =>
        ListOf(value, 'ObjectIdentifier')
            .map(node => ObjectIdOf(node)!)
            .flatMap(({ type, instance }) => (type === 8 ? [] : `${device}/${type}/${instance}`)),
    );
    // The Set matters when a list reached the page more than once, because each object would then
    // be requested again.
    await step(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, new Set(objects));
}

/**
 * Compares sorted arrays and not sets: the order of the answers is free, but a name that arrives
 * twice fails the test just like one that is missing.
 */
function expectEveryObjectNamed(client: TestClient): void {
    const found = valuesOf(client, OBJECT_NAME).map(
        ({ device, object, value }) => `${device} ${object.type}:${object.instance} ${TextOf(value, 'CharacterString')}`,
    );
    const played = client.site.devices.flatMap(({ instance, objects }) =>
        objects.map(
            object => `${client.keyOf(instance)} ${object.id.type}:${object.id.instance} ${String(object.get('object-name'))}`,
        ),
    );
    expect(found.sort()).toEqual(played.sort());
}

/**
 * Instances count from 1 and present values from 0, so 'analog-value 2' is named 'Point 2' and
 * holds 1. Tests further down rely on that value.
 */
const points = (count: number, more = {}) =>
    Array.from({ length: count }, (_, at) => Analog(`analog-value ${at + 1}`, `Point ${at + 1}`, at, 'percent', more));
const withoutPropertyList = { 'property-list': undefined };
/**
 * The property is taken away from the device and from its points alike, because the client may
 * look for it on either.
 */
const old = { properties: { 'protocol-revision': 4, ...withoutPropertyList }, objects: points(2, withoutPropertyList) };

/**
 * A read with an array index fetches just the length or one element, so only a read without an
 * index counts as the whole list.
 */
const isObjectList = ({ service, request }: Asked) =>
    service === 'readProperty' && request.propertyIdentifier === OBJECT_LIST && request.propertyArrayIndex === undefined;
const isLong = (asked: Asked) => asked.service === 'readPropertyMultiple' || isObjectList(asked);

/**
 * Each entry is a title and the traits that differ from a plain device. The traits are spread over
 * the defaults, so an entry with its own objects replaces the two standard points.
 */
const awkward: [string, Partial<DeviceDescription>][] = [
    ['has no ReadPropertyMultiple', { without: ['readPropertyMultiple'] }],
    ['refuses ALL', { refusesAll: true }],
    ['takes ALL for a property that it lacks', { refusesAll: 'as a property' }],
    ['has too many objects for one message', { segmentation: 'no-segmentation', maxApdu: 128, objects: points(40), network: 5 }],
    ['is older than the Property_List', { ...old, without: ['readPropertyMultiple'] }],
    ['is that old and refuses ALL', { ...old, refusesAll: true }],
    [
        'aborts for a reason of its own',
        {
            before({ service }) {
                if (service === 'readPropertyMultiple') throw Breakdown.abort('out-of-resources');
            },
        },
    ],
    [
        'answers ALL in part, and refuses to read several properties when it lacks one',
        {
            allHolds: 9,
            // The limit looks at the number of references for the first object. A request for ALL
            // carries a single reference and passes, while a list of eleven or more is refused as
            // a whole, so the client has to fall back to something smaller.
            before({ service, request }) {
                const lacksOne = service === 'readPropertyMultiple' && request[0]!.listOfPropertyReferences.length > 10;
                if (lacksOne) throw new Refusal('property', 'unknown-property');
            },
        },
    ],
];

describe('discovery', () => {
    it('finds every object and name of a building, reads none twice, and troubles the user with nothing', async () => {
        const client = await StartTestClient(SmallBuilding());
        await scan(client);
        expectEveryObjectNamed(client);
        expect([client.notices(), client.logged()]).toEqual([[], []]);
        // Device 1002 must not even be tried with ReadPropertyMultiple; the client has to learn
        // beforehand that single reads are needed.
        expect(client.site.asked('readPropertyMultiple', 1002)).toEqual([]);
        // services, revision and Object_List
        expect(client.site.asked('readProperty', 1001)).toHaveLength(3);
    });

    describe.each(awkward)('of a device that %s', (_how, traits) => {
        const start = () => StartTestClient([{ instance: 7, objects: points(2), ...traits }]);

        // By itself, the device gets no Who-Is, so the client must find its way without an
        // announcement having been prompted first.
        it.each(['in a scan', 'by itself'])('finds every object and name %s', async how => {
            const client = await start();
            await scan(client, { deviceKey: how === 'by itself' ? client.keyOf(7) : '' });
            expectEveryObjectNamed(client);
            expect(client.notices()).toEqual([]);
        });

        // The refresh carries no run id while the run 'run' has already read the same object. If
        // the client took that earlier reading as enough, the page would keep the old value. Two
        // rounds, 11 and then 12, show that a refresh does not block the next one either.
        it('brings the new value at each refresh, while the run of the scan is still active', async () => {
            const client = await start();
            await scan(client);
            for (const value of [11, 12]) {
                client.site.device(7).object('analog-value 1').set('present-value', value);
                await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, { networkKey: `${client.keyOf(7)}/2/1` }, 1000);
                expect(NumberOf(valuesOf(client, PRESENT_VALUE).at(-1)?.value, 'Real')).toBe(value);
            }
            expect(client.notices()).toEqual([]);
        });
    });

    // The last column is the number of requests allowed. A busy device is left alone after the
    // first; one short of resources gets a second, smaller attempt. In each case the user sees
    // exactly one notice.
    it.each([
        ['is busy', new Refusal('device', 'device-busy'), 1],
        ['has no resources even for the Property_List', Breakdown.abort('out-of-resources'), 2],
        ['has no memory even for the Property_List', new Refusal('resources', 'out-of-memory'), 2],
    ])('tells the user of a device that %s, and spares it the single reads', async (_how, refusal, requests) => {
        const client = await StartTestClient([{ instance: 7, objects: points(2) }]);
        client.site.device(7).traits.before = () => {
            throw refusal;
        };
        await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, { networkKey: `${client.keyOf(7)}/2/1` }, 1000);
        expect([client.adapter.sent.length, client.notices().length]).toEqual([requests, 1]);
    });

    it('sends no ReadPropertyMultiple to a device that the user has set to ReadProperty', async () => {
        const client = await StartTestClient([{ instance: 7, objects: points(2) }]);
        await scan(client, { readMode: 'readProperty' });
        expectEveryObjectNamed(client);
        expect(client.site.asked('readPropertyMultiple')).toEqual([]);
    });

    it.each([
        ["breaks off at a vendor's value of the wrong length", '1e 294d4e7200414f 2a03004e752000414f 29554e44000000004f 1f'],
        ['is cut off', '1e 294d4e7200414f'],
        ['holds nothing', '1e 1f'],
    ])('reads an object one by one when its answer to ALL %s', async (_how, results) => {
        // The device starts silent so that the handmade frame is the only answer to the request
        // for ALL. Speech is restored before that frame is delivered, because the single reads
        // that follow need real answers.
        const client = await StartTestClient([{ instance: 7, objects: points(2), silent: true }]);
        await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, { networkKey: `${client.keyOf(7)}/2/2` });
        client.site.device(7).traits.silent = false;
        const answer = Buffer.from(`810a0000 0100 30000e 0c00800002 ${results}`.replaceAll(' ', ''), 'hex');
        // The length field counts the whole frame, header included, and can be filled in only once
        // the frame is built. With results '1e 1f' the frame has 4 + 2 + 3 + 5 + 2 = 16 bytes, so
        // 16 is written at offset 2.
        answer.writeUInt16BE(answer.length, 2);
        client.adapter.receive(answer, client.site.device(7).address);
        await client.run(1000);
        // The value 1 is what the second point holds, and it must have come from a single read,
        // since the handmade answer does not deliver it.
        expect([NumberOf(valuesOf(client, PRESENT_VALUE).at(-1)?.value, 'Real'), client.notices()]).toEqual([1, []]);
    });

    it('reads an Object_List that breaks off element by element', async () => {
        const client = await StartTestClient([{ instance: 7, objects: points(2), silent: true }]);
        await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, { networkKey: client.keyOf(7) });
        client.site.device(7).traits.silent = false;
        // The first identifier is complete with five bytes, while the second stops after two. The
        // invoke id has to match the pending request for the list, or the client would not connect
        // the answer with it.
        const answer = Frames.ReadPropertyAck([8, 7], OBJECT_LIST, Uint8Array.of(0xc4, 2, 0, 0, 7, 0xc4, 0), { invokeId: 1 });
        client.adapter.receive(answer, client.site.device(7).address);
        await client.run(1000);
        // Index 0 is the length, and 1 to 3 are the device and its two points. The broken answer
        // has no index and so adds nothing here.
        expect(valuesOf(client, OBJECT_LIST).flatMap(({ arrayIndex }) => arrayIndex ?? [])).toEqual([0, 1, 2, 3]);
    });

    it('reads no list for an answer that nobody asked for, and none again for a wrong answer to its elements', async () => {
        const client = await StartTestClient([{ instance: 7, silent: true }]);
        // Returns how many frames have gone out since the last call, because splice empties the
        // list while counting it.
        const answer = async (invokeId: number) => {
            const length = Frames.ReadPropertyAck([8, 7], OBJECT_LIST, 1, { arrayIndex: 0, invokeId });
            client.adapter.receive(length, client.site.device(7).address);
            await client.run();
            return client.adapter.sent.splice(0).length;
        };
        expect(await answer(99)).toBe(0);
        const length = { objectType: 8, objectInstance: 7, propertyIdentifier: OBJECT_LIST, usePropertyArrayIndex: true };
        const properties = [{ ...length, propertyArrayIndex: 0 }];
        await client.ask(N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, { networkKey: client.keyOf(7), properties });
        // The first count of 2 is the request for the length, still in the list, plus the read of
        // element 1 that a length of 1 calls for. The second call answers that element read with
        // index 0 again, and this must not start another round.
        expect([await answer(0), await answer(1)]).toEqual([2, 0]);
    });

    // A refusal must not be remembered as a lasting lack of the property. The scan reads the point
    // first, one refresh is refused, and the next has to bring the new value 12.
    it('refreshes a value of an old device that it has refused once', async () => {
        const client = await StartTestClient([{ instance: 7, ...old, without: ['readPropertyMultiple'] }]);
        const { traits } = client.site.device(7);
        const refresh = () => client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, { networkKey: `${client.keyOf(7)}/2/2` }, 1000);
        await scan(client);
        traits.before = () => {
            throw new Refusal('property', 'value-not-initialized');
        };
        await refresh();
        delete traits.before;
        client.site.device(7).object('analog-value 2').set('present-value', 12);
        await refresh();
        expect(NumberOf(valuesOf(client, PRESENT_VALUE).at(-1)?.value, 'Real')).toBe(12);
    });

    it('asks a device that loses frames again for what was lost', async () => {
        const client = await StartTestClient([{ instance: 7, objects: points(40), loseEvery: 9 }]);
        await scan(client);
        await client.run(120_000);
        expectEveryObjectNamed(client);
        expect(client.notices()).toEqual([]);
    });

    // The columns are whether the device answers one read first, whether the run is cancelled, and
    // the highest number of resends allowed over all 39 silent reads together.
    it.each([
        ['has never answered', 0, false, 0],
        ['fell silent in the middle', 1, false, 16],
        ['is read by a cancelled scan', 1, true, 0],
    ])('spends few or no resends on a device that %s', async (_how, answered, isCancelled, resends) => {
        const client = await StartTestClient([{ instance: 7, objects: points(40) }]);
        const read = (instance: number) =>
            client.push(N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, {
                networkKey: client.keyOf(7),
                properties: [{ objectType: 2, objectInstance: instance, propertyIdentifier: OBJECT_NAME }],
                _meta: { discoveryRunId: 'run' },
            });
        if (answered) read(1);
        await client.run();
        // Clears the record after the answered read, so that only requests made during the silence
        // are counted.
        client.site.forget();
        client.site.device(7).traits.before = () => {
            throw Breakdown.silence();
        };
        for (let instance = 2; instance <= 40; instance++) read(instance);
        await client.run();
        if (isCancelled) client.tell(N.EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR, { discoveryRunId: 'run' });
        await client.run(300_000);
        const asked = client.site.asked('readProperty').map(({ request }) => JSON.stringify(request));
        // Equal requests have equal JSON, so the total minus the distinct ones is the number of
        // resends: 45 sent with 39 distinct would be 6.
        expect(asked.length - new Set(asked).size).toBeLessThanOrEqual(resends);
        // Each distinct request that went out ends in one notice. Reads cancelled while still
        // waiting never reached the device and are not expected to be reported.
        expect(client.notices()).toHaveLength(new Set(asked).size);
    });

    // The delay function gets the request and the click, where 0 is the scan and 1 to 3 are the
    // user's selections. Infinity means no answer at all. The numbers are the requests expected
    // for each selection, so they show whether the client remembers how the device behaved before.
    it.each<[string, (asked: Asked, click: number) => number, number[]]>([
        ['loses one Object_List', (asked, click) => (isObjectList(asked) && click === 1 ? Infinity : 20), [2, 2, 2]],
        ['gives long answers too late by now', (asked, click) => (click > 0 && isLong(asked) ? 3500 : 20), [23, 23, 23]],
        ['has always lost long answers', asked => (isLong(asked) ? Infinity : 20), [35, 35, 35]],
        ['loses long answers from now on', (asked, click) => (click > 0 && isLong(asked) ? Infinity : 20), [23, 35, 35]],
    ])('asks a device that %s for each object only if it must, when its user selects it', async (_how, delay, requests) => {
        const client = await StartTestClient([{ instance: 7, objects: points(10) }]);
        const { traits } = client.site.device(7);
        let click = 0;
        // Runs for each request, so the delay can depend on both the request and the current
        // click. An infinite delay is turned into silence instead of being waited for.
        traits.before = asked => {
            traits.delayMs = delay(asked, click);
            if (traits.delayMs === Infinity) throw Breakdown.silence();
        };
        await scan(client);
        // Leaves time for timeouts and fallbacks of the scan to finish, as late requests would
        // otherwise be counted with the first selection.
        await client.run(60_000);
        const counts: number[] = [];
        // The increment comes before the comparison, so the first counted selection is click 1 and
        // the scan keeps 0 for itself.
        while (++click <= requests.length) {
            client.site.forget();
            await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, { networkKey: client.keyOf(7) }, 20_000);
            counts.push(client.site.asked().length);
        }
        expect(counts).toEqual(requests);
    });

    // Both runs want objects of the same device, so cancelling must go by run id and not by
    // device. Only the name of object 2 may arrive.
    it('goes on with one device when the scan of the site is cancelled', async () => {
        const client = await StartTestClient([
            { instance: 7, objects: points(2), without: ['readPropertyMultiple'], delayMs: 100 },
        ]);
        for (const [discoveryRunId, object] of [
            ['site', 1],
            ['device', 2],
        ] as const)
            client.push(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, {
                networkKey: `${client.keyOf(7)}/2/${object}`,
                _meta: { discoveryRunId },
            });
        await client.run();
        client.tell(N.EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR, { discoveryRunId: 'site' });
        await client.run(2000);
        expect(valuesOf(client, OBJECT_NAME).map(({ object }) => object.instance)).toEqual([2]);
    });

    // Both orders are tried because the shared work may have been queued by the run that is
    // cancelled or by the one that stays.
    it.each([
        ['site', 'device'],
        ['device', 'site'],
    ])('reads a device to its end when one of two that want it, %s and %s, is cancelled', async (...runs) => {
        const client = await StartTestClient([{ instance: 7, objects: points(12), claimedObjects: 13, delayMs: 500 }]);
        const networkKey = client.keyOf(7);
        // All slots are taken, so that what both ask for waits.
        for (let index = 1; index <= 10; index++)
            client.push(N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, {
                networkKey,
                properties: [{ objectType: 2, objectInstance: index, propertyIdentifier: 28 }],
            });
        // Lets the ten reads go out first; only then do the two runs find no free slot.
        await client.run();
        for (const discoveryRunId of runs)
            client.push(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, { networkKey, _meta: { discoveryRunId, priority: 200 } });
        await client.run();
        client.tell(N.EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR, { discoveryRunId: 'site' });
        await client.run(10_000);
        // The filter drops whole lists and index 0, the length. Twelve points and the device make
        // 13 elements, and the exact count also shows that the two runs did not each read the
        // list.
        expect(valuesOf(client, OBJECT_LIST).filter(({ arrayIndex }) => arrayIndex)).toHaveLength(13);
    });

    it('tells the user of an object that is gone, and asks no further', async () => {
        const client = await StartTestClient([{ instance: 7 }]);
        await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, { networkKey: `${client.keyOf(7)}/2/9` }, 1000);
        // One request and one notice: an unknown object must not set off the single reads that
        // follow other failures.
        expect([client.notices().length, client.site.asked().length]).toEqual([1, 1]);
    });

    it('hears from one network alone when the Who-Is is for that network', async () => {
        const client = await StartTestClient([{ instance: 1 }, { instance: 5, network: 5 }, { instance: 6, network: 6 }]);
        await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, { networkKey: EVERYONE, remoteNetwork: 5 }, 1000);
        // The address still names every network, so it is remoteNetwork that keeps the local
        // device 1 and device 6 on network 6 from answering.
        expect(devicesHeard(client)).toEqual([client.keyOf(5)]);
    });

    it('is not held up by a device without Protocol_Revision that keeps announcing itself', async () => {
        const client = await StartTestClient([{ instance: 7, properties: { 'protocol-revision': undefined } }]);
        await scan(client);
        await client.run(15_000);
        // The second announcement comes long after the scan, when the missing property has already
        // been asked for, and must leave no work pending.
        client.site.device(7).announce();
        await client.run();
        expect(client.runtime.discovery.diagnostics().pendingIAmBootstrapCount).toBe(0);
    });
});
