import type { Endpoint } from '../Endpoint';
import { failureOf } from '../Endpoint';
import { shellChannel, syncPath } from './Setup';

/** A page's end of the channels. Its bridge takes this from the window and deletes it there. */
export interface PageChannels {
    /** False: the message was not taken. */
    send(channel: string, payload?: unknown): boolean;
    invoke<Answer = unknown>(channel: string, payload?: unknown, limitMs?: number): Promise<Answer>;
    /** Blocks the page until the answer is there: for what must be known before its first script. */
    invokeSync<Answer = unknown>(channel: string, payload?: unknown): Answer;
    /** Answers the function that takes the listener off again. */
    on<Payload = unknown>(channel: string, listener: (payload: Payload) => void): () => void;
    off<Payload = unknown>(channel: string, listener: (payload: Payload) => void): void;
    /** The page's one answer to the main process's requests on this channel. */
    handle<Payload = unknown>(channel: string, handler: (payload: Payload) => unknown): void;
}

declare global {
    interface Window {
        shellChannels?: PageChannels;
    }
}

function invokeSync<Answer>(channel: string, payload?: unknown): Answer {
    const request = new XMLHttpRequest();
    request.open('POST', syncPath, false);
    request.send(JSON.stringify({ channel, payload }));
    const { answer, failure } = JSON.parse(request.responseText) as {
        answer: Answer;
        failure?: { code: string; message: string };
    };
    if (failure) throw failureOf(failure);
    return answer;
}

export const channelsOf = (endpoint: Endpoint): PageChannels => ({
    send: (channel, payload) => !channel.startsWith(shellChannel) && endpoint.send(channel, payload),
    invoke: (channel, payload, limitMs) => endpoint.invoke(channel, payload, limitMs),
    invokeSync,
    on: (channel, listener) => endpoint.on(channel, listener),
    off: (channel, listener) => endpoint.off(channel, listener),
    handle: (channel, handler) => endpoint.handle(channel, handler),
});
