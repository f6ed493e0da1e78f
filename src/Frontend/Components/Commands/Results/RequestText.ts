import { NETWORK_TYPE_MSTP, networkKeyDecoder } from '../../../../Common/NetworkKey';
import { GLOBAL_BROADCAST_NETWORK } from '../../../../Common/RequestEnvelope';
import { IsPresent } from '../../../../Common/taskParameters';
import type { PropertyElement, TaskParameters } from '../../../../Common/Tasks';
import { GetBACnetCommandDefinition, ShowsObject } from '../../../Common/Commands';
import { Labelled } from '../../../Common/Wording/BasicLabels';
import { GetFormattedPropertyName, ObjectTypeTitle } from '../../../Common/Wording/PropertyNames';
import { Join, textOf } from '../../../Common/Wording/Words';
import { FormatDestination } from '../Form/Context';
import type { CommandResultEntry } from './CommandResultEntry';

/** What a card says of its request: the form above it may have changed since. */

/** Empty for the network that the program is on. */
export function NetworkText(networkKey: string): string {
    const { destinationNetwork, destinationAddress } = networkKeyDecoder.GetNetworkObject(networkKey);
    if (destinationNetwork === GLOBAL_BROADCAST_NETWORK) return 'all networks';
    return Labelled('network', FormatDestination(destinationNetwork, destinationAddress || ''));
}

/** Whom a request is for. A device that has a number is known by that alone, unless its address is asked for. */
export function StationText({ networkKey, broadcast }: TaskParameters, withAddress = false): string {
    const { physicalLayer, connectionString, destinationAddress, deviceInstance } =
        networkKeyDecoder.GetNetworkObject(networkKey);
    if (!connectionString) return '';
    const connection = physicalLayer === NETWORK_TYPE_MSTP ? `MAC ${connectionString}` : connectionString;
    const device = deviceInstance === false ? '' : `device ${deviceInstance}`;
    if (device && !withAddress) return device;
    const network = NetworkText(networkKey);
    // By a hub the connection is the same for all of them.
    const address = (!broadcast && !network && destinationAddress) || '';
    if (device) return Join([`${device} at ${connection}`, network || Labelled('MAC', address)]);
    return Join([`${address && `${address} at `}${connection}`, network]);
}

export const DestinationText = (payload: TaskParameters): string => Labelled('to', StationText(payload, true));

/** What tells of a sent request where it went. */
export const SentTo = ({ payload, target }: CommandResultEntry): TaskParameters => ({
    ...payload,
    networkKey: target || payload.networkKey,
});

const OBJECT_STEMS = ['object', 'monitoredObject', 'eventObject'];

export const ObjectName = (objectType: unknown, objectInstance: unknown): string =>
    `${ObjectTypeTitle(Number(objectType))} ${textOf(objectInstance)}`;

/** The object that a page's request is about; a list of properties names its own. */
export function ObjectText({
    commandName,
    formParameters: form = {},
}: Pick<CommandResultEntry, 'commandName' | 'formParameters'>): string {
    const page = GetBACnetCommandDefinition(commandName);
    const stem = page && OBJECT_STEMS.find(each => IsPresent(form[`${each}Instance`]) && ShowsObject(page, form, each));
    return stem ? ObjectName(form[`${stem}Type`], form[`${stem}Instance`]) : '';
}

export function PropertyText({ objectType, objectInstance, propertyIdentifier, ...element }: PropertyElement): string {
    const property = GetFormattedPropertyName(propertyIdentifier) || `property ${propertyIdentifier}`;
    const index = element.usePropertyArrayIndex ? ` [${element.propertyArrayIndex}]` : '';
    return `${ObjectName(objectType, objectInstance)}, ${property}${index}`;
}

export function ElementText(element: PropertyElement): string {
    const value = element.value === undefined ? '' : ` = ${textOf(element.value)}`;
    return PropertyText(element) + value + (element.usePriority ? ` at priority ${textOf(element.priority)}` : '');
}

const FILE_USES: Record<string, string> = { backup: 'Backup to', restore: 'Restore from' };

/** Of a backup or a restore. Its card outlives the page that has chosen the file. */
export const FileText = ({ mode, filePath }: TaskParameters): string => Labelled(FILE_USES[textOf(mode)] ?? '', textOf(filePath));
