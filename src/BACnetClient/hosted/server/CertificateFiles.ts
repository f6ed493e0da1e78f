/*
 * Provides four File objects with sample certificates and a signing request, and ties them to a
 * BACnet/SC network port. `EnsureSimulatedBACnetSCFileObjectMetadata` writes their properties and
 * contents into an object table, and `BindCertificateFiles` adds the same instances to the stack
 * and names them to the port. Both work from one list, so the instances and the write permission
 * agree in the table and in the stack. An owner marker in each entry tells these files from the
 * user's own.
 */
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { BACNET_SC_SIMULATED_FILE_MARKER } from '../../config/ConfigurationFile';
import type { BACnetStack } from '../../contracts';
import type { ObjectDatabase, ObjectEntry } from '../objects/ObjectDatabase';
import { log } from './ServerLog';

/** The File objects that the BACnet/SC port names as its certificates: samples, which nothing is secured with. */

const STREAM_ACCESS = 1;
/**
 * Besides starting the names, this prefix identifies entries that have no owner marker, so
 * changing it affects which existing files are accepted as ours.
 */
const NAME_START = 'Simulated BACnet/SC ';

const BACNET_SC_OPERATIONAL_CERTIFICATE_DATA = `-----BEGIN CERTIFICATE-----
MIIBTzCB9QIUBcpH7onTdZ4kF4F6+oZb1YCCovYwCgYIKoZIzj0EAwIwKTEPMA0G
A1UECgwGU2FtcGxlMRYwFAYDVQQDDA1TYW1wbGUgaXNzdWVyMCAXDTI2MTIyNjIx
MjcxOVoYDzIxMjYxMjAyMjEyNzE5WjApMQ8wDQYDVQQKDAZTYW1wbGUxFjAUBgNV
BAMMDVNhbXBsZSBkZXZpY2UwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAAR3Isbo
KR8vjzFwEq2ww/HPhWzQKF/3HkaSwNQbhaMa1BDolVYXnIJFKGUUsG6ppc7Bgvf4
iEPiNUGo1/Pe5S9sMAoGCCqGSM49BAMCA0kAMEYCIQCysy5gdUCoLmDoer51HVBs
MYLscrBdMi1vFkN0NPnm/QIhAIMS0UgLlLAbRKHLGIZ1IPydNc55UQ6d8m5o6cVU
YFuG
-----END CERTIFICATE-----
`;
const BACNET_SC_ISSUER_CERTIFICATE_DATA = `-----BEGIN CERTIFICATE-----
MIIBqTCCAU+gAwIBAgIUGeQ8GFxZapns38QsR7elgSyq4LgwCgYIKoZIzj0EAwIw
KTEPMA0GA1UECgwGU2FtcGxlMRYwFAYDVQQDDA1TYW1wbGUgaXNzdWVyMCAXDTI2
MTIyNjIxMjcxOVoYDzIxMjYxMjAyMjEyNzE5WjApMQ8wDQYDVQQKDAZTYW1wbGUx
FjAUBgNVBAMMDVNhbXBsZSBpc3N1ZXIwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNC
AASKrWvH/Yr1LSSfbL1sI3FVFpH5ROQL3dfIqlGHUIa2iBblf8r507IYBj67bG9Q
aa4Dl6wo4HxvJ4v/3bhIQtvto1MwUTAdBgNVHQ4EFgQUvcMybGJ4YI41ysF2KM+D
y4koa2MwHwYDVR0jBBgwFoAUvcMybGJ4YI41ysF2KM+Dy4koa2MwDwYDVR0TAQH/
BAUwAwEB/zAKBggqhkjOPQQDAgNIADBFAiBsXmxhuqqG+E9rNnbOoNDYrNEN5HOR
L3qN0twruo6yDAIhAKvFukrN6U4EaIoPNCO1OEaVX3him4O3W57E5IKHzfo/
-----END CERTIFICATE-----
`;
const BACNET_SC_CERTIFICATE_SIGNING_REQUEST_DATA = `-----BEGIN CERTIFICATE REQUEST-----
MIHjMIGLAgEAMCkxDzANBgNVBAoMBlNhbXBsZTEWMBQGA1UEAwwNU2FtcGxlIGRl
dmljZTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABHcixugpHy+PMXASrbDD8c+F
bNAoX/ceRpLA1BuFoxrUEOiVVhecgkUoZRSwbqmlzsGC9/iIQ+I1QajX897lL2yg
ADAKBggqhkjOPQQDAgNHADBEAiBcnn8oTYYliwnoY/N7bHNa2y5DDQse4WzFiQJp
Xi1/4QIgZE90+5aoW1lPgQ+xW0sY/0/5HMaCiulhuOXhQPYarRE=
-----END CERTIFICATE REQUEST-----
`;

/**
 * The order matters, as the roles are taken from it by position below. Both issuer files hold the
 * same certificate, and only the signing request isn't read-only.
 */
const files = [
    {
        instance: 4_194_201,
        name: 'Operational Certificate',
        description: 'Operational certificate file for the simulated BACnet/SC network port',
        fileType: 'application/x-pem-file',
        content: BACNET_SC_OPERATIONAL_CERTIFICATE_DATA,
        readOnly: true,
    },
    {
        instance: 4_194_202,
        name: 'Issuer Certificate 1',
        description: 'Primary issuer certificate file for the simulated BACnet/SC network port',
        fileType: 'application/x-pem-file',
        content: BACNET_SC_ISSUER_CERTIFICATE_DATA,
        readOnly: true,
    },
    {
        instance: 4_194_203,
        name: 'Issuer Certificate 2',
        description: 'Secondary issuer certificate file for the simulated BACnet/SC network port',
        fileType: 'application/x-pem-file',
        content: BACNET_SC_ISSUER_CERTIFICATE_DATA,
        readOnly: true,
    },
    {
        instance: 4_194_204,
        name: 'Certificate Signing Request',
        description: 'Certificate signing request file for the simulated BACnet/SC network port',
        fileType: 'application/pkcs10',
        content: BACNET_SC_CERTIFICATE_SIGNING_REQUEST_DATA,
        readOnly: false,
    },
];
/**
 * Swapping two entries of the list would swap their roles without a type error, because the cast
 * only promises four numbers.
 */
const [operational, issuer1, issuer2, signingRequest] = files.map(({ instance }) => instance) as [number, number, number, number];

/**
 * A missing entry gives false, so callers can pass a table lookup as it is.
 */
export const IsSimulatedBACnetSCFileEntry = (entry: ObjectEntry | undefined): boolean =>
    entry?.BrindorOptions?.Owner === BACNET_SC_SIMULATED_FILE_MARKER;

/** Their contents are fresh after each call. False when another File object of the user's has the place of one. */
export function EnsureSimulatedBACnetSCFileObjectMetadata(database: ObjectDatabase): boolean {
    // A database without File objects gets an empty table first, which stays even if the function
    // then refuses.
    const table = (database.file ??= {});
    // An entry counts as the user's when it has neither the marker nor a name with our prefix. A
    // file at 4194202 called Notes blocks the call, while one called Simulated BACnet/SC Issuer
    // Certificate 1 is taken over and gets the marker.
    const isTaken = (entry: ObjectEntry | undefined) =>
        entry && !IsSimulatedBACnetSCFileEntry(entry) && !String(entry['object-name'] ?? '').startsWith(NAME_START);
    // All four places are checked before the first one is written, so a refusal leaves the
    // existing entries as they were.
    const taken = files.find(({ instance }) => isTaken(table[instance]));
    if (taken) {
        log.error(
            `Refusing to overwrite existing file object with simulated BACnet/SC certificate file metadata. instance: ${taken.instance}`,
        );
        return false;
    }
    for (const { instance, name, description, fileType, content, readOnly } of files) {
        // Existing properties and options that aren't named here survive, since the old entry is
        // spread first. Name, description, file type, owner and structure are overwritten each
        // time. The content is kept as base64, so the table holds plain text.
        table[instance] = {
            ...table[instance],
            'object-name': NAME_START + name,
            description,
            'file-type': fileType,
            BrindorOptions: {
                ...table[instance]?.BrindorOptions,
                Owner: BACNET_SC_SIMULATED_FILE_MARKER,
                Structure: { readOnly, content: Buffer.from(content).toString('base64') },
            },
        };
    }
    return true;
}

/** Files that are in the stack already stay, and are named by the port again. */
export function BindCertificateFiles(stack: BACnetStack, device: number, port: number): boolean {
    for (const { instance, readOnly } of files) {
        // The answer isn't looked at, so a file that the stack has from an earlier connect doesn't
        // stop the loop. `!readOnly` is true for the signing request alone, which is the file that
        // a peer may overwrite.
        stack.AddFileObject(device, instance, !readOnly, false, STREAM_ACCESS);
        stack.SetPropertyEnabled(device, OBJECT_TYPE.FILE, instance, PROPERTY.DESCRIPTION, true);
    }
    // The two issuer instances go over as a block of 32-bit numbers in the byte order of the
    // machine: 8 octets in all. The closing 2 of the next call counts the instances, not the
    // octets.
    const issuers = Buffer.from(Uint32Array.of(issuer1, issuer2).buffer);
    const isBound = stack.SetBACnetSCCertificateFileObjects(device, port, true, operational, true, signingRequest, issuers, 2);
    // The binding is only pending until it is activated, so both calls must succeed. If the first
    // fails, the activation isn't tried.
    if (!isBound || !stack.ActivateNetworkPortPendingChanges(device, port)) {
        log.error('Failed to bind simulated BACnet/SC certificate file objects to the network port.');
        return false;
    }
    return true;
}
