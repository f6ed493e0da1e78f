import { onScopeDispose } from 'vue';
import { emitter, type Topic, type TopicListener } from '../Common/EventBus';

/** Listens to a topic of the event bus for as long as the calling component or scope lives. */
export function useTopic<T extends Topic>(topic: T, listener: TopicListener<T>): void {
    onScopeDispose(emitter.on(topic, listener));
}
