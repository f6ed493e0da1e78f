import type { HostedDeviceSummary } from '../../../Common/Records/BrindorState';
import type { ObjectDatabase, ObjectEntry } from '../objects/ObjectDatabase';

export interface HostedDevice extends HostedDeviceSummary {
    /** The very table that the configuration saves. */
    objects: ObjectDatabase;
}

/** The devices that the stack holds, so that each callback answers from the table of the device it is asked about. */
export class DeviceStore {
    /** Objects whose initial values a peer is still writing. It may set whatever the editor could. */
    readonly beingCreated = new Set<ObjectEntry>();
    private readonly devices = new Map<number, HostedDevice>();
    private readonly byId = new Map<string, HostedDevice>();
    private sorted: readonly HostedDevice[] | undefined;

    /** There is one Brindor device: a renumbered one takes the place of the old. */
    Register(device: HostedDevice): void {
        const earlier = device.role === 'brindor' && this.Brindor();
        if (earlier) this.Unregister(earlier.instance);
        this.devices.set(device.instance, device);
        if (device.id !== undefined) this.byId.set(device.id, device);
        this.sorted = undefined;
    }

    Unregister(instance: number): boolean {
        const id = this.Get(instance)?.id;
        if (id !== undefined) this.byId.delete(id);
        this.sorted = undefined;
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

    /** By the id that a virtual device has in the configuration. */
    WithId(id: string): HostedDevice | undefined {
        return this.byId.get(id);
    }

    HasVirtual(): boolean {
        return this.byId.size > 0;
    }

    /** The Brindor device first, then by instance. */
    All(): readonly HostedDevice[] {
        const rank = ({ role, instance }: HostedDevice) => (role === 'brindor' ? -1 : instance);
        return (this.sorted ??= [...this.devices.values()].sort((a, b) => rank(a) - rank(b)));
    }

    List(): HostedDeviceSummary[] {
        const parentInstance = this.Brindor()?.instance;
        return this.All().map(({ objects: _objects, ...summary }) =>
            summary.role === 'virtual' && parentInstance !== undefined ? { ...summary, parentInstance } : summary,
        );
    }

    Instances(): number[] {
        return this.List().map(({ instance }) => instance);
    }
}
