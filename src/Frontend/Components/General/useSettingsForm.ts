import { onBeforeUnmount, reactive } from 'vue';
import { DEFAULTS } from '../../../Common/Settings';
import { ApplicationSettings } from '../../bridge';
import { useTopic } from '../../composables/useTopic';
import { GetMaxEntries, SetMaxEntries } from '../../stores/ActivityLog';

export const SECONDS_FIELDS = [
    { key: 'discoveryTimeout', label: 'Discovery Timeout (s)', helpId: 'settings.discoveryTimeout', least: 1 },
    { key: 'apduTimeout', label: 'APDU Timeout (s)', helpId: 'settings.apduTimeout', least: 1 },
    { key: 'pollingRate', label: 'Polling Rate (s)', helpId: 'settings.pollingRate', least: 0 },
    {
        key: 'deviceHealthPollIntervalSec',
        label: 'Device Health Poll Interval (s)',
        helpId: 'settings.deviceHealthPollIntervalS',
        least: 1,
    },
] as const;

type SecondsField = (typeof SECONDS_FIELDS)[number];
type NumberKey = SecondsField['key'] | 'activityLogMaxRecordCount';

/** 12.9 reads as 12; what is no number as NaN. */
const wholeNumberOf = (text: string) => (/^\s*[+-]?\d{1,15}(\.\d*)?\s*$/.test(text) ? Math.trunc(Number(text)) : NaN);

/** The general settings as the page edits them: in the window's settings at once, and never with a value that would do harm. */
export function useSettingsForm(onEdit: () => void) {
    const { settings } = ApplicationSettings;
    const values = reactive({
        discoveryTimeout: settings.discoveryTimeout,
        apduTimeout: settings.apduTimeout,
        pollingRate: settings.pollingRate,
        deviceHealthPollIntervalSec: settings.deviceHealthPollIntervalSec || DEFAULTS.deviceHealthPollIntervalSec,
        discoverAtLaunch: settings.discoverAtLaunch,
        activityLogMaxRecordCount: SetMaxEntries(settings.activityLogMaxRecordCount || GetMaxEntries()),
    });
    /** What stands in a field while it is being typed in. */
    const drafts = reactive<Partial<Record<NumberKey, string>>>({});

    function store(change: Partial<typeof values>): void {
        Object.assign(values, change);
        Object.assign(ApplicationSettings.settings, change);
        onEdit();
    }

    function HandleUpdate({ key, least }: SecondsField, text: string): void {
        drafts[key] = text;
        const seconds = wholeNumberOf(text);
        if (seconds >= least) store({ [key]: seconds });
    }

    function ProblemOf({ key, least }: SecondsField): string | undefined {
        const draft = drafts[key];
        return !draft || wholeNumberOf(draft) >= least ? undefined : `Enter a whole number from ${least} up.`;
    }

    /** Not at every key: the 5 of 500 would drop all but five messages. */
    function HandleActivityLogMaxRecordCountUpdate(): void {
        const draft = drafts.activityLogMaxRecordCount;
        delete drafts.activityLogMaxRecordCount;
        if (draft === undefined || (draft !== '' && Number.isNaN(wholeNumberOf(draft)))) return;
        store({ activityLogMaxRecordCount: SetMaxEntries(draft) });
    }

    useTopic('app:closing', HandleActivityLogMaxRecordCountUpdate);
    onBeforeUnmount(HandleActivityLogMaxRecordCountUpdate);

    const TextOf = (key: NumberKey) => drafts[key] ?? String(values[key] ?? '');
    return { values, drafts, store, TextOf, ProblemOf, HandleUpdate, HandleActivityLogMaxRecordCountUpdate };
}
