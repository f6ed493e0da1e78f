/*
 * Turns an address path into a status, a content type and the file's whole content. readPageFile
 * decodes and resolves the path and passes it to readTyped only if it lies below the root. A bad
 * escape, a path outside and a failed read all give the same 404 answer instead of a rejection.
 */
import { readFile } from 'node:fs/promises';
import { extname, join, resolve, sep } from 'node:path';

const types: Record<string, string> = {
    '.html': 'text/html; charset=utf-8',
    '.js': 'text/javascript; charset=utf-8',
    '.css': 'text/css; charset=utf-8',
    '.json': 'application/json',
    '.md': 'text/markdown; charset=utf-8',
    '.txt': 'text/plain; charset=utf-8',
    '.svg': 'image/svg+xml',
    '.png': 'image/png',
    '.jpg': 'image/jpeg',
    '.gif': 'image/gif',
    '.ico': 'image/x-icon',
    '.woff': 'font/woff',
    '.woff2': 'font/woff2',
    '.wasm': 'application/wasm',
};

export interface PageAnswer {
    status: number;
    type: string;
    body: Buffer;
}

const missing: PageAnswer = { status: 404, type: 'text/plain', body: Buffer.from('Not found') };

export async function readTyped(file: string): Promise<PageAnswer> {
    try {
        return {
            status: 200,
            type: types[extname(file).toLowerCase()] ?? 'application/octet-stream',
            body: await readFile(file),
        };
    } catch {
        return missing;
    }
}

/** A file below the page root by the path of its address; nothing outside the root is ever served. */
export async function readPageFile(root: string, path: string): Promise<PageAnswer> {
    let file: string;
    try {
        file = resolve(join(root, decodeURIComponent(path)));
    } catch {
        return missing; // a malformed escape
    }
    // The separator keeps out siblings that share the prefix: for root `/app/page`, the file
    // `/app/page2/x` does not match.
    return file.startsWith(resolve(root) + sep) ? readTyped(file) : missing;
}
