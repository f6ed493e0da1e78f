/** None for an empty field; NaN, which whoever takes the number refuses, for what is no whole one: the point of 10.000 may part thousands. */
export function ReadNumber(given: unknown): number | undefined {
    if (typeof given === 'number') return given;
    const text = String(given ?? '').trim();
    if (text === '') return undefined;
    return /^[+-]?\d+$/.test(text) ? Number(text) : NaN;
}
