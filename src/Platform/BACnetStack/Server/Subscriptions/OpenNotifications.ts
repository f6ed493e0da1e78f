import type { Address, Answer, HostedNode, LinkPort, Transport, Withdraw } from '../../Engine/Contracts';

/** Toward one peer: it isn't flooded, and invoke ids are left for our own requests. */
const MAX_OPEN: Readonly<Record<LinkPort, number>> = { 56: 8, 57: 8, 58: 2 };

interface ConfirmedNotification {
    readonly to: Address;
    readonly sender: HostedNode;
    readonly service: number;
    readonly body: Uint8Array;
    done?(kind: Answer['kind'] | 'timeout'): void;
    /** It has been given up before an answer came. */
    withdrawn?(): void;
}

/** The confirmed notifications of all kinds on their way, by `peerKey`. Whoever sends them has one open at a time. */
export class OpenNotifications {
    private readonly byPeer = new Map<string, Map<object, Withdraw>>();

    constructor(private readonly transport: Transport) {}

    hasRoom(peer: string, port: LinkPort, owner: object): boolean {
        const open = this.byPeer.get(peer);
        return !open || (!open.has(owner) && open.size < MAX_OPEN[port]);
    }

    /** False when it hasn't gone out. */
    start(peer: string, owner: object, { to, sender, service, body, done, withdrawn }: ConfirmedNotification): boolean {
        const withdraw = this.transport.startConfirmed(to, service, body, { sender }, ({ kind }) => {
            this.close(peer, owner);
            done?.(kind);
        });
        if (!withdraw) return false;
        const open = this.byPeer.get(peer) ?? new Map<object, Withdraw>();
        this.byPeer.set(peer, open);
        open.set(owner, () => {
            withdraw();
            withdrawn?.();
        });
        return true;
    }

    withdraw(peer: string, owner: object): void {
        this.byPeer.get(peer)?.get(owner)?.();
        this.close(peer, owner);
    }

    private close(peer: string, owner: object): void {
        const open = this.byPeer.get(peer);
        open?.delete(owner);
        if (open?.size === 0) this.byPeer.delete(peer);
    }
}
