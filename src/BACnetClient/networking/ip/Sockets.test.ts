import { EventEmitter } from 'node:events';
import { beforeEach, expect, it, vi } from 'vitest';
import { BindSocket, CloseSocket } from './Sockets';

const ALL = '0.0.0.0';
const OWN = '10.0.0.2';
/** The addresses on which the port is held, by whatever program. */
const held = new Set<string>();

/** As Windows has it: who holds the port on all adapters and who holds it on one are no obstacle to each other. */
class WindowsSocket extends EventEmitter {
    private address?: string;

    bind({ address = ALL }: { address?: string }): this {
        const isFree = !held.has(address);
        if (isFree) held.add((this.address = address));
        setImmediate(() =>
            isFree ? this.emit('listening') : this.emit('error', Object.assign(new Error(), { code: 'EADDRINUSE' })),
        );
        return this;
    }

    close(closed: () => void): void {
        if (this.address) held.delete(this.address);
        closed();
    }
}
vi.mock('node:dgram', () => ({ createSocket: () => new WindowsSocket() }));

beforeEach(() => held.clear());

it.each([
    ['on all adapters', ALL, false],
    ['on the same adapter', OWN, false],
    ['on another adapter', '192.168.1.2', true],
])('on Windows, a port that another program holds %s is free for us: %s %s', async (_, other, isFree) => {
    held.add(other);
    const bound = BindSocket(47808, OWN, { platform: 'win32' });
    if (!isFree) {
        await expect(bound).rejects.toThrow(`${OWN}:47808 is already in use by another application`);
        expect([...held]).toEqual([other]);
        return;
    }
    const socket = await bound;
    expect([...held]).toEqual([other, OWN]);
    // As after a reconnect.
    await CloseSocket(socket);
    await BindSocket(47808, OWN, { platform: 'win32' });
    expect([...held]).toEqual([other, OWN]);
});
