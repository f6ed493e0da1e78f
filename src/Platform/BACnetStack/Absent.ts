import type { Outbox } from './Engine/Contracts';

/** What this build doesn't do yet: the certificate procedures of BACnet/SC. */
const absent = [
    'SCCertificateAddIssuer',
    'SCCertificateReplaceOperational',
    'SCCertificateRemoveIssuer',
    'SCCertificateProvideSignedCertificate',
    'SCCertificateCancel',
    'RegisterHookSCCertificateProcedure',
    'RegisterCallbackSCCertificateSignRequest',
] as const;

type AbsentFunctions = Record<(typeof absent)[number], (...values: unknown[]) => false>;

/** Callers get the failure that each function has, and the log says why. */
export function absentFunctions({ log }: Pick<Outbox, 'log'>) {
    const refusals = absent.map(name => [
        name,
        () => {
            log(`${name} is not part of this version.`, 'info');
            return false;
        },
    ]);
    return Object.fromEntries(refusals) as AbsentFunctions;
}
