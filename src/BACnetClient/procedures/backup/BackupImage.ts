/*
 * Converts a backup held in memory to JSON text, and checks parsed JSON on its way back to a
 * backup. BackupImageText derives access, size and checksum from the content of each file;
 * ValidateBackupImage decodes the base64 and computes size and checksum again, so both directions
 * rest on HashFileContent and have to change together. The shape of the content carries the access
 * method: an array of buffers is record access, a single buffer is stream access. A check that
 * fails ends in Stop, so the caller gets a whole image or none.
 */
import { createHash } from 'node:crypto';
import { IsUnsignedIntegerInRange, MAX_BACNET_OBJECT_INSTANCE, MAX_UINT16, QuotedValue } from '../../../Common/taskParameters';
import { isRecord } from '../../../Common/Unknown';
import type { FileContent } from '../files/FileReader';
import { AccessOf, SizeOf } from '../files/FileReader';
import { Stop } from '../Procedure';

/** The file that a backup is kept in: one JSON document, with each configuration file in base64 and under a checksum. */

export const BACKUP_IMAGE_FORMAT = 'quorvane-bacnet-brindor-backup';
export const BACKUP_IMAGE_VERSION = 1;

/** Null where the device gave no value. */
export interface DeviceIdentity {
    deviceInstance: number;
    vendorIdentifier: number | null;
    modelName: string | null;
    firmwareRevision: string | null;
    applicationSoftwareVersion: string | null;
    objectName: string | null;
}

export interface BackupFile {
    fileInstance: number;
    objectName: string | null;
    content: FileContent;
}

export interface BackupImage {
    device: DeviceIdentity;
    /** In the order of the device's Configuration_Files, which is the order of a restore. */
    files: BackupFile[];
}

/** Each record counts with its length before it, so that moved boundaries show. */
export function HashFileContent(content: FileContent): string {
    const hash = createHash('sha256');
    if (!Array.isArray(content)) return hash.update(content).digest('hex');
    const length = Buffer.alloc(4);
    for (const record of content) {
        // One buffer serves all lengths, since update takes its bytes in before the next record
        // overwrites them. Records "a" and "bc" are hashed as 00000001 a 00000002 bc, while "ab"
        // and "c" give 00000002 ab 00000001 c.
        length.writeUInt32BE(record.length);
        hash.update(length).update(record);
    }
    return hash.digest('hex');
}

const toBase64 = (octets: Buffer) => octets.toString('base64');
/**
 * Buffer.from skips characters that aren't base64 instead of throwing, so damaged text shows only
 * in the checksum.
 */
const fromBase64 = (text: string) => Buffer.from(text, 'base64');
/**
 * TypeScript infers a type guard from this typeof test, and contentOf needs it to narrow data; a
 * declared boolean result would lose that.
 */
const isText = (value: unknown) => typeof value === 'string';
const isUnsigned = (value: unknown, max: number): value is number =>
    typeof value === 'number' && IsUnsignedIntegerInRange(value, max);

export function BackupImageText({ device, files }: BackupImage, createdAt: string): string {
    const entries = files.map(({ fileInstance, objectName, content }) => ({
        fileInstance,
        objectName,
        access: AccessOf(content),
        size: SizeOf(content),
        sha256: HashFileContent(content),
        ...(Array.isArray(content) ? { records: content.map(toBase64) } : { data: toBase64(content) }),
    }));
    return JSON.stringify(
        { format: BACKUP_IMAGE_FORMAT, version: BACKUP_IMAGE_VERSION, createdAt, device, files: entries },
        null,
        2,
    );
}

/**
 * Gives undefined when the access method and the field that should go with it don't match. An
 * empty records list passes, as a record file without records.
 */
function contentOf({ access, data, records }: Record<string, unknown>): FileContent | undefined {
    if (access === 'stream' && isText(data)) return fromBase64(data);
    return access === 'record' && Array.isArray(records) && records.every(isText) ? records.map(fromBase64) : undefined;
}

function validFile(entry: unknown, index: number): BackupFile {
    if (!isRecord(entry) || !isUnsigned(entry.fileInstance, MAX_BACNET_OBJECT_INSTANCE))
        Stop(`File ${index + 1} has no valid File object instance.`);
    const { fileInstance, objectName, sha256, size } = entry;
    const label = `File ${index + 1} (File ${fileInstance})`;
    const content = contentOf(entry) ?? Stop(`${label} has no content for its access method.`);
    // A missing sha256 is undefined and equals no digest, so it stops here too.
    if (HashFileContent(content) !== sha256) Stop(`${label} doesn't match its checksum. The backup file is damaged.`);
    if (SizeOf(content) !== size)
        Stop(`${label} says it is ${QuotedValue(size)} octets but holds ${SizeOf(content)}. The backup file is damaged.`);
    return { fileInstance, objectName: isText(objectName) ? objectName : null, content };
}

function validDevice(device: Record<string, unknown>): DeviceIdentity {
    // A missing key counts like null, and CompareIdentity skips a field that is null on either
    // side.
    const { deviceInstance, vendorIdentifier = null } = device;
    if (vendorIdentifier !== null && !isUnsigned(vendorIdentifier, MAX_UINT16)) {
        Stop(`The backup file's vendor identifier isn't a number from 0 to ${MAX_UINT16}.`);
    }
    const text = (value: unknown = null) =>
        value === null || isText(value)
            ? value
            : Stop("The backup file's device name, model, firmware or software version isn't text.");
    return {
        deviceInstance: Number(deviceInstance),
        vendorIdentifier,
        modelName: text(device.modelName),
        firmwareRevision: text(device.firmwareRevision),
        applicationSoftwareVersion: text(device.applicationSoftwareVersion),
        objectName: text(device.objectName),
    };
}

/** Takes whatever the file's JSON holds, and stops at the first thing that is wrong with it. */
export function ValidateBackupImage(value: unknown): BackupImage {
    if (!isRecord(value) || value.format !== BACKUP_IMAGE_FORMAT) Stop("This isn't a BACnet Brindor backup file.");
    const { version, device, files } = value;
    // Compared strictly: the text "1" is refused as well as the number 2.
    if (version !== BACKUP_IMAGE_VERSION)
        Stop(`This backup file is version ${QuotedValue(version)}; this Brindor reads version ${BACKUP_IMAGE_VERSION}.`);
    if (!isRecord(device) || !Number.isInteger(device.deviceInstance) || !Array.isArray(files))
        Stop('The backup file is missing its device or file list.');
    return { files: files.map(validFile), device: validDevice(device) };
}
