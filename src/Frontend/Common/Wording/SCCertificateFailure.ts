/*
 * Turns the message of a failed BACnet/SC certificate procedure into a single text for the user.
 * DescribeScCertificateFailure names the step and the request behind it, and describeCause words
 * the reason by its error class: a reject, an abort, a failure of the stack's own or an error from
 * the device. The names of enumeration values come through a function that the caller can replace,
 * with the bridge's table as the default.
 */
import { ToNumber } from '../../../Common/Packet';
import { CHANGE_DISAPPROVED, DescribeCertificateFileLeft } from '../../../Common/Records/ScCertificates';
import type { NumberOrText } from '../../../Common/Tasks';
import { BACnetEnumerations } from '../../bridge';
import { Join } from './Words';
import { TranslateAbortReason, TranslateError, TranslateRejectReason } from './GetErrorTranslation';

/** What each step of a BACnet/SC certificate procedure sends, from step 1. */
const STEP_REQUESTS = [
    "ReadProperty of the Network Port's certificate file references",
    'AtomicReadFile of an issuer certificate file',
    "WriteProperty of the Network Port's Command (GENERATE_CSR_FILE)",
    'AtomicReadFile of the certificate signing request',
    'waiting for the signed certificate',
    "WriteProperty of the certificate file's File_Size (0)",
    'AtomicWriteFile of the new certificate',
    'ReinitializeDevice',
];

// Below 65536 a class is the device's own; from there on it is the stack's.
const FAILURE_REJECT = 65536;
const FAILURE_ABORT = 65537;
/**
 * Looked up by class alone: for these failures the code is not shown.
 */
const STACK_FAILURES: Record<number, string> = {
    65538: "The device didn't answer in time (or its Command never went back to idle).",
    65539: "Neither of the device's issuer certificate files holds the current issuer certificate you gave.",
    65540: 'No signed certificate was provided.',
    65541: "The next request couldn't be sent.",
    65542: "The device's reply didn't carry what the step needs (an empty CSR, a file over 64 KiB, or data at the wrong offset).",
};

interface FailedStep {
    procedure?: string;
    step?: number;
    stepName?: string;
    errorClass?: NumberOrText | null;
    errorCode?: NumberOrText | null;
    reason?: string;
    doubt?: string;
}

/** Empty when the table has no name for the value. */
export const WindowEnumName = (enumerationName: string, value: NumberOrText): string =>
    BACnetEnumerations.GetNameByValue(value, enumerationName) || '';

/**
 * A missing code counts as 0, so an abort without one still ends in "(0)". Without a class there
 * is nothing to translate, and the message's own reason has to do.
 */
function describeCause({ errorClass, errorCode, reason }: FailedStep, enumName: typeof WindowEnumName): string {
    const [failure, code = 0] = [ToNumber(errorClass), ToNumber(errorCode)];
    if (failure === undefined) return reason || 'no reason given.';
    if (failure === FAILURE_REJECT) {
        const name = enumName('BACnetRejectReason', code);
        return `the device rejected it: ${name || 'reason'} (${code}). ${TranslateRejectReason(name)}`;
    }
    if (failure === FAILURE_ABORT) {
        const name = enumName('BACnetAbortReason', code);
        return `it was aborted: ${name || 'reason'} (${code}). ${TranslateAbortReason(name)}`;
    }
    const [className, codeName] = [enumName('BACnetErrorClass', failure), enumName('BACnetErrorCode', code)];
    return (
        STACK_FAILURES[failure] ??
        `the device answered with an error: ${className || 'class'} (${failure}), ${codeName || 'code'} (${code}). ${TranslateError(className, codeName)}`
    );
}

/**
 * A disapproved change that has a reason is told by that reason alone, without step or cause.
 * Steps count from 1: step 2 reads entry 1, the issuer certificate file. A missing step reads
 * entry -1, which is undefined, so the brackets are left out.
 */
export function DescribeScCertificateFailure(message: FailedStep, enumName = WindowEnumName): string {
    if (ToNumber(message.errorClass) === CHANGE_DISAPPROVED && message.reason) return message.reason;
    const request = STEP_REQUESTS[(message.step ?? 0) - 1];
    const prefix = message.stepName ? `${message.stepName}${request ? ` (${request})` : ''} failed: ` : '';
    const left = DescribeCertificateFileLeft(message.procedure, message.step, message.errorClass);
    // It comes first: a line may be too short for the rest.
    return Join([left, message.doubt, prefix + describeCause(message, enumName)], ' ');
}
