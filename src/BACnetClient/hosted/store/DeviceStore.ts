import type { HostedDeviceSummary } from '../../../Common/Records/BrindorState';
import type { ObjectDatabase } from '../objects/ObjectDatabase';

export interface HostedDevice extends HostedDeviceSummary {
    /** The very table that the configuration saves. */
    objects: ObjectDatabase;
}

/** The devices that the stack holds, so that each callback answers from the table of the device it is asked about. */
export class DeviceStore {
    private readonly devices = new Map<number, HostedDevice>();

    /** There is one Brindor device: a renumbered one takes the place of the old. */
    Register(device: HostedDevice): void {
        const earlier = device.role === 'brindor' && this.Brindor();
        if (earlier) this.Unregister(earlier.instance);
        this.devices.set(device.instance, device);
    }

    Unregister(instance: number): boolean {
        return this.devices.delete(instance);
    }

    Get(instance: number): HostedDevice | undefined {
        return this.devices.get(instance);
    }

    /** An empty table for a device that isn't hosted. */
    Objects(instance: number): ObjectDatabase {
        return this.Get(instance)?.objects ?? {};
    }

    Brindor(): HostedDevice | undefined {
        return [...this.devices.values()].find(({ role }) => role === 'brindor');
    }

    /** The Brindor device first, then by instance. */
    List(): HostedDeviceSummary[] {
        const rank = ({ role, instance }: HostedDeviceSummary) => (role === 'brindor' ? -1 : instance);
        return [...this.devices.values()].map(({ objects: _objects, ...summary }) => summary).sort((a, b) => rank(a) - rank(b));
    }

    Instances(): number[] {
        return this.List().map(({ instance }) => instance);
    }

    Clear(): void {
        this.devices.clear();
    }
}
