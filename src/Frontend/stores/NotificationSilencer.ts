import type { NotificationKind, SettingsRecord } from '../../Common/Settings';
import { ApplicationSettings } from '../bridge';

/** The kinds of BACnet failure that the user can choose not to see as notifications. */
export const SILENCEABLE_KINDS: readonly { kind: NotificationKind; label: string }[] = [
    { kind: 'bacnetTimeout', label: 'Timeouts' },
    { kind: 'bacnetReject', label: 'Rejects' },
    { kind: 'bacnetAbort', label: 'Aborts' },
    { kind: 'bacnetError', label: 'Errors from devices' },
];

const KINDS = SILENCEABLE_KINDS.map(({ kind }) => kind);

type Settings = Partial<Pick<SettingsRecord, 'silencedNotificationKinds'>>;

export const IsSilenceableKind = (kind: unknown): kind is NotificationKind => KINDS.some(known => known === kind);

export function SilencedKinds(settings: Settings = ApplicationSettings.settings): NotificationKind[] {
    const saved = settings.silencedNotificationKinds;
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
    if (IsSilenceableKind(kind)) {
        settings.silencedNotificationKinds = KINDS.filter(one => (one === kind ? silenced : IsSilenced(one, settings)));
        save();
    }
    return SilencedKinds(settings);
}
