import type { ChannelRow, Party, RowsOf } from './ChannelRow';
import { CHANNELS, QUEUED_CHANNELS, type QueuedMessage } from './Channels';

/** What follows from the channel table: each window's typed end, its rights, and the broker's routes. */

export type { Party } from './ChannelRow';

type Row = RowsOf<typeof CHANNELS>;
type SentRow = Extract<Row, { kind: 'sent' }>;
type AskedRow = Extract<Row, { kind: 'asked' }>;
type PayloadIn<R extends Row> = Parameters<NonNullable<R['payload']>>[0];
type ArrivalName<R extends Row> = [NonNullable<R['twin']>] extends [never] ? R['name'] : RowsOf<NonNullable<R['twin']>> & string;

/** By channel: what a party may send, what it may ask, and what it hears. */
export type Sends<P extends Party> = { [R in SentRow as P extends R['from'][number] ? R['name'] : never]: PayloadIn<R> };
export type Asks<P extends Party> = { [R in AskedRow as P extends R['from'][number] ? R['name'] : never]: PayloadIn<R> };
export type Answers = { [R in AskedRow as R['name']]: NonNullable<R['answer']>[0] };
export type Hears<P extends Party> = {
    [R in SentRow as P extends R['to'][number] ? ArrivalName<R> : never]: NonNullable<R['arrives']>[0];
};

/** The arguments behind a channel's name. */
export type Given<Payload> = undefined extends Payload ? [payload?: Payload] : [payload: Payload];

interface End<Sent, Asked, Answered, Heard> {
    /** False: the message was not taken. */
    send<C extends keyof Sent & string>(channel: C, ...payload: Given<Sent[C]>): boolean;
    invoke<C extends keyof Asked & keyof Answered & string>(channel: C, ...payload: Given<Asked[C]>): Promise<Answered[C]>;
    /** Answers the function that takes the listener off again. */
    on<C extends keyof Heard & string>(channel: C, listener: (payload: Heard[C]) => void): () => void;
    off<C extends keyof Heard & string>(channel: C, listener: (payload: Heard[C]) => void): void;
}

/** One window's end of the channels. */
export type Link<P extends Party> = { [Each in Party]: End<Sends<Each>, Asks<Each>, Answers, Hears<Each>> }[P];

/** What the main process listens to: whatever a window sends. */
export type ToMain = keyof Sends<Exclude<Party, 'main'>>;

/** The main process's own message to a window. False: nobody is there to take it. */
export function SendToWindow<C extends keyof Sends<'main'>>(
    window: { send(channel: string, payload?: unknown): boolean } | undefined,
    channel: C,
    ...[payload]: Given<Sends<'main'>[C]>
): boolean {
    return window?.send(channel, payload) ?? false;
}

const rows: ChannelRow[] = Object.values(CHANNELS);

/** A page shows texts of the network's devices: it reaches no channel but its own. */
export function MaySend(party: Party): (channel: string) => boolean {
    const names = new Set(rows.filter(({ from }) => from.includes(party)).map(({ name }) => name));
    return channel => names.has(channel);
}

export const IsQueuedChannel = (name: unknown): name is QueuedMessage['action'] =>
    Object.values(QUEUED_CHANNELS).some(row => row.name === name);

export interface Route {
    channel: ToMain;
    arrivesAs: string;
    from: readonly Party[];
    to: readonly Exclude<Party, 'main'>[];
}

/** What goes from one window to another. */
export const ROUTES: readonly Route[] = rows.flatMap(({ name, from, to, twin = {} }) =>
    !from.includes('main') && to.every(party => party !== 'main')
        ? { channel: name as ToMain, arrivesAs: Object.values(twin)[0] ?? name, from, to }
        : [],
);
