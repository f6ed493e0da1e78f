/*
 * Checks the headers of all three link types from both sides. Received frames, given as hex, are
 * compared with the whole tree that they should show, and each is then cut at every length to see
 * that decoding doesn't throw. APDU headers are generated at random, written and read back. Since
 * a mistake made alike in writer and reader would pass such a round trip, the last block compares
 * some written messages with fixed octets.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { Reader } from '../Codec/Reader';
import { Writer } from '../Codec/Writer';
import { decodeFrame } from '../DecodeFrame';
import { treeOf } from '../testing/Frames';
import { readApduHeader, writeApduHeader, type ApduHeader } from './Apdu';
import { writeBvll } from './Bvll';
import type { NetworkType } from './Frame';
import { networkMessages } from './NetworkMessages';
import { writeScMessage } from './SecureConnect';

/**
 * The blanks only set the fields apart for the eye. They have to go first, because Buffer stops
 * decoding hex at the first character that isn't a digit of it.
 */
const octets = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');

/**
 * What a control octet of 0x80 shows: a network-layer message, no reply expected, lowest priority.
 * The case that carries an APDU replaces `_control` with '0'.
 */
const npdu = { _version: '1', _control: '128', _expectingReply: 'false', _priority: '0' };
/**
 * An unsigned number in the tree, whose text and value are the same.
 */
const number = (value: string) => ({ _datatype: '2', _text: value, _value: value });

describe('headers of received frames', () => {
    // Each row holds a name, the network type, the frame and its tree. In the first, control 0x28
    // (40) announces a destination and a source. Network ffff has an address length of 0, so no
    // DestinationAddress appears; network 0005 has the one-octet address 07. The hop count fe
    // (254) follows the source, and 10 08 is the unconfirmed Who-Is. Rows with broken or unknown
    // content expect the part that was readable to stay in the tree.
    it.each<[string, NetworkType, string, unknown]>([
        [
            'a Forwarded-NPDU from behind a router',
            0,
            '81040016 c000020abac0 01 28 ffff 00 0005 01 07 fe 10 08',
            {
                UnconfirmedRequestPDU: { _serviceChoice: 'whoIs', WhoIsRequest: {} },
                NPDU: {
                    _version: '1',
                    _control: '40',
                    _expectingReply: 'false',
                    _priority: '0',
                    _hopCount: '254',
                    DestinationNetwork: '65535',
                    SourceNetwork: '5',
                    SourceAddress: { _text: '07' },
                },
                BVLL: { _function: 'forwardedNPDU', OriginatingAddress: { _text: '192.0.2.10:47808' } },
            },
        ],
        [
            'a refused registration',
            0,
            '810000060030',
            { BVLL: { _function: 'result', Result: { _code: '0x0030', _text: 'RegisterForeignDeviceNak' } } },
        ],
        [
            'a routing table',
            1,
            '0180 07 02 0001 01 00 0002 02 02 abcd',
            {
                NPDU: {
                    ...npdu,
                    _messageType: '7',
                    InitializeRoutingTableAck: {
                        PortMappings: {
                            _count: '2',
                            PortMapping: [
                                { ConnectedNetwork: number('1'), PortId: number('1') },
                                {
                                    ConnectedNetwork: number('2'),
                                    PortId: number('2'),
                                    PortInfo: { _datatype: '6', _text: '0xABCD', _length: '2' },
                                },
                            ],
                        },
                    },
                },
            },
        ],
        [
            'a proprietary network message',
            1,
            '0180 80 0105 ff',
            {
                NPDU: {
                    ...npdu,
                    _messageType: '128',
                    _vendorId: '261',
                    UnknownNetworkMessage: { Data: { _datatype: '6', _text: '0xFF', _length: '1' } },
                },
            },
        ],
        [
            'a network message that ends too early',
            1,
            '0180 02 00',
            { NPDU: { ...npdu, _messageType: '2', ICouldBeRouterToNetwork: {} } },
        ],
        [
            'a BACnet/SC frame with an option that has to be understood',
            2,
            '01 0a 0001 aabbccddeeff 5f 01 00 10 08',
            {
                BACnetSCEncapsulatedNPDU: {
                    _messageId: '1',
                    OriginatingVirtualAddress: 'AABBCCDDEEFF',
                    UnknownAPDU: {},
                },
            },
        ],
        [
            'a BACnet/SC message of a later standard',
            2,
            '0d 00 0001 07',
            { BACnetSCUnknownMessage: { _messageId: '1', UnknownAPDU: {} } },
        ],
        [
            'a BACnet/SC frame with a data option in front of the NPDU',
            2,
            '01 0d 0001 aabbccddeeff ffffffffffff 3f 0001 00 01 00 50 07 0c',
            {
                ErrorPDU: { _errorChoice: 'readProperty', _originalInvokeId: '7', Error: { UnknownAPDU: {} } },
                NPDU: { ...npdu, _control: '0' },
                BACnetSCEncapsulatedNPDU: {
                    _messageId: '1',
                    OriginatingVirtualAddress: 'AABBCCDDEEFF',
                    DestinationVirtualAddress: 'FFFFFFFFFFFF',
                },
            },
        ],
        [
            'the refusal of a hub',
            2,
            '00 00 0102 06 01 00 0007 0097 68656c70',
            {
                BACnetSCBVLCResult: {
                    _messageId: '258',
                    Result: {
                        _function: 'connectRequest',
                        _code: '1',
                        ErrorClass: { _datatype: '9', _text: 'communication', _value: '7' },
                        ErrorCode: { _datatype: '9', _text: 'nodeDuplicateVmac', _value: '151' },
                        ErrorDetails: { _datatype: '7', _text: 'help', _length: '4', _encoding: '0' },
                    },
                },
            },
        ],
        [
            'what can be read of a refusal that is cut short',
            2,
            '00 00 0102 06 01 00 00',
            { BACnetSCBVLCResult: { _messageId: '258', Result: { _function: 'connectRequest', _code: '1' }, UnknownAPDU: {} } },
        ],
    ])('shows %s', (_name, networkType, frame, expected) => {
        const whole = octets(frame);
        expect(treeOf({ networkType, octets: whole })).toEqual(expected);
        // From the empty frame up to one octet short of the whole. The results aren't compared: a
        // cut may fall inside any header, and the test fails only if decodeFrame throws.
        for (let length = 0; length < whole.length; length++) {
            decodeFrame(whole.subarray(0, length), networkType);
        }
    });

    // Covers all eight kinds, with and without segments where a kind allows them.
    it('reads every APDU header back as it was written', () => {
        // fc.nat includes its bound, so this covers 0 to 255, all that one octet holds.
        const octet = fc.nat(255);
        // By default fc.option yields null for "none". The reader returns undefined for an
        // unsegmented message, and toEqual tells the two apart.
        const segment = fc.option(fc.record({ moreFollows: fc.boolean(), sequenceNumber: octet, proposedWindowSize: octet }), {
            nil: undefined,
        });
        const plain = { invokeId: octet, service: octet };
        // One record for each shape of header. The segment code stops at 7 and the octet code at
        // 15, because writeApduHeader throws above these.
        const header = fc.oneof(
            fc.record({
                ...plain,
                kind: fc.constant('confirmedRequest'),
                segmentedResponseAccepted: fc.boolean(),
                maxSegments: fc.nat(7),
                maxApdu: fc.nat(15),
                segment,
            }),
            fc.record({ kind: fc.constant('unconfirmedRequest'), service: octet }),
            fc.record({ ...plain, kind: fc.constantFrom('simpleAck', 'error') }),
            fc.record({ ...plain, kind: fc.constant('complexAck'), segment }),
            fc.record({
                kind: fc.constant('segmentAck'),
                invokeId: octet,
                negative: fc.boolean(),
                server: fc.boolean(),
                sequenceNumber: octet,
                windowSize: octet,
            }),
            fc.record({ kind: fc.constant('reject'), invokeId: octet, reason: octet }),
            fc.record({ kind: fc.constant('abort'), invokeId: octet, server: fc.boolean(), reason: octet }),
        ) as fc.Arbitrary<ApduHeader>;
        // Runs the property on many generated headers and, when one fails, looks for a simpler one
        // that fails too.
        fc.assert(
            fc.property(header, value => {
                // A fresh writer for each header, or the octets of earlier runs would stand in
                // front.
                const writer = new Writer();
                writeApduHeader(writer, value);
                const reader = new Reader(writer.finish());
                expect(readApduHeader(reader)).toEqual(value);
                // Equal values alone wouldn't reveal a surplus octet at the end, which would later
                // be taken for the start of the service's parameters.
                expect(reader.remaining).toBe(0);
            }),
        );
    });
});

describe('messages of the links and the network layer', () => {
    it('writes them as the standard lays them out', () => {
        const writer = new Writer();
        // In the octets expected below, 01 counts the entries, 0005 is the network, the next 01
        // the port, and the last two are the length of the port info and its single octet.
        networkMessages.initializeRoutingTable.write(writer, {
            portMappings: [{ connectedNetwork: 5, portId: 1, portInfo: octets('01') }],
        });
        // The expected octets are copied from a Buffer into a plain Uint8Array, so that both sides
        // are of one type.
        expect(writer.finish()).toEqual(new Uint8Array(octets('01 0005 01 01 01')));
        // 0006 is the length of the whole frame, header included, and 012c is 300: 1 * 256 + 44.
        expect(writeBvll('registerForeignDevice', { timeToLive: 300 })).toEqual(new Uint8Array(octets('81050006012c')));
        const address = octets('aabbccddeeff');
        // The function 01 is followed by 04, the flag for a destination address, and by message id
        // 0007. The address takes six octets, and the NPDU comes last, unchanged.
        expect(writeScMessage('EncapsulatedNPDU', {}, { messageId: 7, destination: address }, octets('0100'))).toEqual(
            new Uint8Array(octets('01040007 aabbccddeeff 0100')),
        );
    });
});
