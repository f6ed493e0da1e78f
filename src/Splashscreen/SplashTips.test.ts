/*
 * Checks how tips are read from a file and how one of them is drawn. The reading cases write their
 * text to a real file in a temporary folder, and the drawing cases put a fixed number in place of
 * the random one.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { loadSplashTips, selectRandomSplashTip } from './SplashTips';

const folder = mkdtempSync(join(tmpdir(), 'brindor-tips-'));
afterAll(() => rmSync(folder, { recursive: true }));

describe('splash tips', () => {
    it.each([
        ['a list', '["  Trimmed  ", 7, "", "  ", null]', ['Trimmed']],
        ['a record', '{"tips": ["One", "Two"]}', ['One', 'Two']],
        ['a record without a list', '{"tips": "One"}', []],
        ['null', 'null', []],
        ['no JSON', 'One', []],
    ])('reads %s', (_, text, tips) => {
        const file = join(folder, 'tips.json');
        writeFileSync(file, text);
        expect(loadSplashTips(file)).toEqual(tips);
    });

    it('gives none without a file', () => {
        expect(loadSplashTips(join(folder, 'missing.json'))).toEqual([]);
        expect(loadSplashTips('')).toEqual([]);
    });

    it('ships tips that can be read, each once', () => {
        const file = join(import.meta.dirname, 'tips.json');
        const tips = loadSplashTips(file);
        expect(tips.length).toBeGreaterThan(0);
        // A blank, a non-text or a duplicate in the shipped list would each make the set smaller
        // than the raw list.
        expect(new Set(tips).size).toBe((JSON.parse(readFileSync(file, 'utf8')) as unknown[]).length);
    });

    // Of three tips, 0.5 gives index floor(1.5) = 1, so 'b'. Draws of 1 and above are held just
    // below 1 and give 'c'; negative ones and NaN count as 0.
    it.each([
        [0.5, 'b'],
        [1, 'c'],
        [17, 'c'],
        [-3, 'a'],
        [NaN, 'a'],
    ])('takes a draw of %d for tip %s', (drawn, tip) => {
        expect(selectRandomSplashTip(['a', 'b', 'c'], () => drawn)).toBe(tip);
        expect(selectRandomSplashTip([], () => drawn)).toBe('');
    });
});
