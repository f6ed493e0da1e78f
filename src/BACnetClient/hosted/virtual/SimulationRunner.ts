/*
 * Steps the simulations stored in the hosted devices' object entries and writes the results back
 * into those same entries. Tick walks the devices in the store, gets a run for an entry that has a
 * Simulation, lets the engine's Next compute a value from the run's state, stores it and reports
 * the changed properties through the notify callback. Runs live in a map keyed by the entry
 * object, so state carries over from one tick to the next. Sources on remote devices are gathered
 * during the walk and handed over at its end, while local ones are read straight from the store.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import type { FollowSource, Simulation } from '../../../Common/Records/Simulations';
import { isRecord } from '../../../Common/Unknown';
import type { ObjectEntry } from '../objects/ObjectDatabase';
import { ObjectsOf } from '../objects/ObjectDatabase';
import { EffectivePresentValue } from '../objects/ObjectState';
import { CheckSimulation, Next, Shape, TargetProperty, type SimulationState } from '../simulation/SimulationEngine';
import type { DeviceStore, HostedDevice } from '../store/DeviceStore';
import { IsRemote, type RemoteFollowSources } from './RemoteFollowSources';

const log = loggerObj.child({ label: 'SimulationRunner' });

export interface SimulatedObject {
    deviceInstance: number;
    objectType: string;
    objectInstance: number;
}

export type ReportChange = (object: SimulatedObject, properties: readonly string[]) => void;

interface Run {
    /** As the object's entry holds it: another record is another simulation. */
    raw: unknown;
    /** Undefined for one that was refused. */
    simulation: Simulation | undefined;
    /**
     * Handed to Next at each step; runOf passes the same object on when the record is replaced.
     */
    state: SimulationState;
}

/** A number, a Boolean or a decimal text; undefined for anything else. */
export function NumericValue(value: unknown): number | undefined {
    // Number('') and Number('  ') are both 0, so blank text has to be kept out, or an empty value
    // would count as a zero. '12.5' gives 12.5, true gives 1 and 'abc' gives NaN.
    const isText = typeof value === 'string' && value.trim() !== '';
    const number = typeof value === 'number' || typeof value === 'boolean' || isText ? Number(value) : NaN;
    // Turns NaN and the infinities into undefined, so callers have one case to check.
    return Number.isFinite(number) ? number : undefined;
}

/** Moves the simulated values of all hosted devices. What it writes is no change of the configuration. */
export class SimulationRunner {
    /**
     * Keyed by object identity: a new entry object in place of an old one starts a new run, even
     * under the same type and instance.
     */
    private readonly runs = new Map<ObjectEntry, Run>();

    constructor(
        private readonly store: DeviceStore,
        private readonly remoteSources: Pick<RemoteFollowSources, 'Use' | 'Value' | 'SourcesOf'>,
        private readonly notify: ReportChange,
        private readonly random?: () => number,
    ) {}

    /** One step. `now` is in seconds, of a clock that nobody sets. Answers how many values it has written. */
    Tick(now: number): number {
        const seen = new Set<ObjectEntry>();
        const remote: FollowSource[] = [];
        let changes = 0;
        for (const device of this.store.All()) {
            for (const { objectType, instance, entry } of ObjectsOf(device.objects)) {
                if (!entry.BrindorOptions?.Simulation) continue;
                seen.add(entry);
                const at = { deviceInstance: device.instance, objectType, objectInstance: Number(instance) };
                const run = this.runOf(entry, at, now);
                // A refused run stays in the map and in `seen`, so its warning is logged once per
                // record and not at each tick.
                if (!run.simulation) continue;
                remote.push(...this.remoteSources.SourcesOf(run.simulation));
                changes += this.step(device, at, entry, run.simulation, run.state, now);
            }
        }
        // One call with the sources of the whole walk, also when the list is empty.
        this.remoteSources.Use(remote);
        // Drops runs whose entry lost its Simulation or is gone from the store. A Map may be
        // deleted from while its keys are iterated.
        for (const entry of this.runs.keys()) if (!seen.has(entry)) this.runs.delete(entry);
        return changes;
    }

    /** Its simulations begin anew with the next step. Answers how many. */
    RestartDevice(instance: number): number {
        // The filter does the work: delete answers true just for entries that had a run, so
        // simulations not yet stepped aren't counted. The next Tick makes a fresh state with its
        // own `now` as the start.
        const running = ObjectsOf(this.store.Objects(instance)).filter(({ entry }) => this.runs.delete(entry));
        return running.length;
    }

    /** What a follower on that device sees of a source. */
    Lookup(deviceInstance: number, source: FollowSource): number | undefined {
        if (IsRemote(source)) return this.remoteSources.Value(source);
        const entry = this.lookupProperties(deviceInstance, source);
        return entry && NumericValue(EffectivePresentValue(entry));
    }

    private lookupProperties(deviceInstance: number, source: FollowSource): ObjectEntry | undefined {
        if (IsRemote(source)) return undefined;
        // A source without a deviceId means an object on the follower's own device.
        const device = source.deviceId ? this.store.WithId(source.deviceId) : this.store.Get(deviceInstance);
        return device?.objects[source.objectType]?.[source.objectInstance];
    }

    private runOf(entry: ObjectEntry, { deviceInstance, objectType, objectInstance }: SimulatedObject, now: number): Run {
        const raw = entry.BrindorOptions?.Simulation;
        const known = this.runs.get(entry);
        // Compares by identity, so a record edited in place goes unnoticed and has to be replaced.
        // Tick calls this with a truthy Simulation; without that, a missing run would match an
        // undefined record and the `!` would be wrong.
        if (known?.raw === raw) return known!;
        const checked = CheckSimulation(objectType, raw);
        // An edited simulation goes on from the known state; a first one starts at `now`.
        const state = known?.state ?? { key: '', startedAt: now };
        const run: Run = { raw, simulation: checked.ok ? checked.value : undefined, state };
        this.runs.set(entry, run);
        if (!checked.ok) {
            log.warn(
                `Simulation of ${objectType} ${objectInstance} on device ${deviceInstance} is not valid, so its value doesn't change: ${checked.error}`,
            );
        }
        return run;
    }

    private step(
        { instance }: HostedDevice,
        at: SimulatedObject,
        entry: ObjectEntry,
        simulation: Simulation,
        state: SimulationState,
        now: number,
    ): number {
        const lookup = (source: FollowSource) => this.Lookup(instance, source);
        const value = Next(simulation, state, now, {
            objectType: at.objectType,
            properties: entry,
            lookup,
            lookupProperties: source => this.lookupProperties(instance, source),
            ...(this.random && { random: this.random }),
        });
        if (value === undefined || value === null) return 0;
        // Comes before the comparison below, so a Loop's inputs are updated even when its output
        // stays the same.
        const shown = simulation.algorithm === 'control' ? this.ShowLoopInputs(at, entry, simulation, lookup) : 0;
        const target = TargetProperty(entry);
        // An unchanged value is neither written nor reported.
        if (entry[target] === value) return shown;
        entry[target] = value;
        // A commandable object's Present_Value follows while nothing is commanded.
        this.notify(at, target === 'present-value' ? [target] : [target, 'present-value']);
        return shown + 1;
    }

    /** A Loop shows what its controller has read. */
    private ShowLoopInputs(
        at: SimulatedObject,
        entry: ObjectEntry,
        { parameters }: Simulation,
        lookup: (source: FollowSource) => number | undefined,
    ): number {
        const inputs = { 'controlled-variable-value': parameters.measured, setpoint: parameters.setpoint };
        const written = Object.entries(inputs).filter(([property, source]) => {
            const value =
                entry[property] === undefined || !isRecord(source) ? undefined : lookup(source as unknown as FollowSource);
            if (value === undefined) return false;
            // Shaped before comparing, so that the comparison is with the form in which the
            // property is stored.
            const shaped = Shape('analog', value, entry, at.objectType);
            if (entry[property] === shaped) return false;
            entry[property] = shaped;
            return true;
        });
        if (written.length > 0)
            this.notify(
                at,
                written.map(([property]) => property),
            );
        return written.length;
    }
}
