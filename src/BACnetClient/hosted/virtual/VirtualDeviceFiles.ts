/*
 * Answers the stack's file reads and writes for the virtual devices, and runs their backup and
 * restore. Ordinary files live as base64 text in the entry's Structure; a write replaces that
 * text, stamps the entry and marks the device's objects as changed. The configuration file is
 * different: its octets come from DeviceImages, and it can be written just between the start and
 * the end of a restore. The written image touches no object until the restore completes, when it
 * is parsed and handed to restoreDevice. Outcomes go to the request history.
 */
import type { FileStructure } from '../../../Common/Records/ObjectStructures';
import { MAX_FILE_BYTES } from '../../../Common/Records/ObjectStructures';
import { messageOf, traceOf } from '../../../Common/Unknown';
import type { VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import { MAX_CONFIGURATION_FILE_BYTES } from '../../config/RestoreImage';
import { CONFIGURATION_FILE_INSTANCE } from '../../../Common/Records/ObjectsOfEveryDevice';
import type { BACnetStack, Clock } from '../../contracts';
import { NumberIn } from '../objects/Names';
import type { ObjectEntry } from '../objects/ObjectDatabase';
import { LocalClock } from '../server/LocalTime';
import { ObjectsOfImage, type DeviceImages } from './DeviceImages';
import { log, type RequestHistory } from './RequestHistory';

/**
 * An error name that NumberIn doesn't know becomes code 0, so the stack still gets a number.
 */
const refuse = (name: string) => ({ success: false, errorCode: NumberIn('BACnetErrorCode', name) ?? 0 }) as const;
const accessDenied = () => refuse('file-access-denied');
const invalidStart = () => refuse('invalid-file-start-position');

const octets = (count: number) => `${count} octet${count === 1 ? '' : 's'}`;
const pastTheEnd = (length: number) => `start past the end of the file (${length} octets)`;

/** The stack's way to say "at the end". */
const APPEND = -1;

interface FilesOptions {
    clock: Pick<Clock, 'now'>;
    history: RequestHistory;
    images: DeviceImages;
    /** None for the Brindor device and for those that don't run. */
    deviceForInstance(instance: number): VirtualDeviceConfiguration | undefined;
    /** The Brindor device's own, which are samples. */
    certificateFile(instance: number, file: number): ObjectEntry | undefined;
    markObjectsChanged(id: string): void;
    /** Answers why the restored objects were refused; nothing has changed then. */
    restoreDevice(instance: number, objects: unknown): string | undefined;
}

/**
 * A cast without a check, hence Partial: callers have to test the fields they use.
 */
const structureOf = (entry: ObjectEntry | undefined) => entry?.BrindorOptions?.Structure as Partial<FileStructure> | undefined;

/**
 * Undefined means there is no content to serve, which the callbacks answer with access denied. An
 * empty file gives a Buffer of length 0, which is truthy and so can still be read and written.
 */
function contentsOf(entry: ObjectEntry | undefined): Buffer | undefined {
    const content = structureOf(entry)?.content;
    return typeof content === 'string' ? Buffer.from(content, 'base64') : undefined;
}

/** `data` laid over the old contents, which grow as needed. */
function overlaid(before: Buffer, start: number, data: Uint8Array): Buffer {
    // Writing doesn't shorten a file: 3 octets at 2 in a file of 10 leave 10, while 5 octets at 8
    // make it 13. Callers make sure that `start` is at most the old length, or a gap of zeros
    // would arise.
    const after = Buffer.alloc(Math.max(before.length, start + data.length));
    before.copy(after);
    after.set(data, start);
    return after;
}

/** The virtual devices' Files, whose contents are saved with the configuration, and backup and restore through File 4194302. */
export class VirtualDeviceFiles {
    constructor(private readonly options: FilesOptions) {}

    /**
     * The callbacks are passed without their object, which works because they are arrow function
     * fields and keep `this`. As methods they would lose it.
     */
    RegisterWithStack(stack: BACnetStack): void {
        stack.RegisterCallbackReadFile(this.ReadFile);
        stack.RegisterCallbackWriteFile(this.WriteFile);
        stack.RegisterCallbackPrepareBackup(this.OnPrepareBackup);
        stack.RegisterCallbackCompleteBackup(this.OnCompleteBackup);
        stack.RegisterCallbackPrepareRestore(this.OnPrepareRestore);
        stack.RegisterCallbackCompleteRestore(this.OnCompleteRestore);
    }

    /**
     * Undefined when the file doesn't exist or has no content, as opposed to 0 for an empty one.
     */
    FileSize = (instance: number, file: number): number | undefined => this.contents(instance, file)?.length;

    /** A File_Size of 0 empties the File; during a restore also the image. False for what can't be written. */
    Truncate = (instance: number, file: number): boolean => {
        const result = file === CONFIGURATION_FILE_INSTANCE ? this.emptyImage(instance) : this.emptyFile(instance, file);
        // Refused attempts leave no record.
        if (result) this.options.history.Record(instance, 'WriteProperty', `file ${file}: File_Size 0`);
        return result;
    };

    private readonly ReadFile = (instance: number, file: number, start: number, requested: number, most: number) => {
        const { history } = this.options;
        // `start` matters just for the configuration file, where it is passed on to the images.
        const data = this.contents(instance, file, start);
        if (!data) return accessDenied();
        // A start equal to the length is allowed and gives zero octets with endOfFile set, so an
        // empty file can be read from 0.
        if (start < 0 || start > data.length) {
            history.Record(instance, 'AtomicReadFile', `file ${file} from ${start}`, pastTheEnd(data.length));
            return invalidStart();
        }
        // The smaller of both limits counts, and a negative one becomes 0. With 1000 octets, start
        // 900, 480 requested and at most 400, subarray stops at the end and gives 100; 900 + 100
        // reaches 1000, so endOfFile is true.
        const fileData = Buffer.from(data.subarray(start, start + Math.max(0, Math.min(requested, most))));
        const detail = `file ${file}: ${octets(fileData.length)} from ${start}`;
        // A long file is read in many pieces, so just the piece at 0 gets a full record. Those of
        // the configuration file are all minor, as OnPrepareBackup has already recorded the
        // backup.
        if (start === 0 && file !== CONFIGURATION_FILE_INSTANCE) history.Record(instance, 'AtomicReadFile', detail);
        else history.RecordMinor([instance], 'AtomicReadFile', detail);
        return { success: true, fileData, endOfFile: start + fileData.length >= data.length };
    };

    private readonly WriteFile = (instance: number, file: number, start: number, data: Uint8Array) => {
        if (file === CONFIGURATION_FILE_INSTANCE) return this.writeImage(instance, start, data);
        const entry = this.fileObject(instance, file);
        const before = contentsOf(entry);
        // Covers a missing object as well as one without content.
        if (!entry || !before) return accessDenied();
        const { history } = this.options;
        const detail = `file ${file}: ${octets(data.length)} at ${start === APPEND ? 'the end' : start}`;
        // Resolved before the range check, which then refuses the other negative starts. Appending
        // to 200 octets gives 200.
        const at = start === APPEND ? before.length : start;
        if (structureOf(entry)?.readOnly) {
            history.Record(instance, 'AtomicWriteFile', detail, 'the file is read-only');
            return accessDenied();
        }
        if (at < 0 || at > before.length) {
            history.Record(instance, 'AtomicWriteFile', detail, pastTheEnd(before.length));
            return invalidStart();
        }
        // Checked against the end of this write, before anything is stored, so a refused write
        // leaves the old contents whole.
        if (at + data.length > MAX_FILE_BYTES) {
            history.Record(instance, 'AtomicWriteFile', detail, `a virtual file holds at most ${MAX_FILE_BYTES} octets`);
            return accessDenied();
        }
        this.store(instance, entry, overlaid(before, at, data));
        if (at === 0) history.Record(instance, 'AtomicWriteFile', detail);
        else history.RecordMinor([instance], 'AtomicWriteFile', detail);
        // Answers the real position, also for an append, where the request held -1.
        return { success: true, ackFileStart: at };
    };

    private writeImage(instance: number, start: number, data: Uint8Array) {
        const { history, images, deviceForInstance } = this.options;
        if (!deviceForInstance(instance)) return accessDenied();
        const detail = `configuration file: ${octets(data.length)} at ${start === APPEND ? 'the end' : start}`;
        // Undefined unless a restore has begun for this instance. An image that is still empty is
        // a Buffer and passes the check below.
        const before = images.restored(instance);
        if (!before) {
            history.Record(instance, 'AtomicWriteFile', detail, 'the configuration file is written only during a restore');
            return accessDenied();
        }
        const at = start === APPEND ? before.length : start;
        if (at < 0 || at > before.length) return invalidStart();
        if (at + data.length > MAX_CONFIGURATION_FILE_BYTES) {
            const most = `a restore image holds at most ${MAX_CONFIGURATION_FILE_BYTES} octets`;
            history.Record(instance, 'AtomicWriteFile', detail, most);
            return accessDenied();
        }
        // Changes the image alone; the device keeps its objects until OnCompleteRestore.
        images.replace(instance, overlaid(before, at, data));
        return { success: true, ackFileStart: at };
    }

    private readonly OnPrepareBackup = (instance: number): boolean => {
        const { history, images, deviceForInstance } = this.options;
        const device = deviceForInstance(instance);
        if (!device) return false;
        // Answers the size of the image in octets, or a text with the reason why no backup can
        // begin. The type tells the two apart, so a size of 0 would still count as begun.
        const begun = images.beginBackup(instance, device);
        if (typeof begun === 'string') history.Record(instance, 'Backup', 'not started', begun);
        else
            history.Record(
                instance,
                'Backup',
                `started: configuration file ${CONFIGURATION_FILE_INSTANCE} holds ${begun} octets`,
            );
        return typeof begun === 'number';
    };

    private readonly OnCompleteBackup = (instance: number): boolean => {
        this.options.images.end(instance);
        this.options.history.Record(instance, 'Backup', 'ended');
        return true;
    };

    private readonly OnPrepareRestore = (instance: number): boolean => {
        const { history, images, deviceForInstance } = this.options;
        // Checked before beginRestore, so no image is opened for an instance without a running
        // virtual device.
        if (!deviceForInstance(instance)) return false;
        images.beginRestore(instance);
        history.Record(instance, 'Restore', `started: write the configuration file ${CONFIGURATION_FILE_INSTANCE}`);
        return true;
    };

    private readonly OnCompleteRestore = (instance: number, wasAborted: boolean): boolean => {
        const { history, images } = this.options;
        // Called before the abort is looked at, so the image is given up on both paths. Its octets
        // are used just when the restore wasn't aborted.
        const data = images.end(instance);
        if (wasAborted) {
            history.Record(instance, 'Restore', 'aborted; nothing changed');
            return true;
        }
        const problem = this.restore(instance, data);
        if (problem) history.Record(instance, 'Restore', 'ended', `${problem}; nothing changed`);
        else history.Record(instance, 'Restore', "ended: the device's objects are the restored ones");
        // False tells the stack that the restored objects were not taken over. An abort has
        // already answered true above, since ending without changes is what was asked for.
        return problem === undefined;
    };

    /**
     * Brings three kinds of failure into one text: an image that can't be parsed, a refusal by
     * restoreDevice and an exception. Undefined means success.
     */
    private restore(instance: number, data: Buffer): string | undefined {
        const image = ObjectsOfImage(data);
        if (!image) return "the configuration file isn't a virtual device backup";
        try {
            return this.options.restoreDevice(instance, image.objects);
        } catch (error) {
            log.error(`Restoring virtual device ${instance} threw: ${traceOf(error)}`);
            return `the restore failed: ${messageOf(error)}`;
        }
    }

    private fileObject(instance: number, file: number): ObjectEntry | undefined {
        const { deviceForInstance, certificateFile } = this.options;
        // The device's own File comes first; certificateFile is asked when there is no such device
        // or it has no File of that number.
        return deviceForInstance(instance)?.objects.file?.[file] ?? certificateFile(instance, file);
    }

    private contents(instance: number, file: number, start?: number): Buffer | undefined {
        const device = this.options.deviceForInstance(instance);
        // Without a virtual device of that instance, the configuration file's number is looked up
        // like any other file.
        if (!device || file !== CONFIGURATION_FILE_INSTANCE) return contentsOf(this.fileObject(instance, file));
        return this.options.images.contents(instance, device, start);
    }

    private emptyImage(instance: number): boolean {
        // Compared with undefined, because an image that is already empty may be emptied again.
        const isRestoring = this.options.images.restored(instance) !== undefined;
        if (isRestoring) this.options.images.replace(instance, Buffer.alloc(0));
        return isRestoring;
    }

    private emptyFile(instance: number, file: number): boolean {
        const entry = this.fileObject(instance, file);
        // An already empty file passes, since its Buffer is truthy, and is stored again with a new
        // modification date.
        if (!entry || !contentsOf(entry) || structureOf(entry)?.readOnly) return false;
        this.store(instance, entry, Buffer.alloc(0));
        return true;
    }

    /**
     * Both WriteFile and emptyFile end here, so contents, date and archive flag change together.
     * The entry is changed in place, and callers must have found content in it first: the `!`
     * relies on its Structure being there.
     */
    private store(instance: number, entry: ObjectEntry, data: Buffer): void {
        structureOf(entry)!.content = data.toString('base64');
        entry['modification-date'] = LocalClock(new Date(this.options.clock.now()));
        entry.archive = false; // clause 12.13.9
        const device = this.options.deviceForInstance(instance);
        if (device) this.options.markObjectsChanged(device.id); // the samples are never saved
    }
}
