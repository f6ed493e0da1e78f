import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { WaitAtMost } from '../../../Common/WaitAtMost';
import { BacnetIpPortInUse } from '../errors/NetworkErrors';

const BIND_LIMIT_MS = 10_000;

/** Ends when the port is free again; never fails. */
export function CloseSocket(socket: Socket): Promise<void> {
    return new Promise<void>(resolve => socket.close(resolve)).catch(() => undefined); // it was closed already
}

async function bind(port: number, address: string | null, reuseAddr: boolean): Promise<Socket> {
    const socket = createSocket({ type: 'udp4', reuseAddr });
    try {
        const bound = once(socket.bind({ port, address: address ?? undefined, exclusive: true }), 'listening');
        if (!(await WaitAtMost(bound, BIND_LIMIT_MS, undefined)))
            throw new Error(`Connect timeout after 10 seconds on port ${port}`);
        return socket;
    } catch (error) {
        await CloseSocket(socket);
        throw error;
    }
}

/**
 * On all interfaces without an address. A socket that can't be bound is closed. Windows gives out the port of one adapter although
 * another program holds it on all of them, and that program gets no answers any more: so it is tried on all of them first.
 */
export async function BindSocket(
    port: number,
    address: string | null,
    { reuseAddr = false, platform = process.platform } = {},
): Promise<Socket> {
    try {
        if (platform === 'win32' && address && !reuseAddr) await CloseSocket(await bind(port, null, reuseAddr));
        return await bind(port, address, reuseAddr);
    } catch (error) {
        const { code } = error as NodeJS.ErrnoException;
        throw code === 'EADDRINUSE' || code === 'EACCES' ? new BacnetIpPortInUse(port, address) : error;
    }
}

/** The address from which the system would send to that host. Connecting a UDP socket sends nothing. */
export async function SourceAddressTowards(host: string, port: number): Promise<string | undefined> {
    const socket = await BindSocket(0, null).catch(() => undefined);
    if (!socket) return undefined;
    try {
        socket.setBroadcast(true);
        socket.connect(port, host);
        await once(socket, 'connect');
        return socket.address().address;
    } catch {
        return undefined; // no route leads there
    } finally {
        await CloseSocket(socket);
    }
}
