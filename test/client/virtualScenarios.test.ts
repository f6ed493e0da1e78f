/*
 * These tests run simulated devices, built from templates or object by object, and check them from
 * outside, as a peer on the network sees them. A shared start function sets up client, peer and
 * device 1200 under a controlled clock and returns helpers that read values and collect event
 * transitions. Tests advance the time with the client's run and then compare, so the expected
 * values depend on the starting moment and on how long each step ran. The later tests also change
 * things midway, by writing as a peer or by altering a site device.
 */
import { expect, it, vi } from 'vitest';
import { CREATABLE_OBJECT_TYPES, DEVICE_TEMPLATES } from '../../src/BACnetClient/hosted/objects/DeviceTemplates';
import { BodyOf, ServiceOf, TextOf } from '../../src/Common/Packet';
import type { DeviceDescription } from '../site';
import { Analog } from '../site';
import { any, ValueOctets } from '../Packets';
import { judge } from '../../src/Platform/BACnetStack/testing/Judge';
import { StartTestClient } from '.';
import { PeerOf, VirtualDevicesOf } from './VirtualDevices';

/**
 * Months count from 0, so this is 5 January, in local time. The schedules in the heating test
 * depend on both the weekday and the hour.
 */
const MONDAY_AT_TEN = new Date(2026, 0, 5, 10);
const MINUTE = 60_000;

async function start(template: string, devices?: DeviceDescription[]) {
    const client = await StartTestClient(devices);
    vi.setSystemTime(MONDAY_AT_TEN);
    const virtual = VirtualDevicesOf(client);
    // The network is looked up when the function is called, not here, where the device has not
    // been added yet.
    const peer = PeerOf(client, () => virtual.state().simulation.networkInStack!);
    const id = await virtual.add(1200, template);
    await client.run(1000);
    return {
        client,
        virtual,
        peer,
        id,
        /** The values of these objects, such as "analog-input 1", as a peer reads them. */
        async read(...objects: string[]) {
            // Objects are read one after the other and the values keep the order of the arguments.
            // A name that the device doesn't have makes the destructuring throw.
            const values: unknown[] = [];
            for (const object of objects) {
                const { objectTypeValue: type, objectInstance: instance } = virtual
                    .device(1200)
                    .objects.find(({ objectType, objectInstance }) => `${objectType} ${objectInstance}` === object)!;
                const request = { objectIdentifier: { type: type!, instance }, propertyIdentifier: 85 };
                const answer = JSON.stringify(await peer.ask(1200, 'readProperty', request));
                // The greedy match takes the last _value after PropertyValue, quoted or not, so
                // "22.0" becomes 22. An error or a missing answer gives NaN, which equals no
                // expected number.
                values.push(Number(/"PropertyValue".*"_value":"?([^",}]+)/.exec(answer)?.[1]));
            }
            return values;
        },
        /** The transitions that our own device has been told of in that time: "eventEnrollment, 1: normal > highLimit". */
        async transitions(ms: number) {
            // Notifications from before the call are dropped, so each call reports its own stretch
            // of time.
            client.page.activity.length = 0;
            await client.run(ms);
            return client.page.activity
                .filter(
                    ({ direction, payload }) =>
                        direction === 'inbound' && /EventNotif/i.test(ServiceOf(payload.BACnetPacket) ?? ''),
                )
                .map(({ payload }) => {
                    const { node } = BodyOf(payload.BACnetPacket)!;
                    const text = (name: string) => TextOf(node, name);
                    return `${text('EventObjectIdentifier')}: ${text('FromState')} > ${text('ToState')}`;
                });
        },
    };
}

/** The properties that a peer is refused when it asks for all. */
async function unreadable({ virtual, peer }: Awaited<ReturnType<typeof start>>) {
    // Entries read like "analog-input 1: name", so a failed comparison with the empty list shows
    // which object refused what.
    const refused: string[] = [];
    for (const { objectType, objectTypeValue: type, objectInstance: instance } of virtual.device(1200).objects) {
        const listOfPropertyReferences = [{ propertyIdentifier: 8 }];
        const request = [{ objectIdentifier: { type: type!, instance }, listOfPropertyReferences }];
        // JSON.stringify gives undefined when there was no answer at all; the word then stands in
        // for it and is reported below.
        const answer = JSON.stringify(await peer.ask(1200, 'readPropertyMultiple', request)) ?? 'nothing';
        const names = [...answer.matchAll(/"_text":"(\w+)","_value":"\d+"},"PropertyAccessError"/g)].map(([, name]) => name);
        // An answer without a single value is reported whole. Otherwise a rejected request, which
        // names no refused property, would look like success.
        if (!answer.includes('PropertyValue')) names.push(answer);
        // A log is read with ReadRange.
        const unexpected = names.filter(name => !(name === 'logBuffer' && objectType.includes('-log')));
        refused.push(...unexpected.map(name => `${objectType} ${instance}: ${name}`));
    }
    return refused;
}

// Each template becomes a test of its own, so one that fails doesn't hide the others.
it.each(DEVICE_TEMPLATES.map(({ key }) => key))('every property of "%s" can be read', async template => {
    const rig = await start(template);
    expect(await unreadable(rig)).toEqual([]);
    expect(rig.client.logged()).toEqual([]);
});

it('an object of every type can be added with nothing but its type, and read whole', async () => {
    const rig = await start('empty');
    // Puts notification-class first, so that it exists when the other types are added; the rest
    // keep their order because the sort is stable.
    const types = Object.keys(CREATABLE_OBJECT_TYPES).toSorted(
        (one, other) => Number(other === 'notification-class') - Number(one === 'notification-class'),
    );
    for (const objectType of types) {
        // The judge can't find an empty value among its lines.
        const options = objectType === 'octetstring-value' ? { presentValue: '0A0B' } : {};
        const result = await rig.virtual.result({ action: 'addObject', id: rig.id, objectType, ...options });
        // A soft expectation lets the loop go on, so one run names every type that can't be added.
        expect.soft(result, objectType).toMatchObject({ ok: true });
    }
    // The empty template brings no objects of its own, so the count must match the added types
    // exactly.
    expect(rig.virtual.device(1200).objects).toHaveLength(types.length);
    // From here on the adapter collects the frames of the full read, which are then handed to the
    // judge.
    rig.client.adapter.sent.length = 0;
    expect(await unreadable(rig)).toEqual([]);
    const answers = rig.client.adapter.sent.map(({ frame }) => ({ networkType: 0 as const, octets: Buffer.from(frame) }));
    // With no frames the judge would have nothing to object to, and the next check would pass
    // without proving anything.
    expect(answers.length).toBeGreaterThanOrEqual(types.length);
    expect(judge(answers).flat()).toEqual([]);
    expect(rig.client.logged()).toEqual([]);
});

it('a room that swings through its limits and a door that opens are told to our own device', async () => {
    const { transitions } = await start('alarms-and-events');
    const told = await transitions(2 * MINUTE);
    // Notifications of the door are mixed in with those of the room, so the room's are picked out
    // and cut down to the transition.
    const room = told.filter(each => each.startsWith('eventEnrollment, 1')).map(each => each.split(': ')[1]);
    const cycle = ['normal > highLimit', 'highLimit > normal', 'normal > lowLimit', 'lowLimit > normal'];
    // Two full swings in two minutes, each starting towards the high limit: eight transitions in
    // this order.
    expect(room).toEqual([...cycle, ...cycle]);
    // Only the openings are counted; the returns to normal are left out.
    expect(told.filter(each => each === 'eventEnrollment, 2: normal > offnormal')).toHaveLength(4);
});

it('a meter raises its alarm with each peak and keeps the average of its demand', async () => {
    const { transitions, peer } = await start('utility-meter');
    // Two peaks fall within the two minutes, and each raises the alarm and clears it again. This
    // run also supplies the samples for the reads below, so it has to come first.
    expect(await transitions(2 * MINUTE)).toEqual(
        ['normal > highLimit', 'highLimit > normal', 'normal > highLimit', 'highLimit > normal'].map(
            each => `eventEnrollment, 1: ${each}`,
        ),
    );
    const read = async (propertyIdentifier: number) =>
        JSON.stringify(await peer.ask(1200, 'readProperty', { objectIdentifier: { type: 18, instance: 1 }, propertyIdentifier }));
    expect(await read(136)).toContain('"36.0"');
    expect(await read(125)).toContain('"60.0"');
    expect(await read(135)).toContain('"108.0"');
});

it('a heated room follows its schedules, its event day and a hand, and tells when the window cools it down', async () => {
    const { client, peer, read, transitions } = await start('hvac-control');
    const room = ['analog-value 1', 'multi-state-value 1', 'binary-output 1', 'binary-input 1'];
    await client.run(2000);
    // The event day is in force at the start: the room is set to 22 instead of the 21 that shows
    // once the calendar is emptied.
    expect(await read(...room)).toEqual([22, 2, 1, 1]);
    expect(await transitions(5 * MINUTE)).toEqual([
        'eventEnrollment, 1: normal > lowLimit',
        'eventEnrollment, 1: lowLimit > normal',
    ]);

    // Every write goes to instance 1 of the given type. Without a priority the field stays
    // undefined.
    const write = (type: number, propertyIdentifier: number, propertyValue: Uint8Array, priority?: number) =>
        peer.ask(1200, 'writeProperty', { objectIdentifier: { type, instance: 1 }, propertyIdentifier, propertyValue, priority });
    // An empty date list ends the event day, and the ordinary schedule takes over with 21.
    expect(await write(6, 23, ValueOctets('calendar', 'date-list', []))).toBe('simpleAck');
    await client.run(2000);
    expect(await read(...room)).toEqual([21, 2, 1, 1]);
    // The write by hand at priority 8 outranks the schedule until it is released with null.
    expect(await write(2, 85, any(4, 25), 8)).toBe('simpleAck');
    // Half a minute before seven in the evening, so the minute that follows crosses the hour and
    // the schedule switches.
    vi.setSystemTime(new Date(2026, 0, 5, 18, 59, 30));
    await client.run(MINUTE);
    // The mode and the outputs have followed the evening switch, while the value written by hand
    // still stands at 25.
    expect(await read(...room)).toEqual([25, 1, 0, 0]);
    expect(await write(2, 85, any(0, null), 8)).toBe('simpleAck');
    // Read without running the client in between: once the hand lets go, the schedule's evening
    // value of 18 shows at once.
    expect(await read(...room)).toEqual([18, 1, 0, 0]);
});

it('a follower holds its value while its source is silent, and says so', async () => {
    const source = { instance: 7, objects: [Analog('analog-input 1', 'Temp', 20, 'percent')] };
    const { client, virtual, id, read } = await start('empty', [source]);
    // The follower multiplies by the scale, so the source's 20 must read as 40.
    const parameters = { source: { networkKey: client.keyOf(7), objectType: 'analog-input', objectInstance: 1 }, scale: 2 };
    const simulation = { algorithm: 'follow', parameters };
    await virtual.request({ action: 'addObject', id, objectType: 'analog-value', objectInstance: 1, simulation });
    // A function, so that each check sees the current state. The follower is the first object
    // because the device started empty.
    const status = () => virtual.device(1200).objects[0]!.followSources;
    await client.run(3000);
    expect(await read('analog-value 1')).toEqual([40]);
    const device = client.site.device(7);
    device.traits.silent = true;
    // The source changes while it is silent. A follower that still got through to it would show
    // 60, so the 40 below proves that the value is held.
    device.object('analog-input 1').set('present-value', 30);
    await client.run(2 * MINUTE);
    expect(await read('analog-value 1')).toEqual([40]);
    expect(status()).toMatchObject([{ state: 'stale', text: expect.stringMatching(/The value is held\.$/) as string }]);
    device.traits.silent = false;
    await client.run(MINUTE);
    // Once the source answers again, the value set during the silence arrives: 30 times 2.
    expect(await read('analog-value 1')).toEqual([60]);
    expect(status()).toMatchObject([{ state: 'ok' }]);
});
