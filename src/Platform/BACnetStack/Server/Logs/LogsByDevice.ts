import type { HostedDevice, HostedObject } from '../Model/Device';
import type { Log } from './Log';

/** The logs of one type that keep what reaches their device. */
export class LogsByDevice<Content> {
    private readonly logs = new WeakMap<HostedDevice, Set<Log<Content>>>();

    /** Until the object goes. */
    add({ device, endings }: HostedObject, log: Log<Content>): Log<Content> {
        const ofDevice = this.logs.get(device) ?? new Set();
        this.logs.set(device, ofDevice.add(log));
        endings.push(() => ofDevice.delete(log));
        return log;
    }

    record(device: HostedDevice, content: Content): void {
        for (const log of this.logs.get(device) ?? []) log.record(content);
    }
}
