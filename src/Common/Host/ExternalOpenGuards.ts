import { lstatSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';

/** The only schemes ever handed to the operating system: others can start programs. */
export const SAFE_EXTERNAL_PROTOCOLS: readonly string[] = ['https:', 'mailto:'];

export const OPEN_DOCUMENTS_ALLOWED_ROOTS = ['documents', 'downloads', 'desktop', 'logs', 'userData'] as const;
export type AllowedRoot = (typeof OPEN_DOCUMENTS_ALLOWED_ROOTS)[number];
/** A folder is missing where the system has none of that kind. */
export type FoldersByRoot = Partial<Record<AllowedRoot, string>>;

/** The program's own folder below one that it shares with others. */
export const PROGRAM_FOLDER = 'qrv-bacnet-brindor';

export type ExternalUrlCheck =
    { ok: true; url: string } | { ok: false; reason: 'unparsable' } | { ok: false; reason: 'protocol'; protocol: string };

/** The accepted address is the parser's own writing of it, never the text that came in. */
export function CheckExternalUrl(sent: unknown): ExternalUrlCheck {
    if (typeof sent !== 'string' || !URL.canParse(sent)) return { ok: false, reason: 'unparsable' };
    const { href, protocol } = new URL(sent);
    return SAFE_EXTERNAL_PROTOCOLS.includes(protocol) ? { ok: true, url: href } : { ok: false, reason: 'protocol', protocol };
}

/** On Windows a path typed in another case leads to the same place. */
const comparable = (path: string) => (sep === '\\' ? path.toLowerCase() : path);

function startsWithin(path: string, root: string): boolean {
    const [inner, outer] = [comparable(path), comparable(root)];
    return inner === outer || inner.startsWith(outer.endsWith(sep) ? outer : outer + sep);
}

/** Where a path leads, whether or not its last parts exist yet; a link that leads nowhere throws. */
function followLinks(path: string): string {
    if (lstatSync(path, { throwIfNoEntry: false })) return realpathSync(path);
    return join(followLinks(dirname(path)), basename(path));
}

/** Whether the path is the root or lies inside it, as it is written and where its symbolic links lead. */
export function IsWithinRoot(path: string, root: string): boolean {
    const [target, folder] = [resolve(path), resolve(root)];
    // The text first: on Windows, looking at a path on another computer would sign in there.
    if (!startsWithin(target, folder)) return false;
    try {
        return startsWithin(followLinks(target), followLinks(folder));
    } catch {
        return false;
    }
}

/** The resolved path when it lies in a folder that windows may name files in, else ''. */
export function ResolvePathWithinAllowedRoots(sent: unknown, folders: FoldersByRoot): string {
    if (typeof sent !== 'string' || sent.trim() === '') return '';
    const path = resolve(sent);
    const isInside = OPEN_DOCUMENTS_ALLOWED_ROOTS.some(root => folders[root] && IsWithinRoot(path, folders[root]));
    return isInside ? path : '';
}

export type OpenDocumentsTarget =
    | { ok: true; target: string }
    | { ok: false; reason: 'root'; rootName: string }
    | { ok: false; reason: 'outside'; target: string };

const isAllowedRoot = (name: string): name is AllowedRoot => (OPEN_DOCUMENTS_ALLOWED_ROOTS as readonly string[]).includes(name);

/** `programFolders` are those that the program has elsewhere than in "qrv-bacnet-brindor" below the root. */
export function ResolveOpenDocumentsTarget(
    sent: unknown,
    folders: FoldersByRoot,
    programFolders: FoldersByRoot = {},
): OpenDocumentsTarget {
    const { window, folder } = (sent ?? {}) as { window?: unknown; folder?: unknown };
    const rootName = typeof window === 'string' ? window : '';
    if (!isAllowedRoot(rootName)) return { ok: false, reason: 'root', rootName };
    const root = programFolders[rootName] || (folders[rootName] && join(folders[rootName], PROGRAM_FOLDER));
    if (!root) throw new Error(`This system has no folder "${rootName}"`);
    const target = resolve(join(root, typeof folder === 'string' ? folder : ''));
    return IsWithinRoot(target, root) ? { ok: true, target } : { ok: false, reason: 'outside', target };
}
