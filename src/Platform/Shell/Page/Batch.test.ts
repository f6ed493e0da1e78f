import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { packBatch, unpackBatch } from './Batch';

test('no text that a device sends gets out of its batch or is changed on the way', () => {
    const names = ['*/}, escaped = true, ()=>{/*', '**//', '\\*/', '*\\/', '*', '/', 'a\nb\r\u2028\0', '\ud800', '°C 🌡'];
    const page = { escaped: false };
    const batch = runInNewContext(`(${packBatch(names.map(name => JSON.stringify(name)))})`, page) as () => void;
    expect(unpackBatch(batch).map(text => JSON.parse(text) as string)).toEqual(names);
    expect(page.escaped).toBe(false);
});
