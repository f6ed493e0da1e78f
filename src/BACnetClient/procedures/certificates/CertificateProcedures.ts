/*
 * Takes a device's certificate procedure from the user's choices to its end: the input is checked,
 * the stack is told to begin, and what it reports goes out as progress messages. `Start` keeps a
 * run under the id that the stack has given it, and the stack's callbacks find the run again by
 * that id. A signing request makes the run wait for `ProvideSignature`, while a change of issuer
 * is answered within its callback. `finish` takes the run out of the map, lets `End` go on and
 * publishes the last message. `Register` has to come first, or nothing is heard of a procedure.
 */
import { BrokerNames } from '../../../Common/BrokerNames';
import { loggerObj } from '../../../Common/Host/Logger';
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { MAX_PASSWORD_CHARACTERS } from '../../../Common/Records/Procedures';
import {
    CertificatesChanged,
    CHANGE_DISAPPROVED,
    CLEAR_STEP,
    DescribeCertificateFileLeft,
    MAX_NETWORK_PORT_INSTANCE,
    NOT_TAKEN_UP,
    REINITIALIZE_STEP,
    ScCertificateStepName,
    SIGN_STEP,
    WRITE_STEP,
    type ScCertificateProcedure,
    type ScCertificateProgressMessage,
} from '../../../Common/Records/ScCertificates';
import { IsUnsignedIntegerInRange, ToBooleanParameter } from '../../../Common/taskParameters';
import type { SendOutcome, Task, TaskParameters } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';
import { WaitAtMost } from '../../../Common/WaitAtMost';
import { Addressed, BroadcastReason, Counted, ResolveStackTarget } from '../../actions/frame';
import type { HeldCertificates } from '../../../Platform/BACnetStack';
import { TimeStampOf, type ShownCertificates } from '../../contracts';
import { IsOnNetworks } from '../OnNetworks';
import { ProcedureStop, Stop } from '../Procedure';
import type { GetContext } from '../SendNow';
import { ReadCertificate, ReadCertificateToWrite, ReadNewIssuer } from './CertificateFiles';
import { ApproveIssuer, ApproveSigned, IssuersOf, type SigningRequest } from './HubAccess';

const logger = loggerObj.child({ label: 'SCCertificateProcedures' });

/**
 * `accept` lets these two states through and stops at any other, a missing one (NaN) included.
 */
const ACTIVATE_CHANGES = 7;
const WARMSTART = 1;
const CHARACTER_SET_UTF8 = 0;
/** The same that other procedures have at a close. */
const WHOLE_FILE_WAIT_MS = 2000;

/** A change of a file that has begun is made whole before a cancel counts. */
const cancelled = ({ lastStepDone }: Run, why = '') =>
    `Cancelled${why ? `: ${why}` : '.'} ${CertificatesChanged(lastStepDone) ? NOT_TAKEN_UP : 'No certificate on the device was changed.'}`;

/** As the protocol layer reports them. */
const statuses = { stepDone: 0, succeeded: 1, failed: 2, cancelled: 3 };

/** From 65536 on a class is the protocol layer's own. */
const FAILURE_REASONS: Record<number, string> = {
    65536: 'The device rejected a request',
    65537: 'A request was aborted',
    65538: "The device didn't answer in time (or its Command never went back to idle)",
    65539: "Neither of the device's issuer certificate files holds the current issuer certificate you gave",
    65540: 'No signed certificate was provided',
    65541: "The next request couldn't be sent",
    65542: "The device's reply didn't carry what the step needs (an empty CSR, a file over 64 KiB, or data at the wrong offset)",
    [CHANGE_DISAPPROVED]: "The change couldn't be checked beforehand, so it wasn't made",
};

/**
 * Class 65536 with code 9 gives "The device rejected a request (reason 9)."; 65538 is known too
 * but shows no code. Class 2 with code 31 isn't in the table, so both numbers are told as the
 * device's own error.
 */
function describeFailure(procedure: ScCertificateProcedure, step: number, errorClass: number, errorCode: number): string {
    const known = FAILURE_REASONS[errorClass];
    const code = errorClass <= 65537 ? ` (reason ${errorCode})` : '';
    const reason = known ? `${known}${code}.` : `The device answered with an error: class ${errorClass}, code ${errorCode}.`;
    // The blank at the end goes when there is nothing to say of the file.
    return `${reason} ${DescribeCertificateFileLeft(procedure, step, errorClass)}`.trimEnd();
}

/**
 * What is remembered of one procedure while it runs. The picked fields stay as they were at the
 * start and go out with each message.
 */
interface Run extends Pick<
    ScCertificateProgressMessage,
    'procedureId' | 'requestId' | 'procedure' | 'networkKey' | 'targetNetworkPortInstance'
> {
    /**
     * Raised just before a message is sent, so the first one has 1.
     */
    sequence: number;
    /**
     * 0 until a step is done. A step that fails isn't entered here, so this tells how far the
     * device surely got.
     */
    lastStepDone: number;
    /** Once the device has handed it out. */
    request?: SigningRequest;
    /** What the user has chosen for it. */
    signed?: Buffer;
    /** Why its change would take the device off its hub. */
    refusal?: string;
    /** What isn't known of its change, or ''. Its end tells it again, to a user who was elsewhere. */
    doubt: string;
    /**
     * Resolved by `finish`, whatever the outcome, and never rejected: `End` waits for it.
     */
    ended: Promise<void>;
    end(): void;
}

/** The protocol layer carries the procedures out; here they are checked, started, told of and called off. */
export class CertificateProcedures {
    /**
     * By procedure id, from a successful start until `finish`. An id that isn't here counts as
     * ended.
     */
    private readonly running = new Map<number, Run>();

    constructor(private readonly context: GetContext) {}

    /** Once, when the client starts. */
    readonly Register = (): void => {
        const { stack } = this.context();
        // The three handlers are arrow functions in fields, so they keep `this` when the stack
        // calls them on their own.
        stack.RegisterHookSCCertificateProcedure(this.onProgress);
        stack.RegisterCallbackSCCertificateSignRequest(this.onSignRequest);
        stack.RegisterCallbackSCCertificateIssuerChange(this.onIssuerChange);
    };

    readonly Start = ({ parameters }: Task): SendOutcome =>
        refusable(() => {
            // All checks and file reading happen here, before the stack is called: a refused start
            // leaves no run behind.
            const { procedure, start, port } = this.accept(parameters);
            // The stack writes the new id into these four bytes. It is read below with the lowest
            // byte first: 01 02 00 00 is 513.
            const id = new Uint8Array(4);
            if (start(id) !== true)
                Stop("The procedure didn't start. A procedure may already be running for this device; wait for it or cancel it.");
            // A promise runs its function at once, so `end` is already the real resolver when the
            // run is put together.
            let end = () => {};
            const ended = new Promise<void>(resolve => (end = resolve));
            const requestId = parameters._meta?.requestId;
            const run: Run = {
                procedureId: new DataView(id.buffer).getUint32(0, true),
                requestId: typeof requestId === 'string' ? requestId : '',
                procedure,
                networkKey: String(parameters.networkKey),
                targetNetworkPortInstance: port,
                sequence: 0,
                lastStepDone: 0,
                doubt: '',
                ended,
                end,
            };
            this.running.set(run.procedureId, run);
            this.publish(run, { status: 'running' });
            log(run, `started: ${procedure} on ${run.networkKey}, Network Port ${port}.`);
        });

    readonly ProvideSignature = ({ parameters }: Task): SendOutcome =>
        refusable(() => {
            // A missing id becomes NaN, which matches no run.
            const run = this.running.get(Number(parameters.procedureId));
            if (!run) return Stop("That procedure isn't waiting for a signature any more.");
            // A refused file changes nothing in the run, so the user can choose another for the
            // same request.
            this.provide(run, ReadCertificateToWrite(parameters.signedCertificatePath, 'signed certificate'));
        });

    readonly Cancel = ({ parameters }: Task): SendOutcome =>
        refusable(() => {
            const run = this.running.get(Number(parameters.procedureId));
            if (!run) return Stop('That procedure has already ended.');
            // When this succeeds, the end has been published already.
            if (this.cancel(run)) return;
            if (isReinitializing(run))
                Stop(
                    "The device is being told to take the change up, which can't be called back: the procedure ends with its answer.",
                );
            // The run stays in the map. Its end comes later through `onProgress`.
            this.publish(run, { status: 'running', reason: 'Cancelling as soon as the certificate file is whole.' });
        });

    /** Before the link goes. A file that is being written gets a moment to become whole. */
    readonly End = async (networkNames?: string[]): Promise<void> => {
        const concerned = [...this.running.values()].filter(run => IsOnNetworks(run.networkKey, networkNames));
        // The filter does the cancelling too: what remains are the runs that the stack wouldn't
        // let go of yet.
        const unfinished = concerned.filter(run => !this.cancel(run));
        // The limit is for all of them together, not for each. With none left the wait is over at
        // once.
        await WaitAtMost(Promise.all(unfinished.map(({ ended }) => ended)), WHOLE_FILE_WAIT_MS, undefined);
    };

    /** Cancels all at once. Those that write a certificate just now fail as soon as the protocol layer leaves the network. */
    readonly Abandon = (why: string): void => [...this.running.values()].forEach(run => this.cancel(run, why));

    /**
     * Serves both the user's choice and the repeat in `onSignRequest`. What goes to the stack may
     * differ from the chosen file, as `ApproveSigned` can put it into another form or add
     * authorities between.
     */
    private provide(run: Run, signed: Buffer): void {
        const { octets, doubt } = run.request ? ApproveSigned(signed, run.request) : { octets: signed, doubt: '' };
        const { stack } = this.context();
        if (stack.SCCertificateProvideSignedCertificate(run.procedureId, ...Counted(octets)) !== true)
            Stop("The stack didn't accept the signed certificate; the procedure may have been cancelled.");
        // Kept only once the stack has accepted it. It is the file as chosen, not as rewritten, so
        // that a later request checks it afresh against what the device holds then.
        Object.assign(run, { signed, doubt });
        this.publish(run, { status: 'running', ...stepFields(SIGN_STEP), ...doubtOf(run) });
        log(run, `signed certificate provided (${octets.length} octets).`);
    }

    /** False when it goes on, for now or to its end. */
    private cancel(run: Run, why?: string): boolean {
        // Nothing is changed or published on a refusal; the callers decide what that means.
        if (!this.context().stack.SCCertificateCancel(run.procedureId)) return false;
        this.finish(run, endedEarly(run, { status: 'cancelled', reason: cancelled(run, why) }));
        log(run, 'cancelled.');
        return true;
    }

    /** All that can be checked before the device hears of it. */
    private accept(given: TaskParameters) {
        const { stack, helpers } = this.context();
        const { targetNetworkPortInstance, reinitializedStateOfDevice, password: typed } = given;
        // Each entry works in two stages: the outer function reads and checks the files, and the
        // one it returns calls the stack once `Start` has an id buffer for it.
        const starts: Record<ScCertificateProcedure, () => (id: Uint8Array) => unknown> = {
            addIssuer: () => {
                // Only read, not checked for its dates: an issuer that has expired can still be
                // named as the current one. The new issuer is refused in that case.
                const current = ReadCertificate(given.currentIssuerCertificatePath, 'current issuer certificate');
                const added = ReadNewIssuer(given.newIssuerCertificatePath);
                // `port` and `common` are declared further down. That works because this inner
                // function runs only after `accept` has returned; using them in the outer stage
                // would throw.
                return id => stack.SCCertificateAddIssuer(id, port, ...Counted(current), ...Counted(added), ...common());
            },
            // No file is needed yet: the signed certificate comes later, through
            // `ProvideSignature`.
            replaceOperational: () => id =>
                stack.SCCertificateReplaceOperational(id, port, ToBooleanParameter(given.generateNewKeyPair), ...common()),
            removeIssuer: () => {
                const current = ReadCertificate(given.currentIssuerCertificatePath, 'current issuer certificate');
                return id => stack.SCCertificateRemoveIssuer(id, port, ...Counted(current), ...common());
            },
        };
        const procedure = given.procedure as ScCertificateProcedure;
        // Own keys alone count, so an inherited name such as "toString" isn't taken for a
        // procedure.
        if (!Object.hasOwn(starts, String(procedure)))
            Stop('Choose the procedure: add issuer, replace operational certificate or remove issuer.');
        if (!IsUnsignedIntegerInRange(targetNetworkPortInstance, MAX_NETWORK_PORT_INSTANCE))
            Stop(`The target's BACnet/SC Network Port instance must be 0 to ${MAX_NETWORK_PORT_INSTANCE}.`);
        const port = Number(targetNetworkPortInstance);
        const finalState = Number(reinitializedStateOfDevice);
        if (finalState !== ACTIVATE_CHANGES && finalState !== WARMSTART)
            Stop(`The device must be told to activate changes (${ACTIVATE_CHANGES}) or warm start (${WARMSTART}) at the end.`);
        const password = typeof typed === 'string' ? typed : '';
        // Counts whole characters, not UTF-16 units: an emoji whose `length` is 2 counts as one.
        // In UTF-8 the octets can be more than this limit.
        if ([...password].length > MAX_PASSWORD_CHARACTERS)
            Stop(`The password can be at most ${MAX_PASSWORD_CHARACTERS} characters.`);
        // The files are read here, so a bad one is refused before the target is looked up.
        const start = starts[procedure]();
        const resolved = ResolveStackTarget(given.networkKey, { helpers });
        const target = resolved.ok ? resolved.target : Stop(resolved.reason);
        // Every device there would carry out each step, the restart with its password included.
        const refusal = BroadcastReason(given.networkKey, this.context());
        if (refusal) Stop(refusal);
        // The end of the argument list that all three stack calls share; the order counts.
        const common = () => [finalState, ...Counted(Buffer.from(password)), ...Addressed(target), CHARACTER_SET_UTF8] as const;
        return { procedure, start, port };
    }

    private readonly onProgress = (
        id: number,
        _kind: number,
        step: number,
        status: number,
        errorClass: number,
        errorCode: number,
    ): void => {
        // After a cancel the run is gone, so a report that still comes in for it is dropped and
        // can't publish a second end.
        const run = this.running.get(id);
        if (!run) return;
        log(run, `step ${step} status ${status} (errorClass ${errorClass}, errorCode ${errorCode}).`);
        const fields = stepFields(step);
        if (status === statuses.stepDone) {
            run.lastStepDone = step;
            this.publish(run, { status: 'running', ...fields });
        } else if (status === statuses.succeeded) this.finish(run, { status: 'succeeded', ...fields, ...doubtOf(run) });
        else if (status === statuses.cancelled)
            this.finish(run, endedEarly(run, { status: 'cancelled', reason: cancelled(run) }));
        else {
            // `onIssuerChange` can only answer the stack with nothing; the sentence it kept for
            // the user is told here. Without one the general text for the class is used.
            const reason =
                errorClass === CHANGE_DISAPPROVED && run.refusal
                    ? run.refusal
                    : describeFailure(run.procedure, step, errorClass, errorCode);
            // The failure takes up `reason`, so the doubt goes out in a field of its own. Failures
            // at earlier steps leave it out.
            const doubt = step === REINITIALIZE_STEP && run.doubt ? { doubt: run.doubt } : {};
            this.finish(run, endedEarly(run, { status: 'failed', ...fields, errorClass, errorCode, reason, ...doubt }));
        }
    };

    /**
     * Stores the request for `ApproveSigned`, then either answers it with the certificate given
     * before or asks the user.
     */
    private readonly onSignRequest = (id: number, request: Uint8Array, length: number, held: HeldCertificates): void => {
        const run = this.running.get(id);
        if (!run) return;
        try {
            // A copy, since the request is needed long after this call, when the user has had it
            // signed.
            const octets = Buffer.from(request.subarray(0, length));
            run.request = { octets, ...held };
            // Given after a long wait, it is asked for again: the device may have changed.
            const { signed } = run;
            // A refusal here doesn't end the run: the user is asked again, with that refusal as
            // the reason.
            const again = signed && refusable(() => this.provide(run, signed));
            if (again?.ok) return;
            // PEM goes out as text too. DER doesn't: a byte such as 0x82 after the first isn't
            // valid UTF-8 there and turns into a character outside the range tested below.
            const text = octets.toString('utf8');
            this.publish(run, {
                status: 'waiting-for-signature',
                ...stepFields(SIGN_STEP),
                ...(/^[\t\n\r\x20-\x7e]*$/.test(text) && { csrText: text }),
                csrBase64: octets.toString('base64'),
                ...(!IssuersOf(held) && { isIssuerUnknown: true }),
                ...(again && { reason: again.reason }),
            });
            log(run, `the device's CSR (${length} octets) is waiting to be signed.`);
        } catch (error) {
            // It would wait for ever for what nobody was asked for.
            logger.error(`BACnet/SC sign request handling failed; cancelling the procedure: ${messageOf(error)}`);
            this.cancel(run);
        }
    };

    /**
     * The answer is the return value: the octets to write, or undefined when the change isn't
     * approved.
     */
    private readonly onIssuerChange = (id: number, held: HeldCertificates, place: number, issuer: Uint8Array) => {
        const run = this.running.get(id);
        if (!run) return undefined;
        try {
            const { octets, doubt } = ApproveIssuer(held, place, issuer, this.shownNear(run));
            // Set at each change, to '' as well, so an earlier doubt doesn't outlive a later
            // change without one.
            run.doubt = doubt;
            if (doubt) this.publish(run, { status: 'running', reason: doubt });
            return octets;
        } catch (refusal) {
            // Only a refusal meant for the user becomes an answer; any other error goes on to the
            // caller.
            if (!(refusal instanceof ProcedureStop)) throw refusal;
            // Not published yet: `onProgress` tells it when the stack reports the change as
            // disapproved.
            run.refusal = refusal.message;
            return undefined;
        }
    };

    /** A device behind a router is at another hub, if at any. */
    private shownNear({ networkKey }: Run): ShownCertificates | undefined {
        // For a routed device undefined is returned, and `ApproveIssuer` then leaves out its
        // checks against what this computer and the hub have shown each other.
        const isRouted = networkKeyDecoder.GetNetworkObject(networkKey).destinationNetwork > 0;
        return isRouted ? undefined : this.context().ShownCertificates?.();
    }

    private finish(run: Run, fields: Own): void {
        // Removed first, so that nothing finds the run any more. Those who wait for `ended` go on
        // only after this method has returned, when the last message has been sent.
        this.running.delete(run.procedureId);
        run.end();
        this.publish(run, fields);
    }

    private publish(run: Run, fields: Own): void {
        const { messenger, clock } = this.context();
        const { procedureId, requestId, procedure, networkKey, targetNetworkPortInstance } = run;
        // `fields` stands last, so what a caller gives wins over the values of the run.
        messenger.Send(BrokerNames.EVENT_BROKER_SC_CERTIFICATE_PROGRESS, {
            ...{ procedureId, requestId, sequence: ++run.sequence, procedure, networkKey, targetNetworkPortInstance },
            timeStamp: TimeStampOf(clock),
            ...fields,
        });
    }
}

type Own = Pick<ScCertificateProgressMessage, 'status'> & Partial<ScCertificateProgressMessage>;

/**
 * Adds whether certificates on the device were changed, from the last step done and, after a
 * failure, the step and class it failed with. A cancel has neither of those two.
 */
const endedEarly = ({ lastStepDone }: Run, fields: Own): Own => ({
    ...fields,
    done: CertificatesChanged(lastStepDone, fields.step, fields.errorClass),
});
/**
 * No `reason` key at all when there is no doubt, so an empty one is never shown.
 */
const doubtOf = ({ doubt }: Run) => (doubt ? { reason: doubt } : {});
const stepFields = (step: number) => ({ step, stepName: ScCertificateStepName(step) });
const log = ({ procedureId }: Run, line: string) => logger.info(`BACnet/SC certificate procedure ${procedureId} ${line}`);

/** The removal of an issuer writes nothing after it has cleared the file. */
const isReinitializing = ({ procedure, lastStepDone }: Run) =>
    lastStepDone >= (procedure === 'removeIssuer' ? CLEAR_STEP : WRITE_STEP);

/**
 * Turns a `Stop` anywhere within `work` into an outcome with its reason. Other errors are thrown
 * on, so that a defect doesn't look like a refusal. `work` must be synchronous: a rejected promise
 * wouldn't be caught.
 */
function refusable(work: () => void): SendOutcome {
    try {
        work();
        return { ok: true };
    } catch (refusal) {
        if (refusal instanceof ProcedureStop) return { ok: false, reason: refusal.message };
        throw refusal;
    }
}
