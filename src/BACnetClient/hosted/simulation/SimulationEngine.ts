/** The next value of a simulated object. All memory is in the state that the caller keeps for each object. */
import type { FollowSource, Simulation, SimulationAlgorithm, SimulationFamily } from '../../../Common/Records/Simulations';
import type { ObjectEntry } from '../objects/ObjectDatabase';
import { ActivePriority, IsOutOfService } from '../objects/ObjectState';
import type { ParametersOf } from './Algorithms';
import { Clamp, Shape, SimulationFamilyOf, StatesOf } from './Shapes';

export { ALGORITHMS } from './Algorithms';
export { Shape, SimulationFamilyOf, TargetProperty } from './Shapes';
export { CheckSimulation } from './SimulationChecks';

/** Made with an empty `key`. Times are in seconds of a clock that nobody sets. */
export interface SimulationState {
    /** The record that the state belongs to, as text: another one starts over. */
    key: string;
    startedAt: number;
    /** Spares the text while the record is the same. */
    simulation?: Simulation;
    value?: number;
    lastStepAt?: number;
    direction?: 1 | -1;
    total?: number;
    /** The counter's last reading, which outlasts a time without any. */
    lastSource?: number | undefined;
    integral?: number;
}

export interface NextContext {
    objectType: string;
    properties: ObjectEntry;
    /** Undefined while the value can't be had. */
    lookup?: (source: FollowSource) => number | undefined;
    lookupProperties?: (source: FollowSource) => ObjectEntry | undefined;
    /** From 0 up to, not including, 1. */
    random?: () => number;
}

interface Moment {
    state: SimulationState;
    now: number;
    elapsed: number;
    family: SimulationFamily;
    context: NextContext;
}

/** After a longer pause or sleep the steps beyond these are left out: they would hold up everything else. */
const MAX_CATCH_UP_STEPS = 3600;

/** The whole intervals since the last step. Steps stay on the grid of the first. */
function intervalsDue(state: SimulationState, now: number, intervalSeconds: number): number {
    const { lastStepAt = now } = state;
    const due = Math.max(0, Math.floor((now - lastStepAt) / intervalSeconds));
    state.lastStepAt = lastStepAt + due * intervalSeconds;
    return due;
}

function SineAt({ min, max, periodSeconds, phaseSeconds }: ParametersOf['sine'], elapsed: number): number {
    return min + ((max - min) * (1 + Math.sin((2 * Math.PI * (elapsed + phaseSeconds)) / periodSeconds))) / 2;
}

function sequenceAt({ steps, repeat }: ParametersOf['sequence'], elapsed: number): number | undefined {
    const total = steps.reduce((sum, { seconds }) => sum + seconds, 0);
    let position = repeat ? elapsed % total : elapsed;
    for (const { value, seconds } of steps) {
        if (position < seconds) return value;
        position -= seconds;
    }
    return steps.at(-1)?.value;
}

/** One step from `value`. A wrap lands on the other limit; a bounce mirrors what is beyond the limit. */
function rampStep(
    value: number,
    { step, atLimit }: ParametersOf['ramp'],
    lo: number,
    hi: number,
    state: SimulationState,
): number {
    const next = value + step * (state.direction ?? 1);
    if (next <= hi && next >= lo) return next;
    const [passed, other] = next > hi ? [hi, lo] : [lo, hi];
    if (atLimit === 'wrap') return Number.isFinite(other) ? other : next;
    state.direction = state.direction === -1 ? 1 : -1;
    return 2 * passed - next;
}

function StepRamp(ramp: ParametersOf['ramp'], { state, now, family, context }: Moment): number {
    if (state.value === undefined) {
        Object.assign(state, { lastStepAt: now, direction: 1 });
        return (state.value = ramp.start);
    }
    const [lowest, highest] = family === 'multistate' ? [1, StatesOf(context.properties)] : [-Infinity, Infinity];
    const lo = Math.max(lowest, ramp.min ?? -Infinity);
    const hi = Math.min(highest, ramp.max ?? Infinity);
    const due = Math.min(intervalsDue(state, now, ramp.intervalSeconds), MAX_CATCH_UP_STEPS);
    for (let step = 0; step < due; step++) state.value = rampStep(state.value, ramp, lo, hi, state);
    return state.value;
}

function StepRandomWalk(walk: ParametersOf['random-walk'], { state, now, context }: Moment): number {
    const { start, step: largest, intervalSeconds, min, max } = walk;
    const { random = Math.random } = context;
    if (state.value === undefined) {
        state.lastStepAt = now;
        return (state.value = Clamp(start, min, max));
    }
    const due = Math.min(intervalsDue(state, now, intervalSeconds), MAX_CATCH_UP_STEPS);
    for (let step = 0; step < due; step++) state.value = Clamp(state.value + (2 * random() - 1) * largest, min, max);
    return state.value;
}

/** What a counter has grown by, also through a rollover at its Max_Pres_Value. */
function increaseOf(source: FollowSource, reading: number, last: number | undefined, { lookupProperties }: NextContext): number {
    if (last === undefined) return 0;
    if (reading >= last) return reading - last;
    const highest = Number(lookupProperties?.(source)?.['max-pres-value'] ?? NaN);
    return Number.isFinite(highest) && highest >= last ? highest - last + 1 + reading : reading;
}

/** Whole pulses show; the fraction waits in the total. */
const Whole = (total: number, family: SimulationFamily) => (family === 'integer' ? Math.floor(total + 1e-9) : total);

function StepTotalize(totalize: ParametersOf['totalize'], { state, now, family, context }: Moment): number {
    const { source, input, scale, start, intervalSeconds, max } = totalize;
    const read = () => context.lookup?.(source);
    if (state.total === undefined) {
        Object.assign(state, { total: start, lastStepAt: now, lastSource: read() });
        return Whole(start, family);
    }
    const due = intervalsDue(state, now, intervalSeconds);
    if (due === 0) return Whole(state.total, family);
    const reading = read();
    if (reading === undefined) {
        // The time without a source is never counted.
        state.lastStepAt = now;
        return Whole(state.total, family);
    }
    const added = input === 'rate' ? reading * intervalSeconds * due : increaseOf(source, reading, state.lastSource, context);
    state.lastSource = reading;
    state.total += Math.max(0, added) * scale;
    if (max !== null && state.total > max) {
        const span = family === 'integer' ? max - start + 1 : max - start;
        state.total = start + ((state.total - start) % span);
    }
    return Whole(state.total, family);
}

/** Seconds since the last call that wasn't paused. */
function secondsSinceLast(state: SimulationState, now: number): number {
    const since = Math.max(0, now - (state.lastStepAt ?? now));
    state.lastStepAt = now;
    return since;
}

function StepControl(control: ParametersOf['control'], { state, now, context }: Moment): number | undefined {
    const { proportional, bias, min, max } = control;
    const measured = context.lookup?.(control.measured);
    const setpoint = context.lookup?.(control.setpoint);
    const since = secondsSinceLast(state, now);
    if (measured === undefined || setpoint === undefined) return undefined;
    const error = control.action === 'direct' ? measured - setpoint : setpoint - measured;
    const { integral = 0 } = state;
    const added = control.integral * error * since;
    const unclamped = bias + proportional * error + integral + added;
    const windsUp = (unclamped > max && added > 0) || (unclamped < min && added < 0);
    state.integral = windsUp ? integral : integral + added;
    return Clamp(bias + proportional * error + state.integral, min, max);
}

function StepRespond(respond: ParametersOf['respond'], { state, now, context }: Moment): number | undefined {
    const { source, scale, offset, add, subtract, timeConstantSeconds, start } = respond;
    const since = secondsSinceLast(state, now);
    if (state.value === undefined) return (state.value = start);
    const input = context.lookup?.(source);
    const [plus, minus] = [add, subtract].map(other => (other ? context.lookup?.(other) : 0));
    if (input === undefined || plus === undefined || minus === undefined) return undefined;
    const target = input * scale + offset + plus - minus;
    state.value += (target - state.value) * (1 - Math.exp(-since / timeConstantSeconds));
    return state.value;
}

const STEPS: { [A in SimulationAlgorithm]: (parameters: ParametersOf[A], moment: Moment) => number | undefined } = {
    constant: ({ value }) => value,
    sine: (sine, { elapsed }) => SineAt(sine, elapsed),
    square: ({ onValue, offValue, onSeconds, offSeconds }, { elapsed }) =>
        elapsed % (onSeconds + offSeconds) < onSeconds ? onValue : offValue,
    sequence: (sequence, { elapsed }) => sequenceAt(sequence, elapsed),
    ramp: StepRamp,
    'random-walk': StepRandomWalk,
    follow({ source, scale, offset }, { context }) {
        const value = context.lookup?.(source);
        return value === undefined ? undefined : value * scale + offset;
    },
    totalize: StepTotalize,
    control: StepControl,
    respond: StepRespond,
};

const INITIAL: { [A in SimulationAlgorithm]: (parameters: ParametersOf[A]) => number | null } = {
    constant: ({ value }) => value,
    sine: sine => SineAt(sine, 0),
    square: ({ onValue }) => onValue,
    ramp: ({ start }) => start,
    'random-walk': ({ start }) => start,
    sequence: ({ steps }) => steps[0]?.value ?? null,
    follow: () => null,
    totalize: ({ start }) => start,
    control: ({ bias, min, max }) => Clamp(bias, min, max),
    respond: ({ start }) => start,
};

/** Where a checked simulation begins; null when that is whatever value the object has. */
export const Initial = ({ algorithm, parameters }: Simulation): number | null =>
    (INITIAL[algorithm] as (parameters: unknown) => number | null)(parameters);

function startOver(state: SimulationState, simulation: Simulation, now: number): void {
    const key = JSON.stringify(simulation);
    if (key !== state.key) {
        for (const field of Object.keys(state)) delete state[field as keyof SimulationState];
        Object.assign(state, { key, startedAt: now });
    }
    state.simulation = simulation;
}

/** Of a checked simulation. Undefined: the object keeps its value. The simulation's time runs on through a pause. */
export function Next(simulation: Simulation, state: SimulationState, now: number, context: NextContext): number | undefined {
    const { objectType, properties } = context;
    const family = SimulationFamilyOf(objectType);
    if (!family) return undefined;
    if (state.simulation !== simulation) startOver(state, simulation, now);
    if (simulation.pauseWhenCommanded && ActivePriority(properties) !== undefined) return undefined;
    if (simulation.pauseWhenOutOfService && IsOutOfService(properties)) return undefined;
    const step = STEPS[simulation.algorithm] as (parameters: unknown, moment: Moment) => number | undefined;
    const value = step(simulation.parameters, { state, now, elapsed: now - state.startedAt, family, context });
    return value !== undefined && Number.isFinite(value) ? Shape(family, value, properties, objectType) : undefined;
}

/** What the algorithm makes of the first seconds, whether or not the object is commanded or out of service now. */
export function Preview(simulation: Simulation, context: NextContext, count = 10): (number | null)[] {
    const state: SimulationState = { key: '', startedAt: 0 };
    const unpaused = { ...simulation, pauseWhenCommanded: false, pauseWhenOutOfService: false };
    return Array.from({ length: count }, (_, second) => Next(unpaused, state, second, context) ?? null);
}
