/*
 * Writes a CSV table: two preamble lines, a blank one, the headers, then a row for each entry in
 * map order. One column table supplies both headers and cells, and rows are made as they are asked
 * for.
 */
import { EscapeCSVValue, type CsvValue } from '../Common/Csv';
import { PRODUCT_NAME, type ReportGenerator } from './ReportContext';
import { IsDeviceObject, type ReportEntry } from './ReportData';
import { extractStringValue, PROPERTY_IDS, UnitsText } from './ValueText';

/**
 * Header and cell stand together, so a column can move without shifting values. A Device object
 * whose entry has no name takes the one its device got from another key.
 */
const COLUMNS: [header: string, cell: (entry: ReportEntry) => CsvValue][] = [
    ['Physical Layer', ({ device }) => device.physicalLayer],
    ['Connection String', ({ device }) => device.connectionString],
    ['Destination Network', ({ device }) => device.destinationNetwork],
    ['Destination Address', ({ device }) => device.destinationAddress],
    ['Device Instance', ({ device }) => device.deviceInstance],
    ['Object Type', entry => entry.objectType],
    ['Object Instance', entry => entry.objectInstance],
    [
        'Object Name',
        entry =>
            extractStringValue(entry.properties, PROPERTY_IDS.objectName) ||
            (IsDeviceObject(entry) ? entry.device.deviceName : ''),
    ],
    ['Units', entry => UnitsText(entry.properties)],
];

/** One row for each key, for a quick look in a spreadsheet. */
export const CsvReportGenerator: ReportGenerator = {
    type: 'csv',
    getFileName: () => 'object-list.csv',
    *generate({ entries }, { humanTime, version }) {
        yield `# ${PRODUCT_NAME} Reports\n`;
        yield `# Report Generated on,${EscapeCSVValue(humanTime)},by the ${PRODUCT_NAME} Version,${EscapeCSVValue(version)}\n\n`;
        // Joined without escaping, so a header must hold no comma, quote or line feed.
        yield `${COLUMNS.map(([header]) => header).join(',')}\n`;
        for (const entry of entries) yield `${COLUMNS.map(([, cell]) => EscapeCSVValue(cell(entry))).join(',')}\n`;
    },
};
