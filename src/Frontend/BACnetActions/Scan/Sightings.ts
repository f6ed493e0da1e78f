import { SILENCE_PHASE, type TaskParameters } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { NetworkKeyDecoder } from '../../bridge';
import { GapsOf } from '../../Common/Values/ObjectLists';
import type { ScanOutcome } from '../../Common/Wording/ScanNotifications';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { IsFromBefore } from '../../stores/FromBefore';
import { IsMute } from '../../stores/MuteDevices';
import { useOwnDevicesStore } from '../../stores/OwnDevices';
import type { PropertyMap } from '../../stores/PropertyMap';

/** What a scan sees of a device. */
export type Sighting =
    /** It has said who it is. */
    | 'announced'
    /** By an I-Am, and not only when asked by its address. */
    | 'heard'
    /** The scan asks for its objects. */
    | 'read'
    | 'answered'
    | 'refused'
    | 'timedOut'
    /** It refused a read for which no other way was tried, so that an object or its list of them is missing. */
    | 'leftOut'
    /** A long answer came after all, where a short one had taken its place. */
    | 'givesLong'
    /** It doesn't know an object that was to be read. */
    | 'outdated';

type Seen = ReadonlySet<Sighting>;

const nameOf = ({ networkKey, properties }: TaskParameters): string => JSON.stringify([networkKey, properties]);

/** In whose place a short one was sent: that of an Object_List, or of all properties. */
const longReadOf = ({ networkKey, properties = [] }: TaskParameters): TaskParameters => ({
    networkKey,
    properties: properties.map(short => {
        const isOfObjects = Number(short.propertyIdentifier) === PROPERTY.OBJECT_LIST;
        return { ...short, propertyIdentifier: isOfObjects ? PROPERTY.OBJECT_LIST : PROPERTY.ALL, usePropertyArrayIndex: false };
    }),
});

const hasReplied = (seen: Seen): boolean => seen.has('answered') || seen.has('refused');

/** What one scan has seen of each device, and what that adds up to. */
export class Sightings {
    /** By device key. */
    private readonly seen = new Map<string, Set<Sighting>>();
    /** Its reads that have timed out and not been answered since, by device key. */
    private readonly open = new Map<string, Set<string>>();
    /** Its long reads that nobody answered, while a short one in their place was answered. By device key, then by name. */
    private readonly missed = new Map<string, Map<string, TaskParameters>>();

    /**
     * Behind a slow gateway many reads are answered after their timeout: nothing is missing then. What became of a question to an
     * address says nothing of a device.
     */
    Note(deviceKey: string, sighting: Sighting, read?: TaskParameters): void {
        if (NetworkKeyDecoder.GetDeviceInstance(deviceKey) === false) return;
        const seen = this.seen.get(deviceKey) ?? new Set();
        this.seen.set(deviceKey, seen.add(sighting));
        const missed = this.missed.get(deviceKey) ?? new Map<string, TaskParameters>();
        if (read?._meta?.discoveryPhase === SILENCE_PHASE && ['answered', 'refused'].includes(sighting)) {
            const long = longReadOf(read);
            this.missed.set(deviceKey, missed.set(nameOf(long), long));
        } else if (read && sighting === 'answered' && missed.has(nameOf(read))) seen.add('givesLong');
        if (!read || !seen.has('timedOut')) return;
        const open = this.open.get(deviceKey) ?? new Set();
        this.open.set(deviceKey, open);
        if (sighting === 'timedOut') open.add(nameOf(read));
        else if (sighting === 'answered' && open.delete(nameOf(read)) && open.size === 0) seen.delete('timedOut');
    }

    Has(deviceKey: string, sighting: Sighting): boolean {
        return this.seen.get(deviceKey)?.has(sighting) ?? false;
    }

    /** It has let reads time out and given no sign of life: each further question would hold up its bus for nothing. */
    IsGone(deviceKey: string): boolean {
        const seen = this.seen.get(deviceKey);
        return seen !== undefined && seen.has('timedOut') && !seen.has('announced') && !hasReplied(seen);
    }

    /** One for each device whose long answers may be lost for their length. */
    MissedReads(): TaskParameters[] {
        return this.clipped().flatMap(key => [...(this.missed.get(key)?.values() ?? [])].slice(0, 1));
    }

    /** Those that were read, and answered all of it. */
    Complete(): string[] {
        return this.keysOf(seen => seen.has('read') && seen.has('answered') && !seen.has('timedOut') && !seen.has('leftOut'));
    }

    Summary(properties: PropertyMap) {
        const gapsOf = (seen: Seen, key: string) =>
            seen.has('read') && hasReplied(seen) ? GapsOf(properties.Peek(key)?.[PROPERTY.OBJECT_LIST]) : undefined;
        const isCutShort = (seen: Seen, key: string) => gapsOf(seen, key)?.isTooLong === false;
        const isIncomplete = (seen: Seen) =>
            seen.has('timedOut') ? hasReplied(seen) : seen.has('leftOut') && seen.has('answered');
        const isFromBefore = (key: string) => IsFromBefore(deviceTree.GetDevice(key));
        const { HostedKindOf } = useOwnDevicesStore();
        const heard = this.keysOf(seen => seen.has('announced') || seen.has('answered')).map(HostedKindOf);
        const isSilent = (seen: Seen) => seen.has('timedOut') && !hasReplied(seen);
        const isRefusing = (seen: Seen) => seen.has('refused') && !seen.has('answered') && !seen.has('timedOut');
        // Whoever refuses in the name of a device from before is another.
        const silent = this.keysOf((seen, key) => isSilent(seen) || (isRefusing(seen) && isFromBefore(key)));
        return {
            silent,
            mute: silent.filter(IsMute),
            mayBeElsewhere: silent.some(isFromBefore),
            refusing: this.keysOf((seen, key) => isRefusing(seen) && !isFromBefore(key)),
            incomplete: this.keysOf((seen, key) => isIncomplete(seen) && !isCutShort(seen, key)),
            outdated: this.keysOf(seen => seen.has('outdated') && seen.has('answered')),
            cutShort: this.keysOf(isCutShort),
            tooLong: this.keysOf((seen, key) => gapsOf(seen, key)?.isTooLong === true),
            clipped: this.clipped().length,
            unheard: this.keysOf(seen => seen.has('announced') && !seen.has('heard')).length,
            found: heard.filter(kind => kind === undefined).length,
            foundVirtual: heard.filter(kind => kind === 'virtual').length,
        } satisfies Partial<ScanOutcome>;
    }

    private clipped(): string[] {
        return this.keysOf((seen, key) => this.missed.has(key) && !seen.has('givesLong'));
    }

    private keysOf(isMeant: (seen: Seen, key: string) => boolean): string[] {
        return [...this.seen].flatMap(([key, seen]) => (isMeant(seen, key) ? key : []));
    }
}
