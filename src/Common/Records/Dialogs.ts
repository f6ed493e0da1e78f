/** A failure that the user must acknowledge before anything else. */
export interface HardErrorOptions {
    type: 'hardError';
    /** What failed, in a few words. */
    title?: string;
    message?: string;
    /** Markdown. */
    details?: string;
    subtitle?: string;
    /** ISO 8601. */
    timestamp?: string;
    /** Markdown, used when `details` is blank. */
    fullDescription?: string;
    acknowledgeLabel?: string;
}

/** Asks the main window for a dialog: by its name, by a page address such as "#settings", or with options. */
export type DialogRequest =
    | string
    | HardErrorOptions
    | { type?: undefined; name?: string; dialogName?: string; component?: string; options?: Record<string, unknown> };
