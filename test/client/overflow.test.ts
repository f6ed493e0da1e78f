/*
 * Floods an IP link with 5100 replies before it gets a turn to handle them, and checks what
 * becomes of the 100 that don't fit. The link is the real one on a loopback socket, but the
 * replies are emitted on that socket directly. For each reply a request is entered as in flight
 * first, so that a lost one shows up as a request that fails.
 */
import type { Socket } from 'node:dgram';
import { expect, it, onTestFinished, vi } from 'vitest';
import { CBACnetIP } from '../../src/BACnetClient/networking/ip/BACnetIP';
import { BindSocket, CloseSocket } from '../../src/BACnetClient/networking/ip/Sockets';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import type { AdapterInfo } from '../../src/Common/Records/Adapters';
import { Frames } from '../Packets';
import type { TestClient } from '.';
import { CreateTestClient } from '.';

// Hoisted above the imports, because a module that reads the level while it loads would otherwise
// miss it.
vi.hoisted(() => (process.env.LOG_LEVEL = 'warn'));

const OWN = '127.47.9.2';

it("counts and logs the replies that the link's queue can't hold, and their requests time out", async () => {
    const probe = await BindSocket(0, OWN);
    const { port } = probe.address();
    await CloseSocket(probe);
    const sockets: Socket[] = [];
    const ip = new CBACnetIP({
        // A getter, since the client is made after the link and needs it: reading `client` here at
        // once would throw.
        get messenger() {
            return client.runtime.messenger;
        },
        ports: { IpPort: () => ({ address: OWN, broadcastAddress: '', udpPort: port }) },
        host: {
            getAdapter: async () => ({ address: OWN }) as AdapterInfo,
            subnets: () => new Map([['lo', [`${OWN}/255.0.0.0`]]]),
        },
        // push returns the new length, so the index is that of the socket just added; the test
        // keeps it to emit messages on.
        bind: async () => sockets[sockets.push(await BindSocket(0, OWN)) - 1]!,
    });
    const client: TestClient = await CreateTestClient([], { adapters: { BACnetIP: ip } });
    onTestFinished(ip.Disconnect);
    await client.StartClient();
    await ip.Connect({ adapter: 'lo', udp_port: port });

    for (let index = 0; index < 5100; index++) {
        // Spread over 50 addresses, because an invoke ID has just one octet: index 5099 becomes
        // address 149 with ID 101, and no pair occurs twice.
        const [address, invokeId] = [`127.47.9.${100 + (index % 50)}`, Math.floor(index / 50)];
        const parameters = { networkKey: `/IP/${address}:47808/0//${index % 50}`, _meta: { requestId: String(index) } };
        client.runtime.inFlight.set(parameters.networkKey, invokeId, {
            action: N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY,
            parameters,
        });
        // in one turn, as after the process has been busy
        sockets[0]!.emit('message', Buffer.from(Frames.ReadPropertyAck([0, index], 85, 1, { invokeId })), {
            address,
            port: 47808,
        });
    }
    await client.run(4000);

    const numbers = (from: number, length: number) => Array.from({ length }, (_, at) => String(from + at));
    // The oldest replies give way: 0 to 99 are lost, 100 to 5099 arrive in order.
    expect(client.page.replies.map(({ requestId }) => requestId)).toEqual(numbers(100, 5000));
    expect(client.sent(N.EVENT_BROKER_COMMAND_RESULT)).toMatchObject(
        numbers(0, 100).map(requestId => ({ requestId, ok: false })),
    );
    expect(client.sent(N.EVENT_STATS_UPDATE).flatMap(({ set }) => set)).toContainEqual({
        key: ['IP', 'RecvQueueDroppedMessages'],
        value: 100,
    });
    expect(client.logged().filter(line => line.includes('receive buffer overflow'))).toHaveLength(1);
});
