import { computed, onScopeDispose, reactive, ref, shallowRef, watch, watchEffect } from 'vue';
import { CLIENT_STOPPED } from '../../../Common/ClientStopped';
import { NETWORK_ADAPTER_UNBOUND } from '../../../Common/Records/Adapters';
import type { KnownNetworkName, NetworkErrorInfo } from '../../../Common/Records/Network';
import type { SettingsRecord } from '../../../Common/Settings';
import { messageOf } from '../../../Common/Unknown';
import { ConnectToNetwork, CreateSerializableNetworkConnectPayload, DisconnectNetwork } from '../../BACnetActions/ConnectNetwork';
import { ApplicationSettings, EventNames, globalSettings, logger } from '../../bridge';
import { SelectedTransport, SelectOnlyTransport, TRANSPORT_NAMES, TransportLabel } from '../../Common/NetworkSelection';
import { useBrindorStore } from '../../stores/Brindor';
import { GetDiscoveredHubs } from '../../stores/Discovered';
import { useNetworkStateStore } from '../../stores/NetworkState';
import { useRequestInUseStore } from '../../stores/RequestInUse';
import { RecommendAdapter } from './AdapterChoice';
import { useInstanceField } from './useInstanceField';

type Network = SettingsRecord['network'];
export type UpdateNetwork = <Driver extends KnownNetworkName, Param extends keyof Network[Driver]>(
    value: Network[Driver][Param],
    param: Param,
    driver: Driver,
) => void;

export interface ConnectError {
    summary: string;
    message: string;
    raw?: string;
}

/** What a network's own settings add to a connect. */
export interface ConnectHooks {
    /** Before the settings are sent. False: they can't be yet, and the user sees why. */
    prepare(): Promise<boolean>;
    /** Undefined when the user has been told already. */
    explain(error: NetworkErrorInfo | null): ConnectError | undefined;
}

const WAY = ['adapter', 'udp_port', 'port', 'baudRate', 'MSTPAddress', 'maxMaster', 'primaryHub', 'secondaryHub'];
/** What leads a connection to its network, as one text. Without an adapter it goes by all of them. */
const wayOf = (block: object) =>
    Object.entries(block)
        .filter(([key, value]) => WAY.includes(key) && value && value !== NETWORK_ADAPTER_UNBOUND)
        .sort()
        .join();

const inOneForm = (address: string) => (URL.canParse(address) ? new URL(address).href : address);

/** The tree's devices are filed under the address of the hub that they were found at: nothing reaches them from another. */
const isFromOtherHub = (hub: string) => GetDiscoveredHubs().some(known => inOneForm(known) !== inOneForm(hub.trim()));

/**
 * The state and the actions of the Connect page, for one showing. Fields are saved as they are edited. The chosen transport
 * stays on the page until it is applied, so that no save, whoever makes it, can store one that was only looked at.
 */
export function useConnectPage() {
    const brindor = useBrindorStore();
    const networkState = useNetworkStateStore();
    const requestInUse = useRequestInUseStore();
    const instance = useInstanceField();
    const network = computed(() => ApplicationSettings.settings.network);
    const committedTransport = computed(() => SelectedTransport(network.value));
    const selectedTransport = ref(committedTransport.value ?? 'BACnetIP');
    const pendingTransport = ref<KnownNetworkName>();
    const networkProblems = reactive<Partial<Record<KnownNetworkName, string>>>({});
    const localError = shallowRef<ConnectError>();
    const hooks = shallowRef<ConnectHooks>();
    /** States that arrive before the request has gone out are not its outcome. */
    let requestSent = false;
    /** Goes up with each Apply, and when one is called off before its request has gone out. */
    let attempts = 0;
    /** The user ends the connect that is awaited. What else is left was being left before it was asked for. */
    let endsConnect = false;
    let shown = true;

    const busy = computed(() => pendingTransport.value !== undefined);
    /** The connection that is up goes another way than the saved settings, which the next start uses. */
    const goesAnotherWay = computed(() => {
        const name = brindor.activeTransport;
        const used = name && requestInUse.inUse[name];
        return !!used && wayOf(used) !== wayOf(network.value[name]);
    });
    const networkProblem = computed(() => networkProblems[selectedTransport.value] ?? '');
    const error = computed((): ConnectError | undefined => {
        if (brindor.clientStopped) return { summary: `${CLIENT_STOPPED.heading}.`, message: CLIENT_STOPPED.advice };
        const summary =
            brindor.connectReason === 'lost'
                ? 'The connection was lost.'
                : "The Brindor couldn't connect with the saved settings.";
        return localError.value ?? (brindor.connectError ? { summary, message: brindor.connectError } : undefined);
    });

    function SaveSettings(): void {
        if (!ApplicationSettings.save()) logger.error('Could not save the network settings: the file could not be written.');
    }

    const Update: UpdateNetwork = (value, param, driver) => {
        network.value[driver][param] = value;
        SaveSettings();
    };

    function commit(transport: KnownNetworkName): void {
        SelectOnlyTransport(network.value, transport);
        SaveSettings();
    }

    function SelectTransport(name: KnownNetworkName): void {
        selectedTransport.value = name;
        localError.value = undefined;
    }

    function OnNetworkProblem(transport: KnownNetworkName, message = ''): void {
        networkProblems[transport] = message;
    }

    function ShowError(failure: ConnectError): void {
        pendingTransport.value = undefined;
        localError.value = failure;
        if (!shown) brindor.openConnect('failed', `${failure.summary} ${failure.message}`);
    }

    /** The empty text, or why our own device did not get this instance. */
    async function SaveIdentity(typed: string): Promise<string> {
        const result = await brindor.request(
            EventNames.EVENT_BROKER_BRINDOR_CONFIG_SET_IDENTITY,
            { instance: typed },
            'identity',
        );
        return result.ok ? '' : result.error || 'The device instance was not accepted.';
    }

    /** The instance in the box, for what is made for this device; it is saved first. Fails with a sentence for the user. */
    async function TakeInstance(): Promise<number> {
        instance.instanceTouched = true;
        if (instance.instanceProblem) throw new Error(instance.instanceProblem);
        const typed = instance.instanceText.trim();
        const transport = selectedTransport.value;
        const { isFirstRun } = brindor;
        const refusal = instance.identityChanged ? await SaveIdentity(typed) : '';
        if (refusal) throw new Error(refusal);
        // With an instance, the next start joins the saved network by itself: that mustn't be one that nobody has chosen.
        if (isFirstRun) commit(transport);
        return Number(typed);
    }

    async function isPrepared({ prepare }: ConnectHooks, isCalledOff: () => boolean): Promise<boolean> {
        try {
            const isReady = await prepare();
            if (isCalledOff()) return false;
            if (!isReady) pendingTransport.value = undefined;
            return isReady;
        } catch (error) {
            if (!isCalledOff()) ShowError({ summary: "The configuration can't be used.", message: messageOf(error) });
            return false;
        }
    }

    /** Also ends a connect that still waits for its hub. */
    function Disconnect(): void {
        if (busy.value && !requestSent) {
            logger.info('Connect page: called off before anything was sent.');
            attempts++;
            pendingTransport.value = undefined;
            return;
        }
        endsConnect = busy.value;
        const inUse = networkState.linkTrouble?.networkName ?? brindor.activeTransport;
        const name = pendingTransport.value ?? inUse ?? selectedTransport.value;
        logger.info(`Connect page: leaving ${name}.`);
        if (name === 'BACnetSC') network.value.BACnetSC.clientPrivateKeyPassword = '';
        DisconnectNetwork(name);
    }

    async function Apply(): Promise<void> {
        instance.instanceTouched = true;
        if (busy.value || instance.instanceProblem || networkProblem.value) return;
        // What is connected is what the page showed at the press, whatever is clicked while the answer is awaited.
        const transport = selectedTransport.value;
        const instanceText = instance.instanceText.trim();
        localError.value = undefined;
        brindor.clearConnectError();
        pendingTransport.value = transport;
        requestSent = endsConnect = false;
        const attempt = ++attempts;
        const isCalledOff = () => attempt !== attempts;
        if (hooks.value && !(await isPrepared(hooks.value, isCalledOff))) return;
        const payload = CreateSerializableNetworkConnectPayload(network.value);
        SelectOnlyTransport(payload, transport);
        // Else the client would choose one by itself, and not what the page shows.
        if (payload.BACnetIP) payload.BACnetIP.adapter ||= NETWORK_ADAPTER_UNBOUND;

        const refusal = instance.identityChanged || brindor.isFirstRun ? await SaveIdentity(instanceText) : '';
        if (isCalledOff()) return;
        if (refusal) {
            logger.warn(`Connect page: the device instance was not saved: ${refusal}`);
            return ShowError({ summary: "The device instance wasn't saved.", message: refusal });
        }
        commit(transport);
        const previous = brindor.activeTransport ?? brindor.lastActiveTransport;
        const changesHub = transport === 'BACnetSC' && isFromOtherHub(payload.BACnetSC?.primaryHub ?? '');
        if ((previous && previous !== transport) || changesHub) {
            const from = changesHub ? 'another hub' : previous;
            logger.info(`Connect page: switching from ${from} to ${transport}; clearing the device tree and the property panel.`);
            brindor.requestTreeClear();
        }
        logger.info(`Connect page: connecting through ${transport} as device ${instanceText}.`);
        requestSent = true;
        ConnectToNetwork(payload);
    }

    const stateOfFollowed = () => networkState.getNetworkState(pendingTransport.value ?? selectedTransport.value);

    function followState(record: ReturnType<typeof stateOfFollowed>): void {
        const awaited = requestSent ? pendingTransport.value : undefined;
        const state = record?.state.toLowerCase();
        if (state === 'connected') {
            localError.value = undefined;
            brindor.clearConnectError();
            if (!awaited) return;
            // The adapter may have come back since the list was read, and the tree knows our own device by its address.
            void globalSettings.networks.RefreshNetworkInterfaces();
            brindor.closeConnect();
        } else if (state === 'failed' && awaited) {
            const reason = record?.error?.message;
            logger.warn(`Connect page: could not connect through ${awaited}: ${reason || 'no reason given'}.`);
            pendingTransport.value = undefined;
            // The hooks of another transport, which was turned to meanwhile, know nothing of this one.
            if (hooks.value && selectedTransport.value === awaited) {
                const explained = hooks.value.explain(record?.error ?? null);
                return explained && ShowError(explained);
            }
            ShowError({
                summary: `Couldn't connect through ${TransportLabel(awaited)}.`,
                message: reason || 'See the notification for details.',
                raw: record?.error ? JSON.stringify(record.error, null, 2) : '',
            });
        } else if (state === 'disconnected' && awaited && endsConnect) {
            pendingTransport.value = undefined;
        }
    }

    function DiscardUnappliedNetwork(): void {
        shown = false;
        const [chosen, committed] = [selectedTransport.value, committedTransport.value];
        if (chosen !== committed)
            logger.info(`Connect page: closed with ${chosen} chosen and not applied; keeping ${committed}.`);
    }

    // Each transport's own record is watched, so that turning to another transport never reads its old record as news.
    for (const name of TRANSPORT_NAMES) {
        watch(
            () => networkState.getNetworkState(name),
            record => record === stateOfFollowed() && followState(record),
            { flush: 'sync' },
        );
    }
    if (!committedTransport.value) commit(selectedTransport.value);
    // On a computer without any adapter none is saved: the first that is plugged in, now or some day, is recommended then.
    watchEffect(() => {
        if (selectedTransport.value !== 'BACnetIP' || network.value.BACnetIP.adapter) return;
        const recommended = RecommendAdapter(globalSettings.networks.interfaces, networkState.getObservedIpTargets);
        if (recommended) Update(recommended.name, 'adapter', 'BACnetIP');
    });
    onScopeDispose(DiscardUnappliedNetwork);

    return reactive({
        instance,
        network,
        selectedTransport,
        pendingTransport,
        busy,
        goesAnotherWay,
        networkProblem,
        error,
        SelectTransport,
        Update,
        OnNetworkProblem,
        SetHooks: (given?: ConnectHooks) => void (hooks.value = given),
        TakeInstance,
        Apply,
        Disconnect,
    });
}

export type ConnectPageState = ReturnType<typeof useConnectPage>;
