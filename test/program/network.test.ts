/*
 * Drives the running program over BACnet/IP: two programs finding each other, recovery from a lost
 * port, cable or address, and a capture on a full disk. The settings keep the program from
 * connecting by itself, so `connected` makes the first connection. It returns helpers that share
 * the lists filled by the listeners. `outcome` and `finds` empty their list, so each wait is met
 * by news and not by what an earlier step left behind.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { BrokerNames } from '../../src/Common/BrokerNames';
import type { BACnetIPSettings } from '../../src/Common/Settings';
import { ADAPTER, canIsolate, StartProgram, until, type Driver } from '.';

/** Connects the program; answers what a test asks of it. */
async function connected(program: Driver) {
    // The listeners stand before the first connect is sent, or its outcome could pass unheard and
    // `outcome` would wait in vain.
    const [states, packets, notices] = await Promise.all([
        program.listen(BrokerNames.EVENT_BACNET_CLIENT_NETWORK_STATE_CHANGED),
        program.listen(BrokerNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON),
        program.listen(BrokerNames.EVENT_FRONTEND_NOTIFICATION),
    ]);
    // Gives the error's message if there is one, else the bare state, so a test compares one
    // string: 'connected' or the complaint. Emptying the list drops every state received so far,
    // and the next call waits for a new one.
    const outcome = async () => {
        const state = await until('BACnet/IP has an outcome', () => states.find(({ networkName }) => networkName === 'BACnetIP'));
        states.length = 0;
        return state.error?.message ?? state.state;
    };
    const asks = {
        notices,
        outcome,
        async connect(block?: Partial<BACnetIPSettings>) {
            // `block` is spread last and so wins: `connect({ udp_port: 47809 })` changes the port
            // and keeps the adapter.
            const parameters = { BACnetIP: { enabled: true, adapter: ADAPTER, udp_port: 47808, ...block } };
            await program.send(BrokerNames.EVENT_BROKER_NETWORK_CONNECT, { action: 'bacnetClient:NetworkConnect', parameters });
            return outcome();
        },
        /** Sends a Who-Is, to all or to one address, and waits for that device's I-Am. */
        async finds(instance: number, address?: string) {
            packets.length = 0;
            const parameters = {
                networkKey: address ? `/IP/${address}/0` : '/IP/255.255.255.255:47808/65535',
                broadcast: !address,
            };
            await program.send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_PUSH, {
                action: BrokerNames.EVENT_BACNET_CLIENT_DISCOVER_DEVICES,
                parameters,
            });
            // The closing quote belongs to the search: without it, instance 1 would also be found
            // in "device, 1001".
            const isFound = (text: string) => text.includes('IAmRequest') && text.includes(`"device, ${instance}"`);
            await until(`device ${instance} answers`, () => packets.some(packet => isFound(JSON.stringify(packet))));
        },
    };
    expect(await asks.connect()).toBe('connected');
    return asks;
}

/** The main window leaves the connecting to the test. */
const settings = { network: { BACnetIP: { enabled: false } } };

describe.runIf(canIsolate)('on BACnet/IP', () => {
    it("two programs get each other's unicasts and broadcasts, on one adapter and on all", async () => {
        const first = await StartProgram({ settings, devices: [], instance: 1 });
        const second = await StartProgram({ settings, beside: first, instance: 2 });
        const [one, two] = await Promise.all([connected(first), connected(second)]);
        // The second program connects anew, now with another adapter setting, while the first
        // stays as it was. The searches below thus run between the two kinds of connection.
        expect(await two.connect({ adapter: 'unbound' })).toBe('connected');
        await second.logged('Broadcasts leave from 10.47.0.3');
        // `undefined` makes `finds` broadcast, the address makes it ask that one program.
        for (const address of [undefined, `${second.computer.address}:47808`]) await one.finds(2, address);
        for (const address of [undefined, `${first.computer.address}:47808`]) await two.finds(1, address);
    });

    it('says what is wrong with a taken port, a pulled cable and a changed address, and connects again', async () => {
        const program = await StartProgram({ settings });
        const { connect, outcome, finds, notices } = await connected(program);
        // Bound inside the program's own network namespace, so it is the program's port that is
        // taken. Port 47808 stays free for the connect after it.
        const other = await program.computer.namespace.bind('0.0.0.0', 47809);
        expect(await connect({ udp_port: 47809 })).toContain('10.47.0.2:47809 is already in use by another application');
        other.close();
        expect(await connect()).toBe('connected');

        await program.computer.pullCable();
        // No connect was asked for here: the program has to notice the loss and report it by
        // itself.
        expect(await outcome()).toContain('eth0 has lost its connection');
        expect(await connect()).toContain('The adapter does not exist');
        await program.computer.plugCable();
        expect(await connect()).toBe('connected');

        program.computer.changeAddress('10.47.0.9');
        expect(await outcome()).toContain('has changed from 10.47.0.2 to 10.47.0.9');
        await program.main.locator('[data-error-banner]').getByText('has changed from').waitFor();
        await until('the bell tells of a loss', () => JSON.stringify(notices).includes('Lost the connection to BACnetIP'));
        expect(await connect()).toBe('connected');
        await finds(1001);
        // The last Who-Is came from the new address, so the program has really bound anew and
        // doesn't just say so.
        expect(program.site.asked('whoIs', 1001).at(-1)?.from).toBe('10.47.0.9:47808');
    });

    it('tells once of a full disk under the capture, and then records a session that tshark reads', async () => {
        const program = await StartProgram({ settings });
        const { connect, finds, notices } = await connected(program);
        const file = join(program.documents, 'sessions', 'session.pcap');
        mkdirSync(join(file, '..'), { recursive: true });
        chmodSync(join(file, '..'), 0o777); // the program may run as another user
        // Each write to /dev/full fails with ENOSPC, which plays the full disk. The connection
        // itself must still succeed.
        symlinkSync('/dev/full', file);
        expect(await connect({ recordWiresharkLog: true })).toBe('connected');
        await finds(1001);
        await until('the user is told', () => JSON.stringify(notices).includes('the disk is full'));
        expect(program.log().match(/ENOSPC/g)).toHaveLength(1);

        // Removes the link, not the device behind it, so the next capture can create an ordinary
        // file under the same name.
        rmSync(file);
        expect(await connect({ recordWiresharkLog: true })).toBe('connected');
        await finds(2103);
        expect(await program.quit()).toBe(0);
        const shown = (filter: string) => execFileSync('tshark', ['-r', file, '-Y', filter], { encoding: 'utf8', stdio: 'pipe' });
        // `[^]*` also runs over line breaks, since tshark prints the request and its answer on
        // separate lines.
        expect(shown('bacapp')).toMatch(/who-Is[^]*i-Am device,2103/);
        expect(shown('_ws.malformed or _ws.expert.severity >= warning')).toBe('');
    });
});
