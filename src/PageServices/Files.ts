import { open, readFile, realpath, stat } from 'node:fs/promises';
import { dirname, isAbsolute, normalize, resolve } from 'node:path';
import { IsWithinRoot, ResolvePathWithinAllowedRoots, type FoldersByRoot } from '../Common/Host/ExternalOpenGuards';
import { appPaths } from '../Common/Host/Paths';
import { FailWith } from '../Common/Host/WriteFailure';
import { ReplaceFile } from '../Common/Host/WriteFileAtomically';
import { messageOf } from '../Common/Unknown';
import type { HexFile } from './Contracts';

export interface FilePlaces {
    /** The files and folders that the user has chosen in dialogs. */
    chosen: ReadonlySet<string>;
    findFolders(): Promise<FoldersByRoot>;
}

export const fieldsOf = (sent: unknown) => Object(sent) as Record<string, unknown>;
export const isPath = (path: unknown): path is string => typeof path === 'string' && path !== '';

export const IsChosen = ({ chosen }: FilePlaces, path: string) => [...chosen].some(root => IsWithinRoot(path, root));

function refuse(path: string): never {
    throw new Error(`${path} isn't a place the Brindor may use. Choose the file in the file dialog.`);
}

/** The full path of a file that a page names, if the user chose it or it lies in his or the program's own folders. */
export type AcceptPath = (sent: string) => Promise<string>;

export const CreateAcceptPath =
    (places: FilePlaces): AcceptPath =>
    async sent => {
        const path = resolve(sent);
        if (IsWithinRoot(path, appPaths.PATH_DOCUMENTS_DIR) || IsChosen(places, path)) return path;
        if (ResolvePathWithinAllowedRoots(path, await places.findFolders()) !== '') return path;
        return refuse(path);
    };

/** For files that lead to others: only the user's own choice may do that. */
export const CreateAcceptChosen =
    (places: FilePlaces): AcceptPath =>
    async sent =>
        IsChosen(places, resolve(sent)) ? resolve(sent) : refuse(resolve(sent));

/** Also credentials that lie elsewhere. No page is given their content, and they are never written. */
export const CreateAcceptNamed =
    (accepted: AcceptPath, isNamed: (path: string) => boolean): AcceptPath =>
    async sent =>
        isNamed(resolve(sent)) ? resolve(sent) : accepted(sent);

/** Through a link, the file that it leads to is replaced. */
const replace = async (path: string, content: string | Uint8Array, part?: { isFirst: boolean; isLast: boolean }) =>
    ReplaceFile(await realpath(path).catch(() => path), content, { ...part, orInPlace: false }).catch(FailWith(path));

/** Reading and writing files for a page. */
export function CreateFileServices(accepted: AcceptPath, acceptedNamed: AcceptPath) {
    return {
        /** A reference of a file, by the rules for paths of this system. */
        ResolveRelativePath(sent: unknown): string {
            const { base, target } = fieldsOf(sent);
            if (typeof target !== 'string' || target.trim() === '') return '';
            const folder = typeof base === 'string' && base.trim() !== '' ? dirname(base.trim()) : '';
            return isAbsolute(target.trim()) || !folder ? normalize(target.trim()) : resolve(folder, target.trim());
        },

        async ReadFileAsHex(sent: unknown): Promise<HexFile> {
            const { path, maxBytes } = fieldsOf(sent);
            if (!isPath(path)) return { ok: false, reason: 'No file was chosen.' };
            let size: number | undefined;
            try {
                const file = await acceptedNamed(path);
                const found = await stat(file);
                if (!found.isFile()) return { ok: false, reason: `${path} isn't a file.` };
                await (await open(file)).close(); // a file that can't be read has a size too
                size = found.size;
                if (typeof maxBytes === 'number' && size > maxBytes)
                    return { ok: false, reason: `${path} is ${size} octets; at most ${maxBytes} fit here.`, size };
                const octets = await readFile(await accepted(path));
                return { ok: true, hex: octets.toString('hex'), size: octets.length };
            } catch (error) {
                return { ok: false, reason: `Couldn't read ${path}: ${messageOf(error)}`, size };
            }
        },

        async WriteFileFromHex(sent: unknown): Promise<number> {
            const { path, hex } = fieldsOf(sent);
            if (!isPath(path)) throw new Error('A file path is required.');
            const digits = String(hex ?? '').replace(/\s/g, '');
            if (digits.length % 2 !== 0 || /[^\da-f]/i.test(digits)) throw new Error("The data isn't whole bytes of hex.");
            await replace(await accepted(path), Buffer.from(digits, 'hex'));
            return digits.length / 2;
        },

        async ReadTextFile(sent: unknown): Promise<string> {
            const { path } = fieldsOf(sent);
            return isPath(path) ? readFile(await accepted(path), 'utf8') : '';
        },

        async WriteTextFile(sent: unknown): Promise<true> {
            const { path, content, append, unfinished } = fieldsOf(sent);
            if (!isPath(path)) throw new Error('A file path is required to save the BACnet/SC configuration file.');
            const part = { isFirst: append !== true, isLast: unfinished !== true };
            await replace(await accepted(path), String(content ?? ''), part);
            return true;
        },
    };
}
