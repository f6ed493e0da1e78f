/** The algorithms as the object editor offers them, and as their settings are checked. */
import type {
    AlgorithmDescription,
    FollowSource,
    ParameterDescription,
    SequenceStep,
    SimulationAlgorithm,
    SimulationFamily,
} from '../../../Common/Records/Simulations';

/** What each algorithm reads from its checked settings. */
export interface ParametersOf {
    constant: { value: number };
    /**
     * The phase is a time like the period, not an angle: with a period of 60, a quarter of a wave
     * is 15.
     */
    sine: { min: number; max: number; periodSeconds: number; phaseSeconds: number };
    /**
     * One full cycle lasts onSeconds plus offSeconds, 20 s with the usual settings.
     */
    square: { onValue: number; offValue: number; onSeconds: number; offSeconds: number };
    ramp: {
        start: number;
        step: number;
        intervalSeconds: number;
        /**
         * Null stands for a limit left empty in the editor, so code that reads a ramp must handle
         * one open end, or two, before it compares. The limits of the sine and the random walk
         * can't be null.
         */
        min: number | null;
        max: number | null;
        atLimit: 'wrap' | 'bounce';
    };
    'random-walk': { start: number; step: number; intervalSeconds: number; min: number; max: number };
    /**
     * Each step has a value and its own duration. The usual two steps hold 0 and then 1 for 10 s
     * each, so a repeating sequence starts again every 20 s.
     */
    sequence: { steps: SequenceStep[]; repeat: boolean };
    /**
     * The usual scale of 1 and offset of 0 leave the source's value as it is.
     */
    follow: { source: FollowSource; scale: number; offset: number };
    totalize: {
        source: FollowSource;
        /**
         * Decides what is added up. At a scale of 1, a steady rate of 3 adds 30 in 10 s, while a
         * counter that goes from 100 to 104 adds 4, however long that takes.
         */
        input: 'rate' | 'counter';
        scale: number;
        start: number;
        intervalSeconds: number;
        /**
         * Null means that the total counts on without rolling over.
         */
        max: number | null;
    };
    control: {
        measured: FollowSource;
        setpoint: FollowSource;
        /**
         * The sign of the error depends on this: 'reverse' gives more output when the measured
         * value is below the setpoint, 'direct' when it is above.
         */
        action: 'reverse' | 'direct';
        /**
         * With the usual settings, an error of 2 gives 2 × 10 = 20 of proportional output, and the
         * integral part grows by 2 × 0.1 = 0.2 each second that the error lasts.
         */
        proportional: number;
        integral: number;
        bias: number;
        min: number;
        max: number;
    };
    respond: {
        source: FollowSource;
        scale: number;
        offset: number;
        /**
         * Null when the optional object isn't chosen, which is also the default; the same holds
         * for `subtract`. The main source has no null in its type.
         */
        add: FollowSource | null;
        subtract: FollowSource | null;
        /**
         * In a first-order lag, a value at 0 whose input jumps to 100 is at about 63 after one
         * time constant and about 86 after two.
         */
        timeConstantSeconds: number;
        start: number;
    };
}

/**
 * Leaves out name, label, kind and default, so the spread at the end of `parameter` can't replace
 * them without a type error.
 */
type Rest = Partial<Pick<ParameterDescription, 'choices' | 'help' | 'optional'>>;

/**
 * Takes the kind first and returns a builder for it, so the table below reads as one short call
 * per setting. `usual` ends up as the default.
 */
const parameter =
    (kind: ParameterDescription['kind']) =>
    (name: string, label: string, usual: unknown, rest: Rest = {}): ParameterDescription => ({
        name,
        label,
        kind,
        default: usual,
        ...rest,
    });

const number = parameter('number');
const seconds = parameter('seconds');
/**
 * Goes with the settings typed `number | null` in ParametersOf, while `number` goes with those
 * that must have a value.
 */
const limit = parameter('limit');
const choice = parameter('choice');
/**
 * There is no sensible object to start with, so the default is null. Help is a required argument
 * here, unlike with the other builders.
 */
const object = (name: string, label: string, help: string, rest: Rest = {}) =>
    parameter('object')(name, label, null, { help, ...rest });

const ALL: readonly SimulationFamily[] = ['analog', 'integer', 'binary', 'multistate'];
const NUMBERS: readonly SimulationFamily[] = ['analog', 'integer'];
const NO_LIMIT = { help: 'Empty for no limit.' };

/**
 * Setting names are plain strings, so the compiler doesn't compare them with ParametersOf. Rename
 * a setting in both places, or its reader finds nothing under the old name.
 */
const described = (
    key: SimulationAlgorithm,
    label: string,
    families: readonly SimulationFamily[],
    ...parameters: ParameterDescription[]
): AlgorithmDescription => ({ key, label, families, parameters });

/**
 * The families limit where an algorithm is offered: a ramp isn't for binary objects, and the
 * control loop is for analog ones only. Defaults should suit every family listed, since one
 * description serves them all.
 */
export const ALGORITHMS: readonly AlgorithmDescription[] = [
    described('constant', 'Constant', ALL, number('value', 'Value', 0)),
    described(
        'sine',
        'Sine wave',
        NUMBERS,
        number('min', 'Minimum', 0),
        number('max', 'Maximum', 100),
        seconds('periodSeconds', 'Period (s)', 60),
        number('phaseSeconds', 'Phase (s)', 0),
    ),
    described(
        'square',
        'Square wave (on / off)',
        ALL,
        number('onValue', 'On value', 1),
        number('offValue', 'Off value', 0),
        seconds('onSeconds', 'On for (s)', 10),
        seconds('offSeconds', 'Off for (s)', 10),
    ),
    described(
        'ramp',
        'Ramp (increment)',
        ['analog', 'integer', 'multistate'],
        number('start', 'Start', 0),
        number('step', 'Step', 1),
        seconds('intervalSeconds', 'Every (s)', 1),
        limit('min', 'Minimum', 0, NO_LIMIT),
        limit('max', 'Maximum', 100, NO_LIMIT),
        choice('atLimit', 'At a limit', 'wrap', {
            choices: [
                { value: 'wrap', label: 'Wrap to the other limit' },
                { value: 'bounce', label: 'Bounce back' },
            ],
        }),
    ),
    described(
        'random-walk',
        'Random walk',
        NUMBERS,
        number('start', 'Start', 50),
        number('step', 'Largest step', 1),
        seconds('intervalSeconds', 'Every (s)', 1),
        number('min', 'Minimum', 0),
        number('max', 'Maximum', 100),
    ),
    described(
        'sequence',
        'Step sequence',
        ALL,
        parameter('steps')('steps', 'Steps', [
            { value: 0, seconds: 10 },
            { value: 1, seconds: 10 },
        ]),
        parameter('boolean')('repeat', 'Repeat', true),
    ),
    described(
        'follow',
        'Follow another object',
        ALL,
        object(
            'source',
            'Object',
            "An object on this Brindor's virtual devices, or on a device it has discovered (read every 10 s).",
        ),
        number('scale', 'Scale', 1),
        number('offset', 'Offset', 0),
    ),
    described(
        'totalize',
        'Count up (totalize)',
        NUMBERS,
        object(
            'source',
            'Object',
            "The rate or the counter to add up: on this Brindor's virtual devices, or on a discovered device (read every 10 s).",
        ),
        choice('input', 'The object is', 'rate', {
            choices: [
                { value: 'rate', label: 'A rate (added per second)' },
                { value: 'counter', label: 'A counter (its increase is added)' },
            ],
        }),
        number('scale', 'Scale', 1),
        number('start', 'Start', 0),
        seconds('intervalSeconds', 'Every (s)', 1),
        limit('max', 'Roll over past', null, { help: 'Empty to count on without rolling over.' }),
    ),
    described(
        'control',
        'Control loop (PI)',
        ['analog'],
        object('measured', 'Measured value', 'What is controlled, for example the room temperature.'),
        object('setpoint', 'Setpoint', 'The object that holds the setpoint.'),
        choice('action', 'Action', 'reverse', {
            choices: [
                { value: 'reverse', label: 'Reverse (heating: more output below the setpoint)' },
                { value: 'direct', label: 'Direct (cooling: more output above the setpoint)' },
            ],
        }),
        number('proportional', 'Proportional (P)', 10, { help: 'Output per unit of error.' }),
        number('integral', 'Integral (I)', 0.1, { help: 'Output added per unit of error each second.' }),
        number('bias', 'Bias', 0),
        number('min', 'Minimum', 0),
        number('max', 'Maximum', 100),
    ),
    described(
        'respond',
        'Respond to another object (first-order lag)',
        NUMBERS,
        object('source', 'Input', 'What drives the value, for example the heating valve.'),
        number('scale', 'Scale', 1),
        number('offset', 'Offset', 0),
        object('add', 'Plus', "Optional: another object's value to add, for example the outdoor temperature.", {
            optional: true,
        }),
        object('subtract', 'Minus', "Optional: another object's value to take off, for example a heat loss.", { optional: true }),
        seconds('timeConstantSeconds', 'Time constant (s)', 60, {
            help: 'How slowly it responds: about 63 % of a change in this time.',
        }),
        number('start', 'Start', 0),
    ),
];
