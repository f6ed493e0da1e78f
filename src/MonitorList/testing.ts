import { PropertyValue } from '../../test/Packets';
import type { MonitorItem } from '../Common/Records/MonitorList';

export const KeyOf = (type: number, instance = 1, device = 1234) => `/IP/192.168.1.20:47808/0//${device}/${type}/${instance}`;

/** An object's entry with values from the real decoder, by property identifier, all read at one time. */
export function ItemOf(type: number, values: Record<number, unknown>, readAt = Date.now()): MonitorItem {
    const lastUpdated = new Date(readAt).toISOString();
    const item: MonitorItem = { 77: null, 85: null, 111: null };
    for (const [property, value] of Object.entries(values))
        item[property] = {
            PropertyIdentifier: property,
            PropertyValue: { ...PropertyValue(type, Number(property), value), lastUpdated },
        };
    return item;
}
