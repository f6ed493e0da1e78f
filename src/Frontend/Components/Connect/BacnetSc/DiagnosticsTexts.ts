/** What the BACnet/SC page says of the certificates, and the report that is copied for support. */
import type { BacnetScCertificateSummary, BacnetScStep } from '../../../../Common/Records/BacnetSc';
import type { BACnetSCSettings } from '../../../../Common/Settings';
import type { Tone } from '../../../../PageCommon/Kit';
import { Plural } from '../../../Common/Wording/Words';
import type { NetworkDiagnosticRecord, NetworkStateRecord } from '../../../stores/NetworkState';

const DAY_MS = 86_400_000;
/**
 * The records come oldest first and are cut from the end, so the newest stay: of 100, the report
 * holds the 61st to the 100th.
 */
const REPORTED_DIAGNOSTICS = 40;

const NOT_CONNECTED = 'Brindor is not currently connected to the BACnet/SC network.';
/**
 * Keys are in lower case, because `DescribeState` lowers the state before it looks here.
 * 'disconnected' has no entry and gets the fallback there.
 */
const STATES: Record<string, { tone?: Tone; label: string; detail: string }> = {
    connected: {
        tone: 'success',
        label: 'Connected',
        detail: 'Brindor is currently connected to the BACnet/SC network.',
    },
    connecting: { tone: 'info', label: 'Connecting', detail: 'Brindor is trying to connect to the BACnet/SC network.' },
    disconnecting: {
        tone: 'info',
        label: 'Disconnecting',
        detail: 'Brindor is gracefully disconnecting from the BACnet/SC network.',
    },
    failed: { tone: 'danger', label: 'Connection failed', detail: NOT_CONNECTED },
};

/** Where the connection stands. A failure is told by the step on which it stopped, while the steps are known. */
export function DescribeState(record: NetworkStateRecord | null, steps: readonly BacnetScStep[]) {
    // No record, an empty state and an unknown one all count as disconnected, without a tone.
    const state = STATES[record?.state.toLowerCase() ?? ''] ?? { label: 'Disconnected', detail: NOT_CONNECTED };
    // A connection can be up and still carry an error. The label stays 'Connected', but the tone
    // and the detail tell of the error.
    if (record?.state === 'connected' && record.error)
        return { ...state, tone: 'warning' as const, detail: record.error.message };
    if (record?.state !== 'failed') return state;
    // Steps are searched in the order given, so the first failed one is told.
    const failed = steps.find(({ status }) => status === 'failed');
    // An empty detail counts as none: the step's text comes first, then the record's error, then
    // the general sentence.
    return { ...state, detail: failed?.detail || record.error?.message || state.detail };
}

/** One sentence, or ''. */
export function CertificateVerdict(summary: BacnetScCertificateSummary | undefined): string {
    // Without a summary every value is undefined, so the check below returns ''. The configured CA
    // is passed over because it is what the others are compared with, and a result that isn't a
    // boolean means that there is nothing to tell yet.
    const { role, error, issuedByTrustedCa, issuer = '', trustedCaName } = summary ?? {};
    if (error || role === 'configuredCa' || typeof issuedByTrustedCa !== 'boolean') return '';
    // Takes the common name up to the next comma: 'CN=Plant CA, O=Site' gives 'Plant CA'. Without
    // one, the whole issuer text is shown.
    const issuerName = /CN=([^,]*)/.exec(issuer)?.[1]?.trim() || issuer;
    const trusted = trustedCaName || 'your CA';
    // Any role other than the hub's that gets this far is worded as the user's own certificate.
    if (role === 'hubPresented')
        return issuedByTrustedCa
            ? `✓ The hub's certificate was issued by your CA (${trusted}).`
            : `✗ The hub's certificate was issued by '${issuerName}', but your package trusts '${trusted}'. Unless '${issuerName}' is a proxy or a firewall on the way, the hub will probably reject yours too. Ask the hub's owner for their CA certificate, or get a package from the same CA as the hub.`;
    return issuedByTrustedCa
        ? `✓ Your certificate was issued by your CA (${trusted}).`
        : `✗ Your certificate was issued by '${issuerName}', not by your trusted CA '${trusted}'. A hub that trusts '${trusted}' won't accept it.`;
}

/**
 * Counts whole days, rounded down: 36 hours ahead give 1, 12 hours ahead give 0 and read 'Expires
 * today', and one hour past gives -1, told as one day ago. `now` can be passed in for a fixed
 * clock.
 */
export function ExpiryLabel(validTo: string, now = Date.now()): string {
    const days = Math.floor((Date.parse(validTo) - now) / DAY_MS);
    // A date that can't be parsed must be caught here, as NaN fails both comparisons below and
    // would end up as a count of days.
    if (Number.isNaN(days)) return 'valid';
    if (days === 0) return 'Expires today';
    return days < 0 ? `Expired ${Plural(-days, 'day')} ago` : `Expires in ${Plural(days, 'day')}`;
}

/** One sentence, or ''. A hub that shows the very certificate which it is checked by is trusted, CA or not. */
export function TrustAnchorWarning(certificates: readonly BacnetScCertificateSummary[]): string {
    // An entry that has an error is passed over, so it leads to no warning here.
    const ca = certificates.find(({ role, error }) => role === 'configuredCa' && !error);
    const hub = certificates.find(({ role }) => role === 'hubPresented');
    // When the hub's certificate is absent or its result unknown, the warning is given too; only a
    // confirmed match holds it back. This check comes before the expiry, so a file with both
    // troubles gets just this sentence.
    if (ca && !ca.isCertificateAuthority && !hub?.issuedByTrustedCa)
        return 'The trusted CA file is not a CA certificate, so nothing can chain to it. It should be the CA that signed the certificate the hub presents.';
    return ca?.expired ? 'The trusted CA certificate has expired.' : '';
}

/**
 * An error takes the place of all other facts, since those are printed without a check for missing
 * values. The alternative name gets a line only when there is one.
 */
function certificateLines(summary: BacnetScCertificateSummary): string[] {
    const { roleLabel, error, subject, issuer, validFrom, validTo, expired, notYetValid, subjectAltName } = summary;
    // Expired wins should both be set.
    const flag = expired ? '  (EXPIRED)' : notYetValid ? '  (NOT YET VALID)' : '';
    const facts = error
        ? [`error: ${error}`]
        : [
              `subject: ${subject}`,
              `issuer:  ${issuer}`,
              `valid:   ${validFrom} to ${validTo}${flag}`,
              `is CA:   ${summary.isCertificateAuthority}`,
              ...(subjectAltName ? [`SAN:     ${subjectAltName}`] : []),
          ];
    return [`  ${roleLabel}`, ...facts.map(fact => `    ${fact}`)];
}

export interface Reported {
    settings: Readonly<BACnetSCSettings>;
    /**
     * When this is empty, the report names the primary hub of the settings.
     */
    hubUri: string;
    steps: readonly BacnetScStep[];
    certificates: readonly BacnetScCertificateSummary[];
    /** Oldest first. */
    diagnostics: readonly NetworkDiagnosticRecord[];
}

/** Plain text, without a password. */
export function BuildDiagnosticsReport({ settings, hubUri, steps, certificates, diagnostics }: Reported): string {
    // Puts one line in place of an empty list, so that the reader can tell 'nothing recorded' from
    // a section that was lost.
    const or = <T>(lines: T[], otherwise: T) => (lines.length > 0 ? lines : [otherwise]);
    // Settings are named one by one and not dumped as a whole, so a new setting stays out of the
    // copied text until a line is written for it. The empty strings become the blank lines between
    // sections.
    return [
        'Quorvane BACnet Brindor — BACnet/SC diagnostics',
        `Generated: ${new Date().toISOString()}`,
        `Hub URI: ${hubUri || settings.primaryHub || '(not set)'}`,
        `Validate hub certificate: ${settings.validateHubCertificate}`,
        `Network adapter: ${settings.adapter || '(auto)'}`,
        `Device UUID: ${settings.deviceUuid || '(not set)'}`,
        '',
        'Connection steps',
        ...or(
            steps.map(
                ({ label, status, detail }, index) =>
                    `  ${index + 1}. ${label.padEnd(22)} ${status.toUpperCase()}${detail ? ` — ${detail}` : ''}`,
            ),
            '  (no connection attempt recorded)',
        ),
        '',
        'Certificates',
        ...or(certificates.flatMap(certificateLines), '  (none read yet)'),
        '',
        'Recent diagnostics',
        ...diagnostics
            .slice(-REPORTED_DIAGNOSTICS)
            .map(({ timestamp, status, message }) => `  [${timestamp}] ${status.toUpperCase()} ${message}`),
    ].join('\n');
}
