/*
 * Holds the objects shown in the window and keeps four things in step: their items, the order of
 * their keys, the view's state and the recorded buffers. Channel events are the input: a snapshot
 * decides which objects are shown, while value updates only refresh those already there.
 * Everything that leaves goes through keepOnly, and each new reading goes through take, which
 * records a sample only for graphed objects.
 */
import { computed, ref, shallowReactive, shallowRef } from 'vue';
import { BrokerNames } from '../Common/BrokerNames';
import { DEFAULT_POLLING_RATE, type MonitorItem, type MonitorListData } from '../Common/Records/MonitorList';
import { useChannel } from '../PageCommon/useChannel';
import { Channels, OnRemoveItem, SendClearList, WindowReady } from './global';
import { useMonitorBufferStore } from './stores/Buffers';
import { MoveKeys } from './stores/MoveKeys';
import { useMonitorViewStore } from './stores/View';
import { OtherHeadings } from './Values/OtherProperties';

/** The window's objects, as the main window reports them, with the histories of those that are graphed. */
export function useWatchedObjects() {
    const view = useMonitorViewStore();
    const buffers = useMonitorBufferStore();
    const items = shallowReactive(new Map<string, MonitorItem>());
    const keys = shallowRef<readonly string[]>([]);
    const pollingRateMs = ref(DEFAULT_POLLING_RATE);
    /** In the user's order. */
    const otherHeadings = shallowRef<readonly number[]>([]);
    // Not reactive, since only the next snapshot reads it.
    let listed: ReadonlySet<string> = new Set();
    /** Those of another network: nothing is read of them now, but what was recorded stays, with the card that can save it. */
    const elsewhere = shallowRef<ReadonlySet<string>>(new Set());

    function take(key: string, item: MonitorItem): void {
        items.set(key, item);
        if (view.isGraphed(key)) buffers.pushSample(key, item, pollingRateMs.value);
    }

    function keepOnly(kept: readonly string[]): void {
        const stays = new Set(kept);
        // An object that goes takes its view state and its recorded history with it, so a key that
        // must keep its history has to be in the kept list.
        for (const key of keys.value.filter(key => !stays.has(key))) {
            items.delete(key);
            view.removeKey(key);
            buffers.removeKey(key);
        }
        keys.value = kept;
    }

    function applySnapshot(data: MonitorListData): void {
        // Must run before keepOnly, as it compares the old keys with the new data. With keys a, b,
        // c all graphed, data for a alone and a, b listed, b stays as elsewhere while c is dropped
        // for good.
        elsewhere.value = new Set(keys.value.filter(key => !(key in data) && listed.has(key) && view.isGraphed(key)));
        keepOnly([...Object.keys(data), ...elsewhere.value]);
        for (const [key, item] of Object.entries(data)) take(key, item);
    }

    // Renames keys from old to new; one without an entry stays as it is. The items, colours and
    // buffers move along, or the history would stay behind under the old key.
    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_MOVE_KEYS, moved => {
        keys.value = keys.value.map(key => moved[key] ?? key);
        for (const map of [items, view.traceColors]) MoveKeys<unknown>(map, moved);
        buffers.moveKeys(moved);
    });
    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_UPDATE_KEYS, all => (listed = new Set(all)));
    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_UPDATE_DATA, applySnapshot);
    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_UPDATE_VALUES, data => {
        // A late reading of an object that was removed must not bring it back.
        for (const [key, item] of Object.entries(data)) if (items.has(key)) take(key, item);
    });
    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_CLEAR, () => keepOnly([]));
    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_UPDATE_POLLING_RATE, rate => (pollingRateMs.value = rate));
    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_UPDATE_HEADERS, all => (otherHeadings.value = OtherHeadings(all)));
    // Comes after the subscriptions, so that what is sent in reply finds its handlers.
    WindowReady();

    return {
        items,
        keys,
        count: computed(() => keys.value.length),
        pollingRateMs,
        otherHeadings,
        elsewhere,
        remove(key: string): void {
            keepOnly(keys.value.filter(each => each !== key));
            OnRemoveItem(key);
        },
        clearAll(): void {
            // Of other networks only those go that were shown here.
            elsewhere.value.forEach(OnRemoveItem);
            keepOnly([]);
            view.$reset();
            SendClearList();
        },
        /** A trace starts with the value that is there; taking it off discards its history. */
        toggleGraph(key: string): void {
            view.toggleGraph(key);
            const item = items.get(key);
            // The view was switched just above, so isGraphed already gives the new state. Without
            // an item there is nothing to start from, and the buffer is removed as well.
            if (item && view.isGraphed(key)) buffers.pushSample(key, item);
            else buffers.removeKey(key);
            // Such an object is kept only for its history; once that is discarded, its card goes
            // too.
            if (elsewhere.value.has(key)) keepOnly(keys.value.filter(each => each !== key));
        },
    };
}
