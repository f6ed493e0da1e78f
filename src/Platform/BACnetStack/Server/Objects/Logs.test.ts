/*
 * Runs three kinds of log object on a simulated site and checks what they keep and how they give
 * it back. Each test builds a Site of its own, fills the log by notifications or, for the Trend
 * Log Multiple, by direct insertion, and then reads it with recordsOf, pageOf or an auditLogQuery.
 * Answers to requests come back as text, so the query tests pick invoke ids, sequence numbers and
 * the end flag out of it with patterns. The order of calls matters, since records are numbered as
 * they arrive.
 */
import { describe, expect, it } from 'vitest';
import { utf8 } from '../../Codec/CharacterSets';
import type { ObjectIdentifier } from '../../Codec/Primitives';
import { boolean } from '../../Codec/Primitives';
import { encode, type ValueOf } from '../../Codec/Type';
import { auditLogRecord, eventLogRecord, logMultipleRecord } from '../../Types/Logs';
import type { auditNotification, eventNotification } from '../../Types/Notifications';
import { any } from '../../testing/Frames';
import { tsharkDecode } from '../../testing/Tshark';
import { pageOf, recordsOf } from '../testing/LogPages';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const LOG_ENABLE = 133;
const panel = { type: 8, instance: 1001 };
const valve = { type: 1, instance: 3 };
const fan = { type: 4, instance: 2 };

/**
 * Services 15 and 35 are on in all these sites; the arguments add what one kind of log needs, such
 * as 44, 45 and 46 for audits.
 */
function siteWith(...services: number[]): Site {
    const site = new Site({ '2,1': { 85: 20 } });
    for (const service of [15, 35, ...services]) site.functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
    return site;
}

/**
 * Goes through a writeProperty request, as a peer's write would, and returns the text of the
 * answer, which is 'SimpleAck' on success.
 */
const enable = (site: Site, objectIdentifier: ObjectIdentifier) =>
    site.ask('writeProperty', { objectIdentifier, propertyIdentifier: LOG_ENABLE, propertyValue: encode(boolean, true) });

describe('an Event Log', () => {
    // Only the priority varies, so it serves as the mark by which the test tells the notifications
    // apart in the log.
    const notification = (priority: number): ValueOf<typeof eventNotification> => ({
        processIdentifier: 1,
        initiatingDeviceIdentifier: panel,
        eventObjectIdentifier: valve,
        timestamp: { sequenceNumber: 7 },
        notificationClass: 3,
        priority,
        eventType: 5,
        messageText: utf8('High'),
        notifyType: 0,
        ackRequired: true,
        fromState: 0,
        toState: 3,
        eventValues: {
            outOfRange: { exceedingValue: 90, statusFlags: [true, false, false, false], deadband: 1.5, exceededLimit: 80 },
        },
    });

    // Priority 1 arrives before the log is enabled and priority 9 names the device itself as its
    // initiator, so neither may turn up among the records. Enabling leaves a status record with
    // all flags false, which therefore comes first, followed by 2 (unconfirmed) and 3 (confirmed,
    // and also acknowledged).
    it('keeps what its device receives once it is enabled, each record with a time of its own', () => {
        const site = siteWith(2, 29);
        const eventLog = { type: 25, instance: 1 };
        expect(site.functions.AddEventLogObject(DEVICE_INSTANCE, 1, 10)).toBe(true);
        site.tell('unconfirmedEventNotification', notification(1));
        expect(enable(site, eventLog)).toBe('SimpleAck');
        site.tell('unconfirmedEventNotification', notification(2));
        const itself = { type: 8, instance: DEVICE_INSTANCE };
        site.tell('unconfirmedEventNotification', { ...notification(9), initiatingDeviceIdentifier: itself });
        expect(site.ask('confirmedEventNotification', notification(3))).toBe('SimpleAck');
        const records = recordsOf(site, eventLog, eventLogRecord);
        expect(records.map(({ logDatum }) => logDatum)).toEqual([
            { logStatus: [false, false, false] },
            { notification: notification(2) },
            { notification: notification(3) },
        ]);
        // An independent decoder must accept all the answers too, since a mistake shared by this
        // code's encoder and decoder would cancel out in the comparison above.
        expect(tsharkDecode(site.answers).flatMap(({ complaints }) => complaints)).toEqual([]);
    });
});

describe('an Audit Log', () => {
    // The fields in more are spread last and so replace the defaults. Without a result the
    // notification counts as a success, and the invoke id is what identifies it in the query
    // answers.
    const audit = (
        invokeId: number,
        more: Partial<ValueOf<typeof auditNotification>> = {},
    ): ValueOf<typeof auditNotification> => ({
        sourceDevice: { device: panel },
        sourceObject: fan,
        auditOperation: 1,
        invokeId,
        targetDevice: { device: { type: 8, instance: DEVICE_INSTANCE } },
        targetObject: valve,
        targetProperty: { propertyIdentifier: 85 },
        targetValue: any(4, 20),
        ...more,
    });
    const failed = { result: { errorClass: 2, errorCode: 40 } };
    const auditLog = { type: 61, instance: 1 };

    // Gives the log five records whose sequence numbers equal their invoke ids. Record 1 is the
    // plain one and each other differs in one respect: 2 in its target object, 3 by its error, 4
    // in its operation and 5 in its source device. The expected lists below rest on these
    // differences and on the order of sending.
    function siteWithAudits(): Site {
        const site = siteWith(44, 45, 46);
        expect(site.functions.AddObject(DEVICE_INSTANCE, 61, 1)).toBe(true);
        expect(site.functions.AddAuditLog(DEVICE_INSTANCE, 1, 200)).toBe(true);
        site.ask('confirmedAuditNotification', { notifications: [audit(1), audit(2, { targetObject: fan })] });
        site.tell('unconfirmedAuditNotification', {
            notifications: [audit(3, failed), audit(4, { auditOperation: 3 }), audit(5, { sourceDevice: { device: valve } })],
        });
        return site;
    }

    it('answers queries by target and by source with the records that match all their terms', () => {
        const site = siteWithAudits();
        // Yields an empty array when the answer has no record, so an empty result can be compared
        // like any other.
        const ids = (text: string) => [...text.matchAll(/InvokeId:(\d+)/g)].map(([, id]) => Number(id));
        // The terms in more come last and can replace the target device or the success filter. Ten
        // is more than the five records held, so the count never cuts a result short.
        const byTarget = (more: object) =>
            ids(
                site.ask('auditLogQuery', {
                    auditLog,
                    queryParameters: {
                        byTarget: { targetDeviceIdentifier: { type: 8, instance: DEVICE_INSTANCE }, successFilter: 0, ...more },
                    },
                    requestedCount: 10,
                }),
            );
        // Filter 0 lets successes and failures through, 1 only successes and 2 only failures.
        expect(byTarget({})).toEqual([1, 2, 3, 4, 5]);
        // Both terms must hold: record 2 drops out by its target object and record 3 by its error.
        expect(byTarget({ targetObjectIdentifier: valve, successFilter: 1 })).toEqual([1, 4, 5]);
        expect(byTarget({ targetPropertyIdentifier: 85, successFilter: 2 })).toEqual([3]);
        // The flags are indexed by operation number, so the one at index 3 selects record 4, whose
        // auditOperation is 3.
        expect(byTarget({ operations: [false, false, false, true] })).toEqual([4]);
        expect(byTarget({ targetDeviceIdentifier: panel })).toEqual([]);

        const bySource = { sourceDeviceIdentifier: panel, sourceObjectIdentifier: fan, successFilter: 0 };
        const query = { auditLog, queryParameters: { bySource }, requestedCount: 2 };
        const first = site.ask('auditLogQuery', query);
        // Two were requested and records 3 and 4 match as well, so the answer must say that more
        // follow.
        expect([ids(first), /NoMoreItems:(\w+)/.exec(first)![1]]).toEqual([[1, 2], 'false']);
        const next = site.ask('auditLogQuery', { ...query, startAtSequenceNumber: 3 });
        // The end flag speaks of matching records: it is true after 4 although record 5, from
        // another source, is still in the log.
        expect([ids(next), /NoMoreItems:(\w+)/.exec(next)![1]]).toEqual([[3, 4], 'true']);
        expect(recordsOf(site, auditLog, auditLogRecord).length).toBe(5);
    });

    it('gives a query that outgrows the reply page by page', () => {
        const site = siteWithAudits();
        // Raises the total to 100 records, still with sequence numbers equal to the invoke ids.
        for (let invokeId = 6; invokeId <= 100; invokeId++)
            site.tell('unconfirmedAuditNotification', { notifications: [audit(invokeId)] });
        const read: number[] = [];
        for (let isLast = false; !isLast;) {
            // The next page starts one past the last sequence number read, or at 1 when nothing
            // has been read. With so large a count it is the size of the reply that ends a page. A
            // page must bring a record or report the end, or else the loop would repeat the same
            // request.
            const page = site.ask('auditLogQuery', {
                auditLog,
                queryParameters: { bySource: { sourceDeviceIdentifier: panel, successFilter: 0 } },
                startAtSequenceNumber: (read.at(-1) ?? 0) + 1,
                requestedCount: 65535,
            });
            read.push(...[...page.matchAll(/SequenceNumber:(\d+)/g)].map(([, sequence]) => Number(sequence)));
            isLast = /NoMoreItems:true/.test(page);
        }
        // All of 1 to 100 in order, without gaps or repeats at the page borders, except 5, whose
        // source device is not the panel.
        expect(read).toEqual(Array.from({ length: 100 }, (_, at) => at + 1).filter(sequence => sequence !== 5));
    });
});

describe('a Trend Log Multiple', () => {
    it('holds the records that the system inserts, a value for each column', () => {
        const site = siteWith();
        const { functions } = site;
        // The length is that of the buffer in bytes, not of the text in characters.
        const insert = (seconds: number, text: string, type = 1) => {
            const data = Buffer.from(text);
            return functions.InsertTrendLogMultipleRecord(DEVICE_INSTANCE, 1, seconds, type, data, data.length);
        };
        expect(functions.AddTrendLogMultipleObject(DEVICE_INSTANCE, 1, 1000)).toBe(true);
        // The order of these calls fixes the columns: property 85 takes the first value of a
        // record and 104 the second.
        for (const property of [85, 104]) {
            expect(functions.AddLoggedObjectToTrendLogMultiple(DEVICE_INSTANCE, 1, 2, 1, property, false, 0, false, 0)).toBe(
                true,
            );
        }
        expect(insert(site.wire.time - 60, '[{"1":"22.75"},{"3":"4"}]')).toBe(true);
        // In turn: a value too few for the two columns, an empty value, a key that is not
        // accepted, and an object in place of the array.
        for (const wrong of ['[{"1":"22.75"}]', '[{"1":"22.75"},{"1":""}]', '[{"1":"22.75"},{"9":"1"}]', '{}']) {
            expect(insert(site.wire.time, wrong)).toBe(false);
        }
        // The rest must be empty, which shows that a refused insertion leaves no partial record
        // behind.
        const [record, ...more] = recordsOf(site, { type: 27, instance: 1 }, logMultipleRecord);
        expect(more).toEqual([]);
        // The keys of the inserted text choose the datatype: "1" came back as a real and "3" as an
        // unsigned value.
        expect(record).toMatchObject({
            timestamp: { time: { hour: 15, minute: 5 } },
            logData: { logData: [{ realValue: 22.75 }, { unsignedValue: 4 }] },
        });
        expect(pageOf(site, { type: 27, instance: 1 }, { byPosition: { referenceIndex: 1, count: 50 } }).itemCount).toBe(1);
    });
});
