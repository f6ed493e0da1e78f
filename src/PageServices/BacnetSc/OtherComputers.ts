import path from 'node:path';
import type { AcceptPath } from '../Files';

/** The computer on which Windows looks for a file; '' for this one, "?" or "." where the path doesn't tell. */
function computerOf(file: string): string {
    const [, name = '', rest = ''] = /^\\\\([^\\]+)\\(.*)/s.exec(file) ?? [];
    if (name !== '?' && name !== '.') return name.toLowerCase();
    if (/^[a-z]:/i.test(rest)) return '';
    return /^unc\\([^\\]+)/i.exec(rest)?.[1]?.toLowerCase() ?? name;
}

/**
 * Windows signs in to another computer as soon as a file there is looked for, and so hands it what proves who the user is.
 * Whoever has written a configuration must not choose that computer: only the one that the configuration lies on is taken,
 * and files that the user has chosen or already uses.
 */
export async function RefuseFilesElsewhere(
    configuration: string,
    references: readonly string[],
    accepted: AcceptPath,
    paths: Pick<typeof path, 'sep' | 'dirname' | 'resolve'> = path,
): Promise<void> {
    if (paths.sep !== '\\') return;
    for (const reference of references.map(text => text.trim()).filter(Boolean)) {
        const file = paths.resolve(paths.dirname(configuration), reference);
        const computer = computerOf(file);
        if (computer === '' || computer === computerOf(paths.resolve(configuration))) continue;
        await accepted(file).catch((error: unknown) => {
            const remedy = 'Copy it beside the configuration and name it there, or choose it in the file dialog.';
            throw new Error(`The configuration names a file on another computer, ${reference}. ${remedy}`, { cause: error });
        });
    }
}
