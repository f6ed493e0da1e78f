const decimals = { useGrouping: false, signDisplay: 'negative' } as const;
const plain = new Intl.NumberFormat('en', { ...decimals, minimumFractionDigits: 2, maximumFractionDigits: 3 });
const small = new Intl.NumberFormat('en', { ...decimals, maximumSignificantDigits: 3 });

/** Two or three decimals, and never an exponent. What isn't zero never reads as zero: it has as many decimals as it needs. */
export function ConvertScientificNotationToReadable(value: unknown): string {
    if (value === null) return 'undefined';
    const number = Number(value);
    const text = plain.format(number);
    return number !== 0 && Number(text) === 0 ? small.format(number) : text;
}
