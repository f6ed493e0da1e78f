import { watch } from 'vue';
import { CLIENT_STOPPED } from '../../../Common/ClientStopped';
import { useChannel } from '../../../PageCommon/useChannel';
import { ApplicationSettings, EventNames, logger, MessageChannels } from '../../bridge';
import { BuildHubConnectedNotification } from '../../Common/Wording/ScanNotifications';
import { useBrindorStore } from '../../stores/Brindor';
import { useConfirmedRequestStore } from '../../stores/ConfirmedRequests';
import { useWarningOfLoss } from '../../stores/DialogState';
import { useNetworkStateStore } from '../../stores/NetworkState';
import { NotificationsInstance } from '../../stores/Notifications';

const DEVICES_UNSAVED = 'devices-unsaved';

export interface ConnectionOptions {
    /** Once, after the first connect, when the user wants a scan at launch. */
    onLaunchScan(): void;
    /** The network in use has gone down or been joined anew: what was asked on it is void. */
    onLinkChanged(reason: string): void;
}

/** Feeds the stores with what the client reports of itself and of its networks. */
export function useConnectionState({ onLaunchScan, onLinkChanged }: ConnectionOptions): void {
    const networkState = useNetworkStateStore();
    const brindor = useBrindorStore();
    const confirmedRequests = useConfirmedRequestStore();
    /** The connect request whose link is up, or comes back by itself: what was asked on it still counts. */
    let currentRequest: string | undefined;
    let isLaunchScanPending = ApplicationSettings.settings.discoverAtLaunch === true;

    useChannel(MessageChannels, EventNames.EVENT_BACNET_CLIENT_NETWORK_CONNECTED, payload => {
        logger.debug(`BACnet network connected: ${JSON.stringify(payload)}`);
        for (const { networkName, enabled, success, state } of payload.summary.results)
            networkState.setNetworkConnectionState(networkName, enabled && success && state === 'connected');
        if (!payload.activeTransport || !isLaunchScanPending) return;
        isLaunchScanPending = false;
        onLaunchScan();
    });

    useChannel(MessageChannels, EventNames.EVENT_BACNET_CLIENT_NETWORK_STATE_CHANGED, payload => {
        const { networkName, enabled, state, error, requestId } = payload;
        const isInterrupted = state === 'connecting' && error?.code === 'CONNECTION_LOST';
        const isSameLink = isInterrupted || (state === 'connected' && requestId === currentRequest);
        if (enabled) currentRequest = isInterrupted || state === 'connected' ? requestId : undefined;
        if (!isSameLink && networkState.getNetworkConnectionState(networkName)) onLinkChanged('The network connection ended.');
        networkState.applyStateChange(payload);
        logger.debug(`BACnet network state changed: ${JSON.stringify(payload)}`);
        if (enabled && state === 'connected') NotificationsInstance.ResolveNetworkConnected();
        if (state === 'connected' && networkName === 'BACnetSC' && !isSameLink)
            NotificationsInstance.push('bacnetScConnected', BuildHubConnectedNotification());
        // Also on an open page, which shows only the outcome of its own request by itself.
        if (isInterrupted) return;
        if (error?.code === 'CONNECTION_LOST') brindor.openConnect('lost', error.message);
        else if (enabled && state === 'failed' && !brindor.connectOpen)
            brindor.openConnect(
                'failed',
                `Could not connect through ${networkName}${error?.message ? `: ${error.message}` : '.'}`,
            );
    });

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_BACNET_CLIENT_STOPPED, () => {
        logger.error(CLIENT_STOPPED.heading);
        brindor.clientStopped = true;
        onLinkChanged(`${CLIENT_STOPPED.heading}.`);
        const error = { code: 'CONNECTION_LOST', message: CLIENT_STOPPED.text } as const;
        for (const record of Object.values(networkState.getAllNetworkStates))
            if (record.enabled) networkState.applyStateChange({ ...record, success: false, state: 'failed', error });
        confirmedRequests.clear();
    });

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_CONFIRMED_REQUESTS_UPDATE, confirmedRequests.applySnapshot);
    useChannel(MessageChannels, EventNames.EVENT_BRINDOR_CONFIG_STATE, brindor.applyState);
    // It can happen at any time, and changes are lost from then on.
    const heading = "Changes to the Brindor's devices aren't saved";
    useWarningOfLoss(() => (brindor.unsavedChanges ? `${heading}. ${brindor.unsavedChanges}` : ''));
    watch(
        () => brindor.saveProblem,
        message => {
            if (!message) return NotificationsInstance.remove(DEVICES_UNSAVED);
            const action = { label: 'Open Connect', type: 'dialog', href: '#network' } as const;
            NotificationsInstance.push(DEVICES_UNSAVED, { type: 'warning', heading, message, action, isDismissable: true });
        },
    );
    MessageChannels.send(EventNames.EVENT_BROKER_BRINDOR_CONFIG_GET);
}
