import { createHash } from 'node:crypto';
import { copyFileSync, existsSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Logger } from '../Logger';
import { messageOf } from '../Unknown';
import { AsidePath } from './MoveAside';
import { CreateFolders } from './Paths';
import { ReadTextFile } from './ReadTextFile';
import { Patiently, WriteFileAtomically } from './WriteFileAtomically';

/** A virtual device that its peers write to is saved every moment, for weeks. */
const MAX_KNOWN = 1000;

/** In the names of the copies. */
const REASON = 'replaced';

const digestOf = (text: string) => createHash('sha256').update(text).digest('base64');

/**
 * A file of the user's that the program saves by itself. Another one can take its place while the program runs: on a drive that is
 * mounted late, or as a copy from the last computer. What this process has neither taken from the file nor written there is
 * somebody's, and is kept before it is written over.
 */
export class GuardedFile {
    /** Hears where a file was kept, to tell the user. */
    static onKept?: (path: string, aside: string) => void;

    /** By its digest: each text that was taken or written, and of each that was kept the copy's path. */
    private readonly known = new Map<string, string>();

    constructor(
        private readonly path: string,
        private readonly logger: Pick<Logger, 'warn'>,
        /** What of a text is to be kept; '' when all of it was made by the program. */
        private readonly valueOf: (text: string) => string = text => text,
    ) {}

    /** What the program runs on now holds all of this text. */
    Take(text: string, aside = ''): void {
        const digest = digestOf(text);
        this.known.delete(digest); // the newest stand last
        this.known.set(digest, aside);
        if (this.known.size > MAX_KNOWN) this.known.delete(this.known.keys().next().value!);
    }

    /** The text that a save would destroy, also when it is empty: a copy that has just begun. */
    Foreign(): string | undefined {
        const text = Patiently(() => ReadTextFile(this.path));
        return text === undefined || this.known.get(digestOf(text)) === '' ? undefined : text;
    }

    /** When nothing can be kept, nothing is written. */
    Write(text: string): void {
        CreateFolders([dirname(this.path)]);
        const { aside, isNew } = this.keep();
        if (isNew) GuardedFile.onKept?.(this.path, aside);
        WriteFileAtomically(this.path, text);
        this.Take(text);
    }

    /** Keeps a file that can't be used, and says so in a sentence for the user. */
    ExplainKept(): string {
        try {
            const { aside } = this.keep();
            if (aside) return `The file is kept as ${aside}.`;
        } catch (error) {
            this.logger.warn(`Could not keep a copy of [${this.path}] yet: ${messageOf(error)}`);
        }
        return 'The file is left as it is.';
    }

    /** A copy: another process that found no file would write its own settings there. */
    private keep(): { aside: string; isNew: boolean } {
        const text = this.Foreign();
        const value = text && this.valueOf(text);
        if (!value) return { aside: '', isNew: false };
        const before = this.known.get(digestOf(text));
        // Its user may have put the copy back in the file's place.
        if (before && existsSync(before)) return { aside: before, isNew: false };
        const aside = this.findCopy(value) ?? AsidePath(this.path, REASON);
        if (!existsSync(aside)) {
            if (value === text) copyFileSync(this.path, aside);
            else WriteFileAtomically(aside, value);
        }
        this.Take(text, aside);
        this.logger.warn(`[${this.path}] holds what was never loaded. It is kept as ${aside}.`);
        return { aside, isNew: true };
    }

    /** An earlier run may have met the same text. */
    private findCopy(value: string): string | undefined {
        const folder = dirname(this.path);
        return readdirSync(folder)
            .filter(name => name.startsWith(`${basename(this.path)}.${REASON}-`))
            .map(name => join(folder, name))
            .find(path => {
                try {
                    return ReadTextFile(path) === value;
                } catch {
                    return false; // the copy that is made then is one too many at worst
                }
            });
    }
}
