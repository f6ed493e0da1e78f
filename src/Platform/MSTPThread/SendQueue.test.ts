/*
 * Checks which messages a SendQueue takes, hands out and withdraws, and from which frames on
 * requestIn sees an answer awaited, all with times given by hand.
 */
import { expect, it } from 'vitest';
import { MAX_WAITING, requestIn, SendQueue } from './SendQueue';

const request = (invokeId: number) => Buffer.from([1, 4, 0, 5, invokeId, 12]);

it('takes a bounded number of messages, and sends none that has waited too long', () => {
    const queue = new SendQueue(1);
    // The last of the 257 is refused. At 30,500 the first hundred have waited past the 30,000
    // allowed, while number 100 has waited only 29,500.
    const taken = Array.from({ length: MAX_WAITING + 1 }, (_, index) => queue.add(request(index), 9, index < 100 ? 0 : 1000));
    expect(taken.filter(Boolean)).toHaveLength(MAX_WAITING);
    expect(queue.next(30_500)?.data).toEqual(request(100));
});

it('withdraws the one request that has timed out', () => {
    const queue = new SendQueue(1);
    for (const mac of [8, 9]) for (const invokeId of [1, 2]) queue.add(request(invokeId), mac, 0);
    const station = { network: 0, address: '' };
    queue.withdraw({ mac: 9, invokeId: 1, station });
    // This and the next match nothing: no request has number 3, and number 2 went to a station of
    // network 0, not 7.
    queue.withdraw({ mac: 9, invokeId: 3, station });
    queue.withdraw({ mac: 9, invokeId: 2, station: { network: 7, address: '01' } });
    const left = Array.from({ length: queue.length }, () => {
        const frame = queue.next(0)!;
        // next leaves the frame in the queue, so without this each round would return the same
        // one.
        queue.remove(frame);
        return frame;
    });
    expect(left.map(({ destination, data }) => [destination, data[4]])).toEqual([
        [8, 1],
        [8, 2],
        [9, 2],
    ]);
});

it.each([
    ['a request', [0x00, 5, 7, 12], true],
    ['our Segment-ACK, without which the answer does not go on', [0x40, 7, 0, 4], true],
    ["a Segment-ACK for the peer's own request", [0x41, 7, 0, 4], false],
    ['an answer', [0x20, 7, 15], false],
])('knows whether an answer is awaited from %s on', (_, apdu, isAwaited) => {
    // The second octet asks for no reply here, so the verdict rests on the APDU alone.
    const frame = { type: 6, destination: 9, source: 1, data: Buffer.from([1, 0, ...apdu]) };
    const request = { mac: 9, invokeId: 7, station: { network: 0, address: '' } };
    expect(requestIn(frame)).toEqual(isAwaited ? request : undefined);
});

it('asks nobody for a reply to a broadcast', () => {
    const queue = new SendQueue(1);
    // The message itself expects a reply, and to a single station would go out as type 5.
    queue.add(request(1), 255, 0);
    expect(queue.next(0)?.type).toBe(6);
});
