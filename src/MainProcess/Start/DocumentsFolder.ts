import { readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { CreateFolders } from '../../Common/Host/Paths';
import { DescribeWriteFailure } from '../../Common/Host/WriteFailure';

const MARK = '.in-use-by-';
/** What bears a process's number: the mark of its run, and a file that it hasn't finished saving. */
const OWNED = /^\.in-use-by-(\d+)$|\.json\.(\d+)\.tmp$/;
/** What has become of a table of the user's that was damaged. */
const KEPT_TABLE = /^(BACnetEnumerations|PropertyOrdering)\.json\.unreadable-.*\.bak$/;

const UNWRITABLE = 'documents-folder-unwritable';
/** The memory log alone tries every five minutes: after so long without a failure there was room again. */
const RECOVERED_MS = 15 * 60_000;

export interface FolderNotice {
    type: 'warning' | 'danger';
    heading: string;
    message: string;
}

function isRunning(processId: number): boolean {
    try {
        return process.kill(processId, 0);
    } catch (error) {
        return (error as NodeJS.ErrnoException).code === 'EPERM';
    }
}

/** Tells the user, once for each occasion, when the documents folder can't be written, another run uses it, or a table was damaged. */
export class DocumentsFolder {
    private readonly notices = new Map<string, FolderNotice>();
    private show?: (name: string, notice: FolderNotice) => void;
    private readonly mark: string;
    private failedAt = 0;
    private tablesKeptBefore: string[] = [];

    constructor(
        private readonly folder: string,
        processId = process.pid,
    ) {
        this.mark = join(folder, MARK + processId);
    }

    /** Leaves this run's mark in the folder, which also tries whether it can be written. */
    Claim(): void {
        try {
            CreateFolders([this.folder]);
            writeFileSync(this.mark, new Date().toISOString());
            this.tablesKeptBefore = this.findKeptTables();
            if (this.findOtherRuns().length === 0) return;
            this.tell('documents-folder-shared', {
                type: 'warning',
                heading: 'The program is already running',
                message: `Another run uses ${this.folder} too, and the two can overwrite each other's settings and capture. Close one of them.`,
            });
        } catch (error) {
            this.ReportWriteFailure(error);
        }
    }

    Release(): void {
        try {
            rmSync(this.mark, { force: true });
        } catch {
            // a later start removes it
        }
    }

    ReportWriteFailure(error: unknown): void {
        const now = Date.now();
        if (now - this.failedAt > RECOVERED_MS) this.notices.delete(UNWRITABLE);
        this.failedAt = now;
        this.tell(UNWRITABLE, {
            type: 'danger',
            heading: "Settings, logs and captures can't be saved",
            message: DescribeWriteFailure(this.folder, error),
        });
    }

    /** Notices wait until there is a page to show them. It has loaded the tables by then. */
    ShowWith(show: (name: string, notice: FolderNotice) => void): void {
        this.show = show;
        for (const name of this.findKeptTables()) {
            if (this.tablesKeptBefore.includes(name)) continue;
            this.notices.set(name, {
                type: 'warning',
                heading: 'Your own names or order of properties are missing',
                message: `${name.replace(/\.unreadable.*/, '')} could not be read and was made anew. Your file is kept as ${join(this.folder, name)}.`,
            });
        }
        this.notices.forEach((notice, name) => show(name, notice));
    }

    private findKeptTables(): string[] {
        try {
            return readdirSync(this.folder).filter(name => KEPT_TABLE.test(name));
        } catch {
            return []; // told as a folder that can't be written
        }
    }

    private tell(name: string, notice: FolderNotice): void {
        if (this.notices.has(name)) return;
        this.notices.set(name, notice);
        this.show?.(name, notice);
    }

    /** What killed runs have left goes. A number from before the computer's start may be another process's by now. */
    private findOtherRuns(): string[] {
        const bootedAt = Date.now() - uptime() * 1000;
        return readdirSync(this.folder).filter(name => {
            const path = join(this.folder, name);
            const owner = OWNED.exec(name);
            if (!owner || path === this.mark) return false;
            const writtenAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
            const isLive = writtenAt > bootedAt && isRunning(Number(owner[1] ?? owner[2]));
            if (!isLive) rmSync(path, { force: true });
            return isLive && name.startsWith(MARK);
        });
    }
}
