import { Datatype, DatatypeOf, NumberOf } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';
import { StartCase } from '../../../Common/TextTransforms';
import { FormatPropertyValueText } from '../../../PageCommon/Values/PropertyValueFormatter';
import { NetworkKeyDecoder, PropertyOrdering } from '../../bridge';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import { GetDataTypeFromPropertyValue, GetDataTypeNameFromPropertyValue } from '../../Common/Values/Enumerations';
import type { Hero } from '../../Common/Values/ObjectHero';
import { GetDataTypesFromPropertyValue, HasArrayInPropertyValue } from '../../Common/Values/PropertyGetters';
import {
    FirstLeaf,
    GetPropertyByName,
    GetVerbatimPropertyValueText,
    IdentifierOf,
    PropertyNumberOf,
    type ObjectProperties,
} from '../../Common/Values/PropertyNodes';
import { UNDECODED_MEMBER } from '../../Common/Wording/BasicLabels';
import { ErrorText } from '../../Common/Wording/ErrorText';
import { GetPropertyName } from '../../Common/Wording/PropertyNames';
import { ValueSummary } from '../../Common/Wording/ValueSummary';
import type { PropertyActionContext } from '../Renderers/Contract';

/** What a page asks of the main window. Without a `path` it is about the selected key. */
export type ActionRecord =
    | { action: 'write' | 'readRange'; path?: string; context?: PropertyActionContext }
    | { action: 'logViewer'; path: string; objectName: string; recordCount: number | null }
    | { action: 'eventInformation'; path: string; deviceName: string }
    | { action: 'viewActivityLog' | 'discoverDevice'; path: string };

/** The object that a page, or a row of the object summary, is about. */
export interface ObjectPage {
    path: string;
    objectType: number | null;
    properties: ObjectProperties;
}

export function ObjectPageOf(path: string, properties: ObjectProperties): ObjectPage {
    const named = NetworkKeyDecoder.GetObjectType(path);
    const objectType = named === false ? (NumberOf(FirstLeaf(GetPropertyByName(properties, 'object-type'))) ?? null) : named;
    return { path, objectType, properties };
}

export const PropertyText = ({ properties }: ObjectPage, name: string): string =>
    GetVerbatimPropertyValueText(GetPropertyByName(properties, name));

/**
 * Of the Present_Value. A state has none: the Units of a Life Safety Point are those of its Direct_Reading. Nor has the count
 * of an Accumulator, which its Scale makes a quantity of (clause 12.1.5).
 */
export function GetUnit({ properties, objectType }: ObjectPage): number | undefined {
    if (objectType === OBJECT_TYPE.ACCUMULATOR) return undefined;
    const leafOf = (name: string) => FirstLeaf(GetPropertyByName(properties, name));
    return DatatypeOf(leafOf('present-value')) === Datatype.Enumerated ? undefined : NumberOf(leafOf('units'));
}

export interface PropertyRow {
    /** The property's number, or the name of an I-Am's member that is no property. */
    type: string;
    label: string;
    property: PropertyNode;
}

/** By display weight; properties of equal weight by their number. */
export function GetProperties(properties: ObjectProperties): PropertyRow[] {
    const weightOf = ({ type, property }: PropertyRow) => property._meta?.weight ?? PropertyOrdering.GetPropertyWeight(type);
    return Object.entries(properties ?? {})
        .map(([type, property]) => ({ type, label: GetPropertyName(type), property }))
        .sort((one, other) => weightOf(one) - weightOf(other));
}

export function VisibleProperties(rows: PropertyRow[], filter: string): PropertyRow[] {
    const words = filter.toLowerCase().match(/\S+/g);
    if (!words) return rows;
    return rows.filter(({ label, type, property }) => {
        const text = `${label} ${type} ${JSON.stringify(property.PropertyValue) ?? ''}`.toLowerCase();
        return words.every(word => text.includes(word));
    });
}

function datatypeParts(property: PropertyNode): { word?: string | false; number?: string } {
    const value = property.PropertyValue;
    if (property.PropertyAccessError)
        return { word: IdentifierOf(property)?._text, number: String(PropertyNumberOf(property) ?? '') };
    const word = GetDataTypeNameFromPropertyValue(value);
    if (word === UNDECODED_MEMBER) return {};
    const number = HasArrayInPropertyValue(value) ? GetDataTypesFromPropertyValue(value) : GetDataTypeFromPropertyValue(value);
    return { word, number: number === 'Unknown' ? '' : String(number) };
}

/** "Real (4)"; a constructed type has no number. */
export function GetDataTypeName(property: PropertyNode): string {
    const { word, number } = datatypeParts(property);
    if (!word) return number ? `Unknown (${number})` : 'Unknown';
    const name = StartCase(word.replace(/^BACnet/, ''));
    return number ? `${name} (${number})` : name;
}

/** On one line, also what the page draws as a list or a table. */
function copiedText({ PropertyValue, PropertyAccessError }: PropertyNode): string {
    if (PropertyAccessError) return ErrorText(PropertyAccessError);
    return FormatPropertyValueText(PropertyValue, { fallback: '' }) || ValueSummary(PropertyValue) || '(empty)';
}

export const BuildClipboardText = (path: string, hero: Hero | undefined, rows: PropertyRow[]): string =>
    [
        `Object: ${path}`,
        ...(hero ? [`${hero.label}: ${hero.addressText ?? copiedText(hero.property)}`] : []),
        '',
        ...rows.map(({ label, property }) => `${label}: ${copiedText(property)}`),
    ].join('\n');
