/*
 * Gives properties and array elements comparable names, and builds from a write the read that
 * shows its effect. BuildAutoReadParameters uses those names to merge duplicates and marks the
 * request with READ_BACK, by which IsReadBack recognises it later. PropertiesShowing names the
 * properties in which a write can be seen, in the same form, so that both sides can be matched as
 * strings.
 */
import { NETWORK_TYPE_SC, networkKeyDecoder } from '../../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION } from '../../../../Common/Networks';
import type { PropertyResult } from '../../../../Common/Packet';
import { TASK_PRIORITY } from '../../../../Common/TaskPriorities';
import type { PropertyElement, TaskParameters } from '../../../../Common/Tasks';
import { PROPERTY } from '../../../../Enumerations/Identifiers';
import type { ReadValue } from './CommandResultEntry';
import { PropertyResultText } from './Extractors';

const AUTO_READ_PRIORITY = TASK_PRIORITY.REFRESH;
const READ_BACK = 'ReadBack';

/** Nobody has asked for it: how its write went is the news. */
export const IsReadBack = ({ _meta }: Partial<TaskParameters> = {}): boolean => _meta?.reference === READ_BACK;

export const PropertyIdentity = (element: PropertyElement) =>
    `${element.objectType}/${element.objectInstance}/${element.propertyIdentifier}`;

/**
 * The '-' stands for the whole property and keeps it apart from element 0: `2/5/85/-` is not
 * `2/5/85/0`.
 */
export const ElementIdentity = (element: PropertyElement): string =>
    `${PropertyIdentity(element)}/${element.usePropertyArrayIndex ? element.propertyArrayIndex : '-'}`;

/**
 * Compared with undefined because index 0 is a valid index.
 */
export const ElementOf = ({ object, property, arrayIndex }: PropertyResult): PropertyElement => ({
    objectType: object.type,
    objectInstance: object.instance,
    propertyIdentifier: property,
    usePropertyArrayIndex: arrayIndex !== undefined,
    propertyArrayIndex: arrayIndex,
});

export const ToReadValue = (result: PropertyResult): ReadValue => ({
    element: ElementOf(result),
    value: PropertyResultText(result),
});

/** There is one hub at a time, which a request may name by its address or as the one we are at. */
function stationOf(key: string | undefined): string | false {
    // A key on a hub gets the same fixed connection in place of its own, so two keys that name the
    // hub differently end up equal. Other keys are used as they are.
    const { GetNetworkType, GetRouterNetworkKey, UpdateNetworkKey } = networkKeyDecoder;
    const isOnHub = GetNetworkType(key) === NETWORK_TYPE_SC;
    return GetRouterNetworkKey(isOnHub ? UpdateNetworkKey(key, '', EXISTING_SC_CONNECTION) : key);
}

export const IsSameStation = (one: string | undefined, other: string): boolean => stationOf(one) === stationOf(other);

/** The properties that show a write: its own and, of a command, the Priority_Array. */
export function PropertiesShowing({ properties, ...single }: TaskParameters): string[] {
    // A request without a list of properties describes its one element in its own fields.
    const elements = properties ?? [single as unknown as PropertyElement];
    return elements.flatMap(element => [
        PropertyIdentity(element),
        ...(element.usePriority ? [PropertyIdentity({ ...element, propertyIdentifier: PROPERTY.PRIORITY_ARRAY })] : []),
    ]);
}

/**
 * Copies just what names the element, so the written value and priority don't get into the read. A
 * missing index becomes 0, and usePropertyArrayIndex tells whether it counts.
 */
function readOf(element: PropertyElement): PropertyElement {
    const { objectType, objectInstance, propertyIdentifier, usePropertyArrayIndex, propertyArrayIndex = 0 } = element;
    return { objectType, objectInstance, propertyIdentifier, usePropertyArrayIndex: !!usePropertyArrayIndex, propertyArrayIndex };
}

/** The read that shows what a write has left. Of a property written at several priorities only the Priority_Array tells that. */
export function BuildAutoReadParameters({ networkKey, properties = [] }: TaskParameters): TaskParameters | undefined {
    // A request without a `properties` list also ends here, since the default is an empty one.
    if (!networkKey || properties.length === 0) return undefined;
    // Two writes of one property at priorities 8 and 10 each add its object's Priority_Array; at 8
    // and 8 neither does. String() makes '8' and 8 the same priority.
    const commands = properties.filter(element => element.usePriority);
    const priorityArrays = commands
        .filter(one =>
            commands.some(
                other => PropertyIdentity(other) === PropertyIdentity(one) && String(other.priority) !== String(one.priority),
            ),
        )
        .map(({ objectType, objectInstance }) => ({ objectType, objectInstance, propertyIdentifier: PROPERTY.PRIORITY_ARRAY }));
    // The Map keeps one read per element: the two writes at 8 and 10 leave two reads, the property
    // itself and the Priority_Array, though four elements went in.
    const reads = new Map([...properties, ...priorityArrays].map(element => [ElementIdentity(element), readOf(element)]));
    return { networkKey, properties: [...reads.values()], _meta: { priority: AUTO_READ_PRIORITY, reference: READ_BACK } };
}
