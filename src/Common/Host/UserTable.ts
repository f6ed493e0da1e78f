import { dirname } from 'node:path';
import { MoveAside } from './MoveAside';
import { CreateFolders } from './Paths';
import { ReadTextFile } from './ReadTextFile';
import { WriteFileAtomically } from './WriteFileAtomically';

/** What the owner of a table says about its file. */
export interface UserTableReport {
    error(text: string): void;
    missing(): void;
    recreating(): void;
}

function parseTable(text: string): object {
    const table: unknown = JSON.parse(text);
    if (table === null || typeof table !== 'object' || Array.isArray(table)) throw new Error('The file holds no table');
    return table;
}

function write(path: string, table: object): void {
    CreateFolders([dirname(path)]);
    WriteFileAtomically(path, JSON.stringify(table, null, 2));
}

/**
 * The user's table, or nothing when there is no usable one. A file that is missing or damaged is made anew from the
 * installed table; a damaged one stays beside it, since it may hold hours of work.
 */
export function LoadUserTable(path: string, installed: object, report: UserTableReport): object | undefined {
    const fail = (what: string, error: unknown) => report.error(`${what} ${path}: ${(error as Error).message}`);
    let text: string | undefined;
    try {
        text = ReadTextFile(path);
    } catch (error) {
        // It may be whole, and readable at the next start.
        fail('Error reading', error);
        return undefined;
    }
    try {
        if (text !== undefined) return parseTable(text);
        report.missing();
    } catch (error) {
        fail('Error reading', error);
        report.recreating();
    }
    try {
        if (text !== undefined) MoveAside(path);
        write(path, installed);
    } catch (error) {
        fail('Could not write', error);
    }
    return undefined;
}

/** Writes a table over the user's file. `merge` takes along what came into the file since it was loaded. */
export function SaveUserTable(path: string, merge: (file: object) => object): void {
    const text = ReadTextFile(path);
    let file = {};
    if (text !== undefined) {
        try {
            file = parseTable(text);
        } catch {
            MoveAside(path);
        }
    }
    write(path, merge(file));
}
