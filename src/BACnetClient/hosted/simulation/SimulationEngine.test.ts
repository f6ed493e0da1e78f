/*
 * Tests the algorithms, the check and whole device templates against a clock that the tests
 * supply. Simulations are made by CheckSimulation, so the expected numbers rest on the default
 * parameters too. Single algorithms run through Preview, or through Next with a state that the
 * test keeps between calls. The scenarios use play, which steps all simulated objects of a
 * template second by second and writes the values back, so that objects can read each other.
 */
import { describe, expect, it } from 'vitest';
import type { FollowSource, Simulation } from '../../../Common/Records/Simulations';
import { FindDeviceTemplate } from '../objects/DeviceTemplates';
import { ObjectsOf, type ObjectDatabase, type ObjectEntry } from '../objects/ObjectDatabase';
import { EffectivePresentValue } from '../objects/ObjectState';
import {
    ALGORITHMS,
    CheckSimulation,
    Initial,
    Next,
    Preview,
    Shape,
    TargetProperty,
    type NextContext,
    type SimulationState,
} from './SimulationEngine';

const from = (objectInstance: number, objectType = 'analog-value') => ({ objectType, objectInstance });

/**
 * Throws on a refused record, so a mistake in a test's setup shows the check's own message instead
 * of a wrong value later.
 */
function checked(algorithm: string, parameters: object = {}, objectType = 'analog-value'): Simulation {
    const result = CheckSimulation(objectType, { algorithm, parameters });
    if (!result.ok) throw new Error(result.error);
    return result.value;
}

/**
 * One value for each second from 0. What is left in rest, such as lookup or random, goes to the
 * context that the algorithm sees.
 */
function values(simulation: Simulation, { count = 10, objectType = 'analog-value', properties = {}, ...rest }: Play = {}) {
    return Preview(simulation, { objectType, properties, ...rest }, count);
}
type Play = Partial<NextContext> & { count?: number };

describe('the algorithms', () => {
    // Gives the ramp limits of 1 and 3 although its own are wider. The start of 0 shows as 1, and
    // so does the next step, which is really 1; hence the two 1s.
    const threeStates = { objectType: 'multi-state-value', properties: { 'number-of-states': 3 } };
    const five = { lookup: () => 5 };

    // A wrap from 100 lands on 0, while a bounce mirrors: 90 + 30 = 120 becomes 2 * 100 - 120 =
    // 80. A step of 300 overshoots even after mirroring: 300 gives -100, then -400 gives 400, then
    // 700 gives -500. The random 0.75 moves the walk by (2 * 0.75 - 1) * 2 = 1. The accumulator's
    // span is 9 - 0 + 1 = 10, so a total of 10 shows 0. In the control loop the error stays 2 and
    // the integral adds 0.2 a second.
    it.each<[string, Simulation, Play, (number | null)[]]>([
        ['sine', checked('sine'), {}, [50, 55.2264, 60.3956, 65.4508, 70.3368, 75]],
        ['square', checked('square', { onSeconds: 2, offSeconds: 1 }), {}, [1, 1, 0, 1, 1, 0]],
        [
            'sequence that ends',
            checked('sequence', {
                steps: [
                    { value: 4, seconds: 2 },
                    { value: 7, seconds: 1 },
                ],
                repeat: false,
            }),
            {},
            [4, 4, 7, 7, 7, 7],
        ],
        ['ramp that wraps', checked('ramp', { start: 98 }), {}, [98, 99, 100, 0, 1]],
        [
            'ramp that bounces',
            checked('ramp', { step: 30, atLimit: 'bounce' }),
            {},
            [0, 30, 60, 90, 80, 50, 20, 10, 40, 70, 100, 70],
        ],
        ['ramp beyond its span', checked('ramp', { step: 300, atLimit: 'bounce' }), {}, [0, -100, 400, -500]],
        ['ramp without a lower limit', checked('ramp', { start: 99, min: null }), {}, [99, 100, 101, 102]],
        ['ramp through the states', checked('ramp', {}, 'multi-state-value'), threeStates, [1, 1, 2, 3, 1, 2, 3]],
        ['random walk', checked('random-walk', { start: 99, step: 2 }), { random: () => 0.75 }, [99, 100, 100]],
        ['rate', checked('totalize', { source: from(1) }), five, [0, 5, 10, 15]],
        [
            'rate that rolls over',
            checked('totalize', { source: from(1), start: 0, max: 9 }, 'accumulator'),
            { ...five, objectType: 'accumulator' },
            [0, 5, 0, 5],
        ],
        ['source that is silent', checked('follow', { source: from(1) }), {}, [null, null]],
        ['lag', checked('respond', { source: from(1) }), { lookup: () => 10 }, [0, 0.1653, 0.3278, 0.4877]],
        [
            'control loop',
            checked('control', { measured: from(1), setpoint: from(2) }),
            { lookup: ({ objectInstance }) => 18 + 2 * objectInstance },
            [20, 20.2, 20.4],
        ],
    ])('%s', (_name, simulation, play, expected) => {
        // The expected list sets how many seconds are played. Exact equality works because Shape
        // rounds analog values to four decimals.
        expect(values(simulation, { ...play, count: expected.length })).toEqual(expected);
    });

    it('counts a counter through its rollover, and what it gained while it was silent', () => {
        // The first reading only sets the base. Then 998 adds 8, and 1 adds 999 - 998 + 1 + 1 = 3
        // through the rollover. The silent seconds keep 1 as the last reading, so 11 adds 10 and
        // gives 21.
        const readings = [990, 998, 1, undefined, undefined, 11];
        // Each call uses up a reading, which fits because the totalizer reads its source once in
        // each second played.
        const lookup = () => readings.shift();
        const lookupProperties = () => ({ 'max-pres-value': 999 });
        const counter = checked('totalize', { source: from(1), input: 'counter' });
        expect(values(counter, { count: 6, lookup, lookupProperties })).toEqual([0, 8, 11, 11, 11, 21]);
    });

    it('holds while commanded or out of service, then takes the steps it missed, but never more than an hour of them', () => {
        const simulation = checked('ramp', { max: null });
        // The empty key matches no record's text, so the first call starts the simulation at its
        // own time.
        const state: SimulationState = { key: '', startedAt: 0 };
        const at = (now: number, properties: ObjectEntry = {}) =>
            Next(simulation, state, now, { objectType: 'analog-value', properties });
        expect(at(0)).toBe(0);
        expect(at(30, { 'out-of-service': true })).toBeUndefined();
        expect(at(60, { 'priority-array': [{ isNULL: false, value: 1 }] })).toBeUndefined();
        // The paused calls took no steps and left lastStepAt at 0, so 61 steps are due here.
        expect(at(61)).toBe(61);
        // Of a year of steps 3600 are taken, but lastStepAt moves over all of them. That is why
        // one second later adds 1 and not another 3600.
        expect(at(61 + 365 * 86400)).toBe(61 + 3600);
        expect(at(62 + 365 * 86400)).toBe(62 + 3600);
    });

    it('starts over when its settings change, and only then', () => {
        const state: SimulationState = { key: '', startedAt: 0 };
        const context = { objectType: 'analog-value', properties: {} };
        Next(checked('ramp'), state, 0, context);
        // Each call of checked makes a new object, so the reference differs and the text decides.
        // Equal text keeps the state; the step of 2 below changes it, and the ramp is back at 0.
        expect(Next(checked('ramp'), state, 5, context)).toBe(5);
        expect(Next(checked('ramp', { step: 2 }), state, 6, context)).toBe(0);
    });

    it('winds no integral up at its limit, and none over a time without readings', () => {
        let measured: number | undefined = 0;
        const lookup = ({ objectInstance }: FollowSource) => (objectInstance === 1 ? measured : 100);
        const loop = checked('control', { measured: from(1), setpoint: from(2), integral: 1 });
        const state: SimulationState = { key: '', startedAt: 0 };
        const at = (now: number) => Next(loop, state, now, { objectType: 'analog-value', properties: {}, lookup });
        // The error of 100 puts the output at its maximum. The 100 seconds would add 100 * 100 to
        // the integral, but it isn't stored while the output is beyond the limit.
        expect([at(0), at(100)]).toEqual([100, 100]);
        measured = undefined;
        // No output without a reading, yet the time of the last call still moves to 200.
        expect(at(200)).toBeUndefined();
        measured = 99;
        // The error is now 1 over a single second: 10 from the proportional part and 1 from the
        // integral. A wound-up integral, or one counted from second 100, would give more.
        expect(at(201)).toBe(11);
    });

    it('fits a value to its object', () => {
        const states = { 'number-of-states': 4 };
        expect([0.3, 0, -2].map(value => Shape('binary', value, {}))).toEqual([1, 0, 0]);
        // 0 is raised to the first state, 2.5 rounds up to 3 and 7 is held at the fourth.
        expect([0, 2.5, 7].map(value => Shape('multistate', value, states))).toEqual([1, 3, 4]);
        // Math.round takes a half upwards, so -2.5 becomes -2; an accumulator stops at 0.
        expect([Shape('integer', -2.5, {}), Shape('integer', -3, {}, 'accumulator')]).toEqual([-2, 0]);
        expect(Shape('analog', 49.99999999, {})).toBe(50);
    });
});

describe('the check', () => {
    // Each field needs some work: the instance is text, the key reaches past the device, and the
    // deviceId has to go because a key is given.
    const remote = {
        objectType: 'analog-input',
        objectInstance: '7',
        networkKey: '/IP/192.168.1.10:47808/0//1234/0/1',
        deviceId: 'x',
    };
    const steps = (count: number) => ({ steps: new Array(count).fill({ value: 1, seconds: 1 }) });

    // A text is the expected error; an object holds the parameters that must come out. A blank of
    // ' ' is refused as a limit while '' opens it, and a minimum of 101 fails against the default
    // maximum.
    it.each<[string, unknown, string | object]>([
        ['schedule', {}, "The value of a schedule can't change over time."],
        ['analog-value', 5, 'The simulation must be an object.'],
        ['analog-value', { algorithm: 'Sine' }, 'Unknown algorithm "Sine".'],
        ['binary-value', { algorithm: 'sine' }, "Sine wave doesn't fit a binary-value."],
        ['analog-value', { algorithm: 'ramp', parameters: { min: ' ' } }, 'Minimum must be a number.'],
        ['analog-value', { algorithm: 'ramp', parameters: { min: '', max: null } }, { min: null, max: null }],
        ['analog-value', { algorithm: 'ramp', parameters: { step: 0 } }, "The step can't be 0."],
        ['analog-value', { algorithm: 'ramp', parameters: { atLimit: 'stop' } }, 'At a limit must be one of wrap, bounce.'],
        [
            'analog-value',
            { algorithm: 'sine', parameters: { periodSeconds: 0.5 } },
            'Period (s) must be from 1 second to a year.',
        ],
        ['analog-value', { algorithm: 'sine', parameters: { min: 101 } }, "The minimum can't be above the maximum."],
        ['analog-value', { algorithm: 'sequence', parameters: steps(101) }, 'A sequence has 1 to 100 steps.'],
        ['analog-value', { algorithm: 'sequence', parameters: { steps: [{}] } }, "Step 1's value must be a number."],
        ['analog-value', { algorithm: 'control' }, 'Choose the object to follow.'],
        [
            'analog-value',
            { algorithm: 'follow', parameters: { source: from(1, 'trend-log') } },
            'A trend-log has no value to follow.',
        ],
        [
            'analog-value',
            { algorithm: 'follow', parameters: { source: from(9) } },
            "The object to follow isn't on this Brindor's virtual devices.",
        ],
        [
            'analog-value',
            { algorithm: 'follow', parameters: { source: { ...remote, networkKey: 'nowhere' } } },
            "The remote object needs its device's network key, such as /IP/192.168.1.10:47808/0//1234.",
        ],
        [
            'analog-value',
            { algorithm: 'follow', parameters: { source: remote } },
            { source: { networkKey: '/IP/192.168.1.10:47808/0//1234', objectType: 'analog-input', objectInstance: 7 } },
        ],
        [
            'analog-value',
            { algorithm: 'totalize', parameters: { source: from(1), start: 5, max: 5 } },
            'Roll over past must be above Start.',
        ],
    ])('%s %j', (objectType, raw, expected) => {
        // Instances below 9 exist, which makes the source with instance 9 the one that isn't
        // found.
        const result = CheckSimulation(objectType, raw, ({ objectInstance }) => objectInstance < 9);
        if (typeof expected === 'string') expect(result).toEqual({ ok: false, error: expected });
        else {
            // A partial match, because the defaults that a row doesn't list are in the record as
            // well.
            expect(result).toMatchObject({ ok: true, value: { parameters: expected, pauseWhenCommanded: true } });
            // A checked record must pass again unchanged, so it can be stored and checked anew.
            if (result.ok) expect(CheckSimulation(objectType, result.value)).toEqual(result);
        }
    });

    it('lets every algorithm start from its defaults', () => {
        // Given to each algorithm alike: the check reads the parameters that an algorithm has and
        // ignores the other names.
        const source = { source: from(1), measured: from(1), setpoint: from(2) };
        const starts = ALGORITHMS.map(({ key }) => Initial(checked(key, source)));
        // In the order of ALGORITHMS. The null is from follow, which has no value before it reads
        // its source.
        expect(starts).toEqual([0, 50, 1, 0, 50, 0, null, 0, 0, 0]);
    });
});

/** Steps a template's objects once a second in the order of their table, as a running device does. */
function play(template: string) {
    const objects: ObjectDatabase = FindDeviceTemplate(template)!.objects({ now: new Date(2026, 0, 5) });
    // Keyed by the entry object itself, so a state lasts from one call of at to the next.
    const states = new Map<ObjectEntry, SimulationState>();
    const entryOf = ({ objectType, objectInstance }: FollowSource) => objects[objectType]![objectInstance]!;
    let now = 0;
    return {
        objects,
        /** The values of these objects, such as "analog-input 1", so many seconds after the start. */
        at(second: number, ...names: string[]) {
            // The clock is kept between calls and runs through the second asked for. Asking for
            // the same second again steps nothing, and an earlier one gives the present values, so
            // seconds must be asked for in rising order.
            for (; now <= second; now++) {
                // Values are written back during the pass: an object reads this second's value of
                // those before it in the table, and last second's of those after it.
                for (const { objectType, entry } of ObjectsOf(objects)) {
                    const simulation = entry.BrindorOptions?.Simulation as Simulation | undefined;
                    if (!simulation) continue;
                    // A template's record must already be in its checked form, with every
                    // parameter filled in.
                    expect(CheckSimulation(objectType, simulation)).toEqual({ ok: true, value: simulation });
                    const state = states.get(entry) ?? { key: '', startedAt: now };
                    states.set(entry, state);
                    const value = Next(simulation, state, now, {
                        objectType,
                        properties: entry,
                        lookup: source => Number(EffectivePresentValue(entryOf(source))),
                        lookupProperties: entryOf,
                    });
                    // For a commandable object this is the Relinquish_Default, so a command in the
                    // priority array still decides what is read.
                    if (value !== undefined) entry[TargetProperty(entry)] = value;
                }
            }
            return names.map(name => {
                const [objectType, instance] = name.split(' ') as [string, string];
                return EffectivePresentValue(objects[objectType]![instance]!) as number;
            });
        },
    };
}

describe('the scenarios', () => {
    it('a room swings through its limits, and a door opens and closes', () => {
        const { at } = play('alarms-and-events');
        // Samples a quarter of a minute apart catch the temperature at its middle, top, middle and
        // bottom.
        const seen = [0, 15, 30, 45, 60].map(second => at(second, 'analog-input 1', 'binary-input 1'));
        expect(seen).toEqual([
            [22, 1],
            [28, 0],
            [22, 1],
            [16, 0],
            [22, 1],
        ]);
    });

    it('a meter counts through its rollovers, and its energy only climbs', () => {
        const { at, objects } = play('utility-meter');
        const meter = ['analog-value 1', 'analog-input 1', 'accumulator 1', 'pulse-converter 1'];
        expect(at(0, ...meter)).toEqual([10, 36, 0, 0]);
        expect(at(20, ...meter)).toEqual([30, 108, 220, 0.22]);
        // 220 pulses were 0.22, so 1 stands for 1000 pulses, although the accumulator itself is
        // back at 0.
        expect(at(60, ...meter)).toEqual([10, 36, 0, 1]);
        expect(at(600, ...meter)).toEqual([10, 36, 0, 10]);
        // As a peer sets a rate of its own.
        Object.assign(objects['analog-value']![1]!, { 'out-of-service': true, 'present-value': 0 });
        // The written 0 stays, the objects that depend on the rate drop to 0, and the energy keeps
        // its 10.
        expect(at(700, ...meter)).toEqual([0, 0, 0, 10]);
    });

    it('a room holds its setpoint, falls through its limit while the window is open, and recovers', () => {
        const { at, objects } = play('hvac-control');
        const room = ['analog-input 1', 'analog-output 1'];
        // The defaults satisfy the type checker; a missing value would fail both expectations
        // below.
        const [settled = 0, valve = 0] = at(119, ...room);
        expect(settled).toBeCloseTo(21, 0);
        expect(valve).toBeGreaterThan(50);
        expect(at(175, ...room)[0]).toBeLessThan(17);
        expect(at(290, ...room)[0]).toBeGreaterThan(17.5);
        // Overridden by hand, the valve stays where it is put, and goes back to the loop at once.
        const slots = objects['analog-output']![1]!['priority-array'] as { isNULL: boolean; value: number }[];
        // Slots count from 0, so this is priority 8.
        slots[7] = { isNULL: false, value: 0 };
        expect(at(400, ...room)[1]).toBe(0);
        slots[7] = { isNULL: true, value: 0 };
        // The second call finds second 401 already played, so both sides are read from the same
        // moment.
        expect(at(401, 'analog-output 1')).toEqual(at(401, 'loop 1'));
    });

    it('a fan runs while the room is occupied', () => {
        const { at, objects } = play('hvac-control');
        const fan = ['binary-output 1', 'binary-input 1'];
        expect(at(1, ...fan)).toEqual([0, 0]);
        objects['multi-state-value']![1]!['relinquish-default'] = 2;
        // Seconds 0 and 1 are already played, so the output and the input must both switch in the
        // single pass after the change.
        expect(at(2, ...fan)).toEqual([1, 1]);
    });
});
