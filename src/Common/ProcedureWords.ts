import { networkKeyDecoder } from './NetworkKey';
import type { AnyProgressMessage } from './Records/Procedures';
import type { ScCertificateProcedure, ScCertificateProgressMessage } from './Records/ScCertificates';
import { GLOBAL_BROADCAST_NETWORK } from './RequestEnvelope';
import type { TaskAction } from './TaskActions';

/** What goes on with a device after its request has been answered; each tells of itself as it goes. */
export type RunningProcedure = AnyProgressMessage | ScCertificateProgressMessage;

export const CERTIFICATE_WORK: Record<ScCertificateProcedure, string> = {
    addIssuer: 'Adding an issuer certificate',
    replaceOperational: 'Replacing the operational certificate',
    removeIssuer: 'Removing an issuer certificate',
};

/** The action that has begun it. */
export function StartOf(message: RunningProcedure): TaskAction {
    if ('procedure' in message) return 'bacnetClient:StartSCCertificateProcedure';
    if (message.mode === 'upload') return 'bacnetClient:StartFileUpload';
    return message.mode === 'download' ? 'bacnetClient:StartFileDownload' : 'bacnetClient:StartBackupRestoreProcedure';
}

/**
 * "Device 1234 at 192.168.1.10:47808", with the route where there is one. By a hub the connection is the same for all:
 * there a device's own address stands with it, or in place of an unknown instance.
 */
export function DeviceText(networkKey: string): string {
    const {
        deviceInstance,
        connectionString,
        destinationNetwork: network,
        destinationAddress,
    } = networkKeyDecoder.GetNetworkObject(networkKey);
    const address = destinationAddress || '';
    const route = network > 0 && network < GLOBAL_BROADCAST_NETWORK ? ` (network ${network}, address ${address})` : '';
    if (deviceInstance === false) return `${!route && address ? `${address} at ` : ''}${connectionString || ''}${route}`;
    return `Device ${deviceInstance} at ${connectionString || ''}${route || (address && ` (address ${address})`)}`;
}

export function CertifiedDevice({ networkKey }: ScCertificateProgressMessage): string {
    const instance = networkKeyDecoder.GetDeviceInstance(networkKey);
    return instance === false ? DeviceText(networkKey) : `device ${instance}`;
}

/** "The restore of device 7", to begin a sentence with. */
export function ProcedureSubject(message: RunningProcedure): string {
    if ('procedure' in message) return `${CERTIFICATE_WORK[message.procedure]} on ${CertifiedDevice(message)}`;
    const file = 'fileInstance' in message ? `File ${message.fileInstance} of ` : '';
    return `The ${message.mode} of ${file}device ${message.deviceInstance}`;
}
