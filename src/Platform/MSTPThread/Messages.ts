import type { Frame } from './Frame';
import type { KeptFrame, Line, LineSettings } from './Line';
import type { Request } from './SendQueue';

/** What the client and the process of the line tell each other. */

export interface OpenOrder extends LineSettings {
    port: string;
    keepsFrames: boolean;
}

export type Order =
    | { open: OpenOrder }
    | { send: Uint8Array; to: number }
    | { withdraw: Request }
    | { forgetObserved: true }
    /** It passes the token on before it ends. */
    | { close: true };

export type Outcome =
    | { joined: true }
    /** The serial library's text. */
    | { notOpened: string }
    | { refused: 'taken' | 'unreadable' }
    | { lost: string };

/** What has gathered since the last report. */
export interface Report {
    outcome?: Outcome;
    received: Frame[];
    requestsLeft: Request[];
    kept: KeptFrame[];
    droppedFrames: number;
    /** Messages taken from the client so far, and how many of them wait for our turn. */
    taken: number;
    waiting: number;
    /** Withdrawals carried out so far: what has left before them stands in this report, or in an earlier one. */
    withdrawals: number;
    status?: ReturnType<Line['status']>;
}
