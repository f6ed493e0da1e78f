/** Whether a number has moved by the increment. A REAL keeps 24 bits: 21.8 - 21.7 is a little less than 0.1. */
export function hasMovedBy(increment: number, from: number, to: number): boolean {
    const rounding = Math.max(Math.abs(from), Math.abs(to)) * 2 ** -23;
    return !(Math.abs(to - from) < increment - rounding);
}
