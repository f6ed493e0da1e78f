import { defineStore } from 'pinia';
import { shallowReactive, shallowRef } from 'vue';
import type { ConfirmedRequestsUpdate, Counts } from '../../Common/Tasks';
import { isRecord } from '../../Common/Unknown';

export type ConfirmedRequestSnapshot = Partial<ConfirmedRequestsUpdate>;

/** Key by key, so that a row is drawn again only when its own count changes. */
function replace(held: Counts, counts: Counts): void {
    for (const key of Object.keys(held)) if (!Object.hasOwn(counts, key)) delete held[key];
    Object.assign(held, counts);
}

/** How many confirmed requests wait for a reply, for the busy marks of the tree. */
export const useConfirmedRequestStore = defineStore('confirmedRequests', () => {
    const byDeviceNetworkKey = shallowReactive<Counts>({});
    const byObjectNetworkKey = shallowReactive<Counts>({});
    const lastUpdatedAt = shallowRef<string | null>(null);

    const getDeviceCount = (deviceKey = '') => byDeviceNetworkKey[deviceKey] ?? 0;
    const getObjectCount = (objectKey = '') => byObjectNetworkKey[objectKey] ?? 0;

    return {
        byDeviceNetworkKey,
        byObjectNetworkKey,
        lastUpdatedAt,
        getDeviceCount,
        getObjectCount,
        isDevicePending: (deviceKey?: string) => getDeviceCount(deviceKey) > 0,
        isObjectPending: (objectKey?: string) => getObjectCount(objectKey) > 0,
        /** A side that the snapshot doesn't carry keeps its counts. */
        applySnapshot(snapshot: ConfirmedRequestSnapshot | null | undefined): void {
            if (!snapshot) return;
            if (isRecord(snapshot.byDeviceNetworkKey)) replace(byDeviceNetworkKey, snapshot.byDeviceNetworkKey);
            if (isRecord(snapshot.byObjectNetworkKey)) replace(byObjectNetworkKey, snapshot.byObjectNetworkKey);
            lastUpdatedAt.value = new Date().toISOString();
        },
        clear(): void {
            replace(byDeviceNetworkKey, {});
            replace(byObjectNetworkKey, {});
            lastUpdatedAt.value = null;
        },
    };
});
