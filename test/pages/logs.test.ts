/*
 * Drives the log pages of the frontend against simulated BACnet devices and checks what the
 * stores, the exports and the mounted dialogs make of the traffic. Every test begins with `start`,
 * which builds the page with its devices and empties the logs, as their state is shared by the
 * tests. A test then sends requests from the page or has a device raise events, lets time pass
 * with `client.run`, and compares the lists or the text of a dialog. Notifications are listed
 * newest first, so index 0 is the latest arrival. The order of the tests follows the pages: the
 * activity log, then event notifications and their acknowledgement, then the viewers that read
 * active events and trend logs page by page.
 */
import { mount } from '@vue/test-utils';
import { expect, onTestFinished, test } from 'vitest';
import { watch } from 'vue';
import { networkKeyDecoder } from '../../src/Common/NetworkKey';
import type { ActivityLogMessage } from '../../src/Common/Records/Replies';
import type { TaskParameters } from '../../src/Common/Tasks';
import { EventNames } from '../../src/Frontend/bridge';
import { emitter } from '../../src/Frontend/Common/EventBus';
import { InfoOf } from '../../src/Frontend/Common/Logs/ActivityLogEntry';
import { ActivityLogToCsv, ActivityLogToJson } from '../../src/Frontend/Common/Logs/ActivityLogExport';
import { ActivityLogFilterFor, FilterActivityLog } from '../../src/Frontend/Common/Logs/ActivityLogFilter';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import { BuildDefaultParametersForCommand, BuildGenericCommandPayload } from '../../src/Frontend/Common/Commands';
import { BuildAcknowledgeAlarmOverrides } from '../../src/Frontend/Common/Logs/EventNotification';
import { DeviceKeyFor } from '../../src/Frontend/Components/Logs/EntryLinks';
import { StartLogs } from '../../src/Frontend/Components/Logs/StartLogs';
import {
    ClearActivityLog,
    GetEntries,
    RecordActivityLogMessage,
    RecordOutboundRequest,
    SetMaxEntries,
} from '../../src/Frontend/stores/ActivityLog';
import { OwnConnectionString } from '../../src/Frontend/stores/Brindor';
import { GetDialogComponent } from '../../src/Frontend/stores/DialogRegistry';
import { useDeviceHealthStore } from '../../src/Frontend/stores/DeviceHealth';
import {
    ClearEventNotifications,
    CountAwaitingAcknowledgement,
    GetEventNotifications,
    IsAwaitingAcknowledgement,
    RecordEventNotificationFromPacket,
} from '../../src/Frontend/stores/EventNotificationLog';
import { NotifierKeyOf } from '../../src/Frontend/stores/Notifiers';
import { OWN_ADDRESS, OWN_INSTANCE } from '../client';
import {
    Analog,
    AwaitsAcknowledgement,
    Breakdown,
    RaiseEvent,
    RecordValue,
    Refusal,
    type Asked,
    type DeviceDescription,
    type PlayedDevice,
} from '../site';
import { StartMainData } from './MainData';
import type { EventOptions } from '../site/services/Alarms';
import { dateOf } from '../site/Values';

/**
 * Makes an event reach us. One that is raised without it changes only what the device itself
 * holds, which some tests use to let the device and the page disagree.
 */
const to = { address: OWN_ADDRESS };
/**
 * Keys of these objects end in `/0/1` to `/0/3`: object type 0 for an analog input, then the
 * instance. The value 35 comes back as "35.0" in the CSV export.
 */
const sensors = [1, 2, 3].map(n => Analog(`analog-input ${n}`, `Sensor ${n}`, 35, 'degrees-celsius'));

/** Two devices behind one router. */
async function start(traits: Partial<DeviceDescription> = {}, instances = [7, 8]) {
    // The trend log keeps 130 records, so after 200 recorded values it holds 71 to 200. The paging
    // tests rely on records falling out at the old end while they read.
    const objects = [...sensors, { id: 'trend-log 1', properties: { 'buffer-size': 130 } }];
    // The traits are spread last and win over the defaults: `{ network: undefined }` puts the
    // devices on the own network, and `{ objects }` replaces the sensors and the trend log
    // altogether.
    const window = await StartMainData(instances.map(instance => ({ instance, network: 5, objects, ...traits })));
    StartLogs();
    // Undoes what an earlier test left behind. The limit needs this as much as the lists do: one
    // test lowers it to 2, while another expects the dialog to name 100.
    ClearActivityLog();
    ClearEventNotifications();
    SetMaxEntries(100);
    const { client } = window;

    // Mounts a dialog by its registered name with stand-alone actions, where closing does nothing
    // and sending reports success. It is unmounted when the test ends, so that it doesn't go on
    // reacting to the stores during the next one.
    function open(name: string, networkKey = '', options = {}) {
        const props = { networkKey, context: { options }, actions: { close() {}, send: () => true } };
        const view = mount(GetDialogComponent(name)!, { props });
        onTestFinished(() => view.unmount());
        // Takes the first button whose text starts with the label, so among several rows
        // 'Acknowledge…' means the topmost one that offers it. Answers undefined if there is none,
        // which the loops over 'Load older records' use as their end.
        const button = (label: string) => view.findAll('button').find(each => each.text().startsWith(label));
        // Settled means no more than that "Reading" has gone from the text. A refusal or a timeout
        // settles a dialog as well as a success does, so the outcome has to be checked separately.
        const settled = () => window.until(() => !view.text().includes('Reading'));
        const press = async (label: string) => {
            // The `!` only quiets the compiler: without such a button this throws. A press
            // therefore also proves that the button is on offer at that moment.
            await button(label)!.trigger('click');
            await settled();
        };
        return { view, button, settled, press, rows: () => view.findAll('tbody tr[aria-rowindex]').map(row => row.text()) };
    }
    // Asks for the present value (property 85) of the first sensor. The request id is what the
    // tests on filters search by; the others leave it undefined.
    const read = (instance: number, requestId?: string) =>
        client.push(EventNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, {
            networkKey: client.keyOf(instance),
            properties: [{ objectType: 0, objectInstance: 1, propertyIdentifier: 85 }],
            _meta: { requestId },
        });
    /** As the commands window does, on the page that opens filled in. It sends to the device's address. */
    const acknowledge = (path: string, overrides?: Record<string, unknown>) => {
        // A path that yields no router key becomes an empty string. The key is spread last below,
        // so it wins over a `networkKey` that the form may have brought along.
        const networkKey = networkKeyDecoder.GetRouterNetworkKey(path) || '';
        const form = BuildDefaultParametersForCommand('SendAcknowledgeAlarm', overrides);
        const { parameters } = BuildGenericCommandPayload('SendAcknowledgeAlarm', form);
        return client.ask(EventNames.EVENT_BACNET_CLIENT_SEND_ACKNOWLEDGE_ALARM, { ...parameters, networkKey });
    };
    /** By the button of the first sensor's latest alarm. Answers where the acknowledgement went. */
    async function pressAcknowledge(): Promise<string> {
        // The listener has to be in place before the click. The page may ask devices first and
        // emits 'commands:open' some time later, which is what the wait for a first entry bridges.
        const opened: { path?: string; parameterOverrides?: Record<string, unknown> }[] = [];
        const stop = emitter.on('commands:open', request => opened.push(request));
        const { view } = open('EventNotifications');
        // With the newest on top, the first match is the latest alarm of that sensor. The closing
        // bracket in the text keeps "(10)" and the like from matching.
        const row = view.findAll('tbody tr[aria-rowindex]').find(each => each.text().includes('analog input (1)'));
        await row!.find('button').trigger('click');
        await window.until(() => opened.length > 0);
        // Listener and view go before anything is sent, so that a test can call this repeatedly
        // without a second open list or a request collected twice.
        stop();
        view.unmount();
        const [{ path = '', parameterOverrides } = {}] = opened;
        // Sends just what the page handed over. A wrong path or time stamp from the page thus
        // shows in what the device still waits for, and isn't repaired here.
        await acknowledge(path, parameterOverrides);
        return path;
    }
    // Takes the entries afresh at each call, so the same search may be repeated after more
    // traffic.
    const search = (text: string) => FilterActivityLog(GetEntries(), { text });
    return { ...window, device: client.site.device(7), key: client.keyOf(7), open, read, acknowledge, pressAcknowledge, search };
}

test('a request is found by its id with its own reply, though a neighbour has the same invoke id in use', async () => {
    const { client, read, search } = await start({ delayMs: 200 });
    read(7, 'First');
    read(8, 'second');
    // 100 ms is less than the delay of 200 ms, so both requests are out and neither is answered
    // when their invoke ids are made equal.
    await client.run(100);
    // The stack may number each device by itself.
    const sent = GetEntries().filter(({ direction }) => direction === 'outbound');
    // From here on the invoke id no longer tells the two exchanges apart. A match on it alone
    // would add the neighbour's reply, or give the wrong one, so the station has to count too.
    sent[1]!.invokeId = sent[0]!.invokeId;
    await client.run(500);
    // The last four characters of the station key are the network and the station, so "5/01" in
    // both rows shows that request and reply belong to the first device.
    expect(
        search(ActivityLogFilterFor({ requestId: 'First' })).map(({ direction, stationKey }) => [
            direction,
            stationKey.slice(-4),
        ]),
    ).toEqual([
        ['outbound', '5/01'],
        ['inbound', '5/01'],
    ]);
});

test('a request is found by its id with its reply that came back through another router', async () => {
    const { client, read, search } = await start();
    // Bound before it is replaced, because the method would lose its `this` when called as a plain
    // function. The wrapper then gives every incoming frame another sender, so the reply's router
    // differs from the one that the request went to.
    const receive = client.adapter.receive.bind(client.adapter);
    client.adapter.receive = frame => receive(frame, '10.47.0.9:47808');
    read(7, 'First');
    await client.run(500);
    expect(search(ActivityLogFilterFor({ requestId: 'First' })).map(({ direction }) => direction)).toEqual([
        'outbound',
        'inbound',
    ]);
});

test.each([
    ['behind a router', 5],
    ['on the own network', undefined],
])("the key of a device %s finds what was sent to it in vain, and a timeout's notice finds its request", async (_, network) => {
    // `network` is undefined in the second case and overrides the default of 5, which gives keys
    // without a remote network. Both forms have to lead to the same entries.
    const { client, device, key, read, search } = await start({ network });
    device.traits.silent = true;
    read(7);
    read(8);
    // Has to outlast the waiting for a reply, since the notice that is used further down exists
    // only once the request has timed out.
    await client.run(5000);
    const unanswered = search(`${key}/0/1`);
    expect(unanswered.map(InfoOf)).toContain('Confirmed Request - Read Property: analog input (1) Present Value');
    // An entry's station key is the beginning of its device's key, so the test is for a prefix.
    // Device 8 was read at the same object and stays silent or not as it likes; none of its
    // entries may turn up.
    expect(unanswered.filter(({ stationKey }) => !key.startsWith(stationKey))).toEqual([]);
    // `toContain` compares by identity here, so the search has to answer the very entry and not
    // merely one that looks the same.
    expect(search(ActivityLogFilterFor(client.notices()[0]!))).toContain(unanswered[0]);
});

test('a request that was never answered is found by its id too', async () => {
    const { client, device, read, search } = await start();
    device.traits.silent = true;
    read(7, 'Lost');
    await client.run(5000);
    // The filter is made from the notice, as a user would come from it, and not from the id 'Lost'
    // itself. One entry is expected, because nothing ever came back.
    expect(search(ActivityLogFilterFor(client.notices()[0]!)).map(({ packetType }) => packetType)).toEqual(['Confirmed Request']);
});

test('the key of an object finds what was said of it, a refusal too, and nothing of its neighbours', async () => {
    const { client, key, search } = await start();
    // The first read succeeds, the second asks for a property that the sensor lacks and gets an
    // Error, and the third goes to a neighbouring object.
    for (const [objectInstance, propertyIdentifier] of [
        [1, 85],
        [1, 512],
        [2, 85],
    ] as const)
        client.push(EventNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, {
            networkKey: key,
            properties: [{ objectType: 0, objectInstance, propertyIdentifier }],
        });
    await client.run();
    const found = (searched: string) => search(searched).map(({ packetType }) => packetType);
    // Two requests and their two replies name object 1. An Error carries no object of its own in
    // BACnet, so it can be found here only by way of its request.
    expect(found(`${key}/0/1`).sort()).toEqual(['Complex Ack', 'Confirmed Request', 'Confirmed Request', 'Error']);
    expect(found(`${key}/0/3`)).toEqual([]);
    // Three requests and three replies, whatever object they are about, whereas sensor 3 was never
    // mentioned and finds nothing.
    expect(found(key)).toHaveLength(6);
});

test('what others ask of our own device is filed under that, and a notification under the device that it is from', async () => {
    const { client, host, device, key, deviceTree, search, until } = await start();
    // Has the page learn its own connection. The wait must come before the traffic, as the
    // requests below are addressed to our own device and are to be filed under its key.
    host.onSend?.(EventNames.EVENT_BROKER_BRINDOR_CONFIG_GET, undefined);
    await until(() => OwnConnectionString.value);
    // Network 0 and an empty station stand for a device that isn't behind a router, hence the two
    // slashes in a row.
    const own = `/IP/${OWN_ADDRESS}/0//${OWN_INSTANCE}`;
    for (const [path, instance] of [
        [own, OWN_INSTANCE],
        [key, 7],
        [client.keyOf(8), 8],
    ] as const)
        deviceTree.InsertDevice(path, instance);
    const objectIdentifier = { type: 8, instance: OWN_INSTANCE };
    // Here the roles are turned round: the device asks and we answer. The promises aren't awaited,
    // because `client.run` is what lets the exchange take place.
    void device.ask('readProperty', { objectIdentifier, propertyIdentifier: 77 }, to);
    void device.ask('readProperty', { objectIdentifier: { type: 0, instance: 1 }, propertyIdentifier: 85 }, to);
    await client.run();
    const found = (searched: string) => search(searched).map(entry => [entry.packetType, DeviceKeyFor(entry)]);
    // Device 7 has an object 0/1 too, and the request came from its address. It was about the
    // object of our own device, though, so it must not appear under the asker's sensor.
    expect(found(`${key}/0/1`)).toEqual([]);
    expect(found(`${own}/0/1`)).toEqual([['Confirmed Request', own]]);
    expect(found(own)).toContainEqual(['Complex Ack', own]);

    const about = { subscriberProcessIdentifier: 1, initiatingDeviceIdentifier: device.self.id, timeRemaining: 0 };
    const monitoredObjectIdentifier = device.object('analog-input 1').id;
    device.tell('unconfirmedCovNotification', { ...about, monitoredObjectIdentifier, listOfValues: [] }, to);
    RaiseEvent(device, 'analog-input 1', 'high-limit', { to, unconfirmed: true });
    // Leaves from the address of device 8 but names device 7 as its origin. The last expectation
    // has it filed under 7, so the sender's address alone doesn't decide.
    RaiseEvent(device, 'analog-input 2', 'high-limit', { to, unconfirmed: true, through: client.site.device(8) });
    await client.run();
    expect(found(`${key}/0/1`)).toEqual([
        ['Unconfirmed Request', key],
        ['Unconfirmed Request', key],
    ]);
    expect(found('analog input (2)')).toEqual([['Unconfirmed Request', key]]);
});

test('the log counts a frame that comes again at once, drops its oldest, and keeps no password of a request', async () => {
    const { client, read, open, search } = await start();
    read(7);
    await client.run();
    // The last message of the page is kept, so that the same frame can be recorded again by hand.
    const reply = client.page.activity.at(-1)!;
    const count = GetEntries().length;
    const { rows } = open('ActivityLog');
    expect(rows()[0]).toMatch(/47808Complex Ack/);
    // Two more copies without any time between them. They raise the count of the existing entry to
    // 3 and leave the number of entries alone.
    for (let copy = 0; copy < 2; copy++) RecordActivityLogMessage(reply);
    expect(GetEntries()).toHaveLength(count);
    expect(search('came times')).toHaveLength(1);
    // Gives the open view time to catch up with the store. It also puts a pause after the last
    // copy, which is why the next one becomes an entry of its own.
    await client.run(500);
    expect(rows()[0]).toMatch(/47808Came 3 times\s*Complex Ack/);
    RecordActivityLogMessage(reply);
    expect(GetEntries()).toHaveLength(count + 1);

    // One password lies at the top and one inside an array under another name, so the export check
    // covers nested values as well.
    const parameters = { networkKey: client.keyOf(7), password: 'sesame', nested: [{ keyPassword: 'sesame' }] };
    RecordOutboundRequest({ action: 'bacnetClient:SendReinitializeDevice', parameters });
    // Text without a number leaves 100, 20,000 is cut to 10,000, and '2 rows' is read as 2. That
    // last call also trims the log to two entries, which the CSV check below counts on.
    expect(['x', 20_000, '2 rows'].map(SetMaxEntries)).toEqual([100, 10_000, 2]);
    expect([...ActivityLogToJson(GetEntries())].join('')).not.toContain('sesame');
    // The header is cut off by `slice(1)`. The two rows are the reply that was recorded last and
    // the outbound request, and the empty string follows from the line break after the last row.
    expect([...ActivityLogToCsv(GetEntries())].join('').split('\r\n').slice(1)).toEqual([
        expect.stringMatching(/,inbound,IP,[\d.:]+,7,\d+,Complex Ack - Read Property: .* = 35.0$/),
        expect.stringMatching(/,outbound,IP,[\d.:]+,,,SendReinitializeDevice$/),
        '',
    ]);
});

test('a message that the log no longer keeps is said to be gone, and how more are kept; one that is only hidden is not', async () => {
    const { client, read, open } = await start();
    read(7, 'kept');
    await client.run();
    // The first id was never recorded, the second belongs to an entry that is still there, and the
    // third is plain text. All three views end up empty, but only the first may blame the limit.
    const views = ['request:gone', 'request:kept', 'nothing'].map(
        initialFilter => open('ActivityLog', '', { initialFilter }).view,
    );
    // Hides the entry of 'request:kept', which is no error. Its list is then empty because of the
    // filter and not because the message was dropped.
    for (const view of views) await view.get('[aria-label^="Show only errors"]').trigger('click');
    const texts = views.map(view => view.text());
    expect(texts[0]).toContain(
        "keeps the latest 100 messages, and this one isn't among them. To keep more, raise Max record count",
    );
    for (const text of texts.slice(1)) expect(text).toContain('No messages match the current filters.');
});

test('the numbers of the rows count the messages that were dropped unseen', async () => {
    const { client, read } = await start();
    read(7);
    await client.run();
    const [reply, last] = [client.page.activity.at(-1)!, GetEntries().at(-1)!.id];
    // Differing bytes keep the copies from being counted as repeats of one entry. With a limit of
    // 100, at least 50 of the 150 are dropped again at once, yet the ids have to advance by the
    // full 150.
    for (let count = 1; count <= 150; count++) RecordActivityLogMessage({ ...reply, rawBytes: String(count) });
    expect(GetEntries().at(-1)!.id).toBe(last + 150);
});

const at = (hour: number) => ({ time: { hour, minute: 0, second: 0, hundredths: 0 } });
/**
 * Months count from 0 in a JavaScript Date, so `on(2, 7)` is the second of January at 07:00. `at`
 * alone gives the form of time stamp that has a time but no date.
 */
const on = (day: number, hour: number) => ({ dateTime: { date: dateOf(new Date(2026, 0, day)), ...at(hour) } });

/** As a device does when somebody has acknowledged the high limit of its first sensor. */
function TellAcknowledged(device: PlayedDevice, timestamp: EventOptions['timestamp'] = on(3, 1)): void {
    // Unconfirmed and without a request of ours, as when another operator did it. The default time
    // stamp, day 3, lies after the alarms that the tests stamp with day 1 or 2, so it covers them.
    const about = { initiatingDeviceIdentifier: device.self.id, eventObjectIdentifier: device.object('analog-input 1').id };
    const ack = { processIdentifier: 1, notificationClass: 1, priority: 50, eventType: 5, notifyType: 2, toState: 3 };
    device.tell('unconfirmedEventNotification', { ...about, ...ack, timestamp }, to);
}

test('an equal alarm is a repeat only within a minute of the last, and an ack notification ends the waiting', async () => {
    const { client, device, key } = await start();
    // The alarms come at 0, 40, 80 and 141 seconds. The third is 80 seconds after the first but 40
    // after the last, and so still a repeat; the fourth follows after 61 seconds and begins a new
    // entry.
    for (const pauseMs of [40_000, 40_000, 61_000, 50]) {
        RaiseEvent(device, 'analog-input 1', 'high-limit', { to, timestamp: { sequenceNumber: 1 } });
        await client.run(pauseMs);
    }
    expect(GetEventNotifications().map(({ repeats }) => repeats)).toEqual([0, 2]);
    // The new entry has overtaken the old one, so one alarm waits and not two.
    expect(CountAwaitingAcknowledgement()).toBe(1);

    // The command needs the time of acknowledgement in eight separate fields. Their value doesn't
    // matter here, so each is set to 1.
    const now = ['Year', 'Month', 'Day', 'Weekday', 'Hour', 'Minute', 'Second', 'Hundredths'].map(field => [
        `timeOfAcknowledgment${field}`,
        1,
    ]);
    await client.ask(EventNames.EVENT_BACNET_CLIENT_SEND_ACKNOWLEDGE_ALARM, {
        ...(Object.fromEntries(now) as object),
        ...{ networkKey: key, acknowledgingProcessIdentifier: 1, acknowledgmentSource: 'test' },
        ...{ eventObjectType: 0, eventObjectInstance: 1, eventStateAcknowledged: 3 },
        ...{ eventTimeStampForm: 'sequenceNumber', eventTimeStampSequenceNumber: 1 },
    });
    // The device announces the acknowledgement by a notification of its own, which now stands on
    // top of the list.
    expect(GetEventNotifications()[0]?.notifyTypeText).toBe('Ack notification');
    expect(CountAwaitingAcknowledgement()).toBe(0);
});

test('the acknowledgement of the latest alarm settles those that it has overtaken, and no return to normal or fault', async () => {
    const { client, device, key } = await start();
    const raise = (state: string, sequenceNumber: number) =>
        RaiseEvent(device, 'analog-input 1', state, { to, timestamp: { sequenceNumber }, unconfirmed: true });
    // The position gives the sequence number, so the low limit is number 3, with a high limit and
    // a fault before it and a normal and a high limit after it.
    for (const [index, state] of ['high-limit', 'fault', 'low-limit', 'normal', 'high-limit'].entries()) raise(state, index + 1);
    await client.run();
    const low = GetEventNotifications().find(({ toState }) => toState === 'Low limit')!;
    // A simple ack names the service and nothing of the alarm. Which alarm it settles has to come
    // from the parameters of the request, attached here as `requestData`.
    const SimpleAckPDU = { _serviceAckChoice: 'acknowledgeAlarm' };
    const parameters = { networkKey: key, ...BuildAcknowledgeAlarmOverrides(low) } as TaskParameters;
    const ack = { direction: 'inbound', payload: { BACnetPacket: { SimpleAckPDU } }, requestData: { parameters } };
    RecordEventNotificationFromPacket(ack as unknown as ActivityLogMessage);
    // Acknowledging number 3 also settles number 1, the older alarm that it had overtaken. Number
    // 5 is newer and still waits, and the fault and the return to normal are left as they are.
    expect(GetEventNotifications().map(({ toState, acknowledgement }) => [toState, acknowledgement === 'given'])).toEqual([
        ['High limit', false],
        ['Normal', false],
        ['Low limit', true],
        ['Fault', false],
        ['High limit', true],
    ]);
});

test('equal alarms of two devices that wrongly have one instance are two, and an acknowledgement settles its own', async () => {
    const { client, device } = await start();
    RaiseEvent(device, 'analog-input 1', 'high-limit', { to, timestamp: { sequenceNumber: 1 }, unconfirmed: true });
    await client.run();
    const alarm = client.page.activity.findLast(({ payload }) => JSON.stringify(payload).includes('EventNotificationRequest'))!;
    // The same notification again, unchanged but for the sender. Instance and time stamp are
    // equal, so only the address shows that it is another device's alarm.
    RecordEventNotificationFromPacket({ ...alarm, networkKey: client.keyOf(8) });
    const [twin] = GetEventNotifications();
    const SimpleAckPDU = { _serviceAckChoice: 'acknowledgeAlarm' };
    // The address of device 8 with the instance 7 that the alarm names. Further tests build the
    // key of such a twin, or of a former address, in the same way.
    const networkKey = client.keyOf(8).replace(/8$/, '7');
    const parameters = { networkKey, ...BuildAcknowledgeAlarmOverrides(twin!) } as TaskParameters;
    const ack = { direction: 'inbound', payload: { BACnetPacket: { SimpleAckPDU } }, requestData: { parameters } };
    RecordEventNotificationFromPacket(ack as unknown as ActivityLogMessage);
    expect(GetEventNotifications().map(({ acknowledgement }) => acknowledgement === 'given')).toEqual([true, false]);
});

/**
 * Refuses property reads only. The device does answer, with an error, and so has to count as
 * present, unlike a silent one.
 */
const refusePolls = ({ service }: Asked) => {
    if (service === 'readProperty') throw new Refusal('device', 'device-busy');
};

test.each([
    ['settles no alarm of the first while both answer their polls', {}, 1],
    ['settles none while the first refuses its polls', { before: refusePolls }, 1],
    ['settles that of the first once this is silent: the device has moved', { silent: true }, 0],
])('an ack notification from the second address of an instance %s', async (_, traits, waiting) => {
    // Both devices have instance 7, and `key` belongs to the first, at station 01.
    const { client, key, deviceTree } = await start({}, [7, 7]);
    const [first, second] = client.site.devices;
    RaiseEvent(first!, 'analog-input 1', 'high-limit', { to, unconfirmed: true, timestamp: on(1, 0) });
    await client.run();
    // Changed only after the alarm has arrived, so that the case affects the polls and not the
    // alarm itself.
    Object.assign(first!.traits, traits);
    DeviceHealthPoller.Resume();
    // Both addresses must be in the tree and polled. The page can judge that the device has moved
    // only if it knows that the first address is silent while the second answers.
    for (const path of [key, key.replace('/01/', '/02/')]) {
        deviceTree.InsertDevice(path, 7);
        DeviceHealthPoller.PollNow(path);
    }
    // Long enough for the polls to end, even the one that gets no answer. The ack notification
    // would otherwise arrive before the health of the first address is known.
    await client.run(20_000);
    TellAcknowledged(second!);
    await client.run();
    expect(CountAwaitingAcknowledgement()).toBe(waiting);
});

test('an alarm that its device has forgotten waits until the device has said so', async () => {
    const { client, device, pressAcknowledge } = await start();
    for (const id of ['analog-input 1', 'analog-input 2'])
        RaiseEvent(device, id, 'high-limit', { to, timestamp: { sequenceNumber: 1 }, unconfirmed: true });
    await client.run();
    // What it has held since doesn't come to us.
    for (const id of ['analog-input 1', 'analog-input 2']) RaiseEvent(device, id, 'high-limit');
    expect(CountAwaitingAcknowledgement()).toBe(2);
    await pressAcknowledge();
    // The device refuses the outdated time stamp, and only then is the alarm of sensor 1 given up
    // as forgotten. Sensor 2 is in the same state, but nobody has asked about it, so it goes on
    // waiting.
    expect(GetEventNotifications().map(({ acknowledgement }) => acknowledgement === 'forgotten')).toEqual([false, true]);
    expect(CountAwaitingAcknowledgement()).toBe(1);
});

// The last number tells whether the second alarm still waits; the first is settled in each case.
// An acknowledgement stamped day 2 at 06:00 lies before the second alarm at 07:00 and leaves it.
// In the last case 01:00 is less than 22:00 and 23:00 as a number, but without a date it is taken
// for the following night and settles both.
test.each([
    ['names the first', [{ sequenceNumber: 1 }, { sequenceNumber: 2 }], { sequenceNumber: 1 }, 1],
    ['names the second', [{ sequenceNumber: 1 }, { sequenceNumber: 2 }], { sequenceNumber: 2 }, 0],
    ['was sent between them', [on(1, 23), on(2, 7)], on(2, 6), 1],
    ['was sent after both', [on(1, 23), on(2, 7)], on(3, 1), 0],
    ['was sent after midnight', [at(22), at(23)], at(1), 0],
])('an ack notification after two alarms that %s leaves only a newer one waiting', async (_, stamps, timestamp, waiting) => {
    const { client, device } = await start();
    for (const timestamp of stamps) RaiseEvent(device, 'analog-input 1', 'high-limit', { to, timestamp, unconfirmed: true });
    TellAcknowledged(device, timestamp);
    await client.run();
    // From top to bottom: the ack notification itself, which is nothing to acknowledge, then the
    // second alarm, then the first.
    expect(GetEventNotifications().map(({ acknowledgement }) => acknowledgement === 'given')).toEqual([
        false,
        waiting === 0,
        true,
    ]);
});

test.each([
    ['cleared', () => ClearEventNotifications()],
    ['acknowledged elsewhere', (device: PlayedDevice) => TellAcknowledged(device)],
])('an alarm that is %s while its device is looked for opens no page', async (_, settle) => {
    // The slow replies leave a gap between the click and the moment when the device is found.
    // `settle` falls into that gap.
    const { client, device, open } = await start({ delayMs: 1000 });
    const opened: unknown[] = [];
    onTestFinished(emitter.on('commands:open', request => opened.push(request)));
    RaiseEvent(device, 'analog-input 1', 'high-limit', { to, timestamp: on(1, 0) });
    await client.run(5000);
    await open('EventNotifications').press('Acknowledge…');
    settle(device);
    // Lets the search for the device run to its end. The check would prove little if it came
    // before the page had its chance to open the commands window.
    await client.run(10_000);
    expect([CountAwaitingAcknowledgement(), opened]).toEqual([0, []]);
});

/**
 * In BACnet 255 means unspecified. Alarms stamped in this way are all alike in time, so they can't
 * be told apart by their stamps.
 */
const NO_CLOCK = { time: { hour: 255, minute: 255, second: 255, hundredths: 255 } };
const NO_DATE = { year: 255, month: 255, day: 255, weekday: 255 };

test('without a set clock an alarm that follows an acknowledged one is a new one, and one that was sent twice is not', async () => {
    const { client, device, pressAcknowledge } = await start();
    const raise = async (state: string) => {
        // `quietAck` keeps the device from announcing an acknowledgement. The list then holds
        // alarms and returns only, and what settles them is our own request.
        RaiseEvent(device, 'analog-input 1', state, { to, timestamp: NO_CLOCK, quietAck: true });
        await client.run();
    };
    await raise('high-limit');
    const first = client.page.activity.findLast(({ payload }) => JSON.stringify(payload).includes('EventNotificationRequest'))!;
    await pressAcknowledge();
    // The very same request a second time, after its acknowledgement. It has to raise the count of
    // the old entry and must not wake the alarm again.
    RecordEventNotificationFromPacket(first);
    expect(GetEventNotifications().map(({ repeats }) => repeats)).toEqual([1]);
    expect(CountAwaitingAcknowledgement()).toBe(0);

    // Equal in state and time stamp to the acknowledged one, but sent as a request of its own, and
    // therefore a new alarm.
    await raise('high-limit');
    expect(CountAwaitingAcknowledgement()).toBe(1);
    await pressAcknowledge();
    await raise('normal');
    await raise('high-limit');
    // Three high limits and one return to normal. The replayed packet added no entry.
    expect(GetEventNotifications()).toHaveLength(4);
    expect(CountAwaitingAcknowledgement()).toBe(1);

    // After a restart it no longer knows the alarm, and raises it again.
    RaiseEvent(device, 'analog-input 1', 'high-limit');
    // The page's alarm and the one that the device now holds have different stamps, so this
    // attempt ends the waiting on our side. The alarm that is raised after it must still count as
    // new.
    await pressAcknowledge();
    expect(CountAwaitingAcknowledgement()).toBe(0);
    await raise('high-limit');
    expect(CountAwaitingAcknowledgement()).toBe(1);
});

test('an alarm whose number begins anew with a restart is a new one once the old one is acknowledged, and one that is sent again is not', async () => {
    const { client, device, pressAcknowledge } = await start();
    const raise = async (state: string, sequenceNumber: number) => {
        RaiseEvent(device, 'analog-input 1', state, { to, timestamp: { sequenceNumber }, quietAck: true });
        await client.run(2000);
        return client.page.activity.findLast(({ payload }) => JSON.stringify(payload).includes('EventNotificationRequest'))!;
    };
    const listed = () => GetEventNotifications().map(({ toState, repeats }) => `${toState} ${repeats}`);
    const first = await raise('low-limit', 1);
    await raise('high-limit', 2);
    // By another way, on which requests have numbers of their own.
    const packet = first.payload.BACnetPacket;
    // Only the invoke id differs from the first packet. State and sequence number are the same, so
    // it is a repeat in spite of the other number.
    const BACnetPacket = { ...packet, ConfirmedRequestPDU: { ...packet.ConfirmedRequestPDU, _invokeId: '99' } };
    RecordEventNotificationFromPacket({ ...first, payload: { BACnetPacket } });
    expect([listed(), CountAwaitingAcknowledgement()]).toEqual([['High limit 0', 'Low limit 1'], 1]);
    await pressAcknowledge();
    await raise('normal', 3);
    // Comes after the alarm was overtaken, the later one acknowledged and the state back to
    // normal. The old entry counts it, keeps its place at the end, and nothing waits again.
    RecordEventNotificationFromPacket(first);
    expect([listed(), CountAwaitingAcknowledgement()]).toEqual([['Normal 0', 'High limit 0', 'Low limit 2'], 0]);

    // Lets the numbers of requests begin anew, as after a restart. The next low limit then
    // resembles the very first one in its sequence number as well, and still has to be listed as
    // new.
    Object.assign(device['transactions'], { lastInvokeId: 0 });
    await client.run(15_000);
    await raise('low-limit', 1);
    expect([listed()[0], CountAwaitingAcknowledgement()]).toEqual(['Low limit 0', 1]);
    await raise('normal', 3);
    // The entries are low, high, normal, low and normal; the second normal has number 3 again and
    // yet gets its own row.
    expect([listed()[0], listed().length]).toEqual(['Normal 0', 5]);

    // The second of these has overtaken the first before the device restarts.
    for (const sequenceNumber of [4, 5]) await raise('high-limit', sequenceNumber);
    await client.run(15_000);
    // The device now holds number 4, whereas the page listed 4 and 5 earlier. If this were taken
    // for a repeat of the old number 4, the button would offer number 5 and the device would go on
    // waiting.
    await raise('high-limit', 4);
    await pressAcknowledge();
    expect(AwaitsAcknowledgement(device, 'analog-input 1')).toBe(false);
});

test('a clock that stands hides no alarm that comes again within a minute', async () => {
    const { client, device, key, acknowledge } = await start();
    const raise = async (state: string) => {
        // Time stamp and state are the same every time, and an unconfirmed notification has no
        // invoke id either. What came in between has to decide.
        RaiseEvent(device, 'analog-input 1', state, { to, timestamp: on(1, 0), unconfirmed: true, quietAck: true });
        await client.run(5000);
    };
    await raise('high-limit');
    await acknowledge(key, BuildAcknowledgeAlarmOverrides(GetEventNotifications()[0]!));
    for (const state of ['normal', 'high-limit', 'high-limit']) await raise(state);
    // The high limit after the normal is a new entry although 15 seconds at most lie between it
    // and the first. Its immediate successor has nothing in between and counts as its repeat.
    expect(GetEventNotifications().map(({ repeats }) => repeats)).toEqual([1, 0, 0]);
    expect(CountAwaitingAcknowledgement()).toBe(1);
});

test('an alarm that is sent to two processes here is listed once for each, however often it comes', async () => {
    const { client, device } = await start();
    // The two processes take turns, so an alarm's repeat is never the directly preceding arrival.
    // Comparing with the latest entry alone would list four.
    for (const processIdentifier of [1, 2, 1, 2]) {
        RaiseEvent(device, 'analog-input 1', 'high-limit', { to, timestamp: on(1, 0), processIdentifier });
        await client.run(2000);
    }
    expect(GetEventNotifications().map(({ repeats }) => repeats)).toEqual([1, 1]);
});

test('an alarm that another device has passed on waits until its own has accepted the acknowledgement', async () => {
    const { client, device, key, deviceTree, pressAcknowledge } = await start();
    const through = client.site.device(8);
    RaiseEvent(device, 'analog-input 1', 'high-limit', { to, through, quietAck: true });
    // One of the forwarder's own, which has no part in it.
    RaiseEvent(through, 'analog-input 2', 'high-limit', { to });
    await client.run();
    // The forwarder can no longer be mistaken for the owner: it has no such sensor that an
    // acknowledgement could reach.
    through.remove('analog-input 1');
    // Which has the commands window say that another device answers there.
    expect(await pressAcknowledge()).toBe(client.keyOf(8).replace(/8$/, '7'));
    expect(CountAwaitingAcknowledgement()).toBe(2);

    // Only now can the page look up where device 7 is. Before that it had nothing but the
    // forwarder's address.
    for (const instance of [7, 8]) deviceTree.InsertDevice(client.keyOf(instance), instance);
    expect(await pressAcknowledge()).toBe(key);
    expect(AwaitsAcknowledgement(device, 'analog-input 1')).toBe(false);
    // The top row is the forwarder's own alarm at sensor 2, which must not be settled along with
    // the other.
    expect(GetEventNotifications().map(({ acknowledgement }) => acknowledgement === 'given')).toEqual([false, true]);
});

// The numbers are positions in `devices`: whose alarm it is, who sends it, and who falls silent.
// In the first two cases two devices share instance 7 and the tree knows only the one that has
// raised nothing.
test.each([
    ['that the tree lacks, beside its twin', [7, 7], 1, 1, undefined],
    ['that has moved, and is silent at the address in the tree', [7, 7], 1, 1, 0],
    ['whose notifications are passed on by another', [7, 8], 0, 1, undefined],
    ['whose notifications leave from where nobody answers', [7, 8], 0, 1, 1],
])('the alarm of a device %s is acknowledged there and nowhere else', async (_, instances, by, through, silent) => {
    const { client, key, deviceTree, pressAcknowledge } = await start({}, instances);
    const { devices } = client.site;
    deviceTree.InsertDevice(key, 7);
    RaiseEvent(devices[by]!, 'analog-input 1', 'high-limit', { to, through: devices[through]!, unconfirmed: true });
    // Compared with undefined because 0 is a valid position. The event has been sent by now, so
    // the silence concerns only what the page asks afterwards.
    if (silent !== undefined) devices[silent]!.traits.silent = true;
    await client.run();
    await pressAcknowledge();
    // Counts over the whole site, so a trial at a wrong device would be noticed even if that
    // device had refused it.
    expect(client.site.asked('acknowledgeAlarm')).toHaveLength(1);
    expect(AwaitsAcknowledgement(devices[by]!, 'analog-input 1')).toBe(false);
    expect(CountAwaitingAcknowledgement()).toBe(0);
    expect(client.notices()).toEqual([]);
});

test('an alarm that a busy device has passed on waits until its own device has the acknowledgement', async () => {
    const { client, key, deviceTree, pressAcknowledge } = await start({}, [7, 8]);
    const [own, forwarder] = client.site.devices;
    deviceTree.InsertDevice(key, 7);
    // Refuses whatever request mentions this property, wherever it stands in the request. The
    // forwarder is thus there but leaves the page's question open.
    forwarder!.traits.before = ({ request }) => {
        if (JSON.stringify(request).includes('"propertyIdentifier":112')) throw new Refusal('device', 'device-busy');
    };
    RaiseEvent(own!, 'analog-input 1', 'high-limit', { to, through: forwarder!, unconfirmed: true });
    await client.run();
    await pressAcknowledge();
    // With the question open, an acknowledgement isn't taken as settled. The same button works
    // once the forwarder answers.
    expect(CountAwaitingAcknowledgement()).toBe(1);
    forwarder!.traits.before = undefined;
    await pressAcknowledge();
    expect([CountAwaitingAcknowledgement(), AwaitsAcknowledgement(own!, 'analog-input 1')]).toEqual([0, false]);
});

test('an alarm is no repeat of the one that the known twin of its device has sent, and overtakes none', async () => {
    const { client, key, deviceTree, pressAcknowledge } = await start({}, [7, 7]);
    const [known, unknown] = client.site.devices;
    deviceTree.InsertDevice(key, 7);
    // Arrivals are known 1, unknown 1, known 2, unknown 2. Each second alarm overtakes the first
    // of its own device, so the two on top wait and the two below are overtaken.
    for (const sequenceNumber of [1, 2])
        for (const device of [known!, unknown!]) {
            RaiseEvent(device, 'analog-input 1', 'high-limit', { to, timestamp: { sequenceNumber } });
            await client.run(1000);
        }
    expect(GetEventNotifications().map(({ acknowledgement }) => acknowledgement)).toEqual([
        'awaited',
        'awaited',
        'overtaken',
        'overtaken',
    ]);
    // The latest row belongs to the device that the tree doesn't know. Only that one may receive
    // the acknowledgement, although the tree offers a device of the same instance.
    await pressAcknowledge();
    expect([known!, unknown!].map(device => AwaitsAcknowledgement(device, 'analog-input 1'))).toEqual([true, false]);
    expect(CountAwaitingAcknowledgement()).toBe(1);
});

test('an alarm that comes by a forwarder too is one, however often it comes', async () => {
    const { client, device, key, deviceTree } = await start();
    deviceTree.InsertDevice(key, 7);
    // Twice by the forwarder and once directly. The sender changes but the origin doesn't, which
    // makes one entry with two repeats.
    for (const through of [client.site.device(8), client.site.device(8), device]) {
        RaiseEvent(device, 'analog-input 1', 'high-limit', { to, through, timestamp: { sequenceNumber: 1 } });
        await client.run(1000);
    }
    expect(GetEventNotifications().map(({ repeats }) => repeats)).toEqual([2]);
});

test('an alarm of a device that has moved is not acknowledged at whoever has its old address now', async () => {
    const { client, device, key, deviceTree } = await start();
    const formerKey = client.keyOf(8).replace(/8$/, '7');
    deviceTree.InsertDevice(formerKey, 7);
    // The health store notes that another device answers at the old address. The tree still leads
    // there, so this mark is what has to keep the alarm away from it.
    useDeviceHealthStore().recordReplaced(formerKey);
    RaiseEvent(device, 'analog-input 1', 'high-limit', { to });
    await client.run();
    expect(NotifierKeyOf(GetEventNotifications()[0]!)).toBe(key);
});

test('an alarm whose device has left its address to another since the last poll is acknowledged where the device is now', async () => {
    const { client, device, key, deviceTree, pressAcknowledge } = await start();
    const formerKey = client.keyOf(8).replace(/8$/, '7');
    useDeviceHealthStore().recordReturn(formerKey);
    // Everything points to the wrong place: the sender's address is the one that device 7 had
    // before, and the last known poll found it in order there.
    RaiseEvent(device, 'analog-input 1', 'high-limit', { to, through: client.site.device(8) });
    await client.run();
    // The old path is inserted first, so taking the first entry with a matching instance would go
    // wrong.
    for (const path of [formerKey, key]) deviceTree.InsertDevice(path, 7);
    expect(await pressAcknowledge()).toBe(key);
    expect(AwaitsAcknowledgement(device, 'analog-input 1')).toBe(false);
});

test('a device keeps its good mark while it is asked before an acknowledgement', async () => {
    const { client, device, key, deviceTree, pressAcknowledge } = await start();
    const health = useDeviceHealthStore();
    deviceTree.InsertDevice(key, 7);
    health.recordSuccess(key, 0);
    RaiseEvent(device, 'analog-input 1', 'high-limit', { to });
    await client.run();
    const states = new Set<string>();
    // With `flush: 'sync'` the callback runs at every change. A mark that is lost and regained
    // within one tick would otherwise go unseen. The set must hold 'good' and not be empty, so it
    // also shows that the record was renewed.
    onTestFinished(
        watch(
            () => health.getRecord(key),
            ({ state }) => states.add(state),
            { flush: 'sync' },
        ),
    );
    await pressAcknowledge();
    expect([...states]).toEqual(['good']);
});

test.each([
    ['events', false],
    ["one object's alarms", true],
])('a flood of %s pushes out no alarm that waits', async (_, ackRequired) => {
    const { client, device } = await start();
    const raise = (id: string, sequenceNumber: number, ackRequired: boolean) =>
        RaiseEvent(device, id, 'high-limit', { to, unconfirmed: true, timestamp: { sequenceNumber }, ackRequired });
    for (const [index, { id }] of sensors.entries()) raise(id, index, true);
    // Adds 517 to the three alarms, 20 more than the limit of 500. The three are the oldest
    // entries and would be the first to go if age alone decided.
    for (let number = 3; number < 520; number++) raise('analog-input 1', number, ackRequired);
    await client.run(2000);
    expect(GetEventNotifications()).toHaveLength(500);
    // In the case with alarms, each of sensor 1 overtakes the one before it, so that sensor too is
    // left with a single waiting one.
    expect(
        GetEventNotifications()
            .filter(IsAwaitingAcknowledgement)
            .map(({ objectInstance }) => objectInstance)
            .sort(),
    ).toEqual([1, 2, 3]);
});

test.each([
    ['events', false],
    ['alarms', true],
])("a point's flood of %s pushes out its own only, though the alarms of others are acknowledged", async (_, ackRequired) => {
    const { client, device } = await start();
    // The options are spread last so that a case can replace the defaults, such as the priority.
    const raise = (id: string, sequenceNumber: number, options: EventOptions) =>
        RaiseEvent(device, id, 'high-limit', { to, unconfirmed: true, timestamp: { sequenceNumber }, ...options });
    raise('analog-input 2', 0, { ackRequired: false, priority: 0 });
    raise('analog-input 3', 1, { ackRequired: false });
    raise('analog-input 3', 2, { ackRequired: false });
    for (let number = 3; number < 620; number++) raise('analog-input 1', number, { ackRequired });
    await client.run(2000);
    const listed = GetEventNotifications().map(({ objectInstance, timeStamp }) => [objectInstance, timeStamp.sequenceNumber]);
    // Of 620 entries 500 stay. The three of the other sensors are kept, which leaves 497 for
    // sensor 1, numbers 123 to 619. Its own older ones had to go, although those of the others are
    // older still and need no acknowledgement.
    expect([listed.length, listed[0], ...listed.slice(-4)]).toEqual([500, [1, 619], [1, 123], [3, 2], [3, 1], [2, 0]]);
});

test('a flood of alarms that all wait pushes out the oldest of the least urgent', async () => {
    const many = Array.from({ length: 503 }, (_, index) => Analog(`analog-input ${index + 1}`, `Sensor ${index}`, 35, 'percent'));
    const { client, device } = await start({ objects: many });
    // Smaller numbers are more urgent in BACnet. Sensor 1 has 0, sensor 3 has 200, and the rest
    // have 10.
    const priorityOf = [0, 10, 200, 10];
    for (const [index, { id }] of many.entries())
        RaiseEvent(device, id, 'high-limit', { to, unconfirmed: true, priority: priorityOf[index] ?? 10 });
    await client.run(2000);
    const listed = GetEventNotifications().map(({ objectInstance }) => objectInstance);
    // Three of 503 must go: first sensor 3 with priority 200, then the oldest with priority 10,
    // sensors 2 and 4. Sensor 1 is the oldest of all but the most urgent, so the list ends with 5
    // and 1.
    expect([listed.length, listed.slice(-2)]).toEqual([500, [5, 1]]);
});

test('rows keep their places while the pointer is over the list, whatever becomes of their alarms', async () => {
    const { client, device, open } = await start();
    const { view, rows, press } = open('EventNotifications');
    const raise = async (id: string, options: EventOptions = {}) => {
        RaiseEvent(device, id, 'high-limit', { to, unconfirmed: true, ...options });
        await client.run(10);
    };
    const objects = () => rows().map(row => /input \((\d)\)/.exec(row)?.[1]);
    for (const { id } of sensors) await raise(id);
    // Clicking the label of the current view switches to the alarms that wait. The events of the
    // flood below need no acknowledgement and so have no place in it.
    await press('Showing all');
    await view.find('table').trigger('pointerenter');
    await raise('analog-input 2'); // overtakes the one that is shown
    expect([objects(), rows()[1]]).toEqual([['3', '2', '1'], expect.stringContaining('No longer waiting')]);
    // 600 entries are more than the store keeps, so old ones are dropped there while the view
    // still shows its rows.
    for (let flood = 0; flood < 600; flood++)
        await raise('analog-input 3', { ackRequired: false, timestamp: { sequenceNumber: flood } });
    expect(objects()).toEqual(['3', '2', '1']);
    await view.find('table').trigger('pointerleave');
    // Without the pointer the list is sorted anew: the later alarm of sensor 2 is on top, and the
    // row that no longer waited has gone.
    expect(objects()).toEqual(['2', '3', '1']);
});

test('new alarms wait while the pointer is over the list', async () => {
    const { client, device, open } = await start();
    const { view, rows, button } = open('EventNotifications');
    // The pointer is there before the first row. An empty list has no places to keep, so the first
    // alarm appears at once and only the two after it are held back.
    await view.find('table').trigger('pointerenter');
    for (const { id } of sensors) {
        RaiseEvent(device, id, 'high-limit', { to });
        await client.run();
    }
    expect(rows()).toEqual([expect.stringContaining('analog input (1)')]);
    expect(button('2 new notifications: show')).toBeDefined();
    await view.find('table').trigger('pointerleave');
    expect(rows()).toHaveLength(3);
});

test('rows keep their places while a key has led to one of their buttons', async () => {
    const { client, device, open } = await start();
    const { view, rows, button } = open('EventNotifications');
    // An element takes focus only while it is part of the document, and `mount` by itself leaves
    // it detached.
    document.body.append(view.element);
    const raise = async (id: string) => {
        RaiseEvent(device, id, 'high-limit', { to });
        await client.run();
    };
    await raise('analog-input 1');
    button('Acknowledge…')!.element.focus();
    await raise('analog-input 2');
    expect(rows()).toEqual([expect.stringContaining('analog input (1)')]);
    // This button is in the dialog but not in a row, so the rows need no longer be held, and the
    // two later alarms can appear.
    button('Showing all')!.element.focus();
    await raise('analog-input 3');
    expect(rows()).toHaveLength(3);
});

test('active events are read page by page, and a refusal keeps what was read and never says that all is well', async () => {
    const { client, host, device, key, open } = await start({ eventsPerPage: 2 });
    // The path names an object, but the list is read for its whole device, as the three sensors
    // further down show.
    const events = open('EventInformation', `${key}/0/1`, { deviceName: 'AHU' });
    await events.settled();
    expect(events.view.text()).toContain('No active events');

    // Without `to` these reach the page only by being read. Three objects at two a page also make
    // it read a second page.
    for (const { id } of sensors)
        RaiseEvent(device, id, 'low-limit', { timestamp: { time: { hour: 7, minute: 5, second: 0, hundredths: 3 } } });
    // Sensor 1 is normal again but stays listed, since its low limit hasn't been acknowledged. The
    // return itself adds no fourth transition.
    RaiseEvent(device, 'analog-input 1', 'normal');
    await events.press('Read again');
    expect(events.view.text()).toContain('Device 7 "AHU" - 3 objects listed, 3 transitions not acknowledged');
    const opened: unknown[] = [];
    onTestFinished(emitter.on('commands:open', request => opened.push(request)));
    await events.press('Acknowledge…');
    const stamp = {
        eventTimeStampForm: 'time',
        eventTimeStampTime: '07:05:00',
        eventTimeStampHundredths: 3,
        reportedEventTimeStamp: { hour: 7, minute: 5, second: 0, hundredths: 3 },
    };
    // The sensor is back to normal, and the state to acknowledge is given as 2, the general
    // offnormal in BACnet. The stamp appears twice: as form fields, where hundredths have their
    // own, and as the device reported it.
    const parameterOverrides = { eventObjectType: 0, eventObjectInstance: 1, eventStateAcknowledged: 2, ...stamp };
    expect(opened).toEqual([{ path: key, commandName: 'SendAcknowledgeAlarm', parameterOverrides }]);

    // A device that begins anew with each page, and always has more.
    device.traits.before = asked => {
        if (asked.service === 'getEventInformation') delete asked.request.lastReceivedObjectIdentifier;
    };
    await events.press('Read again');
    expect(events.rows()).toHaveLength(2);
    expect(events.view.text()).toContain('Stopped after 2 pages; the device still reports more events.');

    // The first page has no last object and gets through; the second is refused. The two rows that
    // were read have to stay beside the message.
    device.traits.before = asked => {
        if (asked.service === 'getEventInformation' && asked.request.lastReceivedObjectIdentifier)
            throw new Refusal('device', 'other');
    };
    await events.press('Read again');
    expect(events.rows()).toHaveLength(2);
    expect(events.view.text()).toContain('The device answered with an error or reject');

    device.traits.silent = true;
    await events.press('Read again');
    await client.run();
    expect(events.view.text()).toMatch(/Timed out/);
    expect(events.view.text()).not.toContain("wasn't sent");
    expect(events.view.text()).not.toContain('No active events');

    // Not awaited yet: the device is still silent, and the result that is delivered by hand below
    // is to end this reading. It needs the id of the request, taken from the latest push to the
    // queue.
    const reading = events.press('Read again');
    const { action, parameters } = host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).at(-1)!;
    const unreadable = { ok: false, outcome: 'unreadable', reason: "Its reply couldn't be decoded." } as const;
    const result = { requestId: parameters._meta!.requestId!, ...unreadable, action, timeStamp: '' };
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result);
    await reading;
    expect(events.view.text()).toContain("Its reply couldn't be decoded.");
    expect(events.view.text()).not.toContain("wasn't sent");
});

test('active events show what a device without a set clock waits for, and call nothing "Never" that has happened', async () => {
    const { device, key, open, acknowledge } = await start();
    // Date and time are both unspecified. That alone can't tell a transition that has happened
    // from one that never did, so the first cell must say 'Time unknown' and the other two
    // 'Never'.
    RaiseEvent(device, 'analog-input 1', 'offnormal', { timestamp: { dateTime: { date: NO_DATE, ...NO_CLOCK } } });
    const events = open('EventInformation', key);
    await events.settled();
    const cells = () => events.view.findAll('tbody tr[aria-rowindex] > td').map(cell => cell.text());
    expect(cells().slice(2, 5)).toEqual([
        'Time unknownNot acknowledgedAcknowledge…Priority 50',
        'NeverPriority 50',
        'NeverPriority 50',
    ]);
    const opened: { path?: string; parameterOverrides?: Record<string, unknown> }[] = [];
    onTestFinished(emitter.on('commands:open', request => opened.push(request)));
    await events.press('Acknowledge…');
    // Uses what the page passed on, so the device has to accept its own unspecified stamp when it
    // comes back.
    await acknowledge(opened[0]!.path!, opened[0]!.parameterOverrides);
    expect(AwaitsAcknowledgement(device, 'analog-input 1')).toBe(false);
    await events.press('Read again');
    expect(cells()[2]).toBe('Time unknownAcknowledgedPriority 50');
});

/** The values that a viewer holds, newest first, by what it copies. */
async function copiedValues({ press }: { press(label: string): Promise<void> }): Promise<number[]> {
    // Buttons are found by how they begin, so part of the label is enough. The first line that is
    // copied is the header; the third column holds the value. The tests record value 60 as -60,
    // and the sign is turned back here.
    await press('Cop');
    return (await navigator.clipboard.readText())
        .split('\n')
        .slice(1)
        .map(line => -Number(line.split(',')[2]));
}
/**
 * `countdown(60, 3)` is 60, 59, 58. A gap, a repeat or a wrong order among copied values breaks
 * the equality.
 */
const countdown = (from: number, length: number) => Array.from({ length }, (_, step) => from - step);

test.each([
    ['between the pages', 1476, false],
    ['at every request', 1476, true],
    ['at every request, on a device whose replies are short', 480, true],
])('a full log that records %s is paged to its end without a gap or a repeat', async (_, maxApdu, isBusy) => {
    const { device, key, open } = await start({ maxApdu });
    let recorded = 0;
    // Counts up first and then stores the negative, so the n-th record holds -n and `recorded` is
    // the newest value.
    const record = () => RecordValue(device.object('trend-log 1'), -++recorded);
    while (recorded < 200) record();
    // The hook runs with each request that the device gets, so in the busy cases the log moves on
    // even between the requests for one page.
    if (isBusy) device.traits.before = record;

    const viewer = open('LogViewer', `${key}/20/1`, { recordCount: 12 });
    await viewer.settled();
    while (viewer.button('Load older records')) {
        // Three records push the three oldest out before each page. An offset that isn't corrected
        // for them would bring records again that are already shown.
        for (let more = 0; more < 3; more++) record();
        await viewer.press('Load older records');
    }
    const values = await copiedValues(viewer);
    expect(values).toEqual(countdown(values[0]!, values.length));
    expect(values[0]).toBeGreaterThanOrEqual(200);
    // The log holds 130 records, so its oldest is `recorded - 129`, 71 if 200 were recorded.
    // Reaching that or an older one means that the end was found.
    expect(values.at(-1)).toBeLessThanOrEqual(recorded - 129);

    device.traits.before = undefined;
    await viewer.press('Read newest');
    expect((await copiedValues(viewer))[0]).toBe(recorded);
});

test('a log that told its counts late, and records while it is counted, repeats no record', async () => {
    const { device, key, open } = await start();
    const log = device.object('trend-log 1');
    for (let value = 1; value <= 60; value++) RecordValue(log, -value);
    // Counts are properties, so the first page comes without them, and the viewer offers 'Load
    // more records' in place of the older ones.
    device.traits.before = ({ service }) => {
        if (service === 'readProperty') throw new Refusal('device', 'device-busy');
    };
    const viewer = open('LogViewer', `${key}/20/1`);
    await viewer.settled();
    device.traits.before = ({ request }) => {
        // One record is added just as the log's count is read. The count and the positions then
        // refer to different states, and record 61 has to appear once.
        if ('propertyIdentifier' in request && request.propertyIdentifier === 141) RecordValue(log, -61);
    };
    await viewer.press('Load more records');
    expect(await copiedValues(viewer)).toEqual(countdown(61, 61));
});

test.each([
    ['holds fewer', 100, true],
    ['has grown past the old one', 125, true],
    ['goes on with its old count', 125, false],
])('a log that was cleared and %s leads from the old records to none of the new', async (_, added, countsAnew) => {
    const { device, key, open } = await start();
    const log = device.object('trend-log 1');
    const from = new Date();
    // Record n is stamped n minutes after the start, so old and new records can be told apart by
    // their time even where the counts begin again.
    const record = (value: number) => RecordValue(log, -value, new Date(+from + value * 60_000));
    for (let value = 1; value <= 120; value++) record(value);
    const viewer = open('LogViewer', `${key}/20/1`);
    await viewer.settled();
    // Empties the log. In the first two cases the total goes back to 0 as well; in the third it
    // runs on from 120 to 245, so it gives no sign of the clearing.
    log.set('record-count', 0);
    if (countsAnew) log.set('total-record-count', 0);
    for (let value = 121; value <= 120 + added; value++) record(value);
    await viewer.press('Load older records');
    // The 50 records from 120 down to 71 remain as they were. The new ones fill the same positions
    // and must not be appended as if they were older.
    expect(await copiedValues(viewer)).toEqual(countdown(120, 50));
    expect(viewer.view.text()).toContain('The log no longer holds these records.');
    await viewer.press('Read newest');
    expect(await copiedValues(viewer)).toEqual(countdown(120 + added, 50));
});

test('a device with short replies, which sends the oldest of the records that were asked for, is read without a gap', async () => {
    // A reply of 480 bytes doesn't hold a full page, and this device then leaves out the newest of
    // the records. The viewer has to notice that and ask for the rest, or the list wouldn't begin
    // at 120.
    const { device, key, open } = await start({ maxApdu: 480, keepsOldestRecords: true });
    for (let value = 1; value <= 120; value++) RecordValue(device.object('trend-log 1'), -value);
    const viewer = open('LogViewer', `${key}/20/1`);
    await viewer.settled();
    expect((await copiedValues(viewer))[0]).toBe(120);
    while (viewer.button('Load older records')) await viewer.press('Load older records');
    expect(await copiedValues(viewer)).toEqual(countdown(120, 120));
});

// The difference between a device's sequence numbers and its total. Taking one for the other would
// ask for wrong records, and a small difference of 20 would still hit existing ones.
test.each([
    ['behind', -1000],
    ['a little ahead', 20],
    ['far ahead', 1000],
])('a log that records while it is read is shown though its sequence numbers are %s of its total', async (_, ahead) => {
    const { device, key, open } = await start({ sequenceNumbersAhead: ahead });
    let recorded = 0;
    const record = () => RecordValue(device.object('trend-log 1'), -++recorded);
    while (recorded < 60) record();
    device.traits.before = record;
    const viewer = open('LogViewer', `${key}/20/1`);
    await viewer.settled();
    await viewer.press('Load older records');
    const values = await copiedValues(viewer);
    expect(values).toEqual(countdown(values[0]!, values.length));
    // The log never reaches its 130 records here, so nothing falls out and the last value has to
    // be 1.
    expect([values[0]! >= 60, values.at(-1)]).toEqual([true, 1]);
});

test.each([7, 10])(
    'a full log that records at every %i. request is paged to its end, on a device with sequence numbers of its own',
    async every => {
        const { device, key, open } = await start({ sequenceNumbersAhead: 1000 });
        let [recorded, requests] = [0, 0];
        const record = () => RecordValue(device.object('trend-log 1'), -++recorded);
        while (recorded < 200) record();
        // With 7, a record is added at requests 7, 14 and so on. The interval makes the log move
        // at changing points of a page's reading. `void` keeps the result of the expression from
        // being returned to the device.
        device.traits.before = () => void (++requests % every === 0 && record());
        const viewer = open('LogViewer', `${key}/20/1`);
        await viewer.settled();
        while (viewer.button('Load older records')) await viewer.press('Load older records');
        const values = await copiedValues(viewer);
        expect(values).toEqual(countdown(values[0]!, values.length));
    },
);

test('a log whose clock was set back between two pages is read to its end', async () => {
    const { device, key, open } = await start();
    const from = Date.now();
    // Records 1 to 20 carry an extra hour. Number 21 is therefore stamped almost an hour before
    // number 20, and with 50 records to a page the break lies exactly between the first page, 70
    // to 21, and the second.
    for (let value = 1; value <= 70; value++)
        RecordValue(device.object('trend-log 1'), -value, new Date(from + value * 1000 + (value > 20 ? 0 : 3_600_000)));
    const viewer = open('LogViewer', `${key}/20/1`);
    await viewer.settled();
    await viewer.press('Load older records');
    expect(await copiedValues(viewer)).toEqual(countdown(70, 70));
});

test('a log that records at every request is shown though its device knows no sequence numbers', async () => {
    const { device, key, open } = await start();
    for (let value = 1; value <= 60; value++) RecordValue(device.object('trend-log 1'), -value);
    let recorded = 60;
    device.traits.before = ({ service, request }) => {
        // Records before it refuses, so even the vain requests by sequence number move the log on.
        // The viewer must find another way to a page without a gap.
        RecordValue(device.object('trend-log 1'), -++recorded);
        if (service === 'readRange' && request.range && 'bySequenceNumber' in request.range)
            throw new Refusal('services', 'parameter-out-of-range');
    };
    const viewer = open('LogViewer', `${key}/20/1`);
    await viewer.settled();
    const values = await copiedValues(viewer);
    expect(values).toEqual(countdown(values[0]!, 50));
    expect(viewer.view.text()).not.toContain("couldn't be read");
});

test('a device that can send only a few records at a time is asked for fewer', async () => {
    const { device, key, open } = await start();
    for (let value = 1; value <= 30; value++) RecordValue(device.object('trend-log 1'), -value);
    device.traits.before = ({ service, request }) => {
        // A negative count asks for records back from a position. More than 12 at once makes the
        // device abort, so the viewer has to go down until a request fits.
        if (service === 'readRange' && request.range && 'byPosition' in request.range && request.range.byPosition.count < -12)
            throw Breakdown.abort('segmentation-not-supported');
    };
    const drawers: unknown[] = [];
    onTestFinished(emitter.on('notifications:openDrawer', request => drawers.push(request)));
    const viewer = open('LogViewer', `${key}/20/1`);
    await viewer.settled();
    while (viewer.button('Load older records')) await viewer.press('Load older records');
    expect(await copiedValues(viewer)).toEqual(countdown(30, 30));
    // The trials that were aborted are part of the search for a fitting size, so none may open the
    // notification drawer.
    expect(drawers).toEqual([]);
});

test('a log that was cleared is read as it is now, and a page that failed is offered again', async () => {
    const { device, key, open } = await start();
    const log = device.object('trend-log 1');
    for (let value = 1; value <= 70; value++) RecordValue(log, -value);
    const viewer = open('LogViewer', `${key}/20/1`);
    await viewer.settled();
    // The three presses fail at the records, then at the counts, and then succeed. Each needs the
    // button again, so a failure must leave it in place, and no attempt may lose or repeat any of
    // the 70.
    device.traits.without = ['readRange'];
    await viewer.press('Load older records');
    expect(viewer.view.text()).toContain("The log couldn't be read");
    device.traits.without = [];
    device.traits.before = ({ service }) => {
        if (service === 'readProperty') throw new Refusal('device', 'device-busy');
    };
    await viewer.press('Load older records');
    expect(viewer.view.text()).toContain("didn't say how far it has moved");
    device.traits.before = undefined;
    await viewer.press('Load older records');
    expect(await copiedValues(viewer)).toEqual(countdown(70, 70));

    // Reading the newest starts afresh: the 70 records that were shown are gone from the log and
    // must go from the view. The one recorded next counts as 1 and not as 71.
    log.set('record-count', 0);
    await viewer.press('Read newest');
    expect(viewer.view.text()).toContain('The log holds no records.');
    RecordValue(log, -71);
    await viewer.press('Read newest');
    expect(viewer.view.text()).toContain('1 record in the log, 1 shown');
});
