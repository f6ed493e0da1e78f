/*
 * Turns [[page#heading|label]] into Markdown links. The constructor indexes the title and heading
 * ids of all drafts, and resolve then looks up each link of a text there, reporting those that
 * lead nowhere.
 */
import { posix } from 'node:path';
import { BRINDOR_HELP_PREFIX } from '../../src/PageCommon/HelpContent';
import { SlugifyHeading } from '../../src/PageCommon/BACnetReference/Records';
import type { Draft, Findings } from './Draft';

/**
 * Captures page, heading and label. The label may hold a pair of brackets, as in "BACnetARRAY[N]",
 * which would otherwise end the link early.
 */
const LINK = /\[\[([^\]|#]+)(?:#([^\]|]+))?(?:\|((?:\[[^\]]*\]|[^\]])+))?\]\]/g;
const HEADING = /^#{1,6} +(.+?) *#*$/gm;

export const headingsOf = (text: string): string[] => Array.from(text.matchAll(HEADING), found => found[1]!);

/** Gives the links of the prose their title and address. */
export class Links {
    private readonly pages: ReadonlyMap<string, { title: string; ids: ReadonlySet<string> }>;

    constructor(
        drafts: readonly Draft[],
        /** Pages that nobody has written yet. */
        private readonly awaited: ReadonlySet<string>,
        private readonly findings: Findings,
    ) {
        this.pages = new Map(
            drafts.map(({ path, title, text }) => [path, { title, ids: new Set(headingsOf(text).map(SlugifyHeading)) }]),
        );
    }

    resolve(from: string, text: string): string {
        return text.replace(LINK, (written: string, target: string, heading?: string, given?: string) => {
            const path = `${target.replace(/^help\//, BRINDOR_HELP_PREFIX)}.md`;
            const page = this.pages.get(path);
            if (!page) {
                if (!this.awaited.has(path)) this.findings.faults.push(`${from}: ${written} leads nowhere`);
                // The sentence must still read well without the link, so the label or the last
                // part of the target stays.
                return given ?? target.replace(/^.*\//, '');
            }
            const anchor = heading && this.anchorIn(page.ids, heading);
            if (heading && !anchor) this.findings.faults.push(`${from}: ${written} names no heading of that page`);
            // From "objects/device.md" to "properties/units.md" this gives
            // "../properties/units.md". Within one page it is empty, which leaves just the anchor.
            const href = path === from ? '' : posix.relative(posix.dirname(from), path);
            return `[${given ?? page.title}](${href}${anchor ? `#${anchor}` : ''})`;
        });
    }

    /** A heading may be written as it stands, or a property by its name in the tables. */
    private anchorIn(ids: ReadonlySet<string>, heading: string): string | undefined {
        // An id "present-value" that the page lacks is tried again as "present_value".
        const id = SlugifyHeading(heading);
        return [id, id.replaceAll('-', '_')].find(one => ids.has(one));
    }
}
