import { onBeforeUnmount, reactive } from 'vue';
import { DEFAULTS } from '../../../Common/Settings';
import { ApplicationSettings } from '../../bridge';
import { useSavedText } from '../../composables/useSavedText';
import { GetMaxEntries, MAX_MAX_ENTRIES, MIN_MAX_ENTRIES, SetMaxEntries } from '../../stores/ActivityLog';

interface NumberField {
    key: 'discoveryTimeout' | 'apduTimeout' | 'pollingRate' | 'deviceHealthPollIntervalSec' | 'activityLogMaxRecordCount';
    label: string;
    helpId: string;
    least: number;
    most?: number;
}

const NUMBER_FIELDS: readonly NumberField[] = [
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
    {
        key: 'activityLogMaxRecordCount',
        label: 'Max record count',
        helpId: 'settings.maxRecordCount',
        least: MIN_MAX_ENTRIES,
        most: MAX_MAX_ENTRIES,
    },
];

/** None for any other sign: the point of 10.000 parts thousands for one user, and decimals for the next. */
function NumberIn(text: string, { least, most = Infinity }: NumberField): number | undefined {
    const number = /^\s*\d{1,15}\s*$/.test(text) ? Number(text) : NaN;
    return number >= least && number <= most ? number : undefined;
}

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

    const fields = NUMBER_FIELDS.map(field => {
        const { key, least, most } = field;
        const number = useSavedText({
            saved: () => values[key],
            usable: text => NumberIn(text, field),
            save: value => store({ [key]: value }),
        });
        const problem = `Not taken: it needs a whole number from ${least} ${most ? `to ${most}` : 'up'}, in digits only.`;
        return { ...field, number, problem };
    });

    // Not at every key: the 5 of 500 would drop all but five messages.
    onBeforeUnmount(() => SetMaxEntries(values.activityLogMaxRecordCount));

    return { values, fields, store };
}
