/** How it stands with the acknowledgement of a notification. */
export type Acknowledgement =
    /** The device waits for it, if it has asked for one. */
    | 'awaited'
    /** It waits for that of a later alarm in its place. */
    | 'overtaken'
    /** It has refused it, as it no longer holds this alarm, such as after a restart. */
    | 'forgotten'
    /** It has accepted it. */
    | 'given';

const WEIGHTS: Record<Acknowledgement, number> = { awaited: 0, overtaken: 1, forgotten: 2, given: 3 };

/** What is known already stays where it says more. */
export const Settle = <Entry extends { acknowledgement: Acknowledgement }>(entry: Entry, to: Acknowledgement): Entry =>
    WEIGHTS[to] > WEIGHTS[entry.acknowledgement] ? { ...entry, acknowledgement: to } : entry;
