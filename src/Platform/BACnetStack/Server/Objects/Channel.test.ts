/*
 * Checks how Channels pass a written value on, both when a peer writes to one directly and when
 * WriteGroup addresses them by group and channel number. Two Channels share channel number 10 but
 * belong to different groups, and the first hands its value to object 2,1. The site's table
 * records each write that reaches the system, so the tests compare which objects were written, in
 * which order and at which priority.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { encodeApplicationValue, type ApplicationValue } from '../../Codec/ApplicationValue';
import { judge } from '../../testing/Judge';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const PRESENT_VALUE = 85;
const WRITE_STATUS = 370;
/**
 * Encodes a value under the datatype number it is given; the Channels here are set up for 4.
 */
const any = (datatype: ApplicationValue['datatype'], value: unknown) =>
    encodeApplicationValue({ datatype, value } as ApplicationValue);
/**
 * Sixteen empty priority slots, made anew on each call so that no two objects share them.
 */
const slots = () => Array.from({ length: 16 }, () => ({ isNull: true, value: 0 }));

describe('Channels', () => {
    let site: Site;
    beforeEach(() => {
        site = new Site({
            '2,1': { 85: 0, 87: slots() },
            '53,1': { 366: 10, 367: [5, 6], 369: 16 },
            '53,2': { 366: 10, 367: [7, 0], 369: 16 },
        });
        const { functions } = site;
        for (const service of [15, 40]) functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
        functions.SetPropertyWritable(DEVICE_INSTANCE, 2, 1, PRESENT_VALUE, true);
        for (const instance of [1, 2]) {
            // A Channel lists no Priority_Array, though the system keeps its slots there.
            site.table.table[`53,${instance}`]![87] = slots();
            expect(functions.AddChannelObject(DEVICE_INSTANCE, instance, 4)).toBe(true);
            functions.SetPropertyWritable(DEVICE_INSTANCE, 53, instance, PRESENT_VALUE, true);
        }
        // Only the first Channel gets a member here; the second has none until a test adds one.
        functions.AddObjectPropertyReferenceToChannel(DEVICE_INSTANCE, 1, 2, 1, PRESENT_VALUE, false, 0);
    });

    const written = () =>
        site.table.written
            .splice(0)
            .map(
                ({ object, name, values, priority }) => `${object} ${name === 'Null' ? 'null' : String(values[0])} @${priority}`,
            );
    const read = (instance: number, propertyIdentifier: number) =>
        site.ask('readProperty', { objectIdentifier: { type: 53, instance }, propertyIdentifier });
    const write = (instance: number, propertyValue: Uint8Array, priority?: number) =>
        site.ask('writeProperty', {
            objectIdentifier: { type: 53, instance },
            propertyIdentifier: PRESENT_VALUE,
            propertyValue,
            priority,
        });

    it('take a value of their datatype and hand it to what they name, at its priority', () => {
        expect(write(1, any(4, 21.5), 8)).toBe('SimpleAck');
        // The Channel's own value is written first, then its member, both at the peer's priority.
        expect(written()).toEqual(['53,1 21.5 @8', '2,1 21.5 @8']);
        expect(read(1, PRESENT_VALUE)).toMatch(/:21\.5\b/);
        expect(read(1, WRITE_STATUS)).toMatch(/successful/);
        // Datatype 2 is refused even though the number itself would fit. Null is accepted next and
        // goes to both objects at the same priority.
        expect(write(1, any(2, 21), 8)).toMatch(/invalidDataType/);
        expect(write(1, any(0, null), 8)).toBe('SimpleAck');
        expect(written()).toEqual(['53,1 null @8', '2,1 null @8']);

        site.functions.RemoveObject(DEVICE_INSTANCE, 2, 1);
        // With its member removed, the Channel still accepts the write; that the value couldn't be
        // passed on shows only in its write status.
        expect(write(1, any(4, 1))).toBe('SimpleAck');
        expect(read(1, WRITE_STATUS)).toMatch(/failed/);
        expect(judge(site.answers).flat()).toEqual([]);
    });

    it('that name each other take a value once', () => {
        for (const [one, other] of [
            [1, 2],
            [2, 1],
        ] as const) {
            // Makes a circle: Channel 1 names Channel 2 and Channel 2 names Channel 1.
            site.functions.AddObjectPropertyReferenceToChannel(DEVICE_INSTANCE, one, 53, other, PRESENT_VALUE, false, 0);
        }
        expect(write(2, any(4, 3))).toBe('SimpleAck');
        // The value goes from 2 to 1 and on to 1's member, but not back to 2, which already has
        // it. Without a priority in the request, all are written at 16.
        expect(written()).toEqual(['53,2 3 @16', '53,1 3 @16', '2,1 3 @16']);
    });

    it('are written by WriteGroup where the group and the number are theirs', () => {
        const change = (channel: number, value: Uint8Array, overridingPriority?: number) => ({
            channel,
            value,
            overridingPriority,
        });
        const tell = (groupNumber: number, ...changeList: ReturnType<typeof change>[]) => {
            // WriteGroup gets no answer, so what was written is the only sign of its effect.
            expect(site.tell('writeGroup', { groupNumber, writePriority: 9, changeList })).toBe('');
            return written();
        };
        // Neither Channel has number 11, so that change is passed over. Number 10 in group 6 is
        // the first Channel, which passes the value on at the request's priority 9.
        expect(tell(6, change(11, any(4, 1)), change(10, any(4, 2)))).toEqual(['53,1 2 @9', '2,1 2 @9']);
        // The change's own priority 4 takes the place of the request's 9.
        expect(tell(7, change(10, any(4, 3), 4))).toEqual(['53,2 3 @4']);
        // Group 0 reaches nobody, though the second Channel has a 0 in its list of groups.
        expect(tell(0, change(10, any(4, 3)))).toEqual([]);
        // Group and number fit the first Channel here, but datatype 9 does not, so nothing is
        // written.
        expect(tell(5, change(10, any(9, 3)))).toEqual([]);
    });
});
