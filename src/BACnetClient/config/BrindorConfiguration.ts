import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { GuardedFile } from '../../Common/Host/GuardedFile';
import { loggerObj } from '../../Common/Host/Logger';
import { MoveAside } from '../../Common/Host/MoveAside';
import { appPaths } from '../../Common/Host/Paths';
import { ReadTextFile } from '../../Common/Host/ReadTextFile';
import { WriteFileAtomically } from '../../Common/Host/WriteFileAtomically';
import { ValidateDeviceInstance, type SaveStatus } from '../../Common/Records/BrindorState';
import { isRecord, messageOf } from '../../Common/Unknown';
import { DefaultBrindorDeviceName } from '../hosted/objects/DeviceProperties';
import {
    BuildDefaults,
    CONFIGURATION_VERSION,
    FromFileData,
    NormalizeBrindorDevice,
    ToFileData,
    Validate,
    type BrindorConfigurationData,
} from './ConfigurationFile';
import { ReplaceContents, type ObjectDatabase } from '../hosted/objects/ObjectDatabase';
import { VirtualDeviceObjects } from './VirtualDeviceObjects';
import { VirtualDevices } from './VirtualDevices';

const log = loggerObj.child({ label: 'BrindorConfiguration' });

/** Folds a burst of changes, such as a WritePropertyMultiple, into one write. */
export const SAVE_DELAY_MS = 200;
export const SAVE_RETRY_MS = 5000;
/** Each waits up to 80 ms for whoever holds the file. */
const ATTEMPTS_AT_CLOSE = 10;

const ARRIVED =
    'Another configuration file has come into its place since the start, so nothing is written over it. ' +
    'Start the program again to load it, or reset it to keep what runs now.';

export type LoadStatus = 'loaded' | 'created' | 'unsupported' | 'corrupt';

export interface LoadResult {
    status: LoadStatus;
    filePath: string;
    /** Why the file was not used. */
    error?: string;
    /** Where a file of another version was moved. */
    backupPath?: string;
}

type Listener<T> = (value: T) => void;

function listen<T>(listeners: Set<Listener<T>>, listener: Listener<T>): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
}

function tell<T>(listeners: Set<Listener<T>>, value: T, failure: string): void {
    for (const listener of [...listeners]) {
        try {
            listener(value);
        } catch (error) {
            log.error(failure + messageOf(error));
        }
    }
}

/**
 * Holds the configuration of the hosted devices and keeps "brindor.json" in step with it. A file that can't be used is never
 * written over, so that a typing error in it doesn't cost the user his devices: the store then runs on the defaults. Nor is one
 * that came after the start, when the folder was on a drive that was mounted late, or another computer's file was copied there.
 */
export class BrindorConfiguration {
    private data = BuildDefaults();
    private saveTimer: NodeJS.Timeout | undefined;
    private saveStatus: SaveStatus = { state: 'saved' };
    private hasChanges = false;
    private blockedReason: string | null = null;
    private readonly file: GuardedFile;
    private readonly statusListeners = new Set<Listener<SaveStatus>>();
    private readonly changeListeners = new Set<Listener<BrindorConfigurationData>>();
    private readonly objectListeners = new Set<Listener<string>>();

    readonly virtualDevices = new VirtualDevices(
        () => this.data,
        id => this.changed(id),
    );
    readonly virtualObjects = new VirtualDeviceObjects(this.virtualDevices.FindVirtualDevice, id => this.changed(id));

    constructor(private readonly filePath = appPaths.PATH_BRINDOR_CONFIGURATION_FILE) {
        this.file = new GuardedFile(filePath, log);
    }

    /** The live record, not a copy. */
    Current = () => this.data;
    BrindorObjects = () => this.data.brindor.objects;
    BrindorInstance = () => this.data.brindor.instance;
    IsFirstRun = () => this.data.brindor.instance === null;
    SaveStatusNow = () => this.saveStatus;
    FilePath = () => this.filePath;
    OnSaveStatus = (listener: Listener<SaveStatus>) => listen(this.statusListeners, listener);
    OnChanged = (listener: Listener<BrindorConfigurationData>) => listen(this.changeListeners, listener);
    /** Hears the id of each virtual device whose objects have changed, before the save is scheduled. */
    OnObjectsChanged = (listener: Listener<string>) => listen(this.objectListeners, listener);

    /** `brindorObjects` is filled in place and stays the Brindor device's table from then on. */
    Load({ brindorObjects = {} }: { brindorObjects?: ObjectDatabase } = {}): LoadResult {
        this.CancelScheduledSave();
        this.blockedReason = null;
        this.hasChanges = false;
        this.adopt(BuildDefaults(), brindorObjects);
        const result = this.read();
        this.NotifyChanged();
        return { ...result, filePath: this.filePath };
    }

    /**
     * Moves a file that blocks the store aside, and saves what runs in its place: the defaults, with what the user has chosen
     * since the start. A file that is in use is left alone.
     */
    ResetToDefaults(): SaveStatus {
        if (this.blockedReason === null) return this.saveStatus;
        try {
            const backupPath = MoveAside(this.filePath, 'replaced');
            log.warn(`Resetting the configuration.${backupPath ? ` The old file is kept as ${backupPath}` : ''}`);
        } catch (failure) {
            log.error(`Failed to reset the configuration. File: ${this.filePath}, error: ${messageOf(failure)}`);
            return this.block(`The configuration file couldn't be moved aside, so it hasn't been reset. ${messageOf(failure)}`);
        }
        this.blockedReason = null;
        return this.SaveNow();
    }

    /** The stack keeps the old instance until the caller applies the new one. */
    SetBrindorIdentity({ instance }: { instance?: number }): { ok: boolean; error?: string; instanceChanged: boolean } {
        const before = this.BrindorInstance();
        if (instance !== undefined) {
            const other = this.data.simulation.devices.find(device => device.instance === instance);
            const error =
                ValidateDeviceInstance(instance) ??
                (other && `Virtual device "${other.name}" already uses instance ${instance}.`);
            if (error) return { ok: false, error, instanceChanged: false };
        }
        this.RestoreBrindorInstance(instance ?? before);
        return { ok: true, instanceChanged: this.BrindorInstance() !== before };
    }

    /** Takes an instance unchecked, also none: for going back after a change that the stack didn't follow. */
    RestoreBrindorInstance(instance: number | null): void {
        Object.assign(this.data.brindor, { instance, name: DefaultBrindorDeviceName() });
        NormalizeBrindorDevice(this.data.brindor);
        this.changed();
    }

    /** For changes made in a device's table in place. A virtual device goes by its id. */
    MarkObjectsChanged(id?: string): void {
        this.tellObjectsChanged(id);
        this.ScheduleSave();
    }

    ScheduleSave(): void {
        const isFirst = !this.hasChanges;
        this.hasChanges = true;
        if (this.blockedReason !== null) return void this.block(this.blockedReason);
        // A failed save is tried again at its own pace, and then takes this change along.
        if (this.saveTimer && ['pending', 'failed'].includes(this.saveStatus.state))
            return void (isFirst && this.SetSaveStatus(this.saveStatus));
        this.saveAfter(SAVE_DELAY_MS);
        this.SetSaveStatus({ ...this.saveStatus, state: 'pending' });
    }

    CancelScheduledSave(): void {
        clearTimeout(this.saveTimer);
        this.saveTimer = undefined;
    }

    /** Writes what is not in the file yet, and leaves no timer behind. At the close no later save makes up for one that fails. */
    Flush(): SaveStatus {
        const isOwed = () => this.saveTimer !== undefined || this.saveStatus.state === 'failed';
        for (let attempt = 0; attempt < ATTEMPTS_AT_CLOSE && isOwed(); attempt++) this.SaveNow();
        this.CancelScheduledSave();
        return this.saveStatus;
    }

    SaveNow(): SaveStatus {
        this.CancelScheduledSave();
        if (this.blockedReason !== null) return this.block(this.blockedReason);
        try {
            mkdirSync(dirname(this.filePath), { recursive: true });
            if (this.file.Foreign() !== undefined) {
                log.warn(`${ARRIVED} File: ${this.filePath}`);
                return this.block(ARRIVED);
            }
            const text = JSON.stringify(ToFileData(this.data), null, 2);
            WriteFileAtomically(this.filePath, text, { orInPlace: false });
            this.file.Take(text);
            this.hasChanges = false;
        } catch (failure) {
            const error = messageOf(failure);
            this.saveAfter(SAVE_RETRY_MS);
            // A disk that stays full is told once, not at every retry.
            if (this.saveStatus.state === 'failed' && this.saveStatus.error === error) return this.saveStatus;
            log.error(`Failed to save the configuration. File: ${this.filePath}, error: ${error}`);
            return this.SetSaveStatus({ state: 'failed', error });
        }
        return this.SetSaveStatus({ state: 'saved', savedAt: new Date().toISOString() });
    }

    private tellObjectsChanged(id: string | undefined): void {
        if (id !== undefined) tell(this.objectListeners, id, 'Object change listener failed: ');
    }

    private changed(id?: string): void {
        this.tellObjectsChanged(id);
        this.NotifyChanged();
        this.ScheduleSave();
    }

    private saveAfter(ms: number): void {
        this.CancelScheduledSave();
        this.saveTimer = setTimeout(() => this.SaveNow(), ms).unref();
    }

    private adopt(data: BrindorConfigurationData, brindorObjects: ObjectDatabase): void {
        data.brindor.objects = ReplaceContents(brindorObjects, data.brindor.objects);
        NormalizeBrindorDevice(data.brindor);
        this.data = data;
    }

    private read(): Omit<LoadResult, 'filePath'> {
        const path = this.filePath;
        let text: string | undefined;
        let file: unknown;
        try {
            text = ReadTextFile(path);
            if (text !== undefined) file = JSON.parse(text);
        } catch (failure) {
            const error = messageOf(failure);
            log.error(
                `Configuration file is not valid JSON. Running on defaults and not saving over it. File: ${path}, error: ${error}`,
            );
            this.block(`The configuration file can't be read, so it hasn't been changed. Fix or reset it. ${error}`);
            return { status: 'corrupt', error };
        }
        if (text === undefined) {
            log.info(`No configuration file yet. Creating the defaults. File: ${path}`);
            this.SaveNow();
            return { status: 'created' };
        }
        if (!isRecord(file) || file.version !== CONFIGURATION_VERSION)
            return this.moveAside(isRecord(file) ? file.version : undefined);

        const problems = Validate(file);
        if (problems.length > 0) {
            const error = problems.join(' ');
            log.error(
                `Configuration file is not valid. Running on defaults and not saving over it. File: ${path}, problems: ${problems.join(' | ')}`,
            );
            this.block(`The configuration file has problems, so it hasn't been changed. Fix or reset it. ${error}`);
            return { status: 'corrupt', error };
        }
        const { data, needsSave } = FromFileData(file as unknown as BrindorConfigurationData);
        this.adopt(data, this.BrindorObjects());
        this.file.Take(text);
        log.info(
            `Loaded configuration. Brindor device ${data.brindor.instance}, ${data.simulation.devices.length} virtual device(s). File: ${path}`,
        );
        this.SetSaveStatus({ state: 'saved' });
        if (needsSave) this.saveAfter(SAVE_DELAY_MS);
        return { status: 'loaded' };
    }

    private moveAside(version: unknown): Omit<LoadResult, 'filePath'> {
        try {
            const backupPath = MoveAside(this.filePath, 'unsupported');
            log.warn(
                `Configuration file version ${JSON.stringify(version)} is not supported. Moved it to ${backupPath} and created the defaults.`,
            );
            this.SaveNow();
            return { status: 'unsupported', backupPath };
        } catch (failure) {
            const error = messageOf(failure);
            this.block(`The configuration file is from another version and couldn't be moved aside. ${error}`);
            log.error(`${this.blockedReason} File: ${this.filePath}`);
            return { status: 'unsupported', error };
        }
    }

    private block(reason: string): SaveStatus {
        this.blockedReason = reason;
        return this.SetSaveStatus({ state: 'blocked', error: reason, filePath: this.filePath });
    }

    private SetSaveStatus(status: SaveStatus): SaveStatus {
        this.saveStatus = this.hasChanges ? { ...status, hasChanges: true } : status;
        tell(this.statusListeners, this.saveStatus, 'Save status listener failed: ');
        return this.saveStatus;
    }

    private NotifyChanged(): void {
        tell(this.changeListeners, this.data, 'Configuration change listener failed: ');
    }
}
