/** What the main window is told of the virtual network. */
import type { SimulationSummary, VirtualDeviceSummary, VirtualObjectSummary } from '../../../Common/Records/BrindorState';
import type { VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import { ObjectValueKind } from '../objects/DeviceTemplates';
import { AlgorithmFor } from '../objects/IntrinsicReporting';
import { ObjectTypeNumber } from '../objects/Names';
import { ObjectsOf, WritablePropertiesOf, type ObjectEntry } from '../objects/ObjectDatabase';
import { ActivePriority, EffectivePresentValue, IsCommandable } from '../objects/ObjectState';
import { IsStackObjectType, IsTableObjectType } from '../objects/ObjectTypes';
import type { BrindorConfiguration } from '../../config/BrindorConfiguration';
import { DescribeOffset, type DeviceClocks } from './DeviceClocks';
import type { Presence } from './Presence';
import type { RemoteFollowSources } from './RemoteFollowSources';
import type { RequestHistory } from './RequestHistory';
import type { VirtualNetwork } from './VirtualNetwork';
import type { VirtualNetworkManager } from './VirtualNetworkManager';

/** What the main window doesn't have yet. */
export interface News {
    /** Of a large plant the objects are told in turn. */
    hasObjects(id: string): boolean;
    /**
     * True makes describeDevice include the request history; `revision` is the history's current
     * one for the running instance.
     */
    hasRequests(id: string, revision: number): boolean;
}

interface Described {
    configuration: BrindorConfiguration;
    network: VirtualNetwork;
    manager: VirtualNetworkManager;
    presence: Presence;
    history: RequestHistory;
    clocks: DeviceClocks;
    remoteSources: RemoteFollowSources;
    news: News;
}

/**
 * 0 and false stay visible as '0' and 'false'; just null and undefined become empty text.
 */
const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));

function kindOf(objectType: string, entry: ObjectEntry): VirtualObjectSummary['kind'] {
    // A stack type counts as 'stack' once its entry has a Structure; without one the kind is null.
    const stackKind = IsStackObjectType(objectType) && entry.BrindorOptions?.Structure ? 'stack' : null;
    // The value kind wins over the other two, and a table type is 'other' whether or not it has a
    // Structure.
    return ObjectValueKind(objectType) ?? (IsTableObjectType(objectType) ? 'other' : stackKind);
}

function describeObject(objectType: string, instance: string, entry: ObjectEntry, remoteSources: RemoteFollowSources) {
    // Splits off our own options, so `properties` holds just the object's properties. The copy is
    // shallow: arrays and records inside are still those of the entry and must not be changed
    // here.
    const { BrindorOptions: options, ...properties } = entry;
    // For a commandable object presentValue below is the Relinquish_Default, the value that
    // applies while nothing is commanded. What the object shows at the moment is in
    // effectiveValue, so the two differ while a command with another value is active.
    const commandable = IsCommandable(entry);
    return {
        objectType,
        objectTypeValue: ObjectTypeNumber(objectType) ?? null,
        objectInstance: Number(instance),
        name: textOf(entry['object-name']),
        description: textOf(entry.description),
        commandable,
        presentValue: entry[commandable ? 'relinquish-default' : 'present-value'] ?? null,
        activePriority: ActivePriority(entry) ?? null,
        effectiveValue: EffectivePresentValue(entry) ?? null,
        units: (entry.units as number | undefined) ?? null,
        numberOfStates: (entry['number-of-states'] as number | undefined) ?? null,
        kind: kindOf(objectType, entry),
        writable: Boolean(options?.Writable),
        properties,
        writableProperties: WritablePropertiesOf(entry),
        simulation: (options?.Simulation ?? null) as VirtualObjectSummary['simulation'],
        followSources: remoteSources.StatusesOf(options?.Simulation),
        intrinsic: (options?.Intrinsic ?? null) as VirtualObjectSummary['intrinsic'],
        intrinsicAlgorithm: AlgorithmFor(objectType),
        structure: (options?.Structure ?? null) as VirtualObjectSummary['structure'],
    } satisfies VirtualObjectSummary;
}

/**
 * Type names in plain string order, then instances as numbers, so that 2 comes before 10.
 */
const byTypeAndInstance = (one: VirtualObjectSummary, other: VirtualObjectSummary) =>
    one.objectType === other.objectType ? one.objectInstance - other.objectInstance : one.objectType < other.objectType ? -1 : 1;

/**
 * The device object is left out here, since describeDevice tells of the device itself. ObjectsOf
 * gives instances as text, which describeObject turns into numbers before the sort needs them.
 */
const describeObjects = ({ objects }: VirtualDeviceConfiguration, remoteSources: RemoteFollowSources) =>
    ObjectsOf(objects)
        .filter(({ objectType }) => objectType !== 'device')
        .map(({ objectType, instance, entry }) => describeObject(objectType, instance, entry, remoteSources))
        .sort(byTypeAndInstance);

function describeDevice(device: VirtualDeviceConfiguration, parts: Described): VirtualDeviceSummary {
    const { manager, presence, history, clocks, remoteSources, news } = parts;
    const { id, instance, name, enabled, template } = device;
    // The instance in the stack may differ from the configured one. Silencing, clock offset and
    // history are looked up by the running instance, while the summary's `instance` stays the
    // configured one. A device that has none in the stack falls back to its configuration.
    const running = manager.InstanceInStack(device) ?? instance;
    const clockOffsetMs = clocks.ClockOffsetMs(running);
    // Silence outranks the manager's status. The two spreads at the end add no key at all when
    // there is no news, so the receiver can tell "nothing new" from an empty list and must keep
    // what it has.
    return {
        id,
        instance,
        name,
        enabled,
        template,
        status: presence.IsSilenced(running) ? 'silent' : manager.Status(device),
        hasPassword: device.passwordDigest !== undefined,
        clockOffsetMs,
        clockOffsetText: DescribeOffset(clockOffsetMs),
        ...(news.hasRequests(id, history.Revision(running)) && { serviceEvents: history.ServiceEvents(running) }),
        ...(news.hasObjects(id) && { objects: describeObjects(device, remoteSources) }),
    };
}

/**
 * Builds the whole summary anew at each call. The configured network number and the one in the
 * stack are told separately, because they can differ.
 */
export const Summary = (parts: Described): SimulationSummary => ({
    networkNumber: parts.configuration.Current().simulation.networkNumber,
    networkInStack: parts.network.NetworkNumberInStack(),
    devices: parts.configuration.virtualDevices.List().map(device => describeDevice(device, parts)),
});
