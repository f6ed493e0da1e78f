/*
 * Builds ReadRange acknowledgements from hex and checks how their log records are read. The first
 * test follows a datum to the text shown for it, the second checks what surrounds the records, and
 * the third feeds in damaged input.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { Decode } from '../../../test/Packets';
import { LogValueText } from '../../Common/LogValueText';
import { Member } from '../../Common/Packet';
import type { ReadRangeRecords } from '../../Common/Records/LogRecords';
import { AttachReadRangeRecords } from './MessageProcessor';
import { DecodeReadRangeRecords } from './ReadRangeRecords';

/**
 * Object identifiers, with the type in the upper 10 bits and the instance below: `05000001` is
 * type 20, instance 1.
 */
const [TREND, EVENT, MULTIPLE, AUDIT] = ['05000001', '06400001', '06c00001', '0f400001'];
/**
 * The timestamp stands between `0e` and `0f`, the datum between `1e` and `1f`. The date octets `7c
 * 03 05` are 1900 + 124, March, 5.
 */
const record = (datum: string, flags = '') => `0e a47c030502 b40e0709ff 0f 1e ${datum} 1f ${flags}`;
/**
 * The result flags `05c0` have 5 unused bits, which leaves 110: first item, last item, no more.
 */
const ack = (log: string, records: string, end = '') =>
    Buffer.from(`30071a 0c${log} 1983 3a05c0 4902 5e ${records} 5f ${end}`.replaceAll(' ', ''), 'hex');

it.each([
    [TREND, '2c3dcccccd', '0.1'],
    // With seven digits a counter's last steps would be lost.
    [TREND, '2c4996b43e', '1234567.8'],
    [TREND, '2c7fc00000', 'NaN'],
    [TREND, '1901', 'true'],
    [TREND, '5aff38', '-200'],
    [TREND, '6a05a0', '101'],
    [TREND, '78', 'Null'],
    [TREND, '8e 9102 911f 8f', 'Failure: error class 2, error code 31'],
    [TREND, '9c3f000000', 'Clock changed by 0.5 s'],
    [TREND, 'ae 220b0c af', 'Value (3 octets): 220b0c'],
    [TREND, 'ae 5508 4132d67f00000000 af', '1234559'],
    [TREND, 'ae 5508 4132d67f00000000 2101 af', 'Value (12 octets): 55084132d67f000000002101'],
    [MULTIPLE, '1e 8e 5508 fff0000000000000 8f 1f', '-Infinity'],
    [MULTIPLE, '0a0520', 'Log status: log interrupted'],
    [MULTIPLE, '1e 1c41ac0000 0901 2903 1f', '21.5, true, 3 (enumerated)'],
    [
        EVENT,
        '1e 0901 1c020004d2 2c00000001 3e 1901 3f 6905 8902 a900 b903 ce 5e 5f cf 1f',
        'Event notification from device 1234, object 0:1, event type 5, notify type 2, state 0 to 3',
    ],
])('reads from log %s the datum %s as the page words it: %s', (log, datum, text) => {
    // JSON turns NaN and infinity into null, so those rows pass only if the decoder carries them
    // in another form.
    const travelled = JSON.parse(JSON.stringify(DecodeReadRangeRecords(ack(log, record(datum))))) as ReadRangeRecords;
    expect(travelled.records.map(each => LogValueText(each.datum))).toEqual([text]);
});

it('gives the flags and numbers around the records, in the packet and as a tree', () => {
    // `2a0490` leaves the four bits 1001, in alarm and out of service; the second record has no
    // flags. The closing `6911` is sequence number 17.
    const apdu = ack(TREND, record('4905', '2a0490') + record('4906'), '6911');
    // The 6 added octets are the BVLC header of 4 and an NPDU of 2.
    const frame = Uint8Array.of(0x81, 10, 0, apdu.length + 6, 1, 0, ...apdu);
    const packet = { BACnetPacket: Decode(frame) };
    AttachReadRangeRecords(packet, frame, 0);
    const attached = Member(packet.BACnetPacket.ComplexAckPDU, 'ReadRangeAck');
    expect(attached?.DecodedLogRecords).toMatchObject({
        recordType: 'log',
        objectInstance: 1,
        itemCount: 2,
        firstSequenceNumber: 17,
        resultFlags: { firstItem: true, lastItem: true, moreItems: false },
    });
    const Timestamp = { _text: '2024-03-05 14:07:09.*' };
    expect(Member(attached, 'LogRecords')?.Record).toEqual([
        { Timestamp, Value: { _text: '5' }, StatusFlags: { _text: 'inAlarm, outOfService' } },
        { Timestamp, Value: { _text: '6' } },
    ]);
});

it('gives all records or none, and never fails', () => {
    const whole = ack(TREND, record('4905') + record('ae 2101 af'));
    // The last of these opens with a good record, and still nothing of it may be returned.
    const bad = [ack(AUDIT, ''), ack(EVENT, record('2e2f')), ack(TREND, record('4905') + record('2a0000'))];
    // The index serves as the length, which gives all beginnings of the message from empty to one
    // octet short.
    for (const apdu of [...bad, ...Array.from(whole, (_, length) => whole.subarray(0, length))])
        expect(DecodeReadRangeRecords(apdu)).toBeNull();
    // Any result will do for a changed octet, as long as nothing is thrown.
    fc.assert(
        fc.property(
            fc.nat(whole.length - 1),
            fc.nat(255),
            (at, octet) => void DecodeReadRangeRecords(Uint8Array.from(whole).with(at, octet)),
        ),
        { numRuns: 2000 },
    );
});
