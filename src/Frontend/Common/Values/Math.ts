const plain = new Intl.NumberFormat('en', { useGrouping: false, minimumFractionDigits: 2, maximumFractionDigits: 3 });

/** Two or three decimals, and never an exponent. */
export const ConvertScientificNotationToReadable = (value: unknown): string =>
    value === null ? 'undefined' : plain.format(Number(value));
