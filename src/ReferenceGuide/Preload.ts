/** Runs before the page's own scripts: these four operations are all that the guide reaches of the program. */
import type { Hears, Sends } from '../Common/Link';
import { isRecord } from '../Common/Unknown';
import { MAX_LOGGED_LENGTH, type ReferenceGuideBridge } from './Bridge';

/** Written out, as the table of all channels would come along with the names; the types hold them to it. */
const CHANNELS = {
    SHOW_TOPIC: 'referenceGuide:ShowTopic' satisfies keyof Hears<'referenceGuide'>,
    READY: 'referenceGuide:Ready' satisfies keyof Sends<'referenceGuide'>,
    FOCUS_BRINDOR: 'referenceGuide:FocusBrindor' satisfies keyof Sends<'referenceGuide'>,
    LOG: 'referenceGuide:Log' satisfies keyof Sends<'referenceGuide'>,
} as const;
const LOG_LEVELS: readonly unknown[] = ['debug', 'info', 'warn', 'error'];

const { send, on } = window.shellChannels as NonNullable<typeof window.shellChannels>;
delete window.shellChannels;

const textOf = (value: unknown): string => (value == null ? '' : String(value));

const referenceGuide: ReferenceGuideBridge = {
    ready: () => void send(CHANNELS.READY),
    onTopic(callback) {
        if (typeof callback !== 'function') return () => undefined;
        return on(CHANNELS.SHOW_TOPIC, topic => {
            const { path, anchor, text } = isRecord(topic) ? topic : {};
            callback({ path: textOf(path), anchor: textOf(anchor), text: typeof text === 'string' ? text : undefined });
        });
    },
    focusBrindor: () => void send(CHANNELS.FOCUS_BRINDOR),
    log(level, message) {
        const text = String(message).slice(0, MAX_LOGGED_LENGTH);
        send(CHANNELS.LOG, { level: LOG_LEVELS.includes(level) ? level : 'info', message: text });
    },
};

Object.assign(window, { referenceGuide });
