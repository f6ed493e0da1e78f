import { computed, onBeforeUnmount, reactive, ref } from 'vue';
import { DEFAULTS } from '../../../Common/Settings';
import { ApplicationSettings } from '../../bridge';
import { useSavedText } from '../../composables/useSavedText';
import { useTopic } from '../../composables/useTopic';
import { GetMaxEntries, SetMaxEntries } from '../../stores/ActivityLog';

interface SecondsField {
    key: 'discoveryTimeout' | 'apduTimeout' | 'pollingRate' | 'deviceHealthPollIntervalSec';
    label: string;
    helpId: string;
    least: number;
    most?: number;
}

const SECONDS_FIELDS: readonly SecondsField[] = [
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

    function store(change: Partial<typeof values>): void {
        Object.assign(values, change);
        Object.assign(ApplicationSettings.settings, change);
        onEdit();
    }

    const fields = SECONDS_FIELDS.map(field => {
        const { key, least, most } = field;
        const number = useSavedText({
            saved: () => values[key],
            usable(text) {
                const seconds = wholeNumberOf(text);
                return seconds >= least && seconds <= (most ?? Infinity) ? seconds : undefined;
            },
            save: seconds => store({ [key]: seconds }),
        });
        const problem = computed(() =>
            number.text && number.entered === undefined
                ? `Enter a whole number from ${least} ${most ? `to ${most}` : 'up'}.`
                : '',
        );
        return reactive({ ...field, number, problem });
    });

    /** As typed. */
    const recordCount = ref<string>();

    /** Not at every key: the 5 of 500 would drop all but five messages. */
    function HandleActivityLogMaxRecordCountUpdate(): void {
        const text = recordCount.value;
        recordCount.value = undefined;
        if (text === undefined || Number.isNaN(wholeNumberOf(text))) return;
        store({ activityLogMaxRecordCount: SetMaxEntries(text) });
    }

    useTopic('app:closing', HandleActivityLogMaxRecordCountUpdate);
    onBeforeUnmount(HandleActivityLogMaxRecordCountUpdate);

    return { values, fields, recordCount, store, HandleActivityLogMaxRecordCountUpdate };
}
