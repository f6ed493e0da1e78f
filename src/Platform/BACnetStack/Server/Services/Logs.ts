/*
 * Answers ReadRange for any list property and AuditLogQuery for audit logs, fitting each answer
 * into the room that the call leaves. ReadRange turns the property into a uniform set of items and
 * leaves the choice among them to selectItems. AuditLogQuery walks the kept records itself,
 * decodes each one, tests it against the query and stops when the count or the room is used up. In
 * both cases the space is reckoned by encoding an answer without items first.
 */
import { isDeepStrictEqual } from 'node:util';
import { propertyRecord } from '../../../../Enumerations/Lookup';
import { decode, encode, type ValueOf } from '../../Codec/Type';
import { confirmedServices } from '../../Messages/Services';
import type { recipient } from '../../Types/Common';
import { auditLogRecord } from '../../Types/Logs';
import { selectItems, type Items } from '../Logs/Ranges';
import { requireObject, type HostedObject } from '../Model/Device';
import { errorCodes, Refusal, TooLong } from '../Model/Refusal';
import { auditLog, type AuditNotification } from '../Objects/AuditLog';
import { heldProperty } from '../Properties/Held';
import { hasProperty, type PropertyReader } from '../Properties/Reading';
import { confirmed, type ConfirmedService } from './Service';

const { readRange, auditLogQuery } = confirmedServices;

/**
 * A property that offers its own items is used as it is, which can bring sequence numbers along.
 * Any other is read whole and wrapped, without numbers.
 */
function itemsOf(object: HostedObject, property: number, reader: PropertyReader): Items {
    const held = heldProperty(object, property);
    if (held?.items) return held.items(object);
    const content = held?.read(object, reader);
    if (!content) throw new Refusal(errorCodes.unknownProperty);
    // A single block of octets counts as one item; without the wrapping its length in octets would
    // pass for the number of items.
    const elements = content instanceof Uint8Array ? [content] : content;
    return { count: elements.length, item: position => elements[position]! };
}

type Query = ValueOf<typeof auditLogQuery.request>['queryParameters'];
type Recipient = ValueOf<typeof recipient>;

/** BACnetSuccessFilter. */
const successFilters: readonly ((notification: AuditNotification) => boolean)[] = [
    () => true,
    ({ result }) => result === undefined,
    ({ result }) => result !== undefined,
];

/** Pairs of what the query names and what the notification has. What the query leaves out matches everything. */
function termsOf(query: Query, notification: AuditNotification): [asked: unknown, given: unknown][] {
    // A query by source has just this one term besides the device, the operations and the success
    // filter.
    if ('bySource' in query) return [[query.bySource.sourceObjectIdentifier, notification.sourceObject]];
    const { byTarget } = query;
    return [
        [byTarget.targetObjectIdentifier, notification.targetObject],
        [byTarget.targetPropertyIdentifier, notification.targetProperty?.propertyIdentifier],
        [byTarget.targetArrayIndex, notification.targetProperty?.propertyArrayIndex],
        [byTarget.targetPriority, notification.targetPriority],
    ];
}

function deviceOf(query: Query, notification: AuditNotification): [wanted: Recipient[], given: Recipient | undefined] {
    const [device, address, given] =
        'bySource' in query
            ? [query.bySource.sourceDeviceIdentifier, query.bySource.sourceDeviceAddress, notification.sourceDevice]
            : [query.byTarget.targetDeviceIdentifier, query.byTarget.targetDeviceAddress, notification.targetDevice];
    // The device identifier is always a candidate, the address only if the query names one. A
    // notification matches if its device equals either, since it records the device in one form or
    // the other.
    return [[{ device }, ...(address ? [{ address }] : [])], given];
}

/** Clause 13.19. */
function isWanted(query: Query, notification: AuditNotification): boolean {
    const { operations, successFilter } = 'bySource' in query ? query.bySource : query.byTarget;
    const [devices, given] = deviceOf(query, notification);
    // Without an operations list every operation passes. With one, its bit decides, and an
    // operation beyond the end of a shorter list counts as not asked for. The filter's index must
    // have been checked by the caller, as it's used here without a test.
    return (
        devices.some(device => isDeepStrictEqual(device, given)) &&
        termsOf(query, notification).every(([asked, has]) => asked === undefined || isDeepStrictEqual(asked, has)) &&
        (operations?.[notification.auditOperation] ?? operations === undefined) &&
        successFilters[successFilter]!(notification)
    );
}

/** What a record's sequence number and tags take in the answer, at most. */
const RECORD_OVERHEAD = 10;

export const logServices: ConfirmedService[] = [
    confirmed(readRange, 35, ({ objectIdentifier, range, ...property }, { device, room }, { reader }) => {
        const object = requireObject(device, objectIdentifier);
        const { propertyIdentifier, propertyArrayIndex } = property;
        // Existence comes first, then the list test, then the index, so a peer that gets several
        // things wrong hears about the most basic one.
        if (!hasProperty(object, propertyIdentifier)) throw new Refusal(errorCodes.unknownProperty);
        if (!propertyRecord(object.identifier.type, propertyIdentifier)?.IsList) throw new Refusal(errorCodes.propertyIsNotAList);
        if (propertyArrayIndex !== undefined) throw new Refusal(errorCodes.propertyIsNotAnArray);
        const items = itemsOf(object, propertyIdentifier, reader);
        const place = { objectIdentifier: object.identifier, ...property };
        // The answer's frame at its largest, as bigger numbers take more octets. With 100 items
        // from sequence number 200 it's measured with 300, which needs two octets where 200 needs
        // one. Whatever selectItems picks, its numbers then fit the space set aside.
        const longest = {
            ...place,
            resultFlags: [false, false, false],
            itemCount: items.count,
            itemData: new Uint8Array(),
            firstSequenceNumber: (items.firstSequenceNumber ?? 0) + items.count,
        };
        return { ...place, ...selectItems(range, items, room - encode(readRange.ack, longest).length) };
    }),

    confirmed(auditLogQuery, 45, (request, { device, room }, hosting) => {
        const { queryParameters: query, startAtSequenceNumber = 0, requestedCount } = request;
        const object = requireObject(device, request.auditLog);
        if (object.identifier.type !== auditLog.type) throw new Refusal(errorCodes.inconsistentObjectType);
        const { successFilter } = 'bySource' in query ? query.bySource : query.byTarget;
        // Checked before the loop, so that a bad filter is refused even when the log is empty, and
        // isWanted can index the table freely.
        if (!successFilters[successFilter]) throw new Refusal(errorCodes.parameterOutOfRange);

        const { records: kept } = auditLog.at(object, hosting).state.log;
        const answer: ValueOf<typeof auditLogQuery.ack> = { auditLog: object.identifier, records: [], noMoreItems: true };
        let left = room - encode(auditLogQuery.ack, answer).length;
        // Turns a sequence number into a position: if the oldest kept record is 101, a start at
        // 105 gives position 4. A start at 50 lies before everything kept and gives 0.
        const first = Math.max(0, startAtSequenceNumber - kept.firstSequenceNumber);
        for (let position = first; position < kept.count; position++) {
            const octets = kept.item(position);
            const logRecord = decode(auditLogRecord, octets);
            const { logDatum } = logRecord;
            // Records of other kinds and unwanted ones are skipped before the room is reduced, so
            // they cost nothing.
            if (!('auditNotification' in logDatum) || !isWanted(query, logDatum.auditNotification)) continue;
            left -= octets.length + RECORD_OVERHEAD;
            // Reached only with a further match in hand, which is what makes noMoreItems false
            // certain. With a requested count of 2, a third match ends the loop here; if there are
            // just two, the loop runs out and the answer keeps true.
            if (left < 0 || answer.records.length === requestedCount) {
                // When not even the first match fits, an empty answer would send the peer back
                // with the same question, so the request fails instead.
                if (answer.records.length === 0 && left < 0) throw new TooLong();
                return { ...answer, noMoreItems: false };
            }
            // The number is the record's place in the log and not in the answer, so skipped
            // records leave gaps.
            answer.records.push({ sequenceNumber: kept.firstSequenceNumber + position, logRecord });
        }
        return answer;
    }),
];
