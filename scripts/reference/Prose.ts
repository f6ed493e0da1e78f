import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** What people have written: the Markdown files of the folder "reference". */

export interface Section {
    heading: string;
    text: string;
}

/** From one heading of level one to the next. */
export interface Entry {
    key: string;
    aliases: string[];
    /** What stands before the first section. */
    text: string;
    sections: Section[];
    /** For messages. */
    place: string;
}

const ALIASES = /^aliases:\s*(.*)$/i;

/** The text in pieces, each with the heading that begins it; the first piece has none. A "#" in a code block is no heading. */
function cut(lines: readonly string[], mark: RegExp): Section[] {
    const pieces: { heading: string; lines: string[] }[] = [{ heading: '', lines: [] }];
    let isCode = false;
    for (const line of lines) {
        if (line.startsWith('```')) isCode = !isCode;
        const heading = isCode ? undefined : mark.exec(line)?.[1];
        if (heading === undefined) pieces.at(-1)!.lines.push(line);
        else pieces.push({ heading: heading.trim(), lines: [] });
    }
    return pieces.map(({ heading, lines: own }) => ({ heading, text: own.join('\n').trim() }));
}

export function ReadEntries(markdown: string, place: string): Entry[] {
    const [, ...entries] = cut(markdown.split(/\r?\n/), /^# +(.+)$/);
    return entries.map(({ heading, text }) => {
        const [first = '', ...rest] = text.split('\n');
        const aliases = ALIASES.exec(first)?.[1];
        const [intro, ...sections] = cut(aliases === undefined ? text.split('\n') : rest, /^## +(.+)$/);
        return {
            key: heading,
            aliases: (aliases ?? '')
                .split(',')
                .map(alias => alias.trim())
                .filter(Boolean),
            text: intro?.text ?? '',
            sections,
            place: `${place}: ${heading}`,
        };
    });
}

/** The entries by file; a folder without files has none. */
export function ReadFolder(root: string, folder: string): Map<string, Entry[]> {
    return new Map(
        readdirSync(join(root, folder))
            .filter(name => name.endsWith('.md'))
            .sort()
            .map(name => [name.slice(0, -3), ReadEntries(readFileSync(join(root, folder, name), 'utf8'), `${folder}/${name}`)]),
    );
}

export const JoinText = (...parts: readonly (string | false | undefined)[]): string => parts.filter(Boolean).join('\n\n');

/** A section as it was written. */
export const SectionText = ({ heading, text }: Section): string => JoinText(`## ${heading}`, text);

const SENTENCE = /^.*?[.!?](?=\s+(?:["'([`*]|\p{Lu}|\d)|\s*$)/su;

/** The first sentence of a text stands alone: it is the page's summary, and a property's short text. */
export function FirstSentence(markdown: string): string {
    const paragraph = markdown.split(/\n\s*\n/, 1)[0] ?? '';
    return (SENTENCE.exec(paragraph)?.[0] ?? paragraph).replace(/\s+/g, ' ').trim();
}

/** The list "- name: sentence." of a text, and the text without it. */
export function TakeList(text: string, isName: (name: string) => boolean): { named: Map<string, string>; rest: string } {
    const named = new Map<string, string>();
    const rest: string[] = [];
    let open: string | undefined;
    for (const line of text.split('\n')) {
        const [, name = '', sentence = ''] = /^- +`?([^:`]+)`?: *(.*)$/.exec(line) ?? [];
        if (name && isName(name.trim())) {
            open = name.trim();
            named.set(open, sentence);
        } else if (open && /^ +\S/.test(line)) {
            named.set(open, `${named.get(open)} ${line.trim()}`);
        } else {
            if (line.trim() !== '') open = undefined;
            rest.push(line);
        }
    }
    return { named, rest: rest.join('\n').trim() };
}
