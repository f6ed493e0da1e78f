/*
 * Turns the stored activity log into what a dialog shows and saves. Changes in the store reach
 * `entries` through a delayed refresh; computed values then apply the filters and hide the
 * Brindor's own traffic, and the summary counts what is left. An export writes the list as shown.
 * Call it inside a Vue effect scope, because the end of that scope stops the subscription and the
 * timer.
 */
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import { FileNameTime } from '../../../Common/time';
import { messageOf, traceOf } from '../../../Common/Unknown';
import { FileDialogs, logger } from '../../bridge';
import { ActivityLogToCsv, ActivityLogToJson } from '../../Common/Logs/ActivityLogExport';
import { FilterActivityLog, IsSearchForOneMessage, OwnTrafficTest } from '../../Common/Logs/ActivityLogFilter';
import { Plural } from '../../Common/Wording/Words';
import { ClearActivityLog, GetEntries, GetMaxEntries, SubscribeActivityLog } from '../../stores/ActivityLog';
import { LocalDeviceInstances, VirtualDeviceInstances } from '../../stores/Brindor';
import { useOwnDevicesStore } from '../../stores/OwnDevices';

/** However fast messages come, the list takes them in only this often. */
const REFRESH_INTERVAL_MS = 400;

const FORMATS = { CSV: ActivityLogToCsv, JSON: ActivityLogToJson };

/** The log as its dialog shows it: filtered, newest first, and standing still on request. */
export function useActivityLog(initialFilter: string) {
    const { HostedKindOf } = useOwnDevicesStore();
    const entries = shallowRef(GetEntries());
    const filters = reactive({ text: initialFilter, direction: 'both', errorsOnly: false });
    const showLocalTraffic = ref(false);
    const paused = ref(false);
    const exporting = ref(false);
    const exportMessage = shallowRef<{ text: string; failed?: boolean }>();
    let timer: ReturnType<typeof setTimeout> | undefined;

    function refresh(): void {
        clearTimeout(timer);
        // Must be cleared, or the ??= in the subscription would find the old timer and never start
        // another.
        timer = undefined;
        // While paused the entries stay as they are. The watcher calls refresh again when the
        // pause ends, so the list catches up at once.
        if (!paused.value) entries.value = GetEntries();
    }
    watch(paused, refresh);
    // The first change starts the timer and later ones leave it running, so a steady stream of
    // messages can't keep postponing the refresh.
    onScopeDispose(SubscribeActivityLog(() => (timer ??= setTimeout(refresh, REFRESH_INTERVAL_MS))));
    onScopeDispose(() => clearTimeout(timer));

    // The spread reads every filter, so a change to any of them recomputes the list. As reverse
    // works in place, FilterActivityLog has to return an array of its own.
    const passing = computed(() => FilterActivityLog(entries.value, { ...filters }).reverse());
    const shown = computed(() => {
        // A search for one message shows it even if it is the Brindor's own traffic, which would
        // otherwise be hidden.
        if (showLocalTraffic.value || IsSearchForOneMessage(filters.text)) return passing.value;
        const own = LocalDeviceInstances.value.filter(instance => !VirtualDeviceInstances.value.includes(instance));
        const IsBrindorOwnTraffic = OwnTrafficTest(own, deviceKey => HostedKindOf(deviceKey) !== undefined);
        return passing.value.filter(entry => !IsBrindorOwnTraffic(entry));
    });
    const summary = computed(() => {
        // Counts only what the own-traffic test removed, not what the filters did: with 500 kept,
        // 120 passing and 100 shown, it reports 20 hidden.
        const hidden = passing.value.length - shown.value.length;
        const kept = `Showing ${shown.value.length} of ${entries.value.length} messages kept (up to ${GetMaxEntries()})`;
        return hidden > 0 ? `${kept}; ${hidden} of the Brindor's own hidden` : kept;
    });

    // Only the text is tested here. If the message is in the log but the direction or errors
    // filter hides it, the general sentence appears instead.
    const emptyText = computed(() =>
        IsSearchForOneMessage(filters.text) && FilterActivityLog(entries.value, { text: filters.text }).length === 0
            ? `The log keeps the latest ${Plural(GetMaxEntries(), 'message')}, and this one isn't among them. To keep more, raise Max record count in Settings, General.`
            : 'No messages match the current filters.',
    );

    async function ExportLog(format: keyof typeof FORMATS): Promise<void> {
        // Oldest first in the file. The list is fixed before the dialog opens, so messages that
        // come while the user picks a path are not in it.
        const saved = shown.value.toReversed();
        if (saved.length === 0) return void (exportMessage.value = { text: 'There are no messages to save.' });
        const extension = format.toLowerCase();
        try {
            const path = await FileDialogs.saveFile({
                title: `Save the Activity Log as ${format}`,
                buttonLabel: 'Save',
                defaultPath: `activity-log-${FileNameTime(new Date())}.${extension}`,
                filters: [{ name: format, extensions: [extension] }],
            });
            // Without a path nothing is written and the last export message stays. `exporting` is
            // set only after this, so it is still false while the dialog is open.
            if (!path) return;
            exporting.value = true;
            exportMessage.value = { text: `Saving ${Plural(saved.length, 'message')} to ${path}…` };
            await FileDialogs.writeLongTextFile(path, FORMATS[format](saved));
            exportMessage.value = { text: `Saved ${Plural(saved.length, 'message')} to ${path}` };
        } catch (error) {
            exportMessage.value = { text: `The log was not saved. ${messageOf(error)}`, failed: true };
            logger.warn(`Activity Log export failed: ${traceOf(error)}`);
        } finally {
            exporting.value = false;
        }
    }

    function Clear(): void {
        ClearActivityLog();
        // Updates the list now instead of at the next timer, unless it is paused.
        refresh();
    }

    return { entries, shown, summary, emptyText, filters, showLocalTraffic, paused, exporting, exportMessage, ExportLog, Clear };
}
