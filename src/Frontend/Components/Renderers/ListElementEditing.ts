/**
 * A list is changed one element at a time, so that nobody else's change is written over. A removal must name the element exactly
 * as the device holds it, wildcards and all, or the device removes nothing.
 */
import { ListOf, NumberOf, ObjectIdOf } from '../../../Common/Packet';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { logger, NetworkKeyDecoder } from '../../bridge';
import { AsRead, GetBACnetCommandDefinition, IsCommandAvailableInBuild, LIST_ELEMENT_KEYS } from '../../Common/Commands';
import { emitter } from '../../Common/EventBus';
import { CalendarEntryParameters } from '../../Common/Values/ScheduleEditing';
import type { MaybeNode } from '../../Common/Wording/BasicLabels';
import { programInfo } from '../../stores/ProgramInfo';
import type { SheetAction, SheetSource } from './Sheet';

export type ListElementCommand = 'SendAddListElement' | 'SendRemoveListElement';

interface EditableList {
    objectType: number;
    propertyIdentifier: number;
    elementShape: keyof typeof LIST_ELEMENT_KEYS;
}

export interface ListElementPageOptions extends EditableList {
    objectPath: string;
    commandName: ListElementCommand;
    rows: object[];
}

export const BLANK_CALENDAR_ENTRY_ROW = Object.freeze({
    kind: 'date',
    date: '',
    startDate: '',
    endDate: '',
    month: 'any',
    weekOfMonth: 'any',
    dayOfWeek: 'any',
});

export const BLANK_READ_ACCESS_SPECIFICATION_ROW = Object.freeze({
    objectType: 0,
    objectInstance: '',
    propertyIdentifier: PROPERTY.PRESENT_VALUE,
    usePropertyArrayIndex: false,
    propertyArrayIndex: '',
});

export const CalendarEntryRow = (entry: MaybeNode) => ({ ...BLANK_CALENDAR_ENTRY_ROW, ...CalendarEntryParameters(entry) });

/** One row for each property that a group's member reads. */
export function ReadAccessSpecificationRows(specification: MaybeNode) {
    const object = ObjectIdOf(specification, 'ObjectIdentifier');
    if (!object) return [];
    return ListOf(specification, 'ListOfPropertyReferences', 'PropertyReference').map(reference => {
        const index = NumberOf(reference, 'PropertyArrayIndex');
        return {
            objectType: object.type,
            objectInstance: object.instance,
            propertyIdentifier: NumberOf(reference, 'PropertyIdentifier'),
            usePropertyArrayIndex: index !== undefined,
            propertyArrayIndex: index ?? '',
        };
    });
}

export const CanEditList = (objectPath: string | undefined): objectPath is string =>
    !!objectPath && IsCommandAvailableInBuild(GetBACnetCommandDefinition('SendAddListElement'), programInfo.IsTestToolBuild);

export function OpenListElementPage({ objectPath, commandName, rows, ...list }: ListElementPageOptions): void {
    const { elementShape, propertyIdentifier } = list;
    logger.info(
        `ListElementEditing: ${commandName} of ${rows.length} ${elementShape} element(s) on property ${propertyIdentifier} of ${objectPath}`,
    );
    emitter.emit('commands:open', {
        path: NetworkKeyDecoder.GetDeviceNetworkKey(objectPath) || objectPath,
        commandName,
        parameterOverrides: {
            ...list,
            objectInstance: NetworkKeyDecoder.GetObjectInstance(objectPath),
            [LIST_ELEMENT_KEYS[elementShape]]: rows,
        },
    });
}

/** The buttons of a list. None where the value that is drawn isn't that list on its own object's page. */
export function ListButtons({ objectPath, objectType, propertyNumber }: SheetSource, list: EditableList) {
    if (!CanEditList(objectPath) || objectType !== list.objectType || propertyNumber !== list.propertyIdentifier)
        return undefined;
    const opens = (commandName: ListElementCommand, row?: object) => () =>
        OpenListElementPage({ ...list, objectPath, commandName, rows: [{ ...row }] });
    return {
        add: (label: string, row: object): SheetAction => ({ kind: 'add', label, run: opens('SendAddListElement', row) }),
        remove: (name: string, row: object | undefined, refusal?: string): SheetAction => ({
            kind: 'remove',
            label: 'Remove',
            name,
            refusal,
            run: opens('SendRemoveListElement', row),
        }),
    };
}

/** Opens the page that writes one property of the object at `path`, filled from what the object's page shows of it. */
export function OpenWritePage(
    path: string,
    commandName: string,
    parameterOverrides: Record<string, unknown>,
    logged: string,
): void {
    logger.info(`${logged} of ${path}`);
    emitter.emit('commands:open', { path, commandName, parameterOverrides: AsRead(parameterOverrides) });
}
