/** What the main process finds in the BACnet/SC credentials that a user was given. No key is among it. */

export type BacnetScImportFormat =
    'cari' | 'yabe' | 'brindor-config' | 'brindor-package' | 'p12' | 'folder' | 'archive' | 'files';

/** Null where nothing can be said. */
export interface BacnetScImportChecks {
    chainsToIssuer: boolean | null;
    csrMatches: boolean | null;
    keyMatches: boolean | null;
    keyEncrypted: boolean | null;
    sanInstance: number | null;
    expired: boolean;
}

export interface BacnetScImportIssuer {
    name: string;
    pem: string;
    subject: string;
    fingerprint: string;
}

/** An identity that the user can choose: a certificate with its key, or a PKCS#12 file. */
export interface BacnetScImportDevice {
    id: string;
    label: string;
    instance: number | null;
    port: string;
    subject: string;
    notAfter: string;
    certificate?: { name: string; pem: string };
    key?: { name: string; encrypted: boolean };
    p12?: { name: string };
    csr?: { name: string };
    checks: BacnetScImportChecks;
    problems: string[];
    /** The key comes from a request made on this computer. */
    pendingRequest?: { folder: string; createdAt: string };
}

export interface BacnetScImportCandidate<Device = BacnetScImportDevice> {
    format: BacnetScImportFormat;
    /** Empty for files chosen one by one. */
    sourcePath: string;
    primaryHub: string;
    secondaryHub: string;
    validateHubCertificate: boolean;
    issuers: BacnetScImportIssuer[];
    devices: Device[];
    defaultDeviceId: string;
    problems: string[];
    notes: string[];
}

/** As a page gets it: by the id a save finds the keys, which stay in the main process. */
export type BacnetScImportFindings = BacnetScImportCandidate & { id: string };

export interface BacnetScImportChoice {
    candidateId: string;
    deviceId: string;
    name: string;
    primaryHub: string;
    secondaryHub: string;
    validateHubCertificate: boolean;
}

/** A certificate request whose key is kept on this computer. */
export interface PendingCertificateRequest {
    folder: string;
    instance: number;
    portId: string;
    name: string;
    /** ISO 8601, UTC. */
    createdAt: string;
    zipFileName: string;
    csrPem: string;
    keyFile: string;
    /** SHA-256 of the public key. */
    publicKeyFingerprint: string;
    /** Once its certificate was imported. */
    imported?: { importedAt: string; configFilePath: string; notAfter: string };
}

export interface CertificateRequestFile {
    request: PendingCertificateRequest;
    zipHex: string;
}
