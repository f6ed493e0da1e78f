const decimals = { useGrouping: false, signDisplay: 'negative' } as const;
const plain = new Intl.NumberFormat('en', { ...decimals, minimumFractionDigits: 2, maximumFractionDigits: 3 });
const small = new Intl.NumberFormat('en', { ...decimals, maximumSignificantDigits: 3 });

/** Below this, three decimals would read 0.0015 as 0.002 and less as nothing. */
const LEAST_PLAIN = 0.01;

/** Two or three decimals, and never an exponent. A small number has as many decimals as it needs. */
export function ConvertScientificNotationToReadable(value: unknown): string {
    if (value === null) return 'undefined';
    const number = Number(value);
    return (number !== 0 && Math.abs(number) < LEAST_PLAIN ? small : plain).format(number);
}
