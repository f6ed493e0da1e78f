import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { packBatch } from '../PackBatch';
import { unpackBatch } from './Batch';

const odd = ['*/}, escaped = true, ()=>{/*', '**//', '\\*/', '*\\/', '*', '/', 'a\nb\r\u2028\0', '\ud800', '°C 🌡', '='];

test.each([
    ['short', 1, (length: number) => length < 200],
    ['long, and so compressed,', 1000, (length: number) => length < 2000],
    ['huge', 30_000, (length: number) => length > 1e6],
])('no text that a device sends gets out of its batch or is changed on the way: a %s one', (_kind, repeats, isExpected) => {
    const names = odd.map(name => name.repeat(repeats));
    const page = { escaped: false };
    const script = packBatch(names.map(name => JSON.stringify(name)));
    expect(script.length).toSatisfy(isExpected);
    const batch = runInNewContext(`(${script})`, page) as () => void;
    expect(unpackBatch(batch).map(text => JSON.parse(text) as string)).toEqual(names);
    expect(page.escaped).toBe(false);
});
