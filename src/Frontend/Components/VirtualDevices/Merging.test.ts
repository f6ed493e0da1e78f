/*
 * Checks the three-way merge of a form through MergedFields, one table row for each way in which
 * the user's and a peer's edits to a list can meet. The columns are the list before, the user's,
 * the latest and the expected result.
 */
import { expect, it } from 'vitest';
import { MergedFields } from './Merging';

const [a, b, c, d] = ['a', 'b', 'c', 'd'].map(name => ({ name, days: '1111111' }));
const worked = { ...a!, days: '1000000' };

it.each<[string, before: unknown[], mine: unknown[], latest: unknown[], merged: unknown[]]>([
    ['both have added', [a], [a, b], [a, c], [a, c, b]],
    ['both have added the same', [a], [a, b], [a, b], [a, b]],
    ['each has worked on another entry', [a, b], [worked, b], [a, c], [worked, c]],
    ['both have worked on the same entry', [a, b], [worked, b], [d, b], [worked, b]],
    ['the user has taken one out, a peer has added one', [a, b], [b], [a, b, c], [b, c]],
    ['a peer has taken out what the user left alone', [a, b], [a, b, c], [b], [b, c]],
    ['a peer has taken out what the user has worked on', [a, b], [worked, b], [b], [worked, b]],
    ['the client has put the keys in another order', [a], [worked], [{ days: '1111111', name: 'a' }], [worked]],
    ['the entries are flags of their places', [true, true, false], [false, true, false], [true, true, true], [false, true, true]],
    ['the entries are days', [[], [a]], [[b], [a]], [[], [a, c]], [[b], [a, c]]],
])('%s', (_, before, mine, latest, merged) => {
    // The user leaves `other` at 1 while the peer sets it to 2, so each case also checks that an
    // untouched field takes the peer's value.
    const field = (list: unknown[]) => ({ list, other: 1 });
    expect(MergedFields(field(before), field(mine), { ...field(latest), other: 2 })).toEqual({ list: merged, other: 2 });
});
