import type { ReferencePage } from '../../src/PageCommon/BACnetReference/Records';
import { FirstSentence, type Entry } from './Prose';

/** A page whose links still read [[section/name]]. */
export interface Draft extends Omit<ReferencePage, 'id' | 'description' | 'anchors' | 'propertyDescriptions'> {
    aliases: string[];
    summary: string;
    /** With the title as its first line. */
    text: string;
    /** Links to other pages with their summaries, below the text. The search leaves them out: it finds each of those pages. */
    list?: string;
    propertySummaries?: Record<string, string>;
}

/** What keeps the reference from being whole. */
export class Findings {
    /** Texts that nobody has written yet. */
    readonly holes: string[] = [];
    /** What is wrong with those there are. */
    readonly faults: string[] = [];
}

/** The entries that a section needs, each taken once. */
export class Entries {
    private readonly byKey = new Map<string, Entry>();
    private readonly taken = new Set<string>();

    constructor(
        private readonly section: string,
        files: Iterable<Entry[]>,
        private readonly findings: Findings,
    ) {
        for (const entry of [...files].flat()) {
            if (this.byKey.has(entry.key)) findings.faults.push(`${entry.place}: this entry stands twice`);
            this.byKey.set(entry.key, entry);
        }
    }

    take(key: string): Entry {
        this.taken.add(key);
        const entry = this.byKey.get(key);
        if (!entry?.text) this.findings.holes.push(`${this.section}/${key}`);
        return entry ?? { key, aliases: [], text: '', sections: [], place: `${this.section}/${key}` };
    }

    /** Reports what no page has asked for. */
    end(): void {
        for (const [key, { place }] of this.byKey)
            if (!this.taken.has(key)) this.findings.faults.push(`${place}: nothing has this name`);
    }
}

/** A summary for now where there is no text yet. */
export const summaryOf = ({ text }: Entry): string => FirstSentence(text);

export const table = (head: readonly string[], rows: readonly (readonly (string | number)[])[]): string =>
    [head, head.map(() => '---'), ...rows].map(cells => `| ${cells.join(' | ')} |`).join('\n');
