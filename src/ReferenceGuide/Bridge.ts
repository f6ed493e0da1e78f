import type { ShownReferenceTopic } from '../Common/Records/MainProcess';

export const MAX_LOGGED_LENGTH = 2000;

export type GuideLogLevel = 'debug' | 'info' | 'warn' | 'error';

/** What the script before the page leaves there. */
export interface ReferenceGuideBridge {
    /** The page listens for topics from now on. */
    ready(): void;
    /** Answers the function that ends the listening. */
    onTopic(callback: (topic: ShownReferenceTopic) => void): () => void;
    /** Brings the main window forward. */
    focusBrindor(): void;
    log(level: GuideLogLevel, message: unknown): void;
}

/** None in a plain browser. */
export const guideBridge = () => (globalThis as { referenceGuide?: ReferenceGuideBridge }).referenceGuide;

const write = (level: GuideLogLevel) => (message: unknown) => guideBridge()?.log(level, message);

export const logger = { debug: write('debug'), info: write('info'), warn: write('warn'), error: write('error') };
