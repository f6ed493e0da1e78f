/*
 * Turns the error reply to a WritePropertyMultiple into a result for each element that was to be
 * written. `ExtractFirstFailedWriteAttempt` reads from the reply which object and property failed.
 * `BuildWritePropertyMultipleFailureBreakdown` then looks for that pointer among the elements of
 * the request, whose order must be the one they were sent in.
 */
import type { BACnetJSONPacket } from './Packet';
import { Member, NumberOf, ObjectIdOf } from './Packet';
import type { WriteResult } from './Records/Replies';
import { IsFlagSet } from './taskParameters';
import type { PropertyElement } from './Tasks';

/** Which element of a WritePropertyMultiple has failed. */

export interface WritePropertyMultipleFailurePointer {
    objectType: number;
    objectInstance: number;
    propertyIdentifier: number;
    /**
     * Null when the reply names no index.
     */
    propertyArrayIndex: number | null;
}

export function UsesArrayIndex({ usePropertyArrayIndex }: PropertyElement): boolean {
    return IsFlagSet(usePropertyArrayIndex);
}

export function ExtractFirstFailedWriteAttempt({ BACnetPacket }: BACnetJSONPacket): WritePropertyMultipleFailurePointer | null {
    const reference = Member(BACnetPacket.ErrorPDU, 'FirstFailedWriteAttempt');
    const object = ObjectIdOf(reference, 'ObjectIdentifier');
    const propertyIdentifier = NumberOf(reference, 'PropertyIdentifier');
    // Type, instance and property may each be 0, so the property is compared with undefined
    // instead of being tested for truth.
    if (!object || propertyIdentifier === undefined) return null;
    const propertyArrayIndex = NumberOf(reference, 'PropertyArrayIndex') ?? null;
    return { objectType: object.type, objectInstance: object.instance, propertyIdentifier, propertyArrayIndex };
}

/**
 * A device writes in order and stops at the first failure. Null when that could be none or several of the elements: it may
 * leave the array index out.
 */
export function BuildWritePropertyMultipleFailureBreakdown(
    properties: PropertyElement[] | undefined,
    pointer: WritePropertyMultipleFailurePointer,
): WriteResult[] | null {
    if (!Array.isArray(properties)) return null;
    // The fields of an element may be typed text, so they are converted before comparing: "85"
    // matches 85.
    const fields = ['objectType', 'objectInstance', 'propertyIdentifier'] as const;
    let candidates = [...properties.entries()].filter(([, element]) =>
        fields.every(field => Number(element[field]) === pointer[field]),
    );
    // The index decides only between several matches; a single match stands even if the reply left
    // its index out. With elements for indexes 3 and 5 of one property, a pointer to 5 keeps the
    // second. A null index equals no converted number, so then none is left.
    if (candidates.length > 1) {
        candidates = candidates.filter(
            ([, element]) => UsesArrayIndex(element) && Number(element.propertyArrayIndex) === pointer.propertyArrayIndex,
        );
    }
    // This is the position in the request, and 0 is a valid one, hence the comparison with
    // undefined below.
    const failed = candidates.length === 1 ? candidates[0]?.[0] : undefined;
    if (failed === undefined) return null;
    // With three elements and `failed` at 1, the statuses are success, failed and not-attempted.
    return properties.map((property, index) => ({
        index,
        property,
        status: index < failed ? 'success' : index === failed ? 'failed' : 'not-attempted',
    }));
}
