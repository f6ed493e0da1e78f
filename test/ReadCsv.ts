/** Reads CSV as spreadsheets do: a quote counts only at the start of a cell, and any line end outside quotes ends the row. */
export function ReadCsv(text: string, separator = ','): string[][] {
    const cell = new RegExp(`(?:"((?:[^"]|"")*)"|(?!")([^${separator}\\r\\n]*))(${separator}|\\r\\n|[\\r\\n]|$)`, 'y');
    const rows: string[][] = [];
    for (let row: string[] = []; cell.lastIndex < text.length || row.length > 0;) {
        const at = cell.lastIndex;
        const [, quoted, plain = '', end] = cell.exec(text) ?? [];
        if (end === undefined) throw new Error(`No CSV at: ${text.slice(at, at + 60)}`);
        row.push(quoted?.replaceAll('""', '"') ?? plain);
        if (end === separator) continue;
        rows.push(row);
        row = [];
    }
    return rows;
}
