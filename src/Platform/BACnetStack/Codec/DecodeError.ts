/** The reject reasons of clause 20.1.8 that octets can earn, by which a server answers a request it can't read. */
const decodeFaults = {
    other: 0,
    bufferOverflow: 1,
    invalidParameterDataType: 3,
    invalidTag: 4,
    missingRequiredParameter: 5,
    parameterOutOfRange: 6,
    tooManyArguments: 7,
} as const;

type DecodeFault = keyof typeof decodeFaults;

/** The one error that octets from the wire can cause. */
export class DecodeError extends Error {
    override readonly name = 'DecodeError';
    /** The decoded tree holds what could be read up to here, with the mark for the unread rest. */
    isShown = false;

    constructor(
        readonly code: DecodeFault,
        message: string,
    ) {
        // One odd frame can hold thousands of odd values, and a trace costs more than the rest of the frame.
        const traces = Error as { stackTraceLimit?: unknown };
        const { stackTraceLimit } = traces;
        traces.stackTraceLimit = 0;
        super(message);
        traces.stackTraceLimit = stackTraceLimit;
    }

    get rejectReason(): number {
        return decodeFaults[this.code];
    }
}

/** A value that doesn't fit its field: nothing is narrowed. */
export class EncodeError extends Error {
    override readonly name = 'EncodeError';
}
