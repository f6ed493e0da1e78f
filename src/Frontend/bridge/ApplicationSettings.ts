import { ref } from 'vue';
import {
    MergeSettings,
    SanitizeSettingsForLogging,
    SanitizeSettingsForPersistence,
    type SettingsRecord,
} from '../../Common/Settings';
import { messageOf } from '../../Common/Unknown';
import { AskNow, logger } from './Host';

const record = ref(MergeSettings({}));
/** The record's text when it was last loaded or saved. */
let stored: string | undefined;

const toStore = () => SanitizeSettingsForPersistence(record.value);

let problem = '';

/** The window's working copy of the settings. Views follow changes to `settings`; other processes see them after `save`. */
export const ApplicationSettings = {
    get settings(): SettingsRecord {
        return record.value;
    },

    /** Why the settings are the defaults though the user had others; else empty. */
    get problem(): string {
        return problem;
    },

    /** False when the file could not be read: what was loaded before stays. */
    load(): boolean {
        const { ok, settings, problem: told = '' } = AskNow('LoadSettings');
        problem = told;
        if (ok || stored === undefined) {
            record.value = settings;
            stored = JSON.stringify(toStore());
        }
        return ok;
    },

    /** False when the file could not be written. */
    save(): boolean {
        const settings = toStore();
        try {
            if (!AskNow('SaveSettings', settings)) return false;
        } catch (error) {
            logger.error(`Could not save the settings: ${messageOf(error)}`);
            return false;
        }
        stored = JSON.stringify(settings);
        return true;
    },

    /** An untouched record is not written: the user may have edited the file meanwhile. */
    saveIfChanged(): boolean {
        return JSON.stringify(toStore()) === stored || ApplicationSettings.save();
    },

    sanitizeForLogging: SanitizeSettingsForLogging,
};
