/*
 * Checks what the user is told when a write of three values is refused in whole or in part.
 * Replies are made from encoded frames that are decoded again, then described and set into a
 * request entry, whose outcome text is compared with the expected parts.
 */
import { expect, it } from 'vitest';
import { Decode, Frames } from '../../../../test/Packets';
import type { CommandResultEntry } from '../../Components/Commands/Results/CommandResultEntry';
import { DescribeReply } from './ReplyText';
import { OutcomeText } from './RequestSentences';

const write = (objectInstance: number) => ({ objectType: 1, objectInstance, propertyIdentifier: 85, value: '7' });
const replyOf = (frame: Uint8Array) =>
    DescribeReply({
        ...{ direction: 'inbound', connectionString: '', networkType: 'IP', rawBytes: '', timeStamp: '' },
        payload: { BACnetPacket: Decode(frame) },
    });
const error = { errorClass: 2, errorCode: 40 };
const denied = replyOf(Frames.Error('writeProperty', error));
const done = replyOf(Frames.SimpleAck('writeProperty'));
/**
 * The second of the three values is named as the first that failed, so the one before it counts as
 * written and the two from it on as not written.
 */
const second = { objectIdentifier: { type: 1, instance: 2 }, propertyIdentifier: 85 };
const deniedSecond = replyOf(Frames.Error('writePropertyMultiple', { error, firstFailedWriteAttempt: second }));
const [first, others] = ['Analog Output 1', 'Analog Output 2, Analog Output 3'];

// One reply per value, in the order of the values. Sent together they share the same reply; one by
// one, the undefined third stands for silence, so that value may be written.
it.each([
    ['together', Array(3).fill(deniedSecond), ['Not all written', `Was written: ${first}`, `Not written: ${others}`]],
    ['together to a device that names none', Array(3).fill(denied), ['Not all written', `May be written: ${first}, ${others}`]],
    ['together to one that could not read them', Array(3).fill(replyOf(Frames.Reject(4))), ['Refused', 'Invalid Tag']],
    [
        'one by one',
        [done, denied, undefined],
        [`Was written: ${first}. May be written: Analog Output 3`, 'Not written: Analog Output 2'],
    ],
])('of values that were sent %s, a refusal tells which are written', (_, elementReplies, told) => {
    const request: CommandResultEntry = {
        ...{ requestId: '', commandName: '', action: 'bacnetClient:SendWriteProperty', sentAt: '' },
        ...{ status: 'failed', outcome: 'unanswered', payload: { networkKey: '', properties: [1, 2, 3].map(write) } },
        ...{ elementReplies, reply: elementReplies.find(reply => reply?.explanation) },
    };
    // Only parts are looked for, so the wording around them can change freely.
    for (const part of told) expect(OutcomeText(request)).toContain(part);
});
