/** Which device a notification is from. That is worked out at each look: the tree may learn of the device later. */
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { EventNotification } from '../Common/Logs/EventNotification';
import { useDeviceHealthStore } from './DeviceHealth';
import { deviceTree } from './DeviceTreeDatabase';

interface Notified extends Partial<Pick<EventNotification, 'deviceInstance'>> {
    /** The address that it came from. */
    networkKey?: string;
}

const answererOf = (path: string) => useDeviceHealthStore().getRecord(path).answeredBy;

/** Whether several devices wrongly have this instance. One that has moved may be in the tree twice, but answers at one address. */
export const HasTwins = (instance: number | null): boolean =>
    deviceTree.WithInstance(instance ?? NaN).filter(({ _meta }) => answererOf(_meta.path) === 'itself').length > 1;

export const StationOf = (networkKey = ''): string | false => networkKeyDecoder.GetRouterNetworkKey(networkKey);

/**
 * The device that a notification is from, where the tree knows that, else the address that it came from: a Notification
 * Forwarder passes on those of others, and can't acknowledge them.
 */
export function NotifierKeyOf({ networkKey = '', deviceInstance }: Notified): string {
    const known = deviceTree.WithInstance(deviceInstance ?? NaN).map(({ _meta }) => _meta.path);
    const sender = known.find(path => StationOf(path) === StationOf(networkKey));
    if (sender) return sender;
    // One that has moved sends from its new address, while another device answers at the known one.
    const [device, twin] = known.filter(path => answererOf(path) !== 'another');
    return device && !twin ? device : networkKey;
}

export const SourceStationOf = (notification: Notified): string | false => StationOf(NotifierKeyOf(notification));
export const HaveOneSource = (a: Notified, b: Notified): boolean => SourceStationOf(a) === SourceStationOf(b);
