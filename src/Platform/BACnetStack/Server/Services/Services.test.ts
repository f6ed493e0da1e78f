/*
 * Puts requests to a simulated site and compares the answers as text, from single services up to
 * whole backup and restore procedures. A fresh site is built before each test, with a table of
 * property values and a set of enabled services. Tests then register callbacks that play the part
 * of the system behind the device, change the table, and move time on with `after`. State carries
 * over from line to line within a test, so the order of the requests matters. Several tests also
 * hand the answers to `judge`, which must find nothing to object to.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { encodeApplicationValue } from '../../Codec/ApplicationValue';
import { utf8 } from '../../Codec/CharacterSets';
import { judge } from '../../testing/Judge';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

/** What a device with all that simple objects need enables, and the notifications that it only takes note of. */
const EVERY_SERVICE = [26, 14, 15, 16, 1, 28, 42, 43, 2, 29, 6, 7, 8, 9, 10, 11, 17, 19, 20, 31, 32, 36, 41, 44, 46];
const WRITE_ACCESS_DENIED = 40;
const PASSWORD_FAILURE = 26;

let site: Site;
beforeEach(() => {
    // Keys are object type and instance, and the inner keys are property numbers. Entries 119 and
    // 24 of the device set its clock apart from UTC, which the time synchronization test depends
    // on.
    site = new Site({
        '8,1234': { 119: -60, 24: true },
        '2,1': { 85: 21.5 },
        '10,4': { 42: 2000, 43: 'text/plain' },
    });
    // Checked here because a service that failed to be enabled would otherwise show up as puzzling
    // rejections in later tests.
    for (const service of EVERY_SERVICE) expect(site.functions.SetServiceEnabled(DEVICE_INSTANCE, service, true)).toBe(true);
});

/**
 * Returns false so that a callback can give its reason and refuse in one expression, as in
 * `isRight || writeCode(code, reason)`.
 */
function writeCode(area: Buffer, code: number): false {
    area.writeUInt32LE(code);
    return false;
}

const device = { type: 8, instance: DEVICE_INSTANCE };
const value = { type: 2, instance: 1 };
const notSupported = 'Error Error:{ErrorClass:services,ErrorCode:optionalFunctionalityNotSupported}';

it('rejects services that are not enabled, and refuses those whose callback is missing', () => {
    // 10 is the number of createObject among the supported services, not its choice in the
    // message. Turning off 12, which is readProperty, is refused.
    expect(site.functions.SetServiceEnabled(DEVICE_INSTANCE, 10, false)).toBe(true);
    expect(site.functions.SetServiceEnabled(DEVICE_INSTANCE, 12, false)).toBe(false);
    expect(site.functions.SetServiceEnabled(DEVICE_INSTANCE, 21, true)).toBe(false);
    expect(site.ask('createObject', { objectSpecifier: { objectType: 2 } })).toBe('Reject unrecognizedService');
    // These three are enabled but have no callback registered, so they answer with an error, where
    // the disabled service above was rejected as unrecognized.
    expect(site.ask('deleteObject', { objectIdentifier: value })).toBe(notSupported);
    expect(site.ask('deviceCommunicationControl', { enableDisable: 1 })).toBe(notSupported);
    expect(site.ask('reinitializeDevice', { reinitializedStateOfDevice: 1 })).toBe(notSupported);
});

it('rejects a read or write of several properties that names none', () => {
    const answers = [
        site.ask('readPropertyMultiple', []),
        site.ask('readPropertyMultiple', [{ objectIdentifier: value, listOfPropertyReferences: [] }]),
        site.ask('writePropertyMultiple', []),
        site.ask('writePropertyMultiple', [{ objectIdentifier: value, listOfProperties: [] }]),
    ];
    // Four equal answers fall together into one element. A single answer that differs would add a
    // second and fail the test.
    expect(new Set(answers)).toEqual(new Set(['Reject missingRequiredParameter']));
});

it('acknowledges no segment while its communication is disabled', () => {
    site.functions.RegisterCallbackDeviceCommunicationControl(() => true);
    expect(site.ask('deviceCommunicationControl', { enableDisable: 1 })).toBe('SimpleAck');
    // Put on the wire as raw octets, because `ask` sends only whole requests by name. The next
    // line then makes sure that a second passes without any reply.
    site.wire.inject(site.device, Buffer.from('810a000d01040c050700040faa', 'hex'), site.peer.address);
    expect(site.after(1)).toBe('');
});

describe('files', () => {
    const file = { type: 10, instance: 5 };
    // Only the position and count vary between most calls; the file can be replaced to aim at an
    // object of the wrong type.
    const read = (fileStartPosition: number, requestedOctetCount: number, fileIdentifier = file) =>
        site.ask('atomicReadFile', {
            fileIdentifier,
            accessMethod: { streamAccess: { fileStartPosition, requestedOctetCount } },
        });
    const write = (fileStartPosition: number, text: string, fileIdentifier = file) =>
        site.ask('atomicWriteFile', {
            fileIdentifier,
            accessMethod: { streamAccess: { fileStartPosition, fileData: Buffer.from(text) } },
        });
    let content = Buffer.from('x'.repeat(2000));

    beforeEach(() => {
        // Filled anew each time, since the write callback copies into this very buffer and would
        // leave its changes to the next test.
        content = Buffer.from('x'.repeat(2000));
        site.functions.RegisterCallbackReadFile((_device: number, _file: number, start: number, count: number, most: number) => {
            // A start equal to the length is allowed and yields no octets with the end of file
            // reached. Only a start beyond it is refused, so 2000 passes and 2001 does not.
            if (start > content.length) return { success: false, errorCode: 11 };
            // `most` is what one answer can carry and `count` what the peer asked for; the smaller
            // one holds.
            const fileData = content.subarray(start, start + Math.min(count, most));
            return { success: true, fileData, endOfFile: start + fileData.length >= content.length };
        });
        site.functions.RegisterCallbackWriteFile((_device: number, instance: number, start: number, data: Buffer) => {
            // File 6 refuses each write, which the peer sees as fileAccessDenied.
            if (instance === 6) return { success: false, errorCode: 5 };
            if (start > content.length) return { success: false, errorCode: 11 };
            // Copying never lengthens the buffer: octets that would go past its end are dropped.
            data.copy(content, start);
            return { success: true, ackFileStart: start };
        });
        site.table.table['10,5'] = { 42: 2000, 43: 'text/plain', 13: true };
        site.table.table['10,6'] = { 42: 10, 43: 'text/plain' };
        expect(site.functions.AddFileObject(DEVICE_INSTANCE, 5, true, false, 1)).toBe(true);
        // The instance is taken by now, so adding it again must fail.
        expect(site.functions.AddFileObject(DEVICE_INSTANCE, 5, true, false, 1)).toBe(false);
        // Its two flags are the reverse of those of file 5. This is what puts the two files in
        // different lists of the device, as the last test of this group shows.
        expect(site.functions.AddFileObject(DEVICE_INSTANCE, 6, false, true, 1)).toBe(true);
    });

    it('are read as far as one answer carries, and written where they allow it', () => {
        // The peer asks for 9999 octets of a file of 2000 and gets the 1461 that fit, without the
        // end. The next read starts at 1461 and gets the remaining 539, with the end reached.
        expect(read(0, 9999)).toMatch(
            /^ComplexAck AtomicReadFileAck:\{EndOfFile:false,.*FileStartPosition:0,FileData:0x(78){1461}\}/,
        );
        expect(read(1461, 9999)).toMatch(/EndOfFile:true,.*FileStartPosition:1461,FileData:0x(78){539}\}/);
        expect(read(2000, 5)).toContain('EndOfFile:true');
        expect(read(2001, 5)).toContain('ErrorClass:services,ErrorCode:invalidFileStartPosition');
        // An Analog Value is no file, and is refused for its type before any callback could
        // matter.
        expect(read(0, 5, value)).toContain('ErrorClass:object,ErrorCode:inconsistentObjectType');
        expect(write(3, 'abc')).toBe('ComplexAck AtomicWriteFileAck:{FileStartPosition:3}');
        // Positions count from 0, so the three letters replace octets 3 to 5 and the x after them
        // stays.
        expect(content.toString('latin1', 0, 7)).toBe('xxxabcx');
        expect(write(2001, 'abc')).toContain('ErrorCode:invalidFileStartPosition');
        expect(write(0, 'abc', { type: 10, instance: 6 })).toContain('ErrorClass:services,ErrorCode:fileAccessDenied');
        // The files here are read as streams, so asking by records is refused.
        const records = { recordAccess: { fileStartRecord: 0, requestedRecordCount: 1 } };
        expect(site.ask('atomicReadFile', { fileIdentifier: file, accessMethod: records })).toContain(
            'ErrorCode:invalidFileAccessMethod',
        );
        // tshark shortens the long ones.
        expect(judge(site.answers.filter(({ octets }) => octets.length < 100)).flat()).toEqual([]);
    });

    it('tell when they were changed, are emptied by a size of 0, and stand in one of two lists', () => {
        // Gives undefined when the answer is an error, which makes the expectation on it fail
        // instead of passing by chance.
        const property = (propertyIdentifier: number, objectIdentifier = file) =>
            /PropertyValue:\{(.*)\}\}$/.exec(site.ask('readProperty', { objectIdentifier, propertyIdentifier }))?.[1];
        const resize = (size: number) =>
            site.ask('writeProperty', {
                objectIdentifier: file,
                propertyIdentifier: 42,
                propertyValue: encodeApplicationValue({ datatype: 2, value: size }),
            });
        // Nothing has been written yet, so the time of the last change is unspecified. The write
        // that follows sets it.
        expect(property(71)).toContain('Any');
        write(0, 'a');
        expect(property(71)).toBe('DateTime:{Date:June, 15, 2025, Sunday,Time:17:06:40.10}');
        expect(property(41)).toBe('FileAccessMethod:streamAccess');
        expect(property(13)).toBe('Boolean:true');
        // 0 is the only size that a peer gets through here: 5 is refused, while 0 is acknowledged
        // and reaches the table.
        expect(resize(5)).toContain('ErrorCode:writeAccessDenied');
        expect(resize(0)).toBe('SimpleAck');
        expect(site.table.table['10,5']![42]).toBe(0);
        // Property 154 of the device lists file 6 alone, and property 76 must leave it out. An
        // object that stood in both, or in neither, would fail one of the two lines.
        expect(property(154, device)).toBe('ObjectIdentifier:[file, 6]');
        expect(property(76, device)).not.toContain('file, 6');
    });
});

describe('objects of peers', () => {
    // Encoded as a Real, which is application datatype 4.
    const initial = (propertyIdentifier: number, number: number) => ({
        propertyIdentifier,
        value: encodeApplicationValue({ datatype: 4, value: number }),
    });

    it('are created with their values or not at all, and deleted when the system agrees', () => {
        const deleted: number[] = [];
        // Fills the table before it returns, so that the new object has properties to take the
        // initial values. Instance 13 stands for a system that declines.
        site.functions.RegisterCallbackCreateObject((_device: number, _type: number, instance: number) => {
            site.table.table[`2,${instance}`] = { 85: 0, 22: 0 };
            return instance !== 13;
        });
        site.functions.RegisterCallbackDeleteObject((_device: number, _type: number, instance: number) => {
            // Noted even when the deletion is then declined, so the list shows each time the
            // system was asked.
            deleted.push(instance);
            return instance !== 1;
        });
        const create = (
            objectSpecifier: { objectType: number } | { objectIdentifier: typeof value },
            ...values: ReturnType<typeof initial>[]
        ) => site.ask('createObject', { objectSpecifier, listOfInitialValues: values });
        const remove = (instance: number) => site.ask('deleteObject', { objectIdentifier: { type: 2, instance } });

        // No type can be created by peers until it has been marked as creatable, even with the
        // callback registered.
        expect(create({ objectType: 2 })).toContain('ErrorClass:object,ErrorCode:dynamicCreationNotSupported');
        expect(site.functions.SetObjectTypeCreatable(DEVICE_INSTANCE, 2, true)).toBe(true);
        // With only a type given, the device picks the instance: 0 is free here. At the next
        // creation 0 is taken and 1 exists from the start, so it becomes 2.
        expect(create({ objectType: 2 }, initial(85, 30))).toBe('ComplexAck CreateObjectAck:{ObjectIdentifier:analogValue, 0}');
        expect(site.table.table['2,0']![85]).toBe(30);
        expect(create({ objectType: 2 })).toContain('analogValue, 2');
        expect(create({ objectIdentifier: value })).toContain('ErrorCode:objectIdentifierAlreadyExists');
        expect(create({ objectIdentifier: { type: 2, instance: 13 } })).toContain('ErrorCode:dynamicCreationNotSupported');

        // From here on the table refuses writes to property 22, so the second initial value below
        // fails after the first was taken.
        site.table.refusals.set(22, WRITE_ACCESS_DENIED);
        const refused = create({ objectIdentifier: { type: 2, instance: 5 } }, initial(85, 1), initial(22, 1));
        // Initial values are counted from 1, so the refused one is number 2.
        expect(refused).toContain('ErrorCode:writeAccessDenied},FirstFailedElementNumber:2');
        // The half made object was taken back through the system's own delete callback, and that
        // was the only deletion so far.
        expect(deleted).toEqual([5]);
        expect(remove(5)).toContain('ErrorCode:unknownObject');
        expect(remove(1)).toContain('ErrorCode:objectDeletionNotPermitted');
        // Deleting twice shows that the object is really gone: the second request no longer finds
        // it.
        expect(remove(0)).toBe('SimpleAck');
        expect(remove(0)).toContain('ErrorCode:unknownObject');
        expect(judge(site.answers).flat()).toEqual([]);
    });

    it('have no lists that peers may change', () => {
        const add = (propertyIdentifier: number, objectIdentifier = device) =>
            site.ask('addListElement', { objectIdentifier, propertyIdentifier, listOfElements: Buffer.from([0x21, 1]) });
        // Property 30 is a list, so the request passes all checks but the last one. No element is
        // to blame, hence the number 0.
        expect(add(30)).toBe(
            'Error AddListElementError:{Error:{ErrorClass:property,ErrorCode:writeAccessDenied},FirstFailedElementNumber:0}',
        );
        // Property 85 holds a single value and is stopped earlier, at the check for lists.
        expect(add(85, value)).toContain('ErrorClass:services,ErrorCode:propertyIsNotAList');
    });
});

describe('device management', () => {
    it('silences a device but for the requests that wake it', () => {
        // The password holds a letter outside ASCII, so it matches only if its octets arrive as
        // UTF-8.
        site.functions.RegisterCallbackDeviceCommunicationControl(
            (_device: number, _state: number, password: Buffer, _isTimed: boolean, _minutes: number, code: Buffer) =>
                password.toString() === 'söme' || writeCode(code, PASSWORD_FAILURE),
        );
        // The duration is given in minutes; without one the device stays silent until something
        // wakes it.
        const control = (enableDisable: number, password = 'söme', timeDuration?: number) =>
            site.ask('deviceCommunicationControl', { enableDisable, timeDuration, password: utf8(password) });
        const read = () => site.ask('readProperty', { objectIdentifier: value, propertyIdentifier: 85 });
        expect(control(1, 'wrong')).toBe('Error Error:{ErrorClass:security,ErrorCode:passwordFailure}');
        // A wrong password must leave the device talking.
        expect(read()).toContain('Real:21.5');
        expect(control(1)).toBe('SimpleAck');
        // Neither a confirmed nor an unconfirmed request gets an answer now, yet the request to
        // enable communication on the next line does.
        expect([read(), site.tell('whoIs', {})]).toEqual(['', '']);
        expect(control(0)).toBe('SimpleAck');
        expect(read()).toContain('Real:21.5');
        site.functions.RegisterCallbackReinitializeDevice(() => true);
        // Silences the device before each state, then looks whether it answers a read. State 7
        // leaves it silent and state 1 wakes it. That the requests are acknowledged at all shows
        // that both services get through the silence.
        const speaksAfter = [7, 1].map(reinitializedStateOfDevice => {
            control(1);
            expect(site.ask('reinitializeDevice', { reinitializedStateOfDevice })).toBe('SimpleAck');
            return read() !== '';
        });
        expect(speaksAfter).toEqual([false, true]);
        expect(control(1, 'söme', 2)).toBe('SimpleAck');
        expect(read()).toBe('');
        // Two minutes of 60 seconds, after which the device speaks again without being asked to.
        site.after(120);
        expect(read()).toContain('Real:21.5');
    });

    it('asks the system before it reinitializes, and has no backup to offer', () => {
        const states: number[] = [];
        // `push` returns the new length, which is above 0, so the callback notes the state and
        // agrees at once.
        site.functions.RegisterCallbackReinitializeDevice((_device: number, state: number) => states.push(state) > 0);
        const reinitialize = (reinitializedStateOfDevice: number) =>
            site.ask('reinitializeDevice', { reinitializedStateOfDevice });
        expect([0, 7].map(reinitialize)).toEqual(['SimpleAck', 'SimpleAck']);
        // Starting a backup needs more than the reinitialize callback, and is turned down without
        // asking the system. State 8 is out of range, so `states` holds only 0 and 7.
        expect(reinitialize(2)).toBe(notSupported);
        expect(reinitialize(8)).toContain('ErrorCode:parameterOutOfRange');
        expect(states).toEqual([0, 7]);
    });

    it("hands over the time as it is on the device's own clock", () => {
        const times: number[][] = [];
        site.functions.RegisterCallbackSetSystemTime((_device: number, ...time: number[]) => times.push(time) > 0);
        // Years are counted from 1900, both in the message and in what the callback receives.
        const date = { year: 126, month: 12, day: 31, weekday: 4 };
        const time = { hour: 23, minute: 30, second: 5, hundredths: 50 };
        site.tell('timeSynchronization', { dateTime: { date, time } });
        // An hour east of Greenwich, and an hour more in summer.
        site.tell('utcTimeSynchronization', { dateTime: { date, time } });
        // A day of 255 means unspecified. Such a date can't be shifted between clocks, so nothing
        // is handed over and only two times are noted.
        site.tell('utcTimeSynchronization', { dateTime: { date: { ...date, day: 255 }, time } });
        // Local time arrives as sent. In UTC, 23:30 plus two hours is 01:30 on the next day, which
        // carries on into the day, month, year and weekday.
        expect(times).toEqual([
            [126, 12, 31, 4, 23, 30, 5, 50],
            [127, 1, 1, 5, 1, 30, 5, 50],
        ]);
    });

    it('passes text messages on with their sender', () => {
        const messages: unknown[][] = [];
        site.functions.RegisterHookTextMessage((...message: unknown[]) => {
            // The last two arguments are buffers to be filled and are left out of the comparison.
            // Latin-1 keeps each octet as one character, so that the sender's address can be
            // compared as a string.
            messages.push(message.slice(0, -2).map(part => (part instanceof Buffer ? part.toString('latin1') : part)));
            const [errorClass, errorCode] = message.slice(-2) as [Buffer, Buffer];
            // Filled for both messages, though only the second is refused: the values must have no
            // effect on a message that was accepted.
            errorClass.writeUInt16LE(5);
            errorCode.writeUInt16LE(29);
            return messages.length === 1;
        });
        const message = { textMessageSourceDevice: { type: 8, instance: 7 }, messagePriority: 1, message: utf8('Hi') };
        expect(site.ask('confirmedTextMessage', { ...message, messageClass: { character: utf8('ops') } })).toBe('SimpleAck');
        expect(site.ask('confirmedTextMessage', message)).toContain('ErrorClass:services,ErrorCode:serviceRequestDenied');
        // The numbers 3, 2 and 6 are the lengths of the class, the text and the sender's address
        // before them.
        expect(messages[0]).toEqual([7, true, 0, 'ops', 3, 1, 'Hi', 2, '\xc0\x00\x02\x02\xba\xc0', 6, 56, 0, '', 0]);
        // Without a message class the flag is false and the class is empty, with length 0.
        expect(messages[1]!.slice(0, 5)).toEqual([7, false, 0, '', 0]);
    });
});

it('a Network Port answers from its table, and for the rest as it was set up', () => {
    // Holds only some of the port's properties. Those that are absent, such as the description,
    // must still be answered.
    site.table.table['56,56'] = {
        77: 'BACnet IP',
        400: [192, 0, 2, 1],
        411: [255, 255, 255, 0],
        412: 47808,
        401: [192, 0, 2, 254],
        406: [[192, 0, 2, 53]],
        418: ['0.0.0.0', 47808],
    };
    expect(site.functions.AddNetworkPortObject(DEVICE_INSTANCE, 56, 5, 2, 0, 0, 4194303)).toBe(true);
    expect(site.functions.AddNetworkPortObject(DEVICE_INSTANCE, 56, 5, 2, 0, 0, 4194303)).toBe(false);
    // Instance 4194303 stands for whichever port this is, and the answer names the real one.
    expect(site.ask('readProperty', { objectIdentifier: { type: 56, instance: 4194303 }, propertyIdentifier: 79 })).toContain(
        'networkPort, 56',
    );
    // Property 8 asks for all properties at once, so that a single one that can't be read would
    // show up as an access error.
    const answer = site.ask('readPropertyMultiple', [
        { objectIdentifier: { type: 56, instance: 56 }, listOfPropertyReferences: [{ propertyIdentifier: 8 }] },
    ]);
    for (const value of [
        'statusFlags,PropertyValue:{BitString:b0000}',
        'description,PropertyValue:{CharacterString:}',
        'changesPending,PropertyValue:{Boolean:false}',
        'referencePort,PropertyValue:{UnsignedInteger:4194303}',
        'macAddress,PropertyValue:{OctetString:0xC0000201BAC0}',
        'ipDnsServer,PropertyValue:{OctetString:[0xC0000235]}',
        'fdBbmdAddress,PropertyValue:{HostNPort:{Host:{IpAddress:0x00000000},Port:47808}}',
    ]) {
        expect(answer).toContain(value);
    }
    expect(answer).not.toContain('PropertyAccessError');
    // Worked out anew at each call, so the changes to the table below take effect without adding
    // the port again.
    const ipBroadcast = () => Buffer.from(site.hosted.ipBroadcast()!).toString('hex');
    // The mask leaves the last octet to the nodes, so it becomes 255, or ff. The port 47808
    // follows as bac0.
    expect(ipBroadcast()).toBe('c00002ffbac0');
    // Of two nodes: what is sent to the other one is for it alone.
    Object.assign(site.table.table['56,56'], { 411: [255, 255, 255, 254] });
    expect(ipBroadcast()).toBe('ffffffffbac0');
    // All adapters, and a UDP port of its own.
    Object.assign(site.table.table['56,56'], { 400: [0, 0, 0, 0], 412: 47809 });
    expect(ipBroadcast()).toBe('ffffffffbac1');
    expect(site.functions.AddNetworkPortObject(DEVICE_INSTANCE, 58, 2, 2, 0, 0, 4194303)).toBe(true);
    const length = site.ask('readProperty', { objectIdentifier: { type: 56, instance: 58 }, propertyIdentifier: 399 });
    // This port was added with 2 where the first had 5, and its largest message is shorter for it.
    expect(length).toContain('UnsignedInteger:480');
    expect(judge(site.answers).flat()).toEqual([]);
});

describe('backup and restore', () => {
    const CONFIGURATION = { type: 10, instance: 4194302 };
    const [START_BACKUP, END_BACKUP, START_RESTORE, END_RESTORE, ABORT_RESTORE] = [2, 3, 4, 5, 6];
    const invalidState = 'Error Error:{ErrorClass:services,ErrorCode:invalidOperationInThisState}';
    const inProgress = 'Error Error:{ErrorClass:device,ErrorCode:configurationInProgress}';
    let calls: string[];
    // What each callback returns, by its name. A name that is not set agrees, so tests list only
    // the failures.
    let answers: Record<string, boolean>;

    beforeEach(() => {
        const { functions } = site;
        [calls, answers] = [[], {}];
        // Makes a callback that notes its name in `calls`. The second argument marks a restore
        // that was broken off; the callbacks that get none note the bare name.
        const note = (name: string) => (_device: number, aborted?: boolean) => {
            calls.push(aborted ? `${name} aborted` : name);
            return answers[name] ?? true;
        };
        functions.RegisterCallbackPrepareBackup(note('prepare backup'));
        functions.RegisterCallbackCompleteBackup(note('complete backup'));
        functions.RegisterCallbackPrepareRestore(note('prepare restore'));
        functions.RegisterCallbackCompleteRestore(note('complete restore'));
        functions.RegisterCallbackReinitializeDevice((_device: number, _state: number, password: Buffer, code: Buffer) =>
            String(password) === 'secret' ? true : writeCode(code, PASSWORD_FAILURE),
        );
        functions.RegisterCallbackReadFile(() => ({ success: true, fileData: Buffer.from('{}'), endOfFile: true }));
        // 300 is the number of seconds that a peer may be silent during a procedure, which the
        // tests below count against.
        expect(functions.SetBackupAndRestoreEnabled(DEVICE_INSTANCE, 1, 1, 1, 300, true)).toBe(true);
        expect(functions.AddFileObject(DEVICE_INSTANCE, CONFIGURATION.instance, true, true, 1)).toBe(true);
    });

    const password = { characterSet: 0, octets: Buffer.from('secret') };
    const ask = (state: number) => site.ask('reinitializeDevice', { reinitializedStateOfDevice: state, password });
    // Takes the value without its type name, so 'Enumerated:idle' would give 'idle'. An error
    // answer gives undefined.
    const read = (propertyIdentifier: number) =>
        /PropertyValue:\{\w+:(.*?)\}/.exec(site.ask('readProperty', { objectIdentifier: device, propertyIdentifier }))?.[1];
    const state = () => read(338);

    it('goes through each procedure, and tells its state', () => {
        // Array elements are evaluated from left to right, so the state is read between the two
        // requests, while the backup runs.
        expect([ask(START_BACKUP), state(), ask(START_RESTORE)]).toEqual(['SimpleAck', 'performingABackup', inProgress]);
        expect([ask(END_BACKUP), state()]).toEqual(['SimpleAck', 'idle']);
        expect([ask(START_RESTORE), state(), ask(START_BACKUP)]).toEqual(['SimpleAck', 'performingARestore', inProgress]);
        expect([ask(END_RESTORE), state()]).toEqual(['SimpleAck', 'idle']);
        expect([ask(START_RESTORE), ask(ABORT_RESTORE), state()]).toEqual(['SimpleAck', 'SimpleAck', 'idle']);
        // The two starts that were refused left no trace here, so the system is not asked while
        // another procedure runs.
        expect(calls).toEqual([
            ...['prepare backup', 'complete backup', 'prepare restore', 'complete restore'],
            ...['prepare restore', 'complete restore aborted'],
        ]);
    });

    it('shows a failure until the next start, and ends nothing that has not begun', () => {
        // With nothing begun, all three are refused alike.
        expect([END_BACKUP, END_RESTORE, ABORT_RESTORE].map(ask)).toEqual(Array(3).fill(invalidState));
        answers = { 'prepare backup': false, 'complete restore': false };
        // The start is acknowledged although the system then fails to prepare; the peer learns of
        // it only from the state. A restore may start right after.
        expect([ask(START_BACKUP), state()]).toEqual(['SimpleAck', 'backupFailure']);
        expect(ask(START_RESTORE)).toBe('SimpleAck');
        expect(ask(END_RESTORE)).toBe('Error Error:{ErrorClass:services,ErrorCode:invalidConfigurationData}');
        // The failed end has closed the restore, so ending it again is refused. Aborting is still
        // accepted and clears the failure.
        expect([state(), ask(END_RESTORE), ask(ABORT_RESTORE), state()]).toEqual([
            'restoreFailure',
            invalidState,
            'SimpleAck',
            'idle',
        ]);
    });

    it('does nothing for a wrong password, and ends by itself once the peer has fallen silent', () => {
        // Sent without a password, so the callback refuses before any preparation is asked for.
        const refused = site.ask('reinitializeDevice', { reinitializedStateOfDevice: START_BACKUP });
        expect([refused, state(), calls]).toEqual(['Error Error:{ErrorClass:security,ErrorCode:passwordFailure}', 'idle', []]);
        const accessMethod = { streamAccess: { fileStartPosition: 0, requestedOctetCount: 100 } };
        for (const [start, end] of [
            [START_BACKUP, 'complete backup'],
            [START_RESTORE, 'complete restore aborted'],
        ] as const) {
            // Reading the file after 290 seconds starts the count of 300 again, so 290 more still
            // find the procedure running. Reading the state does not: 11 seconds later 301 have
            // passed since the file was read, and the procedure ends.
            ask(start);
            site.after(290);
            site.ask('atomicReadFile', { fileIdentifier: CONFIGURATION, accessMethod });
            site.after(290);
            expect(state()).toMatch(/^performing/);
            site.after(11);
            // A backup left alone is completed as usual, but a restore is closed as aborted.
            expect([state(), calls.at(-1)]).toEqual(['idle', end]);
        }
        expect(ask(END_RESTORE)).toBe(invalidState);
    });

    it('lets a peer set how long it may be silent', () => {
        const write = (seconds: number) =>
            site.ask('writeProperty', {
                objectIdentifier: device,
                propertyIdentifier: 153,
                propertyValue: encodeApplicationValue({ datatype: 2, value: seconds }),
            });
        // Just outside the range at either end: 0, and one more than 16 bits hold.
        expect([write(0), write(65536)]).toEqual(Array(2).fill('Error Error:{ErrorClass:property,ErrorCode:valueOutOfRange}'));
        expect([write(20), read(153)]).toEqual(['SimpleAck', '20']);
        ask(START_BACKUP);
        // Proves that the written 20 seconds have replaced the 300 from the setup.
        site.after(21);
        expect(state()).toBe('idle');
    });
});
