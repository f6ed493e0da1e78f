import type { MonitorListRecord, MovedKeys } from '../../Common/Records/MonitorList';
import { AskNow } from './Host';

/** The file of the monitor list. */
export const MonitorListSettings = {
    Load: () => AskNow('LoadMonitorList'),
    /** False: the file could not be written. */
    Save: (settings: MonitorListRecord, moved?: MovedKeys) => AskNow('SaveMonitorList', { ...settings, moved }),
};
