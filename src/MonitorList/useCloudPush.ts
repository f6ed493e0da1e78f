/*
 * Keeps a local picture of what is pushed to the cloud and sends the user's toggles back. Both the
 * answer to GetState and each later state event go through the same apply, so the latest one to
 * arrive decides. A toggle changes the local set at once, without waiting for an answer, and the
 * next reported state replaces that set whole.
 */
import { computed, ref, shallowRef } from 'vue';
import { CLOUD_SITE_BASE_URL } from '../Common/BuildSettings';
import { BrokerNames } from '../Common/BrokerNames';
import type { CloudPushState } from '../Common/Records/MainProcess';
import { useChannel } from '../PageCommon/useChannel';
import { Channels, Logger, OpenDialog, PushToCloud } from './global';

/** Which of the values go to the cloud, and whether they can. */
export function useCloudPush() {
    const isEnabled = ref(true);
    const isReady = ref(false);
    const siteHost = ref(new URL(CLOUD_SITE_BASE_URL).hostname);
    /** Why what is switched on doesn't arrive. */
    const problem = ref('');
    const enabledKeys = shallowRef<ReadonlySet<string>>(new Set());
    const isAvailable = computed(() => isEnabled.value && isReady.value);

    function apply(state: CloudPushState | undefined): void {
        if (!state) return;
        isEnabled.value = state.isEnabled;
        isReady.value = state.activeSite !== null;
        siteHost.value = new URL(state.frontendBaseUrl).hostname;
        enabledKeys.value = new Set(state.enabledKeys);
        // A reported problem is passed on only while at least one key is enabled.
        problem.value = state.enabledKeys.length > 0 ? state.problem : '';
    }

    // Subscribed before the state is asked for, so that a change in between still arrives.
    useChannel(Channels(), BrokerNames.EVENT_FRONTEND_PUSH_TO_CLOUD_STATE, apply);
    PushToCloud.GetState().then(apply, (error: unknown) => Logger.warn(`The cloud push did not answer: ${String(error)}`));

    return {
        isAvailable,
        siteHost,
        problem,
        disabledReason: computed(() =>
            isEnabled.value ? '' : 'Push to Cloud is disabled. Enable it in Settings → Push to Cloud.',
        ),
        isPushed: (key: string) => isAvailable.value && enabledKeys.value.has(key),
        toggle(key: string): void {
            if (!isEnabled.value) return;
            const wanted = new Set(enabledKeys.value);
            // Set.delete tells whether the key was there, so this flips it: from {a}, toggling a
            // gives {} and toggling b gives {a, b}. It works on a copy because a shallowRef reacts
            // to a new set, not to a change within the old one.
            if (!wanted.delete(key)) wanted.add(key);
            PushToCloud.ToggleKey(key, wanted.has(key));
            enabledKeys.value = wanted;
        },
        /** The site's page, or where to set one up. */
        open(): void {
            if (isAvailable.value) PushToCloud.OpenCloudSite();
            else OpenDialog('#push-to-cloud');
        },
    };
}
