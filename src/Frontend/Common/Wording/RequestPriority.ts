/** The write priority of a request's row. Priorities run from 1 to 16: 0 says that none was sent. */
export function FormatRequestPriority(property: Readonly<Record<string, unknown>> | null | undefined): string {
    const { usePriority, priority } = property ?? {};
    return usePriority === false || Number(priority ?? 0) === 0 ? 'None' : String(priority);
}
