import { onBeforeUnmount, reactive } from 'vue';
import { DEFAULTS } from '../../../Common/Settings';
import { ApplicationSettings } from '../../bridge';
import { useTopic } from '../../composables/useTopic';
import { GetMaxEntries, SetMaxEntries } from '../../stores/ActivityLog';

interface SecondsField {
    key: 'discoveryTimeout' | 'apduTimeout' | 'pollingRate' | 'deviceHealthPollIntervalSec';
    label: string;
    helpId: string;
    least: number;
    most?: number;
}

export const SECONDS_FIELDS: readonly SecondsField[] = [
    { key: 'discoveryTimeout', label: 'Discovery Timeout (s)', helpId: 'settings.discoveryTimeout', least: 1 },
    // BACnet counts it in milliseconds: with 3000 here no silence would be noticed and no scan end for an hour.
    { key: 'apduTimeout', label: 'APDU Timeout (s)', helpId: 'settings.apduTimeout', least: 1, most: 60 },
    { key: 'pollingRate', label: 'Polling Rate (s)', helpId: 'settings.pollingRate', least: 0 },
    {
        key: 'deviceHealthPollIntervalSec',
        label: 'Device Health Poll Interval (s)',
        helpId: 'settings.deviceHealthPollIntervalS',
        least: 1,
    },
];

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
    const before: Partial<Record<NumberKey, number>> = {};

    function store(change: Partial<typeof values>): void {
        Object.assign(values, change);
        Object.assign(ApplicationSettings.settings, change);
        onEdit();
    }

    const isAllowed = ({ least, most = Infinity }: SecondsField, seconds: number) => seconds >= least && seconds <= most;

    /** What is refused leaves the value as it was before the typing: not the 30 of 3000. */
    function HandleUpdate(field: SecondsField, text: string): void {
        const { key } = field;
        if (drafts[key] === undefined) before[key] = values[key];
        drafts[key] = text;
        const seconds = wholeNumberOf(text);
        store({ [key]: isAllowed(field, seconds) ? seconds : before[key] });
    }

    function ProblemOf(field: SecondsField): string | undefined {
        const draft = drafts[field.key];
        if (!draft || isAllowed(field, wholeNumberOf(draft))) return undefined;
        return `Enter a whole number from ${field.least} ${field.most ? `to ${field.most}` : 'up'}.`;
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
