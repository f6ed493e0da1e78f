import { afterEach, describe, expect, it, vi } from 'vitest';
import { any, PropertyValue } from '../../../../test/Packets';
import type { PacketNode } from '../../../Common/Packet';
import * as Commands from '.';
import { BuildDefaultParametersForCommand, BuildGenericCommandPayload, GetBACnetCommandDefinition, type CommandForm } from '.';

const address = { connectionString: '10.0.0.50' };
const build = (name: string, form: CommandForm = {}) =>
    BuildGenericCommandPayload(name, BuildDefaultParametersForCommand(name, { ...address, ...form }), {
        localDeviceInstances: [4001, 1001],
    });

const NO_DAY = 'The last day is before the first, so this holds on no day.';
const ALL_DATES = 'This replaces all dates of the Calendar. To add one, use Add List Element.';
const backwards = { startDate: '2026-12-24', endDate: '2026-01-06' };
const night = { fromTime: '22:00', toTime: '06:00' };
const added = (elementShape: 'destination' | 'calendarEntry', row: CommandForm): CommandForm => ({
    elementShape,
    [Commands.LIST_ELEMENT_KEYS[elementShape]]: [{}, row],
});

afterEach(() => void vi.useRealTimers());

describe('the catalogue', () => {
    it('gives every page a way to send, its sections, and no field twice', () => {
        for (const { name, sections, customPageComponent, backendEvent, payloadAdapter } of Commands.BACNET_COMMAND_DEFINITIONS) {
            expect(Boolean(backendEvent && payloadAdapter), name).toBe(!customPageComponent);
            expect(sections.map(Commands.GetParameterSection), name).not.toContain(null);
            const keys = Commands.GetFieldDefinitionsForCommand(name).map(({ key }) => key);
            expect(keys, name).toEqual([...new Set(keys)]);
        }
        expect(GetBACnetCommandDefinition('constructor')).toBeNull();
    });

    it('keeps the tree out of every field that the user cannot put right', () => {
        const locked = Commands.BACNET_COMMAND_DEFINITIONS.flatMap(({ name }) =>
            Commands.GetFieldDefinitionsForCommand(name),
        ).filter(({ key, readOnlyReason }) => readOnlyReason && /^(object|destination)/.test(key));
        expect(locked).not.toEqual([]);
        expect(locked.filter(({ ignoresContext }) => !ignoresContext)).toEqual([]);
    });

    it('starts each opening with rows of its own', () => {
        const rows = () => BuildDefaultParametersForCommand('SendWriteWeeklySchedule').timeValues as CommandForm[];
        rows()[0]!.value = '5';
        expect(rows()[0]!.value).toBe('21');
    });

    it.each<[Commands.Condition, CommandForm, boolean]>([
        [{ key: 'a', notValues: [0] }, { a: '0' }, false],
        [{ key: 'a', notValues: [0] }, {}, true],
        [{ key: 'a', value: true }, { a: 'true' }, true],
        [{ key: 'a' }, { a: null }, false],
        [{ anyOf: [] }, {}, false],
        [
            [
                { key: 'a', values: [1, 2] },
                { key: 'b', value: 53 },
            ],
            { a: 2, b: 54 },
            false,
        ],
    ])('judges the condition %j on %j', (condition, form, holds) =>
        expect(Commands.MatchesVisibleWhen(condition, form)).toBe(holds),
    );

    it.each([
        ['SendReinitializeDevice', {}, ''],
        [
            'SendReinitializeDevice',
            { reinitializedStateOfDevice: '0' },
            'The device restarts and stops answering until it is back up.',
        ],
        [
            'SendDeviceCommunicationControl',
            { enableDisable: '1', useTimeDuration: 'true', timeDuration: '5' },
            'The device stops answering almost everything for 5 minutes.',
        ],
        [
            'SendDeviceCommunicationControl',
            { enableDisable: 2, useTimeDuration: true, timeDuration: '' },
            'The device stops sending messages of its own until you send Enable.',
        ],
        [
            'SendWriteObjectPropertyReference',
            { objectType: '27' },
            'Changing what a Trend Log records clears the records it holds.',
        ],
        ['SendWriteExceptionSchedule', {}, 'This replaces the exception that has this number.'],
        ['SendWriteExceptionSchedule', { enlargeArray: true }, ''],
        ['SendWriteExceptionSchedule', { enlargeArray: true, periodKind: 'date', ...backwards }, ''],
        ['SendWriteExceptionSchedule', { enlargeArray: true, periodKind: 'dateRange', ...backwards }, NO_DAY],
        ['SendWriteDateList', { entries: [{ kind: 'dateRange', ...backwards }] }, `${ALL_DATES} Row 1: ${NO_DAY}`],
        ['SendAddListElement', added('calendarEntry', { kind: 'dateRange', ...backwards }), `Row 2: ${NO_DAY}`],
        ['SendAddListElement', { ...added('destination', night), elementShape: 'unsigned' }, ''],
        ['SendAddListElement', added('destination', night), expect.stringMatching(/^Row 2: .* two rows: one until 23:59:59.99/)],
        [
            'SendAddListElement',
            added('destination', { ...night, toTime: '00:00' }),
            expect.stringMatching(/^Row 2: .* ends at 23/),
        ],
        ['SendAddListElement', added('destination', { fromTime: '22:00', toTime: '*:*:*.*' }), ''],
        ['SendAddListElement', added('destination', { fromTime: '06:00:00.00', toTime: '06:00:00.*' }), ''],
    ])('warns on %s with %j', (name, form, warning) => {
        const { sendWarning } = GetBACnetCommandDefinition(name)!;
        expect(typeof sendWarning === 'function' && sendWarning(form)).toEqual(warning);
    });

    it.each([
        ['2026-12-24', '2026-12-24', false],
        ['2026-12-24', '2026-01-06', true],
        ['2026-12-24', '*-*-*', false],
        ['*-*-*', '2026-01-06', false],
        ['*-12-24', '*-01-06', false],
        ['2026-12-24', '*-01-06', false],
        ['2026-*-*', '2026-01-06', false],
        ['2027-*-*', '2026-*-*', true],
        ['2026-13-01', '2026-01-06', false],
        ['2026-14-01', '2026-01-06', true],
        ['2026-02-32', '2026-02-28', false],
        ['2026-02-32', '2026-02-27', true],
        ['2026-02-01', '2026-02-32', false],
        ['2026-02-30', '2026-01-01', false],
        ['', '2026-01-06', false],
    ])('warns of a period from %j to %j: %s', (startDate, endDate, isWarned) => {
        const { sendWarning } = GetBACnetCommandDefinition('SendWriteEffectivePeriod')!;
        expect(typeof sendWarning === 'function' && sendWarning({ startDate, endDate })).toBe(isWarned ? NO_DAY : '');
    });
});

describe('the destination', () => {
    it.each<[CommandForm, boolean, string?]>([
        [{}, false, '/IP/255.255.255.255:47808/65535/'],
        [{}, true],
        [address, false, '/IP/10.0.0.50:47808/0/'],
        [{ connectionString: '255.255.255.255' }, false, '/IP/255.255.255.255:47808/65535/'],
        [{ connectionString: '10.0.0.50:47809', broadcast: true }, false, '/IP/255.255.255.255:47809/65535/'],
        [{ ...address, broadcast: true, destinationNetwork: '0' }, false, '/IP/255.255.255.255:47808/0/'],
        [{ ...address, destinationNetwork: '5', destinationAddress: '0x0a:0b' }, true, '/IP/10.0.0.50:47808/5/0A0B'],
        [
            { ...address, destinationNetwork: 5, destinationAddress: '0A', destinationNetworkBroadcast: true },
            false,
            '/IP/10.0.0.50:47808/65535/',
        ],
        [{ networkType: 'MSTP', connectionString: 0 }, false, '/MSTP/0/0/'],
        [{ networkType: 'MSTP', connectionString: '255' }, false, '/MSTP/255/65535/'],
        [{ networkType: 'SC', connectionString: 'hub' }, false, '/SC/(existing%20SC%20connection)/65535/'],
        [
            { networkType: 'SC', connectionString: 'hub', destinationAddress: '0A0B0C0D0E0F' },
            false,
            '/SC/(existing%20SC%20connection)/0/0A0B0C0D0E0F',
        ],
    ])('of a stored step with %j, to one device: %s', (form, toOneDevice, key) => {
        expect(Commands.KeyOf(Commands.DestinationOf(form, toOneDevice))).toBe(key);
    });

    it('names the chosen device, not the one that the window was opened on', () => {
        const opened = { objectType: 8, objectInstance: 1200 };
        const chosen = { destinationDevice: '/IP/10.0.0.50:47808/0//1201' };
        expect(build('SendGetAlarmSummary', opened).parameters.networkKey).toBe('/IP/10.0.0.50:47808/0/');
        expect(build('SendReadRange', { ...opened, ...chosen }).parameters.networkKey).toBe(chosen.destinationDevice);
        expect(build('SendReadRange', { ...chosen, objectInstance: 3 }).parameters.networkKey).toBe(
            `${chosen.destinationDevice}/20/3`,
        );
    });
});

/** With none of the MAC addresses that stand for everyone. */
const everyoneOn = (destinationNetwork: string): Commands.Destination => ({
    ...{ to: 'everyone', networkType: 'IP', connectionString: '255.255.255.255:47808' },
    ...{ destinationNetwork, destinationAddress: '' },
});

describe('the payload', () => {
    it.each<[string, CommandForm, string]>([
        ['SendNothing', {}, 'waiting for a backend wrapper'],
        ['SendGetAlarmSummary', { destinationNetwork: 5 }, 'Destination Network 5 needs a Destination Address: the MAC'],
        ['SendWriteGroup', { destinationNetwork: 7 }, 'Broadcast reaches every device there.'],
        ['SendWriteGroup', { destination: everyoneOn('') }, 'needs a Destination Network: 0 is the local'],
        ['SendWriteGroup', { destination: everyoneOn('2001') }, 'No address stands for every device on network 2001'],
        ['SendGetAlarmSummary', { connectionString: 'boiler' }, "don't make a destination"],
        ['SendGetAlarmSummary', { destinationNetwork: 65535 }, "can't go to destination network 65535"],
        ['SendDisconnectConnectionToNetwork', { networkType: 'SC', connectionString: 'hub', dnet: 5 }, 'is for one device'],
        [
            'SendDisconnectConnectionToNetwork',
            { networkType: 'SC', connectionString: 'hub', destinationAddress: '0A2F14010001', broadcast: true, dnet: 5 },
            'is for one device',
        ],
        ['SendReadForeignDeviceTable', { connectionString: '255.255.255.255' }, 'is for one device'],
        ['SendIAm', { deviceInstance: 12 }, "I-Am for 12. Choose one of this Brindor's own devices: 4001, 1001."],
        ['SendWhoIs', { deviceInstanceRangeLowLimit: '' }, 'or neither'],
        ['SendWriteXyColor', { objectType: '53', propertyIdentifier: 380 }, 'in its Present_Value'],
        ['SendTimeSynchronization', { useSystemTime: false, date: '26-09-16', time: '10:20' }, 'Date must be YYYY-MM-DD'],
        ['SendTimeSynchronization', { useSystemTime: false, date: '2026-09-16' }, 'Enter a date and a time'],
        ['SendTimeSynchronization', { useSystemTime: false, date: '2026-13-01', time: '10:20' }, "doesn't exist"],
    ])('of %s is refused with %j', (name, form, reason) => {
        expect(build(name, form)).toMatchObject({ canSend: false, reason: expect.stringContaining(reason) as string });
    });

    it.each<[string, CommandForm, CommandForm]>([
        [
            'SendAtomicWriteFile',
            { fileInstance: '0005', recordsHex: '12e2', fileStart: '21,5' },
            { fileInstance: 5, recordsHex: '12e2', fileStart: '21,5' },
        ],
        [
            'SendWriteGroup',
            { changeList: ['4', '5', '7'].map(dataType => ({ dataType, value: '0x10' })) },
            { changeList: [4, 5, 7].map(dataType => ({ dataType, value: dataType === 7 ? '0x10' : '16' })) },
        ],
        ['SendDeleteObject', { objectType: ' ', objectInstance: 'Infinity' }, { objectType: ' ', objectInstance: 'Infinity' }],
        ['SendRouterBusyToNetwork', { networks: '1.000' }, { networks: '1.000' }],
        [
            'SendGetAlarmSummary',
            { timeoutMs: '5000', retryCount: '', hopCount: 3 },
            { _meta: { timeoutMs: 5000 }, hopCount: undefined, timeoutMs: undefined },
        ],
        [
            'SendRawUnconfirmedRequest',
            { hopCount: '3', timeoutMs: 5000 },
            { hopCount: 3, npduPriority: 'normal', _meta: undefined },
        ],
        [
            'SendWriteGroup',
            { changeList: [{ dataType: '7', value: '' }, { dataType: 0, value: 12 }, { dataType: 2, value: '' }, null] },
            { changeList: [{ dataType: 7, value: '' }, { dataType: 0 }, { dataType: 2 }, {}] },
        ],
        ['SendWhoHas', { objectName: '123', objectType: 1 }, { objectName: '123', objectType: undefined, whoHasMode: undefined }],
        ['SendCreateObject', { objectType: '2', objectInstance: 4 }, { objectType: 2, objectInstance: undefined }],
        ['SendCancelSubscribeCOV', { lifetime: 300 }, { lifetime: 0, issueConfirmedNotifications: false }],
        [
            'SendReadRange',
            { rangeMode: 'By Sequence Number', referenceSequenceNumber: '100' },
            { referenceSequenceNumber: 100, count: 50, referenceIndex: undefined },
        ],
        ['SendReadRange', { rangeMode: 'Whole List' }, { count: undefined }],
        [
            'SendReadRange',
            { rangeMode: 'By Time', referenceDateTime: '2026-09-16T10:20:30.5' },
            { referenceYear: 126, referenceWeekday: 3, referenceHundredthSecond: 50 },
        ],
        [
            'SendConfirmedTextMessage',
            { messageClass: '7' },
            { useMessageClass: true, messageClassUnsigned: 7, messageClassString: undefined, messagePriority: 0 },
        ],
        [
            'SendAddListElement',
            { elementShape: 'unsigned', unsignedElements: [{ value: '4' }] },
            { elements: [{ value: '4' }], readAccessElements: undefined },
        ],
        [
            'SendWriteLightingCommand',
            { objectType: '54', usePriority: true },
            { writeAsChannelValue: false, usePriority: false, priority: undefined },
        ],
        [
            'SendWriteLightingCommand',
            { objectType: '53', usePriority: true, commandPriority: '3' },
            { writeAsChannelValue: true, priority: 16, value: { operation: 1, priority: 3 } },
        ],
        [
            'SendWriteWeeklySchedule',
            { usePropertyArrayIndex: true, propertyArrayIndex: 2 },
            { usePropertyArrayIndex: false, propertyArrayIndex: undefined },
        ],
        [
            'SendWriteHostNPort',
            { hostKind: 'name', hostName: '0815', ipAddress: '10.0.0.1' },
            { value: { hostKind: 'name', hostName: '0815', port: 47808 } },
        ],
        [
            'SendWriteTimerStateChangeValue',
            { dataType: '7', value: '42' },
            { value: { kind: 'primitive', dataType: 7, value: '42' } },
        ],
    ])('of %s with %j', (name, form, expected) => {
        const { parameters } = build(name, form);
        expect(Object.fromEntries(Object.keys(expected).map(key => [key, parameters[key]]))).toEqual(expected);
    });

    it('reads the clock in local time, or in UTC on that page', () => {
        vi.useFakeTimers({ now: Date.UTC(2026, 8, 20, 23, 30, 5, 129) });
        vi.spyOn(Date.prototype, 'getTimezoneOffset').mockReturnValueOnce(-120);
        expect(build('SendTimeSynchronization').parameters).toMatchObject({ day: 21, weekday: 1, hour: 1 });
        expect(build('SendUTCTimeSynchronization').parameters).toMatchObject({
            year: 126,
            day: 20,
            weekday: 7,
            hour: 23,
            hundredthSecond: 12,
        });
    });

    it("sends an alarm's time stamp back as the device gave it, until the user changes it", () => {
        const fields = Commands.EventTimeStampFields({
            year: 126,
            month: 9,
            day: 16,
            weekday: 255,
            hour: 10,
            minute: 20,
            second: 0,
            hundredths: 255,
        });
        const sent = (edit: CommandForm) => build('SendAcknowledgeAlarm', { ...fields, ...edit }).parameters;
        expect(sent({ eventTimeStampDateTime: '2026-09-16T10:20' })).toMatchObject({
            eventTimeStampWeekday: 255,
            eventTimeStampHundredths: 255,
        });
        expect(sent({ eventTimeStampHundredths: '5' })).toMatchObject({ eventTimeStampWeekday: 3, eventTimeStampHundredths: 5 });
        const counted = sent({ eventTimeStampForm: 'sequenceNumber', eventTimeStampSequenceNumber: '9' });
        expect(Object.keys(counted).filter(key => /eventTimeStamp/i.test(key))).toEqual([
            'eventTimeStampForm',
            'eventTimeStampSequenceNumber',
        ]);
    });
});

it("switches a schedule's default rows to the datatype of its Schedule_Default", () => {
    const rows = [{ dataType: 4, value: '21' }, { dataType: '0' }];
    const rowsFor = (objectType: number, value: PacketNode, weekly?: PacketNode) => {
        const properties = {
            123: { PropertyIdentifier: 123, PropertyValue: weekly },
            174: { PropertyIdentifier: 174, PropertyValue: value },
        };
        return Commands.ApplyScheduleValue(
            rows,
            Commands.ScheduleValueForContext({ objectType, contextPath: 'key' }, () => properties),
        );
    };
    expect(rowsFor(17, PropertyValue('binary-value', 'present-value', 0))).toEqual([{ dataType: 9, value: '1' }, rows[1]]);
    expect(rowsFor(17, PropertyValue('schedule', 'object-name', 'Lobby'))[0]).toEqual({ dataType: 7, value: 'Lobby' });
    expect(rowsFor(2, PropertyValue('binary-value', 'present-value', 0))).toBe(rows);

    const time = { hour: 8, minute: 0, second: 0, hundredths: 0 };
    const binary = {
        daySchedule: [
            { time, value: any(0, null) },
            { time, value: any(9, 1) },
        ],
    };
    const weekly = PropertyValue('schedule', 'weekly-schedule', [{ daySchedule: [] }, binary]);
    expect(rowsFor(17, PropertyValue('schedule', 'schedule-default', any(0, null)), weekly)[0]).toEqual({
        dataType: 9,
        value: '1',
    });
});

it.each([
    [' 0x01:02-03 04 ', 4, ''],
    ['010203', 2, 'At most 2 bytes; this is 3'],
    ['01 0x02', null, 'Whole bytes of hex only (0-9, A-F, two digits a byte)'],
])('checks the hex %j', (text, max, problem) => expect(Commands.DescribeHexProblem(text, max)).toBe(problem));
