/** The contents of the virtual devices' configuration Files, which peers read in a backup and write in a restore (clause 19.1). */
import { CheckRestoredObjects, MAX_CONFIGURATION_FILE_BYTES } from '../../config/RestoreImage';
import { PersistableObjects, type VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import { isRecord } from '../../../Common/Unknown';
import type { Clock } from '../../contracts';

const BACKUP_FORMAT = 'quorvane-bacnet-brindor-virtual-device';
const BACKUP_VERSION = 1;
/** A peer that reads without a backup gets one image from its first octet to its last. */
const IMAGE_KEPT_MS = 30_000;

interface Image {
    mode: 'reading' | 'backup' | 'restore';
    data: Buffer;
    usedAt: number;
}

const isStale = ({ mode, usedAt }: Image, now: number) => mode === 'reading' && now - usedAt > IMAGE_KEPT_MS;

/** The device as it is saved, without what tells it from others: a restored device keeps its own instance and password. */
const BackupImage = ({ name, objects }: VirtualDeviceConfiguration): Buffer =>
    Buffer.from(
        JSON.stringify({ format: BACKUP_FORMAT, version: BACKUP_VERSION, name, objects: PersistableObjects(objects) }, null, 1),
    );

/** The objects of an image; undefined for anything else. */
export function ObjectsOfImage(data: Buffer): { objects: unknown } | undefined {
    try {
        const image: unknown = JSON.parse(data.toString('utf8'));
        return isRecord(image) && image.format === BACKUP_FORMAT ? { objects: image.objects } : undefined;
    } catch {
        return undefined;
    }
}

/** By the instances that the stack knows, as all its callbacks. */
export class DeviceImages {
    private readonly images = new Map<number, Image>();

    constructor(private readonly clock: Pick<Clock, 'elapsed'>) {}

    /** Answers the snapshot's length, or why a restore would refuse it. */
    beginBackup(instance: number, device: VirtualDeviceConfiguration): number | string {
        const data = BackupImage(device);
        const most = MAX_CONFIGURATION_FILE_BYTES;
        if (data.length > most) return `the device's image takes ${data.length} octets, and a restore takes at most ${most}`;
        const checked = CheckRestoredObjects(PersistableObjects(device.objects));
        if (!checked.ok) return `a restore would refuse it: ${checked.error}`;
        this.images.set(instance, { mode: 'backup', data, usedAt: 0 });
        return data.length;
    }

    beginRestore(instance: number): void {
        this.images.set(instance, { mode: 'restore', data: Buffer.alloc(0), usedAt: 0 });
    }

    /** Ends what is under way and answers what the peer has written. */
    end(instance: number): Buffer {
        const image = this.images.get(instance);
        this.images.delete(instance);
        return image?.mode === 'restore' ? image.data : Buffer.alloc(0);
    }

    contents(instance: number, device: VirtualDeviceConfiguration, start?: number): Buffer {
        const now = this.clock.elapsed();
        const kept = this.images.get(instance);
        if (kept && kept.mode !== 'reading') return kept.data;
        const isOver = !kept || start === 0 || isStale(kept, now);
        for (const [other, each] of this.images) if (isStale(each, now)) this.images.delete(other);
        const image: Image = isOver ? { mode: 'reading', data: BackupImage(device), usedAt: now } : kept;
        image.usedAt = now;
        this.images.set(instance, image);
        return image.data;
    }

    /** What a restore has brought so far; undefined without one. */
    restored(instance: number): Buffer | undefined {
        const image = this.images.get(instance);
        return image?.mode === 'restore' ? image.data : undefined;
    }

    replace(instance: number, data: Buffer): void {
        const image = this.images.get(instance);
        if (image?.mode === 'restore') image.data = data;
    }
}
