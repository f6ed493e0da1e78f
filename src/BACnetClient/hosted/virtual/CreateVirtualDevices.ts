import { loggerObj } from '../../../Common/Host/Logger';
import type { BACnetJSONPacket } from '../../../Common/Packet';
import type { FollowSource } from '../../../Common/Records/Simulations';
import { messageOf } from '../../../Common/Unknown';
import type { VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import type { Clock } from '../../contracts';
import { EffectivePresentValue } from '../objects/ObjectState';
import { IsSimulatedBACnetSCFileEntry } from '../server/CertificateFiles';
import { NotifyValueChanged } from '../server/HostedObjects';
import { DeviceClocks } from './DeviceClocks';
import { DeviceImages } from './DeviceImages';
import { InstanceProbe } from './InstanceProbe';
import { Presence, type PresenceOptions } from './Presence';
import { IsRemote, RemoteFollowSources, type ReadPresentValue } from './RemoteFollowSources';
import { RequestHistory } from './RequestHistory';
import { RunningObjects } from './RunningObjects';
import { NumericValue, SimulationRunner } from './SimulationRunner';
import { Summary, type News } from './Summary';
import { VirtualDeviceFiles } from './VirtualDeviceFiles';
import { VirtualDeviceServices } from './VirtualDeviceServices';
import { VirtualNetwork, type VirtualNetworkOptions } from './VirtualNetwork';
import { VirtualNetworkManager } from './VirtualNetworkManager';

const log = loggerObj.child({ label: 'VirtualNetworkManager' });

const STEP_INTERVAL_MS = 1000;

export interface VirtualDevicesOptions extends VirtualNetworkOptions, Omit<PresenceOptions, 'network' | 'probe'> {
    clock: Clock;
    readPresentValue: ReadPresentValue;
    /** A peer has asked something of a device. */
    recorded(): void;
}

/** Puts the virtual network together, with the devices on it and what they do by themselves. */
export function CreateVirtualDevices({ clock, readPresentValue, recorded, ...options }: VirtualDevicesOptions) {
    const { stack, store, configuration } = options;
    const history = new RequestHistory(clock, recorded);
    const clocks = new DeviceClocks();
    const images = new DeviceImages(clock);
    const remoteSources = new RemoteFollowSources(clock, readPresentValue);
    const runner = new SimulationRunner(store, remoteSources, (object, properties) =>
        NotifyValueChanged(stack, object, properties),
    );
    const network = new VirtualNetwork(options);
    const probe = new InstanceProbe();
    const presence = new Presence({ ...options, network, probe });
    const forget = (instance: number) => {
        history.Forget(instance);
        clocks.ResetClock(instance);
        images.end(instance);
    };
    const manager = new VirtualNetworkManager({ ...options, network, forget, claim: presence.Claim });
    const restartSimulations = (instance: number) => runner.RestartDevice(instance);
    const objects = new RunningObjects({ ...options, clock, network, manager, restartSimulations });
    const common = {
        clock,
        history,
        deviceForInstance: manager.RunningDevice,
        markObjectsChanged: (id: string) => configuration.MarkObjectsChanged(id),
    };
    const certificateFile = (instance: number, file: number) =>
        [store.Objects(instance).file?.[file]].find(IsSimulatedBACnetSCFileEntry);
    const files = new VirtualDeviceFiles({ ...common, images, certificateFile, restoreDevice: objects.RestoreDevice });
    const services = new VirtualDeviceServices({
        ...common,
        clocks,
        runningInstances: manager.runningInstances,
        virtualNetwork: network.NetworkNumberInStack,
        restartDevice: objects.RestartDevice,
    });
    let stepping: NodeJS.Timeout | undefined;

    const step = () => {
        try {
            runner.Tick(clock.elapsed() / 1000);
        } catch (error) {
            log.error(`Simulation step failed: ${messageOf(error)}`);
        }
    };

    return {
        network,
        manager,
        objects,
        clocks,
        files,
        probe,
        remoteSources,
        presence,
        NoteReceivedPacket: (packet: BACnetJSONPacket) => services.NoteReceivedPacket(packet),
        NoteSentPacket: (packet: BACnetJSONPacket | undefined) => services.NoteSentPacket(packet),
        Summary: (news: News) => Summary({ configuration, network, manager, presence, history, clocks, remoteSources, news }),

        /** The value that a source has in the configuration: a preview also reads devices that don't run. */
        configuredValue(source: FollowSource, own: VirtualDeviceConfiguration | undefined): number | undefined {
            if (IsRemote(source)) return remoteSources.Value(source);
            const device = source.deviceId ? configuration.virtualDevices.FindVirtualDevice(source.deviceId) : own;
            const entry = device?.objects[source.objectType]?.[source.objectInstance];
            return entry && NumericValue(EffectivePresentValue(entry));
        },

        /** Once the stack has the Brindor device's callbacks. The devices themselves start with `StartAll`. */
        Register(): void {
            services.RegisterWithStack(stack);
            files.RegisterWithStack(stack);
            objects.RegisterWithStack(stack);
            stack.RegisterCallbackMaySpeak(presence.MaySpeak);
            stepping = setInterval(step, STEP_INTERVAL_MS).unref();
        },

        Stop(): void {
            clearInterval(stepping);
            network.Stop();
            presence.Stop();
        },
    };
}

export type VirtualDeviceParts = ReturnType<typeof CreateVirtualDevices>;
