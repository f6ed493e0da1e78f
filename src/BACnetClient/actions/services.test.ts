/*
 * Runs many client actions on an ActionBench and checks what reaches the link. The table covers
 * requests that must be refused before anything is sent or recorded, each with a part of the
 * reason the user should read. The tests after it cover requests that do go out: their time
 * stamps, the clock value they carry, and a table sent after an earlier one failed. Every test
 * builds its own bench, so no sent message or recorded task carries over from one to the next.
 */
import { expect, it } from 'vitest';
import type { ActionContext } from '../contracts';
import type { Case } from './testing/ActionBench';
import { ActionBench, FaultsOf } from './testing/ActionBench';
import { everyone, property } from './testing/PropertyCases';
import { acknowledgment, audit, cov, event, file, lifeSafety, monitored } from './testing/ServiceCases';
import { outOfRange, query, references, valueRow } from './testing/ServiceCases';

/**
 * Two digits make an octet, so hex(1024) is 2048 characters long, and the sizes in the table count
 * octets, not characters.
 */
const hex = (octets: number) => '00'.repeat(octets);
/**
 * Requests to this key meet a limit of 480 octets, where those without it meet 1476. A file write
 * of 1024 octets is therefore too long here, though it is under the 1400 that the action itself
 * allows.
 */
const mstp = { networkKey: '/MSTP/7/0//7' };
/**
 * A valid pair of address and mask, so a case that spoils one of them is refused for that one.
 */
const peer = { ipAddress: '10.20.0.5', broadcastMask: '255.255.255.255' };

// A row is an action, its parameters and a part of the expected reason. Many rows spread a valid
// fixture and spoil one field, so the reason has to name that field; a new row should do the same,
// or an earlier check may refuse it first. Sizes add up over a whole message: two records of 800
// octets pass 1476 together though neither does alone, and 300 network numbers of two octets make
// 600.
it.each<Case>([
    // What is left empty never counts as 0.
    ['SendReinitializeDevice', {}, 'Missing required parameter: reinitializedStateOfDevice.'],
    ['SendReinitializeDevice', { reinitializedStateOfDevice: '' }, 'parameter: reinitializedStateOfDevice=.'],
    ['SendSubscribeCOV', {}, 'Missing required parameters: monitoredObjectType or monitoredObjectInstance.'],
    ['SendCancelSubscribeCOV', { ...monitored, monitoredObjectInstance: '' }, 'parameter: monitoredObjectInstance=.'],
    ['SendCreateObjectByType', { objectType: ' ' }, 'Invalid objectType: objectType must be an integer in range 0..65535'],
    ['SendCreateObjectByIdentifier', { ...property, objectInstance: '' }, 'objectInstance must be an integer in range'],
    ['SendCreateObjectByType', { objectType: 1024 }, 'Invalid SendCreateObjectByType parameter: objectType=1024.'],
    ['SendCreateObjectByIdentifier', { ...property, objectInstance: 4194304 }, 'parameter: objectInstance=4194304.'],
    ['SendAtomicWriteFile', file, 'fileDataHex must be whole bytes of hex, at most 1400 bytes.'],
    ['SendInitializeRoutingTable', { entries: [{ dnet: 5, portId: ' ' }] }, 'entries row 1 port ID: " " is not 0 to 255.'],
    [
        'AddBroadcastDistributionTableEntry',
        { ...peer, ipAddress: '192.168.1.' },
        'Invalid AddBDTEntry IP address or broadcast mask.',
    ],
    [
        'SendWriteBroadcastDistributionTable',
        { entries: [{ address: '10.20.0.5', mask: 24 }] },
        'entries row 1 mask: "24" is not a mask such as 255.255.255.255',
    ],
    [
        'SendWriteBroadcastDistributionTable',
        { entries: [{ address: '10.20.0.5', mask: '255.255.225.0' }] },
        'entries row 1 mask: "255.255.225.0" is not a mask',
    ],
    [
        'SetMaxActiveCOVSubscriptions',
        { deviceInstance: 1, maxNumberOfSubscriptions: '' },
        'Invalid SetMaxActiveCOVSubscriptions param',
    ],

    // What doesn't fit one message.
    ['SendConfirmedTextMessage', { message: 'a'.repeat(1470) }, 'The ConfirmedTextMessage request would be 1486 octets'],
    ['SendUnconfirmedPrivateTransfer', { vendorId: 1, serviceNumber: 1, serviceParametersHex: hex(2000) }, 'more than the 1476'],
    ['SendAtomicWriteFile', { ...file, ...mstp, fileDataHex: hex(1024) }, 'more than the 480'],
    ['SendAtomicWriteFile', { ...file, fileAccessMethod: 1, recordsHex: `${hex(800)}\n${hex(800)}` }, 'more than the 1476'],
    ['SendRawNetworkMessage', { messageType: 128, messageDataHex: hex(1497) }, 'The raw network layer message would be 1497'],
    ['SendRouterBusyToNetwork', { ...mstp, networks: Array(300).fill(5) }, 'would be 600 octets, more than the 480'],

    [
        'SendSubscribeCOVPropertyMultiple',
        { ...references, lifetime: 60, maxNotificationDelay: 60 },
        'must be less than lifetime.',
    ],
    ['SendUnconfirmedCOVNotification', { ...cov, broadcast: true }, 'must have subscriber process identifier 0 (135-2024 13.1).'],
    ['SendConfirmedCOVNotificationMultiple', { ...cov, notifications: [valueRow('1'), null] }, 'row 2: not a row object.'],
    [
        'SendConfirmedCOVNotificationMultiple',
        { ...cov, notifications: [valueRow('1'), valueRow('1', 6), valueRow('warm')] },
        'parameter: Notifications for object 2:5 row 2: Real must be',
    ],
    ['SendUnsubscribedUnconfirmedCOVNotification', { ...cov, ...property }, "comes from the Brindor's own simulated device"],
    ['SendConfirmedEventNotification', { ...event, fromState: undefined }, 'parameter: fromState=undefined.'],
    [
        'SendConfirmedEventNotification',
        { ...event, eventValuesKind: 'ChangeOfState' },
        'must be none, changeOfState or outOfRange.',
    ],
    ['SendUnconfirmedEventNotification', { ...event, ...outOfRange, deadband: ' ' }, 'parameter: deadband must be a number.'],
    ['SendAuditLogQuery', { ...query, queryBy: 'device' }, 'queryBy=device (expected target or source).'],
    ['SendAcknowledgeAlarm', { ...acknowledgment, eventTimeStampForm: 'Time' }, 'parameter: eventTimeStampForm=Time.'],
    ['SendAcknowledgeAlarm', { ...acknowledgment, timeOfAcknowledgmentYear: 2026 }, 'timeOfAcknowledgmentYear=2026.'],
    [
        'SendGetEnrollmentSummary',
        { acknowledgmentFilter: 0, usePriorityFilter: true, minPriority: '10', maxPriority: '9' },
        'minPriority is greater than maxPriority.',
    ],
    ['SendLifeSafetyOperation', { ...lifeSafety, requestOperation: 10 }, 'requestOperation 10 is in the reserved range 10..63.'],
    ['SendLifeSafetyOperation', { ...lifeSafety, requestingSource: '' }, 'requestingSource must be 1 to 255 bytes of text.'],
    ['SendAddListElement', { ...property, elementShape: 'real' }, 'Invalid SendAddListElement parameter: elementShape=real.'],
    ['SendRemoveListElement', { ...property, elements: [] }, 'Invalid SendRemoveListElement elements: Elements must have'],
    [
        'SendAtomicWriteFile',
        { ...file, fileAccessMethod: 2, fileDataHex: '' },
        'fileAccessMethod must be 0 (stream) or 1 (record).',
    ],
    [
        'SendAtomicWriteFile',
        { ...file, fileAccessMethod: 1, recordsHex: '00\n\n0' },
        "recordsHex line 2 isn't whole bytes of hex.",
    ],
    [
        'SendReinitializeDevice',
        { reinitializedStateOfDevice: 1, password: 1234 },
        'Invalid SendReinitializeDevice password parameter.',
    ],
    ['SendRawUnconfirmedRequest', { serviceChoice: 8, npduPriority: 'Urgent' }, 'npduPriority=Urgent (expected normal'],
    ['SendRouterAvailableToNetwork', { networks: '5 65535' }, 'networks: "65535" is not a network number (1 to 65534).'],
    ['SendRouterBusyToNetwork', { networks: '5 1.000' }, 'networks: "1.000" is not a network number (1 to 65534).'],
    ['SendInitializeRoutingTable', { entries: [] }, 'with none the message is a query'],
    ['SendEstablishConnectionToNetwork', { dnet: 0, terminationTime: 0 }, 'dnet must be 1 to 65534.'],
    ['SendWhatIsNetworkNumber', everyone, 'What-Is-Network-Number is never routed'],
    ['SendNetworkNumberIs', { networkNumber: 5, networkNumberQuality: 1 }, 'only while the Brindor acts as a router'],
    [
        'SendWriteBroadcastDistributionTable',
        { entries: [{ address: '10.0.0.1' }, { address: '10.0.0.2:0' }] },
        'row 2 address: "10.0.0.2:0"',
    ],
    ['SendDeleteForeignDeviceTableEntry', { ...mstp, foreignDeviceAddress: '10.0.0.1' }, "goes to a BBMD's IP address"],
    [
        'DeleteBroadcastDistributionTableEntry',
        { entryIndex: 0, confirmDelete: 'true' },
        'DeleteBDTEntry requires confirmDelete=true.',
    ],
    ['GetForeignDeviceTableEntry', { entryIndex: ' 7 ' }, 'GetFDTEntry failed for entryIndex=7.'],
])('%s refuses case %# and sends nothing', (name, parameters, words = '') => {
    const bench = new ActionBench();
    // The reason is matched by a part of it, so wording around that part may change without
    // breaking a row.
    expect(bench.run(name, parameters)).toMatchObject({ ok: false, reason: expect.stringContaining(words) });
    // Both lists matter: a message on the link would have reached a device, and a recorded task
    // would stand for a request that was never made.
    expect([bench.link.sent, bench.recorded]).toEqual([[], []]);
});

// One case has a stamp with month 13 and the other has none. Both must show the full local date
// and time, so a bad stamp is replaced as a whole and not just in its bad field.
it('stamps a notification with the local time when its own stamp is missing or bad', () => {
    // Months count from 0 here, so 8 is September. The 999 milliseconds tell cutting from
    // rounding: cut they are 99 hundredths, while rounding would give 100, which is no valid
    // hundredth.
    const sunday = new Date(2026, 8, 20, 12, 0, 0, 999);
    // The fixed clock makes the expected stamp independent of when the test runs. The cast is
    // needed because `now` is the one member given.
    const bench = new ActionBench({ clock: { now: () => sunday.getTime() } as ActionContext['clock'] });
    const shown = ['September 20, 2026', 'Sunday', '12:00:00.99'];
    const cases: Case[] = [
        ['SendConfirmedEventNotification', { ...event, timeStamp: { ...event.timeStamp, month: 13 } }, ...shown],
        ['SendUnconfirmedAuditNotification', { ...audit, timeStamp: undefined }, ...shown],
    ];
    for (const [name, parameters] of cases) bench.run(name, parameters);
    // Judgements are paired with cases by position, so the cases must be run in the order of the
    // list. Two empty lists mean that two messages were judged and neither had a fault.
    expect(bench.judged().map((judgement, at) => FaultsOf(cases[at]!, judgement))).toEqual([[], []]);
});

// The clock was read at 29 seconds and the request goes out at 60, so 31 seconds are added to
// 23:59:30.20. That gives 00:00:01.20 on the next day and carries through minute, hour, day, month
// and year at once.
it('sets a clock to the time of sending, however long the request has waited since the clock was read', () => {
    const bench = new ActionBench({ clock: { now: () => 60_000 } as ActionContext['clock'] });
    // The year counts from 1900, so 126 is 2026. The weekday given belongs to December 31 and no
    // longer fits the day that is sent.
    const [day, time] = [
        { year: 126, month: 12, day: 31, weekday: 4 },
        { hour: 23, minute: 59, second: 30, hundredthSecond: 20 },
    ];
    // The texts after the parameters are what the sent message must show, here the moved date and
    // time and not the ones passed in.
    const sent: Case = ['SendTimeSynchronization', { ...day, ...time, clockReadAt: 29_000 }, 'January 1, 2027', '00:00:01.20'];
    bench.run(sent[0], sent[1]);
    expect(bench.judged().map(judgement => FaultsOf(sent, judgement))).toEqual([[]]);
});

// Guards against state that outlives a failed send: entries of the first table must not turn up in
// the second.
it('leaves no entry of a table that could not be sent for the next one', () => {
    const bench = new ActionBench();
    // Returns just whether the run succeeded, since the reason doesn't matter here.
    const write = (address: string) => bench.run('SendWriteBroadcastDistributionTable', { entries: [{ address }] }).ok;
    // The entry itself is valid, so the first write fails because of the link and not at a check
    // of its parameters.
    bench.link.isDown = true;
    expect(write('10.0.0.1')).toBe(false);
    bench.link.isDown = false;
    expect(write('10.0.0.2')).toBe(true);
    expect(bench.link.sent.map(({ octets }) => octets.toString('hex'))).toEqual(['8101000e0a000002bac0ffffffff']);
});
