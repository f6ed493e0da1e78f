/*
 * Checks the counts through their snapshot alone: which packets are walked for records, what a
 * failing walk leaves behind, and how sizes add up by channel.
 */
import { describe, expect, it } from 'vitest';
import { CBACnetDiagnostics } from './BACnetDiagnostics';

describe('BACnetDiagnostics', () => {
    it('counts every packet, and the records of one in 32', () => {
        const diagnostics = new CBACnetDiagnostics();
        const shared: Record<string, unknown> = { text: 'a' };
        shared.itself = shared;
        // Three records in all: this one, its list, and `shared`, which counts once though it is
        // listed twice and also holds itself.
        const ofThree = { list: [shared, shared, null, 1] };
        const unreadable = Object.defineProperty({}, 'field', {
            enumerable: true,
            get: () => {
                throw new Error('unreadable');
            },
        });
        // Packets 1, 33 and 65 are walked. They give 3 records, an error and 1 record: the total
        // is 4 over two samples, so the average is 2.
        for (let packet = 1; packet <= 65; packet++)
            diagnostics.recordDecodedPacket(packet === 33 ? unreadable : packet === 65 ? {} : ofThree);
        diagnostics.recordDecodeResult('no record');
        expect(diagnostics.getSnapshot()).toMatchObject({
            decodeMessageCount: 65,
            decodeObjectCountTotal: 4,
            decodeObjectCountMax: 3,
            decodeObjectCountAverage: 2,
            resultMessageCount: 1,
            resultObjectCountAverage: 0,
        });
    });

    it('adds up what was sent by channel, and names the first of the largest', () => {
        const diagnostics = new CBACnetDiagnostics();
        expect(diagnostics.getSnapshot()).toMatchObject({ outboundIpcMBTotal: 0, outboundIpcTopEvent: '' });
        const sent: [string, number][] = [
            ['a', 1_000_000],
            ['b', 400_000],
            ['b', 600_000],
            ['', 5],
            ['c', -1],
            ['c', NaN],
        ];
        // Three of the six count. Both `a` and `b` reach 1,000,000 bytes, and the earlier stays on
        // top; 2,000,000 / 1,048,576 is 1.907, rounded to 1.9.
        for (const [channel, bytes] of sent) diagnostics.recordOutboundIpcPayload(channel, bytes);
        expect(diagnostics.getSnapshot()).toMatchObject({
            outboundIpcMessageCount: 3,
            outboundIpcBytesTotal: 2_000_000,
            outboundIpcMBTotal: 1.9,
            outboundIpcTopEvent: 'a',
            outboundIpcTopEventBytes: 1_000_000,
        });
    });
});
