/*
 * Takes a played secure controller through the client's certificate procedures, adding and
 * removing issuers and replacing its own certificate, while requests are lost, refused, left
 * unanswered or cancelled. A test calls visit for a new controller and client, starts a procedure
 * with ask or replace, lets time pass with client.run, and reads the outcome from last and the
 * device's files from contentOf. A replacement pauses at waiting-for-signature until a signed
 * certificate is provided. STEPS names the request each listed step begins with, so that a hook in
 * device.traits.before can strike at exactly that step. The two authorities and the folder are
 * made once and shared; signed files in it are overwritten from test to test.
 */
import { X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, it } from 'vitest';
import {
    Breakdown,
    CertificateAuthority,
    ContentOf,
    PlayedFile,
    Refusal,
    SecureController,
    type Asked,
    type PlayedDevice,
} from '../site';
import { MoveOn } from '.';
import { VisitController } from './Certificates';

/**
 * These three are set in beforeAll, so tables that are built while the tests are collected can't
 * read them directly.
 */
let folder: string;
let oldAuthority: CertificateAuthority;
let newAuthority: CertificateAuthority;
const at = (name: string) => join(folder, name);

beforeAll(() => {
    folder = mkdtempSync(join(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR!, 'certificates-'));
    oldAuthority = new CertificateAuthority(at('old'), 'Old CA');
    newAuthority = new CertificateAuthority(at('new'), 'New CA');
});

/** As many authorities hand them out. */
function inDer(certificate: string, path: string): string {
    // The raw property holds the DER bytes of a certificate, whichever form the file had.
    writeFileSync(path, new X509Certificate(readFileSync(certificate)).raw);
    return path;
}

type Visit = Awaited<ReturnType<typeof visit>>;
/**
 * The default is evaluated at the call, by which time beforeAll has made the authority.
 */
const visit = (authority = oldAuthority) => VisitController(SecureController(7, authority), folder);

it('takes a controller that keeps PEM to another authority, which hands out DER', async () => {
    // In the controller, file 1 holds its own certificate, file 2 the signing request, and files 3
    // and 4 its issuers. The old authority is in file 3, so a second issuer goes into file 4.
    const { client, ask, last, messages, contentOf } = await visit();
    const currentIssuerCertificatePath = oldAuthority.certificate;
    const newIssuerCertificatePath = inDer(newAuthority.certificate, at('new.cer'));
    await ask('START', { procedure: 'addIssuer', currentIssuerCertificatePath, newIssuerCertificatePath });
    await client.run(3000);
    expect(last()).toMatchObject({ status: 'succeeded', requestId: 'request-7-1', stepName: 'Reinitialize the device' });
    // The input was DER, but the device keeps PEM, so what arrives must equal the authority's PEM
    // file.
    expect(contentOf(4)).toBe(readFileSync(newAuthority.certificate, 'utf8'));

    await ask('START', { procedure: 'replaceOperational', generateNewKeyPair: false });
    await client.run(3000);
    // The request comes with the status, and is the same text that the device keeps in file 2.
    expect(last()).toMatchObject({ status: 'waiting-for-signature', csrText: contentOf(2) });
    writeFileSync(at('request.csr'), last().csrText!);
    newAuthority.sign(at('request.csr'), at('signed.pem'));
    // Validity is counted from now: this one is over already, and the next has not begun.
    newAuthority.sign(at('request.csr'), at('expired.pem'), { from: -9, to: -2 });
    newAuthority.sign(at('request.csr'), at('early.pem'), { from: 1 });
    // of another building, with the name of ours
    new CertificateAuthority(at('foreign'), 'New CA').sign(at('request.csr'), at('foreign.pem'));
    // Serves twice below: its certificate belongs to another key, and its key file must never be
    // taken for a certificate.
    const other = newAuthority.issue('other');
    // Each of these would cut the controller off, or show its key to everyone.
    for (const [signedCertificatePath, refusal] of [
        [at('request.csr'), 'holds no certificate'],
        [other.certificate, 'for another key'],
        [newAuthority.certificate, 'for another key'],
        [at('expired.pem'), 'The signed certificate expired on'],
        [at('early.pem'), 'The signed certificate only begins on'],
        [at('foreign.pem'), 'leads to no issuer that the device trusts (CN=Old CA; CN=New CA)'],
        [other.key, 'holds a private key'],
        [at('gone.pem'), "Couldn't read the signed certificate file."],
        ['signed.pem', 'Choose the signed certificate file.'],
    ])
        expect(await ask('PROVIDE', { signedCertificatePath })).toContain(refusal);
    // A refused file doesn't end the procedure, so the right one can still be provided to the same
    // run.
    expect(last().status).toBe('waiting-for-signature');
    expect(await ask('PROVIDE', { signedCertificatePath: inDer(at('signed.pem'), at('signed.cer')) })).toBeUndefined();
    await client.run(3000);
    expect(last().status).toBe('succeeded');
    expect(contentOf(1)).toBe(readFileSync(at('signed.pem'), 'utf8'));

    // For a removal the path names the issuer that stays. The controller's certificate comes from
    // the new authority by now, so the old one can go.
    await ask('START', { procedure: 'removeIssuer', currentIssuerCertificatePath: newIssuerCertificatePath });
    await client.run(3000);
    // The removed issuer's file stays on the device, but empty.
    expect([last().status, contentOf(3)]).toEqual(['succeeded', '']);
    expect(JSON.stringify([messages(), client.logged()])).not.toContain('geheim');
});

it('takes a controller that keeps DER to another authority, which hands out PEM', async () => {
    const { client, device, ask, last, replace } = await visit();
    const keeps = (instance: number) => ContentOf(device.object(`file ${instance}`));
    const derOf = (path: string) => new X509Certificate(readFileSync(path)).raw;
    // Turns the two certificates the controller starts with, its own and its issuer's, into DER,
    // from which the client has to tell the form it should write.
    for (const instance of [1, 3]) {
        const content = new X509Certificate(keeps(instance) as Buffer).raw;
        device.remove(`file ${instance}`);
        device.add(PlayedFile(instance, content));
    }
    await ask('START', {
        procedure: 'addIssuer',
        currentIssuerCertificatePath: oldAuthority.certificate,
        newIssuerCertificatePath: newAuthority.certificate,
    });
    await client.run(3000);
    expect([last().status, keeps(4)]).toEqual(['succeeded', derOf(newAuthority.certificate)]);
    await replace(newAuthority);
    await client.run(3000);
    expect([last().status, keeps(1)]).toEqual(['succeeded', derOf(at('replace.pem'))]);
    // It has no room for a chain.
    await replace(newAuthority, newAuthority);
    await client.run(3000);
    // The second argument of replace adds the chain. A DER file holds a single certificate, so the
    // chain is dropped and the file is the same as without it.
    expect([last().status, keeps(1)]).toEqual(['succeeded', derOf(at('replace.pem'))]);
});

it('refuses what would fail on the way, before the device hears of it', async () => {
    const { client, ask } = await visit();
    const [current, key] = [oldAuthority.certificate, newAuthority.key];
    // The cases below change one field each. The plain request names the same file as the present
    // and the new issuer, which does not matter here, since the changed field is what gets
    // refused.
    const add = { procedure: 'addIssuer', currentIssuerCertificatePath: current, newIssuerCertificatePath: current };
    // The name toString is inherited by plain objects, so looking the procedure up without care
    // would find something. The numbers lie just past their limits: 4194303 against 4194302, and
    // 21 characters against 20.
    for (const [fields, refusal] of [
        [{ ...add, procedure: 'toString' }, 'Choose the procedure'],
        [{ ...add, targetNetworkPortInstance: 4194303 }, 'must be 0 to 4194302'],
        [{ ...add, reinitializedStateOfDevice: 0 }, 'activate changes (7) or warm start (1)'],
        [{ ...add, password: 'x'.repeat(21) }, 'at most 20 characters'],
        [{ ...add, newIssuerCertificatePath: key }, 'holds a private key'],
        [{ ...add, newIssuerCertificatePath: oldAuthority.issue('controller').certificate }, "holds a device's certificate"],
        [{ ...add, currentIssuerCertificatePath: ' ' }, 'Choose the current issuer certificate file.'],
        [{ ...add, networkKey: '/IP/255.255.255.255:47808/0//7' }, "needs one device's address"],
    ] as const)
        expect(await ask('START', fields)).toContain(refusal);
    // Object type 56 is the network port. Not one read of it means that no procedure got as far as
    // the device.
    expect(client.site.asked('readProperty').filter(({ request }) => request.objectIdentifier.type === 56)).toEqual([]);
});

describe('a controller that trusts a root alone', () => {
    let issuing: CertificateAuthority;
    /** With the same name, below another root. */
    let imitation: CertificateAuthority;
    // Runs after the outer beforeAll, which has to make both roots first.
    beforeAll(() => {
        issuing = new CertificateAuthority(at('issuing'), 'Issuing CA', oldAuthority);
        imitation = new CertificateAuthority(at('imitation'), 'Issuing CA', newAuthority);
    });

    // The authorities don't exist yet when this table is built, so the rows hold functions that
    // fetch them later. The last function gives the arguments for replace, where a second
    // authority adds the chain.
    it.each<[string, present: () => CertificateAuthority, file: () => Parameters<Visit['replace']>, isTaken: boolean]>([
        ['takes one of its present issuer', () => issuing, () => [issuing], true],
        ['takes one of another issuer with the chain to the root', () => oldAuthority, () => [issuing, issuing], true],
        ['refuses the same without the chain', () => oldAuthority, () => [issuing], false],
        ['refuses one of a namesake', () => issuing, () => [imitation, imitation], false],
    ])('%s', async (_, present, file, isTaken) => {
        const { device, replace } = await visit(present());
        // Whoever issued the present certificate, the device is left with the old root as its one
        // issuer. A certificate from below that root then needs its chain, unless it comes from
        // the present certificate's issuer; the namesake shows that an equal name is not enough
        // for that.
        device.remove('file 3');
        device.add(PlayedFile(3, readFileSync(oldAuthority.certificate)));
        const { refusal, asked, status } = await replace(...file());
        expect([asked.isIssuerUnknown, status]).toEqual([undefined, isTaken ? 'running' : 'waiting-for-signature']);
        expect(refusal ?? '').toContain(isTaken ? '' : 'leads to no issuer that the device trusts (CN=Old CA)');
    });
});

it.each<[string, (device: PlayedDevice) => void]>([
    [
        'are refused',
        ({ traits }) => {
            // Files 1 and 2 stay readable, so only the issuers are hidden. The check with in comes
            // first because not every request names a file.
            traits.before = ({ request }) => {
                if ('fileIdentifier' in request && request.fileIdentifier.instance > 2)
                    throw new Refusal('object', 'read-access-denied');
            };
        },
    ],
    [
        'are in an unknown form',
        device => {
            device.remove('file 4');
            // These four bytes are neither PEM nor DER, so one unreadable issuer is enough to
            // leave the trust unknown.
            device.add(PlayedFile(4, Buffer.from('PKCS')));
        },
    ],
])('says so when a controller’s issuers %s, and takes any', async (_, hide) => {
    const { device, replace } = await visit();
    hide(device);
    // With the issuers unknown the certificate can't be held against them. The question says so,
    // and the certificate of an authority that the device doesn't hold is taken.
    expect(await replace(newAuthority)).toMatchObject({ asked: { isIssuerUnknown: true }, status: 'running' });
});

it('holds the signed certificate against the one issuer of a controller whose other place names no file', async () => {
    const { device, replace } = await visit();
    // Instance 4194303 stands for no object in BACnet. An unused place is not an unreadable
    // issuer, so the check stays as strict as with file 3 alone.
    device.object('network-port 1').set('issuer-certificate-files', ['file 3', 'file 4194303']);
    const { asked, refusal, status } = await replace(newAuthority);
    expect([asked.isIssuerUnknown, status]).toEqual([undefined, 'waiting-for-signature']);
    expect(refusal).toContain('leads to no issuer that the device trusts (CN=Old CA)');
});

/** The request with which each step of a renewal with a new key pair begins. */
const STEPS: [step: number, service: Asked['service'], property?: number][] = [
    [1, 'readProperty', 4194306],
    [3, 'writeProperty', 417],
    [4, 'atomicReadFile'],
    [6, 'writeProperty', 42],
    [7, 'atomicWriteFile'],
    [8, 'reinitializeDevice'],
];
/**
 * The step number is not compared, so a test may also pass a request that is not in the table.
 */
const isFor = (asked: Asked, [, service, property]: (typeof STEPS)[number]) =>
    asked.service === service &&
    (property === undefined || ('propertyIdentifier' in asked.request && asked.request.propertyIdentifier === property));

/** Up to the signature, and with it. */
async function renew({ client, ask, last }: Visit) {
    await ask('START', { procedure: 'replaceOperational', generateNewKeyPair: true });
    // Ends with any status but running, so a run that failed or was cancelled before the signature
    // returns at the next line and provides nothing.
    while (last().status === 'running') await client.run(1000);
    if (last().status !== 'waiting-for-signature') return;
    writeFileSync(at('renewal.csr'), last().csrText!);
    oldAuthority.sign(at('renewal.csr'), at('renewal.pem'));
    await ask('PROVIDE', { signedCertificatePath: at('renewal.pem') });
    while (last().status === 'running') await client.run(1000);
}

it('repeats what is lost, and words whatever goes wrong at any step', async () => {
    const visited = await visit();
    const { device, last, contentOf } = visited;
    // Every third request is lost on the way, and the renewal must succeed by repeating. This is
    // switched off again before the faults, which are to come alone.
    device.traits.loseEvery = 3;
    await renew(visited);
    expect([last().status, contentOf(1)]).toEqual(['succeeded', readFileSync(at('renewal.pem'), 'utf8')]);
    device.traits.loseEvery = undefined;

    // The last field says whether the device may have carried the request out all the same. An
    // error or a reject rules that out; an abort or silence doesn't.
    const faults: [thrown: unknown, reason: string, mayHaveActed: boolean][] = [
        [new Refusal('services', 'service-request-denied'), 'The device answered with an error: class 5, code 29.', false],
        [Breakdown.reject('other'), 'The device rejected a request (reason 0).', false],
        [Breakdown.abort('out-of-resources'), 'A request was aborted (reason 9).', true],
        [Breakdown.silence(), "The device didn't answer in time (or its Command never went back to idle).", true],
    ];
    for (const expected of STEPS) {
        for (const [thrown, reason, mayHaveActed] of faults) {
            // Repeats of the request fail in the same way, so the step can't get past the fault.
            // The controller is not renewed between runs: each starts from what the failed one
            // before it left, even an emptied certificate file.
            device.traits.before = asked => {
                if (isFor(asked, expected)) throw thrown;
            };
            await renew(visited);
            expect(last()).toMatchObject({ status: 'failed', step: expected[0] });
            expect(last().reason).toContain(reason);
            // Step 6 empties the file and step 7 fills it, so a failure at 7 leaves it incomplete.
            // At step 8 the file is whole, and the doubt is only whether the restart has happened.
            expect(last().reason?.includes('is incomplete')).toBe(expected[0] === 7);
            expect(last().reason?.includes('may have restarted')).toBe(expected[0] === 8 && mayHaveActed);
        }
    }
});

describe('a controller that is too busy', () => {
    const INCOMPLETE = 'class 0, code 3. The certificate file on the device is incomplete';
    // The column isWritten says whether file 1 ends up with the new certificate. Being busy for 20
    // s is outlasted, for 90 s it is not. A cancel at step 6 leaves the old file, since the device
    // has refused to empty it; at step 7 the file is empty already, so the writing is finished
    // before the run ends as cancelled.
    it.each<[step: number, seconds: number, isCancelled: boolean, status: string, isWritten: boolean, reason?: string]>([
        [1, 20, false, 'succeeded', true],
        [4, 20, false, 'succeeded', true],
        [6, 20, false, 'succeeded', true],
        [7, 20, false, 'succeeded', true],
        [8, 20, false, 'succeeded', true],
        [6, 20, true, 'cancelled', false],
        [7, 20, true, 'cancelled', true],
        [8, 20, true, 'cancelled', true],
        [6, 90, false, 'failed', false, 'class 0, code 3.'],
        [7, 90, false, 'failed', false, INCOMPLETE],
        [8, 90, false, 'failed', true, 'class 0, code 3.'],
    ])('at step %i, for %i s, cancelled: %s', async (step, seconds, isCancelled, status, isWritten, reason = '') => {
        const { client, device, ask, last, contentOf, replace } = await visit();
        const expected = STEPS.find(([number]) => number === step)!;
        let end: number | undefined;
        let restarts = 0;
        device.traits.before = asked => {
            // The busy time counts from the first request of the step; repeats don't extend it.
            if (isFor(asked, expected)) end ??= Date.now() + seconds * 1000;
            if (isFor(asked, expected) && Date.now() < end!) throw new Refusal('device', 'device-busy');
            // Reached only by requests that were not refused above, so this counts the restarts
            // the device has really accepted.
            if (asked.service === 'reinitializeDevice') restarts++;
        };
        const before = contentOf(1);
        await replace(oldAuthority);
        // Short steps stop close to the first refusal, so a cancel 5 s later falls well inside the
        // 20 s.
        while (!end) await client.run(10);
        await client.run(5000);
        if (isCancelled) await ask('CANCEL');
        await client.run(Math.max(0, end - Date.now()) + 3000);
        expect(last().status).toBe(status);
        expect(last().reason ?? '').toContain(reason);
        // Where nothing was written, a failure at step 7 leaves the file that step 6 has emptied,
        // and one at step 6 the old certificate.
        const file = isWritten ? readFileSync(at('replace.pem'), 'utf8') : step === 7 ? '' : before;
        expect([contentOf(1), restarts]).toEqual([file, status === 'succeeded' ? 1 : 0]);
    });
});

describe('a controller that carries a request out at once, and answers nobody', () => {
    it.each<[step: number, silent: number, busy: number, isCancelled: boolean, status: string]>([
        [6, 55, 0, false, 'succeeded'],
        [7, 55, 0, false, 'succeeded'],
        // Its refusal of a repeat doesn't tell that it still has the old certificate.
        [6, 15, 10, true, 'cancelled'],
    ])('at step %i, for %i s, and is busy for %i s more, cancelled: %s', async (step, silent, busy, isCancelled, status) => {
        const { client, device, ask, last, contentOf, replace } = await visit();
        const expected = STEPS.find(([number]) => number === step)!;
        let since: number | undefined;
        device.traits.before = asked => {
            if (!isFor(asked, expected)) return;
            // Plays a device that empties the file on the first request, although the client gets
            // no answer to it. The check on since keeps repeats from doing it again.
            if (!since && step === 6) {
                device.remove('file 1');
                device.add(PlayedFile(1, Buffer.alloc(0)));
            }
            since ??= Date.now();
            const seconds = (Date.now() - since) / 1000;
            if (seconds < silent) throw Breakdown.silence();
            if (seconds < silent + busy) throw new Refusal('device', 'device-busy');
        };
        await replace(oldAuthority);
        while (!since) await client.run(10);
        // For 15 s of silence and 10 s of being busy this comes to 20 s, so the cancel meets a
        // device that answers busy. The certificate is still written, because the unanswered
        // request may have emptied the file.
        await client.run((silent + busy / 2) * 1000);
        if (isCancelled) await ask('CANCEL');
        while (last().status === 'running') await client.run(1000);
        expect([last().status, contentOf(1)]).toEqual([status, readFileSync(at('replace.pem'), 'utf8')]);
    });
});

it.each([
    ['is silent', Breakdown.silence()],
    ['is busy', new Refusal('device', 'device-busy')],
])('waits for a controller that %s while it makes a key pair', async (_, thrown) => {
    const visited = await visit();
    const { device, last } = visited;
    let since: number | undefined;
    device.traits.before = asked => {
        // Strikes the reads of the property that step 3 writes, for 70 s from the first one. That
        // first read sets since, so its own difference is 0 and it fails as well.
        if (isFor(asked, [3, 'readProperty', 417]) && Date.now() - (since ??= Date.now()) < 70_000) throw thrown;
    };
    await renew(visited);
    expect(last().status).toBe('succeeded');
});

describe('a certificate that was signed for days', () => {
    it.each<[string, change: Record<string, number | boolean>, reason?: string]>([
        ['is written', {}],
        ['is refused where another tool has made a new key pair', { command: 8 }, 'it is for another key'],
        ['is refused where the device has become a hub', { 'sc-hub-function-enable': true }, 'This device is a hub'],
    ])('%s', async (_, change, reason) => {
        const { client, device, request, ask, last, contentOf } = await visit();
        const before = contentOf(1);
        // Goes only as far as the signing request, so that the test can sign it itself and provide
        // it later.
        await request();
        // Allows use as a client only. That is enough for an ordinary device, but not for one that
        // has become a hub.
        oldAuthority.sign(at('replace.csr'), at('late.pem'), { extensions: ['extendedKeyUsage=clientAuth'] });
        await client.run(100_000);
        // The device changes while the procedure waits, so what was read before the signature no
        // longer holds.
        for (const [property, value] of Object.entries(change)) device.object('network-port 1').set(property, value);
        await client.run(3000);
        // The file is taken at first in all three cases. Only when the device has been read again
        // does the run go back to waiting, with the reason in its status.
        expect(await ask('PROVIDE', { signedCertificatePath: at('late.pem') })).toBeUndefined();
        await client.run(3000);
        expect(last().status).toBe(reason ? 'waiting-for-signature' : 'succeeded');
        expect(last().reason ?? '').toContain(reason ?? '');
        // A late refusal comes before anything is emptied, so the old certificate is still whole.
        expect(contentOf(1)).toBe(reason ? before : readFileSync(at('late.pem'), 'utf8'));
    });
});

it('leaves no file half written, whenever it is cancelled', async () => {
    const visited = await visit();
    const { client, device, ask, last, contentOf } = visited;
    const outcomes: unknown[] = [];
    for (const expected of STEPS) {
        const before = contentOf(1);
        let refusal: Promise<string | undefined> | undefined;
        device.traits.delayMs = 100; // the answers leave time for it
        device.traits.before = asked => {
            // The first matching request cancels, and its repeats don't. The hook can't wait for
            // the answer, so the promise is kept and awaited after the run.
            if (isFor(asked, expected)) refusal ??= ask('CANCEL');
        };
        await renew(visited);
        await client.run(3000);
        outcomes.push([expected[0], last().status, (await refusal)?.slice(0, 10)]);
        // Up to step 4 nothing has touched the file. From step 6 on it is being emptied, so even a
        // cancelled run writes the new certificate to the end.
        expect(contentOf(1)).toBe(expected[0] < 6 ? before : readFileSync(at('renewal.pem'), 'utf8'));
    }
    // At step 8 the restart is already on its way: the cancel is refused with a message, and the
    // run succeeds.
    expect(outcomes).toEqual([
        [1, 'cancelled', undefined],
        [3, 'cancelled', undefined],
        [4, 'cancelled', undefined],
        [6, 'cancelled', undefined],
        [7, 'cancelled', undefined],
        [8, 'succeeded', 'The device'],
    ]);
});

// What is told depends on the step: an unanswered step 6 may have emptied the file, step 7 leaves
// it incomplete, and after step 8 the device may have restarted.
it.each([
    [7, 'connect', 'is incomplete'],
    [7, 'sleep', 'is incomplete'],
    [6, 'connect', 'may be empty now'],
    [8, 'sleep', 'may have restarted'],
] as const)(
    'sends nothing on the next network of what is half done at step %i at a %s, and tells of it',
    async (step, by, left) => {
        const visited = await visit();
        const { client, device, last } = visited;
        // From the chosen step on the device is silent, so its request is still open when the
        // client moves on.
        device.traits.before = asked => {
            if (
                isFor(
                    asked,
                    STEPS.find(([number]) => number === step)!,
                )
            )
                device.traits.silent = true;
        };
        // Not awaited, because the run only ends through the move below.
        void renew(visited);
        expect(await MoveOn(client, device, by)).toEqual([]);
        expect(last()).toMatchObject({ status: 'failed', step, reason: expect.stringContaining(left) });
    },
);

it.each([1, 6, 7, 8])('goes on after a switch that restarts at step %i', async step => {
    const visited = await visit();
    const { client, device, last, contentOf } = visited;
    let absence: Promise<void> | undefined;
    // The connection is lost once, at the first request of the step. Repeats find absence set and
    // start no second loss.
    device.traits.before = asked => {
        if (
            isFor(
                asked,
                STEPS.find(([number]) => number === step)!,
            )
        )
            absence ??= client.away(25);
    };
    await renew(visited);
    // The renewal may end before the absence does, and the test must not leave it running.
    await absence;
    expect([last().status, contentOf(1)]).toEqual(['succeeded', readFileSync(at('renewal.pem'), 'utf8')]);
});

it('words a failure, and ends a cancelled run with a whole file', async () => {
    const { client, ask, last, contentOf } = await visit();
    // A new controller trusts the old authority alone, so the issuer to keep is not among those it
    // holds.
    const remove = { procedure: 'removeIssuer', currentIssuerCertificatePath: newAuthority.certificate };
    await ask('START', remove);
    await client.run(3000);
    expect(last()).toMatchObject({ status: 'failed', errorClass: 65539, reason: expect.stringContaining('Neither of the') });
    // Nothing was changed on the device, so there is nothing to say about what is done.
    expect(last().done).toBeUndefined();
    expect(await ask('CANCEL')).toBe('That procedure has already ended.');

    const add = {
        procedure: 'addIssuer',
        currentIssuerCertificatePath: oldAuthority.certificate,
        newIssuerCertificatePath: newAuthority.certificate,
    };
    // The password goes out with the restart in step 8, so a wrong one is only noticed after the
    // file has been written.
    await ask('START', { ...add, password: 'wrong' });
    await client.run(3000);
    // The new certificate is written, and only waits to be taken up.
    const reason = expect.stringMatching(/^The device answered with an error: class 4, code 26\. The device holds the change/);
    expect(last()).toMatchObject({ status: 'failed', step: 8, done: 'partly', reason });

    await ask('START', add);
    // Runs a millisecond at a time so as to stop right at step 6; a longer run could pass it.
    while (last().step !== 6) await client.run(1);
    // Awaited only after time has moved on, since the shutdown waits for the file to be finished.
    const ended = client.runtime.procedures.CancelScCertificateProceduresForShutdown();
    await client.run(2000);
    await ended;
    // The file is whole but not yet taken up by the device, so the cancelled run counts as partly
    // done.
    expect(last()).toMatchObject({ status: 'cancelled', done: 'partly' });
    expect(contentOf(4)).toBe(readFileSync(newAuthority.certificate, 'utf8'));
});
