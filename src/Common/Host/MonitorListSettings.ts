import { dirname } from 'node:path';
import type { Logger } from '../Logger';
import { BuildDefaultSettings, MergeMonitorList, type LoadedMonitorList, type MonitorListRecord } from '../Records/MonitorList';
import { messageOf } from '../Unknown';
import { loggerObj } from './Logger';
import { MoveAside } from './MoveAside';
import { appPaths, CreateFolders } from './Paths';
import { ReadTextFile } from './ReadTextFile';
import { WriteFileAtomically } from './WriteFileAtomically';

/** The file of the monitor list, apart from the settings so that a list can be taken to another computer. Nothing here throws. */
export class MonitorListSettings {
    /** The file holds a list that was never loaded, so it is not to be written over. */
    private isFileUnseen = false;

    constructor(
        private readonly path = appPaths.PATH_MONITOR_LIST_FILE_JSON,
        private readonly logger: Logger = loggerObj.child({ label: 'MonitorListSettings' }),
    ) {}

    Load(): LoadedMonitorList {
        const { path, logger } = this;
        const settings = BuildDefaultSettings();
        let text: string | undefined;
        try {
            text = ReadTextFile(path);
            this.isFileUnseen = false;
            if (text) return { settings: MergeMonitorList(JSON.parse(text)) };
        } catch (error) {
            logger.error(`Could not parse Monitor List settings file [${path}]. Using defaults. Error: ${messageOf(error)}`);
            this.isFileUnseen = true;
            // A file that could not be opened may be as good as ever at the next start.
            const isReplaced = text !== undefined && this.Save(settings);
            const outcome = isReplaced ? 'It is kept in the same folder, with a name that ends in .bak.' : 'It is left as it is.';
            return { settings, problem: `${path} could not be read (${messageOf(error)}). ${outcome}` };
        }
        if (text === '') logger.info(`Monitor List settings file [${path}] is empty, using defaults`);
        this.Save(settings, text === undefined ? 'create' : 'write');
        return { settings };
    }

    Save({ pollingRate, userHeadingKeys, monitoredNetworkKeys, hostedDeviceKeys }: MonitorListRecord, verb = 'write'): boolean {
        const { path, logger } = this;
        try {
            CreateFolders([dirname(path)]);
            const aside = this.isFileUnseen && MoveAside(path);
            if (aside) logger.warn(`Monitor List settings file [${path}] could not be read. Kept it as ${aside}.`);
            this.isFileUnseen = false;
            const record: MonitorListRecord = { pollingRate, userHeadingKeys, monitoredNetworkKeys, hostedDeviceKeys };
            WriteFileAtomically(path, JSON.stringify(record, null, 2));
            return true;
        } catch (error) {
            logger.error(`Could not ${verb} Monitor List settings file [${path}]: ${messageOf(error)}`);
            return false;
        }
    }
}
