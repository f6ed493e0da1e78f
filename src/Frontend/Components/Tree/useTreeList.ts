import { computed, onScopeDispose, shallowRef, watch } from 'vue';
import type { DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { EXPAND_ALL, type ExpandAction } from './ExpandCommand';
import { FilterRouters, type ShownConnection } from './TreeFilter';
import { TreeList } from './TreeList';

/** A scan changes the tree thousands of times a second. */
export const REBUILD_PAUSE_MS = 250;

interface TreeListOptions {
    deviceTree: DeviceTreeDatabase;
    filterText: () => string;
    isStarred: (deviceKey: string) => boolean;
    /** Changes whenever a star does. */
    stars: () => unknown;
}

/** Keeps the list of open rows in step with the database, the filter and what the user opens and closes. */
export function useTreeList({ deviceTree, filterText, isStarred, stars }: TreeListOptions) {
    const filter = computed(() => filterText().trim());
    const hasFilter = computed(() => filter.value !== '');
    let shown: ShownConnection[] = [];
    let startsOpen = true;
    const list = shallowRef(new TreeList([], () => true));

    /** A row keeps its state for as long as it exists; one that comes, or comes back, starts over. */
    function layOut(wanted: (key: string) => boolean | undefined = () => undefined): void {
        const before = list.value;
        list.value = new TreeList(shown, key => wanted(key) ?? before.branch(key)?.isOpen ?? (hasFilter.value || startsOpen));
    }

    function rebuild(opensAll = false): void {
        shown = FilterRouters(Object.values(deviceTree.GetDatabase()), filter.value);
        for (const connection of shown) {
            if (connection.devices.length < 2) continue;
            const starred = new Set(connection.devices.filter(({ device }) => isStarred(device._meta.path)));
            if (starred.size > 0) connection.devices = [...starred, ...connection.devices.filter(each => !starred.has(each))];
        }
        layOut(() => opensAll || undefined);
    }

    let pause: ReturnType<typeof setTimeout> | undefined;
    let built: number;
    function follow(): void {
        if (pause !== undefined || built === deviceTree.revision.value) return;
        built = deviceTree.revision.value;
        rebuild();
        pause = setTimeout(() => {
            pause = undefined;
            follow();
        }, REBUILD_PAUSE_MS);
    }

    watch(deviceTree.revision, follow, { immediate: true });
    watch(filter, (now, before) => rebuild(now !== '' && before === ''));
    watch(stars, () => rebuild());
    onScopeDispose(() => clearTimeout(pause));

    return {
        list,
        hasFilter,
        toggle(toggled: string): void {
            const isOpen = !list.value.branch(toggled)?.isOpen;
            layOut(key => (key === toggled ? isOpen : undefined));
        },
        ApplyExpandCommand(action: ExpandAction): void {
            startsOpen = action === EXPAND_ALL;
            layOut(() => startsOpen);
        },
    };
}
