/*
 * Feeds octets to a Receiver one by one, on a clock that the rows move on, and compares what it
 * finds as a string of types. All rows but the first end with a token, whose 0 shows that the
 * receiver has found its way back.
 */
import { expect, it } from 'vitest';
import { encodeFrame, frameTypes } from './Frame';
import { Receiver } from './Receiver';

const OURS = 4;
const FRAME_ABORT = 30;
const { token, dataExpectingReply: asking } = frameTypes;
const frame = (type: number, destination: number, data = Buffer.alloc(0)) => encodeFrame({ type, destination, source: 9, data });
const changed = (octets: Buffer, at: number) => octets.map((octet, index) => (index === at % octets.length ? octet ^ 1 : octet));
const toUs = frame(token, OURS);
const request = frame(asking, OURS, Buffer.from('0104', 'hex'));
/**
 * Serves as data: a receiver that looked for preambles in there would report 0 twice more.
 */
const inside = Buffer.concat([toUs, toUs]);

/** The sound frames by their type, and "-" for a broken one. */
function heard(...parts: (Uint8Array | number)[]): string {
    const receiver = new Receiver(OURS, FRAME_ABORT);
    let now = 0;
    const found = parts.flatMap(part => {
        if (typeof part === 'number') now += part;
        // lapse comes first, so a gap of 31 ms breaks the frame before the next octet could join
        // it; one of 20 leaves it open.
        return [receiver.lapse(now), ...(typeof part === 'number' ? [] : [...part].map(octet => receiver.take(octet, now, now)))];
    });
    return found.flatMap(one => (one ? (one.isSound ? one.type : '-') : [])).join(' ');
}

// For us 502 octets of data are refused at the header, where 501 pass; the zeros that follow are
// then mere noise. For others the limit is 2043.
it.each([
    ['frames behind noise', [Buffer.from('00ff5555', 'hex'), toUs, request], '0 5'],
    ['a frame in two heaps', [request.subarray(0, 9), 20, request.subarray(9), toUs], '5 0'],
    ['a frame that stops', [request.subarray(0, 9), 31, toUs], '- 0'],
    ['a wrong header', [changed(toUs, 7), toUs], '- 0'],
    ['wrong data', [changed(request, -1 + request.length), toUs], '- 0'],
    ['wrong data for another', [changed(frame(asking, 5, Buffer.from('0104', 'hex')), 9), toUs], '5 0'],
    ['a frame inside the data for another', [frame(asking, 5, inside), toUs], '5 0'],
    ['an extended frame', [frame(32, OURS, Buffer.alloc(1500, toUs)), toUs], '32 0'],
    ['the longest message for us', [frame(asking, OURS, Buffer.alloc(501)), toUs], '5 0'],
    ['too long a message for us', [frame(asking, OURS, Buffer.alloc(502)), toUs], '- 0'],
    ['a length that no frame has', [frame(32, 5, Buffer.alloc(2044)), toUs], '- 0'],
])('hears %s', (_, parts, expected) => {
    expect(heard(...parts)).toBe(expected);
});
