/*
 * Checks which paths the text table finds and what a miss returns, with and without a fallback.
 */
import { expect, test } from 'vitest';
import { GetError, GetLocalization, GetLocalizationNode } from './Localization';

test('short paths, whole paths and inner nodes that several areas fill', () => {
    expect(GetLocalization('cancel')).toBe('Cancel');
    expect(GetLocalization('Frontend.Common.Actions.Read')).toBe('Read');
    expect(Object.keys(GetLocalizationNode('Frontend'))).toEqual(expect.arrayContaining(['Common', 'Components']));
});

// Keys are case-sensitive, and a path may not go on past a text. 'constructor' misses because the
// table is a `Map`, not a plain object.
test.each(['Cancel', 'loading.x', '', 'Frontend.Common.Actions.Read.x', 'Frontend.', 'constructor'])('"%s" is a miss', path => {
    expect(GetLocalization(path, 'en', 'one')).toBe('one');
    expect(GetError(path, 'en', 'two')).toBe('two');
    expect(GetLocalization(path)).toBe(`Missing Localization: en.${path}`);
});
