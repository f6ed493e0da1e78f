import { Member, ValueMember, type PacketNode } from '../../../Common/Packet';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { propertyRecord } from '../../../Enumerations/Lookup';
import {
    AsRead,
    BACNET_COMMAND_DEFINITIONS,
    GetBACnetCommandDefinition,
    IsCommandAvailableInBuild,
    type CommandForm,
} from '../../Common/Commands';
import { CalendarDateParameter, SpecialEvents, TimeParameter } from '../../Common/Values/ScheduleEditing';
import { Value } from '../../Common/Wording/BasicLabels';
import { HELD_FIELDS, IsShownWhole } from '../../Components/Commands/Sending/HeldValue';
import { programInfo } from '../../stores/ProgramInfo';
import type { BuildWritePrefill } from './CommandContext';

type Prefill = ReturnType<typeof BuildWritePrefill>;

export interface WritePage {
    commandName: string;
    parameterOverrides: CommandForm;
}

function xyColorParameters(value: PacketNode | undefined): CommandForm {
    const color = ValueMember(value)?.node;
    return { x: Value(color, 'XCoordinate'), y: Value(color, 'YCoordinate') };
}

/** Of one element of a Timer's State_Change_Values, which may hold any datatype. */
function stateChangeParameters({ dataType, value }: Prefill, element: PacketNode | undefined): CommandForm {
    const held = ValueMember(element)?.node;
    const dateTime = Member(held, 'DateTime');
    if (dateTime) {
        const [date, time] = [CalendarDateParameter(Member(dateTime, 'Date')), TimeParameter(Member(dateTime, 'Time'))];
        return { stateChangeKind: 'dateTime', date, time };
    }
    if (Member(held, 'NoValue')) return { stateChangeKind: 'noValue' };
    return dataType === undefined ? {} : { dataType, value };
}

/** What the device holds, for the pages that replace all of it. An exception is written one at a time: as a further one. */
const HELD: Partial<Record<string, (value: PacketNode | undefined) => CommandForm>> = {
    ...HELD_FIELDS,
    SendWriteExceptionSchedule: value => ({
        enlargeArray: true,
        usePropertyArrayIndex: true,
        propertyArrayIndex: SpecialEvents(value).length + 1,
    }),
    SendWriteXyColor: xyColorParameters,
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

/** One value, written as the whole list, would replace all that it holds. */
function listFor(objectType: number | false, propertyIdentifier: number) {
    const list = LISTS.find(each => each.objectType === objectType && each.propertyIdentifier === propertyIdentifier);
    if (list || objectType === false) return list;
    const record = propertyRecord(objectType, propertyIdentifier);
    const canAdd = IsCommandAvailableInBuild(GetBACnetCommandDefinition('SendAddListElement'), programInfo.IsTestToolBuild);
    if (!canAdd || !record?.IsList || record.PrimitiveDatatype !== 'Unsigned') return undefined;
    return { objectType, propertyIdentifier, elementShape: 'unsigned' };
}

/** The title of a page that would open empty: sending it would wipe out what the device holds. */
export interface Unread {
    unread: string;
}

/** The page for a value that Write Property has no datatype for, or would do harm to; none where that page will do, or no other can. */
export function WritePageFor(prefill: Prefill, value: PacketNode | undefined): WritePage | Unread | undefined {
    const { objectType, objectInstance, propertyIdentifier, dataType, propertyArrayIndex } = prefill;
    const list = listFor(objectType, propertyIdentifier);
    if (list) return { commandName: 'SendAddListElement', parameterOverrides: { ...list, objectInstance } };
    if (dataType !== undefined && propertyArrayIndex === undefined) return undefined;
    const page = BACNET_COMMAND_DEFINITIONS.find(
        ({ constructedValueType, defaultParameters }) =>
            constructedValueType &&
            defaultParameters.objectType === objectType &&
            defaultParameters.propertyIdentifier === propertyIdentifier,
    );
    if (!page || !IsCommandAvailableInBuild(page, programInfo.IsTestToolBuild)) return undefined;
    // Of the arrays that have a page of their own, this one alone is shown element by element.
    if (propertyArrayIndex !== undefined) {
        const parameterOverrides = { propertyIdentifier, propertyArrayIndex, ...stateChangeParameters(prefill, value) };
        return { commandName: page.name, parameterOverrides };
    }
    const held = HELD[page.name];
    if (held && !value) return { unread: page.title };
    const fields = held?.(value) ?? {};
    // What the page can't show, sending it would change. A further exception changes none.
    if (!fields.enlargeArray && !IsShownWhole(page.name, value)) return undefined;
    // A colour changes by itself, as any present value does.
    const brought = page.name in HELD_FIELDS ? AsRead(fields) : fields;
    return { commandName: page.name, parameterOverrides: { propertyIdentifier, ...brought } };
}
