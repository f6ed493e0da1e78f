import { defineStore } from 'pinia';
import { shallowReactive } from 'vue';

export interface Notice {
    heading?: string;
    message: string;
    type: 'success' | 'info' | 'warning' | 'danger';
}

const MAX_NOTICES = 20;

/** What the user should know, each under a name: a newer notice of the same name takes the older one's place. */
export const useNotices = defineStore('notices', () => {
    const notices = shallowReactive(new Map<string, Notice>());

    function push(name: string, notice: Notice): void {
        notices.set(name, notice);
        for (const oldest of notices.keys()) if (notices.size > MAX_NOTICES) notices.delete(oldest);
    }

    return { notices, push, remove: (name: string) => notices.delete(name) };
});
