/*
 * Replaces certificates and issuers on played BACnet/SC controllers and asks OpenSSL whether
 * device and hub would still accept each other. The played device keeps its certificates in File
 * objects, handsOn drives the procedures that change them, and heldBy, joins and off judge the
 * outcome from the files themselves, whatever the client reports. The authorities are made in
 * beforeAll and shared, as is one folder whose files are overwritten from test to test. Tables
 * therefore hold functions, which run when the authorities exist.
 */
import { X509Certificate, createPrivateKey } from 'node:crypto';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, it } from 'vitest';
import { CertificateAuthority, ContentOf, PlayedFile, Refusal, SecureController, type PlayedDevice } from '../site';
import { openssl, type KeyAlgorithm } from '../site/CertificateAuthority';
import { StartTestClient } from '.';
import { HandsOnController, VisitController } from './Certificates';

type Form = 'PEM' | 'DER';
/**
 * Instances of the File objects on the device. An issuer can be added without giving up the
 * present one because there are two places for issuers.
 */
const [OPERATIONAL, REQUEST, ISSUER, SPARE_ISSUER] = [1, 2, 3, 4] as const;

/** By its serial number, which a renewed one hasn't. */
const NAMED_ISSUER = 'authorityKeyIdentifier=keyid:always,issuer:always';

let folder: string;
let root: CertificateAuthority;
/** Below the root. */
let issuing: CertificateAuthority;
let next: CertificateAuthority;
/**
 * One flat folder for everything, so a name such as own.pem or signed.pem means the latest file
 * written under it. Changes have to run one after the other.
 */
const at = (name: string) => join(folder, name);

beforeAll(() => {
    folder = mkdtempSync(join(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR!, 'hub-access-'));
    root = new CertificateAuthority(at('root'), 'Root CA');
    issuing = new CertificateAuthority(at('issuing'), 'Issuing CA', root);
    next = new CertificateAuthority(at('next'), 'Next CA');
});

const read = (device: PlayedDevice, file: number) => ContentOf(device.object(`file ${file}`)) as Buffer;
const textOf = (path: string) => readFileSync(path, 'utf8');

function put(device: PlayedDevice, file: number, octets: Uint8Array): void {
    // Replaces the whole File object, and its content with a copy, so later changes to the given
    // octets don't reach the device.
    device.remove(`file ${file}`);
    device.add(PlayedFile(file, Buffer.from(octets)));
}

/** What a device that reads one form alone finds in a file. */
function certificatesIn(octets: Buffer, form: Form): string[] {
    if (octets.length === 0) return [];
    // A DER certificate begins with a SEQUENCE, whose tag is 0x30. PEM text begins otherwise, so a
    // device that expects DER finds nothing in it.
    if (form === 'DER') return octets[0] === 0x30 ? [new X509Certificate(octets).toString()] : [];
    // Strict on purpose of the check: BEGIN and END must each start a line and END must be
    // followed by a line break. Certificates that run into each other are not found, so a device
    // passes only if its file was written properly. The lazy middle part keeps two certificates
    // from being read as one.
    return octets.toString('latin1').match(/^-----BEGIN CERTIFICATE-----\r?\n[^]*?^-----END CERTIFICATE-----\r?\n/gm) ?? [];
}

function verifies(certificate: string[], trusted: string[], purpose: 'sslclient' | 'sslserver'): boolean {
    // The first certificate is the one to be judged and the rest are merely offered as links.
    // Without any certificate the file for it is empty, OpenSSL fails and the answer is false.
    const [own = '', ...chain] = certificate;
    for (const [name, text] of Object.entries({ own, chain: chain.join(''), trusted: trusted.join('') }))
        writeFileSync(at(name), text);
    const between = chain.length > 0 ? ['-untrusted', at('chain')] : [];
    // Judges five minutes ahead of now. A certificate that begins in four minutes counts as valid
    // this way, while one that ended days ago still fails.
    const time = ['-attime', String(Math.ceil(Date.now() / 1000) + 300)];
    // The authorities of the computer itself are kept out, so nothing but the given list is
    // trusted. With -partial_chain a trusted authority ends the chain even if it isn't a root, as
    // for a hub that knows just the issuing one.
    const trust = ['-no-CApath', '-no-CAstore', '-partial_chain', ...time, '-CAfile', at('trusted')];
    try {
        openssl('verify', '-purpose', purpose, ...trust, ...between, at('own'));
        return true;
    } catch {
        return false;
    }
}

/** Their certificates, by the authority. */
const hubs = new Map<CertificateAuthority, string>();
interface Hub {
    /** Of authorities, as paths. Usually the root alone. */
    trusts?: string[];
    /** Whom its own certificate is from. */
    authority?: CertificateAuthority;
}

/** What a device would show, and whom it trusts. It shows nothing without the key for it. */
function heldBy(device: PlayedDevice, form: Form = 'PEM') {
    const own = certificatesIn(read(device, OPERATIONAL), form);
    // A replacement can come with a new key pair, so all keys of the port are tried. A certificate
    // that fits none counts as not shown, and the device then joins no hub.
    const hasKey = device.traits.securePort!.keys.some(
        key => own[0] && new X509Certificate(own[0]).checkPrivateKey(createPrivateKey(readFileSync(key))),
    );
    return {
        own: hasKey ? own : [],
        trusts: [ISSUER, SPARE_ISSUER].flatMap(file => certificatesIn(read(device, file), form)),
    };
}

type Held = ReturnType<typeof heldBy>;
/**
 * Both sides have to accept: the hub checks the node as a TLS client, the node checks the hub as a
 * server. A certificate for one purpose alone can pass one half and fail the other.
 */
const areConnected = (node: Held, hub: Held) =>
    verifies(node.own, hub.trusts, 'sslclient') && verifies(hub.own, node.trusts, 'sslserver');

/** As its hub and the device itself judge what that holds now. */
function joins(device: PlayedDevice, form: Form, { authority = root, trusts = [authority.certificate] }: Hub = {}): boolean {
    // The hub's certificate is issued once for each authority and reused. By default the hub
    // trusts that same authority and no other.
    const hub = hubs.get(authority) ?? textOf(authority.issue('hub').certificate);
    hubs.set(authority, hub);
    return areConnected(heldBy(device, form), { own: [hub], trusts: trusts.map(textOf) });
}

interface Wish {
    authority?: CertificateAuthority;
    algorithm?: KeyAlgorithm;
    form?: Form;
    /** It has no certificate yet. */
    isNew?: boolean;
}

/** A controller that trusts the root alone. */
async function visit({ authority = root, algorithm, form = 'PEM', isNew }: Wish = {}) {
    const visited = handsOn(await VisitController(SecureController(7, authority, {}, algorithm), folder));
    const { device } = visited;
    // Put in whatever authority the present certificate is from. With the issuing one, the device
    // therefore holds a certificate whose issuer it doesn't know itself.
    put(device, ISSUER, readFileSync(root.certificate));
    // Comes after the issuer is in place, so both files change their form, and before the next
    // line, because an empty file could not be parsed as a certificate.
    if (form === 'DER') for (const file of [OPERATIONAL, ISSUER]) put(device, file, new X509Certificate(read(device, file)).raw);
    if (isNew) put(device, OPERATIONAL, Buffer.alloc(0));
    return visited;
}

/** Each change answers how its procedure has ended. */
function handsOn(visited: ReturnType<typeof HandsOnController>) {
    const { client, device, ask, last, request } = visited;
    // The content of all four files, octet for octet as text, for showing that a refused change
    // has left no trace.
    const files = () => [OPERATIONAL, REQUEST, ISSUER, SPARE_ISSUER].map(file => read(device, file).toString('latin1'));

    async function end() {
        // Waiting for a signature isn't running either, so the loop would return there too and not
        // hang.
        while (last().status === 'running') await client.run(500);
        return last();
    }
    const change = async (procedure: 'addIssuer' | 'removeIssuer', current: string, added?: string) => {
        await ask('START', { procedure, currentIssuerCertificatePath: current, newIssuerCertificatePath: added });
        return end();
    };
    const add = (current: string, added: string) => change('addIssuer', current, added);
    // Takes the issuer that stays, not the one that goes. On a device with the root and the next
    // authority, removing with the certificate of the next one leaves that and drops the root.
    const remove = (kept: string) => change('removeIssuer', kept);
    /** Answers why the file is refused, or how the procedure has ended. */
    async function replace(sign: Sign, generatesKeyPair = false) {
        // Has to come first, as it saves the device's request as replace.csr, which is what the
        // signer gets. Without a new key pair the request is for the key that the device has.
        await request(generatesKeyPair);
        const signedCertificatePath = at('signed.pem');
        writeFileSync(signedCertificatePath, sign(at('replace.csr')));
        const refusal = await ask('PROVIDE', { signedCertificatePath });
        return refusal ?? (await end()).status;
    }
    return { ...visited, files, add, remove, replace };
}

/** What the user's authority makes of a request: the contents of a file. */
type Sign = (request: string) => string;
/**
 * Builds a signer that does its work when the request exists. The new certificate comes first in
 * its result, followed by the other files in the order given, so a test can choose the order of
 * the chain.
 */
const by =
    (authority: CertificateAuthority, wish?: Parameters<CertificateAuthority['sign']>[2], ...others: string[]): Sign =>
    request => {
        authority.sign(request, at('own.pem'), wish);
        return [at('own.pem'), ...others].map(textOf).join('');
    };

function hideOperational({ traits }: PlayedDevice): void {
    // Refuses the read service for this one file. The read helper above takes the content from the
    // object directly, so a test can still judge what the device holds.
    traits.before = ({ service, request }) => {
        if (service === 'atomicReadFile' && request.fileIdentifier.instance === OPERATIONAL)
            throw new Refusal('object', 'read-access-denied');
    };
}

/** A certificate that the issuing authority had before. */
function expired(): string {
    // Signs the authority's own request again, which lies beside its certificate, so name and key
    // are the same as in the valid one and the dates alone differ. The times count in days from
    // now: it ended two days ago.
    root.sign(issuing.certificate.replace(/pem$/, 'csr'), at('expired-ca.pem'), { from: -9, to: -2, isAuthority: true });
    return at('expired-ca.pem');
}

describe.each(['RSA', 'EC', 'Ed25519'] as const)('a controller with a key of the kind %s', algorithm => {
    it.each<[Form, isNew: boolean]>([
        ['PEM', false],
        ['PEM', true],
        ['DER', false],
        ['DER', true],
    ])('that keeps %s, new: %s, joins its hub, with an authority between too', async (form, isNew) => {
        const { device, replace } = await visit({ algorithm, form, isNew });
        // The first replacement brings a new key pair, the second keeps that key and puts the
        // issuing authority in between. As joins looks for a fitting key as well, a certificate
        // for an abandoned key would be noticed.
        expect([await replace(by(root), true), joins(device, form)]).toEqual(['succeeded', true]);
        expect(await replace(by(issuing, {}, issuing.certificate))).toBe('succeeded');
        // DER has no room for a chain.
        const trusts = [root, ...(form === 'DER' ? [issuing] : [])].map(({ certificate }) => certificate);
        expect(joins(device, form, { trusts })).toBe(true);
    });
});

describe('a right certificate is taken', () => {
    interface Case {
        sign: Sign;
        authority?: CertificateAuthority;
        prepare?(device: PlayedDevice): void;
        /**
         * Left out, the hub has a certificate from the root and trusts the root alone, so the
         * device must show whatever lies between.
         */
        hub?: Hub;
        /**
         * The exact warning that must come with the success. Left out, no message may carry a
         * reason.
         */
        doubt?: string;
    }
    // A function, because the body of a describe block runs before beforeAll and both authorities
    // are still undefined at that time. The cases in the table are wrapped for the same reason.
    const both = () => ({ trusts: [root.certificate, issuing.certificate] });
    const presentChain = (device: PlayedDevice) =>
        put(device, OPERATIONAL, Buffer.concat([read(device, OPERATIONAL), readFileSync(issuing.certificate)]));

    it.each<[string, () => Case]>([
        ['that names no purposes, no usages and no keys', () => ({ sign: by(root, { extensions: [] }) })],
        [
            'for clients and servers',
            () => ({
                sign: by(root, { extensions: ['extendedKeyUsage=serverAuth,clientAuth', 'keyUsage=critical,digitalSignature'] }),
            }),
        ],
        ['whose key is for agreements', () => ({ sign: by(root, { extensions: ['keyUsage=keyAgreement'] }) })],
        ['that begins in four minutes', () => ({ sign: by(root, { from: 4 / 1440 }) })],
        ['with its authorities in another order', () => ({ sign: by(issuing, {}, root.certificate, issuing.certificate) })],
        [
            'behind its authorities',
            () => ({
                // The device's own certificate comes last here, so it has to be found by its key
                // and not by its place in the file.
                sign: request => [issuing, root].map(({ certificate }) => textOf(certificate)).join('') + by(issuing)(request),
            }),
        ],
        [
            'in a file that was put together by hand',
            () => ({
                // A byte order mark, words on the line of the first BEGIN, no break between the
                // two certificates, CRLF in one of them and none at the end. certificatesIn finds
                // neither in such a text, so the case passes only if the client writes them out
                // anew.
                sign: request =>
                    `\ufeffDevice 7: ${by(issuing)(request).trimEnd()}${textOf(issuing.certificate).replaceAll('\n', '\r\n').trimEnd()}`,
            }),
        ],
        [
            'with an expired authority before the one that holds',
            () => ({ sign: by(issuing, {}, expired(), issuing.certificate) }),
        ],
        [
            'with its authority twice, below another root too',
            () => {
                // The same name and key of the issuing authority, certified by another root. The
                // hub in this case trusts the first root alone, so the link that leads there has
                // to reach the device too.
                next.sign(issuing.certificate.replace(/pem$/, 'csr'), at('crossed.pem'), { isAuthority: true });
                return { sign: by(issuing, {}, at('crossed.pem'), issuing.certificate) };
            },
        ],
        [
            'from a root whose own certificate was renewed since',
            () => {
                // The renewed root has the same key but another serial number, and the signed
                // certificate names its issuer by that number. The hub trusts the renewed one
                // alone, while its own certificate is still from the earlier one, which the device
                // knows.
                const renewed = root.renewed();
                return { sign: by(renewed, { extensions: [NAMED_ISSUER] }), hub: { trusts: [renewed.certificate] } };
            },
        ],
        [
            'from the issuer of the present one, which only the hub knows',
            () => ({ sign: by(issuing), authority: issuing, hub: both() }),
        ],
        [
            'from the same, renewed since',
            () => {
                const sign = by(issuing, { extensions: [NAMED_ISSUER] });
                return { sign, authority: issuing, hub: both() };
            },
        ],
        [
            'from the same, which the hub knows from the device alone',
            () => ({ sign: by(issuing), authority: issuing, prepare: presentChain }),
        ],
        [
            'from the same, with its root alone in the file',
            () => ({ sign: by(issuing, {}, root.certificate), authority: issuing, prepare: presentChain }),
        ],
        [
            'from the same, with that below another root in the file',
            () => {
                // The file brings only the link to another root, which this hub doesn't trust.
                // What the device has shown until now leads to the right one and must not be lost.
                next.sign(issuing.certificate.replace(/pem$/, 'csr'), at('crossed.pem'), { isAuthority: true });
                return { sign: by(issuing, {}, at('crossed.pem')), authority: issuing, prepare: presentChain };
            },
        ],
        [
            'from an authority below the one that only the hub knows',
            () => {
                // The file holds the deep authority but not the issuing one above it. That the hub
                // knows the latter is shown by the present certificate, which comes from it.
                const deep = new CertificateAuthority(at('deep'), 'Deep CA', issuing);
                return { sign: by(deep, {}, deep.certificate), authority: issuing, hub: both() };
            },
        ],
        [
            'from an issuer with the name of the present one',
            () => ({
                ...{ sign: by(issuing, { extensions: [] }), authority: issuing, hub: both() },
                doubt: "The device won't hold the certificate of its new issuer (CN=Issuing CA), and it isn't known whether its hub does.",
            }),
        ],
        [
            'whose issuer writes its name with other letters and blanks',
            () => {
                // Uses the root's key under a name that differs in capitals and blanks. Names in
                // certificates compare as equal despite that, so a comparison of the plain text
                // would wrongly refuse it.
                const name = ['-subj', '/CN= ROOT  ca', '-days', '9', '-key', root.key];
                openssl('req', '-x509', ...name, '-out', at('shouting.pem'));
                // Inherits key and methods from the root and replaces the certificate in this
                // object alone, so the shared root stays as it is for other tests.
                const shouting = Object.assign(Object.create(root) as CertificateAuthority, { certificate: at('shouting.pem') });
                return { sign: by(shouting, { extensions: [] }) };
            },
        ],
        [
            'from the issuer of the present one, which the device keeps to itself',
            () => ({
                ...{ sign: by(issuing), authority: issuing, hub: both(), prepare: hideOperational },
                doubt: "The device won't hold the certificate of its new issuer (CN=Issuing CA), and it isn't known whether its hub does.",
            }),
        ],
        [
            'signed as it was done long ago',
            () => ({
                sign(request) {
                    const by = ['-CA', root.certificate, '-CAkey', root.key, '-set_serial', '9'];
                    openssl('x509', '-req', '-sha1', '-in', request, ...by, '-out', at('sha1.pem'));
                    return textOf(at('sha1.pem'));
                },
                doubt: "The certificate is signed with MD5 or SHA-1, which many hubs refuse. If the device doesn't come back, have its request signed with SHA-256.",
            }),
        ],
        [
            'for a key that the request writes in another way',
            () => ({
                // Signs the device's earlier request in place of the one just handed out. Both
                // hold the same public key, once in the usual and once in the compressed form, so
                // comparing the octets of the keys would call them different.
                sign: (request: string) => by(root)(request.replace(/replace.csr$/, 'usual.csr')),
                prepare(device) {
                    const [key] = device.traits.securePort!.keys;
                    // Saves the earlier request before the device's file is overwritten below with
                    // the compressed one; the signer needs both to exist.
                    writeFileSync(at('usual.csr'), read(device, REQUEST));
                    openssl('ec', '-in', key!, '-conv_form', 'compressed', '-out', at('short.key'));
                    openssl('req', '-new', '-key', at('short.key'), '-subj', '/CN=short', '-out', at('short.csr'));
                    put(device, REQUEST, readFileSync(at('short.csr')));
                },
            }),
        ],
    ])('%s', async (_, make) => {
        const { sign, authority, prepare, hub, doubt } = make();
        const { device, replace, messages, last } = await visit({ authority });
        prepare?.(device);
        expect([await replace(sign), joins(device, 'PEM', hub)]).toEqual(['succeeded', true]);
        // The doubt has to be the first reason that any message gives, and has to stand in the
        // last one too, so the user still sees it when the procedure is over.
        expect([messages().find(({ reason }) => reason)?.reason, last().reason]).toEqual([doubt, doubt]);
    });
});

describe('a certificate that would cut the device off is refused', () => {
    // The case of the namesake has no key identifiers, so the names fit and the signature alone
    // gives it away.
    it.each<[string, () => Sign, advice: string]>([
        ['for servers', () => by(root, { extensions: ['extendedKeyUsage=serverAuth'] }), "isn't for clients"],
        ['for encipherment', () => by(root, { extensions: ['keyUsage=keyEncipherment'] }), "isn't for clients"],
        [
            'from an authority with the name of its issuer',
            () => by(new CertificateAuthority(at('namesake'), 'Root CA'), { extensions: [] }),
            'leads to no issuer that the device trusts (CN=Root CA)',
        ],
        ['from an authority between, without that', () => by(issuing), 'leads to no issuer that the device trusts (CN=Root CA)'],
        [
            'from one whose certificate in the file has expired',
            () => by(issuing, {}, expired()),
            'with the valid certificates of',
        ],
    ])('%s', async (_, make, advice) => {
        const { device, files, replace, last } = await visit();
        const before = files();
        expect(await replace(make())).toContain(advice);
        // A refused file doesn't end the procedure: it goes on waiting, so the user can provide a
        // better one, and the device keeps its files and its hub.
        expect([last().status, files(), joins(device, 'PEM')]).toEqual(['waiting-for-signature', before, true]);
    });
});

describe.each<Form>(['PEM', 'DER'])('a controller that keeps %s', form => {
    it.each<[string, () => CertificateAuthority]>([
        ['to another authority', () => next],
        ['to one of the same name', () => new CertificateAuthority(at('successor'), 'Root CA')],
    ])('goes %s in the right order, and in no other', async (_, make) => {
        const successor = make();
        const { device, files, add, remove, replace, ask, last } = await visit({ form });
        // This hub trusts both authorities throughout the change, so a failure to join can come
        // only from what the device holds.
        const hub = { trusts: [root.certificate, successor.certificate] };
        const refused = async (change: Promise<unknown>, advice: string) => {
            const before = files();
            expect(await change).toMatchObject({ status: 'failed', reason: expect.stringContaining(advice) });
            expect(files()).toEqual(before);
        };

        // The device trusts just the root so far. With a certificate from the successor it would
        // no longer hold its own issuer, so the order is add, replace, remove.
        expect(await replace(by(successor))).toContain('add its issuer first');
        // The refused file has left the replacement waiting for another one; it is ended here
        // before the change of issuers starts.
        await ask('CANCEL');
        expect(await add(root.certificate, successor.certificate)).toMatchObject({ status: 'succeeded' });
        expect(last().reason).toBeUndefined();
        await refused(remove(successor.certificate), 'comes from the issuer that would be removed (CN=Root CA)');
        // Naming the successor as the current issuer would put the new one in the root's place,
        // while the device's own certificate is still from the root.
        await refused(add(successor.certificate, issuing.certificate), 'Choose that one as the current issuer certificate');
        expect(joins(device, form, hub)).toBe(true);
        expect(await replace(by(successor))).toBe('succeeded');
        expect(joins(device, form, hub)).toBe(true);
        // The same request with the roles changed: now the certificate is from the successor, and
        // keeping the root would drop that one. In the case of equal names, the key has to decide
        // which is which.
        await refused(remove(root.certificate), 'comes from the issuer that would be removed');
        expect(await remove(successor.certificate)).toMatchObject({ status: 'succeeded' });
        expect(joins(device, form, { authority: successor })).toBe(true);
    });
});

describe('a change of issuers goes on', () => {
    it('with the certificate that the device has, where its authority was renewed with the same key', async () => {
        const { device, add, remove, messages } = await visit();
        const renewed = root.renewed();
        // The key is the same, so the device's present certificate verifies under the renewed
        // authority as well. It needs no replacement, and no doubt may be raised.
        expect(await add(root.certificate, renewed.certificate)).toMatchObject({ status: 'succeeded' });
        expect(await remove(renewed.certificate)).toMatchObject({ status: 'succeeded' });
        expect([joins(device, 'PEM', { authority: renewed }), messages().some(({ reason }) => reason)]).toEqual([true, false]);
    });

    const unknown = "It isn't known whether the device's own certificate comes from the issuer that is removed: ";
    it.each<[string, (device: PlayedDevice) => void, doubt?: string]>([
        [
            'a factory certificate',
            device =>
                put(device, OPERATIONAL, readFileSync(new CertificateAuthority(at('factory'), 'Factory').issue('7').certificate)),
            `${unknown}it leads to none of the issuers that the device trusts.`,
        ],
        [
            'an expired one',
            device => {
                // This one does come from the root that is about to go, but it ended two days ago.
                // The device can't join with it anyway, so there is nothing to protect and nothing
                // to warn of.
                root.sign(device.traits.securePort!.keys[0]!.replace(/key$/, 'csr'), at('expired.pem'), { from: -9, to: -2 });
                put(device, OPERATIONAL, readFileSync(at('expired.pem')));
            },
        ],
        ['none yet', device => put(device, OPERATIONAL, Buffer.alloc(0))],
        ['one that it keeps to itself', hideOperational, `${unknown}the device's certificates couldn't all be read.`],
    ])('on a device with %s', async (_, prepare, doubt) => {
        const { device, remove, messages } = await visit();
        put(device, SPARE_ISSUER, readFileSync(next.certificate));
        prepare(device);
        expect(await remove(next.certificate)).toMatchObject({ status: 'succeeded' });
        // The file that held the root is empty afterwards, which proves that the removal took
        // place in spite of the doubt.
        expect([read(device, ISSUER).length, messages().find(({ reason }) => reason)?.reason]).toEqual([0, doubt]);
    });
});

describe('an issuer goes only if the device still trusts its hub', () => {
    const successor = () => new CertificateAuthority(at('successor'), 'Root CA');
    const crossed = () => {
        // Gives the issuing authority a second certificate, below the next root. A hub that sends
        // it can be verified through either root, depending on which link is followed.
        next.sign(issuing.certificate.replace(/pem$/, 'csr'), at('crossed.pem'), { isAuthority: true });
        return at('crossed.pem');
    };
    const naming = (issuer: CertificateAuthority) => {
        issuer.sign(issuer.request('hub').request, at('naming.pem'), { extensions: [NAMED_ISSUER] });
        return at('naming.pem');
    };
    // Before the removal the device trusts the root and the one that stays. Where a hub below both
    // sends two links, the order decides: with the crossed one first the chain leads to the
    // authority that stays, with the other first to the root, and then the removal is refused.
    it.each<[hub: string, sent: () => string[], status: string, stays?: () => CertificateAuthority]>([
        ['from the authority that stays', () => [next.issue('hub').certificate], 'succeeded'],
        ['from one below the issuer that goes', () => [issuing.issue('hub').certificate, issuing.certificate], 'failed'],
        ['from one below both', () => [issuing.issue('hub').certificate, crossed(), issuing.certificate], 'succeeded'],
        [
            'from one below both, the one that goes first',
            () => [issuing.issue('hub').certificate, issuing.certificate, crossed()],
            'failed',
        ],
        ['from a namesake of the one that stays', () => [root.issue('hub').certificate], 'failed', successor],
        ['from one that was renewed with its key', () => [root.issue('hub').certificate], 'succeeded', () => root.renewed()],
        ['that names the one before the renewal', () => [naming(root)], 'failed', () => root.renewed()],
    ])('with a hub %s', async (_, sent, status, stays = () => next) => {
        const { client, device, replace, remove } = await visit();
        const staying = stays();
        put(device, SPARE_ISSUER, readFileSync(staying.certificate));
        // The device's own certificate has to come from the authority that stays. Otherwise the
        // removal would be refused on account of that, and the hub would not be what is tested.
        expect(await replace(by(staying))).toBe('succeeded');
        const ofHub = sent().map(textOf);
        client.runtime.ShownCertificates = () => ({ ours: '', ofHub: ofHub.join('') });
        expect(await remove(staying.certificate)).toMatchObject({ status });
        // Holds for both outcomes: either the remaining issuer is enough for the hub, or the
        // removal was refused and the root is still there.
        expect(verifies(ofHub, heldBy(device).trusts, 'sslserver')).toBe(true);
    });
});

it('keeps no expired issuer in place of the one that holds', async () => {
    const { device, files, remove } = await visit();
    openssl('req', '-new', '-key', root.key, '-subj', '/CN=Root CA', '-out', at('root.csr'));
    // An expired certificate with the name and key of the root. By these two it can't be told from
    // the valid one, so the dates have to be looked at.
    root.sign(at('root.csr'), at('old.pem'), { from: -9, to: -2, isAuthority: true });
    put(device, SPARE_ISSUER, readFileSync(at('old.pem')));
    const before = files();
    // Keeping the old one would remove the valid root and leave the device with an issuer that has
    // expired. Keeping the root, below, works from the same state.
    expect([await remove(at('old.pem')), files()]).toEqual([expect.objectContaining({ status: 'failed' }), before]);
    expect(await remove(root.certificate)).toMatchObject({ status: 'succeeded' });
});

it('loses none of several new issuers on a device that has room for one', async () => {
    const { files, add } = await visit({ form: 'DER' });
    const before = files();
    // Two authorities in one file, for a device whose files take one certificate each. Writing
    // just the first would lose the second without a word, so nothing is written at all.
    writeFileSync(at('bundle.pem'), [next, issuing].map(({ certificate }) => textOf(certificate)).join(''));
    const refusal = { status: 'failed', reason: expect.stringContaining('Choose a file with one') };
    expect([await add(root.certificate, at('bundle.pem')), files()]).toEqual([expect.objectContaining(refusal), before]);
});

describe('a site with two hubs among its devices', () => {
    const [PRIMARY, FAILOVER, CONTROLLER] = [1, 2, 7] as const;
    // Enough for a device that merely dials a hub. A hub is also dialled by others, so its
    // certificate has to be good for servers as well.
    const FOR_CLIENTS = { extensions: ['extendedKeyUsage=clientAuth'] };
    const FOR_BOTH = { extensions: ['extendedKeyUsage=clientAuth,serverAuth'] };

    async function visitSite() {
        const instances = [PRIMARY, FAILOVER, CONTROLLER];
        const client = await StartTestClient(instances.map(instance => SecureController(instance, root)));
        const all = instances.map(instance => handsOn(HandsOnController(client, instance, folder)));
        const hubs = all.slice(0, 2).map(({ device }) => device);
        // Makes the first two devices hubs in the eyes of the client, which can learn it from this
        // property.
        for (const hub of hubs) hub.object('network-port 1').set('sc-hub-function-enable', true);
        /** The devices that one of the hubs is out of reach for. */
        const off = () =>
            all
                .filter(({ device }) => !hubs.every(hub => areConnected(heldBy(device), heldBy(hub))))
                .map(({ device }) => device.instance);
        const [primary, failover, controller] = all as [Hands, Hands, Hands];
        /** This computer is at that hub from now on. */
        const join = ({ device }: Hands) =>
            (client.runtime.ShownCertificates = () => ({ ours: '', ofHub: read(device, OPERATIONAL).toString() }));
        join(primary);
        return { primary, failover, controller, off, join };
    }
    type Hands = ReturnType<typeof handsOn>;

    it('loses none when their certificates are renewed', async () => {
        const { primary, failover, controller, off } = await visitSite();
        for (const hub of [primary, failover]) {
            expect(await hub.replace(by(root, FOR_CLIENTS))).toContain('signed for client and server authentication');
            // The refused certificate leaves the procedure waiting, and the next replacement on
            // this hub needs a fresh start.
            await hub.ask('CANCEL');
            expect([await hub.replace(by(root, FOR_BOTH), true), hub.last().reason, off()]).toEqual(['succeeded', undefined, []]);
        }
        expect([await controller.replace(by(root, FOR_CLIENTS)), controller.last().reason]).toEqual(['succeeded', undefined]);
        expect(off()).toEqual([]);
    });

    it('loses none on its way to another authority: issuers, certificates with the hubs last, old issuers away', async () => {
        const { primary, failover, controller, off } = await visitSite();
        const all = [primary, failover, controller];
        // After the first round everyone trusts both authorities, so in the second a certificate
        // from either is accepted everywhere. The third may begin only when no certificate from
        // the root is left. The lists are reversed so that the controller goes first and the
        // primary hub last.
        const changes: [Hands[], (each: Hands) => Promise<unknown>][] = [
            [all, each => each.add(root.certificate, next.certificate)],
            [all.toReversed(), each => each.replace(by(next, FOR_BOTH))],
            [all.toReversed(), each => each.remove(next.certificate)],
        ];
        for (const [hands, change] of changes)
            for (const each of hands) {
                await change(each);
                // Checked after each single step, not just at the end, because a device that is
                // cut off halfway could no longer be reached for the next step.
                expect([each.last().status, off()]).toEqual(['succeeded', []]);
            }
    });

    it('keeps the authority by which this computer is at the hub', async () => {
        const { primary, controller } = await visitSite();
        const { runtime } = primary.client;
        const isIssued = (by: CertificateAuthority) =>
            (runtime.ShownCertificates = () => ({ ours: textOf(by.issue('brindor').certificate), ofHub: '' }));
        isIssued(root);
        for (const each of [primary, controller]) {
            expect(await each.add(root.certificate, next.certificate)).toMatchObject({ status: 'succeeded' });
            expect(await each.replace(by(next, FOR_BOTH))).toBe('succeeded');
        }
        const before = primary.files();
        // Two ways to lose the root: removing it, and adding another issuer in its place. The hub
        // has to keep it, as this computer's own certificate is from the root and the hub would
        // turn it away.
        for (const change of [() => primary.remove(next.certificate), () => primary.add(next.certificate, issuing.certificate)])
            expect([await change(), primary.files()]).toMatchObject([
                { status: 'failed', reason: expect.stringMatching(/^This Brindor's certificate comes from .* \(CN=Root CA\)/) },
                before,
            ]);
        // The controller isn't a hub and doesn't judge this computer's certificate, so it may drop
        // the root at a time when the hub may not.
        expect(await controller.remove(next.certificate)).toMatchObject({ status: 'succeeded' });
        isIssued(next);
        expect(await primary.remove(next.certificate)).toMatchObject({ status: 'succeeded' });
    });

    it.each(['primary', 'failover'] as const)('keeps the authority of the %s hub while that is in use', async name => {
        const { controller, join, ...hubs } = await visitSite();
        join(hubs[name]);
        // Once the controller's own certificate is from the next authority, the hub in use is the
        // sole reason left to keep the root.
        await controller.add(root.certificate, next.certificate);
        expect(await controller.replace(by(next, FOR_BOTH))).toBe('succeeded');
        const before = controller.files();
        for (const change of [
            () => controller.remove(next.certificate),
            () => controller.add(next.certificate, issuing.certificate),
        ])
            expect([await change(), controller.files()]).toMatchObject([
                { status: 'failed', reason: expect.stringMatching(/^The hub's certificate comes from .* \(CN=Root CA\)/) },
                before,
            ]);
        // As soon as the hub itself shows a certificate from the next authority, the controller no
        // longer needs the root, and the removal that failed before goes through.
        await hubs[name].add(root.certificate, next.certificate);
        expect(await hubs[name].replace(by(next, FOR_BOTH))).toBe('succeeded');
        expect(await controller.remove(next.certificate)).toMatchObject({ status: 'succeeded' });
    });

    type Site = Awaited<ReturnType<typeof visitSite>>;
    const [toNext, toRoot] = [() => by(next, FOR_BOTH), () => by(root, FOR_BOTH)];
    const addNext = (...hands: Hands[]) => inTurn(hands, each => each.add(root.certificate, next.certificate));
    // One device after the other, because they share the client and the folder, where each
    // replacement overwrites the same request and signed files.
    async function inTurn(hands: Hands[], change: (each: Hands) => Promise<unknown>) {
        for (const each of hands) await change(each);
    }

    it.each<{ mistake: string; make(site: Site): Promise<Hands>; lost: number[]; advice: string; follow(site: Site): unknown }>([
        {
            mistake: 'a certificate from an authority that the hubs don’t trust',
            async make({ controller }) {
                // The controller has to trust the new authority itself, or its replacement would
                // be refused at once. The hubs don't trust it, and that is the mistake.
                await addNext(controller);
                const refuse = () => {
                    throw new Refusal('security', 'password-failure');
                };
                // The device takes the files but refuses to be restarted, so the procedure fails
                // late. The advice about the hub must be given even then, as the new certificate
                // is already in place.
                controller.device.traits.before = ({ service }) => void (service === 'reinitializeDevice' && refuse());
                expect(await controller.replace(toNext())).toBe('failed');
                expect(controller.last().doubt).toContain('If the device stays away');
                controller.device.traits.before = undefined;
                // Hands in the certificate that was signed the first time. It still fits, since no
                // new key pair was asked for.
                expect(await controller.replace(() => textOf(at('signed.pem')))).toBe('succeeded');
                return controller;
            },
            lost: [CONTROLLER],
            advice: "If the device stays away, its hub doesn't trust the new authority yet (CN=Next CA): add that one to the hub as an issuer.",
            follow: ({ primary, failover }) => addNext(primary, failover),
        },
        {
            mistake: 'a hub’s certificate from an authority that the others don’t trust',
            async make({ primary }) {
                await addNext(primary);
                expect(await primary.replace(toNext())).toBe('succeeded');
                return primary;
            },
            lost: [PRIMARY, FAILOVER, CONTROLLER],
            advice: "If this computer can't join any more, choose the certificate of the hub's new authority (CN=Next CA) under Connect. If other devices stay away, they don't trust that authority yet: have the old one sign the hub's request again.",
            follow: ({ primary }) => primary.replace(toRoot()),
        },
        {
            mistake: 'an issuer that a hub loses too early',
            async make({ primary, failover, controller }) {
                await addNext(primary, failover, controller);
                // Both hubs move on while the controller keeps its certificate from the root. When
                // the primary then drops the root, it refuses the controller, though the failover
                // would still take it.
                await inTurn([failover, primary], each => each.replace(toNext()));
                expect(await primary.remove(next.certificate)).toMatchObject({ status: 'succeeded' });
                return primary;
            },
            lost: [CONTROLLER],
            advice: 'From now on this hub refuses devices whose certificate comes from the issuer that is removed (CN=Root CA). If one stays away, add that issuer again.',
            follow: ({ primary }) => primary.add(next.certificate, root.certificate),
        },
    ])('gets everyone back after $mistake, by what is said at the end', async ({ make, lost, advice, follow }) => {
        const site = await visitSite();
        const { last } = await make(site);
        // The list is taken before the advice is followed, and the advice must name the very step
        // that follow carries out. Afterwards nobody may be missing.
        expect([site.off(), last().reason]).toEqual([lost, advice]);
        await follow(site);
        expect(site.off()).toEqual([]);
    });
});

it.each<[string, port: Record<string, boolean | Refusal>, purposes: string, doubt: string]>([
    ['any purpose', {}, 'anyExtendedKeyUsage', 'for any purpose, which many devices refuse'],
    [
        'clients and any purpose, on a hub',
        { 'sc-hub-function-enable': true },
        'clientAuth,anyExtendedKeyUsage',
        'for any purpose',
    ],
    [
        'clients, on a device that may be a hub',
        { 'sc-hub-function-enable': new Refusal('property', 'read-access-denied') },
        'clientAuth',
        "it isn't known whether the device is a hub",
    ],
    [
        'clients, on a device that others dial too',
        { 'sc-hub-function-enable': false, 'sc-direct-connect-accept-enable': true },
        'clientAuth',
        "other devices can't connect to this one directly",
    ],
])('takes a certificate for %s, and says what may come of it', async (_, port, purposes, doubt) => {
    const { device, replace, last } = await visit();
    // A Refusal as the value makes the property unreadable. The client then can't tell whether the
    // device is a hub, and has to say so instead of assuming that it isn't.
    for (const [property, value] of Object.entries(port)) device.object('network-port 1').set(property, value);
    // None of these is certain to cut the device off, so the certificate is taken and the user is
    // told of the risk at the end.
    expect(await replace(by(root, { extensions: [`extendedKeyUsage=${purposes}`] }))).toBe('succeeded');
    expect(last().reason).toContain(doubt);
});
