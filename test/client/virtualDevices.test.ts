/*
 * Exercises the devices that the client itself hosts from two sides: as the user edits them,
 * through requests to the client, and as a peer on the network reads and writes them. Most tests
 * build a fresh client with start, change something on one side and look for the effect on the
 * other, in the state told to windows or in the saved file. Time passes only when a test runs the
 * client's clock, so a wait has to stand between a change and a check that depends on it. An
 * instance that has left the network can't be taken again in the same run, which is why tests that
 * restart a device stop it, give it a new instance and then start it. Later groups cover backup
 * and restore, objects that follow a value on the network, and a client that has no instance yet.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { BrindorConfiguration } from '../../src/BACnetClient/config/BrindorConfiguration';
import type { BrindorConfigurationData } from '../../src/BACnetClient/config/ConfigurationFile';
import { ANSWER_TIME_MS } from '../../src/BACnetClient/hosted/virtual/OwnNumbers';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import type { GroupStructure, NotificationClassStructure } from '../../src/Common/Records/ObjectStructures';
import { BooleanOf, HexOf, ServiceOf, type PacketNode } from '../../src/Common/Packet';
import { OBJECT_TYPE, PROPERTY } from '../../src/Enumerations/Identifiers';
import { any, utf8, ValueOctets } from '../Packets';
import { CreateTestClient, OWN_INSTANCE, StartTestClient, type TestClient } from '.';
import { StartProcedureBench } from './Procedures';
import { PeerOf, virtualKey, VirtualDevicesOf } from './VirtualDevices';

/**
 * Milliseconds of test time to let pass after a change before the saved file or the state is
 * looked at.
 */
const SAVED = 1000;
/** Nobody else has answered to its instance. */
const CLAIMED = ANSWER_TIME_MS + 100;

/**
 * The peer gets its network through a function, because no virtual device exists yet when this
 * runs. The network is looked up when the peer needs it, so a test adds a device first.
 */
async function start() {
    const client = await StartTestClient([{ instance: 7 }]);
    const virtual = VirtualDevicesOf(client);
    const peer = PeerOf(client, () => virtual.state().simulation.networkInStack!);
    return { client, virtual, peer, saved: () => savedBy(client) };
}

/**
 * The file is read from disk again on each call, so the result is as old as the last save. Let
 * SAVED pass after a change before calling this.
 */
function savedBy(client: TestClient): BrindorConfigurationData {
    return JSON.parse(readFileSync(client.configurationPath, 'utf8')) as BrindorConfigurationData;
}

const object = (type: number, instance: number) => ({ type, instance });
/**
 * The result is spread into larger requests, which add propertyValue and, for commands, a
 * priority. It addresses the property as a whole, without an array index.
 */
const property = (type: number, instance: number, propertyIdentifier: number) => ({
    objectIdentifier: object(type, instance),
    propertyIdentifier,
});
const { CALENDAR, ANALOG_VALUE, DEVICE, TREND_LOG, EVENT_LOG, NOTIFICATION_CLASS } = OBJECT_TYPE;
const { ANALOG_INPUT, ANALOG_OUTPUT, CHANNEL, SCHEDULE, GROUP, NETWORK_PORT } = OBJECT_TYPE;
const { FILE, LIFE_SAFETY_POINT, AVERAGING, AUDIT_LOG } = OBJECT_TYPE;
const { WEEKLY_SCHEDULE, SCHEDULE_DEFAULT, PRESENT_VALUE, DATE_LIST, OBJECT_NAME, UNITS, DESCRIPTION } = PROPERTY;
const { ENABLE: LOG_ENABLE, RECORD_COUNT, RECIPIENT_LIST, LIST_OF_GROUP_MEMBERS: MEMBERS } = PROPERTY;
const { MODE, WINDOW_INTERVAL, WINDOW_SAMPLES, BACKUP_FAILURE_TIMEOUT } = PROPERTY;

describe('the life of a virtual device', () => {
    it('is added, renumbered, stopped and removed, and an instance that has left the network stays out of use', async () => {
        const { virtual, client } = await start();
        const id = await virtual.add(1200);
        expect(virtual.state().hostedDevices).toMatchObject([
            { instance: OWN_INSTANCE },
            { instance: 1200, role: 'virtual', parentInstance: OWN_INSTANCE, id },
        ]);
        // The instance arrives as typed text. The blanks are ignored, so this is 1200 again and is
        // refused as taken.
        expect(await virtual.result({ action: 'add', instance: ' 1200 ' })).toMatchObject({
            ok: false,
            error: expect.any(String),
        });
        expect(await virtual.result({ action: 'add', instance: OWN_INSTANCE })).toMatchObject({ ok: false });

        // The name is trimmed on the way in, as the next check shows. Index 1 is the virtual
        // device, since our own device comes first in the list.
        expect(await virtual.result({ action: 'update', id, instance: 1201, name: ' Boiler ' })).toMatchObject({ ok: true });
        expect(virtual.state().hostedDevices[1]).toMatchObject({ instance: 1201, name: 'Boiler' });
        await client.run(SAVED);
        // The array is emptied in place, so it holds only what is told from the refused update
        // onwards.
        client.messages.length = 0;
        // The device left 1200 a moment ago by becoming 1201, so it can't go back. The refusal
        // covers the whole request: neither the name X nor the password may be kept.
        const refused = await virtual.result({ action: 'update', id, instance: 1200, name: 'X', password: 'secret' });
        expect(refused).toMatchObject({ ok: false, error: expect.stringContaining('1200') });
        expect(virtual.device(1201)).toMatchObject({ name: 'Boiler', hasPassword: false, status: 'running' });

        // Stopping takes 1201 off the network as well, so starting again under the same number is
        // refused and the device waits for a restart of the program.
        await virtual.request({ action: 'stop', id });
        expect(await virtual.result({ action: 'start', id })).toMatchObject({ ok: false });
        expect(virtual.device(1201).status).toBe('restart-required');
        // A number that has not been used in this run is the way out: 1202 brings the device back
        // to running without a separate start request.
        expect(await virtual.result({ action: 'update', id, instance: 1202 })).toMatchObject({ ok: true });
        expect(virtual.device(1202).status).toBe('running');
        expect(await virtual.result({ action: 'remove', id })).toEqual({ requestId: expect.any(String), ok: true });
        expect(virtual.state().simulation.devices).toEqual([]);
        expect(client.logged()).toEqual([]);
    });

    it('is never named as one of its objects, and keeps its number in a name that it was given', async () => {
        const { virtual } = await start();
        const id = await virtual.add(1200);
        await virtual.request({ action: 'addObject', id, objectType: 'analog-value', name: 'Fan' });
        // The fields come after the action and id, so each call below gives only what it changes.
        const update = (fields: object) => virtual.result({ action: 'update', id, ...fields });
        const taken = { ok: false, error: 'Another object on this device is already named "Fan".' };
        // The comparison is made after trimming, so the blanks around Fan don't get past it.
        expect(await update({ name: ' Fan ' })).toMatchObject(taken);
        // Here the clash is within the new device: its template brings an object with this name,
        // so the device is refused before it exists.
        const named = { action: 'add', instance: 1300, template: 'alarms-and-events', name: 'Room temperature' } as const;
        expect(await virtual.result(named)).toMatchObject({ ok: false, error: expect.stringContaining('already named') });

        // The name sent along still holds the old number 1200. It has the form of a default name,
        // so the number in it follows to 1201.
        await update({ instance: 1201, name: 'Empty device 1200' });
        expect(virtual.device(1201).name).toBe('Empty device 1201');
        // This name is the user's own, and its 1201 is not taken for the device's instance. It
        // stays the same through 1202 and 1203, even though the device was 1201 when the name was
        // given.
        await update({ instance: 1202, name: 'Room 1201' });
        await update({ instance: 1203, name: 'Room 1201' });
        expect(virtual.device(1203).name).toBe('Room 1201');
    });

    it('is followed by the alarms that go to it when it is renumbered, and keeps what it names when that is refused', async () => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200);
        const other = await virtual.add(1300);
        const type = { objectType: 'notification-class', objectInstance: 1 };
        const { objectTypes } = await virtual.result({ action: 'describeObjectTypes' });
        // The described default structure supplies the fields that the test doesn't care about, so
        // only the recipients need to be replaced.
        const structure = objectTypes!.types['notification-class']!.structure!;
        const wholeDay = { validDays: '1111111', from: { hour: 0, minute: 0 }, to: { hour: 23, minute: 59 } };
        const to = (...instances: number[]) => ({
            ...type,
            structure: { ...structure, recipients: instances.map(deviceInstance => ({ ...wholeDay, deviceInstance })) },
        });
        // The second device sends its alarms to 1200 and to 9. When the first becomes 1201, only
        // the matching entry may change, which gives 1201 and 9.
        await virtual.request({ action: 'addObject', id: other, ...to(1200, 9) });
        await virtual.request({ action: 'update', id, instance: 1201 });
        const recipients = (instance: number) =>
            (virtual.device(instance).objects[0]!.structure as NotificationClassStructure).recipients.map(
                ({ deviceInstance }) => deviceInstance,
            );
        expect(recipients(1300)).toEqual([1201, 9]);
        // The saved list alone would not be enough: the object on the network has to name the new
        // instance too, since alarms are sent from there.
        const served = await peer.ask(1300, 'readProperty', property(NOTIFICATION_CLASS, 1, RECIPIENT_LIST));
        expect(JSON.stringify(served)).toContain('1201');

        // The device names both its former number and its present one. Going back to 1200 is
        // refused, and the list has to stay 1200, 1201; if it were rewritten before the refusal,
        // it would hold 1200 twice.
        await virtual.request({ action: 'addObject', id, ...to(1200, 1201) });
        expect(await virtual.result({ action: 'update', id, instance: 1200 })).toMatchObject({ ok: false });
        expect(recipients(1201)).toEqual([1200, 1201]);

        // Instance 7 is also that of the device on the site. A recipient 7 may mean that one, so
        // renumbering the virtual 7 to 1207 leaves the entry as it is.
        const likeAnother = await virtual.add(7);
        peer.tell('whoIs', {});
        await client.run(500);
        await virtual.request({ action: 'updateObject', id: other, ...to(7, 1201) });
        await virtual.request({ action: 'update', id: likeAnother, instance: 1207 });
        expect(recipients(1300)).toEqual([7, 1201]);
    });

    it('is edited and backed up as ever in a run in which it is renumbered', async () => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200);
        const networkKey = virtualKey(virtual.state(), 1200);
        const renumbering = { networkKey, oldDeviceInstance: 1200, newDeviceInstance: 1201 };
        // The renumbering comes in through the client's request for devices on the network and not
        // through the editor. CLAIMED gives the device time to settle under 1201.
        await client.ask(N.EVENT_BACNET_CLIENT_UPDATE_DEVICE_INSTANCE, renumbering, CLAIMED);
        // The editor still sends 1200, the number it knew. The name is taken over and the request
        // succeeds, but the device stays 1201 and isn't sent back to a number it has left.
        expect(await virtual.result({ action: 'update', id, instance: 1200, name: 'Boiler' })).toMatchObject({ ok: true });
        expect(virtual.state().hostedDevices[1]).toMatchObject({ instance: 1201, name: 'Boiler' });

        // These are the BACnet states for starting and ending a backup. Running through both
        // leaves an image behind that must not be served for the later read.
        const [startBackup, endBackup] = [2, 3];
        for (const reinitializedStateOfDevice of [startBackup, endBackup]) {
            expect(await peer.ask(1201, 'reinitializeDevice', { reinitializedStateOfDevice })).toBe('simpleAck');
            await client.run(SAVED);
        }
        // This object is added after the backup has ended, so finding its name in the file proves
        // that the image was made anew.
        await virtual.request({ action: 'addObject', id, objectType: 'analog-value', name: 'Added later' });
        const streamAccess = { fileStartPosition: 0, requestedOctetCount: 1400 };
        // Object type 10 is File, and 4194302 is the highest instance an object can have. The
        // device serves its backup image there.
        const request = { fileIdentifier: object(10, 4194302), accessMethod: { streamAccess } };
        const ack = (await peer.ask(1201, 'atomicReadFile', request)) as PacketNode;
        // The octets come as hexadecimal digits and are turned back into text, as the image is
        // JSON.
        const image = Buffer.from(HexOf(ack, 'AccessMethod', 'StreamAccess', 'FileData')!, 'hex').toString();
        expect(image).toContain('Added later');
    });

    it('is read by our own client under any instance, also the one that would be the broadcast address of an MS/TP network', async () => {
        const { virtual, client } = await start();
        await virtual.add(255);
        const properties = [{ objectType: DEVICE, objectInstance: 255, propertyIdentifier: OBJECT_NAME }];
        const request = { networkKey: virtualKey(virtual.state(), 255), properties };
        // One reply that carries data is enough here. An address of 255 taken for a broadcast
        // would not give a confirmed request its answer.
        const { replies } = await client.ask(N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, request);
        expect(replies.map(packet => packet.ComplexAckPDU !== undefined)).toContain(true);
        expect(client.logged()).toEqual([]);
    });

    // The name toString exists on every plain object, so an action must not be looked up among
    // inherited members. The text 10.000 would convert to the number 10, yet it is refused, as a
    // point may separate thousands. Network number 65535 stands for all networks in BACnet, so
    // 65534 is the highest a network can have.
    it.each([
        [{ action: 'nonsense' }, 'Unknown virtual device request: nonsense'],
        [{ action: 'toString' }, 'Unknown virtual device request: toString'],
        [{ action: 'start', id: 'x' }, 'No such virtual device.'],
        [{ action: 'checkInstance', instance: '2.5' }, 'Device instance must be a whole number from 0 to 4194302.'],
        [{ action: 'checkInstance', instance: '10.000' }, 'Device instance must be a whole number from 0 to 4194302.'],
        [{ action: 'setNetworkNumber', networkNumber: 65535 }, 'The network number must be between 1 and 65534.'],
        [{ action: 'add', instance: 5, template: 'x' }, 'Unknown template: x'],
    ])('refuses %j', async (fields, error) => {
        // The cast lets requests through that the types forbid. Afterwards no device may exist,
        // not even from the add with an unknown template.
        const { virtual } = await start();
        expect(await virtual.result(fields as never)).toMatchObject({ ok: false, error });
        expect(virtual.state().simulation.devices).toEqual([]);
    });

    it('asks the network whether another device has an instance', async () => {
        const { virtual, client } = await start();
        await virtual.add(1200);
        // The second argument is the time to wait. The result can only be given once other devices
        // have had their chance to answer.
        const check = async (instance: number) =>
            (await virtual.result({ action: 'checkInstance', instance }, 3100)).instanceCheck;
        // Our own virtual device has 1200, but it doesn't count as another one, so the list is
        // empty. Device 7 on the site answers and is named by its key.
        expect(await check(1200)).toEqual({ instance: 1200, sent: true, answeredBy: [] });
        expect(await check(7)).toEqual({ instance: 7, sent: true, answeredBy: [client.keyOf(7)] });
    });
});

describe('a peer', () => {
    it('finds the router and the devices behind it', async () => {
        const { virtual, peer, client } = await start();
        await virtual.add(1200);
        await virtual.add(1201);
        // Adding the devices may already have caused announcements. They are dropped, so that the
        // instances below come from answers to this Who-Is.
        peer.heard.length = 0;
        peer.tell('whoIs', {});
        await client.run(500);
        // Packets without a device identifier give an empty list, which flatMap drops. Sorting is
        // by text, which does no harm with these four-digit numbers.
        const instances = peer.heard.flatMap(packet => /device, (\d+)/.exec(JSON.stringify(packet))?.[1] ?? []);
        expect(instances.toSorted()).toEqual(['1200', '1201', String(OWN_INSTANCE)]);

        const parameters = {
            networkKey: '/IP/255.255.255.255:47808/0',
            broadcast: true,
            networkNumber: 5,
            networkNumberQuality: 1,
        };
        for (const action of [N.EVENT_BACNET_CLIENT_SEND_I_AM_ROUTER_TO_NETWORK, N.EVENT_BACNET_CLIENT_SEND_NETWORK_NUMBER_IS])
            expect((await client.ask(action, parameters)).results).toMatchObject([{ ok: true }]);
    });

    it('writes values and lists, which the next start finds', async () => {
        const { virtual, peer, client, saved } = await start();
        const id = await virtual.add(1200);
        await virtual.request({ action: 'addObject', id, objectType: 'analog-value' });
        await virtual.request({ action: 'addObject', id, objectType: 'calendar', objectInstance: 1 });
        // The first argument of any is the BACnet application tag: 4 is a Real here, and further
        // down 1 is a Boolean, 2 an Unsigned and 9 an Enumerated.
        const value = { ...property(ANALOG_VALUE, 0, PRESENT_VALUE), propertyValue: any(4, 21.5), priority: 8 };
        expect(await peer.ask(1200, 'writeProperty', value)).toBe('simpleAck');
        // BACnet counts years from 1900, so 126 is 2026, which is how the saved file shows it. The
        // 24th of December 2026 is a Thursday, weekday 4, and 255 leaves the weekday open.
        const eve = { year: 126, month: 12, day: 24 };
        const range = { startDate: { ...eve, weekday: 4 }, endDate: { ...eve, day: 27, weekday: 255 } };
        // One call adds two entries of different kinds, a single date and a range from the 24th to
        // the 27th. The service event below counts them as 2 elements.
        const listOfElements = ValueOctets('calendar', 'date-list', [{ date: { ...eve, weekday: 255 } }, { dateRange: range }]);
        const added = await peer.ask(1200, 'addListElement', { ...property(CALENDAR, 1, DATE_LIST), listOfElements });
        expect(added).toBe('simpleAck');
        await virtual.request({ action: 'addObject', id, objectType: 'trend-log', objectInstance: 1 });
        const isSwitchedOff = { ...property(TREND_LOG, 1, LOG_ENABLE), propertyValue: any(1, false) };
        expect(await peer.ask(1200, 'writeProperty', isSwitchedOff)).toBe('simpleAck');
        await virtual.request({ action: 'addObject', id, objectType: 'event-log', objectInstance: 1 });
        const hasEnded = { ...property(EVENT_LOG, 1, LOG_ENABLE), propertyValue: any(1, false) };
        expect(await peer.ask(1200, 'writeProperty', hasEnded)).toBe('simpleAck');
        await virtual.request({ action: 'addObject', id, objectType: 'life-safety-point', objectInstance: 1 });
        const isOn = { ...property(LIFE_SAFETY_POINT, 1, MODE), propertyValue: any(9, 1) };
        expect(await peer.ask(1200, 'writeProperty', isOn)).toBe('simpleAck');
        await virtual.request({ action: 'addObject', id, objectType: 'averaging', objectInstance: 1 });
        const isShorter = { ...property(AVERAGING, 1, WINDOW_INTERVAL), propertyValue: any(2, 30) };
        expect(await peer.ask(1200, 'writeProperty', isShorter)).toBe('simpleAck');
        const hasFewer = { ...property(AVERAGING, 1, WINDOW_SAMPLES), propertyValue: any(2, 6) };
        expect(await peer.ask(1200, 'writeProperty', hasFewer)).toBe('simpleAck');
        const isPatient = { ...property(DEVICE, 1200, BACKUP_FAILURE_TIMEOUT), propertyValue: any(2, 900) };
        expect(await peer.ask(1200, 'writeProperty', isPatient)).toBe('simpleAck');
        await client.run(SAVED);
        // Objects are saved by type and then by instance, so the index 0 is the instance that the
        // analog-value was given when none was asked for.
        const [device] = saved().simulation.devices;
        expect(JSON.stringify(device!.objects['analog-value']![0])).toContain('21.5');
        expect(device!.objects['trend-log']![1]!.BrindorOptions!.Structure).toMatchObject({ enable: false });
        expect(device!.objects.calendar![1]!.BrindorOptions!.Structure).toMatchObject({
            dateList: expect.arrayContaining([{ kind: 'date', date: { year: 2026, month: 12, day: 24, weekday: 255 } }]),
        });
        // Eight requests were accepted, but six are listed: the write to Present_Value and the one
        // to the device's own timeout don't appear among the service events.
        expect(virtual.device(1200).serviceEvents.map(({ service, detail }) => `${service}: ${detail}`)).toEqual([
            'AddListElement: added 2 elements to calendar 1 Date_List',
            'WriteProperty: wrote 1 element as trend-log 1 Enable',
            'WriteProperty: wrote 1 element as event-log 1 Enable',
            'WriteProperty: wrote 1 element as life-safety-point 1 Mode',
            'WriteProperty: wrote 1 element as averaging 1 Window_Interval',
            'WriteProperty: wrote 1 element as averaging 1 Window_Samples',
        ]);

        // Stopping and starting builds the device from what was saved. What is read from here on
        // has therefore survived in the file and not just in the running objects. The new instance
        // is needed because 1200 has been on the network.
        await virtual.request({ action: 'stop', id });
        await virtual.request({ action: 'update', id, instance: 1201 });
        await virtual.request({ action: 'start', id }, CLAIMED);
        const read = (...[type, propertyIdentifier]: [number, number]) =>
            peer.ask(1201, 'readProperty', property(type, 1, propertyIdentifier)).then(answer => JSON.stringify(answer));
        // The part that excludes a closing brace keeps each search inside one decoded date, so
        // Thursday has to belong to the start and 27 to the end.
        expect(await read(CALENDAR, DATE_LIST)).toMatch(/"StartDate":[^}]*Thursday.*"EndDate":[^}]*27/);
        expect(await read(LIFE_SAFETY_POINT, MODE)).toContain('"on"');
        expect(await read(TREND_LOG, LOG_ENABLE)).toContain('"false"');
        expect(await read(EVENT_LOG, LOG_ENABLE)).toContain('"false"');
        expect(await read(AVERAGING, WINDOW_INTERVAL)).toContain('"30"');
        expect(await read(AVERAGING, WINDOW_SAMPLES)).toContain('"6"');
        // The device object carries the device's instance, so it is now 1201. The helper above
        // can't be used for it, as that one reads objects with instance 1.
        const itself = property(DEVICE, 1201, BACKUP_FAILURE_TIMEOUT);
        expect(JSON.stringify(await peer.ask(1201, 'readProperty', itself))).toContain('"900"');
    });

    it.each([
        ['analog-input', ANALOG_INPUT, any(4, 19.5), '"19.5"'],
        ['schedule', SCHEDULE, any(4, 19.5), '"19.5"'],
        ['life-safety-point', LIFE_SAFETY_POINT, any(9, 2), '"2"'],
    ])('writes the value of one %s only for a test, while it is out of service', async (objectType, type, value, text) => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200);
        const input = { id, objectType, objectInstance: 0 };
        await virtual.request({ action: 'addObject', ...input });
        const present = property(type, 0, PRESENT_VALUE);
        const read = async () => JSON.stringify(await peer.ask(1200, 'readProperty', present));
        const write = (propertyValue: Uint8Array) => peer.ask(1200, 'writeProperty', { ...present, propertyValue });
        // In service, the value belongs to the device itself, so a peer may not write it.
        expect(await write(value)).toBe('writeAccessDenied');
        // Out of service separates the value from what normally produces it, and only then does
        // the same write succeed.
        await virtual.request({ action: 'updateObject', ...input, properties: { 'out-of-service': true } });
        expect(await write(value)).toBe('simpleAck');
        await client.run(SAVED);
        expect(await read()).toContain(text);
        // Tag 7 is a character string, which none of the three types takes as a value. Being out
        // of service lifts the write protection but not the check of the datatype.
        expect(await write(any(7, utf8('no such value')))).toMatch(/invalid/);
        await virtual.request({ action: 'updateObject', ...input, properties: { 'out-of-service': false } });
        await client.run(SAVED);
        expect(await write(value)).toBe('writeAccessDenied');
        // The schedule and the life safety point go back to a value of their own once they are in
        // service. For the analog input nothing is said about what remains.
        if (type !== ANALOG_INPUT) expect(await read()).not.toContain(text);
        expect(client.logged()).toEqual([]);
    });

    it('releases an output after a test, but no command of others', async () => {
        const { virtual, peer } = await start();
        const id = await virtual.add(1200);
        const output = { id, objectType: 'analog-output', objectInstance: 1 };
        // The user has forbidden writing, so a command can get in only while the object is out of
        // service.
        await virtual.request({ action: 'addObject', ...output, writable: false });
        const isOut = (outOfService: boolean) =>
            virtual.request({ action: 'updateObject', ...output, properties: { 'out-of-service': outOfService } });
        // The instance is looked up at each call, since the device changes from 1200 to 1201 in
        // the middle of the test.
        const command = (propertyValue: Uint8Array, priority: number) =>
            peer.ask(virtual.state().simulation.devices[0]!.instance, 'writeProperty', {
                ...property(ANALOG_OUTPUT, 1, PRESENT_VALUE),
                ...{ propertyValue, priority },
            });
        await isOut(true);
        expect(await command(any(4, 50), 8)).toBe('simpleAck');
        await isOut(false);
        // From what is saved, as at the next start.
        await virtual.request({ action: 'stop', id });
        await virtual.request({ action: 'update', id, instance: 1201 });
        await virtual.request({ action: 'start', id }, CLAIMED);
        // Back in service, priority 8 still holds the 50 from the test. A new value there is
        // refused, and so is a release at priority 9, where the test left nothing.
        expect([await command(any(4, 60), 8), await command(any(0, null), 9)]).toEqual([
            'writeAccessDenied',
            'writeAccessDenied',
        ]);
        // Null releases the slot that the test had filled. Without this exception the output would
        // be stuck at 50, with nobody allowed to take the command off. It then falls back to 0.
        expect(await command(any(0, null), 8)).toBe('simpleAck');
        expect(JSON.stringify(await peer.ask(1201, 'readProperty', property(ANALOG_OUTPUT, 1, PRESENT_VALUE)))).toContain(
            '"0.0"',
        );
    });

    it('finds an output that it may not write driven by its schedule', async () => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200);
        const output = { objectType: 'analog-output', objectInstance: 1 };
        await virtual.request({ action: 'addObject', id, ...output, writable: false });
        const { objectTypes } = await virtual.result({ action: 'describeObjectTypes' });
        // All seven days are empty, so the default of 21 applies at any time of day. The reference
        // makes the schedule write it to the output.
        const structure = {
            ...objectTypes!.types.schedule!.structure,
            weekly: Array.from({ length: 7 }, () => []),
            default: 21,
            references: [{ objectType: ANALOG_OUTPUT, objectInstance: 1, propertyIdentifier: PRESENT_VALUE }],
        };
        await virtual.request({ action: 'addObject', id, objectType: 'schedule', structure });
        await client.run(SAVED);
        const valve = property(ANALOG_OUTPUT, 1, PRESENT_VALUE);
        // The ban on writing is meant for peers. The device's own schedule gets its 21 through,
        // while the 5 written from outside is refused.
        expect(JSON.stringify(await peer.ask(1200, 'readProperty', valve))).toContain('"21.0"');
        expect(await peer.ask(1200, 'writeProperty', { ...valve, propertyValue: any(4, 5) })).toBe('writeAccessDenied');
    });

    it('commands a Channel and releases it again', async () => {
        const { virtual, peer } = await start();
        const id = await virtual.add(1200);
        await virtual.request({ action: 'addObject', id, objectType: 'channel', objectInstance: 1 });
        const command = (propertyValue: Uint8Array) =>
            peer.ask(1200, 'writeProperty', { ...property(CHANNEL, 1, PRESENT_VALUE), propertyValue, priority: 8 });
        // The value is read back after each command, so the check covers what the Channel shows
        // and not only that the write was acknowledged.
        const read = async () => JSON.stringify(await peer.ask(1200, 'readProperty', property(CHANNEL, 1, PRESENT_VALUE)));
        expect(await command(any(4, 5))).toBe('simpleAck');
        expect(await read()).toContain('"5.0"');
        // Null at the priority of the first command takes it back, and the value goes from 5 to 0.
        expect(await command(any(0, null))).toBe('simpleAck');
        expect(await read()).toContain('"0.0"');
    });

    it('switches off an Audit Log, which only a restored device has, and finds it so after the next start', async () => {
        // The test keeps hold of the configuration to restore objects directly, as the editor
        // can't add an Audit Log. The new directory keeps its file apart from those of other
        // clients.
        const configuration = new BrindorConfiguration(
            join(mkdtempSync(join(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR!, 'client-')), 'brindor.json'),
        );
        const client = await StartTestClient([], { configuration });
        const virtual = VirtualDevicesOf(client);
        const peer = PeerOf(client, () => virtual.state().simulation.networkInStack!);
        const id = await virtual.add(1200);
        const auditLog = { 'object-name': 'Audit', BrindorOptions: { Structure: { bufferSize: 100 } } };
        expect(configuration.virtualDevices.RestoreVirtualDeviceObjects(id, { 'audit-log': { 1: auditLog } }).ok).toBe(true);
        // Each round needs a number that was not used before, hence the parameter. The function
        // gives the text true or false from the answer, or undefined if the answer holds neither,
        // and so a failed read can't pass for a value.
        const restartAs = async (instance: number) => {
            await virtual.request({ action: 'stop', id });
            await virtual.request({ action: 'update', id, instance });
            await virtual.request({ action: 'start', id }, CLAIMED);
            const answer = await peer.ask(instance, 'readProperty', property(AUDIT_LOG, 1, LOG_ENABLE));
            return /"(true|false)"/.exec(JSON.stringify(answer))?.[1];
        };
        // The restored structure gives a buffer size and says nothing of being enabled, so the log
        // starts switched on.
        expect(await restartAs(1201)).toBe('true');
        const isSwitchedOff = { ...property(AUDIT_LOG, 1, LOG_ENABLE), propertyValue: any(1, false) };
        expect(await peer.ask(1201, 'writeProperty', isSwitchedOff)).toBe('simpleAck');
        expect(await restartAs(1202)).toBe('false');
    });

    it('creates objects with all that the editor could set, and deletes them; what it can not create leaves nothing', async () => {
        const { virtual, peer, client } = await start();
        await virtual.add(1200);
        const create = (...values: [number, Uint8Array][]) =>
            peer.ask(1200, 'createObject', {
                objectSpecifier: { objectIdentifier: object(ANALOG_VALUE, 3) },
                listOfInitialValues: values.map(([propertyIdentifier, value]) => ({ propertyIdentifier, value })),
            });
        const name = ValueOctets('analog-value', 'object-name', 'Supply');
        // Units are an Enumerated, tag 9, but come here as an Unsigned, tag 2. The name before it
        // is valid, yet the object must not be left behind with only that.
        expect(await create([OBJECT_NAME, name], [UNITS, any(2, 1)])).toBe('invalidDataType');
        await client.run(SAVED);
        expect(virtual.device(1200).objects).toEqual([]);
        // The same name is accepted now, which it would not be if the failed attempt had kept it.
        // Unit 62 is degrees Celsius.
        await create([OBJECT_NAME, name], [UNITS, any(9, 62)], [PRESENT_VALUE, any(4, 20)]);
        await client.run(SAVED);
        expect(virtual.device(1200).objects).toMatchObject([
            { objectInstance: 3, name: 'Supply', units: 62, effectiveValue: 20 },
        ]);
        // A peer may set the units while creating the object, but not afterwards, even with a
        // value of the right type.
        expect(await peer.ask(1200, 'writeProperty', { ...property(ANALOG_VALUE, 3, UNITS), propertyValue: any(9, 1) })).toBe(
            'writeAccessDenied',
        );
        expect(await peer.ask(1200, 'deleteObject', { objectIdentifier: object(ANALOG_VALUE, 3) })).toBe('simpleAck');
        await client.run(SAVED);
        expect(virtual.device(1200).objects).toEqual([]);
    });

    it('creates a schedule of the datatype that its first values have', async () => {
        const { virtual, peer, client } = await start();
        await virtual.add(1200);
        const time = { hour: 0, minute: 0, second: 0, hundredths: 0 };
        // Each of the seven days has one entry at midnight. Some entry is therefore in force
        // whenever the test runs, and the present value doesn't depend on the clock.
        const week = (value: Uint8Array) => Array.from({ length: 7 }, () => ({ daySchedule: [{ time, value }] }));
        const create = (value: Uint8Array) =>
            peer.ask(1200, 'createObject', {
                objectSpecifier: { objectIdentifier: object(SCHEDULE, 1) },
                listOfInitialValues: [
                    { propertyIdentifier: WEEKLY_SCHEDULE, value: ValueOctets('schedule', 'weekly-schedule', week(value)) },
                ],
            });
        // Nothing in the request names a datatype. It has to be taken from this Enumerated 1, and
        // the default, which was not given, becomes an Enumerated 0.
        await create(any(9, 1));
        await client.run(SAVED);
        const read = (propertyIdentifier: number) =>
            peer.ask(1200, 'readProperty', property(SCHEDULE, 1, propertyIdentifier)).then(answer => JSON.stringify(answer));
        expect(await read(PRESENT_VALUE)).toMatch(/"Enumerated".*"_value":"1"/);
        expect(await read(SCHEDULE_DEFAULT)).toMatch(/"Enumerated".*"_value":"0"/);
        expect(await read(WEEKLY_SCHEDULE)).toContain('"Enumerated"');
    });

    it('hears what a value that it has subscribed to falls back to when the user takes the commands off', async () => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200);
        const value = { id, objectType: 'analog-value', objectInstance: 3 };
        // Index 7 is priority 8, the only slot in command. The other fifteen also carry 30, but
        // isNULL marks them as free.
        const slots = Array.from({ length: 16 }, (_, at) => ({ isNULL: at !== 7, value: 30 }));
        await virtual.request({ action: 'addObject', ...value, presentValue: 21.5 });
        await virtual.request({ action: 'updateObject', ...value, properties: { 'priority-array': slots } });
        const subscription = { subscriberProcessIdentifier: 3, issueConfirmedNotifications: false, lifetime: 300 };
        const monitoredObjectIdentifier = object(ANALOG_VALUE, 3);
        expect(await peer.ask(1200, 'subscribeCov', { ...subscription, monitoredObjectIdentifier })).toBe('simpleAck');
        await client.run(SAVED);
        // Subscribing and the command of 30 have already led to messages. They are dropped, so
        // 21.5 has to come from a notification sent after the commands are removed.
        peer.heard.length = 0;
        // The relinquish default goes together with the commands, so the object has to fall back
        // to the present value of 21.5 with which it was added.
        const removeProperties = ['priority-array', 'relinquish-default'];
        await virtual.request({ action: 'updateObject', ...value, removeProperties });
        await client.run(SAVED);
        expect(JSON.stringify(peer.heard)).toContain('"21.5"');
    });

    it('finds the alarms of a new device in its event log, also after that was switched and made larger or smaller in the editor', async () => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200, 'alarms-and-events');
        // The alarms of the template need time to arise, and a minute is enough for at least one
        // to reach the log.
        await client.run(60_000);
        const count = async () => {
            const answer = await peer.ask(1200, 'readProperty', property(EVENT_LOG, 1, RECORD_COUNT));
            // The count is taken from the text of the decoded answer. If the answer is an error
            // there is no match, and the test fails here instead of comparing a wrong number.
            return Number(/"UnsignedInteger".*"_text":"(\d+)/.exec(JSON.stringify(answer))![1]);
        };
        const before = await count();
        expect(before).toBeGreaterThan(0);
        const log = { id, objectType: 'event-log', objectInstance: 1 };
        const structure = virtual.device(1200).objects.find(({ objectType }) => objectType === 'event-log')!.structure!;
        const set = (changes: object) =>
            virtual.request({ action: 'updateObject', ...log, structure: { ...structure, ...changes } });
        // Switching the log off and on must leave its records alone. Each change adds at least one
        // of its own, hence two more than before.
        for (const enable of [false, true]) await set({ enable });
        expect(await count()).toBeGreaterThanOrEqual(before + 2);
        const counts: number[] = [];
        // At 500 all records stay. At 2 the log shrinks to two, and at 3 it still has two: a
        // larger buffer doesn't bring back what was dropped, and setting it adds no record.
        for (const bufferSize of [500, 2, 3]) {
            await set({ enable: true, bufferSize });
            counts.push(await count());
        }
        expect(counts).toEqual([expect.toSatisfy((kept: number) => kept >= before + 2), 2, 2]);
        const isEnabled = await peer.ask(1200, 'readProperty', property(EVENT_LOG, 1, LOG_ENABLE));
        expect(JSON.stringify(isEnabled)).toContain('"true"');
    });

    it('lets a Group be edited to which a peer has given the objects that every device has', async () => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200);
        await virtual.request({ action: 'addObject', id, objectType: 'group', objectInstance: 1 });
        // These three exist on a device without having been added in the editor. The group is
        // still the only entry in the device's list of objects, which is why it is found at index
        // 0.
        const members = [object(NETWORK_PORT, 1), object(FILE, 4194302), object(DEVICE, 1200)].map(objectIdentifier => ({
            objectIdentifier,
            listOfPropertyReferences: [{ propertyIdentifier: OBJECT_NAME }],
        }));
        const listOfElements = ValueOctets('group', 'list-of-group-members', members);
        expect(await peer.ask(1200, 'addListElement', { ...property(GROUP, 1, MEMBERS), listOfElements })).toBe('simpleAck');
        await client.run(SAVED);
        const structure = virtual.device(1200).objects[0]!.structure as GroupStructure;
        expect(structure.members).toHaveLength(3);
        // Removing the device from the group leaves the port and the file. The editor's check has
        // to accept both as members, though it doesn't list them as objects.
        const edited = { ...structure, members: structure.members.slice(0, 2) };
        const group = { id, objectType: 'group', objectInstance: 1 };
        expect(await virtual.result({ action: 'updateObject', ...group, structure: edited })).toMatchObject({ ok: true });
    });

    it('finds a renumbered device under its new instance in its own lists, and leaves it so when it adds to them', async () => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200);
        await virtual.request({ action: 'addObject', id, objectType: 'group', objectInstance: 1 });
        // The instance to ask is a parameter, as the device answers to 1200 for the first call and
        // to 1201 for the second.
        const add = (instance: number, member: { type: number; instance: number }) => {
            const members = [{ objectIdentifier: member, listOfPropertyReferences: [{ propertyIdentifier: OBJECT_NAME }] }];
            const listOfElements = ValueOctets('group', 'list-of-group-members', members);
            return peer.ask(instance, 'addListElement', { ...property(GROUP, 1, MEMBERS), listOfElements });
        };
        expect(await add(1200, object(DEVICE, 1200))).toBe('simpleAck');
        // The entry for the device itself has to follow the new number, both in the saved list and
        // in the running object.
        await virtual.request({ action: 'update', id, instance: 1201 }, CLAIMED);
        // Adding to the list saves all of it again. If the running object still held 1200, this
        // would write the old number back over 1201.
        expect(await add(1201, object(NETWORK_PORT, 1))).toBe('simpleAck');
        await client.run(SAVED);
        const { members } = virtual.device(1201).objects[0]!.structure as GroupStructure;
        expect(members.map(({ objectInstance }) => objectInstance)).toEqual([1201, 1]);
    });

    it('tells what peers have asked with the device that was asked, and all of it to a window that starts anew', async () => {
        const { virtual, peer, client } = await start();
        for (const instance of [1200, 1300]) await virtual.add(instance);
        const states = () => client.sent(N.EVENT_BROKER_BRINDOR_CONFIG_STATE);
        // Only devices that carry service events in a state count as told. A start of -1 looks at
        // the newest state alone.
        const told = (since: number) =>
            states()
                .slice(since)
                .flatMap(({ simulation }) => simulation.devices.filter(({ serviceEvents }) => serviceEvents))
                .map(({ instance }) => instance);
        const before = states().length;
        expect(await peer.ask(1300, 'reinitializeDevice', { reinitializedStateOfDevice: 1 })).toBe('simpleAck');
        await client.run(SAVED);
        // Several states may have gone out in the meantime, and the set folds them together.
        // Device 1200 was not asked, so it must not appear.
        expect(new Set(told(before))).toEqual(new Set([1300]));
        // A window that asks for the configuration knows nothing yet, so the answer has to carry
        // the events of both devices, not just what has changed.
        client.tell(N.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_GET);
        await client.run(0);
        expect(told(-1)).toEqual([1200, 1300]);
    });

    it('is shown to the user with what it has told one device, with what it was refused, and with what changed nothing', async () => {
        const { virtual, peer, client } = await start();
        const id = await virtual.add(1200);
        // The sender is given inside the notification, and the detail shown to the user names that
        // device 7.
        const covNotification = {
            subscriberProcessIdentifier: 1,
            initiatingDeviceIdentifier: object(DEVICE, 7),
            monitoredObjectIdentifier: object(ANALOG_VALUE, 1),
            timeRemaining: 0,
            listOfValues: [{ propertyIdentifier: PRESENT_VALUE, value: any(4, 1) }],
        };
        const shown = () => virtual.device(1200).serviceEvents.map(({ service, detail, reason }) => [service, detail, reason]);
        expect(await peer.ask(1200, 'confirmedCovNotification', covNotification)).toBe('simpleAck');
        await client.run(SAVED);
        expect(shown()).toEqual([['ConfirmedCOVNotification', expect.stringMatching(/^from device 7/), undefined]]);

        const structure = { readOnly: true, content: '' };
        await virtual.request({ action: 'addObject', id, objectType: 'file', objectInstance: 1, structure });
        const file = { fileIdentifier: object(FILE, 1) };
        const from = { fileStartPosition: 5, requestedOctetCount: 9 };
        const data = { fileStartPosition: 0, fileData: Buffer.from('a') };
        // A refused read is listed too, with the reason for it. The same holds for the write
        // below, which the read-only file turns down.
        expect(await peer.ask(1200, 'atomicReadFile', { ...file, accessMethod: { streamAccess: from } })).toBe(
            'invalidFileStartPosition',
        );
        expect(await peer.ask(1200, 'atomicWriteFile', { ...file, accessMethod: { streamAccess: data } })).toBe(
            'fileAccessDenied',
        );
        await virtual.request({ action: 'addObject', id, objectType: 'calendar', objectInstance: 1 });
        const date = { date: { year: 126, month: 12, day: 24, weekday: 255 } };
        const listOfElements = ValueOctets('calendar', 'date-list', [date]);
        // The same date is added twice, and both requests are acknowledged. The second changes
        // nothing in the saved list, and its entry says so instead of being left out.
        for (let time = 0; time < 2; time++)
            await peer.ask(1200, 'addListElement', { ...property(CALENDAR, 1, DATE_LIST), listOfElements });
        await client.run(SAVED);
        const added = 'added 1 element to calendar 1 Date_List';
        // The first entry is the notification checked above, so it is skipped.
        expect(shown().slice(1)).toEqual([
            ['AtomicReadFile', 'file 1 from 5', expect.stringContaining('past the end')],
            ['AtomicWriteFile', 'file 1: 1 octet at 0', 'the file is read-only'],
            ['AddListElement', added, undefined],
            ['AddListElement', `${added} (the saved list was already that way)`, undefined],
        ]);
    });

    it('silences, restarts and times a device with its password alone, and never our own', async () => {
        const { virtual, peer, client, saved } = await start();
        const id = await virtual.add(1200);
        await virtual.request({ action: 'update', id, password: 'sésame' });
        // Without an argument the password stays undefined and is left out of the request, which
        // is not the same as sending an empty one.
        const restart = (password?: string) =>
            peer.ask(1200, 'reinitializeDevice', { reinitializedStateOfDevice: 1, password: password && utf8(password) });
        // The awaits run in this order, so the two refusals come first. The spelling without the
        // accent must fail as well: passwords are compared exactly.
        expect([await restart(), await restart('sesame'), await restart('sésame')]).toEqual([
            'passwordFailure',
            'passwordFailure',
            'simpleAck',
        ]);
        // The list is cleared and time is run, so the I-Am found below is the one with which the
        // restarted device announces itself.
        peer.heard.length = 0;
        await client.run(1500);
        expect(peer.heard.map(ServiceOf)).toContain('iAm');
        const read = (propertyIdentifier: number) =>
            peer.ask(1200, 'readProperty', property(DEVICE, 1200, propertyIdentifier)).then(answer => JSON.stringify(answer));
        // In BACnet 196 is the reason for the last restart and 203 the time of it. Both have to
        // reflect the warm start just made.
        expect(await read(196)).toContain('warmstart');
        expect(await read(203)).toContain('"DateTime"');

        // Year 130 is 2030. The device keeps the difference from the computer's clock, and the
        // weekday of 255 is left open.
        const dateTime = {
            date: { year: 130, month: 1, day: 2, weekday: 255 },
            time: { hour: 3, minute: 4, second: 5, hundredths: 0 },
        };
        peer.tell('timeSynchronization', { dateTime });
        await client.run(SAVED);
        // Property 56 is the device's local date, so the peer sees the shifted clock, and the user
        // sees the same as an offset.
        expect(await read(56)).toContain('2030');
        expect(virtual.device(1200).clockOffsetText).toContain('ahead of the PC');
        await virtual.request({ action: 'resetClock', id });
        expect(virtual.device(1200).clockOffsetMs).toBe(0);
        // Neither spelling may turn up in the file, in what was told to windows or in the log. The
        // refused attempt counts as well, as it may be close to the real password.
        expect(JSON.stringify([saved(), client.messages, client.logged()])).not.toMatch(/sésame|sesame/);
    });
});

it('sends the alarms of virtual devices after its own device when that is renumbered', async () => {
    const { virtual, client, saved } = await start();
    // The template's alarms are addressed to our own device, so they hold its instance and have to
    // be changed along with it.
    await virtual.add(1200, 'alarms-and-events');
    client.tell(N.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_SET_IDENTITY, { instance: 4002 });
    await client.run(SAVED);
    // No trace of the old number may stay in the saved devices, or the alarms would go to an
    // instance that nobody has any more.
    expect(JSON.stringify(saved().simulation)).not.toContain(String(OWN_INSTANCE));
    // Earlier notifications were sent to the old instance and prove nothing, so they are dropped
    // before the wait.
    client.page.activity.length = 0;
    await client.run(90_000);
    // Inbound means that our own device has received them under its new number. The pattern
    // ignores case, so it finds the confirmed and the unconfirmed service.
    const notifications = client.page.activity.filter(
        ({ direction, payload }) => direction === 'inbound' && /eventNotification/i.test(ServiceOf(payload.BACnetPacket) ?? ''),
    );
    expect(notifications.length).toBeGreaterThan(0);
    expect(client.logged()).toEqual([]);
});

describe('backup and restore', () => {
    it('hands out one whole image, whatever changes between the reads', async () => {
        const { virtual, peer } = await start();
        const id = await virtual.add(1200, 'writable-outputs');
        const pieces: string[] = [];
        for (let isOver = false; !isOver;) {
            // The pieces are hexadecimal, two digits to an octet. After one full piece of 700
            // octets the text is 1400 digits long, and the next read starts at 700.
            const streamAccess = { fileStartPosition: pieces.join('').length / 2, requestedOctetCount: 700 };
            const request = { fileIdentifier: object(10, 4194302), accessMethod: { streamAccess } };
            const ack = (await peer.ask(1200, 'atomicReadFile', request)) as PacketNode;
            pieces.push(HexOf(ack, 'AccessMethod', 'StreamAccess', 'FileData')!);
            isOver = BooleanOf(ack, 'EndOfFile')!;
            // The device changes after each piece. If the image were made anew for every read, the
            // pieces would come from different states and not fit together.
            await virtual.request({ action: 'addObject', id, objectType: 'analog-value' });
        }
        // With four pieces or more, several objects have been added between reads, so the test has
        // really put the image under strain.
        expect(pieces.length).toBeGreaterThan(3);
        const description = await peer.ask(1200, 'readProperty', property(FILE, 4194302, DESCRIPTION));
        expect(JSON.stringify(description)).toContain('"CharacterString"');
        const image = JSON.parse(Buffer.from(pieces.join(''), 'hex').toString()) as { objects: Record<string, object> };
        // Only the analog-value that the template brought is in the image. Those added during the
        // reads came after it was made.
        expect(Object.keys(image.objects['analog-value']!)).toEqual(['102']);
    });

    it('brings a device back as it was saved, whichever tool does it, and takes nothing that is no image of one', async () => {
        const bench = await StartProcedureBench({ instance: 7 }, { leaps: true });
        const { client } = bench;
        const virtual = VirtualDevicesOf(client);
        const id = await virtual.add(1200, 'alarms-and-events');
        await virtual.request({ action: 'update', id, password: 'abc' });
        await virtual.request({ action: 'addObject', id, objectType: 'file', name: 'Notes' });
        // The procedure reaches the device by its key and has to give the password that was set
        // above, as any tool would.
        const device = { networkKey: virtualKey(virtual.state(), 1200), deviceInstance: 1200, password: 'abc' };
        // The gist takes in names and structures only, so values that change as time passes don't
        // disturb the comparison.
        const gist = () => JSON.stringify(virtual.device(1200).objects.map(({ name, structure }) => [name, structure]));
        const before = gist();
        expect(await bench.run('backup', device)).toMatchObject({ status: 'succeeded' });

        // One object is removed and another added, so the restore has to work both ways: bring
        // back the file and take away the analog-value.
        await virtual.request({ action: 'removeObject', id, objectType: 'file', objectInstance: 0 });
        await virtual.request({ action: 'addObject', id, objectType: 'analog-value' });
        // Makes sure that the edits have changed something. Otherwise the comparison after the
        // restore would hold without any restore.
        expect(gist()).not.toBe(before);
        expect(await bench.run('restore', device)).toMatchObject({ status: 'succeeded' });
        await client.run(SAVED);
        expect(gist()).toBe(before);

        const backup = readFileSync(bench.path, 'utf8');
        // The backup file is JSON, and the image of the device is in its first entry as Base64.
        const [{ data }] = (JSON.parse(backup) as { files: [{ data: string }] }).files;
        const image = Buffer.from(data, 'base64').toString();
        // What the device keeps of its password must not leave with the image, so no digest may be
        // found there.
        expect(image).not.toContain('Digest');
        const broken = Buffer.from(image.replace('"out-of-range"', '"out-of-mind"'));
        // Size and checksum are computed for the changed image. The new word is one letter
        // shorter, so both would be wrong otherwise, and the file would be turned down before the
        // device had seen what is in it.
        const sha256 = createHash('sha256').update(broken).digest('hex');
        writeFileSync(
            bench.path,
            backup
                .replace(data, broken.toString('base64'))
                .replace(/"size": ?\d+/, `"size":${broken.length}`)
                .replace(/"sha256": ?"\w+"/, `"sha256":"${sha256}"`),
        );
        expect(await bench.run('restore', device)).toMatchObject({ status: 'failed' });
        // The refusal has to name the object that could not be read and state that nothing
        // changed. The gist is then compared to confirm it.
        expect(virtual.device(1200).serviceEvents).toContainEqual(
            expect.objectContaining({
                service: 'Restore',
                reason: expect.stringMatching(/^event-enrollment 1: .*; nothing changed$/),
            }),
        );
        expect(gist()).toBe(before);
        expect(client.logged()).toEqual([]);
    });
});

/** A virtual object that follows an object of device 7. */
async function startFollower() {
    // The site's input starts at 21.5, which gives the follower a known value before anything is
    // changed.
    const client = await StartTestClient([
        { instance: 7, objects: [{ id: 'analog-input 1', properties: { 'present-value': 21.5 } }] },
    ]);
    const virtual = VirtualDevicesOf(client);
    const id = await virtual.add(1200);
    const source = { networkKey: client.keyOf(7), objectType: 'analog-input', objectInstance: 1 };
    const simulation = { algorithm: 'follow', parameters: { source } };
    expect(await virtual.result({ action: 'addObject', id, objectType: 'analog-value', simulation })).toMatchObject({ ok: true });
    // Gives the follower time for its first read, so that the tests begin with a source in good
    // order.
    await client.run(3000);
    // A state is asked for first, so that the object returned shows the present and not what was
    // last told.
    const follower = () => {
        client.tell(N.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_GET);
        return virtual.device(1200).objects[0]!;
    };
    expect(follower()).toMatchObject({ effectiveValue: 21.5, followSources: [{ state: 'ok' }] });
    const source7 = client.site.device(7);
    // The source moves to 30 before the follower can read again. Whether a test then sees 21.5 or
    // 30 shows if a later read has got through.
    source7.object('analog-input 1').set('present-value', 30);
    return { client, follower, source7 };
}

it('follows a value on the network, and holds it and tells the user when its device falls silent', async () => {
    const { client, follower, source7 } = await startFollower();
    // No time has passed since the source became 30, so the follower hasn't seen it and has to
    // hold 21.5.
    source7.traits.silent = true;
    await client.run(90_000);
    expect(follower()).toMatchObject({
        effectiveValue: 21.5,
        followSources: [{ state: 'stale', text: expect.stringMatching(/^No answer from analog-input 1 on device 7 /) }],
    });
    // Many reads may fail in this time, and the set folds their notices together. Each has to
    // carry this origin, which tells the user that a follower was asking and not he himself.
    expect(new Set(client.notices().map(({ requestData }) => requestData.parameters?._meta?.origin))).toEqual(
        new Set(['remoteFollowSource']),
    );
});

it.each(['not connected', 'unanswered'])('follows again soon after a connect when its last read was %s', async how => {
    const { client, follower, source7 } = await startFollower();
    // In this case a read goes unanswered while the network is up. In the other one the source
    // would answer, but there is no connection to ask over.
    if (how === 'unanswered') {
        source7.traits.silent = true;
        await client.run(8000);
    } else {
        client.tell(N.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, 'BACnetIP');
        await client.run(15_000);
    }
    // Connecting comes before the device speaks again, so the first read after it may still fail
    // and must not put the next one off for long.
    await client.connect();
    source7.traits.silent = false;
    // Twelve seconds have to be enough for the 30 to arrive, whichever way the last read had
    // failed.
    await client.run(12_000);
    expect(follower()).toMatchObject({ effectiveValue: 30 });
});

it('starts the devices of a new user once our own has its instance, and gives their alarms an addressee', async () => {
    // This client is created without an instance of its own, unlike the one that start gives to
    // the other tests.
    const client = await CreateTestClient();
    await client.StartClient();
    const virtual = VirtualDevicesOf(client);
    const added = await virtual.result({ action: 'add', instance: 1200, template: 'alarms-and-events' });
    // Adding succeeds all the same, with a warning that our own instance has to be chosen first.
    expect(added).toMatchObject({ ok: true, warning: expect.stringContaining('Choose its device instance') });
    // Choosing the instance is all that happens here. No start request follows, so the device has
    // to be started by this alone.
    client.tell(N.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_SET_IDENTITY, { instance: OWN_INSTANCE });
    await client.run();
    expect(virtual.device(1200)).toMatchObject({ status: 'running' });
    // The template could not name a recipient while our own device had no number. The alarms have
    // to be given it now, or they would have nobody to go to.
    expect(JSON.stringify(virtual.device(1200).objects)).toContain(`"deviceInstance":${OWN_INSTANCE}`);
});
