import { loggerObj } from '../Common/Host/Logger';
import type { AppWindow } from '../Platform/Shell';

const logger = loggerObj.child({ label: 'Main' });

/** The shell keeps every page where it is; the log tells what tried to leave it. For each window that is created. */
export function HardenWindow(window: AppWindow): void {
    const warn = (text: string) => (what: string) => logger.warn(`${text}${what}`);
    window.on('newWindowRefused', warn('Blocked a new window for '));
    window.on('navigationRefused', warn('Blocked a navigation to '));
    window.on('redirectRefused', warn('Blocked a redirect to '));
    window.on('permissionRefused', warn('Denied the permission request: '));
}
