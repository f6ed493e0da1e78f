/*
 * Streams the property map as one JSON object, entry by entry.
 */
import type { ReportGenerator } from './ReportContext';

/** The property map itself, indented by two blanks. */
export const JsonReportGenerator: ReportGenerator = {
    type: 'json',
    getFileName: () => 'reports.json',
    *generate({ entries }, { logger, deviceInfo }) {
        if (!deviceInfo) logger.info('Converting data to JSON');
        yield '{';
        for (const [index, { networkKey, properties }] of entries.entries()) {
            if (index > 0) yield ',';
            // The slice drops the outer opening brace and the final line feed with its brace,
            // leaving one indented member.
            yield JSON.stringify({ [networkKey]: properties }, null, 2).slice(1, -2);
        }
        yield '\n}';
    },
};
