import { onMounted, onUnmounted } from 'vue';
import { NETWORK_ADAPTER_UNBOUND } from '../../../Common/Records/Adapters';
import type { BACnetInfo } from '../../../Common/Records/BACnetInfo';
import { useChannel } from '../../../PageCommon/useChannel';
import { ConnectToNetwork, CreateNetworkConnectPayload } from '../../BACnetActions/ConnectNetwork';
import { EndFormerScan } from '../../BACnetActions/Scan/FormerScan';
import { ApplicationSettings, EventNames, logger, MessageChannels } from '../../bridge';
import { NormalizeToOneTransport, UsableAdapters } from '../../Common/NetworkSelection';
import { useBrindorStore } from '../../stores/Brindor';
import { useCaptureStore } from '../../stores/Capture';
import { NotificationsInstance } from '../../stores/Notifications';
import { ApplyBACnetInfo, SetStatValue } from '../../stores/ProgramInfo';
import { useUpdateStore } from '../../stores/Update';

/**
 * At the program's start, connects through the saved network, or opens the Connect page with the reason why not. A page that
 * is loaded later takes over what is there: a connect would break off all that is at work on the network.
 */
function ConnectNetwork({ brindorState, networkInterface, requestInUse }: BACnetInfo): void {
    const brindor = useBrindorStore();
    brindor.applyState(brindorState);
    if (requestInUse) {
        logger.info('The page was loaded anew: the connection stays as it is.');
        EndFormerScan();
        return useCaptureStore().noteConnectRequest(requestInUse);
    }

    const { network } = ApplicationSettings.settings;
    const { changed, selected } = NormalizeToOneTransport(network);
    if (changed) {
        logger.warn(
            `More than one network was enabled. Keeping ${selected} only: the Brindor connects through one network at a time.`,
        );
        ApplicationSettings.save();
    }

    if (brindor.isFirstRun) {
        logger.info('First run: the Brindor device has no instance yet. Opening the Connect page.');
        brindor.openConnect('first-run');
    } else if (ApplicationSettings.problem) {
        logger.warn('The settings were lost. Opening the Connect page, since no network was chosen.');
        brindor.openConnect('failed', ApplicationSettings.problem);
    } else if (!selected || (selected === 'BACnetSC' && !network.BACnetSC.primaryHub)) {
        logger.warn(`${selected ? 'No hub is set' : 'No network is selected'}. Opening the Connect page.`);
        brindor.openConnect('no-network');
    } else if (selected === 'BACnetIP' && Object.keys(networkInterface).every(name => name === NETWORK_ADAPTER_UNBOUND)) {
        logger.error('No OS Networks detected');
        brindor.openConnect(
            'failed',
            "No network adapters were found on this computer. Check the computer's network connection.",
        );
    } else if (selected === 'BACnetIP' && !network.BACnetIP.adapter && UsableAdapters(networkInterface).length > 0) {
        // There was none when the program was used last. On all at once, broadcasts may leave through the Wi-Fi alone.
        logger.warn('No adapter has been chosen yet. Opening the Connect page, which recommends one.');
        brindor.openConnect('no-network');
    } else {
        logger.info(`Startup: connecting through the saved network, ${selected}.`);
        ConnectToNetwork(CreateNetworkConnectPayload(network));
    }
}

/** The window's first steps. */
export function useStartUp(): void {
    logger.info('Created Frontend Window');
    const update = useUpdateStore();

    if (ApplicationSettings.problem)
        NotificationsInstance.push('settings-lost', {
            type: 'warning',
            heading: 'The settings are back to their defaults',
            message: ApplicationSettings.problem,
            isDismissable: true,
        });

    let isInformed = false;
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SET_BACNET_INFO, ({ info }) => {
        if (isInformed) return;
        isInformed = true;
        ApplyBACnetInfo(info);
        ConnectNetwork(info);
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SET_BACNET_STATS, ({ key, value }) =>
        SetStatValue(key.split('->').filter(Boolean), value),
    );

    // Only now does every part of the window listen: nothing that follows from these two can come too early.
    onMounted(() => {
        MessageChannels.send(EventNames.EVENT_MAIN_WINDOW_READY, 'frontend-window');
        MessageChannels.send(EventNames.EVENT_BROKER_GET_BACNET_INFO);
        update.StartAutomaticChecks();
    });
    onUnmounted(update.StopAutomaticChecks);
}
