/*
 * One reactive object holds the drawer's state, which both its own handlers and two topics change.
 * Removing and clearing go straight to the notification store.
 */
import { reactive } from 'vue';
import { useTopic } from '../../composables/useTopic';
import { NotificationsInstance } from '../../stores/Notifications';

/** The drawer's state and the answers to its events, to be bound to it as they are. */
export function useNotificationDrawer() {
    const drawer = reactive({
        isOpen: false,
        filterType: 'all',
        highlightName: '',
        onClose: (): void => void (drawer.isOpen = false),
        onFilter: (filter: string): void => void (drawer.filterType = filter),
        onRemove: (name: string) => NotificationsInstance.remove(name),
        onDismissAll: () => NotificationsInstance.clear(),
    });
    // Each opening sets filter and highlight anew, so nothing remains of the last one. An event
    // without a payload shows all.
    useTopic('notifications:openDrawer', ({ filterType, highlightName } = {}) =>
        Object.assign(drawer, { isOpen: true, filterType: filterType || 'all', highlightName: highlightName ?? '' }),
    );
    useTopic('notifications:closeDrawer', drawer.onClose);
    return drawer;
}
