import { ref, watch, type Ref } from 'vue';

/** How many pixels of its area's foot the column of toasts covers. */
export const toastsHeight = ref(0);

/**
 * The room that a pane must keep free at its foot, for its end to stand clear of the toasts.
 * It only grows: what the user is aiming at must not move when a toast goes.
 */
export function useToastRoom(): Readonly<Ref<number>> {
    const room = ref(toastsHeight.value);
    watch(toastsHeight, height => (room.value = Math.max(room.value, height)));
    return room;
}
