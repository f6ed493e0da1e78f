/*
 * Holds the state of the cloud push for a component and carries out the user's actions on it. The
 * main process owns the state: it arrives as the answer to the first request, as a pushed change
 * or with the outcome of an action, and ApplyState takes it over in each case. The actions go
 * through run, which sets a busy mark, reports a failure as text and never rejects. Enabling is
 * the one action that changes the state before its answer is there.
 */
import { computed, onScopeDispose, ref, shallowRef, type Ref } from 'vue';
import { CLOUD_SITE_BASE_URL } from '../../../Common/BuildSettings';
import type { CloudPushOutcome, CloudPushState } from '../../../Common/Records/MainProcess';
import { messageOf } from '../../../Common/Unknown';
import type { Option } from '../../../PageCommon/Kit';
import { PushToCloud } from '../../bridge';

/**
 * Stands in until the first state arrives. The address of the site must be a full one even here,
 * because siteHost parses it and an empty string would throw.
 */
const NOTHING_YET: CloudPushState = {
    apiBaseUrl: '',
    frontendBaseUrl: CLOUD_SITE_BASE_URL,
    isEnabled: true,
    isLoggedIn: false,
    activeSite: null,
    savedSites: [],
    remoteSites: [],
    lastSiteName: '',
    enabledKeys: [],
    cloudSiteUrl: '',
    problem: '',
};

/** The cloud push as the main process reports it, and what the user does to it. */
export function usePushToCloud() {
    // Only a new object in `value` is noticed, not a change inside it, so each update has to
    // replace the whole state.
    const state = shallowRef(NOTHING_YET);
    const newSiteName = ref('');
    const showRegisterForm = ref(false);
    /** A sign-out, site choice or registration waits for its answer. */
    const isBusy = ref(false);
    const isRefreshing = ref(false);
    const isTogglingEnabled = ref(false);
    const loginError = ref('');
    const siteError = ref('');
    // The number of the latest sign-in started; an older one recognises by it that it has been
    // overtaken.
    let logins = 0;

    function ApplyState(arrived: CloudPushState): void {
        state.value = arrived;
        // A state that is switched off closes the form; one that is on leaves it as it was and
        // never opens it.
        showRegisterForm.value &&= arrived.isEnabled;
        // Fills the field only while it is empty, so a state that arrives during typing does not
        // overwrite the name.
        newSiteName.value ||= arrived.lastSiteName;
    }

    /** True: it has been done. */
    async function run(
        call: () => Promise<CloudPushOutcome>,
        { mark = isBusy, problem = siteError, failure }: { mark?: Ref<boolean>; problem?: Ref<string>; failure: string },
    ): Promise<boolean> {
        // The message of the previous attempt goes before the call, so it cannot be taken for the
        // result of this one.
        problem.value = '';
        mark.value = true;
        try {
            // A refusal shows its own reason, or `failure` when that is empty. A rejected call
            // ends in the catch below and also gives false, so callers need only the result.
            const outcome = await call();
            if (outcome.ok) ApplyState(outcome.state);
            else problem.value = outcome.error || failure;
            return outcome.ok;
        } catch (error) {
            problem.value = messageOf(error);
            return false;
        } finally {
            // Runs on every way out; otherwise a failed call would leave the controls marked as
            // busy.
            mark.value = false;
        }
    }

    async function SetEnabled(isEnabled: boolean): Promise<void> {
        const before = state.value;
        loginError.value = '';
        // Shows the new position at once, before the main process has answered.
        state.value = { ...before, isEnabled };
        const isDone = await run(() => PushToCloud.SetEnabled(isEnabled), {
            mark: isTogglingEnabled,
            failure: 'Failed to update Push to Cloud',
        });
        // Only the switch goes back, not the whole of `before`, since a newer state may have been
        // pushed while the call was waiting.
        if (!isDone) state.value = { ...state.value, isEnabled: before.isEnabled };
    }

    /** An abandoned sign-in waits for minutes, and blocks nothing: the next one ends it, which is no news then. */
    async function HandleLoginClick(): Promise<void> {
        const login = ++logins;
        // Both refs belong to this one attempt. The busy mark is thrown away, so a waiting sign-in
        // leaves isBusy alone, and the message is held back until it is clear that the attempt
        // still counts.
        const problem = ref('');
        loginError.value = '';
        await run(PushToCloud.Login, { mark: ref(false), problem, failure: 'Sign-in failed' });
        // After two clicks the first attempt has number 1 while `logins` is 2, so its refusal is
        // dropped and only the second may report.
        if (login === logins) loginError.value = problem.value;
    }

    function OpenRegisterForm(): void {
        showRegisterForm.value = true;
        newSiteName.value ||= state.value.lastSiteName;
    }

    async function HandleRegisterNew(): Promise<void> {
        // Trimmed for the call alone; the field keeps what was typed in case the registration
        // fails.
        const name = newSiteName.value.trim();
        const register = state.value.isLoggedIn ? PushToCloud.CreateAuthSite : PushToCloud.RegisterAnonymous;
        // The form stays open on failure, so the user can try again with the same name.
        if (await run(() => register(name), { failure: 'Failed to register site' })) showRegisterForm.value = false;
    }

    const siteOptions = computed((): Option<string>[] => {
        const { savedSites, remoteSites } = state.value;
        // Sites that are saved here are left out of the account's list, so none appears twice and
        // a usable one is not shown as disabled.
        const saved = new Set(savedSites.map(({ siteId }) => siteId));
        return [
            { value: '', label: '— Select a site —' },
            ...savedSites.map(({ siteId, name, mode }) => ({
                value: siteId,
                label: mode === 'anonymous' ? `${name} (anonymous)` : name,
                group: 'On this computer',
            })),
            // Their tokens are elsewhere.
            ...remoteSites
                .filter(({ siteId }) => !saved.has(siteId))
                .map(({ siteId, name }) => ({
                    value: siteId,
                    label: `${name || siteId} — not registered on this computer`,
                    group: 'From your cloud account',
                    disabled: true,
                })),
        ];
    });

    // Subscribing comes before the first request, so a change in between is not missed. The
    // subscription ends with the scope, which is why this must be called during a component's
    // set-up or in another effect scope.
    onScopeDispose(PushToCloud.OnStateChange(ApplyState));
    PushToCloud.GetState().then(ApplyState, (error: unknown) => (siteError.value = messageOf(error)));

    return {
        state,
        siteHost: computed(() => new URL(state.value.frontendBaseUrl).hostname),
        siteOptions,
        newSiteName,
        showRegisterForm,
        isBusy,
        isRefreshing,
        isTogglingEnabled,
        loginError,
        siteError,
        SetEnabled,
        HandleLoginClick,
        // Its failure is reported where those of the sign-in are, not with the problems of the
        // sites.
        HandleLogout: () => run(PushToCloud.Logout, { problem: loginError, failure: 'Sign-out failed' }),
        HandleRefresh: () => run(PushToCloud.RefreshRemoteSites, { mark: isRefreshing, failure: 'Failed to load sites' }),
        // The empty choice becomes null, meaning no site. The state is left alone until the answer
        // comes, so a refused choice needs no undoing.
        HandleSiteSelectionChange: (siteId: string) =>
            run(() => PushToCloud.SelectSite(siteId || null), { failure: 'Failed to select site' }),
        OpenRegisterForm,
        HandleRegisterNew,
        HandleOpenCloudSite: PushToCloud.OpenCloudSite,
    };
}
