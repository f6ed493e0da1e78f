import { loggerObj } from '../Common/Host/Logger';
import { CloseWindows } from './AppClosing';
import type { BrokerWindows, ChannelEndpoint } from './Types';

const logger = loggerObj.child({ label: 'Broker' });

/** Carries every message between the windows, which never address each other. */
export class Broker {
    private windowHandles: BrokerWindows = {};
    private isShuttingDown = false;

    constructor(private readonly channels: ChannelEndpoint) {}

    /** All windows there are, each time one was created. */
    SetWindows(windows: BrokerWindows): void {
        this.windowHandles = { ...windows };
    }

    /** Asks the windows to stop; from then on nothing else is sent to them. Never fails: the results say how it went. */
    async AppClosing(): Promise<string[]> {
        this.isShuttingDown = true;
        logger.debug('AppClosing: shutdown flag set, preventing further IPC operations');
        const results = await CloseWindows(this.channels, this.windowHandles, logger);
        logger.debug('AppClosing complete, continue with closing of application');
        return results;
    }
}
