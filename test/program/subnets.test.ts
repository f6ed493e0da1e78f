/** "unbound" on a laptop with two adapters, of which one leads to a building that has devices with our numbers. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { BuildDefaults } from '../../src/BACnetClient/config/ConfigurationFile';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { appPaths } from '../../src/Common/Host/Paths';
import { Member, ObjectIdOf } from '../../src/Common/Packet';
import { ChannelHub } from '../../src/Platform/Shell/ChannelHub';
import { NodeWindow } from '../../src/Platform/Shell/NodeWindow';
import { Decode, Frames } from '../Packets';
import { until } from '../shell/Parts';
import { sendUntil } from '.';
import { canIsolate, Namespace } from './Namespace';

const PORT = 47808;
const OUR_INSTANCE = 4001;
/**
 * Network 65535 with an empty address is BACnet's global broadcast. A question without it would be
 * meant for the local network alone and not for the virtual devices, which sit behind network
 * 2001.
 */
const GLOBAL = { network: 65535, address: new Uint8Array() };

/** With the virtual devices 1001 and 1002. */
async function startClient(laptop: Namespace): Promise<NodeWindow> {
    const devices = [1001, 1002].map(instance => ({
        ...{ id: `id-${instance}`, instance, name: `Desk ${instance}`, enabled: true },
        objects: { device: { [instance]: { 'object-name': `Desk ${instance}` } } },
    }));
    const brindor = { instance: OUR_INSTANCE, name: '', objects: {} };
    const data = { ...BuildDefaults(), brindor, simulation: { networkNumber: 2001, devices } };
    // Written before the client process exists, so that it starts with these devices.
    writeFileSync(appPaths.PATH_BRINDOR_CONFIGURATION_FILE, JSON.stringify(data));
    const { execPath } = process;
    const script = join(appPaths.PATH_DOCUMENTS_DIR, 'node');
    // The script enters the laptop's namespace and replaces itself with the real Node, passing on
    // its arguments. It must be executable, as it stands in for a program file.
    writeFileSync(script, `#!/bin/sh\nexec ${laptop.command(JSON.stringify(execPath)).join(' ')} "$@"\n`, { mode: 0o755 });
    // The child process is started from `process.execPath`, so for the length of the constructor
    // this names the script, and the client sees only the laptop's adapters. It is put back at
    // once, because other children of this process must not land in that namespace.
    process.execPath = script;
    const hub = new ChannelHub();
    // Listening begins before the process is started; otherwise its ready event could pass unheard
    // and the wait below would not end.
    const isReady = new Promise(resolve => hub.listen(N.EVENT_BACNET_CLIENT_READY, resolve));
    const client = new NodeWindow(hub, 'bacnetClient', join('dist', 'BACnetClient.js'));
    process.execPath = execPath;
    onTestFinished(() => client.destroy());
    await isReady;
    client.send(N.EVENT_BACNET_CLIENT_NETWORK_CONNECT, {
        action: N.EVENT_BACNET_CLIENT_NETWORK_CONNECT,
        parameters: { BACnetIP: { enabled: true, adapter: 'unbound', udp_port: PORT } },
    });
    return client;
}

/** A subnet with a supervisor, and with real devices that answer the asker alone. */
async function openSubnet(laptop: Namespace, adapter: string, prefix: string, real: number[]) {
    // The subnet is a namespace of its own, joined to the laptop by a veth pair. The laptop's end
    // carries the adapter's name, but has no address and stays down until `plugIn`.
    const namespace = await Namespace.open(laptop);
    onTestFinished(() => namespace.close());
    namespace.ip(
        `link add eth0 type veth peer name ${adapter} netns ${laptop.id}`,
        `address add ${prefix}.1/24 broadcast + dev eth0`,
        `address add ${prefix}.9/24 broadcast + dev eth0`,
        'link set eth0 up',
    );
    const asked: string[] = [];
    // On Linux a socket bound to the broadcast address receives only what is sent to that address.
    // The real devices therefore need a second socket, from whose own address their answers come.
    const hears = await namespace.bind(`${prefix}.255`, PORT);
    const answers = await namespace.bind(`${prefix}.1`, PORT);
    hears.on('message', (octets, from) => {
        const range = Member(Decode(octets).UnconfirmedRequestPDU, 'WhoIsRequest');
        // The supervisor's broadcasts arrive here too. Leaving them out keeps `asked` to the
        // laptop's questions, and keeps the real devices from answering the supervisor.
        if (!range || from.address === `${prefix}.9`) return;
        asked.push(from.address);
        for (const instance of real) {
            const iAm = {
                iAmDeviceIdentifier: { type: 8, instance },
                ...{ maxApduLengthAccepted: 1476, segmentationSupported: 3, vendorId: 5 },
            };
            // Sent to the asker alone. The supervisor doesn't hear the real devices, so whatever
            // it collects comes from the client.
            answers.send(Frames.Request('iAm', iAm as never), from.port, from.address);
        }
    });
    const supervisor = await namespace.bind(`${prefix}.9`, PORT);
    supervisor.setBroadcast(true);
    let heard: number[] = [];
    supervisor.on('message', octets => {
        // Anything but an I-Am gives no device and is passed over.
        const device = ObjectIdOf(Member(Decode(octets).UnconfirmedRequestPDU, 'IAmRequest'), 'IAmDeviceIdentifier');
        if (device) heard.push(device.instance);
    });
    return {
        asked,
        plugIn: () => laptop.ip(`address add ${prefix}.2/24 broadcast + dev ${adapter}`, `link set ${adapter} up`),
        /** Whom of ours the supervisor finds. */
        async whoIs(): Promise<number[]> {
            // Emptied for each question, so that late answers to an earlier one don't count. The
            // answers are sorted because their order of arrival isn't fixed; duplicates stay in,
            // and a device that answers twice fails the comparison.
            heard = [];
            supervisor.send(Frames.Request('whoIs', {} as never, { destination: GLOBAL }), PORT, `${prefix}.255`);
            await new Promise(resolve => setTimeout(resolve, 500));
            return heard.toSorted((a, b) => a - b);
        },
    };
}

it.runIf(canIsolate)(
    'virtual devices give way to real ones in every subnet in which they answer, also in a later one',
    async () => {
        const laptop = await Namespace.open();
        onTestFinished(() => laptop.close());
        // The real devices decide the outcome: none in the first subnet, a twin of 1001 in the
        // second, a twin of 1002 in the one plugged in later.
        const wifi = await openSubnet(laptop, 'wlan0', '10.48.0', []);
        const building = await openSubnet(laptop, 'eth0', '10.47.0', [1001]);
        const later = await openSubnet(laptop, 'eth1', '10.49.0', [1002]);
        wifi.plugIn();
        laptop.ip('route add default via 10.48.0.1');
        building.plugIn();
        await startClient(laptop);
        // 1001 is missing in the first subnet as well, although its real twin is only in the
        // second: a virtual device gives way everywhere at once.
        const ours = [1002, OUR_INSTANCE];
        await until('1002 is there', async () => (await building.whoIs()).includes(1002));
        expect([await building.whoIs(), await wifi.whoIs()]).toEqual([ours, ours]);

        later.plugIn();
        // A cable that was just plugged in carries nothing for up to a second.
        const found = await until('the supervisor there finds somebody', async () => {
            const instances = await later.whoIs();
            return instances.length > 0 && instances;
        });
        // 1002 must not show itself here before this subnet has been asked about it, or for a
        // while two devices would have the same number.
        expect(found).toEqual([OUR_INSTANCE]);
        await until('the later subnet is asked', () => later.asked.length > 0);
        // Time for the real 1002 to be heard and the virtual one to be withdrawn. After that only
        // the client's own device is left in all three subnets.
        await new Promise(resolve => setTimeout(resolve, 5000));
        for (const subnet of [wifi, building, later]) expect(await subnet.whoIs()).toEqual([OUR_INSTANCE]);
    },
);

it.runIf(canIsolate)('virtual devices answer through a tunnel once a BBMD behind it distributes their questions', async () => {
    const laptop = await Namespace.open();
    onTestFinished(() => laptop.close());
    const site = await Namespace.open(laptop);
    onTestFinished(() => site.close());
    const [bbmd, supervisor] = ['10.20.0.1', '10.20.0.9'];
    // The veth pair plays the tunnel. The laptop's address lies outside the site's /24, so the
    // site needs a route of its own to it.
    site.ip(
        `link add eth0 type veth peer name tun0 netns ${laptop.id}`,
        ...[bbmd, supervisor].map(address => `address add ${address}/24 dev eth0`),
        'link set eth0 up',
        'route add 10.8.0.2 dev eth0',
    );
    // A /32 address has no subnet to broadcast to. The client can be found only through the BBMD
    // with which it registers.
    laptop.ip('address add 10.8.0.2/32 dev tun0', 'link set tun0 up', 'route add default dev tun0');
    const [distributor, asker] = [await site.bind(bbmd, PORT), await site.bind(supervisor, PORT)];
    let isRegistered = false;
    let heard: (number | undefined)[] = [];
    distributor.on('message', (octets, from) => {
        const REGISTER = 5;
        // The second octet of a BACnet/IP message is its function, and 5 is
        // Register-Foreign-Device. Other messages are left to the listener below.
        if (octets[1] !== REGISTER) return;
        isRegistered = true;
        // A BVLC-Result, six octets long, whose code 0 tells the client that it is registered.
        distributor.send(Buffer.from('810000060000', 'hex'), from.port, from.address);
    });
    // Both sockets fill one list, so it doesn't matter whether an I-Am goes to the BBMD or
    // straight to the asker. Messages without a device add `undefined`, which the searches for
    // 1001 and 1002 ignore.
    for (const socket of [distributor, asker])
        socket.on('message', octets => {
            const iAm = Member(Decode(octets).UnconfirmedRequestPDU, 'IAmRequest');
            heard.push(ObjectIdOf(iAm, 'IAmDeviceIdentifier')?.instance);
        });
    const client = await startClient(laptop);
    const register = () =>
        client.send(N.EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH, {
            action: N.EVENT_BACNET_CLIENT_SEND_REGISTER_FOREIGN_DEVICE,
            parameters: { networkKey: `/IP/${bbmd}:${PORT}/0`, timeToLive: 600 },
        });
    await sendUntil('the BBMD has registered us', register, () => isRegistered);
    await until('they announce themselves', () => heard.includes(1001) && heard.includes(1002));
    // The announcements have named the same devices already; without this they would pass for
    // answers to the question that follows.
    heard = [];
    asker.send(Frames.Request('whoIs', {} as never, { destination: GLOBAL }), PORT, '10.8.0.2');
    await until('they answer', () => heard.includes(1001) && heard.includes(1002));
});
