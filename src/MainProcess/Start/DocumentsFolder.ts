import { readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { CreateFolders } from '../../Common/Host/Paths';
import { DescribeWriteFailure } from '../../Common/Host/WriteFailure';

/** Of a run in its documents folder, followed by its process's number. */
export const MARK = '.in-use-by-';
/** What bears a process's number: the mark of its run, and a file that it hasn't finished saving. */
const OWNED = /^\.in-use-by-(\d+)$|\.json\.(\d+)\.tmp$/;
/** Files of the user's that were put aside for new ones: damaged, in part of the wrong kind, or of another version. */
const REPLACED =
    /^((BACnetEnumerations|PropertyOrdering)\.json(?=\.unreadable)|settings\.json(?=\.mistyped)|brindor\.json(?=\.unsupported)).*\.bak$/;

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

/** Tells the user, once for each occasion, when the documents folder can't be written, another run uses it, or a file in it was replaced. */
export class DocumentsFolder {
    private readonly notices = new Map<string, FolderNotice>();
    private show?: (name: string, notice: FolderNotice) => void;
    private readonly mark: string;
    private failedAt = 0;
    private replacedBefore: string[] = [];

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
            this.replacedBefore = this.findReplaced();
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

    /** For when the processes have loaded their files. */
    TellReplaced(): void {
        for (const kept of this.findReplaced()) {
            if (this.replacedBefore.includes(kept)) continue;
            const name = REPLACED.exec(kept)?.[1];
            this.tell(kept, {
                type: 'warning',
                heading: `${name} was replaced`,
                message: `The file was damaged, wrong in some part, or of another version. Yours is kept as ${join(this.folder, kept)}.`,
            });
        }
    }

    /** Notices wait until there is a page to show them. */
    ShowWith(show: (name: string, notice: FolderNotice) => void): void {
        this.show = show;
        this.notices.forEach((notice, name) => show(name, notice));
    }

    private findReplaced(): string[] {
        try {
            return readdirSync(this.folder).filter(name => REPLACED.test(name));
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
