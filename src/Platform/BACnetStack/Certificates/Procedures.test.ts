/*
 * Runs the certificate procedures of one engine against a simulated controller behind a second
 * engine, with a simulated wire between them. The tests start, sign or cancel, let the wire run
 * for some seconds, and compare the reports with the files and restarts that the controller
 * recorded. Faults come either from the wire, which loses, doubles or takes nothing, or from the
 * controller, which can refuse a service from a chosen request on.
 */
import { X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { CertificateAuthority } from '../../../../test/site/CertificateAuthority';
import { listOf } from '../Codec/Constructed';
import { enumerated, objectIdentifier } from '../Codec/Primitives';
import { decode, encode } from '../Codec/Type';
import type { Answer, HostedNode, IncomingConfirmedRequest } from '../Engine/Contracts';
import { Engine } from '../Engine/Engine';
import { engineFunctions } from '../Engine/Functions';
import { confirmedServices } from '../Messages/Services';
import { error } from '../Types/Common';
import { Wire, type Faults } from '../testing/Wire';
import { certificateFunctions } from './Functions';

/**
 * Four octets of IP address and two of port; BAC0 in hexadecimal is 47808.
 */
const [here, there] = ['c0000201bac0', 'c0000202bac0'].map(hex => Buffer.from(hex, 'hex')) as [Buffer, Buffer];
const none = Buffer.alloc(0);
const file = (instance: number) => ({ type: 10, instance });
/**
 * "new " repeated 150 times makes 600 octets, enough to need more than one write. The case that
 * lets the first write pass and silences the second relies on this.
 */
const certificate = (name: string) => Buffer.from(`${name} `.repeat(150));
const [oldIssuer, newIssuer, signed] = ['old', 'new', 'signed'].map(certificate) as [Buffer, Buffer, Buffer];
const { readProperty, writeProperty, atomicReadFile, atomicWriteFile, reinitializeDevice } = confirmedServices;
const services = { readProperty, writeProperty, atomicReadFile, atomicWriteFile, reinitializeDevice };
type Service = keyof typeof services;

/** A controller with its certificates in files: 1 operational, 2 the signing request, 3 and 4 the issuers. */
class Controller implements HostedNode {
    readonly behind = undefined;
    readonly segmentation = undefined;
    /**
     * Counting from 1 gives the file instances. The fourth is empty and is the free place for an
     * added issuer.
     */
    readonly files = new Map(
        [certificate('first'), certificate('request 1'), oldIssuer, none].map((octets, at) => [at + 1, octets]),
    );
    readonly restarts: string[] = [];
    /** What it says in place of its answers to a service, from the n-th on; undefined is silence. */
    fault?: { service: Service; from: number; answer: Answer | undefined };
    /**
     * How many more reads of property 417 get 8 before one gets 0.
     */
    private pollsLeft = 0;

    answer({ service, body }: IncomingConfirmedRequest): Answer | undefined {
        const name = (Object.keys(services) as Service[]).find(each => services[each].choice === service)!;
        // Only requests for the faulty service count down. With from at 1, the first is answered
        // normally and the second and later ones get the fault.
        if (this.fault?.service === name && --this.fault.from < 0) return this.fault.answer;
        return this[name](body);
    }

    private readProperty(body: Uint8Array): Answer {
        const request = decode(readProperty.request, body);
        // Three properties name files by their instances. Property 417 is answered below with a
        // number, and others get the error 2/32.
        const ids = { 4194306: [1], 509: [2], 511: [3, 4] }[request.propertyIdentifier]?.map(file);
        if (!ids && request.propertyIdentifier !== 417)
            return { kind: 'error', body: encode(error, { errorClass: 2, errorCode: 32 }) };
        // A write sets the counter to 5, so five reads give 8 and the sixth gives 0.
        const propertyValue = ids ? encode(listOf(objectIdentifier), ids) : encode(enumerated, this.pollsLeft-- > 0 ? 8 : 0);
        // That sixth read takes the counter to -1, and the new request replaces the old one. A
        // procedure that fetches the file before it has seen 0 would get "request 1".
        if (!ids && this.pollsLeft < 0) this.files.set(2, certificate('request 2'));
        return { kind: 'complex', body: encode(readProperty.ack, { ...request, propertyValue }) };
    }

    private writeProperty(body: Uint8Array): Answer {
        const { objectIdentifier: id, propertyIdentifier } = decode(writeProperty.request, body);
        // Writing property 42 empties the file, whatever the value. Writing another property
        // starts the countdown.
        if (propertyIdentifier === 42) this.files.set(id.instance, none);
        else this.pollsLeft = 5;
        return { kind: 'simple' };
    }

    private atomicReadFile(body: Uint8Array): Answer {
        const { fileIdentifier, accessMethod } = decode(atomicReadFile.request, body);
        if (!('streamAccess' in accessMethod)) throw new Error('Record access.');
        const { fileStartPosition, requestedOctetCount } = accessMethod.streamAccess;
        const octets = this.files.get(fileIdentifier.instance)!;
        // A start at the very end is already an error, so an empty file can't be read even from 0.
        // Looking through the issuers has to get past this answer.
        if (fileStartPosition >= octets.length) return { kind: 'error', body: encode(error, { errorClass: 5, errorCode: 11 }) };
        const end = fileStartPosition + requestedOctetCount;
        const streamAccess = { fileStartPosition, fileData: octets.subarray(fileStartPosition, end) };
        // Of 600 octets, a read of 200 from 400 ends at 600 and reports the end of the file.
        const ack = { endOfFile: end >= octets.length, accessMethod: { streamAccess } };
        return { kind: 'complex', body: encode(atomicReadFile.ack, ack) };
    }

    private atomicWriteFile(body: Uint8Array): Answer {
        const { fileIdentifier, accessMethod } = decode(atomicWriteFile.request, body);
        if (!('streamAccess' in accessMethod)) throw new Error('Record access.');
        const { fileStartPosition, fileData } = accessMethod.streamAccess;
        // Cuts off what stood behind the start, so parts must arrive in rising order. A repeated
        // part does no harm: 200 octets written twice at 200 leave 400 both times.
        const octets = this.files.get(fileIdentifier.instance)!.subarray(0, fileStartPosition);
        this.files.set(fileIdentifier.instance, Buffer.concat([octets, fileData]));
        return { kind: 'complex', body: encode(atomicWriteFile.ack, { fileStartPosition }) };
    }

    private reinitializeDevice(body: Uint8Array): Answer {
        const { reinitializedStateOfDevice, password } = decode(reinitializeDevice.request, body);
        this.restarts.push(`${reinitializedStateOfDevice} ${Buffer.from(password?.octets ?? none).toString()}`);
        return { kind: 'simple' };
    }
}

/** Us, the controller, and all that the procedures report, as "step:status". */
function visit(faults: Faults = {}, seed = 1) {
    const wire = new Wire(seed, faults);
    const [us, peer, controller] = [new Engine(), new Engine(), new Controller()];
    // The peer only has to answer, so these do nothing, and each request that reaches it goes to
    // the one controller.
    const requests = { take: () => [].values(), ignores: () => false, tick: () => false, leaveNetwork: () => {} };
    const hosted = { iAm: () => undefined, value: () => undefined, ipBroadcast: () => undefined };
    peer.attach({
        hosted,
        requests: { ...requests, nodeAt: () => controller, answer: (_node, asked) => controller.answer(asked) },
    });
    const node = wire.join(engineFunctions(us), here);
    wire.join(engineFunctions(peer), there);
    const calls = certificateFunctions(us);
    const reports: string[] = [];
    const requested: string[] = [];
    calls.RegisterHookSCCertificateProcedure((_id: number, _kind: number, step: number, status: number, ...why: number[]) => {
        // The status picks the word, from 0 for done to 3 for cancelled. Only a failure adds its
        // numbers, as in "6:failed 2/40".
        reports.push(`${step}:${['done', 'succeeded', `failed ${why.join('/')}`, 'cancelled'][status]}`);
    });
    calls.RegisterCallbackSCCertificateSignRequest((_id: number, request: Buffer, length: number) => {
        requested.push(request.toString('utf8', 0, length));
    });
    // Shared by all starts of a visit. A refused start doesn't write to it, so sign and cancel
    // still mean the procedure that runs.
    const id = Buffer.alloc(4);
    // Final state, password and its length, then the seven values of the address: the peer's six
    // octets, port 56, network 0 and an empty address.
    const common = [7, Buffer.from('geheim'), 6, there, 6, 56, 0, none, 0, 0] as const;
    const start = {
        add: () => calls.SCCertificateAddIssuer(id, 57, oldIssuer, oldIssuer.length, newIssuer, newIssuer.length, ...common),
        replace: (isNew = true) => calls.SCCertificateReplaceOperational(id, 57, isNew, ...common),
        remove: (kept = newIssuer) => calls.SCCertificateRemoveIssuer(id, 57, kept, kept.length, ...common),
    };
    const sign = () => calls.SCCertificateProvideSignedCertificate(id.readUInt32LE(), signed, signed.length);
    const cancel = () => calls.SCCertificateCancel(id.readUInt32LE());
    // Empties the list, so each call gives only what was reported since the one before.
    const told = () => reports.splice(0).join(' ');
    return { wire, node, controller, start, sign, cancel, told, requested };
}

describe('the certificate procedures', () => {
    it('take a controller to another authority, also on a wire that loses and doubles', () => {
        for (let seed = 1; seed <= 20; seed++) {
            const { wire, controller, start, sign, told, requested } = visit({ lost: 0.05, doubled: 0.1 }, seed);
            // The second start is refused because the first procedure still runs.
            expect([start.add(), start.remove()]).toEqual([true, false]);
            wire.run(300);
            // Step numbers are shared by the three kinds, and each kind leaves out those it
            // doesn't need. The last step reports twice, once as done and once as the end of the
            // whole.
            expect(told()).toBe('1:done 2:done 6:done 7:done 8:done 8:succeeded');
            expect([controller.files.get(3), controller.files.get(4)]).toEqual([oldIssuer, newIssuer]);

            // Signing is refused until the request has been handed out.
            expect([start.replace(), sign()]).toEqual([true, false]);
            wire.run(55);
            // Exactly one request, and the new one, although messages are lost and doubled on the
            // way.
            expect(requested).toEqual([certificate('request 2').toString()]);
            // A signed certificate is taken once; the second is refused.
            expect([sign(), sign()]).toEqual([true, false]);
            wire.run(300);
            expect(told()).toBe('1:done 3:done 4:done 5:done 6:done 7:done 8:done 8:succeeded');
            expect(controller.files.get(1)).toEqual(signed);

            expect(start.remove()).toBe(true);
            wire.run(300);
            expect(told()).toBe('1:done 2:done 6:done 8:done 8:succeeded');
            // The new issuer was given, so it stays, and the old one's file is emptied.
            expect([controller.files.get(3), controller.files.get(4)]).toEqual([none, newIssuer]);
            // One restart for each of the three procedures: a doubled message must not restart the
            // controller again.
            expect(controller.restarts).toEqual(Array(3).fill('7 geheim'));
        }
    });

    // Each row holds the service, how many of its requests are answered normally first, the faulty
    // answer and the reports expected. Errors of the controller appear as class and code, such as
    // 2/40. A reject gives 65536 and an abort 65537, each with its reason; silence gives 65538,
    // and an answer of the wrong kind 65542.
    it.each<[Service, number, Answer | undefined, string]>([
        ['readProperty', 0, undefined, '1:failed 65538/0'],
        ['readProperty', 0, { kind: 'reject', reason: 9 }, '1:failed 65536/9'],
        ['atomicReadFile', 1, { kind: 'abort', reason: 4 }, '1:done 2:failed 65537/4'],
        ['atomicReadFile', 0, { kind: 'simple' }, '1:done 2:failed 65542/0'],
        [
            'writeProperty',
            0,
            { kind: 'error', body: encode(error, { errorClass: 2, errorCode: 40 }) },
            '1:done 2:done 6:failed 2/40',
        ],
        ['atomicWriteFile', 1, undefined, '1:done 2:done 6:done 7:failed 65538/0'],
        [
            'reinitializeDevice',
            0,
            { kind: 'error', body: encode(error, { errorClass: 4, errorCode: 26 }) },
            '1:done 2:done 6:done 7:done 8:failed 4/26',
        ],
    ])('tell where and why they fail: %s, time %i, %j', (service, from, answer, expected) => {
        const { wire, controller, start, told } = visit();
        controller.fault = { service, from, answer };
        start.add();
        wire.run(200);
        expect(told()).toBe(expected);
        // Infinity stays Infinity when counted down, so the fault no longer strikes. The new start
        // shows that a failed procedure doesn't block the next.
        controller.fault = { service, from: Infinity, answer };
        expect(start.add()).toBe(true);
    });

    it('never touch a controller that doesn’t hold the issuer given, nor start where nothing can be sent', () => {
        const { wire, node, controller, start, told } = visit();
        // The issuer named is the new one, which this controller doesn't hold yet. The search
        // fails at step 2, before anything is written or restarted.
        start.remove();
        wire.run(10);
        expect(told()).toBe('1:done 2:failed 65539/0');
        expect([controller.files.get(3), controller.restarts]).toEqual([oldIssuer, []]);
        node.isDown = true;
        expect([start.add(), told()]).toEqual([false, '']);
        node.isDown = false;
        expect(start.add()).toBe(true);
        node.isDown = true;
        wire.run(200);
        // Which failure comes depends on what was under way when the link went down, so several
        // are accepted.
        expect(told()).toMatch(/failed 6553[78]|failed 65541/);
    });

    it('know a certificate again that the device keeps in another form', () => {
        const folder = mkdtempSync(join(tmpdir(), 'issuer-'));
        onTestFinished(() => rmSync(folder, { recursive: true }));
        const pem = readFileSync(new CertificateAuthority(folder).certificate, 'utf8');
        // The same certificate as binary DER, as PEM with other line ends, and as PEM below a line
        // of text. Comparing octets would miss it in each form.
        for (const kept of [new X509Certificate(pem).raw, pem.replace(/\n/g, '\r\n'), `Subject: CN=Test CA\n${pem}`]) {
            const { wire, controller, start, told } = visit();
            controller.files.set(4, Buffer.from(kept));
            start.remove(Buffer.from(pem));
            wire.run(300);
            expect(told()).toContain('succeeded');
            // The kept file must stay in the device's own form and not be rewritten.
            expect([controller.files.get(3), controller.files.get(4)]).toEqual([none, Buffer.from(kept)]);
        }
    });

    it('outlast a link that takes nothing for half a minute, whenever that begins', () => {
        // Moves the start of the outage in steps of 5 milliseconds, so that it falls into
        // different steps of the procedure.
        for (let moment = 0; moment < 0.06; moment += 0.005) {
            const { wire, node, controller, start, told } = visit();
            start.add();
            wire.run(moment);
            node.isDown = true;
            wire.run(30);
            node.isDown = false;
            wire.run(60);
            expect([told().split(' ').at(-1), controller.files.get(4)]).toEqual(['8:succeeded', newIssuer]);
        }
    });

    it('leave no file half written, whenever they are cancelled', () => {
        const ends = new Set<string>();
        // Moment 0 cancels before anything is signed. The others cancel 1 to 59 milliseconds after
        // signing, while the certificate is on its way into the file.
        for (let moment = 0; moment < 60; moment++) {
            const { wire, controller, start, sign, cancel, told } = visit();
            start.replace(false);
            wire.run(1);
            if (moment > 0) sign();
            wire.run(moment / 1000);
            const isStopped = cancel();
            const before = told();
            wire.run(60);
            const after = told();
            const operational = controller.files.get(1)!;
            // The file must be wholly the old or wholly the new certificate, never empty or cut
            // short.
            expect([certificate('first').toString(), signed.toString()]).toContain(operational.toString());
            // A restart belongs to success alone; a cancelled procedure must not cause one.
            expect(controller.restarts).toHaveLength(/succeeded/.test(before + after) ? 1 : 0);
            // When cancel returns true, the procedure has ended at once and may report nothing
            // more.
            if (isStopped) expect(after).toBe('');
            // When cancel returns false, the procedure still comes to its own end, reported as
            // cancelled or succeeded. With neither word the match is null, and the test fails
            // here.
            ends.add(isStopped ? 'stopped' : /cancelled|succeeded/.exec(before + after)![0]);
        }
        // All three ends have to occur, or the chosen moments no longer cover the stretch that
        // matters.
        expect([...ends].sort()).toEqual(['cancelled', 'stopped', 'succeeded']);
    });
});
