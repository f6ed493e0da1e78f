/*
 * Reads /proc to tell which processes a program has started, whether they still run and on which
 * TCP ports they listen. A caller takes a tree first and hands its entries to the other functions,
 * so the entries are a snapshot that may have aged by then.
 */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

export interface RunningProcess {
    id: number;
    parent: number;
    command: string;
}

function readProcess(id: number): RunningProcess | undefined {
    try {
        const stat = readFileSync(`/proc/${id}/stat`, 'utf8');
        // The name in brackets may itself hold spaces and brackets, so the split starts behind the
        // last one: "7 (a) b) S 3" gives state S and parent 3.
        const [state, parent] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
        if (state === 'Z') return undefined;
        return { id, parent: Number(parent), command: readFileSync(`/proc/${id}/cmdline`, 'utf8').replaceAll('\0', ' ') };
    } catch {
        return undefined; // ended meanwhile
    }
}

/**
 * The command is compared too, since the system may give an ended process's id to a new one.
 */
export const isRunning = ({ id, command }: RunningProcess) => readProcess(id)?.command === command;

/** A process and all that it has started, directly or not. */
export function processTree(root: number): RunningProcess[] {
    const all = readdirSync('/proc')
        .map(Number)
        .filter(id => id > 0)
        .map(readProcess)
        .filter(found => found !== undefined);
    const tree = all.filter(({ id }) => id === root);
    for (const { id } of tree) tree.push(...all.filter(({ parent }) => parent === id)); // grows while it is walked
    return tree;
}

const LISTEN = '0A';

/** TCP ports on which one of the processes listens. */
export function listeningPorts(processes: RunningProcess[]): number[] {
    const sockets = new Set<string>();
    for (const { id } of processes) {
        for (const file of readdirSync(`/proc/${id}/fd`)) {
            try {
                const socket = /^socket:\[(\d+)\]$/.exec(readlinkSync(`/proc/${id}/fd/${file}`))?.[1];
                if (socket) sockets.add(socket);
            } catch {
                // closed meanwhile
            }
        }
    }
    const rows = ['/proc/net/tcp', '/proc/net/tcp6'].flatMap(file => readFileSync(file, 'utf8').trim().split('\n').slice(1));
    // An address such as 0100007F:1F90 has its port behind the colon in hexadecimal, here 8080.
    return rows
        .map(row => row.trim().split(/\s+/))
        .filter(([, , , state, , , , , , inode = '']) => state === LISTEN && sockets.has(inode))
        .map(([, address = '']) => parseInt(address.split(':')[1] ?? '', 16));
}
