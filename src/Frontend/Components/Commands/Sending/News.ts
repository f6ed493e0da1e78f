import { computed, inject, provide, type ComputedRef, type InjectionKey } from 'vue';
import type { CommandResultEntry } from '../Results/CommandResultEntry';

const NEWS: InjectionKey<ComputedRef<CommandResultEntry | undefined>> = Symbol('news');

/** For the send bars of the page, some of which stand in views of their own. */
export const ProvideNews = (news: () => CommandResultEntry | undefined): void => provide(NEWS, computed(news));
export const useNews = () =>
    inject(
        NEWS,
        computed(() => undefined),
    );
