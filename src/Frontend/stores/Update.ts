/*
 * Asks the main process for a newer version, keeps the answer as reactive state and tells the user
 * through one notification. Check is the way in for the timer and the user alike: it marks the
 * state as checking, waits for the answer and hands it to succeed or fail. Those two set the
 * status, and the manual flag decides how much the user hears. The automatic checks tick hourly
 * and compare the clock with a due time derived from the last attempt and the last success.
 */
import { defineStore } from 'pinia';
import { computed, reactive, toRefs } from 'vue';
import { STORE_HOST } from '../../Common/BuildSettings';
import type { UpdateCheckResult } from '../../Common/Records/MainProcess';
import { messageOf } from '../../Common/Unknown';
import { AutoUpdate, EventNames, logger, MessageChannels } from '../bridge';
import { NotificationsInstance, type NotificationRecord } from './Notifications';

export type UpdateStatus = 'idle' | 'checking' | 'available' | 'upToDate' | 'error';

/**
 * Counted from the beginning of the last check, not from its answer.
 */
export const UPDATE_CHECK_INTERVAL_MS = 24 * 60 * 60 * 1000;
export const UPDATE_RETRY_AFTER_FAILURE_MS = 60 * 60 * 1000;
/** Short against the interval: a check that fell due while the computer slept runs soon after it wakes. */
export const UPDATE_TICK_MS = 60 * 60 * 1000;
export const UPDATE_NOTIFICATION_NAME = 'update';

const PROGRAM = 'Quorvane BACnet Brindor';

/**
 * All members are optional because a failure brings only its error. Whether error is undefined
 * tells the two apart.
 */
type Answer = Partial<UpdateCheckResult> & { error?: string };

/** Each replaces the one before: the user sees one word on updates at most. */
const Notify = (notification: NotificationRecord): void =>
    NotificationsInstance.push(UPDATE_NOTIFICATION_NAME, { ...notification, advice: notification.message, isDismissable: true });

/** False without an address. */
export function OpenDownloadLink(address: string): boolean {
    if (!address) return false;
    logger.info(`Opening the update download link: ${address}`);
    return MessageChannels.send(EventNames.EVENT_MAIN_OPEN_WEB, address);
}

/** Asks whether there is a newer version, and remembers the latest answer for as long as the window lives. */
export const useUpdateStore = defineStore('update', () => {
    const state = reactive({
        status: 'idle' as UpdateStatus,
        currentVersion: '',
        latestVersion: '',
        downloadUrl: '',
        error: '',
        /** When the last check began; 0 before the first. */
        lastAttemptAt: 0,
        lastSuccessAt: 0,
        notifiedVersion: '',
    });
    const isChecking = computed(() => state.status === 'checking');
    // A success copies the attempt's time, so equal times mean that the last check succeeded.
    // Begun at 10:00, it is due again at 10:00 the next day after a success, but at 11:00 after a
    // failure. While a check runs the times differ, too.
    const nextCheckDueAt = computed(() => {
        const { lastAttemptAt, lastSuccessAt } = state;
        // Due at once, as no check has begun.
        if (lastAttemptAt === 0) return 0;
        return lastAttemptAt + (lastSuccessAt === lastAttemptAt ? UPDATE_CHECK_INTERVAL_MS : UPDATE_RETRY_AFTER_FAILURE_MS);
    });
    let tickTimer: ReturnType<typeof setInterval> | undefined;

    // Works from the stored state alone, so the notice can be shown again without another check.
    function NotifyUpdateAvailable(): void {
        const { latestVersion, currentVersion, downloadUrl } = state;
        // Parts that are empty or false drop out: without a version the first sentence is just the
        // program's name and "is available."
        const sentences = [
            [PROGRAM, latestVersion, 'is available.'].filter(Boolean).join(' '),
            currentVersion && `You have ${currentVersion}.`,
            !downloadUrl && `Download it from ${STORE_HOST}.`,
        ];
        Notify({
            heading: 'Update available',
            message: sentences.filter(Boolean).join(' '),
            type: 'warning',
            action: downloadUrl ? { type: 'url', href: downloadUrl, label: 'Download', dismissOnAction: true } : undefined,
        });
    }

    // Leaves the last success, the versions and the address as they were. The older success time
    // is what makes the next check due after an hour.
    function fail(error: string, manual: boolean): UpdateStatus {
        Object.assign(state, { status: 'error', error });
        if (!manual) {
            logger.warn(`Automatic update check failed: ${error}`);
            return 'error';
        }
        logger.error(`Update check failed: ${error}`);
        Notify({ heading: 'Update check failed', message: error, type: 'danger' });
        return 'error';
    }

    function succeed({ updateAvailable, currentVersion, version = '', url = '' }: Answer, manual: boolean): UpdateStatus {
        const status = updateAvailable ? 'available' : 'upToDate';
        // Takes the time at which the check began, not the present one: nextCheckDueAt looks for
        // equality.
        Object.assign(state, { status, error: '', latestVersion: version, downloadUrl: url, lastSuccessAt: state.lastAttemptAt });
        // An answer that doesn't name the running version must not erase the one known from
        // before.
        state.currentVersion = currentVersion || state.currentVersion;
        if (updateAvailable) {
            logger.info(
                `Update available: ${version || 'unknown version'} (running ${state.currentVersion || 'unknown'}) ${url}`,
            );
            // A notice asked for by hand is remembered as well, so after one for 2.1 an automatic
            // check that finds 2.1 stays silent, and 2.2 is told again.
            if (manual || state.notifiedVersion !== version) {
                state.notifiedVersion = version;
                NotifyUpdateAvailable();
            }
        } else {
            logger.info(`${PROGRAM} is up to date (${state.currentVersion || 'unknown version'}).`);
            if (manual) Notify({ heading: 'No updates found', message: `${PROGRAM} is up to date.`, type: 'info' });
        }
        return status;
    }

    /** An automatic check tells the user only of a new version, and of each but once. */
    async function Check({ manual = false } = {}): Promise<UpdateStatus> {
        // Nothing is awaited between this test and the new status, so two callers can't both get
        // through. The one turned away gets no notice, even if it was manual.
        if (isChecking.value) return 'checking';
        Object.assign(state, { status: 'checking', lastAttemptAt: Date.now() });
        // A rejection becomes an answer with an error. Otherwise the status would stay at checking
        // and block every later check.
        const answer: Answer = await AutoUpdate.CheckForUpdates().catch((error: unknown) => ({ error: messageOf(error) }));
        return answer.error === undefined ? succeed(answer, manual) : fail(answer.error, manual);
    }

    // Checks at once and then looks each hour whether one is due. Calling it again while the timer
    // runs does nothing.
    function StartAutomaticChecks(): void {
        if (tickTimer !== undefined) return;
        void Check();
        tickTimer = setInterval(() => {
            // A clock that was set back would else put the next check off for as long.
            const now = Date.now();
            if (now >= nextCheckDueAt.value || now < state.lastAttemptAt) void Check();
        }, UPDATE_TICK_MS);
    }

    // A check that is already under way still finishes and stores its answer. Clearing the
    // variable lets the automatic checks be started again.
    function StopAutomaticChecks(): void {
        clearInterval(tickTimer);
        tickTimer = undefined;
    }

    // Refs keep each member tied to the state when a caller takes it out by itself.
    return {
        ...toRefs(state),
        isChecking,
        nextCheckDueAt,
        Check,
        NotifyUpdateAvailable,
        StartAutomaticChecks,
        StopAutomaticChecks,
    };
});
