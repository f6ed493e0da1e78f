/*
 * Reads and changes the list of silenced failure kinds in the settings. Reading filters the known
 * kinds by the saved list, so the result has a fixed order without duplicates or unknown names.
 */
import type { NotificationKind, SettingsRecord } from '../../Common/Settings';
import { ApplicationSettings } from '../bridge';
import { FAILURE_KINDS, IsFailureKind } from './FailureKinds';

const KINDS = Object.keys(FAILURE_KINDS).filter(IsFailureKind);

type Settings = Partial<Pick<SettingsRecord, 'silencedNotificationKinds'>>;

/** The kinds of BACnet failure that the user has chosen not to see as notifications. */
export function SilencedKinds(settings: Settings = ApplicationSettings.settings): NotificationKind[] {
    const saved = settings.silencedNotificationKinds;
    // A string has includes as well and would match by substring, hence the array check.
    return Array.isArray(saved) ? KINDS.filter(kind => saved.includes(kind)) : [];
}

export const IsSilenced = (kind: string | undefined, settings?: Settings): boolean =>
    SilencedKinds(settings).some(silenced => silenced === kind);

/** Answers the kinds that are silenced now. */
export function SetSilenced(
    kind: string,
    silenced: boolean,
    settings: Settings = ApplicationSettings.settings,
    save: () => unknown = () => ApplicationSettings.save(),
): NotificationKind[] {
    if (IsFailureKind(kind)) {
        // The filter reads the old list to its end before the new one replaces it.
        settings.silencedNotificationKinds = KINDS.filter(one => (one === kind ? silenced : IsSilenced(one, settings)));
        save();
    }
    return SilencedKinds(settings);
}
