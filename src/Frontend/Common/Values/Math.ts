const decimals = { useGrouping: false, signDisplay: 'negative' } as const;
const plain = new Intl.NumberFormat('en', { ...decimals, minimumFractionDigits: 2, maximumFractionDigits: 3 });
const small = new Intl.NumberFormat('en', { ...decimals, maximumSignificantDigits: 3 });

/** Below this, three decimals would read 0.0015 as 0.002 and less as nothing. */
const LEAST_PLAIN = 0.01;

/** Beyond these the digits don't fit their line, and what is left of them reads as another number. */
const [LEAST_WRITTEN_OUT, MOST_WRITTEN_OUT] = [1e-9, 1e21];

/** Two or three decimals. A small number has as many as it needs, and only the smallest and largest have an exponent. */
export function ConvertScientificNotationToReadable(value: unknown): string {
    if (value === null) return 'undefined';
    const number = Number(value);
    const size = Math.abs(number);
    if (size > 0 && (size < LEAST_WRITTEN_OUT || (size > MOST_WRITTEN_OUT && size < Infinity))) return String(number);
    return (size > 0 && size < LEAST_PLAIN ? small : plain).format(number);
}
