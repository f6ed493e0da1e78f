import { ListOf, Member, ValueMember, type PacketNode } from '../../../Common/Packet';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import {
    BACNET_COMMAND_DEFINITIONS,
    GetFieldDefinitionsForCommand,
    IsCommandAvailableInBuild,
    type CommandForm,
} from '../../Common/Commands';
import { AlgorithmParameters, IsEditableAlgorithm } from '../../Common/Values/EventEnrollmentEditing';
import { OctetsToIpAddress } from '../../Common/Values/IpAddressOctets';
import {
    DaysOf,
    EffectivePeriodParameters,
    HasOnlyPrimitiveValues,
    IsEditableCalendarEntry,
    SpecialEvents,
    WeeklyScheduleParameters,
} from '../../Common/Values/ScheduleEditing';
import { Text, UNDECODED_MEMBER, Value } from '../../Common/Wording/BasicLabels';
import { CalendarEntryRow } from '../../Components/Renderers/ListElementEditing';
import { programInfo } from '../../stores/ProgramInfo';
import type { BuildWritePrefill } from './CommandContext';

export interface WritePage {
    commandName: string;
    parameterOverrides: CommandForm;
}

function hostNPortParameters(value: PacketNode | undefined): CommandForm {
    const [address, host] = [Member(value, 'HostNPort'), Member(value, 'HostNPort', 'Host')];
    const hostKind = Member(host, 'None') ? 'none' : Member(host, 'Name') ? 'name' : 'ipAddress';
    const fields = { hostName: Text(host, 'Name'), ipAddress: OctetsToIpAddress(Text(host, 'IpAddress')) };
    return { hostKind, ...fields, port: Value(address, 'Port') };
}

function xyColorParameters(value: PacketNode | undefined): CommandForm {
    const color = ValueMember(value)?.node;
    return { x: Value(color, 'XCoordinate'), y: Value(color, 'YCoordinate') };
}

/** What the device holds, for the pages that replace all of it. An exception is written one at a time: as a further one. */
const HELD: Partial<Record<string, (value: PacketNode | undefined) => CommandForm>> = {
    SendWriteWeeklySchedule: WeeklyScheduleParameters,
    SendWriteEffectivePeriod: EffectivePeriodParameters,
    SendWriteDateList: value => ({ entries: ListOf(value, 'CalendarEntry').map(CalendarEntryRow) }),
    SendWriteExceptionSchedule: value => ({
        enlargeArray: true,
        usePropertyArrayIndex: true,
        propertyArrayIndex: SpecialEvents(value).length + 1,
    }),
    SendWriteEventParameters: AlgorithmParameters,
    SendWriteFaultParameters: AlgorithmParameters,
    SendWriteHostNPort: hostNPortParameters,
    SendWriteXyColor: xyColorParameters,
};

/** What couldn't be decoded would look as if the device held nothing. */
const isDecoded = (value: PacketNode | undefined) => !JSON.stringify(value).includes(UNDECODED_MEMBER);

const hasAlgorithmOf = (commandName: string) => (value: PacketNode | undefined) => {
    const field = GetFieldDefinitionsForCommand(commandName).find(({ key }) => key === 'algorithm');
    const algorithms = field?.options.map(option => (typeof option === 'object' ? option.value : option)) ?? [];
    return isDecoded(value) && IsEditableAlgorithm(value, algorithms);
};

/** What these pages can't show, sending them would change. */
const IS_SHOWN_WHOLE: Partial<Record<string, (value: PacketNode | undefined) => boolean>> = {
    SendWriteWeeklySchedule: value => isDecoded(value) && DaysOf(value).every(HasOnlyPrimitiveValues),
    SendWriteEffectivePeriod: isDecoded,
    SendWriteDateList: value => isDecoded(value) && ListOf(value, 'CalendarEntry').every(IsEditableCalendarEntry),
    SendWriteEventParameters: hasAlgorithmOf('SendWriteEventParameters'),
    SendWriteFaultParameters: hasAlgorithmOf('SendWriteFaultParameters'),
};

/** The lists that are changed an element at a time, with the kind of their elements. */
const LISTS = [
    { objectType: OBJECT_TYPE.NOTIFICATION_CLASS, propertyIdentifier: PROPERTY.RECIPIENT_LIST, elementShape: 'destination' },
    {
        objectType: OBJECT_TYPE.GROUP,
        propertyIdentifier: PROPERTY.LIST_OF_GROUP_MEMBERS,
        elementShape: 'readAccessSpecification',
    },
];

/** The title of a page that would open empty: sending it would wipe out what the device holds. */
export interface Unread {
    unread: string;
}

/** The page for a value that Write Property has no datatype for; none where that page will do, or no other can. */
export function WritePageFor(
    { objectType, objectInstance, propertyIdentifier, dataType }: ReturnType<typeof BuildWritePrefill>,
    value: PacketNode | undefined,
): WritePage | Unread | undefined {
    if (dataType !== undefined) return undefined;
    const isMeant = (target: { objectType?: unknown; propertyIdentifier?: unknown }) =>
        target.objectType === objectType && target.propertyIdentifier === propertyIdentifier;
    const list = LISTS.find(isMeant);
    if (list) return { commandName: 'SendAddListElement', parameterOverrides: { ...list, objectInstance } };
    const page = BACNET_COMMAND_DEFINITIONS.find(
        ({ constructedValueType, defaultParameters }) => constructedValueType && isMeant(defaultParameters),
    );
    if (!page || !IsCommandAvailableInBuild(page, programInfo.IsTestToolBuild)) return undefined;
    const held = HELD[page.name];
    if (held && !value) return { unread: page.title };
    if (IS_SHOWN_WHOLE[page.name]?.(value) === false) return undefined;
    return { commandName: page.name, parameterOverrides: { propertyIdentifier, ...held?.(value) } };
}
