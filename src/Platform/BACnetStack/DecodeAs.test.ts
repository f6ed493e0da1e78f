/*
 * Checks the codec and the decoded tree with sound and with odd input. Sound messages and property
 * values are encoded, read back and compared with expected outlines, and tshark judges their
 * frames. Octets that are cut off, altered, random or handcrafted go through `readAny`, which adds
 * its own expectations on the size and JSON form of the tree. `DecodeAs` comes last, with its
 * return values and the size that its output area needs.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { DecodeError } from './Codec/DecodeError';
import { decode, encode, type Type } from './Codec/Type';
import { BACnetDecodeType, DecodeAs } from './DecodeAs';
import { decodeFrame } from './DecodeFrame';
import type { NetworkType } from './Frame/Frame';
import { confirmedServices, unconfirmedServices } from './Messages/Services';
import { messageFrame, outline, propertyFrame, treeOf, type Tree } from './testing/Frames';
import { judge } from './testing/Judge';
import { messageCases, type MessageCase } from './testing/MessageCases';
import { propertyCases, type PropertyCase } from './testing/PropertyCases';

const typeOf = ({ service, part }: MessageCase) =>
    ({ ...confirmedServices, ...unconfirmedServices })[service][part as 'request'] as unknown as Type<unknown>;

/** The members of the APDU, without its attributes. */
function bodyOf(tree: Tree): Tree {
    // `decodeFrame` sets the APDU ahead of NPDU and BVLL, so the first member is the APDU. Another
    // order there would break this.
    const [apdu] = Object.values(tree) as [Tree];
    return Object.fromEntries(Object.entries(apdu).filter(([name]) => !name.startsWith('_')));
}

/**
 * The arrow keeps the index of `map` from reaching `messageFrame` as its second argument, the
 * link.
 */
const frames = [...messageCases.map(message => messageFrame(message)), ...propertyCases.map(propertyFrame)];

describe('every message and property value', () => {
    it.each(messageCases)('$service $part reads as it was written', message => {
        const type = typeOf(message);
        expect(decode(type, encode(type, message.value))).toEqual(message.value);
        expect(outline(bodyOf(treeOf(messageFrame(message))))).toBe(message.outline);
    });

    it.each(propertyCases)('$name has its form in the tree', value => {
        const { ReadPropertyAck } = bodyOf(treeOf(propertyFrame(value))) as { ReadPropertyAck: Tree };
        expect(outline(ReadPropertyAck.PropertyValue)).toBe(value.outline);
    });

    // Reading back what was written can't show a mistake that reader and writer share, so an
    // independent decoder looks at the frames too.
    it('means the same to tshark, on every link', () => {
        const cases: (MessageCase | PropertyCase)[] = [...messageCases, ...propertyCases];
        // Findings are matched to cases by index, so `cases` must keep the order of `frames`:
        // messages, then property values. Unjudged cases go to `judge` as well, or the indexes
        // would shift, and their findings are dropped here.
        const judgements = judge(frames).map((found, index) => (cases[index]!.unjudged ? [] : found));
        expect(judgements.flat()).toEqual([]);
        const elsewhere = ([1, 2] as const).flatMap(link =>
            messageCases.filter(({ unjudged }) => !unjudged).map(message => messageFrame(message, link)),
        );
        expect(judge(elsewhere).flat()).toEqual([]);
    });
});

/** Of BACnet/IP, the network layer and a confirmed request. */
const LONGEST_HEADERS = 4 + 2 + 4;

const jsonOf = (octets: Uint8Array, networkType: NetworkType) => JSON.stringify(decodeFrame(octets, networkType)!);

/** The decoded tree, which is no larger than its octets allow, and the same whether it has travelled as JSON or not. */
function readAny(octets: Uint8Array, networkType: NetworkType): Tree | undefined {
    const tree = decodeFrame(octets, networkType);
    if (tree) {
        const text = JSON.stringify(tree);
        // A tree of 10 octets, for instance, must stay below 2300 characters, whatever lengths the
        // octets claim.
        expect(text.length).toBeLessThan(1500 + 80 * octets.length);
        // The strict comparison also fails on a member that is present but undefined, since JSON
        // drops it.
        expect(tree).toStrictEqual(JSON.parse(text));
    }
    return tree?.BACnetPacket;
}

describe('odd octets', () => {
    it('show the headers of a frame that is cut off anywhere', () => {
        const attributes = (tree: Tree) =>
            Object.entries(Object.values(tree)[0] as Tree).filter(([name]) => name.startsWith('_'));
        for (const { octets } of frames) {
            const whole = treeOf({ networkType: 0, octets });
            // With fewer than 10 octets the headers themselves could be incomplete. From there on
            // only the body is cut, so link header and attributes must equal those of the whole
            // frame.
            for (let length = LONGEST_HEADERS; length < octets.length; length++) {
                const tree = readAny(octets.subarray(0, length), 0)!;
                expect(tree.BVLL).toEqual(whole.BVLL);
                expect(attributes(tree)).toEqual(attributes(whole));
            }
        }
    });

    it('give a tree and a value, or a decode error, but never anything else', () => {
        const typed = messageCases.map(message => ({ type: typeOf(message), octets: encode(typeOf(message), message.value) }));
        const change = fc.tuple(fc.nat(1500), fc.nat(255));
        const spoilt = (octets: Uint8Array, changes: [number, number][], length: number) => {
            const copy = Uint8Array.from(octets);
            // Positions of up to 1500 wrap around: 1203 in 20 octets alters octet 3. The copy
            // keeps the change out of later runs, which use the same octets.
            for (const [at, octet] of changes) copy[at % copy.length] = octet;
            return copy.subarray(0, length);
        };
        // The time limit of 1500 ms ends each property long before a billion runs, and such an end
        // counts as a pass.
        const options = { numRuns: 1e9, interruptAfterTimeLimit: 1500, markInterruptAsFailure: false };
        fc.assert(
            fc.property(fc.nat(), fc.array(change, { maxLength: 4 }), fc.nat(200), (which, changes, length) => {
                readAny(spoilt(frames[which % frames.length]!.octets, changes, length), 0);
                const { type, octets } = typed[which % typed.length]!;
                if (octets.length === 0) return;
                try {
                    decode(type, spoilt(octets, changes, length));
                } catch (error) {
                    expect(error).toBeInstanceOf(DecodeError);
                }
            }),
            options,
        );
        fc.assert(
            fc.property(
                fc.uint8Array({ maxLength: 1600 }),
                fc.constantFrom<NetworkType>(0, 1, 2),
                fc.nat(40),
                (octets, link, service) => {
                    readAny(octets, link);
                    // Random octets alone seldom form valid headers, so here they follow a
                    // complete head: an NPDU, a complex ack, object type 2 with instance 1, a
                    // property number of up to 120 and the opening tag 3. With service 12 that is
                    // a ReadProperty ack for property 36, and the random octets stand where its
                    // value belongs.
                    readAny(Uint8Array.of(1, 0, 0x30, 1, service, 0x0c, 0, 0x80, 0, 1, 0x19, service * 3, 0x3e, ...octets), 1);
                },
            ),
            options,
        );
    });

    // In the bodies 0c leads the object identifier, 19 the property number, and 3e and 3f enclose
    // the value. So 0c00000001 1955 is property 85 of analogInput 1. In the row with 17 Nulls the
    // outline has 16 commas, which separate 17 empty entries.
    it.each([
        ['a value of another datatype is shown as what it is', '0c000000011955 3e 7100 3f', 'Value:{CharacterString:}'],
        [
            'a proprietary property shows its values by datatype',
            '0c0140000119ff 3e 2101 11 2102 9101 3f',
            'Value:{UnsignedInteger:[1,2],Boolean:true,Enumerated:Unknown Enumeration Value (1)}',
        ],
        ['a constructed proprietary value is not taken apart', '0c0000000119ff 3e 2101 0e 2102 0f 3f', 'Value:{UnknownAPDU:{}}'],
        ['an empty list has no members', '0c02000001194c 3e 3f', 'Value:{}'],
        ['half a value is none', '0c02000001194c 3e c402000001 c402', 'Value:{UnknownAPDU:{}}'],
        ['a list without its end is not the whole list', '0c02000001194c 3e c402000001', 'Value:{UnknownAPDU:{}}'],
        ['a log buffer is left to its own reader', '0c050000011983 3e 0e0f 3f', 'Value:{UnknownAPDU:{}}'],
        [
            'more than 16 slots are no Priority_Array',
            `0c004000011957 3e ${'00'.repeat(17)} 3f`,
            `Value:{Null:[${',,'.repeat(8)}]}`,
        ],
        ['a member that is missing ends the body', '0c00000001', 'ObjectIdentifier:analogInput, 1,UnknownAPDU:{}}'],
    ])('%s', (_title, body, end) => {
        const octets = Buffer.from(`01003007 0c ${body}`.replaceAll(' ', ''), 'hex');
        expect(outline(bodyOf(readAny(octets, 1)!))).toContain(end);
    });

    it('a single segment has no body', () => {
        // 3c is a complex ack with the segmented and more-follows bits set. The last five octets
        // would read as a whole object identifier, but `showApdu` stops after the header of a
        // segment.
        const segment = Buffer.from('01003c0702040c0c00000001', 'hex');
        expect(outline(Object.values(readAny(segment, 1)!)[0])).toBe(
            '{_serviceChoice:readProperty,_originalInvokeId:7,_segmentedMessage:true,_moreFollows:true,_sequenceNumber:2,_proposedWindowSize:4}',
        );
    });

    it('what follows a message is no part of it', () => {
        const bodyWith = (octets: string) => outline(bodyOf(readAny(Buffer.from(octets.replaceAll(' ', ''), 'hex'), 1)!));
        expect(bodyWith('010030070e 0c00000001 1e 1f 00')).toBe(
            '{ReadPropertyMultipleAck:{ListOfReadAccessResults:{_count:1,ReadAccessResult:[{ObjectIdentifier:analogInput, 1,ListOfResults:{_count:0}}],UnknownAPDU:{}}}}',
        );
        // Readers take every member of an I-Am for a property of the device.
        expect(bodyWith('01001000 c4020003e9 2205c4 9103 2107 00')).toBe(
            '{IAmRequest:{IAmDeviceIdentifier:device, 1001,MaxApduLengthAccepted:1476,SegmentationSupported:noSegmentation,VendorId:7}}',
        );
    });

    it("a channel's value that breaks off keeps what could be read, and is marked", () => {
        // The octets end with tags 2 and 0 still open, right after operation 5. The mark appears
        // once, at the innermost node: `markUnread` sets `isShown` on the error, so outer handlers
        // that get it add none.
        const octets = Buffer.from('0100100a 0917 1908 2e 0901 0e 0905'.replaceAll(' ', ''), 'hex');
        expect(outline(bodyOf(readAny(octets, 1)!))).toContain(
            '{Channel:1,Value:{LightingCommand:{Operation:stepOn,UnknownAPDU:{}}}}',
        );
    });

    it('a result that is odd does not hide the next one', () => {
        // The tags 7e and 7f are no present value, but they are balanced, so the closing tag 4f
        // can still be found and reading goes on with property 111. There 04 00 is a bit string
        // with four unused bits, hence b0000.
        const odd = '2955 4e 7e09017f 4f';
        const sound = '296f 4e 820400 4f';
        const octets = Buffer.from(`010030070e 0c00000001 1e ${odd} ${sound} 1f`.replaceAll(' ', ''), 'hex');
        expect(outline(bodyOf(readAny(octets, 1)!))).toContain(
            'ReadResult:[{PropertyIdentifier:presentValue,PropertyValue:{UnknownAPDU:{}}},{PropertyIdentifier:statusFlags,PropertyValue:{BitString:b0000}}]',
        );
    });
});

describe('DecodeAs', () => {
    const whoIs = Buffer.from('810b000801001008', 'hex');
    const area = Buffer.alloc(102_400);

    it('writes the same text each time, from the start of the area', () => {
        area.fill('x');
        const length = DecodeAs(BACnetDecodeType.JSON, whoIs, whoIs.length, area, area.length, 0);
        expect(area.toString('utf8', 0, length)).toBe(jsonOf(whoIs, 0));
    });

    it('answers 0 for what it can not read or write', () => {
        // The text is ASCII, so it has as many octets as characters: an area of exactly that size
        // is enough, one octet less gives 0.
        const { length } = jsonOf(whoIs, 0);
        expect(DecodeAs(BACnetDecodeType.JSON, whoIs, whoIs.length, area, length, 0)).toBe(length);
        expect(DecodeAs(BACnetDecodeType.JSON, whoIs, whoIs.length, area, length - 1, 0)).toBe(0);
        expect(DecodeAs(BACnetDecodeType.JSON, whoIs, 3, area, area.length, 0)).toBe(0);
        expect(DecodeAs(BACnetDecodeType.JSON, whoIs, 99, area, area.length, 0)).toBe(0);
        expect(DecodeAs(2, whoIs, whoIs.length, area, area.length, 0)).toBe(0);
    });

    it('fits its area with the densest content of frames below 2000 octets', () => {
        const fill = (start: string, unit: number[], end: string, size: number) => {
            const [head, tail] = [Buffer.from(start, 'hex'), Buffer.from(end, 'hex')];
            // With 13 octets of head and 1 of tail, 1497 octets hold 1483 units of one octet.
            const count = Math.floor((size - head.length - tail.length) / unit.length);
            return Buffer.concat([head, ...new Array<Uint8Array>(count).fill(Uint8Array.from(unit)), tail]);
        };
        // Which of the 256 numbers gives the longest text isn't assumed; all are tried, as a
        // property and as the content of context tag 10.
        const everyOctet = Array.from({ length: 256 }, (_, octet) => octet);
        const inOneFrame = [
            fill('010030070c0c000000011955' + '3e', [0x10], '3f', 1497),
            ...everyOctet.map(property => fill('01040005070e0c000000011e', [0x09, property], '1f', 1497)),
            ...everyOctet.map(unit => fill('010030070c0c02400001' + '1953' + '3e1e' + '09051e', [0xa9, unit], '1f1f3f', 1497)),
        ];
        const putTogether = [
            fill('010030070c0c000000011955' + '3e', [0x10], '3f', 1999),
            fill('010030070e0c000000011e', [0x29, 0x51, 0x4e, 0x10, 0x4f], '1f', 1999),
        ];
        for (const npdu of [...inOneFrame, ...putTogether]) {
            expect(jsonOf(npdu, 1).length, npdu.toString('hex', 0, 24)).toBeLessThanOrEqual(area.length);
        }
    });
});
