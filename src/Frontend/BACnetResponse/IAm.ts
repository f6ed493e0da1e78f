import { Member, MembersOf, ObjectIdOf, type BACnetJSONPacket, type PacketNode } from '../../Common/Packet';
import type { RequestData } from '../../Common/Records/Replies';
import { WILDCARD_INSTANCE } from '../../Common/taskParameters';
import { IsIdentityRead, type NumberOrText } from '../../Common/Tasks';
import { DeviceHealthPoller } from '../BACnetActions/DeviceHealthPoller';
import { BACnetEnumerations, NetworkKeyDecoder } from '../bridge';
import { EscapeHtml } from '../../Common/EscapeHtml';
import { emitter } from '../Common/EventBus';
import type { DeviceEntry, DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import { LocalDeviceInstances } from '../stores/Brindor';
import { IsHeard } from '../stores/FromBefore';
import { NotificationsInstance } from '../stores/Notifications';
import { useOwnDevicesStore } from '../stores/OwnDevices';
import type { PropertyMap } from '../stores/PropertyMap';
import { CreatePropertyNode } from './PropertyNode';
import { FirstWayTo, ReviewRouters } from './SecondWays';

const OURS = 'This Brindor';

/** What to do about devices that share an instance. */
export const DuplicateAdvice = (sources: readonly string[]): string =>
    sources.includes(OURS)
        ? 'One of them is this Brindor: choose another instance for it on the Connect page.'
        : 'If it has only moved, choose Clear Network Tree and scan again. If there are several, first give each of them an instance of its own.';

/** A gateway may speak for hundreds of devices from one address. */
const MOST_ASKED = 64;
/** Anybody can announce one instance from thousands. */
const MOST_NAMESAKES = 64;

/** The members that stand for a property of the Device object; the others go under their own name. */
const IAmKeyMapLookup = new Map([
    ['MaxApduLengthAccepted', 62],
    ['SegmentationSupported', 107],
    ['VendorId', 120],
]);

const CreatePropertyIdentifier = (key: NumberOrText): PacketNode => ({
    _text: BACnetEnumerations.GetNameByValue(key, 'BACnetPropertyIdentifier') || String(key),
    _datatype: '9',
    _value: String(key),
});

const CreatePropertyValue = ({ _text, _datatype = '', _value }: PacketNode): PacketNode => ({
    [BACnetEnumerations.GetNameByValue(_datatype, 'BACnetDataTypes') || 'Unknown']: { _text, _datatype, _value },
});

/** Such as "IP 192.168.1.1:47808 (Network 1000, MAC 0A)". The devices of a hub differ by their MAC alone. */
export function BuildSourceLabel(networkKey: string): string {
    const { physicalLayer, connectionString, destinationNetwork, destinationAddress } =
        NetworkKeyDecoder.GetNetworkObject(networkKey);
    const network = destinationNetwork === 0 ? '' : `Network ${destinationNetwork}, `;
    const route = destinationAddress ? ` (${network}MAC ${destinationAddress})` : '';
    return `${physicalLayer || '?'} ${connectionString || '?'}${route}`;
}

/** A virtual device of ours is silent on the network, and answers us, where another device has its instance. */
const hasLeft = ({ _meta: { path, deviceInstance } }: DeviceEntry, tree: DeviceTreeDatabase): boolean =>
    tree.missing.has(path) ||
    DeviceHealthPoller.IsReplaced(path) ||
    (useOwnDevicesStore().HostedKindOf(path) !== undefined && !LocalDeviceInstances.value.includes(deviceInstance));

function firstOf(devices: readonly DeviceEntry[], most: number, holds: (device: DeviceEntry) => boolean): DeviceEntry[] {
    const found: DeviceEntry[] = [];
    for (const device of devices) {
        if (found.length === most) break;
        if (holds(device)) found.push(device);
    }
    return found;
}

/**
 * Comes after each news of who is there: a device of that instance has been heard, or is missed. The user is told at each announcement,
 * else only of a duplicate that is new. What was told of another building, or has been mended, is withdrawn.
 */
export function ReviewDuplicates(instance: number, tree: DeviceTreeDatabase, isAnnounced = false): void {
    const name = `duplicate-device-id-${instance}`;
    const known = tree.WithInstance(instance);
    const namesakes = firstOf(known, MOST_NAMESAKES, device => IsHeard(device) && !hasLeft(device, tree));
    // A device is one, on however many ways it is heard, and our own at however many addresses it and the routers announce it.
    const sourceOf = ({ _meta: { path } }: DeviceEntry) =>
        ['own', 'routed'].includes(useOwnDevicesStore().HostedKindOf(path) ?? '')
            ? OURS
            : BuildSourceLabel(FirstWayTo(path, namesakes, tree, isAnnounced));
    const sources = [...new Set(namesakes.map(sourceOf))];
    if (sources.length < 2) {
        // After a reconnect the others may yet be heard.
        if (firstOf(known, 2, device => !hasLeft(device, tree)).length > 1) return;
        tree.MarkDuplicates(known);
        if (NotificationsInstance.list.has(name)) NotificationsInstance.remove(name);
        return;
    }
    if (!isAnnounced && namesakes.every(({ duplicateSources }) => duplicateSources)) return;
    tree.MarkDuplicates(namesakes, sources);
    NotificationsInstance.push(name, {
        heading: `Duplicate device ID ${instance} detected`,
        type: 'error',
        isDismissable: true,
        isOfTree: true,
        message:
            `Device ID ${instance} is being advertised by ${sources.length} different addresses on the network. ` +
            'BACnet device instance numbers must be unique across the internetwork.',
        advice: DuplicateAdvice(sources),
        htmlDescription: true,
        fullDescription:
            `Device instance <strong>${instance}</strong> responded to discovery from ${sources.length} distinct source addresses:` +
            `<ul>${sources.map(source => `<li>${EscapeHtml(source)}</li>`).join('')}</ul>` +
            'BACnet device instance numbers must be unique across the entire internetwork. ' +
            'Two or more devices sharing the same ID will cause unreliable reads, writes, and routing. ' +
            'Reconfigure the duplicate device(s) to use unique device instance numbers.',
    });
}

function TellOfMissingInstances(tree: DeviceTreeDatabase): void {
    const { length: devices } = tree.WithInstance(WILDCARD_INSTANCE).filter(IsHeard);
    if (devices === 0) return NotificationsInstance.remove('devices-without-instance');
    const they = devices === 1 ? 'A device has' : `${devices} devices have`;
    NotificationsInstance.push('devices-without-instance', {
        heading: `${they} no instance number yet`,
        type: 'warning',
        isDismissable: true,
        isOfTree: true,
        message: `Devices that aren't configured yet announce themselves as ${WILDCARD_INSTANCE}.`,
        advice: 'Give each such device an instance of its own, then choose Clear Network Tree and scan again.',
    });
}

/** A device that has got its instance has left no other behind. */
function ForgetUnconfigured(address: string, tree: DeviceTreeDatabase): void {
    const former = tree.WithInstance(WILDCARD_INSTANCE).find(({ _meta }) => _meta.path === `${address}/${WILDCARD_INSTANCE}`);
    if (!former) return;
    emitter.emit('tree:forgetDevice', former._meta);
    TellOfMissingInstances(tree);
}

/** Who was known at this address may have left it, and what is written to it would reach this device. */
function askFormer({ _meta: { path, deviceInstance } }: DeviceEntry, tree: DeviceTreeDatabase): void {
    for (const { _meta } of tree.AtStationOf(path).slice(0, MOST_ASKED))
        if (_meta.deviceInstance !== deviceInstance) DeviceHealthPoller.AskWhoItIs(_meta.path);
}

/** The identifier in an I-Am, or in the answer to the question of a scan that takes its place. */
export const AnnouncedBy = ({ BACnetPacket }: BACnetJSONPacket, { parameters }: RequestData = {}): PacketNode | undefined =>
    IsIdentityRead(parameters?._meta)
        ? Member(BACnetPacket.ComplexAckPDU, 'ReadPropertyAck', 'PropertyValue', 'ObjectIdentifier')
        : Member(BACnetPacket.UnconfirmedRequestPDU, 'IAmRequest', 'IAmDeviceIdentifier');

/** Puts the announced device into the tree and what it says of itself into the map. */
export function IAmACK(
    networkKey: string,
    packet: BACnetJSONPacket,
    properties: PropertyMap,
    tree: DeviceTreeDatabase,
    request?: RequestData,
): void {
    const identifier = AnnouncedBy(packet, request);
    const instance = ObjectIdOf(identifier)?.instance;
    const device = instance !== undefined && tree.InsertDevice(networkKey, instance);
    if (!device) return;
    DeviceHealthPoller.NoteItself(device._meta.path);
    ReviewRouters(device._meta.path, tree);
    askFormer(device, tree);
    if (instance === WILDCARD_INSTANCE) TellOfMissingInstances(tree);
    else {
        ReviewDuplicates(instance, tree, true);
        ForgetUnconfigured(NetworkKeyDecoder.GetRouterNetworkKey(networkKey) || '', tree);
    }
    const entry = properties.Ensure(device._meta.path);
    for (const { name, node } of MembersOf(Member(packet.BACnetPacket.UnconfirmedRequestPDU, 'IAmRequest'))) {
        const key = IAmKeyMapLookup.get(name) ?? name;
        entry[key] = CreatePropertyNode(key, identifier, CreatePropertyIdentifier(key), CreatePropertyValue(node));
    }
}
