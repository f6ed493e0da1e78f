import { randomBytes } from 'node:crypto';
import { createServer, type Server, type Socket } from 'node:net';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { FileRequest, HostRequest, MessageRequest } from '../../src/Platform/Shell/Native/HostRequest';

/** Stands in for the desktop's file dialogs, message boxes and key store. A dialog stays open until it has its answer. */
export class Dialogs {
    /** Every dialog that the program has opened. */
    readonly asked: (FileRequest | MessageRequest)[] = [];
    /** What the program must be started with. */
    readonly environment: NodeJS.ProcessEnv;
    private readonly answers: (string | number)[] = [];
    private readonly open: Socket[] = [];
    private readonly key = randomBytes(32).toString('base64');
    private readonly server: Server;

    constructor(socketPath: string) {
        const preload = pathToFileURL(resolve('test', 'program', 'AnswerDialogs.mjs')).href;
        this.environment = { DIALOG_SOCKET: socketPath, NODE_OPTIONS: `--import=${preload}` };
        this.server = createServer(socket => {
            socket.on('error', () => undefined);
            socket.once('data', text => this.take(JSON.parse(String(text)) as HostRequest, socket));
        }).listen(socketPath);
    }

    /** For the open dialog, or else the next: a path ('' cancels), or the index of a button. */
    answer(value: string | number): void {
        this.answers.push(value);
        this.match();
    }

    close(): void {
        for (const socket of this.open) socket.destroy();
        this.server.close();
    }

    private take(request: HostRequest, socket: Socket): void {
        if (request.kind === 'key') return void socket.end(JSON.stringify({ value: this.key }));
        this.asked.push(request);
        this.open.push(socket);
        this.match();
    }

    private match(): void {
        while (this.open.length > 0 && this.answers.length > 0) {
            const socket = this.open.shift()!;
            if (socket.writable) socket.end(JSON.stringify({ value: this.answers.shift() }));
        }
    }
}
