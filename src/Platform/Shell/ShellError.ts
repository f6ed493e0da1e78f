/** Failures of windows and channels. Callers match the code; the text is for people. */
export type ShellErrorCode =
    | 'browser-missing'
    | 'browser-failed'
    | 'window-failed'
    | 'gone'
    | 'no-answer'
    | 'too-much'
    | 'no-handler'
    | 'refused'
    | 'page-failed'
    | 'dialog-failed'
    | 'open-failed'
    | 'secrets-unavailable';

export class ShellError extends Error {
    constructor(
        readonly code: ShellErrorCode,
        message: string,
    ) {
        super(message);
    }
}

/** Fails with 'no-answer' when the work takes longer than the limit; the work itself goes on. */
export async function within<Result>(work: Promise<Result>, limitMs: number, what: string): Promise<Result> {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<never>((_, reject) => {
        timer = setTimeout(() => reject(new ShellError('no-answer', `${what}: no answer within ${limitMs} ms`)), limitMs);
    });
    try {
        return await Promise.race([work, late]);
    } finally {
        clearTimeout(timer);
    }
}

/** Runs a listener; its fault is raised later, so that it costs neither the other listeners nor the messages behind it. */
export function runGuarded(listener: () => void): void {
    try {
        listener();
    } catch (error) {
        queueMicrotask(() => {
            throw error;
        });
    }
}
