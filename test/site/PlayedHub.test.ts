/*
 * Starts two hubs on loopback addresses in front of one small building and visits them as a node
 * would, over TLS with a certificate from the shared authority. A visit connects, sends a
 * broadcast once it is accepted, and gathers the answers by source network. The order of visits
 * matters: the first hub serves, dies, leaves the second to serve, returns at its old address, and
 * at last turns away a visitor without a certificate.
 */
import { readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import { readFrame } from '../../src/Platform/BACnetStack/Frame/Frame';
import { CertificateAuthority, HubWire, PlayedHub, Site, SmallBuilding } from '.';

const octets = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');

it('leads a node with a certificate to the building behind two hubs, of which either may die and return', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'hub-'));
    const authority = new CertificateAuthority(folder);
    const certificates = { ...authority.issue('Hub'), authority: authority.certificate };
    const hubs = [new PlayedHub({ host: '127.0.0.1' }, certificates), new PlayedHub({ host: '127.0.0.2' }, certificates)];
    for (const hub of hubs) await hub.start();
    const site = await new Site(SmallBuilding()).open(new HubWire(hubs));
    onTestFinished(async () => {
        site.close();
        for (const hub of hubs) hub.die();
        await rm(folder, { recursive: true });
    });
    const own = authority.issue('Node');

    /** The devices that answer through the hub, by the network that they are on. */
    const visit = async (hub: PlayedHub, options = { cert: readFileSync(own.certificate), key: readFileSync(own.key) }) => {
        const networks: (number | undefined)[] = [];
        // Hubs are known by their authority, not by their name.
        const trust = { ca: readFileSync(authority.certificate), checkServerIdentity: () => undefined } as object;
        const socket = new WebSocket(hub.uri, 'hub.bsc.bacnet.org', { ...options, ...trust });
        onTestFinished(() => socket.terminate());
        const over = new Promise((_, reject) => socket.on('error', reject));
        socket.on('message', (frame: Buffer) => {
            const { sc, npdu, apdu } = readFrame(2, frame)!;
            // The broadcast has to wait for ConnectAccept, because the hub drops what comes from a
            // socket that it has not admitted.
            if (sc!.functionName === 'ConnectAccept') socket.send(octets('01040002 ffffffffffff 0120ffff00ff 1008'));
            if (apdu?.kind === 'unconfirmedRequest' && apdu.service === 0) networks.push(npdu?.source?.network);
        });
        socket.on('open', () => socket.send(octets(`06000001 020202020202 ${'11'.repeat(16)} 0640 05d9`)));
        // A socket error ends the visit at once with its own message, which the ECONNREFUSED check
        // below needs; too few answers run into the timeout instead.
        await Promise.race([over, vi.waitFor(() => expect(networks).toHaveLength(7), 10_000)]);
        return networks.filter(network => network === 2001).length;
    };
    expect(await visit(hubs[0]!)).toBe(3);
    hubs[0]!.die();
    await expect(visit(hubs[0]!)).rejects.toThrow('ECONNREFUSED');
    expect(await visit(hubs[1]!)).toBe(3);
    // The hub has kept the port it got at its first start, so its uri still holds.
    await hubs[0]!.start();
    expect(await visit(hubs[0]!)).toBe(3);
    // Empty options replace the default ones, so no client certificate is offered and the hub
    // refuses the TLS connection.
    await expect(visit(hubs[0]!, {} as never)).rejects.toThrow();
});
