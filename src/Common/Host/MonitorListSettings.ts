/*
 * Keeps the monitor list as JSON on disk, with one GuardedFile that loading and saving share. Load
 * reads the text, parses it and merges it, and hands the text to the guard only when all of that
 * has worked. In every other case it answers the defaults, with a problem text if reading or
 * parsing failed. Save turns a failed write into a logged error and false, so Load can call it
 * without a check of its own.
 */
import type { Logger } from '../Logger';
import { BuildDefaultSettings, MergeMonitorList, type LoadedMonitorList, type MonitorListRecord } from '../Records/MonitorList';
import { messageOf } from '../Unknown';
import { GuardedFile } from './GuardedFile';
import { loggerObj } from './Logger';
import { appPaths } from './Paths';
import { ReadTextFile } from './ReadTextFile';

/** The file of the monitor list, apart from the settings so that a list can be taken to another computer. Nothing here throws. */
export class MonitorListSettings {
    private readonly file: GuardedFile;

    constructor(
        private readonly path = appPaths.PATH_MONITOR_LIST_FILE_JSON,
        private readonly logger: Logger = loggerObj.child({ label: 'MonitorListSettings' }),
    ) {
        this.file = new GuardedFile(path, logger);
    }

    Load(): LoadedMonitorList {
        const { path, logger } = this;
        const settings = BuildDefaultSettings();
        let text: string | undefined;
        try {
            text = ReadTextFile(path);
            // An empty file and a missing one both skip the parsing and go on to the defaults
            // below.
            if (text) {
                const loaded = MergeMonitorList(JSON.parse(text));
                this.file.Take(text);
                return { settings: loaded };
            }
        } catch (error) {
            logger.error(`Could not parse Monitor List settings file [${path}]. Using defaults. Error: ${messageOf(error)}`);
            const problem = `${path} could not be read (${messageOf(error)}). ${this.file.ExplainKept()}`;
            // A file that could not be opened may be as good as ever at the next start.
            if (text !== undefined) this.Save(settings);
            return { settings, problem };
        }
        if (text === '') logger.info(`Monitor List settings file [${path}] is empty, using defaults`);
        this.Save(settings, text === undefined ? 'create' : 'write');
        return { settings };
    }

    Save({ pollingRate, userHeadingKeys, monitoredNetworkKeys, hostedDeviceKeys }: MonitorListRecord, verb = 'write'): boolean {
        const { path, logger } = this;
        try {
            // Picks the four fields by name, so whatever else the passed object carries stays out
            // of the file.
            const record: MonitorListRecord = { pollingRate, userHeadingKeys, monitoredNetworkKeys, hostedDeviceKeys };
            this.file.Write(JSON.stringify(record, null, 2));
            return true;
        } catch (error) {
            logger.error(`Could not ${verb} Monitor List settings file [${path}]: ${messageOf(error)}`);
            return false;
        }
    }
}
