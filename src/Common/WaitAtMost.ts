/** The work goes on when its time is over. */
export async function WaitAtMost<Result, Late>(work: Promise<Result>, limitMs: number, late: Late): Promise<Result | Late> {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const limit = new Promise<Late>(resolve => (timer = setTimeout(resolve, limitMs, late)));
    try {
        return await Promise.race([work, limit]);
    } finally {
        clearTimeout(timer);
    }
}
