import type { ReferenceTopic } from '../../Common/Records/MainProcess';
import { messageOf } from '../../Common/Unknown';
import type { AppWindow } from '../../Platform/Shell';
import type { ReferenceGuide } from '../Services';
import { HOME_TARGET, IsValidReferenceTarget } from './Topic';

export interface ReferenceGuideParts {
    /** A hidden window that loads the guide's page. */
    createWindow(): Promise<AppWindow>;
    /** May throw. */
    sendTopic(window: AppWindow, topic: ReferenceTopic): void;
    /** Keeps the window's place for the next one. */
    savePlace(window: AppWindow): Promise<void>;
    logger: { info(text: string): void; warn(text: string): void };
}

export interface ReferenceGuideWindowManager extends ReferenceGuide {
    OnClosed(): void;
    /** The window stays, and its page may be loaded anew. */
    OnPageGone(): void;
    GetWindow(): AppWindow | null;
}

/** There is one guide window at most. Until its page listens, the latest topic waits. */
export function CreateReferenceGuideWindowManager({
    createWindow,
    sendTopic,
    savePlace,
    logger,
}: ReferenceGuideParts): ReferenceGuideWindowManager {
    let window: AppWindow | undefined;
    let creation: Promise<AppWindow> | undefined;
    let isReady = false;
    let pending: ReferenceTopic | undefined;
    /** A topic has reached the present window. */
    let everShown = false;
    let isShuttingDown = false;

    const GetWindow = () => (window && !window.destroyed ? window : null);

    const OnPageGone = () => void (isReady = everShown = false);

    function OnClosed(): void {
        window = pending = undefined;
        OnPageGone();
    }

    /** All who ask while the window is being made get the same one. */
    async function ensureWindow(): Promise<AppWindow> {
        const present = GetWindow();
        if (present && !present.crashed) return present;
        await present?.destroy(); // its user may not have answered yet whether to reload it
        creation ??= createWindow().finally(() => (creation = undefined));
        const created = await creation;
        if (window === created) return created;
        isReady = everShown = false;
        logger.info('Reference Guide: window created.');
        return (window = created);
    }

    function deliver(topic: ReferenceTopic): void {
        try {
            sendTopic(window!, topic);
            everShown = true;
        } catch (error) {
            logger.warn(`Reference Guide: could not send ${topic.path}#${topic.anchor}: ${messageOf(error)}`);
        }
    }

    return {
        GetWindow,
        OnClosed,
        OnPageGone,

        async Open(topic) {
            if (isShuttingDown) return false;
            if (topic != null && !IsValidReferenceTarget(topic)) {
                logger.warn(`Reference Guide: refused an invalid topic ${JSON.stringify(topic)}`);
                return false;
            }
            const guide = await ensureWindow();
            if (isShuttingDown || guide.destroyed) return false;
            if (topic) pending = { path: topic.path, anchor: topic.anchor || '' };
            if (isReady && pending) {
                const next = pending;
                pending = undefined;
                deliver(next);
            }
            if (guide.minimized) await guide.restore();
            await guide.show();
            await guide.focus();
            return true;
        },

        OnReady() {
            if (!GetWindow()) return;
            isReady = true;
            const topic = pending ?? (everShown ? undefined : HOME_TARGET);
            pending = undefined;
            if (topic) deliver({ ...topic });
        },

        IsGuideSender: sender => sender !== undefined && sender === GetWindow(),

        async Shutdown() {
            isShuttingDown = true;
            pending = undefined;
            const guide = GetWindow();
            if (guide) await savePlace(guide);
        },
    };
}
