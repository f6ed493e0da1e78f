/*
 * Reads a range of items from a list property, either without a range or starting from a position,
 * a sequence number or a time. All four actions build on one reader that checks the required
 * fields and returns the property part as a tuple. Each form appends its own reference and count,
 * and the result is spread into the matching stack method. The order of the tuples is therefore
 * the order of the stack's arguments.
 */
import { BOUNDS } from '../../../Common/taskParameters';
import type { TaskFields } from '../frame';
import { Addressed, ConfirmedAction } from '../frame';

/**
 * Takes the form's own fields into the same check as the property's, so one message covers
 * whatever is missing.
 */
function listProperty(fields: TaskFields, rangeFields: readonly string[], whenMissing: string) {
    fields.requireKey();
    fields.require(['objectType', 'objectInstance', 'propertyIdentifier', ...rangeFields], whenMissing);
    // The index always travels with its flag: a missing index is sent as 0, and the flag says
    // whether an index is in use.
    return [
        ...fields.object(),
        fields.number('propertyIdentifier', BOUNDS.property),
        fields.isSet('usePropertyArrayIndex'),
        fields.optional('propertyArrayIndex', BOUNDS.uint32) ?? 0,
    ] as const;
}

/** A negative count asks for the items that end at the reference. */
const count = (fields: TaskFields) => fields.number('count', BOUNDS.int16);

function fromReference(fields: TaskFields, reference: string, form: string) {
    // This has to come before the reference and the count are read, so that a missing one gets the
    // message of its form.
    const property = listProperty(fields, [reference, 'count'], `Missing required ReadRange by ${form} parameters.`);
    return [...property, fields.number(reference, BOUNDS.uint32), count(fields)] as const;
}

export const SendReadRange = ConfirmedAction('SendReadRange', {
    read: fields => listProperty(fields, [], 'Missing required parameters: objectType, objectInstance, or propertyIdentifier.'),
    send: (stack, values, to, invokeId) => stack.SendReadRange(invokeId, ...values, ...Addressed(to)),
});

export const SendReadRangeWithPosition = ConfirmedAction('SendReadRangeWithPosition', {
    read: fields => fromReference(fields, 'referenceIndex', 'position'),
    send: (stack, values, to, invokeId) => stack.SendReadRangeWithPosition(invokeId, ...values, ...Addressed(to)),
});

export const SendReadRangeWithSequenceNumber = ConfirmedAction('SendReadRangeWithSequenceNumber', {
    read: fields => fromReference(fields, 'referenceSequenceNumber', 'sequence number'),
    send: (stack, values, to, invokeId) => stack.SendReadRangeWithSequenceNumber(invokeId, ...values, ...Addressed(to)),
});

/** The fields are the octets of the wire: the year less 1900, Monday 1. */
export const SendReadRangeWithTime = ConfirmedAction('SendReadRangeWithTime', {
    read(fields) {
        // Each name is joined to "reference", so 'Year' reads referenceYear. The year 2024 is
        // given as 124; the full number wouldn't fit an octet.
        const octet = (name: string) => fields.number(`reference${name}`, BOUNDS.uint8);
        // Only the year and the count are in the check for missing fields; the other parts are
        // left to fields.number, and the hundredths fall back to 0.
        return [
            ...listProperty(fields, ['referenceYear', 'count'], 'Missing required ReadRange by time parameters.'),
            ...([octet('Year'), octet('Month'), octet('Day'), octet('Weekday')] as const),
            ...([octet('Hour'), octet('Minute'), octet('Second')] as const),
            fields.optional('referenceHundredthSecond', BOUNDS.uint8) ?? 0,
            count(fields),
        ] as const;
    },
    send: (stack, values, to, invokeId) => stack.SendReadRangeWithTime(invokeId, ...values, ...Addressed(to)),
});
