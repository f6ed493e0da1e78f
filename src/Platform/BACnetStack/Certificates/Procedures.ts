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
 * hubs, and for a change of its files also one that nobody answers. Half a certificate would cut the device off.
 */
const PATIENCE = 60;
const RETRY = 1;

interface Request extends Extract<Wait, { service: number }> {
    until: number;
    /** It went out once without an answer: a later refusal doesn't tell that the device has done nothing. */
    mayHaveActed: boolean;
}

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
    /** What it asks the device for, and until when that is repeated. */
    request?: Request | undefined;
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
        private readonly links: Pick<Links, 'certificateProgress' | 'askForCertificate' | 'issuerToWrite'>,
        private readonly sender: () => HostedNode | undefined,
    ) {}

    /** The id; undefined when it hasn't started. */
    start(kind: number, to: Address, steps: Steps): number | undefined {
        const target = peerKey(to);
        if (this.running.has(target)) return undefined;
        const procedure: Procedure = { id: (this.lastId % 0xffffffff) + 1, kind, to, steps, step: 0 };
        const begun = steps.next().value as { step: number };
        procedure.step = begun.step;
        if (!this.begin(procedure, steps.next().value as Wait)) return undefined;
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
        procedure.isToEnd = isHalfDone(procedure);
        if (!procedure.isToEnd) this.forget(procedure);
        return !procedure.isToEnd;
    }

    /** Another network may have another device at the target's address. */
    leaveNetwork(): void {
        for (const procedure of [...this.running.values()])
            this.end(procedure, statuses.failed, new Failure(isInDoubt(procedure) ? failures.unanswered : failures.unsent));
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
                if (procedure.request) this.send(procedure, procedure.request);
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
            while (!next.done && ('step' in next.value || 'issuer' in next.value)) {
                if ('issuer' in next.value) {
                    const { held, place, issuer } = next.value;
                    const approved = this.links.issuerToWrite(procedure.id, held, place, issuer);
                    next = approved ? steps.next(approved) : steps.throw(new Failure(failures.disapproved));
                    continue;
                }
                this.report(procedure, statuses.stepDone);
                if (procedure.isToEnd && next.value.step === REINITIALIZE) return this.end(procedure, statuses.cancelled);
                procedure.step = next.value.step;
                next = steps.next(nothing);
            }
            if (next.done) {
                this.report(procedure, statuses.stepDone);
                this.end(procedure, statuses.succeeded);
            } else if (!this.begin(procedure, next.value)) {
                if (procedure.request) this.putOff(procedure, procedure.request, new Failure(failures.unsent));
                else this.resume(procedure, new Failure(failures.unsigned));
            }
        } catch (error) {
            const failure = failureOf(error);
            if (!failure) this.transport.log(`A certificate procedure failed: ${String(error)}`, 'error');
            this.end(procedure, statuses.failed, failure ?? new Failure(failures.unsent));
        }
    }

    /** False when there is nothing to wait for. */
    private begin(procedure: Procedure, wait: Wait): boolean {
        procedure.request = undefined;
        if ('seconds' in wait) {
            procedure.resumeAt = this.transport.elapsed() + wait.seconds;
        } else if ('signatureOf' in wait) {
            procedure.signature = 'awaited';
            return this.links.askForCertificate(procedure.id, wait.signatureOf, wait.held);
        } else if ('service' in wait) {
            procedure.request = { ...wait, until: this.transport.elapsed() + PATIENCE, mayHaveActed: false };
            return this.transmit(procedure, procedure.request);
        }
        return true;
    }

    private send(procedure: Procedure, request: Request): void {
        if (!this.transmit(procedure, request)) this.putOff(procedure, request, new Failure(failures.unsent));
    }

    /** False when the link doesn't take it. */
    private transmit(procedure: Procedure, request: Request): boolean {
        const { service, body } = request;
        const header = { sender: this.sender() ?? nobody };
        procedure.withdraw = this.transport.startConfirmed(procedure.to, service, body, header, (answer, isRepeated) => {
            procedure.withdraw = undefined;
            request.mayHaveActed ||= isRepeated;
            const outcome = outcomeOf(answer);
            const isLost = answer.kind === 'timeout' && changesFile(procedure);
            if (outcome instanceof Failure && (isLost || isBusy(outcome))) this.putOff(procedure, request, outcome);
            else this.resume(procedure, outcome);
        });
        return procedure.withdraw !== undefined;
    }

    /** Until the device has time, or is heard again. */
    private putOff(procedure: Procedure, request: Request, failure: Failure): void {
        const now = this.transport.elapsed();
        if (procedure.isToEnd && !isHalfDone(procedure)) this.end(procedure, statuses.cancelled);
        else if (now < request.until) procedure.resumeAt = now + RETRY;
        else this.resume(procedure, isInDoubt(procedure) ? new Failure(failures.unanswered) : failure);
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

const changesFile = ({ step }: Procedure) => step === CLEAR_FILE || step === WRITE_FILE;

/** The device may have done what the last request of a change asks for, or be doing it just now. */
const isInDoubt = ({ step, withdraw, request }: Procedure) =>
    step >= CLEAR_FILE && (withdraw !== undefined || request?.mayHaveActed === true);

/** To leave it at that could cut the device off at its next restart. */
const isHalfDone = (procedure: Procedure) => procedure.step === WRITE_FILE || isInDoubt(procedure);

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
