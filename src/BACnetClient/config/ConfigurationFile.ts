/** What "brindor.json" holds: its checks, what a valid file becomes in memory, and what is written back. */
import { randomUUID } from 'node:crypto';
import { loggerObj } from '../../Common/Host/Logger';
import { ValidateDeviceInstance } from '../../Common/Records/BrindorState';
import { isRecord } from '../../Common/Unknown';
import { FillRequiredProperties } from '../hosted/objects/Defaults';
import { BrindorDeviceProperties, DefaultBrindorDeviceName, VirtualDeviceProperties } from '../hosted/objects/DeviceProperties';
import { SampleSimulation } from '../hosted/objects/DeviceTemplates';
import { IsObjectDatabase, ObjectsOf, type ObjectDatabase, type ObjectEntry } from '../hosted/objects/ObjectDatabase';
import { IsOutOfService } from '../hosted/objects/ObjectState';
import { CheckSimulation, Initial, Shape, SimulationFamilyOf, TargetProperty } from '../hosted/simulation/SimulationEngine';
import { RenumberReferences } from './InstanceReferences';
import { UpgradeVirtualDevicePassword, type PasswordDigest } from './VirtualDevicePassword';

const log = loggerObj.child({ label: 'BrindorConfiguration' });

export const CONFIGURATION_VERSION = 1;
/** Rebuilt on every connect. */
const RUNTIME_ONLY_OBJECT_TYPES = ['network-port'];
export const BACNET_SC_SIMULATED_FILE_MARKER = 'BACnetSC.SimulatedCertificateFile';

/** 135-2024 gave these properties new names, and the tables know only those. */
export const LEGACY_PROPERTY_NAMES = [
    ['max-master', 'max-manager'],
    ['auto-slave-discovery', 'auto-subordinate-discovery'],
    ['manual-slave-address-binding', 'manual-subordinate-address-binding'],
    ['slave-address-binding', 'subordinate-address-binding'],
    ['slave-proxy-enable', 'subordinate-proxy-enable'],
] as const;

/** Members that a later version adds are carried along. */
export interface VirtualDeviceConfiguration {
    /** Stays when the instance or the name changes. */
    id: string;
    instance: number;
    name: string;
    enabled: boolean;
    template: string;
    /** Sample points of older files lack their simulations. They get them once: the user may take them off again. */
    hasSampleSimulations?: boolean;
    objects: ObjectDatabase;
    passwordDigest?: PasswordDigest;
}

export interface BrindorConfigurationData {
    version: typeof CONFIGURATION_VERSION;
    brindor: { instance: number | null; name: string; objects: ObjectDatabase };
    simulation: {
        networkNumber: number | null;
        /** The last one that other routers have learned from us. */
        announcedNetworkNumber?: number;
        devices: VirtualDeviceConfiguration[];
    };
    /** Carried along unread. */
    network?: Record<string, unknown>;
}

export const NewDeviceId = (): string => randomUUID();

/** No instance until the user gives one, so that two installations never come up as the same device. */
export function BuildDefaults(): BrindorConfigurationData {
    return {
        version: CONFIGURATION_VERSION,
        brindor: { instance: null, name: DefaultBrindorDeviceName(), objects: { device: {} } },
        simulation: { networkNumber: null, devices: [] },
    };
}

function brindorProblems(brindor: unknown): string[] {
    if (!isRecord(brindor)) return ['brindor is missing.'];
    const problems: string[] = [];
    const instanceProblem = brindor.instance !== null && ValidateDeviceInstance(brindor.instance);
    if (instanceProblem) problems.push(`brindor.instance: ${instanceProblem}`);
    if (typeof brindor.name !== 'string') problems.push('brindor.name must be text.');
    if (!IsObjectDatabase(brindor.objects)) problems.push('brindor.objects must be an object table.');
    return problems;
}

const isNetworkNumber = (value: unknown) => typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= 65534;

const isComplete = ({ id, name, enabled, objects }: Record<string, unknown>) =>
    typeof id === 'string' && typeof name === 'string' && typeof enabled === 'boolean' && IsObjectDatabase(objects);

function simulationProblems(simulation: unknown): string[] {
    if (!isRecord(simulation) || !Array.isArray(simulation.devices)) return ['simulation.devices must be a list.'];
    const problems: string[] = [];
    if (simulation.networkNumber !== null && !isNetworkNumber(simulation.networkNumber)) {
        problems.push('simulation.networkNumber must be 1..65534 or null.');
    }
    const instances = new Set<unknown>();
    for (const [index, device] of simulation.devices.entries()) {
        const label = `simulation.devices[${index}]`;
        if (!isRecord(device) || !isComplete(device)) {
            problems.push(`${label} is incomplete.`);
            continue;
        }
        const problem = ValidateDeviceInstance(device.instance);
        if (problem) problems.push(`${label}.instance: ${problem}`);
        else if (instances.has(device.instance)) problems.push(`${label}.instance ${device.instance} is used twice.`);
        instances.add(device.instance);
    }
    return problems;
}

/** All the problems at once, so that the user can mend them in one go. */
export function Validate({ brindor, simulation, network }: Record<string, unknown>): string[] {
    const networkProblems = network === undefined || isRecord(network) ? [] : ['network must be an object.'];
    return [...brindorProblems(brindor), ...simulationProblems(simulation), ...networkProblems];
}

/** Answers how many properties it renamed. */
export function RenameLegacyPropertyNames(objects: ObjectDatabase, device: string): number {
    let count = 0;
    for (const { objectType, instance, entry } of ObjectsOf(objects)) {
        for (const [old, name] of LEGACY_PROPERTY_NAMES) {
            if (!(old in entry)) continue;
            if (!(name in entry)) entry[name] = entry[old];
            delete entry[old];
            count++;
            log.info(`${device} ${objectType} ${instance}: property ${old} is now ${name} (135-2024).`);
        }
    }
    return count;
}

/** A new table over the same entries. */
function filterObjects(objects: ObjectDatabase, keep: (objectType: string, entry: ObjectEntry) => boolean): ObjectDatabase {
    return Object.fromEntries(
        Object.entries(objects).map(([objectType, instances]) => [
            objectType,
            Object.fromEntries(Object.entries(instances).filter(([, entry]) => keep(objectType, entry))),
        ]),
    );
}

const isEmpty = (instances: object) => Object.keys(instances).length === 0;

function KeepBrindorObjectsOnly(objects: ObjectDatabase): ObjectDatabase {
    const kept = filterObjects(objects, (objectType, entry) => objectType === 'device' || Boolean(entry.BrindorOptions?.Owner));
    const dropped = ObjectsOf(objects).length - ObjectsOf(kept).length;
    if (dropped > 0) {
        log.info(
            `Removed ${dropped} simulated object(s) from the Brindor device: simulated points belong on virtual devices now.`,
        );
    }
    return Object.fromEntries(Object.entries(kept).filter(([, instances]) => !isEmpty(instances)));
}

/** Makes the Device object match the instance and the name. What it has saved wins over the defaults. */
export function NormalizeBrindorDevice({ instance, name, objects }: BrindorConfigurationData['brindor']): void {
    const [saved] = Object.values(objects.device ?? {});
    objects.device = instance === null ? {} : { [instance]: { ...BrindorDeviceProperties(name), ...saved, 'object-name': name } };
}

function fillRequiredProperties({ instance: device, objects }: VirtualDeviceConfiguration): void {
    for (const { objectType, instance, entry } of ObjectsOf(objects)) {
        const added = FillRequiredProperties(objectType, entry, Number(instance));
        if (added.length > 0)
            log.debug(`Virtual device ${device}, ${objectType} ${instance}: added the required ${added.join(', ')}.`);
    }
}

/** Makes the one Device object match the record, and completes all others. */
export function NormalizeVirtualDevice(device: VirtualDeviceConfiguration): void {
    const { instance, name, objects } = device;
    const [saved] = Object.values(objects.device ?? {});
    const own = saved ?? {};
    Object.assign(own, { ...VirtualDeviceProperties(name), ...saved, 'object-name': name });
    objects.device = { [instance]: own };
    fillRequiredProperties(device);
}

function fillSampleSimulations(device: VirtualDeviceConfiguration): void {
    if (device.hasSampleSimulations) return;
    device.hasSampleSimulations = true;
    for (const { objectType, instance, entry } of ObjectsOf(device.objects)) {
        const name = String(entry['object-name'] ?? '');
        const simulation = entry.BrindorOptions?.Simulation ? null : SampleSimulation(objectType, instance, name);
        if (!simulation) continue;
        entry.BrindorOptions = { ...entry.BrindorOptions, Simulation: simulation };
        log.info(
            `Virtual device ${device.instance}, ${objectType} ${instance} (${name}): gave the sample point its ${simulation.algorithm} simulation.`,
        );
    }
}

/** A block that was copied in the file and given a new instance still has the id and the Device object's key of its source. */
function separateCopy(device: VirtualDeviceConfiguration, earlierIds: ReadonlySet<string>): boolean {
    const isRepeated = earlierIds.has(device.id);
    if (isRepeated) {
        device.id = NewDeviceId();
        log.info(`Virtual device ${device.instance} had the id of another one and got its own.`);
    }
    const [first] = Object.entries(device.objects.device ?? {});
    if (!first || device.objects.device?.[device.instance]) return isRepeated;
    const [source, own] = first;
    device.objects.device = { [device.instance]: own };
    RenumberReferences(device.objects, Number(source), device.instance);
    log.info(`Virtual device ${device.instance}: its Device object now has that instance.`);
    return true;
}

/** The record in memory for a file that passed `Validate`, and whether the file has to be written again. */
export function FromFileData(file: BrindorConfigurationData): { data: BrindorConfigurationData; needsSave: boolean } {
    const { networkNumber, announcedNetworkNumber, devices } = file.simulation;
    const objects = KeepBrindorObjectsOnly(file.brindor.objects);
    const changes = [RenameLegacyPropertyNames(objects, 'Brindor device') > 0];
    const ids = new Set<string>();
    for (const device of devices) {
        changes.push(
            RenameLegacyPropertyNames(device.objects, `Virtual device ${device.instance}`) > 0,
            UpgradeVirtualDevicePassword(device),
            separateCopy(device, ids),
        );
        ids.add(device.id);
        fillRequiredProperties(device);
        fillSampleSimulations(device);
    }
    const data: BrindorConfigurationData = {
        version: CONFIGURATION_VERSION,
        // A file taken to another computer takes that computer's name.
        brindor: { instance: file.brindor.instance, name: DefaultBrindorDeviceName(), objects },
        simulation: { networkNumber, ...(announcedNetworkNumber !== undefined && { announcedNetworkNumber }), devices },
        ...(file.network && { network: file.network }),
    };
    return { data, needsSave: changes.includes(true) };
}

/** A simulated object is saved with the value that its simulation starts from, unless somebody has taken it out of service. */
function savedEntry(objectType: string, entry: ObjectEntry): ObjectEntry {
    const family = SimulationFamilyOf(objectType);
    const checked = CheckSimulation(objectType, entry.BrindorOptions?.Simulation);
    if (checked.ok && checked.value.pauseWhenOutOfService && IsOutOfService(entry)) return entry;
    const start = checked.ok ? Initial(checked.value) : null;
    return start === null || !family ? entry : { ...entry, [TargetProperty(entry)]: Shape(family, start, entry, objectType) };
}

/** What is saved of a device's objects: a new table, for the most part over the same entries. */
export function PersistableObjects(objects: ObjectDatabase): ObjectDatabase {
    const kept = filterObjects(
        objects,
        (objectType, entry) => objectType !== 'file' || entry.BrindorOptions?.Owner !== BACNET_SC_SIMULATED_FILE_MARKER,
    );
    for (const objectType of RUNTIME_ONLY_OBJECT_TYPES) delete kept[objectType];
    if (kept.file && isEmpty(kept.file)) delete kept.file;
    for (const { objectType, instance, entry } of ObjectsOf(kept)) {
        if (entry.BrindorOptions?.Simulation) kept[objectType]![instance] = savedEntry(objectType, entry);
    }
    return kept;
}

/** What is written. It shares the entries with the record in memory: turn it into text at once. */
export function ToFileData({ brindor, simulation, network }: BrindorConfigurationData): BrindorConfigurationData {
    return {
        version: CONFIGURATION_VERSION,
        brindor: { ...brindor, objects: PersistableObjects(brindor.objects) },
        simulation: {
            ...simulation,
            devices: simulation.devices.map(device => ({ ...device, objects: PersistableObjects(device.objects) })),
        },
        ...(network && { network }),
    };
}
