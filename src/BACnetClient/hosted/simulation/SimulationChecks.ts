/*
 * Turns an untyped simulation record into one that the engine can run, or into an error message.
 * CheckSimulation finds the algorithm and fits it to the object's family, then passes each
 * parameter, given or default, through the CHECKS entry of its kind. RULES come last, as they
 * compare values that must already be numbers or null. A call of fail ends the check at once, and
 * Checking makes the result of it, so one message comes out at a time.
 */
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import type {
    FollowSource,
    ParameterDescription,
    ParameterKind,
    SequenceStep,
    Simulation,
    SimulationAlgorithm,
} from '../../../Common/Records/Simulations';
import { isRecord } from '../../../Common/Unknown';
import { Checking, fail, fieldsOf, ToNumber } from '../objects/structures/FieldChecks';
import { ReadNumber, type Checked } from '../objects/ValueChecks';
import { ALGORITHMS, type ParametersOf } from './Algorithms';
import { SimulationFamilyOf } from './Shapes';

const MAX_STEPS = 100;
/** A year. */
const MAX_SECONDS = 365 * 86400;

type SourceExists = (source: FollowSource) => boolean;

function FiniteNumber(raw: unknown, label: string): number {
    const value = ReadNumber(raw);
    return Number.isFinite(value) ? value : fail(`${label} must be a number.`);
}

function Seconds(raw: unknown, label: string): number {
    const value = ReadNumber(raw);
    // NaN fails both comparisons, so text that is no number is refused here too. The lower bound
    // also keeps a divisor such as the sine's period from being 0.
    return value >= 1 && value <= MAX_SECONDS ? value : fail(`${label} must be from 1 second to a year.`);
}

function CheckSteps(raw: unknown): SequenceStep[] {
    if (!Array.isArray(raw) || raw.length < 1 || raw.length > MAX_STEPS) return fail(`A sequence has 1 to ${MAX_STEPS} steps.`);
    // Array.from also visits the holes of a sparse array, which map would skip; messages count
    // from 1, so index 0 is "Step 1".
    return Array.from<unknown, SequenceStep>(raw, (step, at) => {
        const { value, seconds } = fieldsOf(step);
        return {
            value: FiniteNumber(value, `Step ${at + 1}'s value`),
            seconds: Seconds(seconds, `Step ${at + 1}'s time`),
        };
    });
}

/** The key of the device alone, whatever of it was given; undefined for one that names no device. */
function RemoteDeviceKey(networkKey: string): string | undefined {
    // Compared with false itself, because device instance 0 is falsy too.
    const isDevice = networkKeyDecoder.IsValid(networkKey) && networkKeyDecoder.GetDeviceInstance(networkKey) !== false;
    return (isDevice && networkKeyDecoder.GetDeviceNetworkKey(networkKey)) || undefined;
}

function CheckSource(raw: unknown, { optional }: ParameterDescription, sourceExists: SourceExists): FollowSource | null {
    if (optional && (raw === null || raw === '')) return null;
    const { objectType, objectInstance: instance, networkKey, deviceId } = fieldsOf(raw);
    const objectInstance = ToNumber(instance);
    if (typeof objectType !== 'string' || !Number.isInteger(objectInstance)) return fail('Choose the object to follow.');
    const isRemote = typeof networkKey === 'string' && networkKey !== '';
    const deviceKey = isRemote ? RemoteDeviceKey(networkKey) : undefined;
    if (isRemote && !deviceKey) fail("The remote object needs its device's network key, such as /IP/192.168.1.10:47808/0//1234.");
    if (!SimulationFamilyOf(objectType)) fail(`A ${objectType} has no value to follow.`);
    // Built from known fields, so nothing else that was given gets into the record. A remote
    // source drops its deviceId, and a key ending in //1234/0/1 is kept as one ending in //1234.
    const source: FollowSource = {
        ...(deviceKey && { networkKey: deviceKey }),
        objectType,
        objectInstance,
        ...(!isRemote && typeof deviceId === 'string' && deviceId !== '' && { deviceId }),
    };
    if (sourceExists(source)) return source;
    return fail(
        isRemote ? "The remote object to follow can't be used." : "The object to follow isn't on this Brindor's virtual devices.",
    );
}

const CHECKS: Record<ParameterKind, (raw: unknown, parameter: ParameterDescription, sourceExists: SourceExists) => unknown> = {
    number: (raw, { label }) => FiniteNumber(raw, label),
    seconds: (raw, { label }) => Seconds(raw, label),
    // Null and an empty text both mean no limit and are stored as null; 0 stays a limit.
    limit: (raw, { label }) => (raw === null || raw === '' ? null : FiniteNumber(raw, label)),
    choice(raw, { label, choices = [] }) {
        const values = choices.map(({ value }) => value);
        return values.find(value => value === raw) ?? fail(`${label} must be one of ${values.join(', ')}.`);
    },
    // Anything else, such as 1 or 'yes', becomes false without an error.
    boolean: raw => raw === true || raw === 'true',
    steps: CheckSteps,
    object: CheckSource,
};

const isOrdered = ({ min, max }: { min: number; max: number }) => min <= max || fail("The minimum can't be above the maximum.");
const isApart = (min: number, max: number) => min < max || fail('The minimum must be below the maximum.');

/** Between the parameters of one algorithm. */
const RULES: { [A in SimulationAlgorithm]?: (parameters: ParametersOf[A]) => unknown } = {
    sine: isOrdered,
    'random-walk': isOrdered,
    control: ({ min, max }) => isApart(min, max),
    // With max equal to start, StepTotalize's span would be 0 for an analog object, and a
    // remainder by 0 is NaN.
    totalize: ({ max, start }) => max === null || max > start || fail('Roll over past must be above Start.'),
    ramp({ step, min, max }) {
        if (step === 0) fail("The step can't be 0.");
        // An open side leaves nothing to compare.
        return min === null || max === null || isApart(min, max);
    },
};

/** The record comes out with every parameter filled in. Without a test of sources each passes. */
export function CheckSimulation(objectType: string, raw: unknown, sourceExists: SourceExists = () => true): Checked<Simulation> {
    return Checking(() => {
        const family = SimulationFamilyOf(objectType);
        if (!family) return fail(`The value of a ${objectType} can't change over time.`);
        if (!isRecord(raw)) return fail('The simulation must be an object.');
        const algorithm = ALGORITHMS.find(({ key }) => key === raw.algorithm);
        if (!algorithm) return fail(`Unknown algorithm ${JSON.stringify(raw.algorithm)}.`);
        if (!algorithm.families.includes(family)) return fail(`${algorithm.label} doesn't fit a ${objectType}.`);
        const given = fieldsOf(raw.parameters);
        const parameters: Record<string, unknown> = {};
        for (const parameter of algorithm.parameters) {
            const { name, kind } = parameter;
            // An explicit null is kept, since it opens a limit; undefined takes the default.
            // Defaults are checked as well, which is how a control without a measured object
            // fails.
            const value = Object.hasOwn(given, name) && given[name] !== undefined ? given[name] : parameter.default;
            parameters[name] = CHECKS[kind](value, parameter, sourceExists);
        }
        (RULES[algorithm.key] as ((values: Record<string, unknown>) => unknown) | undefined)?.(parameters);
        return {
            algorithm: algorithm.key,
            parameters,
            pauseWhenCommanded: raw.pauseWhenCommanded !== false,
            pauseWhenOutOfService: raw.pauseWhenOutOfService !== false,
        };
    });
}
