/** The form of one row of the channel table. */

export type Party = 'main' | 'frontend' | 'bacnetClient' | 'monitorListWindow' | 'referenceGuide';

/** The constant and the value that a message has on arrival, where the broker gives it another name. */
type Twin = Record<string, string>;

export interface ChannelRow {
    name: string;
    from: readonly Party[];
    to: readonly Party[];
    twin?: Twin;
}

interface TypedRow<Name, From, To, As, Payload> {
    name: Name;
    from: readonly From[];
    to: readonly To[];
    twin?: As;
    /** Never there: it only holds the type. So do `arrives` and `answer`. */
    payload?: (payload: Payload) => void;
}

export type RowsOf<Table> = Table[keyof Table];

/** A message without an answer. `Arrives` differs from `Payload` where the broker wraps it. */
export const sent =
    <const Name extends string, const From extends Party, const To extends Party, const As extends Twin = never>(
        name: Name,
        from: From[],
        to: To[],
        twin?: As,
    ) =>
    <Payload = void, Arrives = Payload>(): TypedRow<Name, From, To, As, Payload> & {
        kind: 'sent';
        arrives?: [Arrives];
    } => ({
        kind: 'sent',
        name,
        from,
        to,
        twin,
    });

/** A request that the main process answers. */
export const asked =
    <const Name extends string, const From extends Party>(name: Name, from: From[]) =>
    <Payload, Answer>(): TypedRow<Name, From, 'main', never, Payload> & { kind: 'asked'; answer?: [Answer] } => ({
        kind: 'asked',
        name,
        from,
        to: ['main'],
    });
