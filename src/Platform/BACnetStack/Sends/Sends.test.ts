import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { encode } from '../Codec/Type';
import type { HostedValues } from '../Engine/Contracts';
import { Engine } from '../Engine/Engine';
import { engineFunctions } from '../Engine/Functions';
import { unconfirmedServices } from '../Messages/Services';
import { outline, treeOf, type Tree } from '../testing/Frames';
import { judge } from '../testing/Judge';
import type { JudgedFrame } from '../testing/Tshark';
import { createSends } from './index';
import { id1, sendCases, UNTOUCHED } from './testing/SendCases';

const iAm = {
    iAmDeviceIdentifier: { type: 8, instance: 1234 },
    maxApduLengthAccepted: 1476,
    segmentationSupported: 3,
    vendorId: 343,
};
const hosted: HostedValues = {
    iAm: device => (device === 1234 ? encode(unconfirmedServices.iAm.request, iAm) : undefined),
    value: (_device, _type, _instance, property) => (property === 85 ? Buffer.from('4442910000', 'hex') : undefined),
    ipBroadcast: () => undefined,
    routedNetworks: () => [7],
};

type Call = (...given: unknown[]) => unknown;

/** The sends of a stack whose link notes the frames. */
function station(isLinkUp = true) {
    const engine = new Engine();
    engine.hosted = hosted;
    const frames: JudgedFrame[] = [];
    const log: string[] = [];
    const { RegisterCallbackSendMessage, RegisterCallbackDebugLog } = engineFunctions(engine);
    RegisterCallbackSendMessage((octets: Buffer, length: number, _connection: Buffer, _count: number, port: number) => {
        if (!isLinkUp) return 0;
        frames.push({ networkType: port === 58 ? 1 : 0, octets });
        return length;
    });
    RegisterCallbackDebugLog((text: string) => log.push(text));
    const sends: Record<string, Call> = createSends(engine) as never;
    /** A call with an area of its own for the invoke id. */
    const call = (name: string, given: readonly unknown[]) => {
        id1[0] = UNTOUCHED;
        const before = frames.length;
        const result = sends[name]!(...given);
        return { result, id: id1[0], frame: frames[before] };
    };
    return { sends, call, frames, log };
}

const packet = (frame: JudgedFrame) => treeOf(frame) as Record<string, Tree | undefined>;

/** The message, and where it goes when that isn't one node of the link. */
function inOneLine(frame: JudgedFrame): string {
    const { NPDU, BVLL, ...pdu } = packet(frame);
    const message = Object.values(pdu)[0] ?? NPDU ?? BVLL!;
    const members = (node: Tree | undefined, names: RegExp) =>
        outline(Object.fromEntries(Object.entries(node ?? {}).filter(([name]) => names.test(name)))).slice(1, -1);
    return [
        message._serviceChoice ?? message._function,
        members(message, /^(?!_|Destination)/).replace(/^\w+Request:/, ''),
        members(NPDU, /^Destination/),
        BVLL?._function === 'originalBroadcastNPDU' && 'to all',
    ]
        .filter(Boolean)
        .join(' ');
}

/** These have no area for the invoke id. */
const answers: Record<string, (invokeId: number) => unknown> = {
    SendSubscribeCOVPropertyMultiple: id => id,
    SendAcknowledgeAlarm: id => id,
    SendGetEventInformation: id => id,
    SendConfirmedAuditNotification: id => ({ success: id >= 0, invokeId: id }),
};

const none = Buffer.alloc(0);

describe('every send', () => {
    it('puts its arguments into the message, and tshark reads the same', () => {
        const { sends, call, frames } = station();
        const shown = sendCases.map(({ name, given }) => {
            const { result, id, frame } = call(name, given);
            const invokeId = frame && packet(frame).ConfirmedRequestPDU?._invokeId;
            const answer = answers[name]?.(Number(invokeId));
            expect([name, result, id]).toEqual([name, answer ?? true, invokeId && !answers[name] ? Number(invokeId) : UNTOUCHED]);
            return frame ? inOneLine(frame) : 'nothing';
        });
        expect(shown).toEqual(sendCases.map(({ shows }) => shows));
        expect(Object.keys(sends).filter(name => !sendCases.some(each => each.name === name))).toEqual([]);
        expect(judge(frames).flat()).toEqual([]);
    });

    it('answers a failure and leaves the invoke id alone when the link takes nothing', () => {
        const { call } = station(false);
        for (const { name, given, shows } of sendCases) {
            if (shows === 'nothing') continue;
            expect([name, call(name, given)]).toEqual([name, { result: answers[name]?.(-1) ?? false, id: UNTOUCHED }]);
        }
    });

    it('takes anything for an argument: it never throws, and sends nothing but what it reports', () => {
        const anything = fc.oneof(
            fc.anything({ withNullPrototype: true, withTypedArray: true, withSparseArray: true }),
            fc.integer(),
            fc.double(),
            fc.boolean(),
            fc.uint8Array({ maxLength: 40 }),
            fc.array(fc.record({ objectType: fc.anything(), recipientDeviceInstance: fc.anything() })),
        );
        fc.assert(
            fc.property(fc.constantFrom(...sendCases), fc.nat(), anything, ({ name, given, shows }, place, value) => {
                const { call, log } = station();
                const { result, id, frame } = call(name, given.with(place % given.length, value));
                const refused = answers[name]?.(-1) ?? false;
                if (frame) expect(result).not.toEqual(refused);
                else if (shows !== 'nothing') expect([result, id]).toEqual([refused, UNTOUCHED]);
                // A fault of ours would be told by the name of its class.
                expect(log.filter(line => /Error\b/.test(line))).toEqual([]);
            }),
            { numRuns: 2000 },
        );
    });

    it.each<[string, string, Record<number, unknown>]>([
        ['an object type above 1023', 'SendReadRange', { 1: 1024 }],
        ['an object to create of a type above 1023', 'SendCreateObject', { 1: 1024 }],
        ['an object instance above 4194303', 'SendDeleteObject', { 2: 4194304 }],
        ['a device instance above 4194303', 'SendWhoIsWithLimits', { 1: 4194304 }],
        ['a number above its width', 'SendReadRangeWithPosition', { 7: 32768 }],
        ['a fraction', 'SendSubscribeCOV', { 1: 1.5 }],
        ['a REAL beyond single precision', 'SendSubscribeCOVProperty', { 8: 3.5e38 }],
        ['a number in place of a flag', 'SendSubscribeCOV', { 4: 1 }],
        ['a count that is not the buffer’s', 'SendReinitializeDevice', { 3: 5 }],
        ['an area without room for the invoke id', 'SendSubscribeCOV', { 0: none }],
        ['a service that takes other elements', 'SendReadProperty', { 1: 15 }],
        ['two elements in one ReadProperty', 'SendReadProperty', { 8: 2, 9: Buffer.alloc(30), 10: 30 }],
        ['more elements than are packed', 'SendReadProperty', { 8: 2 }],
        ['fewer elements than are packed', 'SendSubscribeCOVPropertyMultiple', { 7: 1 }],
        ['another character set than UTF-8', 'SendWhoHasWithObjectName', { 9: 5 }],
        ['a text in place of the list', 'SendAddListElement', { 4: '45' }],
        ['a list element that does not fit', 'SendAddListElement', { 4: [4, 2 ** 32] }],
        ['a device that is not hosted', 'SendIAm', { 0: 1235 }],
        [
            'a property that is not hosted',
            'SendUnsubscribedUnconfirmedCOVNotification',
            { 5: Buffer.from('004d00000000000000', 'hex') },
        ],
        ['group 0', 'SendWriteGroup', { 0: 0 }],
        ['priority 17', 'SendWriteGroup', { 1: 17 }],
        ['a message that is never routed to a network', 'SendWhatIsNetworkNumber', { 4: 5 }],
        ['the quality unknown', 'SendNetworkNumberIs', { 1: 0 }],
        ['an unread port information', 'SendInitializeRoutingTable', { 5: 1 }],
        ['a MAC address over BACnet/IP', 'SendYouAre', { 6: true }],
        ['a BBMD on MS/TP', 'SendRegisterForeignDevice', { 0: 58 }],
        ['more octets than fit one message', 'SendConfirmedRequestRaw', { 2: Buffer.alloc(1473), 3: 1473 }],
    ])('refuses %s', (_what, name, changes) => {
        const { call } = station();
        const { given } = sendCases.find(each => each.name === name)!;
        const refused = answers[name]?.(-1) ?? false;
        expect(call(name, Object.assign([...given], changes))).toEqual({ result: refused, id: UNTOUCHED });
    });
});

describe('a broadcast distribution table', () => {
    const mask = Buffer.alloc(4, 255);
    const entry = (host: number) => Buffer.of(192, 0, 2, host, 0xba, 0xc0);
    const bbmd = entry(2);

    it('goes out once with the entries that were added for it', () => {
        const { sends, frames } = station();
        const build = (host: number, given = mask) =>
            sends.BuildWriteBroadcastDistributionTable!(entry(host), 6, given, given.length);
        const write = (port = 56) => sends.SendWriteBroadcastDistributionTable!(port, bbmd, 6);
        const entries = () => Buffer.from(frames.at(-1)!.octets).toString('hex', 4);

        expect([build(3), build(4), write()]).toEqual([true, true, true]);
        expect(entries()).toBe('c0000203bac0ffffffffc0000204bac0ffffffff');
        expect(write()).toBe(false);
        // A failed send and a refused entry leave nothing behind for the next table.
        expect([build(5), write(58), build(6), build(7, mask.subarray(1)), build(8), write()]).toEqual([
            true,
            false,
            true,
            false,
            true,
            true,
        ]);
        expect(entries()).toBe('c0000208bac0ffffffff');

        const full = Array.from({ length: 149 }, (_, host) => build(host));
        expect(full).not.toContain(false);
        expect(write()).toBe(true);
        expect(Array.from({ length: 150 }, (_, host) => build(host)).at(-1)).toBe(false);
        expect(write()).toBe(false);
    });
});
