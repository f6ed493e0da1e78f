/*
 * Runs the BACnet actions by name on a test bench and checks what they send, refuse and record.
 * The shared cases are all sent first and then judged by another decoder, so that a mistake in the
 * encoder can't confirm itself. The refusals check the opposite: a reason in words, nothing on the
 * link and nothing recorded. The last tests replace single parts of the bench, such as the IP link
 * or the own devices, to see how the actions react to them. Each test makes its own bench, so
 * nothing that is sent or recorded passes from one to the next.
 */
import { describe, expect, it, vi } from 'vitest';
import type { ActionContext } from '../contracts';
import type { Case } from './testing/ActionBench';
import { ActionBench, DEVICE_KEY, FaultsOf } from './testing/ActionBench';
import {
    everyone,
    exception,
    identity,
    limits,
    log,
    property,
    propertyCases,
    readHex,
    since,
    writeHex,
} from './testing/PropertyCases';
import { serviceCases } from './testing/ServiceCases';

/**
 * A case holds the action's name first and its parameters second; for refusals, words of the
 * expected reason come third.
 */
const cases = [...propertyCases, ...serviceCases];

describe('what the actions send, as another decoder reads it', () => {
    it('has the values that were given, and confirmed requests are recorded', () => {
        const bench = new ActionBench();
        // All cases are sent before any is judged, so the decoder gets them in one go. The length
        // of the record before and after each run tells how many requests that case has added.
        const sends = cases.map(([name, parameters]) => {
            const recordedBefore = bench.recorded.length;
            const outcome = bench.run(name, parameters);
            expect(outcome, name).toMatchObject({ ok: true });
            return { outcome, recorded: bench.recorded.length - recordedBefore };
        });
        const judgements = bench.judged();
        // Cases, sends and judgements are matched by their position alone. Without equal lengths
        // every comparison below could look at the wrong case.
        expect(judgements).toHaveLength(cases.length);
        for (const [at, each] of cases.entries()) {
            // A soft expectation lets the loop go on, so one run shows the faults of all cases.
            expect.soft(FaultsOf(each, judgements[at]!), each[0]).toEqual([]);
            // Unconfirmed services carry no invoke ID: the list is then empty, the expected ID
            // undefined, which toEqual treats as absent, and nothing may be recorded. For
            // confirmed ones the outcome must name the first ID, and there must be as many records
            // as IDs.
            const invokeIds = (judgements[at]!.fields['bacapp.invoke_id'] ?? []).map(Number);
            expect
                .soft(sends[at], each[0])
                .toEqual({ outcome: { ok: true, invokeId: invokeIds[0] }, recorded: invokeIds.length });
        }
    });
});

// Some of the sizes lie just past a limit. "é" takes two bytes in UTF-8, so 128 of them make 256,
// one more than the 255 allowed. A name of 1470 letters makes a Who-Has of 1477 octets: 2 for the
// header, 4 for the tag with its length, 1 for the character set and the name itself. The value
// 1e-46 is too small for a BACnet Real, whose least positive value is about 1.4e-45.
describe('refusals', () => {
    // Each third entry is only a part of the reason, enough to show which check has refused. Where
    // a list holds a good and a bad property, the good one must not be sent either. In the hex
    // cases one property to read takes 15 bytes, so a count of 2 expects 30 and finds 15.
    it.each<Case>([
        ['DiscoverDevices', { networkKey: '/IP/10.0.0.7/7' }, 'Invalid Network Key. networkKey: /IP/10.0.0.7/7'],
        ['DiscoverDevices', limits(200, 100), 'SendWhoIsWithLimits: deviceInstanceRangeLowLimit (200) must not be greater'],
        ['DiscoverDevices', { remoteNetwork: 65535 }, 'Invalid DiscoverDevices parameter: remoteNetwork=65535.'],
        ['DiscoverObjects', everyone, 'Invalid Network Key.'],
        [
            'SendWhoHasWithObjectIdentifier',
            { ...property, ...limits(0, '') },
            'HighLimit must be an integer in range 0..4194303, got NaN.',
        ],
        ['SendWhoHasWithObjectName', { objectName: ' ' }, 'Missing required parameter: objectName.'],
        ['SendWhoHasWithObjectName', { objectName: 'a'.repeat(1470) }, 'The Who-Has would be 1477 octets, more than the 1476'],
        [
            'SendIHave',
            { ...property, deviceInstance: 1, objectName: 5 },
            'Invalid SendIHave parameter: objectName must be text of 1 to 1024 bytes.',
        ],
        ['SendWhoAmI', { ...identity, modelName: 'é'.repeat(128) }, 'modelName must be text of at most 255 bytes.'],
        ['SendYouAre', { vendorId: -1 }, 'SendYouAre needs a Device instance, a Device MAC address, or both.'],
        [
            'SendYouAre',
            { ...identity, useDeviceMACAddress: true, deviceMACAddress: '' },
            'deviceMACAddress must be 1 to 7 bytes of hex.',
        ],
        ['SendYouAre', { ...identity, useDeviceMACAddress: true, deviceMACAddress: '05' }, 'can only be assigned over MS/TP.'],
        ['SendReadProperty', { properties: [] }, 'Missing required parameters: properties.'],
        [
            'SendReadProperty',
            { properties: [property, null] },
            'Missing required parameters: objectType, objectInstance, propertyIdentifier.',
        ],
        ['SendReadProperty', { properties: [property, { ...property, usePropertyArrayIndex: true }] }, 'got NaN. offset=1'],
        ['SendReadProperty', { properties: [property], networkKey: '/IP/10.0.0.777' }, 'Could not convert network key'],
        ['SendReadProperty', { properties: [property], serviceMode: 'Single' }, 'Invalid serviceMode: Single (expected'],
        [
            'SendReadProperty',
            { properties: [{ ...property, propertyIdentifier: 8 }], serviceMode: 'single' },
            'choose another Send as.',
        ],
        [
            'SendReadProperty',
            { properties: [{ ...property, propertyIdentifier: 105 }], readMode: 'readProperty' },
            'set to ReadProperty only',
        ],
        ['SendReadProperty', { properties: Array(800).fill(property) }, 'The ReadPropertyMultiple request would be 1611 octets'],
        ['SendWritePropertyConstructed', exception, 'An exception needs an array index from 1 up'],
        [
            'SendWritePropertyConstructed',
            { ...exception, usePropertyArrayIndex: true, propertyArrayIndex: 0 },
            'array index from 1 up',
        ],
        ['SendWritePropertyConstructed', { ...exception, usePriority: true, priority: 0 }, 'parameter: priority=0.'],
        [
            'SendWritePropertyConstructed',
            { ...property, valueType: 'xyColor', value: { x: 1e-46 } },
            'Could not encode the value. Real must',
        ],
        [
            'SendReadPropertyAsync',
            { propertyArraysHex: readHex(1), propertyArraysCount: 2 },
            'count=2, expectedBytes=30, actualBytes=15',
        ],
        ['SendReadPropertyAsync', { propertyArraysHex: 'abc' }, 'Missing or invalid required parameter: propertyArraysHex.'],
        ['SendWritePropertyAsync', { propertyArraysHex: writeHex(1).slice(0, -2) }, 'buffer is truncated'],
        ['SendWritePropertyAsync', { propertyArraysHex: writeHex(2) }, 'count=1, walkedElementCount=2'],
        ['SendReadRangeWithPosition', { ...log, count: 1 }, 'Missing required ReadRange by position parameters.'],
        ['SendReadRangeWithTime', { ...log, ...since, referenceYear: 2026, count: 1 }, 'parameter: referenceYear=2026.'],
        ['SendReadRange', { ...log, objectInstance: '' }, 'Invalid SendReadRange parameter: objectInstance=.'],
    ])('%s, case %#', (name, parameters, words = '') => {
        const bench = new ActionBench();
        expect(bench.run(name, parameters)).toMatchObject({ ok: false, reason: expect.stringContaining(words) });
        // A refusal must come before anything is sent or recorded, or the record would hold a
        // request that waits for an answer in vain.
        expect([bench.link.sent, bench.recorded]).toEqual([[], []]);
    });

    it('takes a request of just the size that the device has announced, and none larger', () => {
        // Around the text the request has 16 octets: 4 of header, 5 for the object, 2 for the
        // property, 2 for the opening and closing tags, 2 for the text's tag and length and 1 for
        // its character set. So 190 letters make just 206, and 191 make 207.
        const bench = new ActionBench().knows({ maxApdu: 206 });
        const write = (length: number) =>
            bench.run('SendWritePropertyConstructed', {
                ...property,
                valueType: 'applicationPrimitive',
                value: { dataType: 7, value: 'a'.repeat(length) },
            });
        expect(write(190).ok).toBe(true);
        expect(write(191).reason).toContain('The WriteProperty request would be 207 octets, more than the 206 the device takes');
    });

    // Everyone can be meant by the host or by the network: the limited broadcast, the subnet's
    // broadcast, a multicast group, or network 65535, which stands for all networks. A device
    // instance or a MAC address behind a broadcast host doesn't make it a single receiver.
    it.each([
        '255.255.255.255:47808/0/',
        '10.0.0.255:47808/0//7',
        '10.0.0.255:47999/5/0A/7',
        '239.255.186.192:47808/0/',
        '10.0.0.7:47808/65535/',
    ])('sends no confirmed request to everyone at %s', destination => {
        const hosts = ['10.0.0.255'];
        const bench = new ActionBench({ ipLink: { IsConnected: () => true, IsBroadcastHost: host => hosts.includes(host) } });
        const request = { networkKey: `/IP/${destination}`, properties: [{ ...property, propertyIdentifier: 85 }] };
        const coldStart = { networkKey: request.networkKey, reinitializedStateOfDevice: 0, password: 'secret' };
        // Reading and restarting take different ways through the actions, and both have to refuse.
        // A restart that reached everyone would hit the whole network.
        for (const outcome of [bench.run('SendReadProperty', request), bench.run('SendReinitializeDevice', coldStart)])
            expect(outcome).toEqual({ ok: false, reason: expect.stringMatching(/^A confirmed request (needs one|can't)/) });
        expect([bench.link.sent, bench.recorded]).toEqual([[], []]);
    });

    it('records nothing of a request that the link did not take', () => {
        const bench = new ActionBench();
        bench.link.isDown = true;
        const untaken = { ok: false, outcome: 'notTaken' };
        expect(bench.run('SendReadRange', log)).toEqual({ ...untaken, reason: 'SendReadRange failed.' });
        // DiscoverDevices hands a range of instances on to SendWhoIsWithLimits, so the reason
        // bears that action's name.
        expect(bench.run('DiscoverDevices', limits(1, 2))).toEqual({ ...untaken, reason: 'SendWhoIsWithLimits failed.' });
        const real = { objectType: 2, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: '1' };
        // Two properties are given so that "single" has more than one request to send and
        // "multiple" one that holds both. Either way a failed send must leave no record.
        for (const serviceMode of ['single', 'multiple'])
            for (const name of ['SendReadProperty', 'SendWriteProperty'] as const)
                expect(bench.run(name, { properties: [real, real], serviceMode })).toMatchObject(untaken);
        expect(bench.recorded).toEqual([]);
        // The link's own end is told in words, and isn't an error.
        const left = new ActionBench({ IsDisconnected: key => key === DEVICE_KEY });
        // A confirmed and an unconfirmed request are tried, since both must notice the end of the
        // link before they send.
        for (const [name, parameters] of [
            ['SendReadRange', log],
            ['SendWhoIs', limits(1, 2)],
        ] as const)
            expect(left.run(name, parameters).reason).toBe('The Brindor is not connected to this network.');
        expect(left.link.sent).toEqual([]);
    });

    it('announces only a device of our own, and not before BACnet/IP is connected', () => {
        // The cast stands in for the other members of the type, which this action isn't given
        // here.
        const ownDevice = { GetLocalDeviceInstances: () => [9, 10] } as ActionContext['ownDevice'];
        const announce = (isConnected: boolean, deviceInstance: unknown) =>
            new ActionBench({ ownDevice, ipLink: { IsConnected: () => isConnected } }).run('SendIAm', { deviceInstance }).reason;
        // Instance 9 is an own device and is still refused, which shows that the connection is
        // required even for a valid instance. A missing instance is read as 0, which isn't in the
        // list.
        expect(announce(false, 9)).toBe(`SendIAm blocked: BACnet/IP is not connected yet. networkKey=${DEVICE_KEY}`);
        expect(announce(true, undefined)).toContain("deviceInstance=0 isn't one of this Brindor's own devices [9,10].");
    });
});

it.each([
    ['SendWhoIs', {}],
    ['SendWhoHasWithObjectName', { objectName: 'Fan' }],
    ['SendWhoIsRouterToNetwork', {}],
] as const)('says of %s when broadcasts find no way out, and only of a broadcast', async (name, parameters) => {
    const bench = new ActionBench({ ipLink: { IsConnected: () => true, BroadcastProblem: async () => 'No way out.' } });
    // The outcome is there at once, while the problem is a promise beside it, because the link
    // finds out about the way later. Without a broadcast the outcome must have no problem at all.
    expect(await bench.run(name, { ...everyone, ...parameters, broadcast: true }).problem).toBe('No way out.');
    expect(bench.run(name, { ...parameters, broadcast: false })).toEqual({ ok: true });
});

it('has the link report who answered a Who-Is only where the answers come from the devices themselves', () => {
    const LogReceiveReportAfter = vi.fn();
    const bench = new ActionBench({ ipLink: { IsConnected: () => true, LogReceiveReportAfter } });
    // Of the three runs only the last may ask for a report: the first is no broadcast, and the
    // second goes to the remote network 5, from where a router passes the answers on.
    for (const parameters of [{ broadcast: false }, { ...everyone, remoteNetwork: 5 }, everyone])
        bench.run('SendWhoIs', parameters);
    // The whole list of calls is compared, so a report for one of the other two runs would fail
    // the test as well.
    expect(LogReceiveReportAfter.mock.calls).toEqual([['Who-Is', 4000]]);
});
