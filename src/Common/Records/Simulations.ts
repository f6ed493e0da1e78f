/** How an object's value changes over time. The field names are keys of the configuration file. */

export type SimulationFamily = 'analog' | 'integer' | 'binary' | 'multistate';

export type SimulationAlgorithm =
    'constant' | 'sine' | 'square' | 'ramp' | 'random-walk' | 'sequence' | 'follow' | 'totalize' | 'control' | 'respond';

/** An object whose value an algorithm reads. */
export interface FollowSource {
    objectType: string;
    objectInstance: number;
    /** Of a discovered device. Without it the object is on a device of our own. */
    networkKey?: string;
    /** Of one of our own devices. Without it the object is on the simulated object's device. */
    deviceId?: string;
}

export interface SequenceStep {
    value: number;
    seconds: number;
}

export interface Simulation {
    algorithm: SimulationAlgorithm;
    /** All that `ALGORITHMS` lists for the algorithm, in that order. */
    parameters: Record<string, unknown>;
    /** Hold the value while any priority of a commandable object is commanded. */
    pauseWhenCommanded: boolean;
    pauseWhenOutOfService: boolean;
}

export type ParameterKind = 'number' | 'seconds' | 'limit' | 'choice' | 'boolean' | 'steps' | 'object';

export interface ParameterDescription {
    name: string;
    label: string;
    kind: ParameterKind;
    default: unknown;
    choices?: { value: string; label: string }[];
    help?: string;
    /** Of an object: it may be left empty. */
    optional?: boolean;
}

export interface AlgorithmDescription {
    key: SimulationAlgorithm;
    label: string;
    families: readonly SimulationFamily[];
    parameters: readonly ParameterDescription[];
}

/** How the reading of a source on another device goes. */
export interface RemoteSourceStatus {
    networkKey: string;
    deviceInstance: number | null;
    objectType: string;
    objectInstance: number;
    /** The last one read. */
    value: number | null;
    /** ISO 8601. */
    valueAt: string | null;
    error: string | null;
    /** Waiting for the first value, or the last one is too old to be followed. */
    state: 'waiting' | 'stale' | 'ok';
    /** One sentence for the user. */
    text: string;
}
