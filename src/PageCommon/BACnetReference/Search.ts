/*
 * Scores the reference's pages against a query and returns the hits as sorted results. The query
 * and the page texts go through the same normalization, and the normalized texts are cached by the
 * identity of the manifest and index objects. Each page is rated by the best of several phrasings
 * of the query; when that finds no page at all, a second pass rates pages by single words. The
 * phrase and field that won travel with the score, as the result needs them for its excerpt and
 * anchor. Excerpts are cut from the original text, not the normalized one.
 */
import { SlugifyHeading, type ReferenceManifest, type ReferencePage, type ReferenceSearchIndex } from './Records';

/** Ranks the pages of the reference and the help for what the user types. */

export type ReferenceMatchField = 'title' | 'alias' | 'heading' | 'description' | 'body';

export interface SearchExcerpt {
    before: string;
    match: string;
    after: string;
}

export interface ReferenceSearchResult {
    page: ReferencePage;
    score: number;
    matchedIn: ReferenceMatchField;
    excerpt: SearchExcerpt | null;
    /**
     * Empty unless the match was in a heading, so a hit elsewhere opens the page without a place
     * in it.
     */
    anchor: string;
    /** It has only some of the query's words, as no page has them all. */
    isPartial: boolean;
}

/** A page's texts as they are compared. */
interface SearchFields {
    title: string;
    aliases: readonly string[];
    headings: readonly string[];
    description: string;
    body: string;
    /** Title, aliases and description in one. */
    summary: string;
}

interface PhraseMatch {
    score: number;
    field: ReferenceMatchField;
    /**
     * Position in the page's list of headings, or -1 for a match elsewhere. Normalizing keeps the
     * order and number of headings, so the same position finds the original text in the index.
     */
    heading: number;
}
interface Phrase {
    phrase: string;
    weight: number;
}
/** A page's match, with the phrase that it is for. */
type FoundPhrase = PhraseMatch & Pick<Phrase, 'phrase'>;

/** Of a query in other words than the user's. */
const OTHER_WORDS_WEIGHT = 0.6;
const EXCERPT_BEFORE = 60;
const EXCERPT_AFTER = 110;
/**
 * At 3 points each, repetition adds at most 30 to the 100 of a body match.
 */
const MAX_BODY_OCCURRENCES = 10;
/**
 * Four occurrences make one point, so the body adds at most 10 for each word.
 */
const MAX_STEM_OCCURRENCES = 40;

/** They say nothing about a topic; the second line is how people complain of any. */
const STOP_WORDS = new Set([
    ...'a an and are at can do does for how i in is it my of on or the to what when where which who why with'.split(' '),
    ..."can't cannot doesn't don't isn't no not problem problems won't work working works".split(' '),
]);

/** Everyday words, and what BACnet calls it. */
const SEARCH_SYNONYMS: readonly (readonly [word: string, terms: readonly string[]])[] = [
    ['override', ['priority array', 'command prioritization', 'relinquish']],
    ['release', ['relinquish']],
    ['setpoint', ['present value']],
    ['alarm', ['event notification', 'intrinsic reporting']],
    ['alarms', ['event notification', 'intrinsic reporting']],
    ['trend', ['trend log', 'trending']],
    ['reboot', ['reinitialize device', 'device restart']],
    ['restart', ['reinitialize device', 'device restart']],
    ['discover', ['who is', 'i am']],
    ['discovery', ['who is', 'i am']],
    ['subscribe', ['subscribe cov', 'change of value']],
    ['cov', ['change of value']],
    ['mstp', ['ms tp']],
    ['time sync', ['time synchronization']],
    ['point', ['object']],
    ['points', ['object']],
];

/**
 * Kept as a string because normalizing and the excerpt's pattern must agree on what parts two
 * words. "MS/TP" and "ms-tp" both become "ms tp".
 */
const SEPARATORS = '[\\s_\\-\u2010-\u2014/]+';
const separators = new RegExp(SEPARATORS, 'g');

export const NormalizeSearchText = (text: string): string => text.toLowerCase().replace(separators, ' ').trim();

/**
 * A query of nothing but stop words keeps them all, so "what is it" can still be searched for.
 */
function TopicWords(phrase: string): string[] {
    const words = phrase.split(' ').filter(Boolean);
    const topics = words.filter(word => !STOP_WORDS.has(word));
    return topics.length > 0 ? topics : words;
}

/**
 * The padding with blanks makes a synonym apply to whole words: "point" is replaced in "point
 * name" but not in "setpoint". For "setpoint" the result is that word at weight 1 and "present
 * value" at 0.6. The user's own phrase must stay first, as it wins a tie.
 */
function QueryAlternatives(query: string): Phrase[] {
    const spaced = ` ${query} `;
    const others = SEARCH_SYNONYMS.filter(([word]) => spaced.includes(` ${word} `)).flatMap(([word, terms]) =>
        terms.map(term => spaced.replace(` ${word} `, ` ${term} `).trim()),
    );
    const inOtherWords = [...others, TopicWords(query).join(' ')].filter(phrase => phrase !== query);
    return [{ phrase: query, weight: 1 }, ...inOtherWords.map(phrase => ({ phrase, weight: OTHER_WORDS_WEIGHT }))];
}

/**
 * Occurrences don't overlap, and the limit also ends the scan of a long text early.
 */
function CountOccurrences(text: string, needle: string, limit: number): number {
    let count = 0;
    for (let at = text.indexOf(needle); at >= 0 && count < limit; at = text.indexOf(needle, at + needle.length)) count++;
    return count;
}

/**
 * Lifts pages that are about the topic above those that merely mention it. Words of more than five
 * letters lose their last two, a rough way to find other endings: "alarms" is looked for as
 * "alar". With that in the title and 8 times in the body, but in no heading or description, the
 * bonus is 10 + 8 / 4 = 12.
 */
function TopicBonus({ title, aliases, headings, description, body }: SearchFields, phrase: string): number {
    return TopicWords(phrase).reduce((bonus, word) => {
        const stem = word.length > 5 ? word.slice(0, -2) : word;
        const has = (text: string) => text.includes(stem);
        return (
            bonus +
            (has(title) || aliases.some(has) ? 10 : 0) +
            (headings.some(has) || has(description) ? 4 : 0) +
            CountOccurrences(body, stem, MAX_STEM_OCCURRENCES) / 4
        );
    }, 0);
}

/**
 * The first test that succeeds decides, so the order of the tests is the ranking and must run from
 * strong to weak. A page titled "Present Value", with no aliases, gets 1000 for "present value",
 * 600 for "present" and 450 for "value". The phrase must be normalized already, since the
 * comparisons are exact.
 */
function ScorePhrase(fields: SearchFields, phrase: string): PhraseMatch | undefined {
    const { title, aliases, headings, description, body, summary } = fields;
    const found = (score: number, field: ReferenceMatchField, heading = -1): PhraseMatch => ({ score, field, heading });
    if (title === phrase) return found(1000, 'title');
    if (aliases.includes(phrase)) return found(900, 'alias');
    if (title.startsWith(phrase)) return found(600, 'title');
    if (title.includes(phrase)) return found(450, 'title');
    if (aliases.some(alias => alias.includes(phrase))) return found(350, 'alias');
    const heading = headings.findIndex(text => text.includes(phrase));
    if (heading >= 0) return found(250, 'heading', heading);
    if (description.includes(phrase)) return found(200, 'description');
    const occurrences = CountOccurrences(body, phrase, MAX_BODY_OCCURRENCES);
    if (occurrences > 0) return found(100 + 3 * occurrences + TopicBonus(fields, phrase), 'body');
    // A single word has been looked for in each field by now; only a phrase of several can still
    // match with its words apart.
    if (!phrase.includes(' ')) return undefined;
    const topics = TopicWords(phrase);
    // The words may be spread over title, aliases and description. Two of them in the title alone,
    // with nothing in headings, description or body, give 60 + 20 / 2 = 70.
    if (topics.every(word => summary.includes(word))) return found(60 + TopicBonus(fields, phrase) / 2, 'description');
    const isSomewhere = (word: string) =>
        summary.includes(word) || body.includes(word) || headings.some(text => text.includes(word));
    return topics.every(isSomewhere) ? found(30 + TopicBonus(fields, phrase) / 2, 'body') : undefined;
}

/**
 * Weights are applied before comparing, so other words can beat the user's own: a title equal to a
 * synonym gives 1000 * 0.6 = 600, more than a mention of the typed word in the body. The phrase
 * that won is kept, because the excerpt has to show that one.
 */
function BestPhrase(fields: SearchFields, alternatives: readonly Phrase[]): FoundPhrase | undefined {
    let best: FoundPhrase | undefined;
    for (const { phrase, weight } of alternatives) {
        const match = ScorePhrase(fields, phrase);
        const score = (match?.score ?? 0) * weight;
        if (match && score > (best?.score ?? 0)) best = { ...match, score, phrase };
    }
    return best;
}

/** Adds up what each word finds by itself. */
function SomeWords(fields: SearchFields, words: readonly string[]): FoundPhrase | undefined {
    const matches = words.flatMap(phrase => BestPhrase(fields, [{ phrase, weight: 1 }]) ?? []);
    // Field, heading and phrase come from the strongest word, while the score is the sum: words
    // worth 450 and 200 make 650. Without any match `best` is undefined, and the page is left out.
    const [best] = matches.toSorted((a, b) => b.score - a.score);
    return best && { ...best, score: matches.reduce((sum, { score }) => sum + score, 0) };
}

/** Megabytes of text are prepared once for each pair of files. */
const fieldCache = new WeakMap<ReferenceManifest, WeakMap<object, ReadonlyMap<string, SearchFields>>>();
/**
 * A WeakMap takes no null as a key, so searches without an index share this object. A new one at
 * each call would never hit the cache.
 */
const NO_INDEX = {};

/**
 * The cache goes by object identity: a manifest or index changed in place would keep its old
 * texts, so a change needs a new object. Pages that the index lacks get no headings and an empty
 * body, and are found by title, alias and description.
 */
function NormalizedFields(manifest: ReferenceManifest, index: ReferenceSearchIndex | null): ReadonlyMap<string, SearchFields> {
    const byIndex = fieldCache.get(manifest) ?? new WeakMap<object, ReadonlyMap<string, SearchFields>>();
    fieldCache.set(manifest, byIndex);
    const known = byIndex.get(index ?? NO_INDEX);
    if (known) return known;
    const fields = new Map(
        manifest.pages.map(page => {
            const entry = index?.pages[page.path];
            const title = NormalizeSearchText(page.title);
            const aliases = (page.aliases ?? []).map(NormalizeSearchText);
            const description = NormalizeSearchText(page.description ?? '');
            const headings = (entry?.headings ?? []).map(NormalizeSearchText);
            const body = NormalizeSearchText(entry?.text ?? '');
            const summary = [title, ...aliases, description].join(' ');
            return [page.path, { title, aliases, headings, description, body, summary }];
        }),
    );
    byIndex.set(index ?? NO_INDEX, fields);
    return fields;
}

/**
 * Without this, typing "(" or "c++" would make an invalid pattern and throw.
 */
const literally = (word: string): string => word.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

/**
 * Looks for the whole phrase first, with any separators between its words, so "present value"
 * finds "Present_Value". Failing that, it takes the first topic word where a word begins. Null
 * means that there is no text, no word or no such place.
 */
export function BuildSearchExcerpt(text: string, query: string): SearchExcerpt | null {
    const words = NormalizeSearchText(query).split(' ').filter(Boolean);
    const [topic] = TopicWords(words.join(' '));
    if (!text || topic === undefined) return null;
    const found =
        new RegExp(words.map(literally).join(SEPARATORS), 'i').exec(text) ?? new RegExp(`\\b${literally(topic)}`, 'i').exec(text);
    if (!found) return null;
    const [match] = found;
    const matchEnd = found.index + match.length;
    let start = Math.max(0, found.index - EXCERPT_BEFORE);
    let end = Math.min(text.length, matchEnd + EXCERPT_AFTER);
    // Moves the cut to the next blank so that no word is halved. For a match at 200 the cut is at
    // 140; with a blank at 143 it becomes 144. A blank at or beyond the match is ignored, or the
    // match itself would be cut.
    if (start > 0) {
        const blank = text.indexOf(' ', start);
        if (blank >= 0 && blank < found.index) start = blank + 1;
    }
    if (end < text.length) {
        const blank = text.lastIndexOf(' ', end);
        if (blank > matchEnd) end = blank;
    }
    return {
        before: (start > 0 ? '…' : '') + text.slice(start, found.index),
        match,
        after: text.slice(matchEnd, end) + (end < text.length ? '…' : ''),
    };
}

const byLocale = new Intl.Collator();

/** Best first. Where no page has all the words, those with some of them: one word too many is no reason to find nothing. */
export function SearchReference(
    manifest: ReferenceManifest | null,
    text: string,
    index: ReferenceSearchIndex | null = null,
): ReferenceSearchResult[] {
    const query = NormalizeSearchText(text);
    if (!manifest || !query) return [];
    const fields = NormalizedFields(manifest, index);
    const search = (rate: (own: SearchFields) => FoundPhrase | undefined) =>
        manifest.pages.flatMap(page => {
            const own = fields.get(page.path);
            const best = own && rate(own);
            return best ? { page, best } : [];
        });
    const alternatives = QueryAlternatives(query);
    const whole = search(own => BestPhrase(own, alternatives));
    const words = TopicWords(query);
    // With one topic word a second pass is pointless: that word was already among the
    // alternatives.
    const isPartial = whole.length === 0 && words.length > 1;
    const found = isPartial ? search(own => SomeWords(own, words)) : whole;
    found.sort((a, b) => b.best.score - a.best.score || byLocale.compare(a.page.title, b.page.title));
    return found.map(({ page, best }) => ResultOf(page, best, index, isPartial));
}

function ResultOf(
    page: ReferencePage,
    { score, field, heading, phrase }: FoundPhrase,
    index: ReferenceSearchIndex | null,
    isPartial: boolean,
): ReferenceSearchResult {
    const entry = index?.pages[page.path];
    // Position -1 finds nothing here, which leaves both the heading and the anchor empty.
    const headingText = entry?.headings[heading] ?? '';
    const body = entry?.text ?? '';
    const searched = { title: null, alias: null, heading: headingText, description: page.description ?? '', body }[field];
    // Only the results in view need theirs, and a search for "e" finds every page.
    let excerpt: SearchExcerpt | null | undefined;
    return {
        page,
        score,
        matchedIn: field,
        // Undefined means not built yet and null means none, so even a missing excerpt is worked
        // out just once. The body is tried second, as the phrase's words may be scattered over
        // fields. Spreading the result into another object reads this getter and builds the
        // excerpt at once.
        get excerpt() {
            if (excerpt === undefined)
                excerpt = searched === null ? null : (BuildSearchExcerpt(searched, phrase) ?? BuildSearchExcerpt(body, phrase));
            return excerpt;
        },
        anchor: headingText && SlugifyHeading(headingText),
        isPartial,
    };
}
