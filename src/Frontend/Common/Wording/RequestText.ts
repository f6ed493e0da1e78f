import { NETWORK_TYPE_MSTP, networkKeyDecoder } from '../../../Common/NetworkKey';
import { Datatype } from '../../../Common/Packet';
import { CERTIFICATE_WORK } from '../../../Common/ProcedureWords';
import { GLOBAL_BROADCAST_NETWORK } from '../../../Common/RequestEnvelope';
import { IsPresent } from '../../../Common/taskParameters';
import type { PropertyElement, TaskParameters } from '../../../Common/Tasks';
import { isRecord } from '../../../Common/Unknown';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import { BACnetEnumerations } from '../../bridge';
import type { CommandResultEntry } from '../../Components/Commands/Results/CommandResultEntry';
import {
    GetBACnetCommandDefinition,
    GetFieldDefinitionsForCommand,
    MatchesVisibleWhen,
    ShowsObject,
    type CommandForm,
    type FieldDefinition,
} from '../Commands';
import { OctetsLabel } from '../Values/TypedOctets';
import { FormatDestination, Labelled } from './BasicLabels';
import { FormatBACnetName } from './BACnetName';
import { GetFormattedPropertyName, ObjectTypeTitle } from './PropertyNames';
import { Join, Preview, textOf } from './Words';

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

const isRelease = ({ dataType, usePriority }: PropertyElement) =>
    Boolean(usePriority) && Number(dataType ?? -1) === Datatype.Null;

/** A week or the like, which has no short text. */
const isNested = (value: unknown) =>
    typeof value === 'object' && Object.values(value ?? {}).some(part => typeof part === 'object');

function valueText(element: PropertyElement): string {
    const { value } = element;
    if (isRelease(element)) return ' released';
    if (value === undefined || isNested(value)) return '';
    if (Number(element.dataType ?? -1) === Datatype.OctetString)
        return ` = ${OctetsLabel(element.propertyIdentifier, textOf(value))}`;
    // A date with its time, or a date alone.
    return ` = ${isRecord(value) ? textOf(value.value) || Join(Object.values(value), ' ') : textOf(value)}`;
}

export const ElementText = (element: PropertyElement): string =>
    PropertyText(element) + valueText(element) + (element.usePriority ? ` at priority ${textOf(element.priority)}` : '');

/** Of a list each value is known by its object, unless that stands there more than once. */
export function NamesIn(elements: readonly PropertyElement[]): string[] {
    const objects = elements.map(({ objectType, objectInstance }) => ObjectName(objectType, objectInstance));
    return elements.map((element, at) =>
        objects.indexOf(objects[at]!) === objects.lastIndexOf(objects[at]!)
            ? objects[at]!
            : ElementText({ ...element, value: undefined }).replace(', ', ' '),
    );
}

/** What a device is told to do: one such page has opposites. */
const ORDERS = ['enableDisable', 'reinitializedStateOfDevice', 'requestOperation', 'operation'];
const PARTS_OF_DAYS = ['month', 'weekOfMonth', 'dayOfWeek'];

function choiceText({ key, options, enumName }: FieldDefinition, form: CommandForm): string {
    const value = textOf(form[key]);
    const chosen = options.find(option => isRecord(option) && textOf(option.value) === value);
    if (isRecord(chosen)) return textOf(chosen.label);
    return enumName && value ? FormatBACnetName(BACnetEnumerations.GetNameByValue(Number(value), enumName) || value) : '';
}

function dayText(field: FieldDefinition, form: CommandForm): string {
    const { key, pattern } = field;
    if (key === 'calendarInstance') return ObjectName(OBJECT_TYPE.CALENDAR, form[key]);
    if (pattern === 'date') return textOf(form[key]);
    return PARTS_OF_DAYS.includes(key) ? choiceText(field, form) : '';
}

/** The days that a schedule's or a calendar's page was about. Those of one entry, such as a range, are one text. */
function daysOf(fields: readonly FieldDefinition[], form: CommandForm): string[] {
    const shown = fields.filter(({ visibleWhen }) => MatchesVisibleWhen(visibleWhen, form));
    const own = shown.map(field => dayText(field, form));
    const isRange = shown.some(({ key }) => key === 'startDate');
    const rows = shown.flatMap(({ key, itemFields }) => {
        const value = itemFields && form[key];
        return Array.isArray(value) ? value.filter(isRecord).flatMap(row => daysOf(itemFields!, row)) : [];
    });
    return [Join(own, isRange ? ' to ' : ', '), ...rows].filter(Boolean);
}

type Request = Pick<CommandResultEntry, 'commandName' | 'payload' | 'formParameters'>;

/** What a request is about: each of its values, or what its page tells of the object, the order and the days. */
export function SubjectsOf(request: Request): string[] {
    const { commandName, payload, formParameters } = request;
    const { properties, ...single } = payload;
    if (properties) return properties.map(ElementText);
    if (!formParameters && IsPresent(single.objectType) && IsPresent(single.propertyIdentifier))
        return [ElementText(single as unknown as PropertyElement)];
    const fields = GetFieldDefinitionsForCommand(commandName);
    const form = { ...payload, ...formParameters };
    const order = fields.find(({ key }) => ORDERS.includes(key));
    return [Join([ObjectText(request), order && choiceText(order, form), Preview(daysOf(fields, form))])].filter(Boolean);
}

/** What was sent, and to whom. */
export function SentText(entry: CommandResultEntry): string {
    const { payload } = entry;
    const subjects = SubjectsOf(entry);
    const what = subjects.length > 1 ? Preview(NamesIn(payload.properties!)) : Join([...subjects, procedureOf(payload)]);
    return Join([what, StationText(SentTo(entry)), fileName(payload.filePath)]);
}

const PROCEDURES: Partial<Record<string, string>> = {
    ...CERTIFICATE_WORK,
    backup: 'Backup',
    restore: 'Restore',
    upload: 'Upload',
    download: 'Download',
};

const procedureOf = ({ mode, procedure }: TaskParameters): string => PROCEDURES[textOf(procedure ?? mode)] ?? '';

const fileName = (path: unknown): string => textOf(path).replace(/^.*[\\/]/, '');

/** What a procedure does, and with which file. Its card outlives the page that has chosen them. */
export const ProcedureText = (payload: TaskParameters): string => Join([procedureOf(payload), payload.filePath], ': ');
