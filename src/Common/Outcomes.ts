/** What has become of a request. The sentence that goes with it is for people: nothing is decided by that. */
export type Outcome =
    /** It has left, or a local task is done. The reply to a confirmed one is still to come. */
    | 'sent'
    /** The device has answered with an Error, Reject or Abort. */
    | 'refused'
    /** A reply came that our protocol layer couldn't decode. */
    | 'unreadable'
    /** It has left, and no reply came in time. The device may have carried it out. */
    | 'unanswered'
    /** A router has not passed it on. */
    | 'undelivered'
    /** The client window stopped before a reply came. The device may have carried it out. */
    | 'lost'
    /** It was still waiting here when it was given up: no token, a sleep of the computer, a network that was away, or its user's Stop. */
    | 'noTurn'
    /** An equal, newer one was sent in its place. */
    | 'replaced'
    /** It was taken out of the queue. */
    | 'cancelled'
    /** The protocol layer or its link took nothing. */
    | 'notTaken'
    /** It was refused here, before anything could leave. */
    | 'notSent';

/** Whether it has left, and whoever should answer has kept silent. */
export const IsUnanswered = (outcome: Outcome | undefined): boolean => outcome === 'unanswered' || outcome === 'undelivered';

const UNSENT: readonly (Outcome | undefined)[] = ['noTurn', 'replaced', 'cancelled', 'notTaken', 'notSent'];

/** Whether no device can have seen it. */
export const IsUnsent = (outcome: Outcome | undefined): boolean => UNSENT.includes(outcome);

/** Whether its result has come, and says that nothing will come of it. */
export const HasFailed = ({ outcome }: { outcome?: Outcome }): boolean => outcome !== undefined && outcome !== 'sent';
