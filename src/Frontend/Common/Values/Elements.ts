import { NETWORK_TYPE_SC, networkKeyDecoder } from '../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION } from '../../../Common/Networks';
import type { PropertyResult } from '../../../Common/Packet';
import { IsFlagSet } from '../../../Common/taskParameters';
import type { PropertyElement } from '../../../Common/Tasks';

/** Which property of which device a request or an answer names, whatever form its sender gave it. */

export const PropertyIdentity = ({ objectType, objectInstance, propertyIdentifier }: PropertyElement): string =>
    `${objectType}/${objectInstance}/${propertyIdentifier}`;

export const ElementIdentity = (element: PropertyElement): string =>
    `${PropertyIdentity(element)}/${IsFlagSet(element.usePropertyArrayIndex) ? element.propertyArrayIndex : '-'}`;

export const ElementOf = ({ object, property, arrayIndex }: PropertyResult): PropertyElement => ({
    objectType: object.type,
    objectInstance: object.instance,
    propertyIdentifier: property,
    usePropertyArrayIndex: arrayIndex !== undefined,
    propertyArrayIndex: arrayIndex,
});

/** There is one hub at a time, which a request may name by its address or as the one we are at. */
export function StationOf(key: string | undefined): string | false {
    const { GetNetworkType, GetRouterNetworkKey, UpdateNetworkKey } = networkKeyDecoder;
    const isOnHub = GetNetworkType(key) === NETWORK_TYPE_SC;
    return GetRouterNetworkKey(isOnHub ? UpdateNetworkKey(key, '', EXISTING_SC_CONNECTION) : key);
}

export const IsSameStation = (one: string | undefined, other: string): boolean => StationOf(one) === StationOf(other);
