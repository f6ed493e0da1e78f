import type { NotificationRecord } from '../../Common/Records/Notifications';

/** The topics, each with the arguments that its listeners get. Nothing of them leaves the window. */
export interface Topics {
    'commands:open': [{ path?: string; commandName?: string; parameterOverrides?: Record<string, unknown> }];
    'reference:open': [{ path?: string; anchor?: string }?];
    'activityLog:open': [{ filter?: string }];
    /** Selects a node from outside the tree; with `discover` it is read as well. */
    'activity-log:select-network-key': [{ networkKey: string; discover?: boolean }];
    'logViewer:open': [{ path?: string }];
    'tree:discoverDevice': [{ path?: string }];
    'tree:forgetDevice': [{ path: string; deviceInstance: number }];
    'tree:expand-command': ['expand' | 'collapse'];
    'notifications:openDrawer': [{ filterType?: string; highlightName?: string | null }?];
    'notifications:closeDrawer': [];
    'notifications:push': [{ name: string; parameters?: NotificationRecord }];
    'notifications:remove': [{ name: string }];
    'footer:openAboutDialog': [tab?: string, dialogName?: string, subTab?: string];
    'reports:generate': [];
    /** A connect request is about to leave. */
    'network:connect': [];
}

export type Topic = keyof Topics;
export type TopicListener<T extends Topic> = (...args: Topics[T]) => void;

/** Publish and subscribe, for parts of the window that don't hold each other. */
export class EventBus {
    private readonly listeners = new Map<Topic, Set<TopicListener<never>>>();

    /** Answers the function that takes the listener off again. */
    on<T extends Topic>(topic: T, listener: TopicListener<T>): () => void {
        this.listeners.set(topic, (this.listeners.get(topic) ?? new Set()).add(listener));
        return () => this.off(topic, listener);
    }

    off<T extends Topic>(topic: T, listener: TopicListener<T>): void {
        this.listeners.get(topic)?.delete(listener);
    }

    emit<T extends Topic>(topic: T, ...args: Topics[T]): void {
        for (const listener of [...(this.listeners.get(topic) ?? [])]) (listener as TopicListener<T>)(...args);
    }
}

export const emitter = new EventBus();
