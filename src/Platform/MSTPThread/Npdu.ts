/** A node behind a router, by hexadecimal address; network 0 is the bus itself. */
export interface Station {
    network: number;
    address: string;
}

/** What the line has to know of a message of the network layer (clauses 6.2 and 20.1.2). */
export interface NpduFacts {
    expectingReply: boolean;
    to: Station;
    from: Station;
    apdu?: { type: number; isSegmented: boolean; invokeId: number; isFromServer: boolean };
}

const control = { networkMessage: 0x80, destination: 0x20, source: 0x08, expectingReply: 0x04 };
const CONFIRMED_REQUEST = 0;
const UNCONFIRMED_REQUEST = 1;
const COMPLEX_ACK = 3;
const SEGMENT_ACK = 4;
const SEGMENTED = 0x08;
/** Of a Segment-ACK. */
const FROM_SERVER = 0x01;

/** Octets beyond the end read as 0: a message that is cut short is the receiver's to refuse. */
export function factsOf(npdu: Uint8Array): NpduFacts {
    const [, bits = 0] = npdu;
    let at = 2;
    const station = (isGiven: number): Station => {
        if (!isGiven) return { network: 0, address: '' };
        const [high = 0, low = 0, length = 0] = npdu.subarray(at);
        const start = at + 3;
        at = start + length;
        return { network: high * 256 + low, address: Buffer.from(npdu.subarray(start, at)).toString('hex').toUpperCase() };
    };
    const to = station(bits & control.destination);
    const from = station(bits & control.source);
    if (bits & control.destination) at++;
    const facts = { expectingReply: (bits & control.expectingReply) !== 0, to, from };
    if (bits & control.networkMessage) return facts;
    const first = npdu[at] ?? 0;
    const type = first >> 4;
    if (type === UNCONFIRMED_REQUEST) return facts;
    const isSegmented = (type === CONFIRMED_REQUEST || type === COMPLEX_ACK) && (first & SEGMENTED) !== 0;
    const isFromServer = (first & FROM_SERVER) !== 0;
    return {
        ...facts,
        apdu: { type, isSegmented, invokeId: npdu[at + (type === CONFIRMED_REQUEST ? 2 : 1)] ?? 0, isFromServer },
    };
}

export const isConfirmedRequest = ({ apdu }: NpduFacts) => apdu?.type === CONFIRMED_REQUEST;

/** A request, or the Segment-ACK without which its answer doesn't go on. */
export const isAwaitingAnswer = (facts: NpduFacts) =>
    isConfirmedRequest(facts) || (facts.apdu?.type === SEGMENT_ACK && !facts.apdu.isFromServer);

/** Whether a request can be answered without another turn on the bus. */
export const mayBeAnsweredAtOnce = (request: NpduFacts) => isConfirmedRequest(request) && !request.apdu?.isSegmented;

export const isSame = (one: Station, other: Station) => one.network === other.network && one.address === other.address;

/** Also by the first segment of an answer, which has to wait for our turn. */
export const isAnswerTo = (request: NpduFacts, { apdu, to }: NpduFacts) =>
    apdu !== undefined &&
    apdu.type !== CONFIRMED_REQUEST &&
    apdu.type !== SEGMENT_ACK &&
    apdu.invokeId === request.apdu?.invokeId &&
    isSame(to, request.from);
