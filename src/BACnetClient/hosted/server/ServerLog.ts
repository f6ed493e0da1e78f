/*
 * Gives the server's files one shared child logger with its own label.
 */
import { loggerObj } from '../../../Common/Host/Logger';

export const log = loggerObj.child({ label: 'BACnetServer' });
