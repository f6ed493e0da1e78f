import { createPublicKey, type KeyObject, type X509Certificate } from 'node:crypto';
import { EndsAtTrustedCa, flattened, IsPem, ReadCertificates } from '../../../Common/Host/BacnetScCertificates';
import { CsrPublicKey, PemBlocks, PemOctets } from '../../../Common/Host/SigningRequestKey';
import type { HeldCertificates } from '../../../Platform/BACnetStack';
import type { ShownCertificates } from '../../contracts';
import { Stop } from '../Procedure';
import { AuthorityKeyOf, HasOldSignature, KeyUsageOf } from './Extensions';

/*
 * Before a certificate file of a device changes, this looks at what the device would then hold. What would surely keep it from its
 * hub, or others from it where it is a hub itself, is refused, with what to do instead. Where that can't be known the change goes
 * on, and says so: whom others trust is known to nobody here. Right certificates come in many ways: nothing is refused that some
 * hub may take.
 */

/** What is to be written, and a sentence of what isn't known, or ''. */
export interface Approved {
    octets: Uint8Array;
    doubt: string;
}

/** What a device wants signed, and what it has now. */
export interface SigningRequest extends HeldCertificates {
    octets: Buffer;
}

/** Between the clocks of the authority, the device and this computer. */
const CLOCK_DIFFERENCE_MS = 300_000;
const CLOCK = "by this computer's clock. If that is right, choose one that is valid now.";
const PURPOSES = { clients: '1.3.6.1.5.5.7.3.2', servers: '1.3.6.1.5.5.7.3.1', any: '2.5.29.37.0' };
/** Digital signature, and key agreement: either is enough on both sides. */
const KEY_USAGES = 0x88;
const DER_SEQUENCE = 0x30;
const SIGN_FOR_BOTH = 'Have the same request signed for client and server authentication';

const hasExpired = ({ validTo }: X509Certificate) => Date.parse(validTo) < Date.now();
const isEarly = ({ validFrom }: X509Certificate) => Date.parse(validFrom) > Date.now() + CLOCK_DIFFERENCE_MS;
const isValid = (certificate: X509Certificate) => !hasExpired(certificate) && !isEarly(certificate);

/** Last year's fits the same request, when the device has kept its key. `label` such as "signed certificate". */
export function RefuseExpired(certificate: X509Certificate, label: string): void {
    if (hasExpired(certificate)) Stop(`The ${label} expired on ${certificate.validTo}, ${CLOCK}`);
}

/** One that names no purposes is for all. Undefined where it only names any, which some take and others don't. */
function isFor(peers: 'clients' | 'servers', certificate: X509Certificate): boolean | undefined {
    if (((KeyUsageOf(certificate) ?? KEY_USAGES) & KEY_USAGES) === 0) return false;
    const purposes = certificate.keyUsage as string[] | undefined;
    return !purposes || purposes.includes(PURPOSES[peers]) || (purposes.includes(PURPOSES.any) ? undefined : false);
}

/** Authorities don't always write a name in the same way. A backslash marks a blank at an end. */
const plain = (name: string | undefined) => (name ?? '').toLowerCase().replace(/[ \\]/g, '');

/** Every device dials its hub. Some are also dialled by others: hubs, and those that accept direct connections. */
function doubtOfPurpose(certificate: X509Certificate, { isHub, acceptsDirectConnections }: HeldCertificates): string {
    const [isForClients, isForServers] = [isFor('clients', certificate), isFor('servers', certificate)];
    const isDialled = isHub !== false || acceptsDirectConnections;
    if (isForClients === undefined || (isDialled && isForServers === undefined))
        return 'The certificate is for any purpose, which many devices refuse. If one stays away, have the same request signed for client and server authentication.';
    if (isForServers || !isDialled) return '';
    return isHub === undefined
        ? "The certificate isn't for servers, and it isn't known whether the device is a hub. If others stay away from it, have the same request signed for client and server authentication."
        : "The certificate isn't for servers, so other devices can't connect to this one directly: their messages go through the hub.";
}

/** By name and signature alone: one that was renewed with the same key has signed what it signed before. */
function isFrom(certificate: X509Certificate, issuer: X509Certificate): boolean {
    if (plain(certificate.issuer) !== plain(issuer.subject)) return false;
    try {
        return certificate.verify(issuer.publicKey);
    } catch {
        return true; // a kind of key that isn't known here
    }
}

/** The first certificate, and behind each those of the others that it comes from, in whatever order they stand. */
function pathOf([own, ...others]: X509Certificate[]): X509Certificate[] {
    const path = own ? [own] : [];
    for (const each of path)
        for (const other of others) if (!path.some(({ raw }) => raw.equals(other.raw)) && isFrom(each, other)) path.push(other);
    return path;
}

const leadsTo = (certificates: X509Certificate[], issuers: X509Certificate[]) =>
    pathOf(certificates).some(each => issuers.some(issuer => issuer.raw.equals(each.raw) || isFrom(each, issuer)));

/** The issuers that the device trusts. Undefined unless each of its files could be read. */
export function IssuersOf({ issuers }: HeldCertificates): X509Certificate[] | undefined {
    const read = (issuers ?? []).filter(({ length }) => length > 0).map(ReadCertificates);
    return read.length > 0 && read.every(({ length }) => length > 0) ? read.flat() : undefined;
}

/** Its own certificate first. Empty when it has none yet, undefined when that can't be read. */
function presentOf({ operational }: HeldCertificates): X509Certificate[] | undefined {
    const read = ReadCertificates(operational ?? '');
    return read.length > 0 || operational?.length === 0 ? read : undefined;
}

const namesOf = (issuers: X509Certificate[]) => issuers.map(({ subject }) => flattened(subject)).join('; ');

function keyIn(request: Buffer): KeyObject | undefined {
    try {
        const [block] = PemBlocks(request.toString('latin1'));
        const key = CsrPublicKey(block ? PemOctets(block.body) : request);
        return key && createPublicKey({ key, format: 'der', type: 'spki' });
    } catch {
        return undefined;
    }
}

/** Undefined where one of them doesn't say which key of its issuer has signed it. */
function hasSameIssuer(one: X509Certificate, other: X509Certificate): boolean | undefined {
    if (plain(one.issuer) !== plain(other.issuer)) return false;
    const [key, otherKey] = [AuthorityKeyOf(one), AuthorityKeyOf(other)];
    return key && otherKey && key.equals(otherKey);
}

/**
 * A device may trust the root alone, and leave it to its hub to know the authorities between. That knows at least one of those that
 * the present certificate comes from. So it takes a new one that comes from all of them, and none that comes from none: else that
 * can't be known.
 */
function suitsHubOf(present: X509Certificate[] | undefined, certificates: X509Certificate[]): boolean | undefined {
    if (!present) return undefined;
    const path = pathOf(certificates);
    const found = pathOf(present).map(each => path.map(other => hasSameIssuer(each, other)));
    if (found.every(same => !same.includes(true) && !same.includes(undefined))) return false;
    return found.every(same => same.includes(true)) || undefined;
}

/** Of the issuers that the device trusts those that the certificates come from, or else the one that the first names. */
function issuerNameOf(certificates: X509Certificate[], issuers: X509Certificate[] = []): string {
    return namesOf(issuers.filter(issuer => leadsTo(certificates, [issuer]))) || flattened(certificates[0]?.issuer ?? '');
}

/**
 * Whether others may not trust the new certificate yet. Where a run that failed at its end has left the same one on the device, the
 * one before isn't known: then it counts that the device trusts another authority too.
 */
function hasChangedAuthority(present: X509Certificate[] = [], then: X509Certificate[], issuers: X509Certificate[] = []): boolean {
    const [before] = present;
    if (before && then[0]?.raw.equals(before.raw)) return issuers.some(issuer => !leadsTo(then, [issuer]));
    return before !== undefined && suitsHubOf(present, then) === false;
}

/** The first of the device's files that holds anything tells whether it keeps DER. Undefined where none does. */
const keepsDer = (files: readonly (Uint8Array | undefined)[]): boolean | undefined =>
    files.map(file => (file && IsPem(file) ? false : file?.[0] === DER_SEQUENCE || undefined)).find(isDer => isDer !== undefined);

/**
 * A device may not read the form that it doesn't keep, nor PEM with anything around it: it would then have no certificate at all.
 * DER has room for the first alone.
 */
function inFormOf(files: readonly (Uint8Array | undefined)[], certificates: X509Certificate[]): Uint8Array {
    const [first] = certificates;
    return first && keepsDer(files) ? first.raw : Buffer.from(certificates.join(''));
}

/** For the operational certificate, as an authority has handed it out. */
export function ApproveSigned(octets: Uint8Array, request: SigningRequest): Approved {
    const given = ReadCertificates(octets);
    const key = keyIn(request.octets);
    const own =
        given.find(({ publicKey }) => !key || publicKey.equals(key)) ??
        Stop(
            "This certificate wasn't made from the device's signing request: it is for another key. Choose the one that was, or have the present request signed.",
        );
    RefuseExpired(own, 'signed certificate');
    if (isEarly(own)) Stop(`The signed certificate only begins on ${own.validFrom}, ${CLOCK}`);
    const { isHub } = request;
    if (isFor('clients', own) === false)
        Stop(
            `This certificate isn't for clients, so the hub would refuse the device. ${SIGN_FOR_BOTH}, with the key usage digital signature.`,
        );
    if (isHub && isFor('servers', own) === false)
        Stop(
            `This device is a hub, and the certificate isn't for servers, so all other devices would refuse it. ${SIGN_FOR_BOTH}.`,
        );

    const issuers = IssuersOf(request);
    const present = presentOf(request);
    // An authority may leave out those between, while the device has to show them to its hub: then it keeps the ones that it has.
    const path = pathOf([own, ...[...given, ...(present ?? []).slice(1)].filter(isValid)]);
    // Of several for one authority, many a hub follows the first alone.
    const leading = issuers ? path.filter(each => leadsTo([each, ...path], issuers)) : [];
    const whole = [...new Set([own, ...leading, ...path])];
    if (issuers && !leadsTo(whole, issuers) && !(suitsHubOf(present, whole) ?? !leadsTo(present ?? [], issuers)))
        Stop(
            `This certificate leads to no issuer that the device trusts (${namesOf(issuers)}). Choose one that does, in one file with the valid certificates of any authorities between. For a new authority, cancel, and add its issuer first: to the hub, then to every device.`,
        );

    const written = inFormOf([request.operational, ...(request.issuers ?? []), request.octets, octets], whole);
    const then = ReadCertificates(written);
    const isSure = !issuers || leadsTo(then, issuers) || suitsHubOf(present, then);
    const authority = issuerNameOf(then, issuers);
    const doubts = [
        !key && "The device's signing request couldn't be read, so it isn't known whether the certificate is for its key.",
        !isSure &&
            `The device won't hold the certificate of its new issuer (${flattened(own.issuer)}), and it isn't known whether ${isHub ? 'other devices do' : 'its hub does'}.`,
        isSure &&
            hasChangedAuthority(present, then, issuers) &&
            (isHub
                ? `If this computer can't join any more, choose the certificate of the hub's new authority (${authority}) under Connect. If other devices stay away, they don't trust that authority yet: have the old one sign the hub's request again.`
                : `If the device stays away, its hub doesn't trust the new authority yet (${authority}): add that one to the hub as an issuer.`),
        doubtOfPurpose(own, request),
        HasOldSignature(own) &&
            "The certificate is signed with MD5 or SHA-1, which many hubs refuse. If the device doesn't come back, have its request signed with SHA-256.",
    ];
    return { octets: written, doubt: doubts.filter(Boolean).join(' ') };
}

/** A hub refuses those of other devices that come from an issuer it no longer trusts. */
function doubtOfOthers(gone: string, lost: Uint8Array, kept: Uint8Array[]): string {
    const trusted = kept.flatMap(ReadCertificates);
    const missed = ReadCertificates(lost).filter(issuer => isValid(issuer) && !leadsTo([issuer], trusted));
    return missed.length > 0
        ? `From now on this hub refuses devices whose certificate comes from ${gone} (${namesOf(missed)}). If one stays away, add that issuer again.`
        : '';
}

/** Whether something leads to the issuers before, and not to those after. One that has expired is no match for one that holds. */
const isCutOff = (leads: (issuers: X509Certificate[]) => boolean, before: X509Certificate[], after: X509Certificate[]): boolean =>
    [() => true, isValid].some(counts => leads(before.filter(counts)) && !leads(after.filter(counts)));

/**
 * For the issuer file at that place, which is to hold the octets given, or none. `shown` is what this computer and the device's hub
 * have shown each other, if it is at ours: whoever no longer trusts the other is out of reach, and can't be given the issuer back.
 */
export function ApproveIssuer(held: HeldCertificates, place: number, given: Uint8Array, shown?: ShownCertificates): Approved {
    const { issuers: files = [] } = held;
    const isAdded = given.length > 0;
    const added = ReadCertificates(given);
    const octets = inFormOf([...files.toSpliced(place, 1), held.operational, given], added);
    if (ReadCertificates(octets).length < added.length)
        Stop(
            'The device keeps one certificate in each file (DER), and the new issuer certificate file holds several. Nothing was changed. Choose a file with one.',
        );

    const lost = files[place] ?? new Uint8Array();
    if (lost.length === 0) return { octets, doubt: '' };
    const kept = files.with(place, octets);
    const [before, after] = [files, kept].map(issuers => IssuersOf({ issuers }));
    const loses = (leads: (issuers: X509Certificate[]) => boolean) => before && after && isCutOff(leads, before, after);
    // As TLS has it: it follows one path alone, and takes no renewed issuer for a certificate that names the one before.
    const losesTrustIn = (sent: string) => loses(issuers => EndsAtTrustedCa(sent, issuers.join('')));
    const nameFor = (certificates: X509Certificate[]) =>
        namesOf(ReadCertificates(lost).filter(issuer => leadsTo(certificates, [issuer])));
    const change = isAdded ? 'replaced' : 'removed';

    if (held.isHub && shown && losesTrustIn(shown.ours))
        Stop(
            `This Brindor's certificate comes from the issuer that would be ${change} (${nameFor(ReadCertificates(shown.ours))}), so this hub would refuse this computer. Nothing was changed. First press Connect, and choose a new certificate, from the authority that stays.`,
        );
    const own = presentOf(held);
    const lacksValidOne = own && !own.slice(0, 1).some(isValid);
    if (own && !lacksValidOne && loses(issuers => leadsTo(own, issuers)))
        Stop(
            isAdded
                ? `The new issuer would take the place of the one that the device's own certificate comes from (${nameFor(own)}). Nothing was changed. Choose that one as the current issuer certificate.`
                : `The device's own certificate comes from the issuer that would be removed (${nameFor(own)}). Nothing was changed. Replace that certificate first, or choose this issuer as the one that stays.`,
        );
    if (shown && losesTrustIn(shown.ofHub))
        Stop(
            `The hub's certificate comes from the issuer that would be ${change} (${nameFor(ReadCertificates(shown.ofHub))}), so the device couldn't join it any more. Nothing was changed. ${isAdded ? 'Choose that one as the current issuer certificate, or first give the hub a new certificate from the one that stays' : 'First the hub needs a new certificate, from the authority that stays'}. If it has one by now, disconnect this computer and connect it again.`,
        );
    if (lacksValidOne) return { octets, doubt: '' };

    const unknown =
        !own || !before || !after
            ? "the device's certificates couldn't all be read"
            : !leadsTo(own, before) && 'it leads to none of the issuers that the device trusts';
    const gone = `the issuer that is ${change}`;
    const doubts = [
        unknown && `It isn't known whether the device's own certificate comes from ${gone}: ${unknown}.`,
        held.isHub && doubtOfOthers(gone, lost, kept),
    ];
    return { octets, doubt: doubts.filter(Boolean).join(' ') };
}
