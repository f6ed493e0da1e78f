/*
 * Passes each call to the host that is set at that moment, so functions taken out of the object
 * still work after SetHost. Without a host they throw.
 */
import type { Link } from '../../Common/Link';
import { Host } from './Host';

type Listener = (payload: never) => void;

export const MessageChannels = {
    send: (channel: string, payload?: unknown) => Host().send(channel, payload),
    invoke: (channel: string, payload?: unknown) => Host().invoke(channel, payload),
    on: (channel: string, listener: Listener) => Host().on(channel, listener),
    off: (channel: string, listener: Listener) => Host().off(channel, listener),
} as Link<'frontend'>;
