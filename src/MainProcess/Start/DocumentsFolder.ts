import { existsSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { hostname, uptime } from 'node:os';
import { basename, join } from 'node:path';
import { CreateFolders } from '../../Common/Host/Paths';
import { DescribeWriteFailure } from '../../Common/Host/WriteFailure';

const COMPUTER = hostname().replaceAll(/[^\w.-]/g, '_');
/** Of a run in its documents folder, which may lie on a network drive. */
export const MarkOf = (processId: number, computer = COMPUTER) => `.in-use-by-${processId}-on-${computer}`;
/** Earlier versions name no computer. */
const MARK = /^\.in-use-by-(\d+)(?:-on-(.+))?$/;
/** A file that a process hasn't finished saving. */
const UNFINISHED = /\.json\.(\d+)\.tmp$/;
export const RENEWAL_MS = 60_000;
/** Whether another computer's process still runs can't be asked from here. */
const SILENCE_LIMIT_MS = 5 * RENEWAL_MS;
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

/** Whatever computer the mark names: the name of one may have changed since. */
export function HasMarkOf(processId: string, folder: string): boolean {
    try {
        return readdirSync(folder).some(name => MARK.exec(name)?.[1] === processId);
    } catch {
        return false;
    }
}

/** Tells the user, once for each occasion, when the documents folder can't be written, another run uses it, or a file in it was replaced. */
export class DocumentsFolder {
    private readonly notices = new Map<string, FolderNotice>();
    private show?: (name: string, notice: FolderNotice) => void;
    private readonly mark: string;
    private renewal?: NodeJS.Timeout;
    private failedAt = 0;
    private replacedBefore: string[] = [];

    constructor(
        private readonly folder: string,
        processId = process.pid,
    ) {
        this.mark = join(folder, MarkOf(processId));
    }

    /** Leaves this run's mark in the folder, which also tries whether it can be written. */
    Claim(): void {
        try {
            CreateFolders([this.folder]);
            this.replacedBefore = this.findReplaced();
            this.leaveMark();
        } catch (error) {
            this.ReportWriteFailure(error);
        }
        const renew = () => {
            try {
                this.leaveMark();
            } catch {
                // a folder that is gone is told by whoever has something to save
            }
        };
        this.renewal = setInterval(renew, RENEWAL_MS).unref();
    }

    Release(): void {
        clearInterval(this.renewal);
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

    /** A file that this run had never loaded was in the way of a save. */
    TellKept(path: string, aside: string): void {
        this.tell(aside, {
            type: 'warning',
            heading: `Another ${basename(path)} was replaced`,
            message: `The program had not loaded it, and has saved its own. The other one is kept as ${aside}. To use that one, close the program and give it the name ${basename(path)} again.`,
        });
    }

    /** Notices wait until there is a page to show them. */
    ShowWith(show: (name: string, notice: FolderNotice) => void): void {
        this.show = show;
        this.notices.forEach((notice, name) => show(name, notice));
    }

    private leaveMark(): void {
        let isShared = false;
        try {
            writeFileSync(this.mark, new Date().toISOString());
        } finally {
            // A full disk takes an empty mark, and needs the room of what killed runs have left.
            isShared = existsSync(this.mark) && this.hasOtherRuns();
        }
        if (!isShared) return;
        this.tell('documents-folder-shared', {
            type: 'warning',
            heading: 'The program is already running',
            message: `Another run uses ${this.folder} too, and the two can overwrite each other's settings and capture. Close one of them.`,
        });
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
    private hasOtherRuns(): boolean {
        const names = readdirSync(this.folder);
        const bootedAt = Date.now() - uptime() * 1000;
        const isLiveHere = (processId: string, writtenAt: number) => writtenAt > bootedAt && isRunning(Number(processId));
        /** By the clock of the drive: those of two computers differ. */
        const now = this.writtenAt(this.mark);
        let isShared = false;
        const others = names.filter(name => {
            const [, processId, computer = COMPUTER] = MARK.exec(name) ?? [];
            const path = join(this.folder, name);
            if (!processId || path === this.mark) return false;
            const writtenAt = this.writtenAt(path);
            const isElsewhere = computer !== COMPUTER;
            const isLive = isElsewhere ? Math.abs(now - writtenAt) < SILENCE_LIMIT_MS : isLiveHere(processId, writtenAt);
            if (!isLive) rmSync(path, { force: true });
            isShared ||= isLive && isElsewhere;
            return isLive;
        });
        for (const name of names) {
            const processId = UNFINISHED.exec(name)?.[1];
            const path = join(this.folder, name);
            // Another computer's process may be at work on it.
            if (processId && !isShared && !isLiveHere(processId, this.writtenAt(path))) rmSync(path, { force: true });
        }
        return others.length > 0;
    }

    private writtenAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}
