/*
 * Checks which requests NewsOf picks, and in what order, from made-up sends whose times are plain
 * seconds.
 */
import { expect, it } from 'vitest';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import { NewsOf } from './News';

const at = (second: number) => new Date(second * 1000).toISOString();
const refusal = (second: number) => ({ summary: '', explanation: 'Denied', decoded: {}, rawBytes: '', receivedAt: at(second) });

function sent(requestId: string, second: number, ending: { timedOutAt?: number; refusedAt?: number } = {}): CommandResultEntry {
    const { timedOutAt, refusedAt } = ending;
    // A timeout fails the entry itself, dated by resolvedAt; a refusal leaves the status at 'ok'
    // and is dated by its reply's receivedAt.
    return {
        ...{ requestId, commandName: 'SendWriteProperty', action: 'bacnetClient:SendWriteProperty', payload: { networkKey: '' } },
        ...{ sentAt: at(second), status: timedOutAt ? 'failed' : 'ok', resolvedAt: at(timedOutAt ?? second) },
        ...(refusedAt && { reply: refusal(refusedAt) as unknown as CommandResultEntry['reply'] }),
    };
}

// The grace of one second decides: refused at 2.5, A counts until 3.5 and outlasts the press at 3;
// refused at 1.5, it counts only until 2.5.
it.each<[string, CommandResultEntry[], string[]]>([
    ['nothing before the first send', [], []],
    ['the request that was sent last', [sent('A', 1), sent('B', 3)], ['B']],
    ['the last press, when an earlier write goes out after it', [sent('B', 3), sent('A', 1)], ['B']],
    ['a failure that comes after the next press', [sent('A', 1, { timedOutAt: 4 }), sent('B', 2)], ['A']],
    ['a failure that came just before the next press', [sent('A', 1, { refusedAt: 2.5 }), sent('B', 3)], ['A']],
    ['no failure that its user has seen', [sent('A', 1, { refusedAt: 1.5 }), sent('B', 3)], ['B']],
    ['each of several failures', [sent('A', 1, { timedOutAt: 4 }), sent('B', 2, { refusedAt: 2.1 }), sent('C', 3)], ['A', 'B']],
])('the line beside Send tells of %s', (_, sends, told) => {
    // Rows list the card shown first last, so B at 3 must win by its time even when A's card
    // precedes it.
    expect(NewsOf(sends.toReversed()).map(({ requestId }) => requestId)).toEqual(told);
});
