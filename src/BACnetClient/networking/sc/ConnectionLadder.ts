import {
    BACNET_SC_STEP_ORDER,
    classifyBacnetScFailure,
    createBacnetScSteps,
    describeBacnetScFailure,
    type BacnetScFailureClassification,
    type BacnetScFailureContext,
    type BacnetScStep,
    type BacnetScStepKey,
} from '../../../Common/BacnetScConnectionSteps';
import { describeTrustAnchorProblem, ReadCertificates, summarizeCertificate } from '../../../Common/Host/BacnetScCertificates';
import { ParseHubHostPort } from '../../../Common/Host/BacnetScRoute';
import type { BacnetScCertificateSummary, BacnetScStepStatus } from '../../../Common/Records/BacnetSc';
import type { Credentials } from './Credentials';
import type { BacnetScRuntimeConfig } from './HubConfiguration';

/** Client authentication, and any purpose. */
const FOR_CLIENTS = ['1.3.6.1.5.5.7.3.2', '2.5.29.37.0'];

const orderOf = (key: BacnetScStepKey) => BACNET_SC_STEP_ORDER.indexOf(key);

/** How far a connect or a test has come, and the certificates that it has met. */
export class ConnectionLadder {
    steps = createBacnetScSteps();
    certificates: BacnetScCertificateSummary[] = [];
    reachedStep: BacnetScStepKey = 'ready';

    constructor(private readonly changed: () => void = () => undefined) {}

    reset(): void {
        this.steps = createBacnetScSteps();
        this.reachedStep = 'ready';
        this.changed();
    }

    /** Each dial begins at the second step, whatever the one before has left. */
    startDial(hubUri: string): void {
        const [ready = createBacnetScSteps()[0]!] = this.steps;
        this.steps = [ready, ...createBacnetScSteps().slice(1)];
        this.reachedStep = 'ready';
        this.setStep('resolve', 'active', hubUri);
    }

    setStep(key: BacnetScStepKey, status: BacnetScStepStatus, detail = ''): void {
        this.mark(key, status, detail);
        // A failure behind it is that of an earlier dial.
        const later = orderOf(key) + 1;
        if (this.hasFailed && status !== 'failed') this.steps.splice(later, Infinity, ...createBacnetScSteps().slice(later));
        if (status === 'ok' && orderOf(key) > orderOf(this.reachedStep)) this.reachedStep = key;
        this.changed();
    }

    /** All steps up to this one have been passed. */
    setStepsThrough(key: BacnetScStepKey, detail = ''): void {
        for (const step of this.steps.slice(0, orderOf(key))) if (step.status !== 'ok') this.mark(step.key, 'ok');
        this.setStep(key, 'ok', detail);
    }

    fail({ step, summary, remedy }: BacnetScFailureClassification, raw: string): void {
        // What comes before has worked, seen or not; what comes after was never tried.
        for (const { key, status } of this.steps) {
            if (orderOf(key) < orderOf(step) && status !== 'ok') this.mark(key, 'ok');
            if (orderOf(key) > orderOf(step) && status !== 'skipped') this.mark(key, 'skipped');
        }
        this.mark(step, 'failed', summary);
        Object.assign(this.steps[orderOf(step)]!, { remedy, raw });
        this.changed();
    }

    get hasFailed(): boolean {
        return this.steps.some(({ status }) => status === 'failed');
    }

    /** What the settings name. */
    summarizeConfigured({ trustedCa, ownCertificate }: Credentials): void {
        // The trusted one may be the hub's own: that says nothing of ours.
        const authorities = ReadCertificates(trustedCa ?? '').filter(({ ca }) => ca);
        this.certificates = [
            ...(trustedCa ? [summarizeCertificate('configuredCa', trustedCa)] : []),
            ...(ownCertificate ? [summarizeCertificate('deviceIdentity', ownCertificate, authorities.join(''))] : []),
        ];
        this.changed();
    }

    /** What is wrong with the trusted CA, or ''. */
    get trustProblem(): string {
        return describeTrustAnchorProblem(this.certificates[0], this.hubCertificate);
    }

    get hubCertificate(): BacnetScCertificateSummary | undefined {
        return this.certificates.find(({ role }) => role === 'hubPresented');
    }

    /** The hub's certificate, with its issuers behind it; '' when it has shown none. */
    summarizeHub(chain: string, { trustedCa }: Credentials): void {
        const others = this.certificates.filter(({ role }) => role !== 'hubPresented');
        this.certificates = chain ? [...others, summarizeCertificate('hubPresented', chain, trustedCa)] : others;
        this.changed();
    }

    /** Without a detail the last one stays, unless it is that of a failure. */
    private mark(key: BacnetScStepKey, status: BacnetScStepStatus, detail?: string): void {
        const step: BacnetScStep = this.steps[orderOf(key)]!;
        this.steps[orderOf(key)] = {
            key,
            label: step.label,
            status,
            detail: detail ?? (step.status === 'failed' ? '' : step.detail),
            atIso: new Date().toISOString(),
        };
    }
}

function judgeCertificates({ trustedCa, ownCertificate, hasIdentity }: Credentials): BacnetScFailureContext {
    const { expired, notYetValid } = summarizeCertificate('deviceIdentity', ownCertificate);
    const authorities = trustedCa && ReadCertificates(trustedCa);
    const purposes = ReadCertificates(ownCertificate ?? '')[0]?.keyUsage as string[] | undefined;
    const isForClients = purposes?.some(purpose => FOR_CLIENTS.includes(purpose)) ?? true;
    const fault = expired ? 'expired' : notYetValid ? 'not valid yet' : isForClients ? undefined : 'not for clients';
    return {
        hasTrustedCa: authorities !== undefined,
        hasExpiredCa: authorities?.every(({ validTo }) => Date.parse(validTo) < Date.now()),
        ownCertificate: hasIdentity ? fault : 'missing',
    };
}

/** The step on which a dial has stopped, with the sentence for the user. */
export function classifyDial(
    raw: string,
    hubUri: string,
    { adapterName, localAddress, credentials }: BacnetScRuntimeConfig,
    progress: BacnetScFailureContext,
): BacnetScFailureClassification & { headline: string } {
    const { host: hubHost, port: hubPort } = ParseHubHostPort(hubUri) ?? {};
    const classification = classifyBacnetScFailure(raw, {
        ...progress,
        hubHost,
        hubPort,
        adapterName,
        localAddress,
        ...judgeCertificates(credentials),
    });
    return { ...classification, headline: describeBacnetScFailure(classification, hubUri) };
}
