import { isDeepStrictEqual } from 'node:util';
import type { Logger } from '../Logger';
import type { SettingsRecord } from '../Settings';
import {
    ClearSensitiveSettingsForRuntime,
    EnsureBacnetScDeviceUuid,
    IsWhollyTaken,
    MergeSettings,
    SanitizeSettingsForLogging,
    SanitizeSettingsForPersistence,
} from '../Settings';
import { loggerObj } from './Logger';
import { messageOf } from '../Unknown';
import { GuardedFile } from './GuardedFile';
import { AsidePath } from './MoveAside';
import { appPaths } from './Paths';
import { ReadTextFile } from './ReadTextFile';
import { WriteFileAtomically } from './WriteFileAtomically';

/** What a kept file holds: no password, and nothing at all of the defaults, which any process writes where it finds no file. */
function ownSettingsIn(text: string): string {
    let file: unknown;
    try {
        file = JSON.parse(text);
    } catch {
        return text;
    }
    const kept = SanitizeSettingsForPersistence(file);
    const defaults = SanitizeSettingsForPersistence(MergeSettings({}));
    defaults.network.BACnetSC.deviceUuid = (kept as Partial<SettingsRecord> | null)?.network?.BACnetSC?.deviceUuid ?? '';
    if (isDeepStrictEqual(kept, defaults)) return '';
    return isDeepStrictEqual(kept, file) ? text : JSON.stringify(kept, null, 2);
}

/** A process's copy of the settings. Changes are made in `settings` and reach the file through `save` alone. */
export class Settings {
    /** Empty until the first load. */
    settings = {} as SettingsRecord;
    /** Hears why a save has failed, to tell the user. */
    onFailure?: (error: unknown) => void;
    private hasLoaded = false;
    /** At the first load. */
    private wasFileUnreadable = false;
    /** It was empty at the first load, and holds the defaults since. */
    private wasFileEmpty = false;
    private lastLoggedSettings = '';
    private readonly file: GuardedFile;

    constructor(
        private readonly logger: Logger,
        private readonly path = appPaths.PATH_SETTINGS_FILE_JSON,
    ) {
        this.file = new GuardedFile(path, logger, ownSettingsIn);
    }

    /** True when the file, or without one the defaults, were taken. Whatever fails, what was loaded before stays. */
    load(): boolean {
        try {
            const text = ReadTextFile(this.path);
            if (text === undefined) return this.replaceMissingFile();
            if (text === '') return this.replaceEmptyFile();
            return this.take(text);
        } catch (error) {
            const outcome = this.hasLoaded ? 'Keeping the settings loaded before' : 'Using defaults';
            this.logger.error(`Could not parse Settings file [${this.path}]. ${outcome}. Error: ${messageOf(error)}`);
            if (!this.hasLoaded) {
                this.takeDefaults();
                this.wasFileUnreadable = true;
            }
            return false;
        }
    }

    /** For the user, until something is saved: why the settings are the defaults though there was a file. Empty when all is well. */
    ExplainLoss(): string {
        const consequence = 'so the program has started with its default settings.';
        if (this.wasFileEmpty) return `${this.path} was empty, ${consequence}`;
        return this.wasFileUnreadable ? `${this.path} could not be read, ${consequence} ${this.file.ExplainKept()}` : '';
    }

    /** Writes the record without its secret; false when it could not be written. */
    save(record: SettingsRecord = this.settings): boolean {
        try {
            if (!record || Object.keys(record).length === 0) throw new Error('There are no settings to write');
            this.file.Write(JSON.stringify(SanitizeSettingsForPersistence(record), null, 2));
            this.wasFileUnreadable = this.wasFileEmpty = false;
            this.logger.info(`Saved Settings: ${JSON.stringify(SanitizeSettingsForLogging(record))}`);
            return true;
        } catch (error) {
            this.logger.error(`Could not write Settings file [${this.path}]: ${messageOf(error)}`);
            this.onFailure?.(error);
            return false;
        }
    }

    private replaceMissingFile(): boolean {
        if (this.hasLoaded) {
            this.logger.info(`No Settings file [${this.path}] found, writing back the settings loaded before`);
        } else {
            this.logger.info(`No Settings file [${this.path}] found, using defaults`);
            this.takeDefaults();
        }
        this.save();
        this.logLoaded();
        return true;
    }

    private replaceEmptyFile(): false {
        if (this.hasLoaded) {
            this.logger.warn(`Settings file [${this.path}] is empty; keeping the settings loaded before`);
        } else {
            this.logger.warn(`Settings file [${this.path}] is empty; writing the defaults`);
            this.takeDefaults();
            this.save();
            this.wasFileEmpty = true;
        }
        return false;
    }

    private take(text: string): true {
        const file: unknown = JSON.parse(text);
        const merged = MergeSettings(file);
        // Later on the user may still be at work on the file.
        const isMistyped = !this.hasLoaded && !IsWhollyTaken(file, merged) && this.keepMistyped(file);
        const settings = ClearSensitiveSettingsForRuntime(merged);
        const hadPassword = JSON.stringify(merged) !== JSON.stringify(settings);
        const hadNoUuid = EnsureBacnetScDeviceUuid(settings);
        this.settings = settings;
        this.hasLoaded = true;
        this.wasFileUnreadable = false;
        this.file.Take(text);
        // Where the file goes missing, another process writes back the same in this form.
        this.file.Take(JSON.stringify(SanitizeSettingsForPersistence(settings), null, 2));
        if (hadPassword || hadNoUuid) {
            this.logger.info(
                `Settings file [${this.path}] contained non-persistent BACnetSC secrets. Rewriting sanitized settings file.`,
            );
        }
        if (hadPassword || hadNoUuid || isMistyped) this.save();
        this.logLoaded();
        return true;
    }

    /** The next save drops what was edited by hand into a block or list of the wrong kind. */
    private keepMistyped(file: unknown): boolean {
        const aside = AsidePath(this.path, 'mistyped');
        try {
            WriteFileAtomically(aside, JSON.stringify(SanitizeSettingsForPersistence(file), null, 2));
            this.logger.warn(`Settings file [${this.path}] holds blocks or lists of the wrong kind. Kept it as ${aside}.`);
            return true;
        } catch (error) {
            this.logger.warn(`Could not keep a copy of [${this.path}] yet: ${messageOf(error)}`);
            return false;
        }
    }

    private takeDefaults(): void {
        this.settings = MergeSettings({});
        EnsureBacnetScDeviceUuid(this.settings);
        this.hasLoaded = true;
    }

    /** The client window loads the file every few seconds: an unchanged one is no news. */
    private logLoaded(): void {
        const text = JSON.stringify(SanitizeSettingsForLogging(this.settings));
        if (text === this.lastLoggedSettings) return this.logger.debug('Loaded Settings (unchanged)');
        this.lastLoggedSettings = text;
        this.logger.info(`Loaded Settings: ${text}`);
    }
}

/** This process's settings. */
export const ApplicationSettings = new Settings(loggerObj.child({ label: 'Settings' }));
