/*
 * Puts hosted objects behind a device on a simulated wire and checks what a peer gets back, either
 * as the text of the answer or as raw octets. Most tests take a rig from `start` or straight from
 * `OwnDeviceOnWire`, send reads and writes through it, and move fake time forward where work is
 * deferred. The configuration, the store and the reloaded state are inspected where an answer
 * alone can't prove the effect. The last three tests call helper functions directly, without a
 * device.
 */
import { describe, expect, it, vi } from 'vitest';
import { Needs } from '../../../../test/Machine';
import { VENDOR_IDENTIFIER } from '../../../Common/BuildSettings';
import { encodeApplicationValue, type ApplicationValue } from '../../../Platform/BACnetStack/Codec/ApplicationValue';
import { utf8 } from '../../../Platform/BACnetStack/Codec/CharacterSets';
import { judge } from '../../../Platform/BACnetStack/testing/Judge';
import type { ObjectDatabase, ObjectEntry } from '../objects/ObjectDatabase';
import { DefaultProperties } from '../objects/Defaults';
import { TABLE_OBJECT_TYPES } from '../objects/ObjectTypes';
import { Identifier, OwnDeviceOnWire } from '../testing/OwnDeviceOnWire';
import { WriteUtf8CharacterString } from './Getters';
import { GuardNativeCallback } from './HostedProperty';
import { LocalClock, LocalTimeZone } from './LocalTime';

/**
 * The number is the application tag of BACnet: 0 Null, 2 Unsigned, 4 Real, 7 CharacterString. The
 * cast drops the tie between tag and value type, so a wrong pair shows up only when the test runs.
 */
const any = (datatype: ApplicationValue['datatype'], value: unknown) =>
    encodeApplicationValue({ datatype, value } as ApplicationValue);
const [NULL, real, unsigned] = [any(0, null), (value: number) => any(4, value), (value: number) => any(2, value)];
const text = (value: string) => any(7, utf8(value));
/**
 * Blanks only group the octets for the reader. They have to go first, because Buffer stops
 * decoding at the first character that isn't a hex digit.
 */
const hex = (digits: string) => Buffer.from(digits.replaceAll(' ', ''), 'hex');
const OK = 'SimpleAck';

/** One writable object of every type, named after it. */
function start(more: Record<string, ObjectEntry> = {}) {
    // Later spreads win, so what a test passes in `more` replaces the default of that type. Each
    // object has instance 1 and, unless a test renames it, its type as its name, which the
    // duplicate name test relies on.
    const objects: ObjectDatabase = {};
    for (const type of TABLE_OBJECT_TYPES) {
        const entry = { 'object-name': type, ...DefaultProperties(type, 1), ...more[type] };
        // The units stay out of the list so that a refused write can be tested on them. The
        // priority array is left out too, since its slots are commanded through present-value.
        const WritableProperties = Object.keys(entry).filter(name => !['units', 'priority-array'].includes(name));
        objects[type] = { 1: { ...entry, BrindorOptions: { Writable: type !== 'structured-view', WritableProperties } } };
    }
    return OwnDeviceOnWire(7, objects);
}

type Rig = ReturnType<typeof start>;
/**
 * Property identifier 8 is ALL, so one request asks for everything that the object has.
 */
const readAll = ({ site }: Rig, object: string) =>
    site.ask('readPropertyMultiple', [
        { objectIdentifier: Identifier(object), listOfPropertyReferences: [{ propertyIdentifier: 8 }] },
    ]);

describe('a peer that reads', () => {
    it('gets ALL of every object without an error, in frames that an outside judge accepts', async () => {
        // The judge can't find an empty value among its lines.
        const rig = start({
            'bitstring-value': { 'present-value': '101' },
            'characterstring-value': { 'present-value': 'Text' },
            'octetstring-value': { 'present-value': [1, 2] },
        });
        // The links come up before the reads, because a Network Port object doesn't answer until
        // its port has been enabled.
        await rig.device.ports.EnableNetworkPort('BACnetIP', { adapter: 'eth0', udp_port: 47808 });
        await rig.device.ports.EnableNetworkPort('MSTP', { MSTPAddress: 12 });
        await rig.device.ports.EnableNetworkPort('BACnetSC', { primaryHub: 'wss://10.0.0.5/' });
        for (const object of [
            'device 7',
            'network-port 56',
            'network-port 57',
            'network-port 58',
            'file 4194201',
            ...TABLE_OBJECT_TYPES.map(type => `${type} 1`),
        ]) {
            // A ReadPropertyMultiple answer can be a ComplexAck and still carry an error for a
            // single property, hence the two checks. The soft form lets the loop go on, so one run
            // names every object that fails.
            const answer = readAll(rig, object);
            expect.soft(answer, object).toMatch(/^ComplexAck/);
            expect.soft(answer, object).not.toMatch(/ErrorCode/);
        }
        // The judge goes over all the frames that the loop has collected, and an empty list means
        // that it had no complaint.
        expect(judge(rig.site.answers).flat()).toEqual([]);
    });

    it('gets what is worked out and not stored', () => {
        const { read } = start({ 'analog-input': { 'out-of-service': true } });
        // JavaScript counts months from 0, so 2 is March. The 999 ms must come out as 99
        // hundredths: rounding them would give 100, which a BACnet time can't hold.
        vi.setSystemTime(new Date(2026, 2, 1, 12, 0, 0, 999));
        expect(read('device 7', 'local-date')).toBe('Date:March, 1, 2026, Sunday');
        expect(read('device 7', 'local-time')).toBe('Time:12:00:00.99');
        expect(read('device 7', 'vendor-identifier')).toBe(`UnsignedInteger:${VENDOR_IDENTIFIER}`);
        expect(read('device 7', 'segmentation-supported')).toMatch(/segmentedReceive/);
        // Out-of-service is the last of the four status flags, so it alone gives 0001.
        expect(read('analog-input 1', 'status-flags')).toMatch(/0001/);
    });
});

describe('a peer that writes', () => {
    it('commands and relinquishes at three priorities, and finds the slots again after a restart', () => {
        const { read, write, device, reload } = start();
        // A write without a priority counts as priority 16. The lowest number in use wins: 1 at
        // slot 10, then 2 at slot 5, which also hides the 3 at slot 16. Emptying slots 5, 10 and
        // 16 in turn uncovers 1, then 3, then the relinquish default 0, and the last command gives
        // 4.
        const steps = [
            [10, real(1)],
            [5, real(2)],
            [undefined, real(3)],
            [5, NULL],
            [10, NULL],
            [16, NULL],
            [8, real(4)],
        ] as const;
        // Each step writes and reads at once, so the list holds the effect of every single command
        // and not just the final state.
        const seen = steps.map(
            ([priority, value]) =>
                write('analog-output 1', 'present-value', value, { priority }) + read('analog-output 1', 'present-value'),
        );
        expect(seen).toEqual([1, 2, 2, 1, 3, 0, 4].map(value => `${OK}Real:${value}.0`));
        // Flushing comes before the reload, so that the last command is in what the new run loads.
        // Index 7 is priority 8, as the stored array counts from 0.
        device.Flush();
        expect(reload().brindor.objects).toHaveProperty('analog-output.1.priority-array.7', { isNULL: false, value: 4 });
    });

    // The third column holds the encoded octets themselves. Writing them as hex allows values that
    // `any` isn't used for here, such as dates with unspecified parts, references and lists of
    // several elements.
    it.each<[string, string, Uint8Array]>([
        ['binary-value', 'present-value', any(9, 1)],
        ['binary-value', 'out-of-service', any(1, true)],
        ['integer-value', 'present-value', any(3, -5)],
        ['large-analog-value', 'present-value', any(5, 0.1)],
        ['characterstring-value', 'present-value', text('Tür')],
        ['octetstring-value', 'present-value', hex('62 0a1b')],
        ['bitstring-value', 'present-value', any(8, [true, false, true])],
        ['date-value', 'present-value', hex('a4 ff 0e 22 ff')],
        ['datetime-value', 'present-value', hex('a4 7e091104 b4 0e1e0500')],
        ['loop', 'controlled-variable-reference', hex('0c 00000001 19 55 29 00')],
        ['loop', 'setpoint-reference', hex('0e 0c 00800001 19 55 0f')],
        ['accumulator', 'scale', hex('19 fb')],
        ['structured-view', 'subordinate-list', hex('1c 00000001 0c 02000007 1c 00800001')],
        ['multi-state-value', 'state-text', Buffer.concat(['Off', 'On', 'Auto'].map(text))],
    ])('reads back the same octets: %s %s', (type, property, value) => {
        // The text of the read is ignored, because the comparison needs the raw frame, which is
        // the newest one in `site.answers`. There the value stands between opening tag 3 (3e) and
        // closing tag 3 (3f) at the very end, so a changed, missing or extra octet before the
        // closing tag breaks the match.
        const { write, read, site } = start();
        expect(write(`${type} 1`, property, value)).toBe(OK);
        read(`${type} 1`, property);
        expect(Buffer.from(site.answers.at(-1)!.octets).toString('hex')).toMatch(
            new RegExp(`3e${Buffer.from(value).toString('hex')}3f$`),
        );
    });

    it('commands values of any datatype', () => {
        // Borrowing the slots of an analog output makes a text object commandable. With no command
        // in them, the value is the relinquish default, Idle.
        const slots = DefaultProperties('analog-output')['priority-array'];
        const { write, read } = start({ 'characterstring-value': { 'priority-array': slots, 'relinquish-default': 'Idle' } });
        expect(read('characterstring-value 1', 'present-value')).toBe('CharacterString:Idle');
        // This text arrives in ISO 8859-1 and not in UTF-8, so the device has to heed the
        // character set octet to give back the same letter.
        write('characterstring-value 1', 'present-value', hex('72 05 e9'), { priority: 8 });
        expect(read('characterstring-value 1', 'present-value')).toBe('CharacterString:é');
    });

    // The optional fifth column is the array index. Index 0 addresses the size of an array, and
    // index 4 lies past the three state texts that the object starts with.
    it.each<[string, string, Uint8Array, string, number?]>([
        ['analog-value 1', 'present-value', unsigned(1), 'invalidDataType'],
        ['analog-value 1', 'present-value', NULL, 'invalidDataType'],
        ['analog-value 1', 'present-value', real(NaN), 'valueOutOfRange'],
        ['analog-value 2', 'present-value', real(1), 'unknownObject'],
        ['analog-value 1', 'units', any(9, 62), 'writeAccessDenied'],
        ['device 7', 'object-name', text('Mine'), 'writeAccessDenied'],
        ['multi-state-value 1', 'state-text', text('Fourth'), 'invalidArrayIndex', 4],
        ['multi-state-value 1', 'state-text', unsigned(2), 'writeAccessDenied', 0],
        ['multi-state-output 1', 'present-value', unsigned(4), 'valueOutOfRange'],
        ['multi-state-value 1', 'number-of-states', unsigned(2), 'valueOutOfRange'],
        ['multi-state-value 1', 'number-of-states', unsigned(2 ** 32 - 1), 'valueOutOfRange'],
        ['analog-value 1', 'object-name', text(' '), 'valueOutOfRange'],
        ['analog-value 1', 'object-name', text('loop'), 'duplicateName'],
        ['datetime-value 1', 'present-value', hex('a4 7e091104 b4 181e0500'), 'valueOutOfRange'],
        ['loop 1', 'controlled-variable-reference', hex('0c 00000009 19 55'), 'valueOutOfRange'],
        ['structured-view 1', 'subordinate-list', unsigned(257), 'other', 0],
    ])('is refused and changes nothing: %s %s %#', (object, property, value, code, index) => {
        // A present value of 3 is what makes two states too few: the write would leave the object
        // in a state that no longer exists.
        const { write, configuration } = start({ 'multi-state-value': { 'present-value': 3 } });
        // A deep copy is taken, because a refused write that had changed the table in place would
        // otherwise change both sides of the comparison. The state `saved` shows as well that
        // nothing was marked for saving.
        const before = structuredClone(configuration.BrindorObjects());
        expect(write(object, property, value, { index })).toBe(code);
        expect([configuration.BrindorObjects(), configuration.SaveStatusNow().state]).toEqual([before, 'saved']);
    });

    it('changes the number of states together with their names, and may keep a name', () => {
        const { write, read } = start({ 'multi-state-value': { 'state-text': ['Off', 'On', 'Auto'] } });
        // Going down to 2 drops Auto, and going back to 3 fills the gap with a made-up name, State
        // 3. The old text doesn't return.
        for (const count of [2, 3]) expect(write('multi-state-value 1', 'number-of-states', unsigned(count))).toBe(OK);
        expect(read('multi-state-value 1', 'state-text')).toBe('CharacterString:[Off,On,State 3]');
        // The object's own name must not count as a duplicate of itself.
        expect(write('loop 1', 'object-name', text('loop'))).toBe(OK);
    });
});

it('keeps a subscription over a renumbering, and notifies only after the write has returned', () => {
    const { site, write, read, setIdentity } = start();
    const subscription = { subscriberProcessIdentifier: 3, issueConfirmedNotifications: false, lifetime: 300 };
    // The subscription is made while the device is still instance 7. The later notification must
    // carry device 8, which proves that the subscription moved along.
    expect(site.ask('subscribeCov', { ...subscription, monitoredObjectIdentifier: Identifier('analog-value 1') })).toMatch(OK);
    expect(setIdentity(8)).toMatchObject({ ok: true });
    expect([read('device 7', 'object-type'), read('device 8', 'model-name')]).toEqual([
        'unknownObject',
        'CharacterString:Quorvane BACnet Brindor',
    ]);
    expect(write('analog-value 1', 'present-value', real(21.5))).toBe(OK);
    // The notification is deferred, so it takes a tick of the fake clock after the write has been
    // answered.
    vi.advanceTimersByTime(1);
    expect(site.after(1)).toMatch(/device\W+8.*Real:21.5/);
});

it('judges a commandable object by the value that a peer makes it fall back to', () => {
    // The limits are 0 and 100, and no priority slot is in use. Writing 120 as relinquish default
    // therefore moves the present value above the high limit, although nobody has written the
    // present value itself.
    const outOfRange = { lowLimit: 0, highLimit: 100 };
    const valve = {
        ...DefaultProperties('analog-output'),
        BrindorOptions: { WritableProperties: ['relinquish-default'], Intrinsic: { notificationClass: 1, outOfRange } },
    };
    const { site, read, write } = OwnDeviceOnWire(7, { 'analog-output': { 1: valve } });
    site.after(1);
    expect(write('analog-output 1', 'relinquish-default', real(120))).toBe(OK);
    vi.advanceTimersByTime(1);
    site.after(1);
    expect(read('analog-output 1', 'event-state')).toMatch(/highLimit/i);
});

describe('Network Ports', () => {
    it('follow their link: in service with the latest values, then out of service', async () => {
        const {
            device: { ports },
            read,
        } = OwnDeviceOnWire(7);
        // An adapter that can't be found must leave nothing behind: enabling and disabling both
        // answer false, and the object doesn't exist for a peer.
        expect(await ports.EnableNetworkPort('BACnetIP', { adapter: 'gone', udp_port: 47808 })).toBe(false);
        expect([ports.DisableNetworkPort('BACnetIP'), read('network-port 56', 'object-name')]).toEqual([false, 'unknownObject']);
        // The second round uses another UDP port on the same object, which shows that enabling
        // again replaces the values of the first round.
        for (const udp_port of [47808, 47809]) {
            expect(await ports.EnableNetworkPort('BACnetIP', { adapter: 'eth0', udp_port })).toBe(true);
            expect(ports.IpPort()).toEqual({ address: '192.0.2.1', broadcastAddress: '192.0.2.255', udpPort: udp_port });
            expect(read('network-port 56', 'bacnet-ip-udp-port')).toBe(`UnsignedInteger:${udp_port}`);
            expect(read('network-port 56', 'out-of-service')).toMatch(/false/i);
            expect(ports.DisableNetworkPort('BACnetIP')).toBe(true);
            expect(read('network-port 56', 'out-of-service')).toMatch(/true/i);
        }
    });

    it('name the certificates of BACnet/SC, which a peer can read, and of which it can write the request', async () => {
        const { device, site, read, setIdentity } = OwnDeviceOnWire(7);
        const parameters = { primaryHub: 'wss://10.0.0.5/', connectTimeoutMs: 2500 };
        // Connecting twice must work, as the certificate files are already there the second time.
        for (let connect = 0; connect < 2; connect++)
            expect(await device.ports.EnableNetworkPort('BACnetSC', parameters)).toBe(true);
        // The property counts whole seconds, so 2500 ms is served as 3 and not cut down to 2.
        expect(read('network-port 57', 'sc-connect-wait-timeout')).toBe('UnsignedInteger:3');
        expect(read('network-port 57', 'issuer-certificate-files', 2)).toContain('4194203');
        expect(read('file 4194203', 'description')).toContain('issuer certificate file');
        // The files are read and written after the renumbering, so they have to be reachable under
        // instance 8 too.
        setIdentity(8);
        const file = (instance: number) => ({ fileIdentifier: { type: 10, instance } });
        // The count 27 is the exact length of the BEGIN CERTIFICATE line that the answer is
        // compared with.
        const from = (fileStartPosition: number) => ({ fileStartPosition, requestedOctetCount: 27 });
        const readStart = (instance: number) =>
            site.ask('atomicReadFile', { ...file(instance), accessMethod: { streamAccess: from(0) } } as never);
        const begin = Buffer.from('-----BEGIN CERTIFICATE-----').toString('hex');
        expect(readStart(4_194_201).toLowerCase()).toContain(begin);
        const data = { fileStartPosition: 0, fileData: Buffer.from('new') };
        const overwrite = (instance: number) =>
            site.ask('atomicWriteFile', { ...file(instance), accessMethod: { streamAccess: data } } as never);
        // Of these two files, only the signing request takes a write. Three octets at position 0
        // replace the first three dashes and leave the rest, hence `new--BEGIN`.
        expect(overwrite(4_194_201)).toContain('fileAccessDenied');
        expect(overwrite(4_194_204)).toMatch(/^ComplexAck/);
        expect(readStart(4_194_204).toLowerCase()).toContain(Buffer.from('new--BEGIN').toString('hex'));
    });

    it('come with the device when their link connected before it had an instance', async () => {
        // With null the device isn't in the stack yet, so the port has to be remembered until
        // `setIdentity` adds the device.
        const { device, read, setIdentity } = OwnDeviceOnWire(null);
        await device.ports.EnableNetworkPort('BACnetIP', { adapter: 'eth0', udp_port: 47808 });
        setIdentity(7);
        expect(read('network-port 56', 'object-name')).toBe('CharacterString:BACNet IP');
    });
});

it('cuts a text between two characters', () => {
    // The degree sign takes two octets in UTF-8, so the text has four. A limit of 3 would split
    // the sign, and the cut falls back to 2.
    const cut = (max: number) => WriteUtf8CharacterString('ab°', Buffer.alloc(9), max);
    expect([cut(4), cut(3), cut(0)]).toEqual([
        { length: 4, truncated: false },
        { length: 2, truncated: true },
        { length: 0, truncated: true },
    ]);
});

it('lets nothing thrown and no stale error code reach the stack', () => {
    // Filling the area with ff makes a code left by an earlier call visible: the guard must set it
    // to 0 besides turning the exception into false.
    const code = Buffer.alloc(4, 0xff);
    expect(GuardNativeCallback('Test', (_area: Buffer) => JSON.parse('{'))(code)).toBe(false);
    expect(code.readUInt32LE()).toBe(0);
});

// The offset is in minutes and positive west of Greenwich. Berlin is two hours ahead in July, yet
// gives -60 with the flag set, since the flag stands for one further hour. Troll's two hours don't
// fit that flag, so its whole offset is in the number.
it.each([
    ['Europe/Berlin', -60, true],
    ['Australia/Sydney', -600, false],
    ['America/Phoenix', 420, false],
    // Two hours of summer time, which Daylight_Savings_Status can't tell.
    ['Antarctica/Troll', -120, false],
])('tells the time zone in July: %s', (zone, utcOffset, daylightSavings) => {
    Needs('time zone by TZ');
    // The zone is set before the date is made, because the constructor reads its parts as local
    // time.
    vi.stubEnv('TZ', zone);
    const moment = new Date(2026, 6, 5);
    const seen = [LocalTimeZone(moment), LocalClock(moment).date.weekday];
    // The zone is restored before the check, so a failing expectation doesn't leave it set for
    // later tests. 5 July 2026 is a Sunday, which BACnet counts as 7.
    vi.unstubAllEnvs();
    expect(seen).toEqual([{ utcOffset, daylightSavings }, 7]);
});
