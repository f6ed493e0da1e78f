import type { Links } from '../Engine/Links';
import type { Address, Answer, HostedNode, Transport, Withdraw } from '../Engine/Contracts';
import { peerKey } from '../Engine/Routes';
import { decode } from '../Codec/Type';
import { error as plainError } from '../Types/Common';
import { Failure, failureOf, failures, isBusy, type Steps, type Wait } from './Steps';

const statuses = { stepDone: 0, succeeded: 1, failed: 2, cancelled: 3 } as const;
const CLEAR_FILE = 6;
const WRITE_FILE = 7;
const REINITIALIZE = 8;
/**
 * In seconds: so long a request is repeated that the device is too busy for, or that the link doesn't take, as while it changes
 * hubs. Half a certificate would cut the device off.
 */
const PATIENCE = 60;
const RETRY = 1;

interface Procedure {
    readonly id: number;
    /** 1 add issuer, 2 replace operational certificate, 3 remove issuer. */
    readonly kind: number;
    readonly to: Address;
    readonly steps: Steps;
    step: number;
    /** Gives up the request that is open. */
    withdraw?: Withdraw | undefined;
    resumeAt?: number | undefined;
    /** Nothing has come of this request yet. It is repeated until then. */
    again?: { request: Wait; until: number } | undefined;
    signature?: 'awaited' | Uint8Array | undefined;
    /** As soon as that does no harm. */
    isToEnd?: boolean;
}

const nobody: HostedNode = { behind: undefined, segmentation: undefined };
const nothing = new Uint8Array();

/** The certificate procedures on BACnet/SC Network Ports of other devices (clause 19.8.3), over any link. */
export class CertificateProcedures {
    /** By the key of their target: one runs for each. */
    private readonly running = new Map<string, Procedure>();
    private lastId = 0;

    constructor(
        private readonly transport: Pick<Transport, 'startConfirmed' | 'elapsed' | 'log'>,
        private readonly links: Pick<Links, 'certificateProgress' | 'askForCertificate'>,
        private readonly sender: () => HostedNode | undefined,
    ) {}

    /** The id; undefined when it hasn't started. */
    start(kind: number, to: Address, steps: Steps): number | undefined {
        const target = peerKey(to);
        if (this.running.has(target)) return undefined;
        const procedure: Procedure = { id: (this.lastId % 0xffffffff) + 1, kind, to, steps, step: 0 };
        const begun = steps.next().value as { step: number };
        procedure.step = begun.step;
        if (!this.waitFor(procedure, steps.next().value as Wait)) return undefined;
        this.running.set(target, procedure);
        return (this.lastId = procedure.id);
    }

    sign(id: number, certificate: Uint8Array): boolean {
        const procedure = this.find(id);
        if (procedure?.signature !== 'awaited') return false;
        procedure.signature = Uint8Array.from(certificate);
        return true;
    }

    /** False when it has to go on, for now or to its end. */
    cancel(id: number): boolean {
        const procedure = this.find(id);
        if (!procedure) return false;
        // The device may be doing just now what the open request asks for.
        procedure.isToEnd = isHalfWritten(procedure) || (procedure.step >= CLEAR_FILE && procedure.withdraw !== undefined);
        if (!procedure.isToEnd) this.forget(procedure);
        return !procedure.isToEnd;
    }

    /** Another network may have another device at the target's address. */
    leaveNetwork(): void {
        for (const procedure of [...this.running.values()]) this.end(procedure, statuses.failed, new Failure(failures.unsent));
    }

    tick(): boolean {
        if (this.running.size === 0) return false;
        const now = this.transport.elapsed();
        for (const procedure of this.running.values()) {
            const { signature, resumeAt = Infinity } = procedure;
            if (signature instanceof Uint8Array) {
                procedure.signature = undefined;
                this.resume(procedure, signature);
            } else if (now >= resumeAt) {
                procedure.resumeAt = undefined;
                if (procedure.again) this.send(procedure, procedure.again.request);
                else this.resume(procedure, nothing);
            } else continue;
            return true;
        }
        return false;
    }

    private find(id: number): Procedure | undefined {
        return [...this.running.values()].find(procedure => procedure.id === id);
    }

    private forget(procedure: Procedure): void {
        procedure.withdraw?.();
        this.running.delete(peerKey(procedure.to));
    }

    /** Goes on until there is something to wait for again. */
    private resume(procedure: Procedure, outcome: Uint8Array | Failure): void {
        const { steps } = procedure;
        try {
            let next = outcome instanceof Failure ? steps.throw(outcome) : steps.next(outcome);
            while (!next.done && 'step' in next.value) {
                this.report(procedure, statuses.stepDone);
                if (procedure.isToEnd && next.value.step === REINITIALIZE) return this.end(procedure, statuses.cancelled);
                procedure.step = next.value.step;
                next = steps.next(nothing);
            }
            if (next.done) {
                this.report(procedure, statuses.stepDone);
                this.end(procedure, statuses.succeeded);
            } else if ('signatureOf' in next.value) {
                if (!this.waitFor(procedure, next.value)) this.resume(procedure, new Failure(failures.unsigned));
            } else this.send(procedure, next.value);
        } catch (error) {
            const failure = failureOf(error);
            if (!failure) this.transport.log(`A certificate procedure failed: ${String(error)}`, 'error');
            this.end(procedure, statuses.failed, failure ?? new Failure(failures.unsent));
        }
    }

    private send(procedure: Procedure, request: Wait): void {
        if (!this.waitFor(procedure, request)) this.putOff(procedure, request, new Failure(failures.unsent));
    }

    /** The device has done nothing of what the request asks for. */
    private putOff(procedure: Procedure, request: Wait, failure: Failure): void {
        const now = this.transport.elapsed();
        if (procedure.isToEnd && !isHalfWritten(procedure)) return this.end(procedure, statuses.cancelled);
        procedure.again ??= { request, until: now + PATIENCE };
        if (now < procedure.again.until) return void (procedure.resumeAt = now + RETRY);
        procedure.again = undefined;
        this.resume(procedure, failure);
    }

    /** False when there is nothing to wait for. */
    private waitFor(procedure: Procedure, wait: Wait): boolean {
        if ('seconds' in wait) {
            procedure.resumeAt = this.transport.elapsed() + wait.seconds;
        } else if ('signatureOf' in wait) {
            procedure.signature = 'awaited';
            return this.links.askForCertificate(procedure.id, wait.signatureOf, wait.held);
        } else if ('service' in wait) {
            const header = { sender: this.sender() ?? nobody };
            procedure.withdraw = this.transport.startConfirmed(procedure.to, wait.service, wait.body, header, answer => {
                procedure.withdraw = undefined;
                const outcome = outcomeOf(answer);
                if (outcome instanceof Failure && isBusy(outcome)) return this.putOff(procedure, wait, outcome);
                procedure.again = undefined;
                this.resume(procedure, outcome);
            });
            return procedure.withdraw !== undefined;
        }
        return true;
    }

    private end(procedure: Procedure, status: number, failure?: Failure): void {
        this.forget(procedure);
        this.report(procedure, status, failure);
    }

    private report(
        { id, kind, step }: Procedure,
        status: number,
        { errorClass = 0, errorCode = 0 }: Partial<Failure> = {},
    ): void {
        this.links.certificateProgress(id, kind, step, status, errorClass, errorCode);
    }
}

/** It would cut the device off at its next restart. */
const isHalfWritten = ({ step }: Procedure) => step === WRITE_FILE;

function outcomeOf(answer: Answer | { kind: 'timeout' }): Uint8Array | Failure {
    switch (answer.kind) {
        case 'simple':
            return nothing;
        case 'complex':
            return answer.body;
        case 'timeout':
            return new Failure(failures.unanswered);
        case 'error':
            return errorOf(answer.body);
        default:
            return new Failure(answer.kind === 'reject' ? failures.rejected : failures.aborted, answer.reason);
    }
}

function errorOf(body: Uint8Array): Failure {
    try {
        const { errorClass, errorCode } = decode(plainError, body);
        return new Failure(errorClass, errorCode);
    } catch (error) {
        return failureOf(error) ?? new Failure(failures.unusableReply);
    }
}
