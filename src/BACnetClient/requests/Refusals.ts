import { loggerObj } from '../../Common/Host/Logger';

/** The helpers run inside the stack's callbacks, where nothing may be thrown: every failure is logged and answered with false. */

export const logger = loggerObj.child({ label: 'BACnetHelper' });

export function refuse(reason: string): false {
    logger.error(reason);
    return false;
}

export function refuseParameters(operation: string): false {
    logger.debug(`${operation}: Invalid parameters`);
    return false;
}

/** Logs a caught failure. */
export function dumpError(error: unknown): void {
    if (!error) return;
    const { message, stack } = error as Partial<Error>;
    if (message) logger.error(`Error Message: ${message}`);
    if (stack) logger.error(`Error Stacktrace: ${stack}`);
    if (!message && !stack) logger.error(error);
}
