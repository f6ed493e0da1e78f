/*
 * Serves reads and writes of file objects by passing them to the system's ReadFile and WriteFile
 * callbacks; no file content is kept here. Each request passes the same gates in the same order:
 * the object must be a file with a hosted file behind it, the access must be by stream, and the
 * callback must be registered. What a callback returns is treated as untyped and tested before
 * use. Only a successful access is noted for backup and restore.
 */
import { confirmedServices } from '../../Messages/Services';
import { FILE, isWhole, requireObject, type HostedDevice, type HostedFile, type HostedObject } from '../Model/Device';
import { errorCodes, notSupported, Refusal } from '../Model/Refusal';
import type { ObjectIdentifier } from '../../Codec/Primitives';
import { noteFileAccess } from '../Objects/BackupAndRestore';
import { confirmed, type ConfirmedService } from './Service';

const { atomicReadFile, atomicWriteFile } = confirmedServices;

/** Everything of an AtomicReadFile-ACK but its octets. */
const READ_OVERHEAD = 12;

/**
 * Only requireFile makes this type, by a cast that its own checks justify. Other code should get
 * its file objects from there.
 */
type FileObject = HostedObject & { readonly file: HostedFile };

function requireFile(device: HostedDevice, identifier: ObjectIdentifier): FileObject {
    const object = requireObject(device, identifier);
    // The type is tested before the file, so an object of another type is told apart from a file
    // object that has no file to serve.
    if (object.identifier.type !== FILE) throw new Refusal(errorCodes.inconsistentObjectType);
    if (!object.file) throw new Refusal(errorCodes.fileAccessDenied);
    return object as FileObject;
}

/** The system serves files as streams alone. */
function requireStream<T extends object>(method: { streamAccess: T } | { recordAccess: object }, { file }: FileObject): T {
    // Both sides must agree: a request by records is refused whatever the file is, and a request
    // by stream is refused when the file isn't one.
    if (!('streamAccess' in method) || !file.isStream) throw new Refusal(errorCodes.invalidFileAccessMethod);
    return method.streamAccess;
}

function refusalOf(result: { errorCode?: unknown }): Refusal {
    // The callback's code goes into the refusal only if it passes as a whole number within 16
    // bits; a missing or malformed one becomes the general code.
    return new Refusal(isWhole(result.errorCode, 0xffff) ? result.errorCode : errorCodes.other);
}

export const fileServices: ConfirmedService[] = [
    confirmed(atomicReadFile, 6, ({ fileIdentifier, accessMethod }, { device, room }, hosting) => {
        const { callbacks } = hosting;
        const object = requireFile(device, fileIdentifier);
        const { fileStartPosition, requestedOctetCount } = requireStream(accessMethod, object);
        if (!callbacks.has('ReadFile')) throw notSupported();
        // With room for 480 octets, 468 are left for file data. The floor of 0 keeps a very small
        // room from giving a negative count.
        const most = Math.max(0, room - READ_OVERHEAD);
        const { instance } = object.identifier;
        // A callback that returns nothing yields an empty object, which then fails the success
        // test below instead of causing a TypeError.
        const result = (callbacks.call('ReadFile', device.instance, instance, fileStartPosition, requestedOctetCount, most) ??
            {}) as {
            success?: unknown;
            fileData?: unknown;
            endOfFile?: unknown;
            errorCode?: unknown;
        };
        // Success without a Uint8Array is refused too, since there would be nothing to send.
        if (result.success !== true || !(result.fileData instanceof Uint8Array)) throw refusalOf(result);
        noteFileAccess(object, hosting);
        // What the reply can't carry is left for the next request, so it isn't the end.
        const fileData = result.fileData.subarray(0, Math.min(most, requestedOctetCount));
        // If 468 octets fit and the callback returned 600 with endOfFile set, 468 go out and
        // endOfFile is false. The peer then asks again from its start position plus 468.
        return {
            endOfFile: result.endOfFile === true && fileData.length === result.fileData.length,
            accessMethod: { streamAccess: { fileStartPosition, fileData } },
        };
    }),

    confirmed(atomicWriteFile, 7, ({ fileIdentifier, accessMethod }, { device }, hosting) => {
        const { callbacks, transport } = hosting;
        const object = requireFile(device, fileIdentifier);
        const { fileStartPosition, fileData } = requireStream(accessMethod, object);
        if (!callbacks.has('WriteFile')) throw notSupported();
        const { instance } = object.identifier;
        // Buffer.from copies the octets, so a callback that alters its buffer leaves the decoded
        // request as it was.
        const result = (callbacks.call('WriteFile', device.instance, instance, fileStartPosition, Buffer.from(fileData)) ??
            {}) as {
            success?: unknown;
            ackFileStart?: unknown;
            errorCode?: unknown;
        };
        if (result.success !== true) throw refusalOf(result);
        noteFileAccess(object, hosting);
        // Set only after the callback's success, so a refused write leaves the modification time
        // alone.
        object.file.modified = transport.now();
        return { fileStartPosition: isWhole(result.ackFileStart, 2 ** 31 - 1) ? result.ackFileStart : 0 };
    }),
];
