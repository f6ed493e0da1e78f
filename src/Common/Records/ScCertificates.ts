import type { Done } from './Procedures';

/** The certificate procedures on BACnet/SC Network Ports of other devices (clause 19.8.3). */

export type ScCertificateProcedure = 'addIssuer' | 'replaceOperational' | 'removeIssuer';
export type ScCertificateStatus = 'running' | 'waiting-for-signature' | 'succeeded' | 'failed' | 'cancelled';

export const MAX_NETWORK_PORT_INSTANCE = 4_194_302;

/** By their numbers, from 1. */
const STEP_NAMES = [
    "Read the Network Port's certificate file references",
    'Read the issuer certificate files',
    'Generate a new key pair and CSR on the device',
    'Read the certificate signing request',
    'Sign the certificate',
    'Clear the certificate file',
    'Write the new certificate',
    'Reinitialize the device',
];
const KEY_PAIR_STEP = 3;
const REQUEST_STEP = 4;
export const SIGN_STEP = 5;
export const CLEAR_STEP = 6;
export const WRITE_STEP = 7;
export const REINITIALIZE_STEP = 8;
export const ScCertificateStepName = (step: number): string => STEP_NAMES[step - 1] ?? `Step ${step}`;

/**
 * Of the protocol layer's classes of failure that of a change which would have taken the device off its hub. The reason tells all.
 */
export const CHANGE_DISAPPROVED = 65543;
/** And that of a device whose signing request is none. */
const UNUSABLE_REPLY = 65542;
/** And those after which the device may have done what it was asked for. */
const WITHOUT_ANSWER = [65537, 65538];

/** Of a change that is whole on the device. */
export const NOT_TAKEN_UP =
    'The device holds the change, and takes it up when it restarts, or gets Reinitialize Device with "Activate changes".';

const lacksRequest = (step: unknown, errorClass: unknown) => step === REQUEST_STEP && Number(errorClass) === UNUSABLE_REPLY;

/** What a failure leaves on the device that has to be put right or looked at, or ''. */
export function DescribeCertificateFileLeft(procedure: unknown, step: unknown, errorClass: unknown): string {
    const remedy = 'write it again before the device restarts.';
    if (lacksRequest(step, errorClass)) return 'Start again with a new key pair: the device then makes a new CSR.';
    if (step === WRITE_STEP) return `The certificate file on the device is incomplete: ${remedy}`;
    if (!WITHOUT_ANSWER.includes(Number(errorClass))) return step === REINITIALIZE_STEP ? NOT_TAKEN_UP : '';
    if (step === REINITIALIZE_STEP)
        return 'The device may have restarted before it could answer. Before you start again, see under Changes Pending of its Network Port whether the change still waits.';
    const mayBeEmpty = step === CLEAR_STEP && procedure !== 'removeIssuer';
    return mayBeEmpty ? `The certificate file on the device may be empty now: ${remedy}` : '';
}

/** What a procedure that has ended early has done to the certificates on the device. `step` is the one that has failed, if any. */
export function CertificatesChanged(lastStepDone: number, step?: number, errorClass?: number): Done | undefined {
    const isUnanswered = WITHOUT_ANSWER.includes(Number(errorClass));
    if (step === REINITIALIZE_STEP && isUnanswered) return 'perhaps';
    return lastStepDone >= CLEAR_STEP || (step === CLEAR_STEP && isUnanswered) ? 'partly' : undefined;
}

/** One for each step done, then exactly one with an end. */
export interface ScCertificateProgressMessage {
    procedureId: number;
    /** Of the start task, or empty. */
    requestId: string;
    /** From 1. */
    sequence: number;
    procedure: ScCertificateProcedure;
    networkKey: string;
    targetNetworkPortInstance: number;
    timeStamp: string;
    status: ScCertificateStatus;
    /** When failed or cancelled. */
    done?: Done;
    step?: number;
    stepName?: string;
    /** When failed. */
    errorClass?: number;
    errorCode?: number;
    reason?: string;
    /** What may come of the change that the device holds all the same. */
    doubt?: string;
    /** The device's signing request, as text where it is text. */
    csrText?: string;
    csrBase64?: string;
    /** The issuers that the device trusts couldn't be read, so that any authority's signature is taken. */
    isIssuerUnknown?: boolean;
}

/** Whether a signing request of the device waits for its certificate from now on. Undefined where the message changes nothing. */
export function AwaitsCertificate({ procedure, status, step, errorClass }: ScCertificateProgressMessage): boolean | undefined {
    if (procedure !== 'replaceOperational') return undefined;
    if (status === 'succeeded' || (status === 'failed' && lacksRequest(step, errorClass))) return false;
    const isMade = status === 'running' && (step === KEY_PAIR_STEP || step === REQUEST_STEP);
    return isMade || status === 'waiting-for-signature' || undefined;
}
