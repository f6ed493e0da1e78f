import type { CommandResult } from '../Common/Tasks';
import type { AppWindow } from '../Platform/Shell';
import { FailedResult, OpenRequests, requestIdOf } from './OpenRequests';

/** What waits for the client window while the program starts. */
const MAX_HELD_MESSAGES = 10_000;

/** These sentences reach the user. */
const STOPPED = 'The BACnet client has stopped, so the request was not sent. Restart the program to go on.';
const FULL = 'Too many requests are waiting, so this one was not sent.';
const NO_REPLY = 'The BACnet client stopped before a reply came. The device may have carried out the request.';

interface RoadParts {
    send(window: AppWindow, channel: string, payload: unknown): boolean;
    /** Takes the results that the client window can't give itself. */
    answer(result: CommandResult): void;
    /** The client window has ended, and nothing brings it back. */
    stopped(): void;
}

/** The way to the client window: holds messages until it is ready, and answers for it when it has stopped. */
export class ClientRoad {
    readonly openRequests = new OpenRequests();
    private window?: AppWindow;
    /** It may report before it is handed over. */
    private readyWindow?: AppWindow;
    private _bacnetClientBuffer: { channel: string; payload: unknown }[] = [];

    constructor(private readonly parts: RoadParts) {}

    get heldMessages(): number {
        return this._bacnetClientBuffer.length;
    }

    get _bacnetClientReady(): boolean {
        return this.window !== undefined && this.window === this.readyWindow;
    }

    get hasStopped(): boolean {
        return this.window !== undefined && (this.window.destroyed || this.window.crashed);
    }

    setWindow(window: AppWindow | undefined): void {
        if (window === this.window) return;
        this.window = window;
        if (this.hasStopped) this.stop();
        else window?.once('pageGone', () => this.stop());
        this.release();
    }

    takeReady(window: AppWindow): void {
        this.readyWindow = window;
        this.release();
    }

    /** False: the message will not arrive, and the sender of a request has been told. */
    send(channel: string, payload: unknown): boolean {
        const { window, readyWindow } = this;
        if (this.hasStopped) return this.refuse(payload, STOPPED);
        const isTaken =
            window && window === readyWindow ? this.parts.send(window, channel, payload) : this.hold(channel, payload);
        return isTaken || this.refuse(payload, FULL);
    }

    refuse(payload: unknown, reason: string): false {
        const requestId = requestIdOf(payload);
        if (requestId) {
            const result = FailedResult(requestId, String((payload as { action?: unknown }).action), 'notSent', reason);
            this.openRequests.takeResult(result);
            this.parts.answer(result);
        }
        return false;
    }

    private hold(channel: string, payload: unknown): boolean {
        if (this.heldMessages >= MAX_HELD_MESSAGES) return false;
        this._bacnetClientBuffer.push({ channel, payload });
        return true;
    }

    private release(): void {
        if (!this._bacnetClientReady) return;
        for (const { channel, payload } of this._bacnetClientBuffer.splice(0)) this.send(channel, payload);
    }

    private stop(): void {
        const [outcome, reason] = this._bacnetClientReady ? (['lost', NO_REPLY] as const) : (['notSent', STOPPED] as const);
        this._bacnetClientBuffer = [];
        for (const result of this.openRequests.failAll(outcome, reason)) this.parts.answer(result);
        this.parts.stopped();
    }
}
