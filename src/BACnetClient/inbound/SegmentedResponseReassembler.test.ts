/*
 * Builds raw segments of a ComplexACK from a short notation, feeds them to the reassembler and
 * compares the joined frames as hex. The cases cover order, repeats, restarts, senders that must
 * stay apart, the forwarded header, and the limits on time, count and length. Time is passed in as
 * a number, so no test has to wait.
 */
import { describe, expect, it } from 'vitest';
import { SegmentedResponseReassembler } from './SegmentedResponseReassembler';

const hex = (text: string) => Buffer.from(text.replaceAll(' ', ''), 'hex');
const two = (value: number) => value.toString(16).padStart(2, '0');

/** Feeds segments, written as "<sequence number><. for the last>=<data>"; answers the frames completed, else the kind. */
function feeder(networkType: 0 | 1 | 2 = 1, reassembler = new SegmentedResponseReassembler()) {
    return (segments: string, { header = '0100', source = '05', now = 0 } = {}) =>
        segments.split(' ').map(segment => {
            const [place = '', data = ''] = segment.split('=');
            // 38 marks the last segment and 3c one with more to follow; then come invoke id 07,
            // the sequence number, the window and the service 0c. `Number` reads "2." as 2, so the
            // dot needs no stripping.
            const frame = hex(`${header} ${place.endsWith('.') ? '38' : '3c'} 07 ${two(Number(place))} 10 0c ${data}`);
            if (networkType === 0) frame.writeUInt16BE(frame.length, 2);
            const result = reassembler.Accept(frame, networkType, source, now);
            return result.kind === 'complete' ? Buffer.from(result.message).toString('hex') : result.kind;
        });
}

describe('segments', () => {
    it.each([
        ['in order', '0=aa 1=bb 2.=cc', 'aabbcc'],
        ['with the last first', '2.=cc 0=aa 1=bb', 'aabbcc'],
        ['that come twice, or beyond the last', '0=aa 0=aa 2.=cc 5=ee 1=bb', 'aabbcc'],
        ['of a sender who starts over', '0=aa 2.=cc 0=aa 1=bb 2.=dd', 'aabbdd'],
        ['of a new reply after one was given up', '0=11 1=22 0=aa 2.=cc 1=bb', 'aabbcc'],
    ])('%s make one reply', (_, segments, data) => {
        // Keeps only completed frames, which begin with the network header 01; "pending" and
        // "repeated" drop out.
        expect(feeder()(segments).filter(result => result.startsWith('01'))).toEqual([`010030070c${data}`]);
    });

    it('of a finished reply never become part of the next one with its invoke id', () => {
        expect(feeder()('0=11 1.=22 1.=22 0=aa 1.=bb')).toEqual([
            'pending',
            '010030070c1122',
            'repeated',
            'pending',
            '010030070caabb',
        ]);
    });

    it.each([
        ['connections', 1, { source: '05' }, { source: '06' }],
        ['devices behind one router', 1, { header: '0108 0005 01 01' }, { header: '0108 0005 01 02' }],
        ['nodes on one hub', 2, { header: '0108 0001 020000000001 0100' }, { header: '0108 0001 020000000002 0100' }],
    ] as const)('of two %s stay apart', (_, networkType, one, other) => {
        const feed = feeder(networkType);
        const results = [feed('0=a1', one), feed('0=b1', other), feed('1.=a2', one), feed('1.=b2', other)].flat();
        // The last four characters are enough: "ding" is the end of "pending", and a finished
        // frame ends in its two data octets.
        expect(results.map(result => result.slice(-4))).toEqual(['ding', 'ding', 'a1a2', 'b1b2']);
    });
});

it('keeps a forwarded header and gives it the length of the whole', () => {
    // 12 octets of header, 3 of the ACK and 2 of data make 17, hence 0011 in the length field.
    expect(feeder(0)('0=aa 1.=bb', { header: '8104 0000 c000024d bac0 0100' })[1]).toBe('81040011c000024dbac0010030070caabb');
});

it('forgets a reply after a minute, beyond its cap, and when it grows too long', () => {
    const reassembler = new SegmentedResponseReassembler();
    const feed = feeder(1, reassembler);
    feed('0=aa');
    expect(feed('1.=bb', { now: 60_001 })).toEqual(['pending']);
    for (let source = 0; source < 1100; source++) feed('0=aa', { source: `s${source}`, now: 60_001 });
    // The count is taken before s100 completes and leaves the map. Of 1100 senders the newest 1024
    // remain, so s100 is still held.
    expect([reassembler.pendingCount, feed('1.=bb', { source: 's100', now: 60_001 })]).toEqual([1024, ['010030070caabb']]);
    const endless = Array.from({ length: 50 }, (_, number) => `${number}=${'00'.repeat(1400)}`).join(' ');
    expect(() => feed(endless)).toThrow(RangeError);
});
