import { X509Certificate } from 'node:crypto';
import { listOf } from '../Codec/Constructed';
import { DecodeError } from '../Codec/DecodeError';
import { isSame } from '../Codec/Octets';
import { boolean, enumerated, HIGHEST_INSTANCE, objectIdentifier, unsigned } from '../Codec/Primitives';
import { decode, encode, type Type, type ValueOf } from '../Codec/Type';
import type { HeldCertificates } from '../Engine/Links';
import { abortReasons } from '../Engine/SegmentCollector';
import { confirmedServices } from '../Messages/Services';
import { FILE, NETWORK_PORT } from '../Server/Model/Device';
import { properties } from '../Server/Model/PropertyNumbers';
import { errorCodes } from '../Server/Model/Refusal';

/** Why a procedure has failed: a device's own error class and code, or one of these classes. */
export const failures = {
    rejected: 0x10000,
    aborted: 0x10001,
    unanswered: 0x10002,
    issuerUnknown: 0x10003,
    unsigned: 0x10004,
    unsent: 0x10005,
    unusableReply: 0x10006,
    disapproved: 0x10007,
} as const;

/** BACnetErrorCode and BACnetAbortReason. */
const BUSY_ERRORS: readonly number[] = [errorCodes.deviceBusy, errorCodes.busy];
const BUSY_ABORTS: readonly number[] = [abortReasons.preemptedByHigherPriorityTask, abortReasons.outOfResources];

export class Failure extends Error {
    constructor(
        readonly errorClass: number,
        readonly errorCode = 0,
    ) {
        super(`Failed with class ${errorClass}, code ${errorCode}.`);
    }
}

/** The device has done nothing of what it was asked for, and may have time soon. */
export const isBusy = ({ errorClass, errorCode }: Failure): boolean =>
    errorClass === failures.aborted
        ? BUSY_ABORTS.includes(errorCode)
        : errorClass < failures.rejected && BUSY_ERRORS.includes(errorCode);

/** What a procedure waits for before it goes on, or the step that it begins. */
export type Wait =
    | { step: number }
    | { service: number; body: Uint8Array }
    | { seconds: number }
    | { signatureOf: Uint8Array; held: HeldCertificates }
    | { issuer: Uint8Array; place: number; held: HeldCertificates };
/** Goes on with the octets of the answer, or of the certificate to write. A Failure is thrown where it waits. */
export type Steps<Result = void> = Generator<Wait, Result, Uint8Array>;

export interface Target {
    /** Instance of its BACnet/SC Network Port. */
    port: number;
    finalState: number;
    password: Uint8Array;
}

export const MAX_FILE_OCTETS = 65536;
/** Fits an APDU of 480 octets, so that no segments are needed. */
const PIECE = 400;
const GENERATE_CSR_FILE = 8;
const IDLE = 0;
const POLL_SECONDS = 0.5;
const KEY_PAIR_SECONDS = 120;
/** So long what has been read of a device counts as what it holds. */
const FRESH_SECONDS = 60;

type Services = typeof confirmedServices;
type AckOf<S extends keyof Services> = Services[S] extends { ack: infer A } ? ValueOf<A> : undefined;
type Identifier = ValueOf<typeof objectIdentifier>;

function* ask<S extends keyof Services>(name: S, request: ValueOf<Services[S]['request']>): Steps<AckOf<S>> {
    const codec: { choice: number; request: Type<unknown>; ack?: Type<unknown> } = confirmedServices[name];
    const answer = yield { service: codec.choice, body: encode(codec.request, request) };
    return (codec.ack && decode(codec.ack, answer)) as AckOf<S>;
}

const portObject = (instance: number) => ({ type: NETWORK_PORT, instance });

function* read<T>(type: Type<T>, object: Identifier, property: number): Steps<T> {
    const request = { objectIdentifier: object, propertyIdentifier: property };
    const { propertyValue } = yield* ask('readProperty', request);
    return decode(type, propertyValue);
}

function* write(object: Identifier, property: number, value: Uint8Array): Steps {
    yield* ask('writeProperty', { objectIdentifier: object, propertyIdentifier: property, propertyValue: value });
}

function aFile(file: Identifier): Identifier {
    if (file.type !== FILE || file.instance === HIGHEST_INSTANCE) throw new Failure(failures.unusableReply);
    return file;
}

function* readFile(file: Identifier): Steps<Uint8Array> {
    const pieces: Uint8Array[] = [];
    for (let position = 0; position <= MAX_FILE_OCTETS;) {
        const streamAccess = { fileStartPosition: position, requestedOctetCount: PIECE };
        const ack = yield* ask('atomicReadFile', { fileIdentifier: file, accessMethod: { streamAccess } });
        const piece = 'streamAccess' in ack.accessMethod ? ack.accessMethod.streamAccess : undefined;
        if (piece?.fileStartPosition !== position) break;
        pieces.push(piece.fileData);
        position += piece.fileData.length;
        if (ack.endOfFile && position <= MAX_FILE_OCTETS) return Buffer.concat(pieces);
        if (piece.fileData.length === 0) break;
    }
    throw new Failure(failures.unusableReply);
}

/** Or a signing request. Some devices refuse to read an empty file at all. */
function* readCertificate(file: Identifier): Steps<Uint8Array> {
    try {
        return yield* readFile(file);
    } catch (error) {
        if (error instanceof Failure && error.errorCode === errorCodes.invalidFileStartPosition) return new Uint8Array();
        throw error;
    }
}

function* readIssuers(port: Identifier): Steps<Uint8Array[]> {
    const issuers: Uint8Array[] = [];
    const files = yield* read(listOf(objectIdentifier), port, properties.issuerCertificateFiles);
    // A place that isn't in use names no file.
    for (const file of files) if (file.instance !== HIGHEST_INSTANCE) issuers.push(yield* readCertificate(aFile(file)));
    return issuers;
}

/** For what the procedure can do without. */
function* ifReadable<T>(steps: Steps<T>): Steps<T | undefined> {
    try {
        return yield* steps;
    } catch (error) {
        const failure = failureOf(error);
        if (!failure || failure.errorClass === failures.unsent) throw error;
        return undefined;
    }
}

function* clear(file: Identifier): Steps {
    yield* write(file, properties.fileSize, encode(unsigned, 0));
}

function* fill(file: Identifier, octets: Uint8Array): Steps {
    yield { step: 7 };
    for (let position = 0; position < octets.length; position += PIECE) {
        const streamAccess = { fileStartPosition: position, fileData: octets.subarray(position, position + PIECE) };
        const ack = yield* ask('atomicWriteFile', { fileIdentifier: file, accessMethod: { streamAccess } });
        if (!('fileStartPosition' in ack) || ack.fileStartPosition !== position) throw new Failure(failures.unusableReply);
    }
}

function* reinitialize({ finalState, password }: Target): Steps {
    yield { step: 8 };
    yield* ask('reinitializeDevice', {
        reinitializedStateOfDevice: finalState,
        password: password.length > 0 ? { characterSet: 0, octets: password } : undefined,
    });
}

function certificateIn(octets: Uint8Array): X509Certificate | undefined {
    try {
        return new X509Certificate(octets);
    } catch {
        return undefined;
    }
}

/** A device may keep it as DER, with other line ends or below a heading. */
function isSameCertificate(one: Uint8Array, other: Uint8Array): boolean {
    if (isSame(one, other)) return true;
    const [first, second] = [certificateIn(one), certificateIn(other)];
    return first !== undefined && second !== undefined && isSame(first.raw, second.raw);
}

/** A port without the property can't do it. */
function* isEnabled(port: Identifier, property: number): Steps<boolean> {
    try {
        return yield* read(boolean, port, property);
    } catch (error) {
        if (error instanceof Failure && error.errorCode === errorCodes.unknownProperty) return false;
        throw error;
    }
}

function* readOperational(port: Identifier): Steps<Uint8Array> {
    return yield* readCertificate(aFile(yield* read(objectIdentifier, port, properties.operationalCertificateFile)));
}

/** Puts the new issuer certificate, or none, in the file beside that of the current one (clauses 19.8.3.1 and 19.8.3.3). */
export function* changeIssuer(target: Target, current: Uint8Array, replacement: Uint8Array = new Uint8Array()): Steps {
    const port = portObject(target.port);
    yield { step: 1 };
    const files = yield* read(listOf(objectIdentifier), port, properties.issuerCertificateFiles);
    // With one file there is none beside the current certificate.
    if (files.length < 2) throw new Failure(failures.unusableReply);
    yield { step: 2 };
    const issuers: Uint8Array[] = [];
    for (const file of files) issuers.push(yield* readCertificate(aFile(file)));
    const isCurrent = issuers.map(issuer => isSameCertificate(issuer, current));
    if (!isCurrent.includes(true)) throw new Failure(failures.issuerUnknown);
    const place = isCurrent.includes(false) ? isCurrent.indexOf(false) : 1;
    const held = {
        issuers,
        operational: yield* ifReadable(readOperational(port)),
        isHub: yield* ifReadable(isEnabled(port, properties.scHubFunctionEnable)),
    };
    yield { step: 6 };
    const issuer = yield { issuer: replacement, place, held };
    yield* clear(files[place]!);
    if (issuer.length > 0) yield* fill(files[place]!, issuer);
    yield* reinitialize(target);
}

/** A small device may have no time to answer while it makes a key pair. */
function* hasMadeRequest(port: Identifier): Steps<boolean> {
    try {
        return (yield* read(enumerated, port, properties.command)) === IDLE;
    } catch (error) {
        if (error instanceof Failure && (error.errorClass === failures.unanswered || isBusy(error))) return false;
        throw error;
    }
}

/** The signing request, and all that the certificate for it has to suit. */
function* readRequest(port: Identifier, request: Identifier, operational: Identifier) {
    const signatureOf = yield* readCertificate(request);
    if (signatureOf.length === 0) throw new Failure(failures.unusableReply);
    const held = {
        issuers: yield* ifReadable(readIssuers(port)),
        operational: yield* ifReadable(readCertificate(operational)),
        isHub: yield* ifReadable(isEnabled(port, properties.scHubFunctionEnable)),
        acceptsDirectConnections: yield* ifReadable(isEnabled(port, properties.scDirectConnectAcceptEnable)),
    };
    return { signatureOf, held };
}

/** Clause 19.8.3.2. */
export function* replaceOperational(target: Target, generatesKeyPair: boolean, elapsed: () => number): Steps {
    const port = portObject(target.port);
    yield { step: 1 };
    const operational = aFile(yield* read(objectIdentifier, port, properties.operationalCertificateFile));
    const request = aFile(yield* read(objectIdentifier, port, properties.certificateSigningRequestFile));
    if (generatesKeyPair) {
        yield { step: 3 };
        yield* write(port, properties.command, encode(enumerated, GENERATE_CSR_FILE));
        const end = elapsed() + KEY_PAIR_SECONDS;
        // Until then the file holds the old request.
        do {
            if (elapsed() >= end) throw new Failure(failures.unanswered);
            yield { seconds: POLL_SECONDS };
        } while (!(yield* hasMadeRequest(port)));
    }
    yield { step: 4 };
    let asked = yield* readRequest(port, request, operational);
    yield { step: 5 };
    let [since, certificate] = [elapsed(), yield asked];
    // A signature may take days, and the device may change meanwhile: who gives it late is asked again, by what holds now.
    while (elapsed() - since > FRESH_SECONDS) {
        asked = yield* readRequest(port, request, operational);
        [since, certificate] = [elapsed(), yield asked];
    }
    yield { step: 6 };
    yield* clear(operational);
    yield* fill(operational, certificate);
    yield* reinitialize(target);
}

/** What a fault in a step means for the procedure; undefined when it is ours. */
export function failureOf(error: unknown): Failure | undefined {
    if (error instanceof DecodeError) return new Failure(failures.unusableReply);
    return error instanceof Failure ? error : undefined;
}
