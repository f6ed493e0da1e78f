import { setTimeout as pause } from 'node:timers/promises';
import { loggerObj } from '../../Common/Host/Logger';
import type { AppWindow } from '../../Platform/Shell';

const logger = loggerObj.child({ label: 'Main' });

/** Where `vite src --config vitest.config.ts` serves the pages. */
export const FRONTEND_DEV_SERVER_URL = 'http://localhost:5173/Frontend/index.html';
export const MONITOR_LIST_DEV_SERVER_URL = 'http://localhost:5173/MonitorList/index.html';
export const REFERENCE_GUIDE_DEV_SERVER_URL = 'http://localhost:5173/ReferenceGuide/index.html';
const DEV_SERVER_POLL_INTERVAL_MS = 500;
const DEV_SERVER_WAIT_TIMEOUT_MS = 60_000;

async function IsDevServerResponding(address: string): Promise<boolean> {
    try {
        return (await fetch(address, { signal: AbortSignal.timeout(DEV_SERVER_POLL_INTERVAL_MS * 4) })).ok;
    } catch {
        return false;
    }
}

/** Loads a page that is being worked on, as soon as its server answers. */
export async function LoadDevServerURL(name: string, window: AppWindow, address: string): Promise<void> {
    window.on('requestFailed', ({ method, address: asked, reason, resourceType }) => {
        // The browser looks into its cache first, and asks the server then.
        const level = reason.endsWith('net::ERR_CACHE_MISS') ? 'debug' : 'error';
        logger[level](`Dev server request failed: ${method} ${asked} ${reason} resourceType=${resourceType}`);
    });
    window.on('loaded', () => logger.debug(`${name} finished loading ${window.address}`));
    const startedAt = performance.now();
    const elapsed = () => Math.round(performance.now() - startedAt);
    let isAnnounced = false;
    while (!(await IsDevServerResponding(address))) {
        if (!isAnnounced) logger.info(`Waiting for dev server ${address} for ${name}`);
        isAnnounced = true;
        if (elapsed() > DEV_SERVER_WAIT_TIMEOUT_MS) {
            const limit = `${DEV_SERVER_WAIT_TIMEOUT_MS}ms`;
            logger.error(`Dev server ${address} for ${name} did not respond within ${limit}; loading anyway`);
            break;
        }
        await pause(DEV_SERVER_POLL_INTERVAL_MS);
    }
    if (window.destroyed) return;
    logger.info(`Loading ${name} from dev server ${address} after ${elapsed()}ms`);
    await window.load(address).catch((error: Error) => logger.error(`Failed to load ${name} from ${address}: ${error.message}`));
}
