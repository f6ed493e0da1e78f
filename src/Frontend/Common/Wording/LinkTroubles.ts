import type { NetworkStateRecord } from '../../stores/NetworkState';

/** What ails the link in use, which isn't given up: what was asked on it still counts. */
export interface LinkTrouble {
    networkName: string;
    /** BACnet/IP is "away", be it one of several adapters, and a hub is "lost". "noToken" and "unheard" are those of a trunk. */
    kind: 'away' | 'lost' | 'noToken' | 'unheard' | 'failover';
    /** Nothing is connected until the link has come back by itself. */
    isDown: boolean;
    /** The client's sentence for the user. */
    message: string;
}

interface Texts {
    /** These three stand on the Connect page. */
    badge: string;
    tone: 'info' | 'warning';
    line: string;
    /** Above values that were read before. */
    note: string;
}

const TEXTS: Record<LinkTrouble['kind'], Partial<Texts> & Pick<Texts, 'badge'>> = {
    away: { badge: 'Network away' },
    lost: {
        badge: 'Connecting',
        tone: 'info',
        line: 'The connection to the hub was lost. The Brindor keeps trying to join again.',
        note: 'The connection was lost, and the Brindor keeps trying to restore it.',
    },
    noToken: { badge: 'No token' },
    unheard: { badge: 'Nobody heard' },
    failover: { badge: 'At the failover hub', line: "Devices that are at the primary hub don't answer." },
};

/** Where the table has no text, the client's sentence stands. */
export const TextsOfTrouble = ({ kind, message }: LinkTrouble): Texts => ({
    ...{ tone: 'warning', line: message, note: message },
    ...TEXTS[kind],
});

/** Undefined for a network that is well, or not in use. */
export function TroubleOf({ networkName, state, error }: NetworkStateRecord): LinkTrouble | undefined {
    if (!error || (state !== 'connected' && state !== 'connecting')) return undefined;
    const trouble = { networkName, isDown: state === 'connecting', message: error.message };
    if (networkName === 'BACnetIP') return { ...trouble, kind: 'away' };
    if (trouble.isDown) return { ...trouble, kind: 'lost' };
    if (error.code === 'FAILOVER_HUB') return { ...trouble, kind: 'failover' };
    return { ...trouble, kind: error.code === 'UNHEARD' ? 'unheard' : 'noToken' };
}
