import { onScopeDispose } from 'vue';
import type { Hears, Party } from '../Common/Link';

/** What a page of any party can hear. A channel carries the same record to all who get it. */
type Heard = Hears<'frontend'> & Hears<'monitorListWindow'> & Hears<'referenceGuide'>;
type Channel = { [P in Party]: keyof Hears<P> }[Party] & keyof Heard;

/** Listens on a channel for as long as the calling component or scope lives. */
export function useChannel<C extends Channel>(
    link: { on(channel: NoInfer<C>, listener: (payload: NoInfer<Heard[C]>) => void): () => void },
    channel: C,
    listener: (payload: Heard[C]) => void,
): void {
    onScopeDispose(link.on(channel, listener));
}
