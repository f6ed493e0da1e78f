/*
 * Runs stack object structures through their whole life against a simulated site: checked, built
 * on the stack, read and written by a peer, updated and removed. Most tests start a fresh site
 * through start(), whose build helper returns a list of problems, so an empty list means that the
 * object was built whole. CheckStructure works without a stack and answers either a normalised
 * value or a sentence. The tests tie the two together: a structure that the check accepts must
 * also build without problems. Alarms and Trend Logs then need simulated time, which site.after()
 * moves on.
 */
import { describe, expect, it } from 'vitest';
import type { ScheduleStructure, StackObjectType, Structure, TrendLogStructure } from '../../../Common/Records/ObjectStructures';
import { DEVICE_INSTANCE as DEVICE, Site } from '../../../Platform/BACnetStack/Server/testing/Site';
import type { BACnetStack } from '../../contracts';
import { DEVICE_TEMPLATES } from './DeviceTemplates';
import { Apply } from './IntrinsicReporting';
import { ObjectTypeNumber, PropertyNumber } from './Names';
import { ObjectsOf } from './ObjectDatabase';
import {
    Build,
    BuildOrder,
    CheckStructure,
    CopyTrendLogRecords,
    DefaultStructure,
    IsStackObjectType,
    KeepsTrendLogRecords,
    RestoreTrendLogRecords,
    STACK_OBJECT_TYPES,
    UpdateInPlace,
} from './StackObjects';

/**
 * Object types are given by number here, as the structures store them: presentValue(2, 1) points
 * at the same object that the site's table calls '2,1'.
 */
const presentValue = (objectType: number, objectInstance: number) => ({ objectType, objectInstance, propertyIdentifier: 85 });
/**
 * Minute, second and hundredth are different and not zero, so a part that gets lost or swapped on
 * the way through the stack shows up in the comparison.
 */
const at = (hour: number, value: number | boolean | null) => ({
    time: { hour, minute: 30, second: 15, hundredthSecond: 7 },
    value,
});

/** Every kind of entry that the lists can hold. */
const LISTS: Partial<Record<StackObjectType, Record<string, unknown>>> = {
    calendar: {
        dateList: [
            { kind: 'date', date: { year: 0, month: 12, day: 25, weekday: 255 } },
            { kind: 'date', date: { year: 2026, month: 13, day: 32, weekday: 7 } },
            { kind: 'range', start: { year: 2026, month: 1, day: 2 }, end: { year: 0, month: 255, day: 255 } },
            { kind: 'weekNDay', month: 255, weekOfMonth: 6, dayOfWeek: 5 },
        ],
    },
    schedule: {
        ...DefaultStructure('schedule'),
        weekly: [[at(7, 21.5), at(19, null)], [], [], [], [], [], [at(0, -3)]],
        exceptions: [
            { period: { kind: 'calendar', instance: 1 }, priority: 1, values: [at(1, 1)] },
            { period: { kind: 'date', date: { year: 2027, month: 2, day: 3, weekday: 255 } }, priority: 2, values: [] },
            {
                period: {
                    kind: 'range',
                    start: { year: 2026, month: 3, day: 4 },
                    end: { year: 2027, month: 5, day: 6 },
                },
                priority: 16,
                values: [at(2, 0.25), at(3, null)],
            },
            { period: { kind: 'weekNDay', month: 14, weekOfMonth: 9, dayOfWeek: 1 }, priority: 4, values: [at(4, 4)] },
        ],
        effectivePeriod: { start: { year: 2026, month: 1, day: 1 }, end: null },
    },
    'notification-class': {
        ...DefaultStructure('notification-class'),
        recipients: [
            {
                validDays: '1111100',
                from: { hour: 6, minute: 5, second: 4, hundredthSecond: 3 },
                to: { hour: 23, minute: 59, second: 59, hundredthSecond: 99 },
                deviceInstance: 77,
                processIdentifier: 4294967295,
                confirmed: true,
                transitions: [true, false, true],
            },
            {
                validDays: '0000011',
                from: { hour: 0, minute: 0, second: 0, hundredthSecond: 0 },
                to: { hour: 1, minute: 0, second: 0, hundredthSecond: 0 },
                address: { networkNumber: 5, macAddress: '0A0B' },
                processIdentifier: 0,
                confirmed: false,
                transitions: [false, true, false],
            },
        ],
    },
    group: {
        members: [
            {
                objectType: 2,
                objectInstance: 1,
                properties: [{ propertyIdentifier: 85 }, { propertyIdentifier: 87, arrayIndex: 3 }],
            },
        ],
    },
};

/**
 * Gives each test its own site and stack, so objects that one test builds can't leak into another.
 * The table is keyed by 'type,instance' and then by property number; all helpers work on the one
 * device DEVICE.
 */
function start(objects: Record<string, Record<number, unknown>> = {}) {
    const site = new Site(objects);
    const stack = site.functions as BACnetStack;
    // Instance 1 is the default, and the tests below rely on it when they read, write or remove an
    // object by number.
    const build = (objectType: string, structure: unknown, instance = 1) => Build(stack, DEVICE, objectType, instance, structure);
    for (const service of [15, 26]) stack.SetServiceEnabled(DEVICE, service, true);
    // Acts as the value changing on the device. The table has to be written before UpdateValue is
    // called, so that the stack finds the new value if it reads the property in response. The
    // object must already be in the table.
    const change = (object: string, property: number, value: unknown) => {
        const [type, instance] = object.split(',').map(Number);
        site.table.table[object]![property] = value;
        stack.UpdateValue(DEVICE, type!, instance!, property);
    };
    // Reads a property's encoded form by its names. It can be undefined, which is why some callers
    // add a fallback or an assertion.
    const octets = (objectType: string, property: string, instance = 1) =>
        site.hosted.value(DEVICE, ObjectTypeNumber(objectType)!, instance, PropertyNumber(property)!);
    return { site, stack, build, change, octets };
}

type Path = readonly string[];

/** To every field, however deep. */
function pathsIn(value: unknown): Path[] {
    // Numbers, strings and null have no fields and end the recursion.
    if (typeof value !== 'object' || value === null) return [];
    // Lists a container itself as well as what it holds: { a: { b: 1 } } gives [a] and [a, b].
    // Array indexes count as keys, so each element of a list is reached too.
    return Object.entries(value).flatMap(([key, inner]) => [[key], ...pathsIn(inner).map(path => [key, ...path])]);
}

/**
 * Returns a changed copy and leaves the target alone, which lets one structure be broken in many
 * ways in turn. Only the containers along the path are copied; the branches beside it are shared.
 * An empty path returns the new value itself.
 */
function withValue(target: unknown, [key, ...rest]: Path, value: unknown): unknown {
    if (key === undefined) return value;
    const copy = (Array.isArray(target) ? [...(target as unknown[])] : { ...(target as object) }) as Record<string, unknown>;
    // Setting undefined keeps the key with an undefined value rather than deleting it.
    copy[key] = withValue(copy[key], rest, value);
    return copy;
}

describe('a saved structure', () => {
    it('comes back from the stack as it was, once a peer has written the list that it reads', () => {
        const { site, stack, build, octets } = start({ '2,1': { 85: 1 } });
        const heard = new Map<number, unknown>();
        // Keeps what the stack decodes from a peer's write, by property number. The first three
        // arguments of the callback are skipped, and a later write to the same property would
        // replace the earlier one.
        stack.RegisterCallbackListChanged((...[, , , property, elements]: unknown[]) => heard.set(Number(property), elements));
        const lists = [
            ['calendar', 'date-list', 'dateList'],
            ['schedule', 'weekly-schedule', 'weekly'],
            ['schedule', 'exception-schedule', 'exceptions'],
            ['schedule', 'effective-period', 'effectivePeriod'],
            ['notification-class', 'recipient-list', 'recipients'],
            ['group', 'list-of-group-members', 'members'],
        ] as const;
        // Everything is built before anything is written. The entries come in the order of LISTS,
        // so calendar 1 exists before the schedule whose exception names it.
        for (const [objectType, structure] of Object.entries(LISTS)) expect(build(objectType, structure)).toEqual([]);
        for (const [objectType, property, field] of lists) {
            const propertyIdentifier = PropertyNumber(property)!;
            const objectIdentifier = { type: ObjectTypeNumber(objectType)!, instance: 1 };
            // The peer writes back exactly the octets that it read. The structure therefore passes
            // through the encoder when it is read and through the decoder when it is written, and
            // any loss in either shows below.
            const propertyValue = octets(objectType, property)!;
            expect(site.ask('writeProperty', { objectIdentifier, propertyIdentifier, propertyValue })).toBe('SimpleAck');
            const saved = LISTS[objectType]![field];
            // An effective period is one value and not a list, so the callback delivers it as a
            // list with a single element.
            expect(heard.get(propertyIdentifier), property).toEqual(field === 'effectivePeriod' ? [saved] : saved);
        }
    });

    it('builds whole for every type and every template, and passes its own check unchanged', () => {
        // One table for each device template, and one more in which each stack object type has an
        // instance 1 with its default structure.
        const tables = [
            ...DEVICE_TEMPLATES.map(({ objects }) => objects({ brindorInstance: 5 })),
            Object.fromEntries(
                STACK_OBJECT_TYPES.map(type => [type, { 1: { BrindorOptions: { Structure: DefaultStructure(type) } } }]),
            ),
        ];
        for (const table of tables) {
            const { site, build } = start();
            for (const { objectType, instance, entry } of ObjectsOf(table)) {
                // Templates also hold plain objects, which have no structure to build.
                if (!IsStackObjectType(objectType)) continue;
                const structure = entry.BrindorOptions?.Structure;
                // Equality with the input shows more than acceptance: the check would otherwise
                // rewrite shipped structures when they are first saved.
                expect(CheckStructure(objectType, structure), objectType).toEqual({ ok: true, value: structure });
                expect(build(objectType, structure, Number(instance)), objectType).toEqual([]);
            }
            // Looked at once for each table, after all its objects, so that anything logged by any
            // of the builds fails the test.
            expect(site.device.log).toEqual([]);
        }
    });

    it('that a user has broken in the file costs that object its lists and nothing else', () => {
        const { build, octets } = start();
        // One day with an entry and five empty ones make six, where a week needs seven.
        const weekly = [[at(8, 1)], ...new Array<never[]>(5).fill([])];
        expect(build('schedule', { ...DefaultStructure('schedule'), weekly })).toHaveLength(1);
        expect(build('calendar', 'text')).toHaveLength(1);
        // The calendar itself is still there and answers with an empty list, although its
        // structure was only a text.
        expect(octets('calendar', 'date-list')).toHaveLength(0);
        // A type that isn't built from a structure is passed over without a problem.
        expect(build('analog-value', {})).toEqual([]);
    });

    it('with any one field broken is refused with a sentence or still builds whole', () => {
        // Settings for algorithms other than the default one. They are merged into each enrollment
        // below so that pathsIn finds their fields and each of them gets broken too.
        const settings = {
            floatingLimit: { setpoint: presentValue(2, 1), lowDiffLimit: 5, highDiffLimit: 5, deadband: 0 },
            unsignedRange: { lowLimit: 1, highLimit: 50 },
            changeOfValue: { criteria: 'increment', increment: 5, bitmask: [true] },
            changeOfStatusFlags: { selectedFlags: [true] },
        };
        const algorithms = ['out-of-range', 'floating-limit', 'unsigned-range', 'change-of-value', 'change-of-status-flags'];
        // Each type appears once, with its filled lists where LISTS has them, since an empty
        // default list would offer no inner fields to break. The enrollment then follows once more
        // for each algorithm.
        const structures: [string, unknown][] = [
            ...STACK_OBJECT_TYPES.map((type): [string, unknown] => [
                type,
                LISTS[type as StackObjectType] ?? DefaultStructure(type),
            ]),
            ...algorithms.map((algorithm): [string, unknown] => {
                // The later key wins, so this points at property 111 instead of 85;
                // change-of-status-flags accepts nothing else.
                const monitored = { ...presentValue(2, 1), propertyIdentifier: 111 };
                return ['event-enrollment', { ...DefaultStructure('event-enrollment'), ...settings, algorithm, monitored }];
            }),
        ];
        // Wrong types, empty values and numbers at the edges: 2154 is the last year allowed,
        // 4194303 the highest 22-bit instance, 4294967295 the highest 32-bit unsigned, and 1e39 is
        // too large for a single-precision REAL.
        const broken = [undefined, null, '', 'text', '7', true, [], {}, -1, 0, 15, 255, 2154, 4194303, 4294967295, 0.5, 1e39];
        const { stack, build } = start();
        for (const [objectType, structure] of structures) {
            for (const path of pathsIn(structure)) {
                for (const value of broken) {
                    const changed = withValue(structure, path, value);
                    const { ok } = CheckStructure(objectType, changed);
                    // The build is given the raw structure even when the check has refused it,
                    // because a broken file can reach the stack without passing through the
                    // editor.
                    const problems = build(objectType, changed);
                    // What the check accepts has to build with no problems. The soft expectation
                    // notes a failure with its path and value and carries on, so one run shows all
                    // the combinations that disagree.
                    if (ok !== (problems.length === 0)) expect.soft(problems, `${path.join('.')}: ${String(value)}`).toEqual([]);
                    // Each combination reuses instance 1, so the object has to go before the next
                    // build.
                    stack.RemoveObject(DEVICE, ObjectTypeNumber(objectType)!, 1);
                }
            }
        }
    });

    // Calendars come before the schedules that can name them, and notification classes before
    // event enrollments. Plain objects go first because the others may refer to them, and they
    // keep their order on file; the group comes last, as its members may be any of the rest.
    it('is built after what it names, whatever the order on file', () => {
        expect(
            BuildOrder(['schedule', 'group', 'analog-value', 'calendar', 'notification-class', 'event-enrollment', 'file']),
        ).toEqual(['analog-value', 'file', 'calendar', 'notification-class', 'schedule', 'event-enrollment', 'group']);
    });
});

describe('alarms', () => {
    // The extra fields are spread last, so a case can replace the monitored property as well as
    // the algorithm.
    const enrollment = (more: object) => ({ ...DefaultStructure('event-enrollment'), monitored: presentValue(2, 1), ...more });
    const flags = { objectType: 2, objectInstance: 1, propertyIdentifier: 111 };
    const settings = {
        floatingLimit: { setpoint: presentValue(2, 2), lowDiffLimit: 5, highDiffLimit: 5, deadband: 0 },
        unsignedRange: { lowLimit: 1, highLimit: 50 },
        changeOfValue: { criteria: 'increment', increment: 5, bitmask: [false] },
        changeOfStatusFlags: { selectedFlags: [false, true, false, false] },
    };

    // Each row has the algorithm, its settings, the object that changes and the new value. The
    // values start at 10, so 200 is above the unsigned range of 1 to 50, outside the setpoint 10
    // plus or minus 5, and more than the increment of 5 away. For the flags, '0100' raises the one
    // bit that selectedFlags picks.
    it.each([
        ['out-of-range', {}, [2, 1], 200],
        ['floating-limit', settings, [2, 1], 200],
        ['unsigned-range', settings, [48, 1], 200],
        ['change-of-value', settings, [2, 1], 200],
        ['change-of-state', {}, [5, 1], 1],
        ['change-of-status-flags', { ...settings, monitored: flags }, [2, 1], '0100'],
    ])('%s goes out with the first change after the build', (algorithm, more, [type, instance], value) => {
        const { site, build, change } = start({
            '2,1': { 85: 10, 103: 0, 111: '0000' },
            '2,2': { 85: 10 },
            '48,1': { 85: 10, 103: 0 },
            '5,1': { 85: 0, 103: 0 },
        });
        const monitored = algorithm === 'change-of-status-flags' ? flags : presentValue(type!, instance!);
        const structure = enrollment({ algorithm, ...more, monitored });
        // The recipient is valid on all days, from midnight to the last hundredth, and for all
        // three transitions, so no filter of the class can hold the notification back. It has to
        // stand before the enrollment is built.
        build(
            'notification-class',
            {
                ...DefaultStructure('notification-class'),
                recipients: [
                    {
                        validDays: '1111111',
                        from: { hour: 0, minute: 0 },
                        to: { hour: 23, minute: 59, second: 59, hundredthSecond: 99 },
                        address: { networkNumber: 0, macAddress: 'C0000202BAC0' },
                        processIdentifier: 9,
                        confirmed: false,
                        transitions: [true, true, true],
                    },
                ],
            },
            0,
        );
        expect(build('event-enrollment', structure)).toEqual([]);
        // Time passes with nothing sent, which shows that the build alone raises no event and that
        // the message below comes from the change.
        expect(site.after(2)).toBe('');
        change(`${type},${instance}`, monitored.propertyIdentifier, value);
        // The message is the unconfirmed kind because the recipient has confirmed set to false.
        expect(site.after(2)).toMatch(/^UnconfirmedRequest UnconfirmedEventNotification/);
    });

    it('of a value object are set, and switched off again', () => {
        const { site, stack, octets } = start({ '2,1': { 85: 10, 103: 0 } });
        const setting = {
            notificationClass: 1,
            notifyType: 'event',
            eventEnable: [true, false, true],
            timeDelay: 0,
            timeDelayNormal: null,
            outOfRange: { lowLimit: 20, highLimit: 30, deadband: 1, enableLowLimit: true, enableHighLimit: false },
        };
        // Event_State is a small enumerated value, so the last octet of its encoding is the state
        // itself.
        const state = () => [...(octets('analog-value', 'event-state') ?? [])].at(-1);
        // The value 10 is below the low limit of 20, which is enabled, so with no time delay the
        // object goes to its low-limit state as soon as time moves on.
        expect(Apply(stack, DEVICE, 2, 'analog-value', 1, setting)).toEqual([]);
        site.after(1);
        const LOW_LIMIT = 4;
        expect(state()).toBe(LOW_LIMIT);
        // Settings that can't be read give one problem and leave the alarm as it was; only null
        // switches it off.
        expect(Apply(stack, DEVICE, 2, 'analog-value', 1, { ...setting, outOfRange: 'none' })).toHaveLength(1);
        expect(state()).toBe(LOW_LIMIT);
        expect(Apply(stack, DEVICE, 2, 'analog-value', 1, null)).toEqual([]);
        expect(state()).not.toBe(LOW_LIMIT);
        // For an object that doesn't exist, the problem names the stack call that failed.
        expect(Apply(stack, DEVICE, 2, 'analog-value', 99, setting)).toContain('SetAlarmsAndEventsForObjectEnabled');
    });
});

describe('a Trend Log that changes', () => {
    // The interval of one second matches the steps of site.after(1) below, so each step leaves
    // time for a record.
    const log: TrendLogStructure = { ...DefaultStructure('trend-log'), logged: presentValue(2, 1), logIntervalSeconds: 1 };

    it('keeps its newest records in a smaller buffer, and all of them where only its settings change', () => {
        const { site, stack, build, change } = start({ '2,1': { 85: 10, 111: '0000' } });
        build('trend-log', log);
        // Each value gets its own second, so the records differ and a wrong selection or order
        // would be noticed later.
        for (let value = 0; value < 8; value++) {
            change('2,1', 85, value);
            site.after(1);
        }
        const records = CopyTrendLogRecords(stack, DEVICE, 1);
        // A lower bound only, since the log may hold more records than the eight values written
        // here.
        expect(records.length).toBeGreaterThanOrEqual(8);
        const slower = { ...log, logIntervalSeconds: 60, stopWhenFull: true };
        // An empty list means that the change was made in place without problems. The records have
        // to be the same afterwards, although both the interval and the stop rule have changed.
        expect(UpdateInPlace(stack, DEVICE, 'trend-log', 1, log, slower)).toEqual([]);
        expect(CopyTrendLogRecords(stack, DEVICE, 1)).toEqual(records);

        // Removing the object takes its buffer with it, so the records must have been copied
        // before this point.
        stack.RemoveObject(DEVICE, 20, 1);
        build('trend-log', { ...slower, bufferSize: 5 });
        // The answer is the number of records put back: of the eight or more that were copied,
        // five fit the new buffer.
        expect(RestoreTrendLogRecords(stack, DEVICE, 1, records, 5)).toBe(5);
        // Compares the ends of both lists, which shows that the newest records were kept and that
        // their order is unchanged.
        expect(CopyTrendLogRecords(stack, DEVICE, 1).slice(-5)).toEqual(records.slice(-5));
    });

    // The three ways a Trend Log can take a change, from cheapest to most costly. A new buffer
    // size needs a rebuild but the records still belong to it; with another logged property they
    // would describe something else.
    it.each([
        ['settings', { enable: false }, 'in place'],
        ['buffer', { bufferSize: 7 }, 'keeps records'],
        ['logged property', { logged: presentValue(2, 2), bufferSize: 7 }, 'starts over'],
    ])('%s', (_what, more, road) => {
        const { stack, build } = start();
        build('trend-log', log);
        const after: Structure = { ...log, ...more };
        // UpdateInPlace answers null when the object has to be rebuilt, and a list of problems
        // otherwise. Only null counts as a refusal here, because an empty list is a success.
        const isInPlace = UpdateInPlace(stack, DEVICE, 'trend-log', 1, log, after) !== null;
        expect(isInPlace ? 'in place' : KeepsTrendLogRecords('trend-log', log, after) ? 'keeps records' : 'starts over').toBe(
            road,
        );
        // With no earlier structure there are no records to carry over.
        expect(KeepsTrendLogRecords('trend-log', undefined, after)).toBe(false);
    });
});

describe('the check of structures', () => {
    // Fields are typed as unknown so that the cases can put in values that the real type would
    // forbid.
    const schedule = (more: Partial<Record<keyof ScheduleStructure, unknown>>) => ({ ...DefaultStructure('schedule'), ...more });
    const date = (year: unknown, month: unknown, day: unknown) => ({ dateList: [{ kind: 'date', date: { year, month, day } }] });
    const range = (start: number[], end: number[]) => {
        // Written without a weekday, as the ends of a range have only year, month and day.
        const [from, to] = [start, end].map(([year, month, day]) => ({ year, month, day }));
        return { dateList: [{ kind: 'range', start: from, end: to }] };
    };
    // The first of the seven lists is Monday, which the sentences use as a name: an error in its
    // first entry begins with 'Monday 1'.
    const monday = (...values: unknown[]) => schedule({ weekly: [values, [], [], [], [], [], []] });
    const enrollment = (algorithm: string, more: object) => ({ ...DefaultStructure('event-enrollment'), algorithm, ...more });
    const member = (objectType: number, property: object) => ({
        members: [{ objectType, objectInstance: 0, properties: [property] }],
    });

    // A row with null must be accepted, any other must be refused with a sentence that matches.
    // Several sit just past a limit: year 1899 where 1900 is the first, 65 times where 64 fit,
    // 65537 octets where 65536 do. Empty text is accepted for a date's year and for a scheduled
    // value, but not for a priority.
    it.each<[string, unknown, RegExp | null]>([
        ['calendar', date('', 12, 25), null],
        ['calendar', date(1899, 1, 1), /^Date 1: the year must be a whole number from 1900 to 2154 \(or 0\)\.$/],
        ['calendar', date(0, 0, 1), /the month must be a whole number from 1 to 14 \(or 255\)\.$/],
        ['calendar', range([2026, 1, 1], [0, 255, 255]), null],
        ['calendar', range([2026, 13, 1], [0, 255, 255]), /can't use month or day patterns\.$/],
        ['schedule', monday({ time: { hour: 7, minute: 30 }, value: '' }), null],
        ['schedule', monday({ time: { minute: 30 }, value: 1 }), /^Monday 1: the hour must be/],
        ['schedule', monday(...new Array<object>(65).fill(at(1, 1))), /^Monday is a list of up to 64 times\.$/],
        ['schedule', schedule({ default: null }), /^Schedule_Default needs a value\.$/],
        ['schedule', schedule({ valueType: 'unsigned', default: -1 }), /whole number from 0 to 4294967295\.$/],
        ['schedule', schedule({ references: [presentValue(2, 9)] }), /^Reference 1: that object isn't on this device\.$/],
        ['life-safety-point', { acceptedModes: [15] }, /^Accepted_Modes are BACnetLifeSafetyMode values, 0 to 14\.$/],
        ['group', member(11, { propertyIdentifier: 85 }), /^Member 1: a Group can't read another Group's Present_Value\.$/],
        ['group', member(11, { propertyIdentifier: 53 }), null],
        ['group', member(0, { propertyIdentifier: 'present-value' }), /^Member 1: the property must be a whole number/],
        ['group', member(0, { arrayIndex: 4294967295 }), /^Member 1: the array index must be/],
        ['file', { readOnly: false, content: 'no base64!' }, /must be base64\.$/],
        ['file', { readOnly: false, content: Buffer.alloc(65537).toString('base64') }, /at most 65536 octets\.$/],
        ['trend-log', { ...DefaultStructure('trend-log'), bufferSize: 10001 }, /^Buffer_Size must be/],
        ['event-enrollment', enrollment('out-of-range', { timeDelay: ' ' }), /^Time_Delay must be a whole number/],
        ['event-enrollment', enrollment('out-of-range', { timeDelay: '10.000' }), /^Time_Delay must be a whole number/],
        ['event-enrollment', enrollment('out-of-range', { timeDelay: null }), /^Time_Delay must be a whole number/],
        [
            'notification-class',
            { ...DefaultStructure('notification-class'), priority: ['', 1, 1] },
            /^The to-offnormal priority must be/,
        ],
        ['event-enrollment', enrollment('floating-limit', { floatingLimit: {} }), /^The setpoint object's type must be/],
        ['event-enrollment', enrollment('unsigned-range', { unsignedRange: { lowLimit: 5, highLimit: 5 } }), /must be below/],
        ['event-enrollment', enrollment('change-of-value', { changeOfValue: { bitmask: [] } }), /^The bitmask has 1 to 32 bits/],
        ['event-enrollment', enrollment('change-of-status-flags', {}), /watches Status_Flags \(property 111\)\.$/],
    ])('%s %j', (objectType, raw, sentence) => {
        // Only instance 0 exists for the checks, so the reference to instance 9 is refused while
        // the group members, which use 0, get as far as the check of their property.
        const objectExists = (type: number, instance: number) => instance === 0 && type !== 6;
        const checked = CheckStructure(objectType, raw, { objectExists });
        if (!sentence) {
            expect(checked.ok).toBe(true);
            // The normalised value has to pass again and come out the same, or saving an object
            // twice would change it.
            if (checked.ok) expect(CheckStructure(objectType, checked.value)).toEqual(checked);
        } else expect(checked).toMatchObject({ ok: false, error: expect.stringMatching(sentence) as string });
    });

    // Normalising gives one form for the same content, however it was entered, so that later
    // comparisons see real changes only.
    it('sorts times and modes, and drops the settings of another algorithm', () => {
        // The entry for 17 is given before the one for 8 and comes out after it, and the text
        // '1.5' becomes the number 1.5.
        const checked = CheckStructure('schedule', monday(at(17, 2), at(8, '1.5' as never)));
        expect(checked.ok && checked.value.weekly[0]).toEqual([at(8, 1.5), at(17, 2)]);
        // Text becomes a number, the repeated 1 is dropped and the rest is sorted: [1, 0, 1, '3']
        // gives [0, 1, 3].
        const modes = CheckStructure('life-safety-point', { acceptedModes: [1, 0, 1, '3'] });
        expect(modes).toEqual({ ok: true, value: { acceptedModes: [0, 1, 3] } });
        // The floating limit is incomplete, yet it causes no refusal: with out-of-range chosen it
        // is dropped unread, and what remains equals the default structure, which uses that same
        // algorithm.
        const settings = enrollment('out-of-range', { floatingLimit: { lowDiffLimit: 1 } });
        expect(CheckStructure('event-enrollment', settings)).toEqual({ ok: true, value: DefaultStructure('event-enrollment') });
    });
});
