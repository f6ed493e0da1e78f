import { DEFAULTS } from '../../Common/Settings';
import { ApplicationSettings } from '../bridge';

type TimeSetting = 'apduTimeout' | 'discoveryTimeout' | 'deviceHealthPollIntervalSec' | 'pollingRate';

/** A timer set to more than 24.8 days fires at once. */
const MAX_SECONDS = 2_000_000;

/** A time of the settings as it stands now. Users edit the file: what is no number above 0 gives the default. */
export function SettingSeconds(name: TimeSetting): number {
    const seconds = Number(ApplicationSettings.settings[name]);
    return seconds > 0 ? Math.min(seconds, MAX_SECONDS) : DEFAULTS[name];
}
