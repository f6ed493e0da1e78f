/** What the line has to know of a message of the network layer (clauses 6.2 and 20.1.2). */
export interface NpduFacts {
    expectingReply: boolean;
    /** Behind a router: network and address of the node that it is for, or that it comes from. Empty for the station itself. */
    to: string;
    from: string;
    apdu?: { type: number; isSegmented: boolean; invokeId: number };
}

const control = { networkMessage: 0x80, destination: 0x20, source: 0x08, expectingReply: 0x04 };
const CONFIRMED_REQUEST = 0;
const UNCONFIRMED_REQUEST = 1;
const COMPLEX_ACK = 3;
const SEGMENT_ACK = 4;
const SEGMENTED = 0x08;

/** Octets beyond the end read as 0: a message that is cut short is the receiver's to refuse. */
export function factsOf(npdu: Uint8Array): NpduFacts {
    const [, bits = 0] = npdu;
    let at = 2;
    const address = () => {
        const start = at;
        at += 3 + (npdu[at + 2] ?? 0);
        return Buffer.from(npdu.subarray(start, at)).toString('hex');
    };
    const to = bits & control.destination ? address() : '';
    const from = bits & control.source ? address() : '';
    if (bits & control.destination) at++;
    const facts = { expectingReply: (bits & control.expectingReply) !== 0, to, from };
    if (bits & control.networkMessage) return facts;
    const first = npdu[at] ?? 0;
    const type = first >> 4;
    if (type === UNCONFIRMED_REQUEST) return facts;
    const isSegmented = (type === CONFIRMED_REQUEST || type === COMPLEX_ACK) && (first & SEGMENTED) !== 0;
    return { ...facts, apdu: { type, isSegmented, invokeId: npdu[at + (type === CONFIRMED_REQUEST ? 2 : 1)] ?? 0 } };
}

export const isConfirmedRequest = ({ apdu }: NpduFacts) => apdu?.type === CONFIRMED_REQUEST;

/** Whether a request can be answered without another turn on the bus. */
export const mayBeAnsweredAtOnce = (request: NpduFacts) => isConfirmedRequest(request) && !request.apdu?.isSegmented;

/** Also by the first segment of an answer, which has to wait for our turn. */
export const isAnswerTo = (request: NpduFacts, { apdu, to }: NpduFacts) =>
    apdu !== undefined &&
    apdu.type !== CONFIRMED_REQUEST &&
    apdu.type !== SEGMENT_ACK &&
    apdu.invokeId === request.apdu?.invokeId &&
    to === request.from;
