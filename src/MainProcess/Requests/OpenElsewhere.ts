import { mkdir } from 'node:fs/promises';
import { CheckExternalUrl } from '../../Common/Host/ExternalOpenGuards';
import { loggerObj } from '../../Common/Host/Logger';
import { appPaths } from '../../Common/Host/Paths';
import { messageOf } from '../../Common/Unknown';
import { IsUnnamedService } from '../../Platform/CloudClient';
import { askMessage, openExternal, openFolder, type DialogBackend } from '../../Platform/Shell';

const logger = loggerObj.child({ label: 'Main' });

/**
 * Opens an address in the system's browser or mail program, if it is of a kind that can do no harm there.
 * Fails with the reason for the user, who else would wait for a page that never comes.
 */
export async function OpenExternalIfSafe(address: unknown, context: string, open = openExternal): Promise<void> {
    try {
        const check = CheckExternalUrl(address);
        if (!check.ok) throw new Error(check.reason === 'protocol' ? `its scheme is "${check.protocol}"` : 'it is no address');
        if (IsUnnamedService(check.url)) throw new Error('this build names no such service');
        await open(check.url);
        logger.debug(`Opened an address for ${context}`); // which may hold the keys of a sign-in
    } catch (error) {
        logger.warn(`Did not open an address for ${context}: ${messageOf(error)}`);
        throw new Error(`The address can't be opened: ${messageOf(error)}`);
    }
}

/** Shows the folder that holds the settings, logs, captures and reports. Never fails: the user is told. */
export async function OpenWorkingDirectory(
    dialogs: DialogBackend,
    folder = appPaths.PATH_DOCUMENTS_DIR,
    open = openFolder,
): Promise<void> {
    try {
        await mkdir(folder, { recursive: true });
        await open(folder);
        logger.debug(`Opened the working directory ${folder}`);
    } catch (error) {
        const problem = (error as Error).message;
        logger.error(`Could not open the working directory ${folder}: ${problem}`);
        const text = `The working directory could not be opened:\n${folder}\n\n${problem}`;
        await askMessage(dialogs, { kind: 'error', title: 'Quorvane BACnet Brindor', text }).catch((failure: Error) =>
            logger.error(`Could not tell the user: ${failure.message}`),
        );
    }
}
