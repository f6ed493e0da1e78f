import { DecodeError } from './DecodeError';
import { Reader } from './Reader';

/**
 * The next tag as one number: its kind (an application tag, a context tag, an opening or a closing tag) and below that
 * its own number of 0 to 254 (clause 20.2.1).
 */
export const APPLICATION = 0x000;
export const CONTEXT = 0x100;
export const OPENING = 0x200;
export const CLOSING = 0x300;
/** Nothing follows. */
const END = -1;
/** What follows is no tag, or its content is cut off. */
const BROKEN = -2;

/** No production of the standard comes near it, also not a Group of Groups. */
const DEEPEST_NESTING = 24;

/** Walks tagged octets one tag at a time; the tag that comes next is always known. */
export class TagReader extends Reader {
    /** The next tag, see above. */
    key = END;
    /** Octets of its content; of an application-tagged Boolean the value itself. */
    length = 0;
    private content = 0;
    private depth = 0;

    constructor(octets: Uint8Array, start = 0, end = octets.length) {
        super(octets, start, end);
        this.look();
    }

    /** Whether the tagged octets, or the innermost open tag, hold nothing more. */
    get ended(): boolean {
        return this.key === END || this.key >= CLOSING;
    }

    /** Whether the octets end inside an open tag. */
    get cutOff(): boolean {
        return this.key === END && this.depth > 0;
    }

    /** Where the next tag's content begins; reading goes on behind the content. */
    enter(): number {
        const { content } = this;
        this.offset = this.key === APPLICATION + 1 ? content : content + this.length;
        this.look();
        return content;
    }

    /** Passes an opening tag, which a matching `close` must follow. */
    open(number: number): void {
        this.expect(OPENING + number);
        if (++this.depth > DEEPEST_NESTING) throw new DecodeError('bufferOverflow', 'The value is nested too deeply.');
        this.enter();
    }

    close(number: number): void {
        if (this.key !== CLOSING + number) {
            throw this.key === END || this.key === BROKEN
                ? this.surprise()
                : new DecodeError('tooManyArguments', 'A value holds more than it may.');
        }
        this.depth--;
        this.enter();
    }

    expect(key: number): void {
        if (this.key !== key) throw this.surprise();
    }

    /** The error for a tag that can't stand here. */
    surprise(): DecodeError {
        if (this.ended) return new DecodeError('missingRequiredParameter', 'A value is missing.');
        return new DecodeError(
            'invalidTag',
            this.key === BROKEN ? 'The octets are no tagged value.' : 'Another value stands here.',
        );
    }

    /** The tagged octets up to the closing tag of what was opened last, or to the end. */
    takeTagged(): Uint8Array {
        const start = this.offset;
        this.skipTagged();
        return this.octets.subarray(start, this.offset);
    }

    skipTagged(): void {
        while (!this.ended) this.skipElement();
    }

    /** One tagged value, with all that stands between its opening and its closing tag. */
    takeElement(): Uint8Array {
        const start = this.offset;
        this.skipElement();
        return this.octets.subarray(start, this.offset);
    }

    private skipElement(): void {
        const open: number[] = [];
        do {
            if (this.key === END || this.key === BROKEN) throw this.surprise();
            if (this.key >= CLOSING) {
                if (open.pop() !== this.key - CLOSING) throw new DecodeError('invalidTag', 'A closing tag has no opening one.');
            } else if (this.key >= OPENING) {
                if (this.depth + open.push(this.key - OPENING) > DEEPEST_NESTING) {
                    throw new DecodeError('bufferOverflow', 'The value is nested too deeply.');
                }
            }
            this.enter();
        } while (open.length > 0);
    }

    /** How many tags are open. */
    get level(): number {
        return this.depth;
    }

    /** Goes back to a place that reading has passed, with the level that it had there. */
    goBack(offset: number, level: number): void {
        this.offset = offset;
        this.depth = level;
        this.look();
    }

    private look(): void {
        const { octets, end } = this;
        let at = this.offset;
        if (at >= end) {
            this.key = END;
            return;
        }
        this.key = BROKEN;
        const first = octets[at++]!;
        let number = first >> 4;
        if (number === 15) {
            if (at >= end) return;
            number = octets[at++]!;
            if (number === 255) return;
        }
        const form = first & 7;
        let length = form;
        let kind = APPLICATION;
        if (first & 8) {
            kind = form === 6 ? OPENING : form === 7 ? CLOSING : CONTEXT;
            if (form >= 6) length = 0;
        } else if (form >= 6 || (number === 1 && form > 1)) {
            return;
        }
        if (form === 5) {
            length = octets[at++] ?? 0;
            const width = length === 254 ? 2 : length === 255 ? 4 : 0;
            if (width > 0) {
                length = 0;
                for (const wide = at + width; at < wide; at++) length = length * 256 + (octets[at] ?? 0);
            }
        }
        if (at > end || (at + length > end && !(kind === APPLICATION && number === 1))) return;
        this.key = kind + number;
        this.length = length;
        this.content = at;
    }
}
