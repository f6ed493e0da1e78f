/** A large plant of virtual devices, and a peer that writes to all of them. */
import { setTimeout as sleep } from 'node:timers/promises';
import { DefaultProperties } from '../src/BACnetClient/hosted/objects/Defaults';
import type { ObjectDatabase } from '../src/BACnetClient/hosted/objects/ObjectDatabase';
import { PduOf } from '../src/Common/Packet';
import { OBJECT_TYPE, PROPERTY } from '../src/Enumerations/Identifiers';
import { any, Decode, Frames } from '../test/Packets';
import type { Driver } from '../test/program/Driver';

/**
 * Device number `at` has instance FIRST + at, and the peer derives its two-octet address from the
 * same number, so FIRST plus the device count must stay within 65,536.
 */
export const [OWN, FIRST, NETWORK] = [1, 10_000, 900];
const OBJECTS = 50;
const { ANALOG_VALUE } = OBJECT_TYPE;
const { PRESENT_VALUE } = PROPERTY;
const WRITES_PER_SECOND = 200;

/** Half of the objects move by themselves. */
export function objectsOf(device: number): ObjectDatabase {
    // Neighbours run one second apart on the same 60-second wave: device 61 gets phase 1, as
    // device 1 does.
    const parameters = { min: 0, max: 100, periodSeconds: 60, phaseSeconds: device % 60 };
    const Simulation = { algorithm: 'sine', parameters, pauseWhenCommanded: true, pauseWhenOutOfService: true };
    const values = Array.from({ length: OBJECTS }, (_, instance) => {
        // Even instances get the simulation, odd ones only `Writable`; the peer writes to the odd
        // ones alone.
        const BrindorOptions = { Writable: true, ...(instance % 2 === 0 && { Simulation }) };
        return [instance, { 'object-name': `Value ${instance}`, ...DefaultProperties('analog-value'), BrindorOptions }];
    });
    return { 'analog-value': Object.fromEntries(values) as ObjectDatabase[string] };
}

/** The documents of a program that hosts so many devices. */
export const documents = (devices: number) => ({
    'brindor.json': {
        version: 1,
        brindor: { instance: OWN, name: '', objects: {} },
        simulation: {
            networkNumber: NETWORK,
            devices: Array.from({ length: devices }, (_, at) => ({
                ...{ id: `device-${at}`, instance: FIRST + at, name: `Plant ${at}`, enabled: true, template: 'empty' },
                ...{ hasSampleSimulations: true, objects: objectsOf(at) },
            })),
        },
    },
});

interface PeersAnswers {
    /** How long the answered writes have waited, in ms. */
    times: number[];
    /**
     * Writes sent less answers counted, after the last second of waiting.
     */
    missing: number;
}

/** Begins to write to all devices in turn. */
export async function PeerAtWork(program: Driver, devices: number): Promise<{ stop: () => Promise<PeersAnswers> }> {
    const wire = program.site.wire!;
    const sentAt = new Map<string, number>();
    const times: number[] = [];
    const peer = await wire.open(wire.addressOf(0), frame => {
        const invokeId = PduOf(Decode(frame))?.pdu._originalInvokeId ?? '';
        // An answer finds its write by invoke id. Other frames find nothing and are passed over,
        // and the delete keeps a second answer to one write from counting again.
        const at = sentAt.get(invokeId);
        if (at !== undefined) times.push(performance.now() - at);
        sentAt.delete(invokeId);
    });
    let written = 0;
    const write = () => {
        const device = FIRST + (written % devices);
        // High octet first: instance 10,000 becomes 39, 16.
        const address = Buffer.of(device >> 8, device & 0xff);
        // The id has one octet, so it comes round after 256 writes, 1.28 seconds at this rate.
        const invokeId = written % 256;
        const value = {
            objectIdentifier: { type: ANALOG_VALUE, instance: 1 + 2 * (written % 25) },
            propertyIdentifier: PRESENT_VALUE,
            propertyValue: any(4, written),
        };
        sentAt.set(String(invokeId), performance.now());
        peer.send(
            Frames.Request('writeProperty', value, { invokeId, destination: { network: NETWORK, address } }),
            `${program.computer.address}:47808`,
        );
        written++;
    };
    const start = performance.now();
    const pace = setInterval(() => {
        // The number due comes from the clock, not from counting ticks, so a late timer catches
        // up: 100 ms after the start 20 writes are due, however few ticks there were.
        const due = ((performance.now() - start) / 1000) * WRITES_PER_SECOND;
        while (written < due) write();
    }, 5);
    return {
        async stop() {
            clearInterval(pace);
            // Answers still on their way get a second to arrive before the peer closes.
            await sleep(1000);
            peer.close();
            return { times, missing: written - times.length };
        },
    };
}
