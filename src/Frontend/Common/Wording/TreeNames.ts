import { networkKeyDecoder } from '../../../Common/NetworkKey';
import type { NumberOrText } from '../../../Common/Tasks';
import { StartCase } from '../../../Common/TextTransforms';
import { OBJECT_TYPE_ABBREVIATIONS } from '../../../Enumerations/ObjectTypeAbbreviations';
import { BACnetEnumerations } from '../../bridge';

export interface ConnectionMeta {
    name: string;
    /** "IP", "MSTP", "SC" or "OTHER". */
    networkType: string;
    /** A hub's address without its scheme. */
    connectionString: string;
    rawConnectionString: string;
    destinationNetwork: number;
    /** The router key of the first device found there. */
    path: string;
}

const typeNames = new Map<string, string>();

/** Such as "AI", "Trend Log" or "Type 130". */
export function GetFormattedObjectTypeName(objectType: NumberOrText): string {
    const name = BACnetEnumerations.GetNameByValue(objectType, 'BACnetObjectType');
    if (!name) return `Type ${objectType}`;
    let text = typeNames.get(name);
    if (!text) typeNames.set(name, (text = OBJECT_TYPE_ABBREVIATIONS.get(name) ?? StartCase(name)));
    return text;
}

/** What the tree calls a type names it in a list of types too. A lone letter doesn't: it may be the first of any name. */
export const TypedAbbreviations = (typeName: string): string[] =>
    [OBJECT_TYPE_ABBREVIATIONS.get(typeName) ?? ''].filter(({ length }) => length > 1);

export const NumberedName = (instance: NumberOrText, name = ''): string =>
    name === '' ? String(instance) : `${instance} - ${name}`;

export function NormalizeNetworkType(value: string | false | null | undefined): string {
    const type = (value || '').trim().toUpperCase();
    return type.replace(/^BACNET(?=(IP|SC|MSTP)$)/, '') || 'OTHER';
}

export const StripWssPrefix = (text: string | null | undefined): string => (text ?? '').replace(/^wss?:\/\//i, '');

export function BuildRouterMeta(routerKey: string): ConnectionMeta {
    const networkType = NormalizeNetworkType(networkKeyDecoder.GetNetworkType(routerKey));
    const rawConnectionString = networkKeyDecoder.GetConnectionString(routerKey) || '';
    const connectionString = networkType === 'SC' ? StripWssPrefix(rawConnectionString) : rawConnectionString;
    const destinationNetwork = networkKeyDecoder.GetDestinationNetwork(routerKey);
    const name = destinationNetwork === 0 ? connectionString : `${connectionString} (Network ${destinationNetwork})`;
    return { name, networkType, connectionString, rawConnectionString, destinationNetwork, path: routerKey };
}
