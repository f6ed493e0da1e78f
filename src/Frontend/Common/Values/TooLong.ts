/** Aborts that speak of the value's length, each with the Error code that passes it on. */
export const TOO_LONG = new Map([
    ['segmentationNotSupported', 'abort-segmentation-not-supported'],
    ['bufferOverflow', 'abort-buffer-overflow'],
    ['apduTooLong', 'abort-apdu-too-long'],
]);
