import { onScopeDispose, shallowRef } from 'vue';
import { SendDiscoverObjects } from '../../BACnetActions/Senders';
import { useBrindorStore } from '../../stores/Brindor';

/** A held arrow key passes thirty rows a second: only the first and the one where it stops are read. */
export const READ_PAUSE_MS = 200;

export interface Selection {
    networkKey: string;
    /** Whether the node is read as well. */
    discover?: boolean;
}

/** The node that the property pane shows. */
export function useSelection() {
    const brindor = useBrindorStore();
    const selected = shallowRef({ networkKey: '' });
    let pause: ReturnType<typeof setTimeout> | undefined;

    const HandleRefresh = (networkKey = selected.value.networkKey) => void SendDiscoverObjects({ networkKey });

    function SetSelected({ networkKey, discover }: Selection): void {
        selected.value = { networkKey };
        // Without a network, what was read before can still be browsed.
        const read = () => discover && brindor.activeTransport && HandleRefresh(networkKey);
        const waits = pause !== undefined;
        if (!waits) read();
        clearTimeout(pause);
        pause = setTimeout(() => {
            pause = undefined;
            if (waits) read();
        }, READ_PAUSE_MS);
    }

    onScopeDispose(() => clearTimeout(pause));
    return { selected, SetSelected, HandleRefresh, ClearBreadcrumbs: () => SetSelected({ networkKey: '' }) };
}
