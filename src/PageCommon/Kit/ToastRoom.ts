import { ref } from 'vue';

/** How many pixels of its area's foot the column of toasts covers. */
export const toastsHeight = ref(0);
