import { networkKeyDecoder } from '../../Common/NetworkKey';
import { Datatype, DatatypeOf, TextOf, ValueMember } from '../../Common/Packet';
import { type MonitorItem } from '../../Common/Records/MonitorList';
import { StartCase } from '../../Common/TextTransforms';
import { OBJECT_TYPE, PROPERTY } from '../../Enumerations/Identifiers';
import { OBJECT_TYPE_ABBREVIATIONS } from '../../Enumerations/ObjectTypeAbbreviations';
import { BACnetEnumerations } from '../global';
import { ExtractNumeric, ValueOf } from './Readings';

const PRIMARY_ABBREVIATIONS = new Map([...OBJECT_TYPE_ABBREVIATIONS, ['device', 'DEV']]);

/** Empty for a type that has no name. */
export const ObjectTypeName = (networkKey: string): string =>
    BACnetEnumerations.GetNameByValue(String(networkKeyDecoder.GetObjectType(networkKey)), 'BACnetObjectType') || '';

/** "AI:0", "Trend Log:12"; a maker's own type by its number, or two of them would read alike. */
export function FormatObjectReference(networkKey: string): string {
    const type = networkKeyDecoder.GetObjectType(networkKey);
    if (type === false) return '';
    const name = ObjectTypeName(networkKey);
    return `${PRIMARY_ABBREVIATIONS.get(name) ?? (StartCase(name) || type)}:${networkKeyDecoder.GetObjectInstance(networkKey)}`;
}

export function FormatDeviceReference(networkKey: string): string {
    const instance = networkKeyDecoder.GetDeviceInstance(networkKey);
    return instance === false ? '' : `Device ${instance}`;
}

export const GetObjectName = (item: MonitorItem | undefined): string =>
    TextOf(ValueOf(item, PROPERTY.OBJECT_NAME), 'CharacterString') ?? '';

/** Such as "degrees celsius". A state has none, whatever else the object measures, nor has the raw count of an Accumulator. */
export function GetUnitsText(item: MonitorItem | undefined, networkKey: string): string {
    if (networkKeyDecoder.GetObjectType(networkKey) === OBJECT_TYPE.ACCUMULATOR) return '';
    if (DatatypeOf(ValueMember(ValueOf(item, PROPERTY.PRESENT_VALUE))?.node) === Datatype.Enumerated) return '';
    const name = BACnetEnumerations.GetNameByValue(ExtractNumeric(ValueOf(item, PROPERTY.UNITS)) ?? '', 'BACnetEngineeringUnits');
    return name && name !== 'no-units' ? name.replaceAll('-', ' ') : '';
}

export function BuildGraphLabel(item: MonitorItem | undefined, networkKey: string): string {
    const name = GetObjectName(item);
    const place = [FormatDeviceReference(networkKey), FormatObjectReference(networkKey)].filter(Boolean).join(' · ');
    return name && place ? `${name} (${place})` : name || place || networkKey;
}

/** Names the units only where all traces share them. */
export function BuildAxisTitle(unitsOfTraces: readonly string[]): string {
    const [units, ...others] = new Set(unitsOfTraces);
    return units && others.length === 0 ? units.replace(/\b[a-z]/g, letter => letter.toUpperCase()) : 'Value';
}
