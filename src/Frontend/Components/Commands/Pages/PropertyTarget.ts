import type { Column } from '../../../../PageCommon/Kit';
import { BACnetEnumerations } from '../../../bridge';
import { ValidateArrayIndexText, ValidateObjectInstanceText } from '../../../Common/Validators/CommandFieldLimits';
import { FormatBACnetName } from '../../../Common/Wording/BACnetName';
import { StationText } from '../../../Common/Wording/RequestText';

/** One property of one object, as typed into a row of the Read Property or the Write Property page. */
export interface PropertyTarget {
    objectType: string;
    objectInstance: string;
    propertyIdentifier: string;
    usePropertyArrayIndex: boolean;
    propertyArrayIndex: string;
}

/** `addedFor`: the key of the device that was chosen then. */
export type Listed<Row = unknown> = Row & { id: number; addedFor?: string };

/** After a row is added the object stays, since the next row is most often another property of it. */
export const NO_PROPERTY = { propertyIdentifier: '', usePropertyArrayIndex: false, propertyArrayIndex: '' };
export const NO_TARGET: PropertyTarget = { objectType: '', objectInstance: '', ...NO_PROPERTY };

/** `allowWildcard`: instance 4194303 of a Device, which only a read may name. */
export const TargetProblems = (target: PropertyTarget, allowWildcard: boolean) => ({
    instance: ValidateObjectInstanceText(target.objectInstance, { objectType: target.objectType, allowWildcard }),
    index: target.usePropertyArrayIndex ? ValidateArrayIndexText(target.propertyArrayIndex) : '',
});

/** An index left empty must not become element 0. */
export function IsTargetReady(target: PropertyTarget, allowWildcard: boolean): boolean {
    const { objectType, objectInstance, propertyIdentifier, usePropertyArrayIndex, propertyArrayIndex } = target;
    const needed = [objectType, objectInstance, propertyIdentifier, ...(usePropertyArrayIndex ? [propertyArrayIndex] : [])];
    return needed.every(text => text.trim() !== '') && !Object.values(TargetProblems(target, allowWildcard)).some(Boolean);
}

export const ToElement = (target: PropertyTarget) => ({
    objectType: Number(target.objectType),
    objectInstance: Number(target.objectInstance),
    propertyIdentifier: Number(target.propertyIdentifier),
    usePropertyArrayIndex: target.usePropertyArrayIndex,
    ...(target.usePropertyArrayIndex && { propertyArrayIndex: Number(target.propertyArrayIndex) }),
});

const nameIn = (table: string, number: string) => FormatBACnetName(BACnetEnumerations.GetNameByValue(number, table) || '');

export const ObjectTypeName = (type: string): string => nameIn('BACnetObjectType', type) || `Type ${type}`;
export const PropertyName = (property: string): string => nameIn('BACnetPropertyIdentifier', property) || `Prop ${property}`;

export const DeviceText = (networkKey: string): string => StationText({ networkKey });

export const OBJECT_COLUMNS: Column<PropertyTarget>[] = [
    { key: 'type', label: 'Object type', text: row => ObjectTypeName(row.objectType) },
    { key: 'instance', label: 'Instance', width: 90, text: row => row.objectInstance },
];
