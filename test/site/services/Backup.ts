import { textOf } from '../../../src/Platform/BACnetStack/Codec/CharacterSets';
import type { DeviceDescription, PlayedDevice } from '../PlayedDevice';
import { perDevice, type SiteService } from '../Service';
import { Breakdown, numberOf, Refusal } from '../Values';
import { PlayedFile, Scrambled } from './Files';

declare module '../PlayedDevice' {
    interface DeviceTraits {
        /** That ReinitializeDevice asks for. */
        password?: string;
        /** On END_RESTORE, before its acknowledgement gets out. */
        restartsAtOnce?: boolean;
    }
}

const STATE = 'backup-and-restore-state';
const CHANGE_MS = 1500;
const REQUESTS = { endBackup: 3, startBackup: 2, startRestore: 4, endRestore: 5, abortRestore: 6 };

let restores = 0;

/** Cancels the change of state that is under way. */
const pending = perDevice((): { cancel?: () => void } => ({}));

const isIn = (device: PlayedDevice, ...states: string[]) =>
    states.some(state => device.self.get(STATE) === numberOf('BACnetBackupState', state));

function become(device: PlayedDevice, now: string, later?: string): void {
    pending(device).cancel?.();
    device.self.set(STATE, now);
    if (later) pending(device).cancel = device.site.after(CHANGE_MS, () => device.self.set(STATE, later));
}

function start(device: PlayedDevice, mode: string): void {
    if (!isIn(device, 'idle', 'backup-failure', 'restore-failure')) throw new Refusal('device', 'configuration-in-progress');
    become(device, `preparing-for-${mode}`, `performing-a-${mode}`);
}

function end(device: PlayedDevice, mode: string): void {
    if (!isIn(device, `preparing-for-${mode}`, `performing-a-${mode}`)) throw new Refusal('services', 'service-request-denied');
    become(device, 'idle');
}

/** A device that can be backed up and restored (clause 19.1). All its objects are configuration files. */
export function Restorable(instance: number, more?: Partial<DeviceDescription>): DeviceDescription {
    const records = [40, 0, 300, 7, 7, 1200, 90, 0, 254, 5].map(Scrambled);
    const {
        objects = [
            PlayedFile(1, Scrambled(20_000), { name: 'program.bin' }),
            PlayedFile(2, records, { name: 'points.db' }),
            PlayedFile(3, Buffer.alloc(0)),
        ],
    } = more ?? {};
    const properties = {
        [STATE]: 'idle',
        'last-restore-time': { sequenceNumber: 0 },
        'configuration-files': objects.map(({ id }) => id),
        'backup-preparation-time': 2,
        'restore-preparation-time': 2,
        'restore-completion-time': 5,
    };
    return { instance, ...more, objects, properties: { ...properties, ...more?.properties } };
}

export default {
    confirmed: {
        reinitializeDevice(device, { reinitializedStateOfDevice: asked, password }) {
            const { traits } = device;
            if (traits.password && traits.password !== (password && textOf(password)))
                throw new Refusal('security', 'password-failure');
            if (!Object.values(REQUESTS).includes(asked)) return void device.site.after(0, () => device.restart());
            if (!device.self.has(STATE)) throw new Refusal('services', 'optional-functionality-not-supported');

            const mode = asked === REQUESTS.startBackup || asked === REQUESTS.endBackup ? 'backup' : 'restore';
            if (asked === REQUESTS.startBackup || asked === REQUESTS.startRestore) return start(device, mode);
            end(device, mode);
            if (asked !== REQUESTS.endRestore) return;
            if (device.self.has('last-restore-time')) device.self.set('last-restore-time', { sequenceNumber: ++restores });
            if (!traits.restartsAtOnce) return;
            traits.silent = true;
            device.site.after(10_000, () => {
                traits.silent = false;
                device.restart();
            });
            throw Breakdown.silence();
        },
    },
} satisfies SiteService;
