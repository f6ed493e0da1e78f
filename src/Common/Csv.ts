/** The one writer of CSV, for logs, histories and reports. */

export type CsvValue = string | number | boolean | null | undefined;

const STARTS_A_FORMULA = /^[=+\-@\t\r]/;
const NUMBER = /[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?/.source;
const PLAIN_NUMBER = new RegExp(`^${NUMBER}$`, 'i');
/** Where a cell begins for a spreadsheet that takes the other separator: it goes by the region, not by the file. */
const FORMULA_INSIDE = new RegExp(`([,;\\t\\r\\n]["\\t]*)(?=[=+\\-@])(?!${NUMBER}(?:[,;"\\t\\r\\n]|$))`, 'gi');
const NEEDS_QUOTES = /[",\r\n]/;

/** Names and texts come from the network, and a spreadsheet would run one that reads like a formula. A number stays a number. */
export function NeutralizeSpreadsheetFormula(value: CsvValue): string {
    const text = String(value ?? '');
    const isFormula = STARTS_A_FORMULA.test(text) && !PLAIN_NUMBER.test(text);
    return (isFormula ? "'" : '') + text.replace(FORMULA_INSIDE, "$1'");
}

export const InQuotes = (text: string): string => `"${text.replaceAll('"', '""')}"`;

/** In quotes only where it needs them. */
export function CsvCell(value: CsvValue): string {
    const safe = NeutralizeSpreadsheetFormula(value);
    return NEEDS_QUOTES.test(safe) ? InQuotes(safe) : safe;
}

/** For files in which every cell stands in quotes. */
export const EscapeCSVValue = (value: CsvValue): string => InQuotes(NeutralizeSpreadsheetFormula(value));

/** Without its line end. */
export const CsvLine = (cells: readonly CsvValue[]): string => cells.map(CsvCell).join(',');

/** A whole file: every line ends with CR LF, the last one too. */
export const CsvText = (rows: readonly (readonly CsvValue[])[]): string => rows.map(row => `${CsvLine(row)}\r\n`).join('');
