/** Which device a notification is from. That is worked out at each look: the tree may learn of the device later. */
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { EventNotification } from '../Common/Logs/EventNotification';
import { SecondWayTo } from '../Common/Values/Ways';
import { useDeviceHealthStore } from './DeviceHealth';
import { deviceTree } from './DeviceTreeDatabase';

export interface Notified extends Partial<Pick<EventNotification, 'deviceInstance'>> {
    /** The address that it came from. */
    networkKey?: string;
}

const healthOf = (path: string) => useDeviceHealthStore().getRecord(path);
const devicesWith = (instance: number | null = null): string[] =>
    deviceTree.WithInstance(instance ?? NaN).map(({ _meta }) => _meta.path);

/** Whether several devices wrongly have this instance. One that has moved may be in the tree twice, but answers at one address. */
export function HasTwins(instance: number | null): boolean {
    const [one = '', ...others] = devicesWith(instance).filter(path => healthOf(path).answeredBy === 'itself');
    return others.some(other => !SecondWayTo(one, other));
}

export const StationOf = (networkKey = ''): string | false => networkKeyDecoder.GetRouterNetworkKey(networkKey);

/** The key that the notifying device has if it is at the address that the notification came from. */
export const SenderKeyOf = ({ networkKey, deviceInstance }: Notified): string => `${StationOf(networkKey)}/${deviceInstance}`;

/** Whether it is there. Without an answer from there the tree decides. */
export function IsAtSender(notification: Notified): boolean {
    const key = SenderKeyOf(notification);
    const { answeredBy } = healthOf(key);
    return answeredBy ? answeredBy === 'itself' : devicesWith(notification.deviceInstance).includes(key);
}

/**
 * The device that a notification is from, where that is known, else the address that it came from: a Notification Forwarder
 * passes on those of others, and can't acknowledge them.
 */
export function NotifierKeyOf(notification: Notified): string {
    const { networkKey = '', deviceInstance } = notification;
    const key = SenderKeyOf(notification);
    if (IsAtSender(notification)) return key;
    // Until it has answered, whoever has sent it may be another device than the known one.
    const { inFlight, answeredBy } = healthOf(key);
    if (inFlight && !answeredBy) return networkKey;
    // One that has moved sends from its new address, while another device answers at the known one.
    const [device, twin] = devicesWith(deviceInstance).filter(path => healthOf(path).answeredBy !== 'another');
    return device && !twin ? device : networkKey;
}

export const SourceStationOf = (notification: Notified): string | false => StationOf(NotifierKeyOf(notification));
export const HaveOneSource = (a: Notified, b: Notified): boolean => SourceStationOf(a) === SourceStationOf(b);
