/*
 * Builds frames with the test helpers, decodes them and checks what the packet readers make of the
 * resulting tree. The cases dwell on the values that a careless truth test would lose, such as 0,
 * false and '', and on members that may stand alone or as an array.
 */
import { expect, it } from 'vitest';
import { any, Decode, Frames, PropertyValue, Refused } from '../../../test/Packets';
import * as read from '.';

const error = { errorClass: 2, errorCode: 40 };
/**
 * Here the error stands one member deeper than in a plain Error, so `ErrorOf` finds it only by its
 * second lookup.
 */
const failedWrite = { error, firstFailedWriteAttempt: { objectIdentifier: { type: 2, instance: 1 }, propertyIdentifier: 85 } };

// After the frame come the PDU name, service, invoke id and error code. Invoke id 0 must come back
// as 0, not as undefined.
it.each([
    [Frames.Request('whoIs', {}), 'UnconfirmedRequestPDU', 'whoIs', undefined, undefined],
    [Frames.SimpleAck('writeProperty', { invokeId: 0 }), 'SimpleAckPDU', 'writeProperty', 0, undefined],
    [Frames.Error('writeProperty', error), 'ErrorPDU', 'writeProperty', 7, 40],
    [Frames.Error('writePropertyMultiple', failedWrite), 'ErrorPDU', 'writePropertyMultiple', 7, 40],
    [Frames.Abort(4), 'AbortPDU', undefined, 7, undefined],
])('reads PDU, service, invoke id and error code of frame %#', (frame, ...expected) => {
    const packet = Decode(frame);
    // Without an ErrorPDU `ErrorOf` gives undefined, which `NumberOf` passes on.
    const code = read.NumberOf(read.ErrorOf(packet), 'ErrorCode');
    expect([read.PduOf(packet)?.name, read.ServiceOf(packet), read.InvokeIdOf(packet), code]).toEqual(expected);
});

it('takes no address for a network-layer message', () => {
    const routed = Decode(Frames.SimpleAck('writeProperty', { source: { network: 5, address: Uint8Array.of(9) } }));
    expect(routed.NPDU?.SourceNetwork).toBe('5');
    // The source address is a node too, and is passed over by its name alone.
    expect(read.NetworkMessageOf(routed)).toBeUndefined();
    const message = read.NetworkMessageOf(Decode(Buffer.from('810b00090180010005', 'hex')));
    expect(read.ListOf(message?.node, 'NetworkNumbers', 'NetworkNumber').map(node => read.NumberOf(node))).toEqual([5]);
});

it('tells zero, false and the empty text from no value', () => {
    expect(read.NumberOf(PropertyValue('analog-value', 'present-value', 0), 'Real')).toBe(0);
    expect(read.NumberOf(PropertyValue('analog-value', 'present-value', NaN), 'Real')).toBeNaN();
    expect(read.BooleanOf(PropertyValue('analog-value', 'out-of-service', false), 'Boolean')).toBe(false);
    expect(read.TextOf(PropertyValue('analog-value', 'description', ''), 'CharacterString')).toBe('');
    // A character string has no `_value`, so even digits are not read as a number.
    expect(read.NumberOf(PropertyValue('analog-value', 'description', '12'), 'CharacterString')).toBeUndefined();
    expect(read.ValueMember(PropertyValue('device', 'object-list', []))).toBeUndefined();
    const slots = PropertyValue('analog-value', 'priority-array', new Array(16).fill(any(0, null)));
    // An empty slot still holds a node, named Null.
    expect(read.ListOf(slots, 'PriorityArray', 'PriorityValue').map(slot => read.ValueMember(slot)?.name)).toEqual(
        new Array(16).fill('Null'),
    );
});

it('gives the results of both reads in one form', () => {
    const flags = [false, true, false, false];
    const [value, refused] = read.PropertyResultsOf(
        Decode(Frames.ReadPropertyMultipleAck([[['analog-value', 3], { 'status-flags': flags, description: new Refused() }]])),
    );
    expect(read.BitsOf(value?.value, 'BitString')).toEqual(flags);
    expect(refused).toMatchObject({ object: { type: 2, instance: 3 }, property: 28, value: undefined });
    expect(read.TextOf(refused?.error, 'ErrorCode')).toBe('unknownProperty');
    // Array index 0 asks for the length, here 12, and must not be taken for an absent index.
    const [count] = read.PropertyResultsOf(Decode(Frames.ReadPropertyAck(['device', 9], 'object-list', 12, { arrayIndex: 0 })));
    expect([count?.arrayIndex, read.NumberOf(count?.value, 'UnsignedInteger')]).toEqual([0, 12]);
});
