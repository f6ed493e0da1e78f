/*
 * Four tests put devices on a virtual network behind the client's own device and then deal with
 * them as a client would: find them, read one, flood them with requests, back one up and restore
 * it. Each test starts its own client, adds the network to the stack before the devices that name
 * it, and lets the loopback and the speak callback pass their traffic. Results are taken from the
 * page's activity, from what a peer heard, or from the adapter's sent frames.
 */
import { expect, it } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { Member } from '../../src/Common/Packet';
import { PROPERTY } from '../../src/Enumerations/Identifiers';
import { OWN_ADDRESS, OWN_INSTANCE, StartTestClient } from '.';
import { PeerOf } from './VirtualDevices';
import { StartProcedureBench } from './Procedures';

const NETWORK = 900;
/**
 * The address part is the device instance in hexadecimal, in whole octets: 5 becomes 05 and 256
 * becomes 0100.
 */
const keyOf = (mac: string, instance: number) => `/IP/${OWN_ADDRESS}/${NETWORK}/${mac}/${instance}`;

it('finds and reads the devices behind our own without a frame to them on the wire', async () => {
    const client = await StartTestClient([{ instance: 7 }]);
    const { stack, loopback } = client.runtime;
    expect(stack.AddVirtualNetwork(OWN_INSTANCE, NETWORK, 60)).toBe(true);
    for (const device of [5, 256]) expect(stack.AddDeviceToVirtualNetwork(device, NETWORK)).toBe(true);
    loopback.Configure({ virtualNetwork: () => NETWORK });
    stack.RegisterCallbackMaySpeak(() => true);

    const discover = async (remoteNetwork?: number) => {
        // Cleared on each call, so that the second discovery can't pass on what the first one
        // heard.
        client.page.activity.length = 0;
        const networkKey = '/IP/255.255.255.255:47808/65535';
        await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, { networkKey, remoteNetwork }, 2000);
        // One device may be heard more than once, hence the Set below; sorting makes the result
        // independent of the order of the answers.
        const heard = client.page.activity.filter(({ direction }) => direction === 'inbound').map(({ networkKey }) => networkKey);
        // A Who-Is names no device.
        return [...new Set(heard)].filter(key => !key?.endsWith('/')).sort();
    };
    // Already in sorted order, because 0100 comes before 05 as text. The comparison with the
    // sorted result for one network relies on that.
    const behind = [keyOf('0100', 256), keyOf('05', 5)];
    // Without a remote network the site's device 7 and our own device answer too. Our own key has
    // network 0 and an empty address part, but ends in the instance, so the filter keeps it.
    expect(await discover()).toEqual([...behind, client.keyOf(7), `/IP/${OWN_ADDRESS}/0//${OWN_INSTANCE}`].sort());
    expect(await discover(NETWORK)).toEqual(behind);

    const properties = [{ objectType: 8, objectInstance: 256, propertyIdentifier: 77 }];
    const { replies } = await client.ask(N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, { networkKey: behind[0]!, properties });
    expect(JSON.stringify(replies)).toContain('device 256');
    // The read of device 256 succeeded, yet the adapter was given no frame for our own address.
    expect(client.adapter.sent.map(({ to }) => to)).not.toContain(OWN_ADDRESS);
});

it('hears each of many devices that answer one Who-Is', async () => {
    const client = await StartTestClient();
    const { stack, loopback } = client.runtime;
    stack.AddVirtualNetwork(OWN_INSTANCE, NETWORK, 60);
    for (let device = 1000; device < 1400; device++) stack.AddDeviceToVirtualNetwork(device, NETWORK);
    loopback.Configure({ virtualNetwork: () => NETWORK });
    stack.RegisterCallbackMaySpeak(() => true);
    await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, { networkKey: '/IP/255.255.255.255:47808/65535' }, 10_000);
    // Inbound entries of other networks, or without a key, become an empty array, which flatMap
    // drops.
    const heard = client.page.activity.flatMap(({ direction, networkKey = '' }) =>
        direction === 'inbound' && networkKey.includes(`/${NETWORK}/`) ? networkKey : [],
    );
    // Instances 1000 to 1399 make 400 different keys; repeated answers don't raise the count.
    expect(new Set(heard).size).toBe(400);
    expect(client.logged()).toEqual([]);
});

it('answers a storm of one Who-Is with all its devices, but not each time with each', async () => {
    const client = await StartTestClient();
    const { stack, loopback } = client.runtime;
    stack.AddVirtualNetwork(OWN_INSTANCE, NETWORK, 60);
    for (let device = 1000; device < 1050; device++) stack.AddDeviceToVirtualNetwork(device, NETWORK);
    loopback.Configure({ virtualNetwork: () => NETWORK });
    stack.RegisterCallbackMaySpeak(() => true);
    const peer = PeerOf(client, () => NETWORK);
    // What is heard while things start up is thrown away, so that the counts below belong to the
    // storm.
    await client.run(3000);
    peer.heard.length = 0;
    // The hundred requests go out without running the client between them, so they pile up.
    for (let count = 0; count < 100; count++) peer.tell('whoIs', {});
    await client.run(3000);
    // A packet without an I-Am would give undefined here and count as one more entry in the set.
    const instances = peer.heard.map(packet => Member(packet.UnconfirmedRequestPDU, 'IAmRequest')?.IAmDeviceIdentifier);
    // Fifty virtual devices plus our own make 51. The identifiers are compared as text because a
    // Set tells equal objects apart.
    expect(new Set(instances.map(instance => JSON.stringify(instance))).size).toBe(51);
    // If each of the 51 answered each of the 100 requests, there would be 5100 packets.
    expect(peer.heard.length).toBeLessThan(500);
});

it('backs a device behind our own up, and restores it', async () => {
    const { client, run } = await StartProcedureBench({ instance: 7 });
    const { stack, loopback } = client.runtime;
    const [DEVICE, FILE] = [5, 4194302];
    // The content of the file, shared by the callbacks below: reading and size take it as it is,
    // restoring replaces it.
    let image = Buffer.from('as it was');
    stack.AddVirtualNetwork(OWN_INSTANCE, NETWORK, 60);
    stack.AddDeviceToVirtualNetwork(DEVICE, NETWORK);
    loopback.Configure({ virtualNetwork: () => NETWORK });
    stack.RegisterCallbackMaySpeak(() => true);
    for (const service of [6, 7, 14, 15, 20]) stack.SetServiceEnabled(DEVICE, service, true);
    stack.SetBackupAndRestoreEnabled(DEVICE, 1, 1, 1, 300, true);
    stack.AddFileObject(DEVICE, FILE, true, true, 1);
    stack.RegisterCallbackGetPropertyUnsignedInteger(
        (...[, , instance, property, size]: [number, number, number, number, Buffer]) => {
            // Returning false leaves every other object and property unanswered by this callback.
            if (instance !== FILE || property !== PROPERTY.FILE_SIZE) return false;
            size.writeUInt32LE(image.length);
            return true;
        },
    );
    stack.RegisterCallbackReinitializeDevice(() => true);
    stack.RegisterCallbackPrepareBackup(() => true);
    stack.RegisterCallbackCompleteBackup(() => true);
    // The file is emptied first, so what it holds after the restore can come only from the written
    // octets.
    stack.RegisterCallbackPrepareRestore(() => ((image = Buffer.alloc(0)), true));
    stack.RegisterCallbackCompleteRestore(() => true);
    // A read past the end is cut short by subarray. With the 9 octets of "as it was", a read from
    // 0 reports the end of the file as soon as count is 9 or more.
    stack.RegisterCallbackReadFile((_device: number, _file: number, start: number, count: number) => ({
        success: true,
        fileData: image.subarray(start, start + count),
        endOfFile: start + count >= image.length,
    }));
    // Everything from start onwards is replaced, so chunks have to arrive in rising order: a late
    // write at 0 would drop what follows it.
    stack.RegisterCallbackWriteFile((_device: number, _file: number, start: number, octets: Buffer) => {
        image = Buffer.concat([image.subarray(0, start), octets]);
        return { success: true, ackFileStart: start };
    });

    const target = { networkKey: keyOf('05', DEVICE), deviceInstance: DEVICE };
    expect(await run('backup', target)).toMatchObject({ status: 'succeeded' });
    // Without this change the last check would hold even if the restore wrote nothing.
    image = Buffer.from('changed since');
    expect(await run('restore', target)).toMatchObject({ status: 'succeeded' });
    expect(String(image)).toBe('as it was');
});
