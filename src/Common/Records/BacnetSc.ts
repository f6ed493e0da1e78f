/** What the client window tells the BACnet/SC page of a connect or a test, as it goes along. */

export type BacnetScStepStatus = 'pending' | 'active' | 'ok' | 'failed' | 'skipped';

export interface BacnetScStep<Key extends string = string> {
    key: Key;
    label: string;
    status: BacnetScStepStatus;
    detail: string;
    /** These two on a failed step. */
    remedy?: string;
    raw?: string;
    /** Of its last change; empty until then. */
    atIso: string;
}

export const BACNET_SC_CERTIFICATE_ROLE_LABELS = {
    configuredCa: 'Your trusted CA',
    deviceIdentity: 'Your certificate',
    hubPresented: "Hub's certificate",
} as const;
export type BacnetScCertificateRole = keyof typeof BACNET_SC_CERTIFICATE_ROLE_LABELS;

export interface BacnetScCertificateSummary {
    role: BacnetScCertificateRole;
    roleLabel: string;
    subject: string;
    issuer: string;
    subjectAltName: string;
    /** ISO 8601, UTC. */
    validFrom: string;
    validTo: string;
    serialNumber: string;
    isCertificateAuthority: boolean;
    isSelfSigned: boolean;
    expired: boolean;
    notYetValid: boolean;
    /** Why it can't be read; all else is then empty. */
    error: string;
    /** Null when that can't be said. */
    issuedByTrustedCa?: boolean | null;
    trustedCaName?: string;
}

interface Progress {
    steps: BacnetScStep[];
    certificates: BacnetScCertificateSummary[];
    primaryHub: string;
    timestamp: string;
}

/** Of a connect, after each change. */
export interface BacnetScLiveDiagnostics extends Progress {
    source?: never;
    reachedStep: string;
    lastError: string;
}

/** Of a test, once, at its end. */
export interface BacnetScTestDiagnostics extends Progress {
    source: 'test';
    ok: boolean;
    message: string;
    raw?: string;
    summary?: string;
    remedy?: string;
}

export type BacnetScDiagnostics = BacnetScLiveDiagnostics | BacnetScTestDiagnostics;

export interface RouteAdapter {
    name: string;
    address: string;
    netmask: string;
}

/** By which of the computer's adapters a hub will be reached. */
export interface BacnetScRoute {
    hubHost: string;
    hubIp: string;
    /** The hub is on this computer. */
    loopback: boolean;
    /** The settings bind no adapter. */
    automatic: boolean;
    uses: RouteAdapter | null;
    /** What the system chooses, whatever the settings bind. */
    route: RouteAdapter | null;
    hubSubnetAdapter: RouteAdapter | null;
    usesText: string;
    /** One sentence, or ''. */
    warning: string;
}
