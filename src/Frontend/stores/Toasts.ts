import { shallowReactive } from 'vue';
import type { CommandResultEntry } from '../Components/Commands/Results/CommandResultEntry';

export const TOAST_DURATION_MS = 4000;
/** A failure has a reason to read. */
export const TOAST_FAILURE_DURATION_MS = 8000;
/** So many stand beside each other, where nothing is pressed, typed into or read. */
const PLACES = [0, 1, 2];

/** What became of a request. Its text is made when it is drawn: an answer may still come. */
export interface Toast {
    /** The request's id. Showing a key that is up already replaces that toast. */
    key: string;
    request: CommandResultEntry;
    /** Or the correction of one. */
    isFailure: boolean;
}

interface ShownToast extends Toast {
    /** From the bell on. It keeps that, so that no click meets another toast. */
    place: number;
}

/** Feedback that goes away by itself, oldest first. */
export class ToastQueue {
    private readonly shown = shallowReactive(new Map<string, ShownToast>());
    private readonly timers = new Map<string, ReturnType<typeof setTimeout>>();

    get items(): ShownToast[] {
        return [...this.shown.values()];
    }

    /** In place of one with the same key or, without a free place, of the oldest that nobody points at. No success takes a failure's. */
    Show(toast: Toast): void {
        const free = PLACES.find(place => this.items.every(other => other.place !== place));
        const spare = this.items.filter(({ key }) => this.timers.has(key));
        const oldest = spare.find(({ isFailure }) => !isFailure) ?? (toast.isFailure ? (spare[0] ?? this.items[0]) : undefined);
        const replaced = this.shown.get(toast.key) ?? (free === undefined ? oldest : undefined);
        const place = replaced?.place ?? free;
        if (place === undefined) return;
        if (replaced) this.Dismiss(replaced.key);
        this.shown.set(toast.key, { ...toast, place });
        this.Resume(toast.key);
    }

    Dismiss(key: string): void {
        this.Pause(key);
        this.shown.delete(key);
    }

    Pause(key: string): void {
        clearTimeout(this.timers.get(key));
        this.timers.delete(key);
    }

    /** Gives the toast its full time again. */
    Resume(key: string): void {
        this.Pause(key);
        const toast = this.shown.get(key);
        if (!toast) return;
        const duration = toast.isFailure ? TOAST_FAILURE_DURATION_MS : TOAST_DURATION_MS;
        this.timers.set(
            key,
            setTimeout(() => this.Dismiss(key), duration),
        );
    }

    ClearAll(): void {
        for (const { key } of this.items) this.Dismiss(key);
    }
}

export const Toasts = new ToastQueue();
