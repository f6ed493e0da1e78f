import { BrokerNames } from '../Common/BrokerNames';
import { CreateLogger, IpcLogTransport, type Logger } from '../Common/Logger';

/** Runs before the page's own scripts: what it sets here is all that they can reach of the program. */

type Channels = NonNullable<typeof window.shellChannels>;

declare global {
    interface Window {
        MessageChannels: Pick<Channels, 'send' | 'invoke' | 'on' | 'off'>;
        EventNames: typeof BrokerNames;
        logger: Logger;
    }
}

const { send, invoke, on, off } = window.shellChannels as Channels;
delete window.shellChannels;

window.MessageChannels = { send, invoke, on, off };
window.EventNames = BrokerNames;
// The main process holds the threshold: here every line is sent.
window.logger = CreateLogger('silly', IpcLogTransport(send).write).child({ label: 'Frontend' });
