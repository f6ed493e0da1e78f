import { onScopeDispose, readonly, ref, type Ref } from 'vue';

/** True from each call of the function on, for that long. */
export function useMoment(ms: number): [isNow: Readonly<Ref<boolean>>, begin: () => void] {
    const isNow = ref(false);
    let timer: ReturnType<typeof setTimeout> | undefined;

    function begin(): void {
        clearTimeout(timer);
        isNow.value = true;
        timer = setTimeout(() => (isNow.value = false), ms);
    }

    onScopeDispose(() => clearTimeout(timer));
    return [readonly(isNow), begin];
}
