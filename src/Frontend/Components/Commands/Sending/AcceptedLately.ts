import type { PacketNode } from '../../../../Common/Packet';
import { HeldLines, IsSameValue } from './HeldValue';
import { IsSamePlace, type Replacement } from './ReplaceHeld';

/** Gateways, and controllers with program rounds, acknowledge a write first and carry it out some seconds later. */
export const CARRIED_OUT_MS = 10_000;

interface Lately {
    /** From then on the device has had its time. */
    until: number;
}

/**
 * What devices have accepted so lately that they may not show it yet. Whoever starts from what one shows meanwhile would undo that: so
 * the next change waits. It is kept beyond the window that has sent it, which its user may open again.
 */
class AcceptedLately {
    private readonly added = new Map<string, Lately & { place: number }>();
    private replaced: (Lately & { replacement: Replacement })[] = [];

    /** `place`: of the new element. */
    NoteAdded(array: string, place: number): void {
        this.added.set(array, { place, until: Date.now() + CARRIED_OUT_MS });
    }

    /** Whether an array that has so many elements may get more by itself. */
    MayGrow(array: string, size: number): boolean {
        const { place = 0, until = 0 } = this.added.get(array) ?? {};
        return size < place && Date.now() < until;
    }

    NoteReplaced(replacement: Replacement): void {
        this.replaced = [
            ...this.replaced.filter(({ until }) => Date.now() < until),
            { replacement, until: Date.now() + CARRIED_OUT_MS },
        ];
    }

    /** Whether the value that stands there may be the one before. `known`: what the page has sent itself, and so doesn't undo. */
    MayChange(next: Replacement, value: PacketNode | undefined, known: readonly Replacement[]): boolean {
        const last = this.replaced.findLast(({ replacement }) => IsSamePlace(replacement, next));
        if (!last || Date.now() >= last.until || known.includes(last.replacement)) return false;
        const { commandName, written, taken = written } = last.replacement;
        const held = HeldLines(commandName, value);
        // What it held right after it had accepted the write was the one before, or what it has made of this one.
        return held !== undefined && !IsSameValue(taken, written) && IsSameValue(held, taken);
    }

    /** On the next network others have the addresses. */
    Clear(): void {
        this.added.clear();
        this.replaced = [];
    }
}

export const Accepted = new AcceptedLately();
