/*
 * Samples a numeric property at a steady pace and computes minimum, mean, maximum and variance
 * over a sliding window. Everything turns on collect, which drops the old samples and starts a
 * chain of timers in which each sample schedules the next. The system's function, a peer's change
 * of the window's terms and a peer's reset all end there. The statistics are not stored: each read
 * computes them from the samples that hold a number.
 */
import { findApplicationValue, numberIn } from '../../Codec/ApplicationValue';
import { real, unsigned } from '../../Codec/Primitives';
import { deviceObjectPropertyReference } from '../../Types/Common';
import { isWhole } from '../Model/Device';
import type { Cancel } from '../Model/Due';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import { heldType, value, type At, type Building } from '../Properties/HeldType';
import { referenceOf, readReference, uninitialized, type Reference } from '../Properties/References';

interface Averaging {
    averaged: Reference;
    /** In seconds. */
    windowInterval: number;
    /**
     * How many samples the window holds at most; together with the interval it sets the pace.
     */
    windowSamples: number;
    /** The window's samples, the oldest first; undefined where the property gave no number. */
    samples: (number | undefined)[];
    /**
     * Cancels the sample that is due next; replaced each time one is scheduled.
     */
    stop: Cancel;
}

const AVERAGING = 18;
const MOST_SAMPLES = 1000;
const HIGHEST_U32 = 2 ** 32 - 1;
/** A short window with many samples would leave the layer no time for anything else. */
const SHORTEST_PERIOD = 0.1;
/**
 * Reported as changed after each sample, even one without a number, since that one counts as
 * attempted and may push a valid one out.
 */
const computed = [
    properties.minimumValue,
    properties.averageValue,
    properties.maximumValue,
    properties.varianceValue,
    properties.attemptedSamples,
    properties.validSamples,
];

/** Some time passes between samples, and the window holds the last of them. */
function collect({ object, state, hosting }: At<Averaging>): void {
    const { due, changes } = hosting;
    // The initial 60 seconds and 12 samples give one every 5 seconds. 10 seconds with 1000 samples
    // would give 0.01, which is raised to 0.1, so that window spans 100 seconds instead.
    const period = Math.max(state.windowInterval / state.windowSamples, SHORTEST_PERIOD);
    const take = () => {
        // Scheduled before the read, so the chain goes on even if reading throws, and stop refers
        // to the sample still to come.
        state.stop = due.in(period, take);
        const octets = readReference(object.device, state.averaged, hosting);
        const known = octets && findApplicationValue(octets);
        // A failed read or a value that is no number still takes a place in the window, as
        // undefined.
        state.samples.push(known && numberIn(known));
        if (state.samples.length > state.windowSamples) state.samples.shift();
        for (const property of computed) changes.changed(object, property);
    };
    // Without this the former chain would go on beside the new one and fill the window twice as
    // fast.
    state.stop();
    state.samples = [];
    // The first sample comes without waiting a period, but only after the current call has
    // finished.
    state.stop = due.in(0, take);
}

const validSamples = ({ samples }: Averaging) => samples.filter(sample => sample !== undefined);
/**
 * For an empty list this is 0 / 0, thus NaN, which the statistics pass on as it is.
 */
const mean = (values: readonly number[]) => values.reduce((sum, each) => sum + each, 0) / values.length;

/** Before the first sample they are infinite and no number (clause 12.5). */
const statistics = (compute: (samples: readonly number[]) => number) =>
    value<Averaging, number>(real, ({ state }) => compute(validSamples(state)));

/** The window's terms, which peers may change; the samples start over. */
const term = (name: 'windowInterval' | 'windowSamples', highest: number) =>
    value<Averaging, number>(
        unsigned,
        ({ state }) => state[name],
        (at, wanted) => {
            // Zero is refused because a window of no samples would have no period.
            if (wanted < 1 || wanted > highest) throw new Refusal(errorCodes.valueOutOfRange);
            at.state[name] = wanted;
            at.hosting.changedLists.note(at, properties[name], () => [wanted]);
            collect(at);
        },
    );

/** Clause 12.5. */
export const averaging = heldType<Averaging>({
    type: AVERAGING,
    begin(object) {
        // Sampling doesn't start here, as nothing is named to watch yet. The empty stop lets
        // collect call it the first time too.
        const state: Averaging = { averaged: uninitialized, windowInterval: 60, windowSamples: 12, samples: [], stop() {} };
        // Looks stop up when the object ends; the function of this moment would cancel nothing
        // later on.
        object.endings.push(() => state.stop());
        return state;
    },
    rows: {
        [properties.minimumValue]: statistics(samples => Math.min(...samples)),
        [properties.averageValue]: statistics(mean),
        [properties.maximumValue]: statistics(samples => Math.max(...samples)),
        [properties.varianceValue]: statistics(samples => {
            const average = mean(samples);
            return mean(samples.map(sample => (sample - average) ** 2));
        }),
        [properties.attemptedSamples]: value(
            unsigned,
            ({ state }) => state.samples.length,
            (at, count) => {
                // Peers can't set the count, only write 0 to empty the window and start over.
                if (count !== 0) throw new Refusal(errorCodes.valueOutOfRange);
                collect(at);
            },
        ),
        [properties.validSamples]: value(unsigned, ({ state }) => validSamples(state).length),
        [properties.objectPropertyReference]: value(deviceObjectPropertyReference, ({ state }) => state.averaged),
        [properties.windowInterval]: term('windowInterval', HIGHEST_U32),
        [properties.windowSamples]: term('windowSamples', MOST_SAMPLES),
    },
    more: [properties.varianceValue],
    writable: [properties.attemptedSamples, properties.windowInterval, properties.windowSamples],
});

export function averagingFunctions(building: Building) {
    return {
        AddAveragingObject: (
            device: number,
            instance: number,
            type: number,
            averagedInstance: number,
            property: number,
            windowInterval: number,
            windowSamples: number,
            ..._reserved: unknown[]
        ): boolean =>
            building.change(averaging, device, instance, at => {
                const averaged = referenceOf([type, averagedInstance, property, false, 0]);
                // All arguments are checked before the state is touched, so a refused call leaves
                // a running window as it was. isWhole sets the upper bounds; zero is turned down
                // on the next line.
                if (!averaged || !isWhole(windowInterval, HIGHEST_U32) || !isWhole(windowSamples, MOST_SAMPLES)) return false;
                if (windowInterval === 0 || windowSamples === 0) return false;
                Object.assign(at.state, { averaged, windowInterval, windowSamples });
                collect(at);
                return true;
            }),
    };
}
