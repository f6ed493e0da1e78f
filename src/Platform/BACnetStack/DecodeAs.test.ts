import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { DecodeError } from './Codec/DecodeError';
import { decode, encode, type Type } from './Codec/Type';
import { BACnetDecodeType, DecodeAs, decodeFrame } from './DecodeAs';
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
    const [apdu] = Object.values(tree) as [Tree];
    return Object.fromEntries(Object.entries(apdu).filter(([name]) => !name.startsWith('_')));
}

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

    it('means the same to tshark, on every link', () => {
        const cases: (MessageCase | PropertyCase)[] = [...messageCases, ...propertyCases];
        const judgements = judge(frames).map((found, index) => (cases[index]!.unjudged ? [] : found));
        expect(judgements.flat()).toEqual([]);
        const elsewhere = ([1, 2] as const).flatMap(link =>
            messageCases.filter(({ unjudged }) => !unjudged).map(message => messageFrame(message, link)),
        );
        expect(judge(elsewhere).flat()).toEqual([]);
    });
});
