import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BrokerNames } from '../../Common/BrokerNames';
import { loggerObj } from '../../Common/Host/Logger';
import { MaySend, SendToWindow } from '../../Common/Link';
import { messageOf } from '../../Common/Unknown';
import { WaitAtMost } from '../../Common/WaitAtMost';
import type { AppWindow, WindowOptions } from '../../Platform/Shell';
import { IS_DEV } from '../DevelopmentMode';
import { ReportRendererCrash } from '../Diagnostics';
import { HardenWindow } from '../HardenWindow';
import type { Program } from '../Program';
import { LoadDevServerURL, REFERENCE_GUIDE_DEV_SERVER_URL } from '../Start/DevelopmentServer';
import { CreateReferenceGuideWindowManager, type ReferenceGuideWindowManager } from './GuideManager';
import { FitBoundsToDisplays, LoadReferenceGuideState, SaveReferenceGuideState } from './GuidePlace';

const logger = loggerObj.child({ label: 'ReferenceGuide' });
const ABORTED_LOAD = -3;
/** A page that hangs can be closed all the same. */
const SAVE_LIMIT_MS = 1_000;

export const referenceGuideWindowSettings = {
    name: 'referenceGuide',
    page: 'ReferenceGuide/index.html',
    width: 1100,
    height: 820,
    minWidth: 480,
    minHeight: 360,
    show: false,
    channels: MaySend('referenceGuide'),
} satisfies WindowOptions;

async function createGuideWindow(program: Program, manager: () => ReferenceGuideWindowManager): Promise<AppWindow> {
    const { shell, folder, state } = program;
    const place = LoadReferenceGuideState();
    const displays = await shell.displays().catch(() => []);
    const window = await shell.createWindow({
        ...referenceGuideWindowSettings,
        ...FitBoundsToDisplays(place.bounds, displays),
        maximized: place.maximized,
        page: IS_DEV ? undefined : referenceGuideWindowSettings.page,
        watchRequests: IS_DEV,
        bridge: join(folder, 'scripts', 'ReferenceGuideBridge.js'),
    });
    state.windows.referenceGuide = window;
    const end = () => {
        if (state.windows.referenceGuide !== window) return; // another has taken its place
        state.windows.referenceGuide = undefined;
        manager().OnClosed();
    };
    const destroy = () =>
        window.destroy().catch(error => logger.warn(`Could not close the Reference Guide: ${messageOf(error)}`));
    HardenWindow(window);
    window.on('closeRequested', request => {
        request.refuse(); // its place can be asked for only while it is there
        void WaitAtMost(SaveReferenceGuideState(window), SAVE_LIMIT_MS, undefined).then(destroy);
    });
    window.on('navigationRefused', address => logger.warn(`Blocked the Reference Guide from navigating to ${address}`));
    window.on('loadFailed', (code, text, address) => {
        if (code !== ABORTED_LOAD) logger.error(`Reference Guide failed to load ${address}: ${text} (${code})`);
    });
    window.on('pageGone', (reason, exitCode) => {
        logger.error(`Reference Guide renderer ended: ${reason} (exit code ${exitCode})`);
        manager().OnPageGone();
    });
    ReportRendererCrash(program, window);
    window.once('closed', () => {
        logger.info('Reference Guide window closed.');
        end();
    });
    if (IS_DEV) void LoadDevServerURL('referenceGuide', window, REFERENCE_GUIDE_DEV_SERVER_URL);
    return window;
}

/** Sent along, it saves the guide the way back for it. The help lies elsewhere, and in development the pages do. */
function textOf(folder: string, path: string): string | undefined {
    if (IS_DEV) return undefined;
    try {
        return readFileSync(join(folder, 'pages', 'ReferenceGuide', 'wiki', path), 'utf8');
    } catch {
        return undefined; // the guide asks for the page, and says so when there is none
    }
}

export function CreateReferenceGuide(program: Program): ReferenceGuideWindowManager {
    const manager = CreateReferenceGuideWindowManager({
        createWindow: () => createGuideWindow(program, () => manager),
        sendTopic(window, topic) {
            const shown = { ...topic, text: textOf(program.folder, topic.path) };
            if (!SendToWindow(window, BrokerNames.EVENT_REFERENCE_GUIDE_SHOW_TOPIC, shown)) throw new Error('the window is gone');
        },
        savePlace: SaveReferenceGuideState,
        logger,
    });
    return manager;
}
