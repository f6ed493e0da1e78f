/*
 * Decodes BACnet frames, built by the helpers or written in hex, and checks how the log words
 * them: as one line of info, as sections of details, and by the device that sent them. One test
 * runs general patterns over all the shared message cases, and the others pin exact wording for
 * chosen packets. Most frames are decoded while the tests are being collected, so one that can't
 * be built or decoded there fails the whole file before any test runs.
 */
import { expect, it } from 'vitest';
import { Decode, Frames, messageCases, Refused, utf8 } from '../../../../test/Packets';
import type { BACnetPacket } from '../../../Common/Packet';
import { BuildMessageDetailSections } from './ActivityLogDetails';
import { BuildActivityLogInfo, ExtractDeviceIdFromPacket } from './PacketInfo';

/**
 * Keyed by the `part` of a message case. The builders take different parameters, and `never` lets
 * them share one type, which is why the call below casts its arguments. A case with a new part
 * needs an entry here, or that call throws.
 */
const FRAME_OF: Record<string, (service: never, value: never) => Uint8Array> = {
    request: Frames.Request,
    ack: Frames.Ack,
    error: Frames.Error,
};
const packets = messageCases.map(({ service, part, value }) => Decode(FRAME_OF[part]!(service as never, value as never)));
/**
 * The spaces only group the octets for the reader. They must go, as Buffer.from stops at the first
 * character that isn't a hex digit.
 */
const hex = (text: string) => Decode(Buffer.from(text.replaceAll(' ', ''), 'hex'));
/**
 * Flattens the sections to lines that a test can compare: a title after "#", then the rows,
 * indented by two spaces for each depth. A row without a value, such as the head of a list, would
 * end in a space, which trimEnd removes.
 */
const outline = (packet: BACnetPacket) =>
    BuildMessageDetailSections(packet).flatMap(({ title, rows }) => [
        `# ${title}`,
        ...rows.map(({ depth, label, value, dataType }) =>
            `${'  '.repeat(depth)}${label}: ${value}${dataType ? ` [${dataType}]` : ''}`.trimEnd(),
        ),
    ]);
const analogValue = { type: 2, instance: 1 };

it('words every kind of message in one line, and lists its details', () => {
    for (const packet of packets) {
        // BuildActivityLogInfo is given the bare packet here and one wrapped as BACnetPacket in
        // the table below, so both ways in are tested.
        const info = BuildActivityLogInfo(packet);
        // The last character may not be a comma, colon, equals sign or space: a line such as "Date
        // List = " would mean that a value was left out without a word.
        expect(info).toMatch(/^[A-Za-z ]+ - \S[^\n]*[^,:= ]$/);
        // These are the traces of a missing field or an unworded object put into a text. The
        // details are searched along with the line.
        expect([info, ...outline(packet)].join('\n')).not.toMatch(/undefined|\[object|NaN/);
    }
});

// Exact lines for the special cases. Of three properties in two objects, two are refused, hence "2
// objects, 1 value, 2 refused". A COV subscription with neither lifetime nor kind of notification
// is a cancellation, and a count of -5 reads as "5 records back". Six networks are cut to four
// "and 2 more". The title shows the index of a case, since a packet makes no readable name.
it.each<[BACnetPacket, string]>([
    [Decode(Frames.Request('whoIs', {})), 'Unconfirmed Request - Who-Is: any device'],
    [
        Decode(Frames.ReadPropertyAck(['analog-value', 1], 'present-value', 72.5)),
        'Complex Ack - Read Property: analog value (1) Present Value = 72.5',
    ],
    [
        Decode(Frames.ReadPropertyAck(['calendar', 1], 'date-list', [])),
        'Complex Ack - Read Property: calendar (1) Date List = (empty)',
    ],
    [
        Decode(Frames.ReadPropertyMultipleAck([[['device', 11], { 'object-name': 'a', description: 'b' }]])),
        'Complex Ack - Read Property Multiple: device (11), 2 values',
    ],
    [
        Decode(
            Frames.ReadPropertyMultipleAck([
                [['device', 11], { description: new Refused() }],
                [['analog-value', 1], { units: new Refused(), 'object-name': 'a' }],
            ]),
        ),
        'Complex Ack - Read Property Multiple: 2 objects, 1 value, 2 refused',
    ],
    [
        Decode(Frames.Request('subscribeCov', { subscriberProcessIdentifier: 3, monitoredObjectIdentifier: analogValue })),
        'Confirmed Request - Subscribe COV: cancel, analog value (1), process 3',
    ],
    [
        Decode(
            Frames.Request('readRange', {
                objectIdentifier: { type: 20, instance: 1 },
                propertyIdentifier: 131,
                range: { bySequenceNumber: { referenceSequenceNumber: 9, count: -5 } },
            }),
        ),
        'Confirmed Request - Read Range: trend log (1) Log Buffer, from sequence 9, 5 records back',
    ],
    [Decode(Frames.Error('readProperty', { errorClass: 2, errorCode: 32 })), 'Error - Read Property: property, unknown property'],
    [Decode(Frames.Abort(4)), 'Abort - Segmentation Not Supported'],
    [hex('810b0013 0180 01 000100020003000400050006'), 'Network Layer - I-Am-Router-To-Network: networks 1, 2, 3, 4 and 2 more'],
    [hex('810b000b 01a0 ffff00ff 00'), 'Network Layer - Who-Is-Router-To-Network'],
    [hex('81000006 0030'), 'BVLL - Result: Register Foreign Device NAK'],
    [{ BVLL: { _function: 'forwardedNPDU' } }, 'Unknown'],
    [{ SCTransportEvent: { _event: 'websocketClosed', _detail: 'by the hub' } }, 'SC Transport - Websocket Closed: by the hub'],
])('sums up case %#', (packet, info) => expect(BuildActivityLogInfo({ BACnetPacket: packet })).toBe(info));

it('lists a reply from its service down to its link', () => {
    // A reply with a source network and address, so that the section of the network layer has
    // these rows to show.
    const source = { network: 5, address: Uint8Array.of(7) };
    const packet = Decode(Frames.ReadPropertyMultipleAck([[['binary-value', 2], { 'present-value': 1 }]], { source }));
    // The network type is added by hand to get its row, worded "IP" for 0. The snapshot fixes the
    // order of sections and rows as well as their text, so a new row anywhere in this reply
    // changes it.
    expect(outline({ ...packet, _networkType: 0 })).toMatchInlineSnapshot(`
      [
        "# Read Property Multiple Acknowledgement",
        "List Of Read Access Results:",
        "  Read Access Result 1:",
        "    Object Identifier: binary value (2) [Object Identifier]",
        "    List Of Results:",
        "      Read Result 1:",
        "        Property Identifier: Present Value (85) [Enumerated]",
        "        Property Value: active (1) [Enumerated]",
        "# Complex Ack",
        "Service: Read Property Multiple",
        "Original invoke ID: 7",
        "Segmented: false",
        "More follows: false",
        "# Network layer",
        "Version: 1",
        "Control: 8",
        "Expecting reply: false",
        "Priority: 0",
        "Source network: 5",
        "Source address: 07",
        "# Data link",
        "Function: originalUnicastNPDU",
        "Network type: IP",
      ]
    `);
});

it('shows the fields of a network-layer message', () => {
    // Checks only that these two lines are there; other rows may come and go.
    expect(outline(hex('810a000a 0180 03 01 0009'))).toEqual(
        expect.arrayContaining(['Reject Message To Network:', '  Network Number: 9']),
    );
});

// Only octets that read as clean UTF-8 get a text: a line feed is allowed, but the control
// character 0B is not, nor a C3 that lacks its second octet.
it.each([
    ['48C3A40A', 'Hä\n'],
    ['480B', undefined],
    ['48C3', undefined],
])('reads the octets %s as the text %j', (octets, text) => {
    // The value is encoded by hand: application tag 6, an octet string, then its length. Eight hex
    // digits are 4 octets, so the first case starts with 64. The length fits in this one octet
    // only up to 4; longer samples would need another header.
    const packet = Decode(
        Frames.ReadPropertyAck(['octetstring-value', 1], 'present-value', Buffer.from(`6${octets.length / 2}${octets}`, 'hex')),
    );
    // The value is the last row of the first section, and its hex form stays whether or not there
    // is a text.
    expect(BuildMessageDetailSections(packet)[0]?.rows.at(-1)).toMatchObject({ value: `0x${octets}`, text });
});

it('takes no device that a value refers to for the sender', () => {
    // Device 99 is only part of the property's value here, so the sender stays empty.
    const reference = { objectIdentifier: analogValue, propertyIdentifier: 85, deviceIdentifier: { type: 8, instance: 99 } };
    expect(
        ExtractDeviceIdFromPacket(Decode(Frames.ReadPropertyAck(['trend-log', 1], 'log-device-object-property', reference))),
    ).toBe('');
    // In an I-Have the device identifier names the sender itself, so the same 99 must be found.
    const iHave = { deviceIdentifier: { type: 8, instance: 99 }, objectIdentifier: analogValue, objectName: utf8('a') };
    expect(ExtractDeviceIdFromPacket(Decode(Frames.Request('iHave', iHave)))).toBe('99');
});
