/*
 * Drives useRereadAfterChange from outside: packets go in through a fake bridge, time moves by
 * fake timers, and the read tasks sent to the broker's queue are compared as short strings.
 * Start() runs the composable in an effect scope and hands back the helpers. A test writes, moves
 * the clock past the first look at 250 ms, and then answers, because a device's next read goes out
 * only once the open one has ended. The device tree, the property map and the network session are
 * shared by the whole module, so they are set anew before each test.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { effectScope, nextTick, ref } from 'vue';
import { any, Decode, Frames, PropertyValue } from '../../../../test/Packets';
import type { TaskAction } from '../../../Common/TaskActions';
import type { PropertyElement, TaskParameters } from '../../../Common/Tasks';
import { EventNames } from '../../bridge';
import { FakeBridge } from '../../bridge/testing';
import { NetworkSession } from '../../stores/Brindor';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { propertyMap } from '../../stores/PropertyMap';
import { useRereadAfterChange } from './useRereadAfterChange';

const DEVICE = '/IP/10.0.0.5:47808/0//12';
const WRITE = 'bacnetClient:SendWriteProperty';
const ACK = Frames.SimpleAck('writeProperty');
const DENIED = Frames.Error('writeProperty', { errorClass: 2, errorCode: 40 });
const ABORTED = Frames.Abort(1);
/**
 * The refusal of a list of writes, naming the object at which it stopped. With instance 3 of a
 * list 1, 2, 3 the first two count as written; an instance that the list doesn't hold, such as 9,
 * leaves open which were.
 */
const failedAt = (instance: number) =>
    Frames.Error('writePropertyMultiple', {
        error: { errorClass: 2, errorCode: 40 },
        firstFailedWriteAttempt: { objectIdentifier: { type: 0, instance }, propertyIdentifier: 85 },
    });

/** Of an Analog Input, which has no priorities. */
const value = (objectInstance: number, propertyIdentifier = 85): PropertyElement => ({
    ...{ objectType: 0, objectInstance, propertyIdentifier },
    ...{ value: '1', usePriority: true, priority: 8 },
});

beforeEach(() => {
    vi.useFakeTimers();
    setActivePinia(createPinia());
    NetworkSession.value = 1;
    deviceTree.Clear();
    propertyMap.Clear();
    // The device has to be known when a write arrives: a look is dropped only if the tree held its
    // device at planning and no longer does.
    deviceTree.InsertDevice(DEVICE, 12);
});
afterEach(() => void vi.useRealTimers());

/**
 * Marks the properties of an object as seen. Each gets the same value, since only its being there
 * counts when the composable collects what the object has shown.
 */
function show(objectKey: string, ...properties: number[]): void {
    for (const property of properties)
        propertyMap.Ensure(objectKey)[property] = { PropertyValue: PropertyValue('analog-input', 85, any(4, 1)) } as never;
}

/**
 * Covered by default, so that the object on show adds no reads of its own to a test about written
 * values.
 */
function Start({ selected = '', covered = true } = {}) {
    const host = FakeBridge();
    const isCovered = ref(covered);
    const scope = effectScope();
    // Stopping the scope clears the looks still planned and the waiting reads, so none of them
    // outlasts its test.
    onTestFinished(() => scope.stop());
    scope.run(() => useRereadAfterChange({ selectedKey: () => selected, isCovered: () => isCovered.value }));
    const tasks = () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH);
    // Delivers a reply together with the request it belongs to. The composable tells a change from
    // one of its own reads by that request: by the action for a change, by the parameters for a
    // read.
    const hear = (action: TaskAction, parameters: TaskParameters, frame = ACK) =>
        host.deliver(EventNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON, {
            [parameters.networkKey]: { BACnetPacket: Decode(frame) },
            ...{ requestData: { action, parameters }, timeStamp: '' },
            frame: { sequence: 1, connectionString: '', networkType: 'IP', rawBytes: '' },
        } as never);
    // How many of the sent tasks have had their reply, so that none is answered twice.
    let answered = 0;
    return {
        host,
        hear,
        isCovered,
        write: (properties: PropertyElement[], frame?: Uint8Array, networkKey = DEVICE) =>
            hear(WRITE, { networkKey, properties }, frame),
        /** To each read that is open, or to the first of its values alone. */
        answer(frame = Frames.ReadPropertyAck(['analog-input', 1], 'present-value', 1), isFirstAlone = false): void {
            // The slice is taken before the first reply. A read that a reply sets free is
            // therefore not answered in the same call, but stays open until the next answer().
            for (const { action, parameters } of tasks().slice(answered)) {
                answered++;
                // The reply then names one property of, say, two asked, as from a device that
                // answers only singly.
                const properties = isFirstAlone ? parameters.properties?.slice(0, 1) : parameters.properties;
                hear(action, { ...parameters, properties }, frame);
            }
        },
        /** The objects and properties of each read so far. */
        reads: () =>
            tasks().map(
                ({ parameters }) =>
                    parameters.properties?.map(read => `${read.objectInstance}/${read.propertyIdentifier}`).join(' ') ??
                    parameters.networkKey,
            ),
    };
}

describe('what was written is read again', () => {
    it('four times, since a controller may carry it out long after it has acknowledged it', () => {
        const { write, answer, reads } = Start();
        write([value(1)]);
        // The steps add up to 249, 269, 2019, 5019, 10 019 and 70 019 ms. The looks at 250, 2000
        // and 5000 ms each fall into a step of their own, the last one before 10 019 ms, and
        // nothing follows. Each read is answered at once, or the next would have to wait.
        const counts = [249, 20, 1750, 3000, 5000, 60_000].map(ms => {
            vi.advanceTimersByTime(ms);
            answer();
            return reads().length;
        });
        expect(counts).toEqual([0, 1, 2, 3, 4, 4]);
    });

    it.each<[string, PropertyElement[], Uint8Array, string[]]>([
        ['as one list', [value(1), value(2)], ACK, ['1/85 2/85']],
        ['not where all was refused', [value(1), value(2)], failedAt(1), []],
        ['only where it may be written', [value(1), value(2), value(3)], failedAt(3), ['1/85 2/85']],
        ['whole where the refusal names no place', [value(1), value(2)], failedAt(9), ['1/85 2/85']],
        ['not one that was refused', [value(1)], DENIED, []],
    ])('%s', (_, properties, frame, expected) => {
        const { write, reads } = Start();
        write(properties, frame);
        // Past the look at 250 ms and short of the one at 2000 ms, so one read at most is
        // expected.
        vi.advanceTimersByTime(1000);
        expect(reads()).toEqual(expected);
    });

    it('with what a write moves of the object, and by the device that the tree knows at the address', () => {
        show(`${DEVICE}/0/1`, 85, 87, 110);
        const { write, answer, host, reads } = Start();
        // The write names the address without the device's instance, as one sent before the device
        // was known would.
        write([value(1, 104), value(2)], ACK, '/IP/10.0.0.5:47808/0');
        vi.advanceTimersByTime(300);
        answer();
        // Object 1 has shown 85, 87 and 110. Of these 85 and 87 are read though only 104 was
        // written; 110 is not part of the state and stays out. Object 2 has shown nothing, so only
        // its written value is read.
        expect(reads(), 'it has to show first that it answers several').toEqual(['2/85 1/85', '1/87 1/104']);
        expect(host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH)[0]!.parameters.networkKey).toBe(DEVICE);
    });

    it('with its Priority_Array, also where nobody has looked at the object yet', () => {
        const { write, answer, reads } = Start();
        // An output has a Priority_Array, unlike the input that value() describes. As the property
        // map holds nothing of it, 87 is added for the write of 85; the write of 104 alone would
        // not add it.
        const output = { ...value(1), objectType: 1 };
        write([output, { ...output, propertyIdentifier: 104 }]);
        vi.advanceTimersByTime(300);
        answer();
        expect(reads()).toEqual(['1/85 1/87', '1/104']);
    });

    it.each<[string, TaskAction, object]>([
        ['a week, a list and the like', 'bacnetClient:SendWritePropertyConstructed', { propertyArrayIndex: 3 }],
        ['an array whose size was written', WRITE, { propertyArrayIndex: 0 }],
    ])('%s twice, and whole', (_, action, place) => {
        const { host, hear, answer, reads } = Start();
        const written = { objectType: 17, objectInstance: 1, propertyIdentifier: 38, usePropertyArrayIndex: true, ...place };
        // A constructed write carries its property in the parameters themselves, an ordinary one
        // in a list. Either way the read must leave out the index.
        hear(action, { networkKey: DEVICE, ...(action === WRITE ? { properties: [written] } : written) });
        vi.advanceTimersByTime(300);
        answer();
        vi.advanceTimersByTime(60_000);
        expect(reads()).toEqual(['1/38', '1/38']);
        // The default is evaluated only if no task was sent, and fails the test there.
        const [{ parameters } = expect.fail()] = host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH);
        expect(parameters.properties).toMatchObject([{ usePropertyArrayIndex: false }]);
    });

    it('not on the next network, nor when its device has left the tree', async () => {
        const { write, reads } = Start();
        write([value(1)]);
        NetworkSession.value = 2;
        // Lets the change of network take effect before the clock moves; it has to clear the looks
        // of the first write.
        await nextTick();
        vi.advanceTimersByTime(1000);
        write([value(1)]);
        // The device was still known when the second write was planned, so its looks do run, but
        // find it gone and ask nothing.
        deviceTree.Clear();
        vi.advanceTimersByTime(60_000);
        expect(reads()).toEqual([]);
    });
});

describe('a device that is slow to answer', () => {
    it('has one read open at a time; equal ones that wait are one, and a newer write begins anew', () => {
        const { write, answer, reads } = Start();
        write([value(1)]);
        vi.advanceTimersByTime(300);
        // Each round writes both values anew after 1500 ms, so only the look at 250 ms ever comes
        // due. Its reads pile up behind the open one, and eighteen requests shrink to one read of
        // two values.
        for (let times = 0; times < 9; times++) {
            write([value(1)]);
            write([value(2)]);
            vi.advanceTimersByTime(1500);
        }
        expect(reads()).toEqual(['1/85']);
        answer();
        expect(reads()).toEqual(['1/85', '1/85 2/85']);
        // The other device isn't in the tree and never was, which doesn't hold its read back; nor
        // does the first device's open read.
        write([value(3)], ACK, '/IP/10.0.0.6:47808/0//13');
        vi.advanceTimersByTime(300);
        expect(reads().slice(2), 'another one').toEqual(['3/85']);
    });

    it('is not waited for once its read has ended without an answer', () => {
        const { write, reads, host } = Start();
        write([value(1)]);
        // Three looks have come due by now: the first is open, the other two wait as one.
        vi.advanceTimersByTime(5000);
        const [{ action, parameters } = expect.fail()] = host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH);
        const { requestId = '' } = parameters._meta!;
        const result = { requestId, action, ok: false, outcome: 'unanswered', timeStamp: '' } as const;
        // The result is matched by the request id taken from the task, and frees the waiting read.
        host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result);
        expect(reads()).toEqual(['1/85', '1/85']);
    });

    it.each<[string, Uint8Array, boolean]>([
        ['has no room for several values', ABORTED, false],
        ['takes them one by one', ACK, true],
    ])('or that %s is asked for one at a time', (_, frame, isFirstAlone) => {
        const { write, answer, reads } = Start();
        write([value(1), value(2)]);
        vi.advanceTimersByTime(300);
        // Either the read of two values is aborted, or the reply covers only the first of them.
        // Both make the next read ask for a single value.
        answer(frame, isFirstAlone);
        vi.advanceTimersByTime(20_000);
        expect(reads().slice(0, 2)).toEqual(['1/85 2/85', expect.stringMatching(/^1\/85$/)]);
    });
});

it('the object on show is read but for its lists, once nothing covers it', async () => {
    const selected = `${DEVICE}/17/1`;
    show(selected, 38, 81, 85);
    const { write, hear, answer, reads, isCovered } = Start({ selected });
    // The write is to another object of the same device. That marks the selected object as
    // outdated, but while it is covered only the written value is read.
    write([value(1)]);
    vi.advanceTimersByTime(300);
    answer();
    isCovered.value = false;
    // The watcher has to run first, since it is what sets the timers that the next line moves.
    await nextTick();
    vi.advanceTimersByTime(300);
    // The strings leave out the object type: the first 1/85 is the written input, the second read
    // is the selected object of type 17. Its 38 is missing because lists and arrays are not read
    // along.
    expect(reads()).toEqual(['1/85', '1/85 1/81']);
    answer();
    // Lets the looks that remain run out, so that none falls among the reads counted in the loop.
    vi.advanceTimersByTime(60_000);
    answer();
    for (const action of ['bacnetClient:SendAcknowledgeAlarm', 'bacnetClient:SendReinitializeDevice'] as const) {
        const before = reads().length;
        // Neither action names a property, so nothing counts as written and only the object on
        // show is read.
        hear(action, { networkKey: DEVICE });
        await nextTick();
        vi.advanceTimersByTime(300);
        expect(reads().slice(before), action).toEqual(['1/85 1/81']);
        answer();
    }
});
