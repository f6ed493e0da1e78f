import { Attempt } from '../Common/Attempt';
import { BrokerNames } from '../Common/BrokerNames';
import { loggerObj, SetUpLogger } from '../Common/Host/Logger';
import { TakeTimeZone } from '../Common/Host/TimeZone';
import { IpcLogTransport } from '../Common/Logger';
import { messageOf, traceOf } from '../Common/Unknown';
import { BeforeLonelyEnd, channels } from '../Platform/Shell/NodeWindowSide';
import type { ClientLink } from './contracts';

SetUpLogger(IpcLogTransport((channel, line) => channels.send(channel, line)));
const logger = loggerObj.child({ label: 'BACnetClient' });
const link: ClientLink = channels;

// Nothing brings this process back: a stray fault must not take the connection and all waiting requests with it.
process.on('uncaughtException', error => logger.error(`Uncaught exception: ${traceOf(error)}`));

/** The modules are loaded in here, so that a fault in loading them is reported too. */
async function start() {
    const [{ QRVBACnetStack }, { CreateClient }] = await Promise.all([
        import('../Platform/BACnetStack'),
        import('./runtime/CreateClient'),
    ]);
    const client = CreateClient({ stack: QRVBACnetStack, link });
    // A device must not be left in a restore by a program that was killed.
    BeforeLonelyEnd(limitMs => client.runtime.procedures.CancelBackupRestoreForShutdown(limitMs));
    await client.StartClient();
    return client;
}

const started = start().catch((error: unknown) => {
    const fault = { message: messageOf(error), stack: traceOf(error), error: String(error), phase: 'module_loading' };
    link.send(BrokerNames.EVENT_BACNET_CLIENT_STARTUP_ERROR, fault);
});

link.on(BrokerNames.EVENT_BACNET_CLIENT_TIME_ZONE, TakeTimeZone);

link.on(BrokerNames.EVENT_BACNET_CLIENT_APP_CLOSING, async () => {
    const stop = async () => (await started)?.StopClient();
    await Attempt(stop, logger.error, 'StopClient promise rejected from EVENT_BACNET_CLIENT_APP_CLOSING: ');
    link.send(BrokerNames.EVENT_BACNET_CLIENT_APP_CLOSED);
});
