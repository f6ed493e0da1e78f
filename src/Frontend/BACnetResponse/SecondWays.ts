import { NetworkKeyDecoder } from '../bridge';
import { SecondWayTo, type SecondWay } from '../Common/Values/Ways';
import { NetworkSession } from '../stores/Brindor';
import type { DeviceEntry, DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import { NotificationsInstance } from '../stores/Notifications';
import { useOwnDevicesStore } from '../stores/OwnDevices';

/** The routers through which devices of that network have been heard in this network session. */
const routersTo = (network: number, tree: DeviceTreeDatabase): string[] =>
    Object.values(tree.GetDatabase())
        .filter(({ _meta, heardIn }) => _meta.destinationNetwork === network && heardIn === NetworkSession.value)
        .map(({ _meta }) => _meta.connectionString)
        .sort();

const texts: Record<SecondWay, (network: number, routers: string) => { heading: string; message: string; advice: string }> = {
    router: (network, routers) => ({
        heading: `Several routers lead to network ${network}`,
        advice: `Its devices are heard through ${routers}. They lead either to one network, or to two with the same number.`,
        message:
            'BACnet allows one way to each network. Leave one router for each, and give each network a number of its own. ' +
            'If a router has only moved, choose Clear Network Tree and scan again.',
    }),
    loop: (network, routers) => ({
        heading: `Network ${network} leads back to this network`,
        advice: `Devices that are heard directly are heard again through ${routers}: a loop.`,
        message: 'BACnet allows one way between two networks. Take the others away, or messages go round and come twice.',
    }),
};

/** A whole network is heard twice: it is told of once, not for each of its devices. */
function tell(way: SecondWay, network: number, tree: DeviceTreeDatabase): void {
    const name = `second-way-${way}-${network}`;
    const notice = texts[way](network, routersTo(network, tree).join(' and '));
    if (NotificationsInstance.list.get(name)?.advice === notice.advice) return;
    NotificationsInstance.push(name, {
        ...notice,
        type: 'warning',
        isDismissable: true,
        isOfTree: true,
        action: { type: 'dialog', label: 'Open Networks', href: 'NetworkMap' },
    });
}

/**
 * Comes when a device is heard. The first one behind a router shows whether another leads to the same network, where other devices may
 * be. Who else has the network of our virtual devices is told by the client window.
 */
export function ReviewRouters(deviceKey: string, tree: DeviceTreeDatabase): void {
    const connection = tree.GetDatabase()[NetworkKeyDecoder.GetConnectionNetworkKey(deviceKey) || ''];
    if (!connection || connection.heardIn === NetworkSession.value || useOwnDevicesStore().HostedKindOf(deviceKey)) return;
    connection.heardIn = NetworkSession.value;
    const { destinationNetwork } = connection._meta;
    if (destinationNetwork > 0 && routersTo(destinationNetwork, tree).length > 1) tell('router', destinationNetwork, tree);
}

/**
 * The key by which this device is among its `namesakes` already, though it was heard on another way; else its own. Tells the user of
 * two ways, if wanted.
 */
export function FirstWayTo(
    deviceKey: string,
    namesakes: readonly DeviceEntry[],
    tree: DeviceTreeDatabase,
    isToTell: boolean,
): string {
    for (const { _meta } of namesakes) {
        if (_meta.path === deviceKey) break;
        const way = SecondWayTo(_meta.path, deviceKey);
        if (!way) continue;
        const networks = [_meta.path, deviceKey].map(NetworkKeyDecoder.GetDestinationNetwork);
        if (isToTell) tell(way, Math.max(...networks), tree);
        return _meta.path;
    }
    return deviceKey;
}
