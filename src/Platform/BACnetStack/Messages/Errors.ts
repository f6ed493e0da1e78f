/*
 * Describes the error answers that carry more than an error, as tagged fields that the shared
 * codecs read and show. The tag numbers rise with the order of the fields, which is their order in
 * the message. The failed subscription replaces the usual showing, because its tree puts the error
 * outside the subscription that precedes it in the octets.
 */
import { choice, listOf, optional, sequence } from '../Codec/Constructed';
import { objectIdentifier, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import type { TreeReader } from '../Codec/TreeReader';
import { markUnread, showInto, type TreeNode } from '../Codec/Type';
import { error, objectPropertyReference, propertyReference } from '../Types/Common';
import { anyValue } from '../Types/Values';

// Errors of services that say more than class and code.

/** AddListElement, RemoveListElement, CreateObject. */
export const changeList = sequence({ error: tagged(0, error), firstFailedElementNumber: tagged(1, unsigned) });

export const writePropertyMultiple = sequence({
    error: tagged(0, error),
    firstFailedWriteAttempt: tagged(1, objectPropertyReference),
});

export const confirmedPrivateTransfer = sequence({
    error: tagged(0, error),
    vendorId: tagged(1, unsigned),
    serviceNumber: tagged(2, unsigned),
    errorParameters: optional(tagged(3, anyValue)),
});

export const vtClose = sequence({
    error: tagged(0, error),
    listOfVtSessionIdentifiers: optional(tagged(1, listOf(unsigned))),
});

const failedSubscription = {
    monitoredObjectIdentifier: tagged(0, objectIdentifier),
    monitoredPropertyReference: tagged(1, propertyReference),
};
/**
 * Built from the same fields as the full sequence, so that tags 0 and 1 agree in both, but without
 * the error, which goes to another node.
 */
const shownSubscription = sequence(failedSubscription);
const failure = tagged(2, error);
const firstFailedSubscription = tagged(1, {
    ...sequence({ ...failedSubscription, error: failure }),
    /** The tree has the error first, beside the subscription. */
    show(reader: TreeReader, node: TreeNode) {
        const subscription: TreeNode = { _context: '1' };
        try {
            shownSubscription.show(reader, subscription);
            // The error has tag 2 and follows the subscription in the octets, so it has to be read
            // second although the tree names it first.
            showInto(failure, reader, shown => (node.Error = shown));
        } catch (error) {
            markUnread(error, subscription);
            throw error;
        } finally {
            // Set after Error, which gives the tree its order, and in a finally block, so that a
            // subscription read in part still appears when reading fails.
            node.FirstFailedSubscription = subscription;
        }
    },
    inline: true,
});

export const subscribeCovPropertyMultiple = choice({ error: tagged(0, error), firstFailedSubscription });
