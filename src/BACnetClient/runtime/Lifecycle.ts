/*
 * Brings the client up and takes it down, each in a fixed order. StartClient loads the stack
 * before anything else, registers callbacks, opens the device database, prepares the hub connector
 * and then announces readiness around the start of the loops. StopClient goes the other way: it
 * cancels running work while the loops can still carry the answers, then stops them, saves and
 * disconnects. Both act on the Runtime and BACnetLoops they are handed. Steps wrapped in Attempt
 * log their failure and let the next step run; the bare ones in StartClient end the start.
 */
import { Attempt } from '../../Common/Attempt';
import { BrokerNames } from '../../Common/BrokerNames';
import { ReadEnvDuration } from '../../Common/Host/EnvDuration';
import { loggerObj } from '../../Common/Host/Logger';
import { WaitAtMost } from '../../Common/WaitAtMost';
import { BACnetConstants } from '../contracts';
import { setupBACnetCallbacks } from '../inbound/LinkCallbacks';
import type { BACnetLoops } from './BACnetLoops';
import type { Runtime } from './Runtime';
import { LogStackModule, StackVersionOf } from './StackInformation';

/** The order in which the client window starts and stops. */

const logger = loggerObj.child({ label: 'BACnetClient' });

const DEBUG_ON_STARTUP_DELAY_MS = 10_000;

/** For support: shows whether anything answers on MS/TP, without a user at the window. */
function DebugOnStartup({ messenger }: Runtime): void {
    logger.debug('DebugOnStartup');
    // The instance limits 0 to 4194303 (2^22 - 1) span the full 22 bits of a BACnet instance
    // number, so no device is left out because of its number.
    messenger.BACnetQueuePush({
        action: BrokerNames.EVENT_BACNET_CLIENT_DISCOVER_DEVICES,
        parameters: {
            connectionString: '',
            networkType: BACnetConstants.NETWORK_TYPE_BACNET_MSTP,
            destinationNetwork: 65535,
            destinationAddress: '',
            deviceInstanceRangeLowLimit: 0,
            deviceInstanceRangeHighLimit: 4194303,
            networkKey: '/MSTP/255/65535/',
            broadcast: true,
            _meta: { priority: 100, reference: 'startup-discover-devices', origin: 'startup' },
        },
    });
}

function armStartupDiagnostic(runtime: Runtime): void {
    // Only the word "true", in any letter case, turns this on; an unset variable, "1" or "yes"
    // leaves it off.
    if (process.env.BACNET_DEBUG_ON_STARTUP?.toLowerCase() !== 'true') {
        return logger.debug('Startup BACnet diagnostics disabled. Set BACNET_DEBUG_ON_STARTUP=true to enable.');
    }
    logger.info('Startup BACnet diagnostics enabled via BACNET_DEBUG_ON_STARTUP=true');
    // The delay counts from here, so the rest of the start uses up part of it. Without unref() the
    // waiting timer would keep the process alive for up to ten seconds.
    setTimeout(() => DebugOnStartup(runtime), DEBUG_ON_STARTUP_DELAY_MS).unref();
}

/** The hub connector has its port from the first tick, whether or not somebody connects. */
async function preloadConfiguredStartupNetworkState({ settings, connections }: Runtime): Promise<void> {
    settings.load();
    const { BACnetSC } = settings.settings.network;
    // Both flags must be set. The connections get a shallow copy, so replacing a top-level field
    // there doesn't alter the loaded settings.
    if (BACnetSC.enabled && BACnetSC.primaryHub) await connections.PrepareNetwork('BACnetSC', { ...BACnetSC });
}

/** Fails when the stack or the device database can't be loaded. */
export async function StartClient(runtime: Runtime, loops: BACnetLoops): Promise<void> {
    const { stack, messenger, connections, ownDevice, covSubscriptions } = runtime;
    // What follows needs a loaded stack, so a failed load rejects here, before any callback is
    // registered, any ready event sent or any loop started.
    if (!stack.LoadBACnetFunctions()) {
        const reason = stack.QRVBACnetStackAdapter_LastError();
        logger.error(`FATAL: LoadBACnetFunctions() failed — BACnet stack unavailable. lastError=${reason}`);
        throw new Error(`LoadBACnetFunctions() failed: ${reason}`);
    }
    // Diagnostics only: statSync throws when the module file can't be found, and that must cost a
    // warning, not the start.
    Attempt(() => LogStackModule(stack), logger.warn, 'Failed to resolve BACnet stack module diagnostics: ');
    logger.debug(`BACnetStack_Version: ${StackVersionOf(stack)}-${stack.GetAPIAdapterVersion()}`);
    armStartupDiagnostic(runtime);

    connections.registerNetworkConnectCallback();
    setupBACnetCallbacks(runtime);
    runtime.procedures.RegisterScCertificateCallbacks();
    // Awaited without Attempt, so a database that can't be opened rejects StartClient. The two
    // registrations after it only log an error, and the client runs on without them.
    await ownDevice.StartDB();
    Attempt(() => ownDevice.Register(), logger.error, 'Could not register the Brindor configuration requests: ');
    Attempt(
        () => covSubscriptions.RegisterCovSubscriptionsControl(),
        logger.error,
        'Could not register the COV subscription commands: ',
    );
    await Attempt(
        () => preloadConfiguredStartupNetworkState(runtime),
        logger.warn,
        'BACnet/SC startup preflight failed before main loop start: ',
    );
    // The broker lets go of what it has held: only now is somebody listening to all of it.
    messenger.Send(BrokerNames.EVENT_BACNET_CLIENT_READY);

    loops.startMainLoops();
    logger.debug('Ready');
    messenger.SendReadyEventToMain();
}

/** A stuck transport must not keep the program from closing. */
async function disconnectInTime({ connections }: Runtime): Promise<void> {
    const disconnectMs = ReadEnvDuration('STOP_CLIENT_DISCONNECT_TIMEOUT_MS', 2500, 500, logger);
    const shutdownMs = ReadEnvDuration('STOP_CLIENT_SHUTDOWN_TIMEOUT_MS', 5000, 1000, logger);
    // The shorter limit decides how long to wait, and the text names that one. With 2500 and 5000
    // it waits 2500 ms and blames the disconnect; with 6000 and 5000 it waits 5000 ms and reports
    // the hard timeout.
    const lateness =
        shutdownMs < disconnectMs
            ? `StopClient: hard timeout after ${shutdownMs}ms, forcing backend close signal.`
            : `StopClient: disconnectAllNetworks timed out after ${disconnectMs}ms, continuing shutdown.`;
    const disconnect = async () => {
        await connections.disconnectAllNetworks();
        logger.debug('StopClient: disconnectAllNetworks resolved');
    };
    const ended = Promise.resolve(Attempt(disconnect, logger.error, 'StopClient: Error disconnecting from networks: '));
    // Running out of time ends only the waiting. The disconnect itself can't be called off and may
    // still log its result later.
    if (await WaitAtMost(ended, Math.min(disconnectMs, shutdownMs), true)) logger.warn(lateness);
}

function saveConfiguration({ ownDevice }: Runtime): void {
    // Flush reports a failed save through its state; an exception from it is caught and logged by
    // the step in StopClient instead.
    const { state, error } = ownDevice.Flush();
    if (state === 'failed') logger.error(`StopClient: the last configuration change could not be saved: ${error}`);
}

/** Never fails, and no step keeps the later ones from running. */
export async function StopClient(runtime: Runtime, loops: BACnetLoops): Promise<void> {
    const { procedures, covSubscriptions: cov } = runtime;
    // Hands back what Attempt returns, so that a caller can await asynchronous work.
    const step = (work: () => unknown, failure: string) => Attempt(work, logger.error, `StopClient: ${failure}: `);

    // These say goodbye to devices and hear their answers, for which the loops still run.
    step(() => procedures.IsFileDownloadRunning() && procedures.CancelFileDownload(), 'cancelling the download failed');
    step(() => procedures.IsFileUploadRunning() && procedures.CancelFileUpload(), 'cancelling the upload failed');
    await step(
        () => cov.HasLiveCovSubscriptions() && cov.CancelCovSubscriptionsForShutdown(),
        'cancelling the COV subscriptions failed',
    );
    // These run side by side, so the stop waits for the slowest and not for the sum. Each has its
    // own Attempt, so one failure doesn't cut short the wait for the other.
    await Promise.all([
        step(
            () => procedures.IsBackupRestoreRunning() && procedures.CancelBackupRestoreForShutdown(),
            'cancelling the backup or restore failed',
        ),
        step(() => procedures.CancelScCertificateProceduresForShutdown(), 'cancelling the certificate procedures failed'),
    ]);

    // No tick may reach a transport that is closing.
    logger.debug('StopClient');
    step(() => loops.stopMainLoops(), 'stopMainLoops threw');
    // Saved before the disconnect, which may use up its whole time limit.
    step(() => saveConfiguration(runtime), 'saving the configuration threw');
    await disconnectInTime(runtime);
}
