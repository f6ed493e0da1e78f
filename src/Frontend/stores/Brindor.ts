import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import { CLIENT_STOPPED } from '../../Common/ClientStopped';
import type { Sends } from '../../Common/Link';
import { networkKeyDecoder, type NetworkTypeName } from '../../Common/NetworkKey';
import { NetworkOf } from '../../Common/Networks';
import type { BrindorRequestResult, BrindorState, SaveStatus, VirtualDeviceSummary } from '../../Common/Records/BrindorState';
import type { NetworkName } from '../../Common/Records/Network';
import { MessageChannels, type EventNames } from '../bridge';
import { TransportLabel } from '../Common/NetworkSelection';

/** Why the Connect page is open. */
export type ConnectReason = 'user' | 'first-run' | 'no-network' | 'failed' | 'lost';

/** The instances of the program's own devices, the Brindor device first. */
export const LocalDeviceInstances = shallowRef<readonly number[]>([]);
export const VirtualDeviceInstances = shallowRef<readonly number[]>([]);
/** Where they are on the network; empty while that isn't known. */
export const OwnConnectionString = shallowRef('');
/** Of the network that was connected last, also after a disconnect. */
export const ActiveNetworkType = shallowRef<NetworkTypeName | null>(null);

/**
 * Another number: what was asked for before may be meant for another network. So it is after each connect, a lost link, a sleep of
 * this computer and a long absence of the network, and not when a link comes back by itself.
 */
export const NetworkSession = shallowRef<number>();

/** For what must not pass from one network to the next, as long as the calling view or scope lives. The first number is no change. */
export function useNetworkChange(leave: () => void): void {
    watch(NetworkSession, (_, before) => {
        if (before !== undefined) leave();
    });
}

type VirtualContents = Required<Pick<VirtualDeviceSummary, 'objects' | 'serviceEvents'>>;

const REQUEST_TIMEOUT_MS = 5000;

type RequestChannel = (typeof EventNames)['EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE' | 'EVENT_BROKER_BRINDOR_CONFIG_SET_IDENTITY'];

/** Why changes are lost at the next start, while they are. */
function SaveProblem({ state, error }: Partial<SaveStatus> = {}): string | undefined {
    if (state === 'failed') return `The Brindor device's settings could not be saved: ${error || 'unknown error'}`;
    return state === 'blocked' ? error || "brindor.json can't be read, so changes aren't being saved." : undefined;
}

/** The client's latest word on the program's own BACnet side, and the Connect page's being open. */
export const useBrindorStore = defineStore('brindor', () => {
    const state = shallowRef<BrindorState | null>(null);
    /** By the id of a virtual device. What is as it was doesn't come again. */
    const virtualContents = shallowRef(new Map<string, VirtualContents>());
    const connectOpen = ref(false);
    const connectReason = ref<ConnectReason>('user');
    const connectError = ref('');
    const lastActiveTransport = ref<NetworkName | null>(null);
    /** Goes up when the tree and the property pane are to be emptied. */
    const treeClearRequest = ref(0);
    /** The client is gone for good: its latest word no longer holds. */
    const clientStopped = ref(false);
    const activeTransport = computed(() => (clientStopped.value ? null : (state.value?.activeTransport ?? null)));
    const saveProblem = computed(() => SaveProblem(state.value?.saveStatus));
    const openRequests = new Map<string | undefined, (result: BrindorRequestResult) => void>();

    function applyState(next: BrindorState | null | undefined): void {
        if (!next?.brindor) return;
        state.value = next;
        NetworkSession.value = next.sessionId;
        virtualContents.value = new Map(
            next.simulation?.devices.map(({ id, objects, serviceEvents }) => {
                const before = virtualContents.value.get(id);
                return [
                    id,
                    { objects: objects ?? before?.objects ?? [], serviceEvents: serviceEvents ?? before?.serviceEvents ?? [] },
                ];
            }),
        );
        lastActiveTransport.value = next.activeTransport || lastActiveTransport.value;
        // What the network says under the instance of a silent one comes from another device.
        const silent = next.simulation?.devices.flatMap(({ status, instance }) => (status === 'silent' ? instance : []));
        const hosted = (next.hostedDevices ?? []).filter(({ instance }) => !silent?.includes(instance));
        LocalDeviceInstances.value = hosted.map(({ instance }) => instance);
        const located = hosted.find(({ networkKey }) => networkKey);
        OwnConnectionString.value = networkKeyDecoder.GetConnectionString(located?.networkKey) || '';
        VirtualDeviceInstances.value = hosted.filter(({ role }) => role === 'virtual').map(({ instance }) => instance);
        ActiveNetworkType.value = NetworkOf(lastActiveTransport.value)?.type ?? null;
        if (next.lastResult) openRequests.get(next.lastResult.requestId)?.(next.lastResult);
    }

    /** Asks the client to change the configuration. Silence is an answer too, with `ok` false. */
    function request<C extends RequestChannel>(
        channel: C,
        payload: Sends<'frontend'>[C],
        kind = 'req',
    ): Promise<BrindorRequestResult> {
        const requestId = `${kind}-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
        return new Promise(resolve => {
            const timer = setTimeout(answer, REQUEST_TIMEOUT_MS, {
                requestId,
                ok: false,
                error: "The Brindor didn't answer. Try again.",
            });
            function answer(result: BrindorRequestResult): void {
                clearTimeout(timer);
                openRequests.delete(requestId);
                resolve(result);
            }
            openRequests.set(requestId, answer);
            if (!MessageChannels.send<RequestChannel>(channel, { ...payload, requestId }))
                answer({ requestId, ok: false, error: CLIENT_STOPPED.text });
        });
    }

    return {
        state,
        connectOpen,
        connectReason,
        connectError,
        lastActiveTransport,
        treeClearRequest,
        clientStopped,

        activeTransport,
        activeTransportLabel: computed(() => TransportLabel(activeTransport.value)),
        brindorInstance: computed(() => state.value?.brindor.instance ?? null),
        brindorName: computed(() => state.value?.brindor.name ?? ''),
        isFirstRun: computed(() => Boolean(state.value?.firstRun)),
        saveState: computed(() => state.value?.saveStatus?.state ?? 'saved'),
        saveProblem,
        /** While there are any that a close would lose. */
        unsavedChanges: computed(() => (state.value?.saveStatus?.hasChanges ? saveProblem.value : undefined)),
        hostedDevices: computed(() => state.value?.hostedDevices ?? []),
        virtualDevices: computed(() =>
            (state.value?.simulation?.devices ?? []).map(device => ({
                ...device,
                ...virtualContents.value.get(device.id)!,
            })),
        ),
        virtualNetworkNumber: computed(
            () => state.value?.simulation?.networkInStack ?? state.value?.simulation?.networkNumber ?? null,
        ),
        templates: computed(() => state.value?.templates ?? []),
        creatableObjectTypes: computed(() => state.value?.creatableObjectTypes ?? []),
        selfTests: computed(() => state.value?.selfTests ?? {}),

        applyState,
        request,
        requestTreeClear: () => void treeClearRequest.value++,
        openConnect(reason: ConnectReason = 'user', error = ''): void {
            connectReason.value = reason;
            connectError.value = error;
            connectOpen.value = true;
        },
        closeConnect(): void {
            connectOpen.value = false;
            connectError.value = '';
        },
        clearConnectError: () => void (connectError.value = ''),
    };
});
