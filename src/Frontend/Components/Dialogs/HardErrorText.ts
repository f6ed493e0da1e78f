import type { HardErrorOptions } from '../../../Common/Records/Dialogs';

export type HardErrorFields = Omit<HardErrorOptions, 'type'>;

/** Without indentation, which Markdown would take for code, and without empty lines. */
const normalizeMultiline = (text = ''): string =>
    text
        .replace(/[ \t]+/g, ' ')
        .replace(/\s*\n\s*/g, '\n')
        .trimEnd();

const comparable = (line: string) => line.trim().replace(/\s+/g, ' ').toLowerCase();

/** What the dialog shows and copies. A message that the details begin with is not said twice. */
export function HardErrorText(fields: HardErrorFields, openedAt: string) {
    const title = fields.title?.trim() || 'Critical Error';
    const dialogHeading = /error/i.test(title) ? title : `${title} Error`;
    const detailsContent = normalizeMultiline(fields.details?.trim() ? fields.details : fields.fullDescription);
    const message = normalizeMultiline(fields.message || 'An unrecoverable error occurred.').trim();
    const displayMessage = comparable(detailsContent.trim().split('\n')[0] ?? '') === comparable(message) ? '' : message;
    const timestamp = fields.timestamp || openedAt;
    return {
        dialogHeading,
        displayMessage,
        detailsContent,
        formattedTimestamp: Number.isNaN(Date.parse(timestamp)) ? timestamp : new Date(timestamp).toLocaleString(),
        copyPayload: [dialogHeading, displayMessage, detailsContent].filter(Boolean).join('\n\n').trim(),
    };
}
