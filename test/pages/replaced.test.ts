/** Another device answers at the address of one that the window shows. */
import { flushPromises, mount } from '@vue/test-utils';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { NumberOf, TextOf } from '../../src/Common/Packet';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import { SendBACnetAction, SendDiscoverObjects, SendReadProperty } from '../../src/Frontend/BACnetActions/Senders';
import { EventNames } from '../../src/Frontend/bridge';
import CommandCatalog from '../../src/Frontend/Components/Commands/CommandCatalog.vue';
import { BuildCommandCatalogContext } from '../../src/Frontend/Layout/Controller/CommandContext';
import { useBrindorStore } from '../../src/Frontend/stores/Brindor';
import { useDeviceHealthStore } from '../../src/Frontend/stores/DeviceHealth';
import { useMonitorListWatchersStore } from '../../src/Frontend/stores/monitorStore';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { EntryOf } from '../../src/Frontend/stores/PropertyMap';
import { Frames } from '../Packets';
import { Analog, Breakdown, Refusal, Tagged, type DeviceTraits } from '../site';
import { StartMainData } from './MainData';

/**
 * Both points have the same object identifier, so their keys differ in the device part alone. The
 * values 21 and 80 tell which device has answered.
 */
const OUR_POINT = Analog('analog-input 1', 'Hall setpoint', 21, 'degrees-celsius');
const THEIR_POINT = Analog('analog-input 1', 'Boiler', 80, 'degrees-celsius');

async function start() {
    const window = await StartMainData(
        [
            { instance: 1005, objects: [OUR_POINT] },
            { instance: 1006, objects: [THEIR_POINT] },
        ],
        { network: { BACnetIP: { enabled: true } } },
    );
    const { client, properties, deviceTree, host } = window;
    await window.scan();
    // Fixed before any exchange: `ours` and `point` go on naming the place where 1005 was at the
    // start. The tests call `client.keyOf` again when they want the place where it is now.
    const ours = client.keyOf(1005);
    const point = `${ours}/0/1`;
    return {
        ...window,
        ours,
        point,
        isReplaced: () => useDeviceHealthStore().isReplaced(ours),
        valueOf: (key: string) => NumberOf(properties.Peek(key)?.[85]?.PropertyValue, 'Real'),
        nameInTree: () => deviceTree.GetDeviceObjects(ours)?.['0/1']?._meta.name,
        // The card as last sent to the monitor window, which is undefined until a first update
        // holds this point.
        card: () => host.sent(EventNames.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA).at(-1)?.[point],
        /** Of each object the properties that the window would export or report with a value. */
        held: () =>
            Object.fromEntries(
                properties
                    .Snapshot()
                    .map(([key, held]) => [
                        key,
                        Object.entries(EntryOf(held)).flatMap(([id, node]) => (node.PropertyValue ? id : [])),
                    ]),
            ),
        async watch() {
            // The right side of `??` runs while no transport is known, so each unsuccessful look
            // asks for the configuration once more. Its answer brings the state that ends the
            // wait.
            await window.until(
                () => useBrindorStore().activeTransport ?? host.onSend?.(EventNames.EVENT_BROKER_BRINDOR_CONFIG_GET, undefined),
            );
            const list = useMonitorListWatchersStore();
            list.SetPollingRate(1000);
            host.deliver(EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW);
            list.addPath(point);
            // Until its health has been polled too.
            await client.run(70_000);
        },
    };
}

test("what came from a device's address since it last answered there as itself goes, and comes back with it", async () => {
    const window = await start();
    const { client, point, valueOf, card, isReplaced, until } = window;
    await window.watch();
    expect(valueOf(point)).toBe(21);
    // The two devices swap addresses and the window isn't told. From here on a request to `ours`
    // is answered by 1006.
    client.site.exchange(1005, 1006);
    // The foreign value has to get in first. Otherwise the check below would also pass if 80 had
    // never been stored, and wouldn't show that it is taken out again.
    await until(() => valueOf(point) === 80);
    await until(isReplaced);
    await client.run(100);
    // Without its name the object is shown in the tree by its instance, '1'.
    expect([valueOf(point), window.nameInTree()]).toEqual([undefined, '1']);
    expect(card()).toMatchObject({
        77: null,
        85: { PropertyAccessError: { _text: 'Another device answers at this address', _provenAt: expect.any(Number) } },
        111: null,
    });
    // The scan has read it, and no poll since.
    expect(window.held()[point]).toContain('81');

    // Neither silence, nor a link that comes back, nor a read of the object makes it the old one.
    for (const silent of [true, false]) {
        // The round with true keeps the device silent for 70 seconds, the one with false lets it
        // answer again as 1006. The mark has to survive both.
        client.site.device(1006).traits.silent = silent;
        await client.run(70_000);
        expect(isReplaced()).toBe(true);
    }
    await client.connect();
    SendDiscoverObjects({ networkKey: point });
    await client.run(1000);
    expect([isReplaced(), valueOf(point)]).toEqual([true, undefined]);

    client.site.exchange(1005, 1006);
    // The announcement lets the window recognise 1005 at once, which is why 3 seconds are enough
    // here while other waits allow 70 for a health poll.
    client.site.device(1005).announce();
    await until(() => valueOf(point) === 21, 3000);
    await client.run(100);
    expect(TextOf(card()?.[77]?.PropertyValue, 'CharacterString')).toBe('Hall setpoint');
});

test('who has the address of a watched device is still known when the tree has been cleared, until that one is back', async () => {
    const window = await start();
    const { client, ours, point, card, isReplaced, valueOf, until, deviceTree, host } = window;
    await window.watch();
    client.site.exchange(1005, 1006);
    await until(isReplaced);
    // From here the list collects just what the clearing, the scan and later polls report. The
    // notice about the replacement is gone, and the check below shows that it isn't repeated.
    NotificationsInstance.clear();
    // The number of updates so far serves as the index at which the later ones begin.
    const before = host.sent(EventNames.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA).length;
    window.ClearData();
    await client.run(10_000);
    expect(await window.scan()).toMatchObject({ type: 'success' });
    // The scan finds 1006 at this address and 1005 at the other, so nothing brings the old key
    // back into the tree. The mark must therefore live outside the tree.
    expect(deviceTree.GetDevice(ours)).toBeUndefined();
    const shown = host.sent(EventNames.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA).slice(before);
    // No update since the clearing may carry a present value for the point: at that address it
    // could only be one of 1006.
    expect(shown.filter(data => data[point]?.[85]?.PropertyValue)).toEqual([]);
    // The graph keeps what was read until then.
    expect(card()?.[85]?.PropertyAccessError).toMatchObject({ _provenAt: expect.any(Number) });

    await client.run(70_000);
    expect([...NotificationsInstance.list.values()].map(({ heading }) => heading)).toEqual(['Scan finished: 2 devices answered']);

    client.site.exchange(1005, 1006);
    // No scan follows. The point is still watched, so the returned link and the polls are enough
    // to bring 21 back.
    await client.connect();
    await client.run(10_000);
    expect(valueOf(point)).toBe(21);
});

test('two controllers that have changed places are known as soon as they announce themselves, without the focus too', async () => {
    const { client, isReplaced } = await start();
    // Until both have been polled.
    await client.run(5000);
    // With the poller paused the 70 seconds pass without anybody noticing the exchange, which
    // shows that the announcements further down bring the discovery. The poller is shared, so it's
    // resumed when the test ends.
    DeviceHealthPoller.Pause();
    onTestFinished(() => DeviceHealthPoller.Resume());
    client.site.exchange(1005, 1006);
    await client.run(70_000);
    expect(isReplaced()).toBe(false);

    for (const instance of [1005, 1006]) client.site.device(instance).announce();
    await client.run(1000);
    const { isReplaced: isTaken } = useDeviceHealthStore();
    const places = [1005, 1006].map(instance => client.keyOf(instance));
    // The current key with the other instance at its end, which is how the device that used to be
    // there was named. The key of 1005 now has the old address of 1006, so its ending becomes
    // 1006.
    const former = places.map((key, index) => key.replace(/\d+$/, ['1006', '1005'][index]!));
    // The former names count as replaced at both addresses, the current ones at neither.
    expect([former.map(isTaken), places.map(isTaken)]).toEqual([
        [true, true],
        [false, false],
    ]);

    // A gateway speaks for several devices, whenever anybody searches for them.
    const iAm = { maxApduLengthAccepted: 480, segmentationSupported: 3, vendorId: 9 };
    const gateway = client.site.device(1005);
    // Emptied first, so that the count below starts with the gateway's announcements.
    client.site.forget();
    for (let second = 0; second < 15; second++) {
        const frame = Frames.Request('iAm', { ...iAm, iAmDeviceIdentifier: { type: 8, instance: 1009 } });
        client.adapter.receive(frame, gateway.address);
        await client.run(1000);
    }
    // Reads sent to this device that name 1005 itself, which are the questions whether it's still
    // there.
    const asked = client.site.asked('readProperty', 1005).filter(({ request }) => JSON.stringify(request).includes('1005'));
    // Fifteen I-Ams for 1009, one a second, lead to two questions. Asking at each of them would
    // load a gateway that does nothing wrong.
    expect(asked).toHaveLength(2);
});

test.each([
    ['busy', () => new Refusal('device', 'device-busy')],
    ['silent', Breakdown.silence],
])('a controller that is %s when it is asked who it is, is asked again, though not for ever', async (_, trouble) => {
    const { client, isReplaced } = await start();
    await client.run(5000);
    DeviceHealthPoller.Pause();
    onTestFinished(() => DeviceHealthPoller.Resume());
    client.site.exchange(1005, 1006);
    const newcomer = client.site.device(1006);
    // The hook runs before a request is answered, and throwing there replaces the answer.
    // `trouble` is a function, so each request gets an error of its own.
    newcomer.traits.before = () => {
        throw trouble();
    };
    newcomer.announce();
    // Long enough for the attempts to run out. In the minute after that the device must not be
    // asked at all, and since it never said who it is, nothing is marked as replaced.
    await client.run(200_000);
    client.site.forget();
    await client.run(60_000);
    expect([client.site.asked('readProperty', 1006), isReplaced()]).toEqual([[], false]);

    // A new announcement starts the attempts afresh. The first 15 seconds fail like before, then
    // the hook goes, and one of the later attempts gets its answer.
    newcomer.announce();
    await client.run(15_000);
    newcomer.traits.before = undefined;
    await client.run(15_000);
    expect(isReplaced()).toBe(true);
});

test('a controller is asked again who it is, also where a usual poll has come between', async () => {
    const { client, isReplaced, ours } = await start();
    await client.run(5000);
    DeviceHealthPoller.Resume();
    client.site.exchange(1005, 1006);
    const newcomer = client.site.device(1006);
    newcomer.traits.before = () => {
        throw Breakdown.silence();
    };
    newcomer.announce();
    await client.run(4000);
    // This poll fails too, as the hook is still in place, and falls among the repeated questions.
    // It must not end them: after 12 seconds of silence the device answers, and the next question
    // has to find out who it is.
    DeviceHealthPoller.PollNow(ours);
    await client.run(8000);
    newcomer.traits.before = undefined;
    await client.run(15_000);
    expect(isReplaced()).toBe(true);
});

test('a scan reads nothing under the name of a device that has changed places with another', async () => {
    const { client, scan, valueOf, isReplaced, point } = await start();
    // The tree still has both devices at their old places from the scan in `start`, so the next
    // scan meets outdated keys.
    client.site.exchange(1005, 1006);
    client.site.forget();
    await scan();
    expect(isReplaced()).toBe(true);
    // `keyOf` gives the new places here, and each device has its own value there. Under the old
    // key there is none.
    expect([valueOf(`${client.keyOf(1005)}/0/1`), valueOf(`${client.keyOf(1006)}/0/1`)]).toEqual([21, 80]);
    expect(valueOf(point)).toBeUndefined();
    for (const instance of [1005, 1006]) {
        // One read of the analog input for each device. A second one would mean that the scan had
        // also read it under the name of the device that was there before.
        const reads = client.site.asked('readPropertyMultiple', instance);
        expect(reads.filter(({ request }) => JSON.stringify(request).includes('"type":0')).length).toBe(1);
    }
});

test('a device that has moved, is silent, or refuses otherwise loses nothing, and neither does one on a link that flickers', async () => {
    const window = await start();
    const { client, held } = window;
    await window.watch();
    DeviceHealthPoller.Resume();
    // Taken after the watching, so it covers what the scan and the polls have brought. Each kind
    // of trouble below is measured against it.
    const before = held();
    client.tell(EventNames.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, 'BACnetIP');
    await client.run(10_000);
    await client.connect();
    await client.run(70_000);
    expect(held()).toEqual(before);
    const { traits } = client.site.device(1005);
    // A refusal is an answer, but it doesn't say that somebody else is there, so it must not count
    // as a replacement.
    traits.before = () => {
        throw new Refusal('device', 'device-busy');
    };
    await client.run(70_000);
    // The hook stays set, but a silent device sends no refusal either. No answer proves as little
    // as a busy one.
    traits.silent = true;
    await client.run(70_000);
    expect([held(), window.isReplaced()]).toEqual([before, false]);
});

test('the commands window says before a request is sent that another device would get it', async () => {
    const { client, point, isReplaced, scan } = await start();
    client.site.exchange(1005, 1006);
    // Both are in the tree at that address afterwards.
    await scan();
    expect(isReplaced()).toBe(true);
    // Lists the instances that received a write, in the order of the requests, and so shows who
    // really got it.
    const written = () => client.site.asked('writeProperty').map(({ device }) => device);
    async function open(node: string, commandName = 'SendWriteProperty') {
        const options = {
            commandName,
            context: BuildCommandCatalogContext(node),
            parameterOverrides: { propertyIdentifier: 85, dataType: 4, value: '21.5' },
            prefillWriteProperty: { objectType: 0, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: '21.5' },
        };
        const page = mount(CommandCatalog, { props: { context: { options }, actions: {} } as never });
        onTestFinished(() => page.unmount());
        // Parts of the page are imported on demand. They have to be loaded before the pending
        // promises are flushed, or the send bar could be looked for too early.
        await vi.dynamicImportSettled();
        await flushPromises();
        return page;
    }
    // The warning depends on the address and not on the command, so it appears for a restart as
    // well as for a write.
    expect((await open(point, 'SendReinitializeDevice')).get('.send-bar').text()).toContain('Another device answers');
    const page = await open(point);
    expect(page.get('.send-bar').text()).toContain('Another device answers at this address.');
    await page
        .findAll('.send-bar button')
        .find(button => button.text().startsWith('Send request'))!
        .trigger('click');
    // The warning doesn't block the request. It goes out, and the device that has the address now,
    // 1006, receives it.
    await client.run(1000);
    expect(written()).toEqual([1006]);

    // Both devices are addressed by their present places here, where the warning would be false.
    expect((await open(`${client.keyOf(1006)}/0/1`)).get('.send-bar').text()).not.toContain('Another device');
    expect((await open(`${client.keyOf(1005)}/0/1`)).get('.send-bar').text()).not.toContain('Another device');
});

test.each<[string, Partial<DeviceTraits>, boolean]>([
    ['answers every read', {}, true],
    ['says inside its answers what it lacks', { refusesAll: 'as a property' }, true],
    ['reads one property at a time', { without: ['readPropertyMultiple'] }, true],
    ['is busy for a moment', {}, false],
])('a full scan of a new controller in the same place, which %s, leaves the old values there: %s', async (_, traits, isClean) => {
    const { client, scan, held, deviceTree, ours, point, properties } = await start();
    const device = client.site.device(1005);
    // The traits are set after the scan in `start`, so they take effect from the next scan on.
    Object.assign(device.traits, traits);
    device.add(Analog('analog-input 1', 'Hall setpoint', 21, 'degrees-celsius', { 'high-limit': 30 }));
    device.add(Analog('analog-input 2', 'Gone', 5, 'percent'));
    await scan();
    const before = held();
    // A second scan of an unchanged device must leave everything as it was. This makes sure that
    // losses found later come from the changed controller and not from scanning twice.
    await scan();
    expect(held()).toEqual(before);
    expect(before[point]).toContain('45');
    // The I-Am has told it: not every device is asked.
    expect(before[ours]).toEqual(expect.arrayContaining(['62', '107', '120']));

    // The new controller lacks the second input, and its first one has no high limit, property 45.
    // Those are the two leftovers that the scan should clear.
    device.remove('analog-input 2');
    device.add(OUR_POINT);
    // The busy case refuses one request, the others none.
    let faults = isClean ? 0 : 1;
    device.traits.before = ({ request }) => {
        // The counter stands behind `&&`, so it moves just for requests about an analog input.
        // Starting at 1, the first of them is refused and the next goes through; starting at 0,
        // all go through.
        if (JSON.stringify(request).includes('"type":0') && faults-- > 0) throw new Refusal('device', 'device-busy');
    };
    const told = await scan();
    expect(told?.heading).toContain('1 device without an object that the tree still shows');
    const now = held();
    // A clean scan removes both old values and gives [false, false]. After the refusal it gives
    // [true, true]: one failed read is enough to leave both in place.
    expect([now[point]?.includes('45'), now[`${ours}/0/2`]?.includes('85')]).toEqual([!isClean, !isClean]);
    expect(now[client.keyOf(1006)]).toEqual(before[client.keyOf(1006)]);
    // Values go but entries stay: the object that has left is still counted. The five keys are two
    // devices, two inputs here and one at 1006.
    expect([deviceTree.GetDevice(ours)?.objectCount, properties.size]).toEqual([3, 5]);
});

// Each pattern is matched against the request as JSON and picks the one that is refused. In the
// last row the closing brace matters: without it, 8 would also match property 85.
test.each<[string, Partial<DeviceTraits>, RegExp, () => unknown]>([
    [
        'rejects its read',
        { without: ['readPropertyMultiple'] },
        /"type":0.*"propertyIdentifier":85/,
        () => Breakdown.reject('other'),
    ],
    [
        'rejects its Property_List',
        { without: ['readPropertyMultiple'] },
        /"type":0.*"propertyIdentifier":371/,
        () => Breakdown.reject('other'),
    ],
    ['calls its object unknown and yet lists it', {}, /"type":0/, () => new Refusal('object', 'unknown-object')],
    ['refuses to give the object whole', {}, /"propertyIdentifier":8}/, () => new Refusal('property', 'read-access-denied')],
])('a scan keeps the values of an object whose device, as after a start, %s', async (_, traits, request, refusal) => {
    const { client, scan, point, held } = await start();
    const device = client.site.device(1005);
    Object.assign(device.traits, traits);
    // Adds property 512, where the numbers left to makers begin. No standard list of properties
    // would name it, so it's the one most easily lost.
    device.add({ ...OUR_POINT, properties: { ...OUR_POINT.properties, 512: Tagged.Real(1.5) } });
    await scan();
    const before = held()[point];
    expect(before).toEqual(expect.arrayContaining(['85', '512']));
    // The parameter is called `asked` because `request` is already the pattern of this row.
    device.traits.before = asked => {
        if (request.test(JSON.stringify(asked.request))) throw refusal();
    };
    await scan();
    // Nothing held before may be gone, while additional properties are allowed. A refusal doesn't
    // prove that the values are outdated.
    expect(held()[point]).toEqual(expect.arrayContaining(before!));
});

test('a scan leaves no value of a maker to a new controller that has no Property_List', async () => {
    const { client, scan, point, held } = await start();
    const device = client.site.device(1005);
    device.traits.without = ['readPropertyMultiple'];
    device.add({ ...OUR_POINT, properties: { ...OUR_POINT.properties, 512: Tagged.Real(1.5) } });
    await scan();
    expect(held()[point]).toContain('512');
    // The new controller has the same object without property 512, so the value held for it is a
    // leftover.
    device.add(OUR_POINT);
    device.traits.before = ({ request }) => {
        // Unlike the rejection in the test above, this error says that the device has no such
        // property. The scan can then rely on what it has read one by one, and 512 has to go.
        if (JSON.stringify(request).includes('"propertyIdentifier":371')) throw new Refusal('property', 'unknown-property');
    };
    await scan();
    expect(held()[point]).not.toContain('512');
});

test('the renewals of a subscription and the polls speak of one device, in one notice once another has its address', async () => {
    const { client, ours, until } = await start();
    // Cuts each heading down to what follows "Device: ", so that the instance comes first.
    const headings = () => [...NotificationsInstance.list.values()].map(({ heading }) => heading.replace(/.*Device: /, ''));
    const subscribe = { subscriberProcessIdentifier: 1, monitoredObjectType: 0, monitoredObjectInstance: 1, lifetime: 60 };
    // As the page sends it: to an address.
    SendBACnetAction(
        EventNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV,
        { ...subscribe, networkKey: ours.replace('1005', '') },
        '',
    );
    await client.run(1000);
    // The id is assigned by the client, so it's taken from the latest list. Exactly one
    // subscription has been made, hence the first entry.
    const { id } = client.sent(BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS).at(-1)![0]!;
    client.tell(EventNames.EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL, { command: 'autoRenew', id, autoRenew: true });
    NotificationsInstance.clear();
    const { traits } = client.site.device(1005);
    // With a lifetime of 60 seconds a renewal soon falls into the silence, and its timeout is what
    // raises the notice.
    traits.silent = true;
    await until(() => headings().length > 0);
    expect(headings()).toEqual([expect.stringMatching(/^1005 isn't answering: 1 renewal of a COV subscription timed out/)]);
    traits.silent = false;
    // An ordinary read that is answered also ends the trouble. The list still has one entry, so
    // the notice was changed and no second one added.
    SendReadProperty({ networkKey: ours, properties: [{ objectType: 0, objectInstance: 1, propertyIdentifier: 85 }] });
    await client.run(1000);
    expect(headings()).toEqual(['1005 answers again, after 1 renewal timed out']);

    DeviceHealthPoller.Resume();
    client.site.exchange(1005, 1006);
    await client.run(70_000);
    const another = "isn't answering: another device replies at its address";
    // One notice for each device, although polls and renewals both run into the other one. They
    // are sorted because either may be reported first.
    expect(headings().toSorted()).toEqual([`1005 ${another}`, `1006 ${another}`]);
    const advice = expect.stringContaining('Choose Clear Network Tree and scan again.');
    for (const record of NotificationsInstance.list.values()) expect(record).toMatchObject({ type: 'error', advice });
    // When both are back, the same two notices change their text. Had new ones been added, the
    // list would have four.
    client.site.exchange(1005, 1006);
    await client.run(70_000);
    expect(headings().toSorted()).toEqual(['1005 answers again', '1006 answers again']);
});

test('where another device has taken the place while our link was gone, the graph knows from when on', async () => {
    const window = await start();
    const { client, card } = window;
    await window.watch();
    client.tell(EventNames.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, 'BACnetIP');
    await client.run(10_000);
    // Taken after 10 seconds without a link and before the exchange, so it separates the time when
    // 1005 was last heard from the time when 1006 answers.
    const connectedAt = Date.now();
    client.site.exchange(1005, 1006);
    await client.connect();
    await window.until(window.isReplaced);
    await client.run(100);
    // The error carries the last moment at which 1005 was proven, which lies before the link came
    // back. A time taken at the discovery would be later than `connectedAt` and would credit 1005
    // with the gap.
    expect(card()?.[85]?.PropertyAccessError?._provenAt).toBeLessThan(connectedAt);
});
