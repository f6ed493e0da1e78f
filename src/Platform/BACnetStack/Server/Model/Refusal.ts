import type { ObjectIdentifier } from '../../Codec/Primitives';

/** The error codes that the hosted devices answer by themselves (BACnetErrorCode). */
export const errorCodes = {
    other: 0,
    configurationInProgress: 2,
    deviceBusy: 3,
    dynamicCreationNotSupported: 4,
    fileAccessDenied: 5,
    invalidDataType: 9,
    invalidFileAccessMethod: 10,
    invalidFileStartPosition: 11,
    invalidTimeStamp: 14,
    noSpaceForObject: 18,
    noSpaceToAddListElement: 19,
    noSpaceToWriteProperty: 20,
    propertyIsNotAList: 22,
    objectDeletionNotPermitted: 23,
    objectIdentifierAlreadyExists: 24,
    readAccessDenied: 27,
    unknownObject: 31,
    unknownProperty: 32,
    valueOutOfRange: 37,
    writeAccessDenied: 40,
    characterSetNotSupported: 41,
    invalidArrayIndex: 42,
    covSubscriptionFailed: 43,
    notCovProperty: 44,
    optionalFunctionalityNotSupported: 45,
    invalidConfigurationData: 46,
    datatypeNotSupported: 47,
    propertyIsNotAnArray: 50,
    logBufferFull: 75,
    invalidEventState: 73,
    noAlarmConfigured: 74,
    parameterOutOfRange: 80,
    listElementNotFound: 81,
    busy: 82,
    inconsistentObjectType: 130,
    valueTooLong: 134,
    invalidOperationInThisState: 139,
    listItemNotNumbered: 140,
    listItemNotTimestamped: 141,
} as const;

/** BACnetErrorClass. */
export const errorClasses = {
    device: 0,
    object: 1,
    property: 2,
    resources: 3,
    security: 4,
    services: 5,
    vt: 6,
    communication: 7,
} as const;

type ErrorClass = (typeof errorClasses)[keyof typeof errorClasses];

/** Callbacks hand over codes alone: the class of each, single codes and ranges. */
const codesByClass: readonly [ErrorClass, readonly (number | readonly [number, number])[]][] = [
    [errorClasses.device, [2, 3, 25, 129, 131, 132]],
    [errorClasses.object, [4, 17, 23, 24, 31, 36, 74, 75, 82, 84, 128, 130]],
    [errorClasses.property, [9, 27, 32, 37, 40, 41, 42, 44, [47, 50], 72, [76, 78], 122, 134, 137, 138, [140, 142]]],
    [errorClasses.resources, [18, 19, 20, 133]],
    [errorClasses.security, [1, 6, 15, 26, 28, [85, 109], 114]],
    [errorClasses.services, [5, 7, 8, [10, 14], 16, 22, 29, 43, 45, 46, 73, [79, 81], 139]],
    [errorClasses.vt, [21, 34, 35, 38, 39]],
    [errorClasses.communication, [30, [51, 71], 83, [110, 113], [115, 121], [123, 127], 135, 136, [143, 199]]],
];

const classOfCode = new Map<number, ErrorClass>();
for (const [errorClass, codes] of codesByClass) {
    for (const code of codes) {
        const [first, last] = typeof code === 'number' ? [code, code] : code;
        for (let each = first; each <= last; each++) classOfCode.set(each, errorClass);
    }
}

/** Where in a request with several parts a refusal stands, as far as the service's error says so. */
export interface RefusedPart {
    /** Counted from 1. */
    element?: number;
    objectIdentifier?: ObjectIdentifier;
    propertyIdentifier?: number;
    propertyArrayIndex?: number | undefined;
}

/** Why a peer's request isn't carried out; it becomes the Error that answers it. */
export class Refusal extends Error {
    override readonly name = 'Refusal';
    readonly errorClass: number;
    part: RefusedPart = {};

    constructor(
        readonly code: number,
        /** For codes that stand in no class, and the few that the standard uses in another one. */
        errorClass?: number,
    ) {
        super(`Refused with error code ${code}.`);
        this.errorClass = errorClass ?? classOfCode.get(code) ?? errorClasses.services;
    }

    /** The refusal of one property's value: a code without a class of its own counts as the property's. */
    static ofProperty(code: number): Refusal {
        return new Refusal(code, classOfCode.get(code) ?? errorClasses.property);
    }

    /** Class and code as they travel. */
    get error(): { errorClass: number; errorCode: number } {
        return { errorClass: this.errorClass, errorCode: this.code };
    }
}

/** The system hasn't said how it wants such requests to be handled. */
export function notSupported(): Refusal {
    return new Refusal(errorCodes.optionalFunctionalityNotSupported, errorClasses.services);
}

/** Runs one part of a request; its refusal then says which part it was. */
export function atPart<T>(part: RefusedPart, run: () => T): T {
    try {
        return run();
    } catch (error) {
        if (error instanceof Refusal) error.part = part;
        throw error;
    }
}

/** The answer would not fit the asker's APDU; segments are received, never sent. */
export class TooLong extends Error {
    override readonly name = 'TooLong';
}
