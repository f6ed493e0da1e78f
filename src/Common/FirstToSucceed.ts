/** Throws what the first one threw when all fail. */
export function FirstToSucceed<T>(attempts: (() => T)[]): T {
    let first: unknown;
    for (const attempt of attempts) {
        try {
            return attempt();
        } catch (error) {
            first ??= error;
        }
    }
    throw first;
}
