/*
 * Runs the BACnet/SC adapter against hubs played on the local machine, with certificates issued
 * for the run. Each test gets a new client, and the hubs it starts go into a shared list that is
 * emptied after it. Most tests connect, disturb the hub, and then read the reports, the steps of
 * the diagnostics, or what the hub has counted. Timers are faked but move on with real time, so a
 * test can wait for true network traffic and also leap over long spans. The list of log warnings
 * is shared by all tests, and a test that counts them clears it first.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CertificateAuthority, openssl, type Identity } from '../../../../test/site/CertificateAuthority';
import { NODE_DUPLICATE_VMAC, PlayedHub, type HubTraits } from '../../../../test/site/PlayedHub';
import { EndsAtTrustedCa } from '../../../Common/Host/BacnetScCertificates';
import { SetUpLogger } from '../../../Common/Host/Logger';
import type { BacnetScLiveDiagnostics } from '../../../Common/Records/BacnetSc';
import type { AdapterInfo } from '../../../Common/Records/Adapters';
import { ConnectionLadder } from './ConnectionLadder';
import { buildRuntimeConfig, RefreshLocalAddress } from './HubConfiguration';
import { AdapterOnStack } from './testing/OnStack';

const folder = mkdtempSync(join(tmpdir(), 'hubs-'));
afterAll(() => rmSync(folder, { recursive: true }));
const authority = new CertificateAuthority(join(folder, 'site'));
const other = new CertificateAuthority(join(folder, 'other'), 'Other CA');
/**
 * An authority between: its own certificate comes from the first authority, so what it issues
 * reaches the root by way of it.
 */
const issuing = new CertificateAuthority(join(folder, 'issuing'), 'Issuing CA', authority);
const own = authority.issue('brindor');
const hubIdentity = authority.issue('hub');

const DISCONNECT_REQUEST = 8;
/**
 * Gives traffic on the sockets time to arrive. It runs on the faked setTimeout, which moves on by
 * itself.
 */
const settled = (milliseconds = 50) => new Promise(resolve => setTimeout(resolve, milliseconds));
const escaped = (text: string) => text.replace(/[()]/g, '\\$&');

// Hoisted above the imports, so that the level is set before the logger's module loads.
vi.hoisted(() => vi.stubEnv('LOG_LEVEL', 'warn'));
/** Of the log. */
const warnings: string[] = [];
SetUpLogger({ write: ({ level, line }) => void (level === 'warn' && warnings.push(line)), close: async () => undefined });

const hubs: PlayedHub[] = [];
/**
 * The second argument is the authority whose clients the hub accepts. With another one there, the
 * hub turns our certificate away.
 */
const playHub = async (identity = hubIdentity, trusted: Pick<Identity, 'certificate'> = authority) => {
    const hub = new PlayedHub({ host: '127.0.0.1' }, { ...identity, authority: trusted.certificate });
    hubs.push(hub);
    return hub.start();
};

/**
 * What a test passes comes last and so replaces the defaults. The short timeout keeps the tests
 * with a silent hub quick.
 */
const settings = (primary: string, more: object = {}) => ({
    primaryHub: primary,
    deviceUuid: '6f9619ff-8b86-4d01-b42d-00cf4fc964ff',
    caCertificateFile: authority.certificate,
    clientCertificateFile: own.certificate,
    clientPrivateKeyFile: own.key,
    connectTimeoutMs: 1000,
    ...more,
});

function start() {
    const messenger = { Send: vi.fn(), ActivityLogMessage: vi.fn(), StatsIncrement: vi.fn() };
    const { adapter, stack, end } = AdapterOnStack(messenger);
    const reports = {
        frameWaiting: vi.fn(),
        requestLeft: vi.fn(),
        answersLost: vi.fn(),
        linkLost: vi.fn(),
        linkInterrupted: vi.fn(),
        linkResumed: vi.fn(),
        linkMoved: vi.fn(),
        turnsChanged: vi.fn(),
        connectRefused: vi.fn(),
    };
    adapter.ReportTo(reports);
    // Reads the newest message at each call, so it must follow something that sends diagnostics;
    // before that there is no last call.
    const diagnostics = () => messenger.Send.mock.lastCall![1] as BacnetScLiveDiagnostics;
    return { adapter, messenger, reports, stack, diagnostics, end };
}

let client: ReturnType<typeof start>;
beforeEach(() => {
    // Time stands while this process does: on a busy machine it would run out before what has come is read.
    const toFake = ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] as const;
    // Moves 5 ms for each 5 ms of real time. Functions that aren't listed, such as setImmediate,
    // stay real, and the sockets go on working.
    vi.useFakeTimers({ shouldAdvanceTime: true, advanceTimeDelta: 5, toFake: [...toFake] });
    client = start();
});
// The client ends before the hubs die, as otherwise it would take their end for a lost link and
// dial again. splice empties the shared list while handing over its hubs.
afterEach(async () => {
    await client.end();
    for (const hub of hubs.splice(0)) hub.die();
    vi.useRealTimers();
});

test('joins, sends under the name of the primary hub, and takes leave', async () => {
    const hub = await playHub();
    await client.adapter.Connect(settings(hub.uri));
    expect(client.diagnostics().steps.map(({ status }) => status)).toEqual(Array(7).fill('ok'));
    expect(client.diagnostics().certificates).toMatchObject([
        { role: 'configuredCa' },
        { role: 'deviceIdentity', issuedByTrustedCa: true },
        { role: 'hubPresented', issuedByTrustedCa: true },
    ]);
    // The hub knows the node by the last six octets of the deviceUuid in the settings.
    expect([...hub.nodes.keys()]).toEqual(['00cf4fc964ff']);
    await settled();
    await client.adapter.Disconnect();
    await vi.waitFor(() => expect(hub.nodes.size).toBe(0));
    // The first octet of the last message heard. It shows that the client took its leave, and
    // didn't just drop the socket.
    expect(hub.heard.at(-1)?.[0]).toBe(DISCONNECT_REQUEST);
});

/**
 * Both ends of the validity lie in the past, so the certificate has run out by the time it is
 * used.
 */
const expired = () => authority.issue('old', { from: -9, to: -2 });
const asOurs = ({ certificate, key }: Identity) => ({ clientCertificateFile: certificate, clientPrivateKeyFile: key });
/**
 * The extended key usage names servers and nothing else, which rules the certificate out for a
 * client.
 */
const forServers = authority.issue('servers', { extensions: ['extendedKeyUsage=serverAuth'] });
const early = () => authority.issue('early', { from: 2 });

// The columns are the case, the step that fails, a part of the sentence, the traits of the hub,
// how to start it, and settings to replace. Undefined for the start means the usual hub, through
// the default parameter.
test.each<[string, number, string, HubTraits, (() => Promise<PlayedHub>)?, object?]>([
    ['an unknown name', 2, 'could not be resolved', {}, undefined, { primaryHub: 'wss://no.such.name.invalid/' }],
    ['a closed port', 3, 'Nothing answered on port 1 at 127.0.0.1', {}, undefined, { primaryHub: 'wss://127.0.0.1:1/' }],
    ['a hub of another CA', 4, 'not issued by the CA', {}, () => playHub(other.issue('hub'))],
    ['an expired hub', 4, 'has expired', {}, () => playHub(expired())],
    ['a hub of tomorrow', 4, 'not valid yet', {}, () => playHub(early())],
    ['no CA file', 4, 'no issuer (CA) certificate', {}, undefined, { caCertificateFile: '' }],
    ['a hub that refuses our certificate', 4, '(TLS) handshake', {}, () => playHub(hubIdentity, other)],
    ['a certificate for servers alone', 4, "isn't for client authentication", {}, undefined, asOurs(forServers)],
    ['HTTP 503', 5, 'with HTTP 503 instead of 101', { httpStatus: 503 }],
    ['a full hub', 7, 'The hub may also be full', { accept: 'closed' }],
    ['no subprotocol', 5, 'refused the WebSocket subprotocol', { withoutSubprotocol: true }],
    ['no Accept', 7, 'stopped answering', { accept: 'never' }],
    ['a cut Accept', 7, 'stopped answering', { accept: 'cut' }],
    ['an own certificate that has expired', 4, 'Your certificate has expired', {}, undefined, asOurs(expired())],
    ['a refusal', 7, 'refused to let the Brindor join', { refusal: 45 }],
    ['a duplicate ID', 7, 'the same ID as this Brindor', { refusal: NODE_DUPLICATE_VMAC }],
])('%s stops the connect at step %i', async (_, step, sentence, traits, play = playHub, more) => {
    const hub = await play();
    hub.traits = traits;
    const parameters = settings(hub.uri, more);
    // The sentence goes into a regular expression, hence the escaped brackets: "(TLS)" would
    // otherwise be a group and match without them.
    await expect(client.adapter.Connect(parameters)).rejects.toThrow(
        new RegExp(`^Failed at step ${step} of 7 .*${escaped(sentence)}`),
    );
    const { steps } = client.diagnostics();
    // Steps before the failing one are ok and those after it skipped: for step 4 that is three
    // times ok, one failed, three times skipped.
    expect(steps.map(({ status }) => status)).toEqual(
        Array.from({ length: 7 }, (_status, index) => (index + 1 < step ? 'ok' : index + 1 === step ? 'failed' : 'skipped')),
    );
    // Up to step 5 the hub has heard no message yet, so a test of the connection, which doesn't
    // join, must fail with the very same detail. Failures at step 7 come from joining, which such
    // a test can't reach.
    if (step < 6) {
        expect(hub.heard).toEqual([]);
        expect(await client.adapter.TestConnection(parameters)).toMatchObject({
            ok: false,
            summary: steps[step - 1]!.detail,
        });
    }
});

// The failure stood at the last step. Going back to the sixth makes the fifth ok and the seventh
// pending, so nothing of the old failure is left.
test('a dial that goes on no longer shows the failure of the hub that was in use until then', () => {
    const ladder = new ConnectionLadder();
    ladder.fail({ step: 'connectAccept', summary: 'Lost.', remedy: '' }, 'closed');
    ladder.setStep('connectRequest', 'active');
    expect(ladder.steps.slice(4).map(({ status }) => status)).toEqual(['ok', 'active', 'pending']);
});

test('a connect that has failed dials no more', async () => {
    const hub = await playHub();
    hub.traits = { httpStatus: 503 };
    await expect(client.adapter.Connect(settings(hub.uri))).rejects.toThrow();
    // The hub would now let a dial through, so a retry that was still running would show up in the
    // count.
    hub.traits = {};
    await settled(1500);
    expect(hub.dials).toBe(0);
});

// Each case must fail at the first step, for a connect as for a test of the connection. The empty
// hubUri and the count of 0 show that no hub was tried.
test('says what is wrong with the settings before it dials', async () => {
    const hub = await playHub();
    for (const [more, sentence] of [
        [{ primaryHub: '' }, 'primary hub URI is required'],
        [{ primaryHub: 'ws://127.0.0.1' }, 'must use wss://'],
        [{ secondaryHub: 'hub 2' }, 'secondaryHub is not a valid websocket URI'],
        [{ adapter: 'gone' }, 'adapter could not be resolved: gone'],
        [{ clientPrivateKeyFile: hubIdentity.key }, 'the key belongs to another certificate'],
    ] as const) {
        await expect(client.adapter.Connect(settings(hub.uri, more))).rejects.toThrow(sentence);
        expect(client.diagnostics().steps[0]).toMatchObject({ status: 'failed', detail: expect.stringContaining(sentence) });
        expect(await client.adapter.TestConnection(settings(hub.uri, more))).toMatchObject({ ok: false, hubUri: '' });
    }
    expect(hub.dials).toBe(0);
});

// The trusted file holds the authority between and not the root. Index 4 is the fifth step, the
// last one that a test of the connection gets to; the connect at the end shows that the same
// settings also join.
test('an issuing CA will do as trust, and a test joins nothing', async () => {
    const hub = await playHub(issuing.issue('hub'));
    const parameters = settings(hub.uri, { caCertificateFile: issuing.certificate });
    expect(await client.adapter.TestConnection(parameters)).toMatchObject({ ok: true, steps: { 4: { status: 'ok' } } });
    expect(hub.heard).toEqual([]);
    await client.adapter.Connect(parameters);
});

const fromBetween = () => issuing.issue('brindor');
/**
 * Packs the certificate, its key and the issuing authority into one file, so the key needs no file
 * of its own.
 */
const withItsCa = ({ certificate, key }: Identity) => {
    const file = join(folder, 'brindor.p12');
    const held = ['-in', certificate, '-inkey', key, '-certfile', issuing.certificate];
    openssl('pkcs12', '-export', ...held, '-passout', 'pass:', '-out', file);
    return { clientCertificateFile: file, clientPrivateKeyFile: '' };
};
// The trusted file is the hub's own certificate and no authority. Whether it issued ours can't be
// answered, so null is expected and not false.
test('joins a hub whose own certificate is the trusted one, which says nothing of ours', async () => {
    const hub = await playHub();
    await client.adapter.Connect(settings(hub.uri, { caCertificateFile: hubIdentity.certificate }));
    expect(client.diagnostics().certificates).toMatchObject([
        { role: 'configuredCa', isCertificateAuthority: false },
        { role: 'deviceIdentity', issuedByTrustedCa: null },
        { role: 'hubPresented', issuedByTrustedCa: true },
    ]);
});

test.each([
    ['beside the CA between', () => ({ ...asOurs(fromBetween()), caCertificateFile: issuing.certificate })],
    [
        'beside the CA between, unchecked',
        () => ({ ...asOurs(fromBetween()), caCertificateFile: issuing.certificate, validateHubCertificate: false }),
    ],
    ['in one PKCS#12 file with the CA between', () => withItsCa(fromBetween())],
])('keeps what each side has sent: of the hub nothing that we know besides, of ours all; %s', async (_, ours) => {
    const identity = issuing.issue('hub');
    const hub = await playHub(identity);
    await client.adapter.Connect(settings(hub.uri, ours()));
    const shown = client.adapter.GetShownCertificates();
    // Just the one certificate of the hub, though the settings also hold the authority that issued
    // it.
    expect(shown?.ofHub).toBe(readFileSync(identity.certificate, 'utf8'));
    // Reaches the root only if the certificate between is part of what is kept: our own was issued
    // by it, not by the root.
    expect(EndsAtTrustedCa(shown?.ours ?? '', readFileSync(authority.certificate))).toBe(true);
});

// Our file holds the certificate and the root, but not the authority between; the trusted file
// holds that one and the root. The client must send its file as it is and not fill the gap from
// the trusted one.
test('a file with authorities of its own is all that we send: what it lacks the hub has to know', async () => {
    const { certificate, key } = fromBetween();
    const [ours, trusted] = ['ours.pem', 'trusted.pem'].map(name => join(folder, name)) as [string, string];
    for (const [file, first] of [
        [ours, certificate],
        [trusted, issuing.certificate],
    ] as const)
        writeFileSync(file, [first, authority.certificate].map(path => readFileSync(path, 'utf8')).join(''));
    const hub = await playHub(hubIdentity, { certificate: trusted });
    await client.adapter.Connect(settings(hub.uri, { ...asOurs({ certificate: ours, key }), caCertificateFile: trusted }));
    const leadsTo = (path: string) => EndsAtTrustedCa(client.adapter.GetShownCertificates()!.ours, readFileSync(path));
    // The certificate leads to its direct issuer. It doesn't lead to the root, because the link
    // between them is absent from what was sent.
    expect([issuing.certificate, authority.certificate].map(leadsTo)).toEqual([true, false]);
});

// Three parts: the primary dies and the failover hub takes over, the primary returns, then both
// die and the failover hub alone comes back.
test('turns to the failover hub and back, under one name; tells only when no hub is left, and when one is back', async () => {
    const [primary, failover] = [await playHub(), await playHub()];
    const { adapter, reports } = client;
    const name = () => Buffer.from(adapter.GetHubConnectionString() ?? []).toString();
    await adapter.Connect(settings(primary.uri, { secondaryHub: failover.uri }));
    await settled();
    // From here on the warnings are counted, so those of the connect and of earlier tests must go.
    warnings.length = 0;
    primary.die();
    await vi.waitFor(() => expect(failover.nodes.size).toBe(1));
    // The name stays that of the primary hub even while the failover hub carries the link.
    await vi.waitFor(() => expect(name()).toBe(primary.uri));
    const remarks = () => reports.turnsChanged.mock.calls;
    expect([adapter.IsAtFailoverHub(), remarks()]).toEqual([true, [[expect.stringContaining('At the failover hub')]]]);
    expect(reports.answersLost).toHaveBeenCalledOnce();
    await settled(2500); // two more tries of the primary
    await primary.start();
    await vi.waitFor(() => expect([primary.nodes.size, failover.nodes.size]).toEqual([1, 0]), 4000);
    await settled();
    // One warning for the whole absence, although the primary was tried several times.
    expect(warnings).toEqual([expect.stringContaining(primary.uri)]);
    // The last call had no sentence, which means that the remark about the failover hub is
    // withdrawn.
    expect([adapter.IsAtFailoverHub(), remarks().at(-1)]).toEqual([false, []]);
    expect(reports.linkInterrupted).not.toHaveBeenCalled();
    // Once for the move to the failover hub and once for the way back: answers still due at the
    // hub that was left won't come.
    expect(reports.answersLost).toHaveBeenCalledTimes(2);

    for (const hub of [primary, failover]) hub.die();
    await vi.waitFor(() => expect(reports.linkInterrupted).toHaveBeenCalledOnce());
    expect([adapter.IsConnected(), name(), adapter.GetGap()]).toEqual([false, '', 'long']);
    await settled(1500);
    expect(reports.linkResumed).not.toHaveBeenCalled();
    // No later dial that has failed stands as under way.
    await vi.waitFor(() => expect(client.diagnostics().steps[2]).toMatchObject({ status: 'failed' }));
    await failover.start();
    await vi.waitFor(() => expect(reports.linkResumed).toHaveBeenCalledOnce(), 4000);
    expect([name(), adapter.GetGap()]).toEqual([primary.uri, undefined]);
    expect(reports.linkInterrupted).toHaveBeenCalledOnce();
});

test.each(['alone', 'with a failover hub'])(
    'a hub %s that keeps dismissing us soon after it let us in is left to the user; one that restarts or breaks off is not',
    async place => {
        const [hub, failover] = [await playHub(), await playHub()];
        const { adapter, reports } = client;
        const parameters = settings(hub.uri, place === 'alone' ? {} : { secondaryHub: failover.uri });
        // Waits for the first hub in both variants. The failover hub must be empty again before
        // the next round.
        const joined = () => vi.waitFor(() => expect([hub.nodes.size, failover.nodes.size]).toEqual([1, 0]), 4000);
        await adapter.Connect(parameters);
        // No run of quick dismissals here is longer than two: the cut at index 2 breaks the first,
        // the long stay at index 5 the second. The two at the end and the leave after the loop
        // make three in a row, and then the link is given up.
        const ends = [hub.takeLeave, hub.close, hub.cut, hub.takeLeave, hub.close, hub.takeLeave, hub.takeLeave, hub.close];
        for (const [at, end] of ends.entries()) {
            await joined();
            await settled();
            // A stay of 31 seconds is no longer "soon after", so the dismissal that follows it
            // counts as that of a hub that restarts.
            if (at === 5) await vi.advanceTimersByTimeAsync(31_000);
            end.call(hub);
            await vi.waitFor(() => expect(hub.nodes.size).toBe(0));
            await vi.advanceTimersByTimeAsync(900);
        }
        await joined();
        await settled();
        expect(reports.linkLost).not.toHaveBeenCalled();
        hub.takeLeave();
        await vi.waitFor(() => expect(reports.linkLost).toHaveBeenCalledOnce());
        expect(reports.linkLost.mock.lastCall![0]).toContain('Press New ID');
        expect(client.diagnostics().steps[6]).toMatchObject({ status: 'failed', remedy: expect.stringContaining('New ID') });
        // Taken after the link was given up. Five seconds later the number must be the same, at a
        // hub that would still let us in.
        const { dials } = hub;
        await vi.advanceTimersByTimeAsync(5000);
        await settled();
        expect([hub.dials, hub.nodes.size, failover.nodes.size, adapter.IsConnected()]).toEqual([dials, 0, 0, false]);
        // The user's decision.
        await adapter.Connect(parameters);
        expect(hub.nodes.size).toBe(1);
    },
);

// Only the hub's own certificate changes; it still accepts clients of our authority. The
// certificate shown must come from the new dial, though that one fails.
test('a hub that comes back with the certificate of another CA is shown with that one', async () => {
    const hub = await playHub();
    await client.adapter.Connect(settings(hub.uri));
    hub.die();
    await hub.start({ ...other.issue('hub'), authority: authority.certificate });
    const shown = () => client.diagnostics().certificates.find(({ role }) => role === 'hubPresented');
    await vi.waitFor(() => expect(shown()).toMatchObject({ issuedByTrustedCa: false }), 4000);
});

test('dials from the present address of the chosen adapter', async () => {
    const [before, now] = ['10.0.0.5', '10.0.0.9'].map(address => ({ address }) as AdapterInfo);
    const parameters = settings('wss://10.0.0.1/', { adapter: 'eth0' });
    const config = await buildRuntimeConfig(parameters, 'uuid', async () => before!);
    await RefreshLocalAddress(config, async () => now!);
    expect(config.localAddress).toBe('10.0.0.9');
    // When the adapter can't be resolved, the address known last stays in use.
    await RefreshLocalAddress(config, async () => false);
    expect(config.localAddress).toBe('10.0.0.9');
});

test('a hub that stays away fills no log, and another identity is not judged by the connection', async () => {
    const hub = await playHub();
    await client.adapter.Connect(settings(hub.uri, { secondaryHub: 'wss://127.0.0.1:1/' }));
    const foreign = other.issue('foreign');
    // Another identity than the connected one. The advice must not say that it is already
    // connected, since the running link proves nothing about it.
    const test = { clientCertificateFile: foreign.certificate, clientPrivateKeyFile: foreign.key };
    expect((await client.adapter.TestConnection(settings(hub.uri, test))).remedy).not.toContain('already connected');
    const events = () => client.messenger.ActivityLogMessage.mock.calls.length;
    hub.die();
    await vi.advanceTimersByTimeAsync(10_000);
    // The first ten seconds may add events. In the two minutes after them the tries go on failing
    // and must add none.
    const first = events();
    await vi.advanceTimersByTimeAsync(120_000);
    expect(events()).toBe(first);
});

test('the steps tell what keeps us from the primary hub, whatever becomes of the failover hub', async () => {
    const [primary, failover] = [await playHub(other.issue('hub')), await playHub()];
    const parameters = settings(primary.uri, { secondaryHub: failover.uri });
    const failed = () => client.diagnostics().steps.find(({ status }) => status === 'failed');
    const isForeign = { key: 'tls', detail: expect.stringContaining('not issued by the CA') };
    failover.die();
    // The error names the failover hub, the last one tried, while the steps go on showing what is
    // wrong with the primary.
    await expect(client.adapter.Connect(parameters)).rejects.toThrow(escaped(failover.uri));
    expect(failed()).toMatchObject(isForeign);
    await failover.start();
    // Connects twice, to show that the remark comes once per connect and that the second connect
    // doesn't lose the primary's failure.
    for (let connects = 1; connects <= 2; connects++) {
        await client.adapter.Connect(parameters);
        expect(client.reports.turnsChanged).toHaveBeenCalledTimes(connects);
        expect(failed()).toMatchObject(isForeign);
    }
    primary.die();
    // Back with a certificate of the trusted authority. The link then returns to the primary, and
    // no step may keep the old sentence about the CA.
    await primary.start({ ...hubIdentity, authority: authority.certificate });
    await vi.waitFor(() => expect(client.adapter.IsAtFailoverHub()).toBe(false), 4000);
    expect(client.diagnostics().steps).toMatchObject(Array(7).fill({ status: 'ok', detail: expect.not.stringContaining('CA') }));
});

// The timeout of two seconds is for the whole connect. If waiting for the silent primary used it
// up, the failover hub would never be reached.
test('a primary hub that keeps silent leaves time for the failover hub', async () => {
    const [primary, failover] = [await playHub(), await playHub()];
    primary.traits = { accept: 'never' };
    await client.adapter.Connect(settings(primary.uri, { secondaryHub: failover.uri, connectTimeoutMs: 2000 }));
    expect(failover.nodes.size).toBe(1);
});

// Text, an empty message, short ones and ones of great length: after all of them the link must
// still stand, with the node still at the hub.
test('odd messages leave the link up, and a cancelled connect ends at once', async () => {
    const hub = await playHub();
    await client.adapter.Connect(settings(hub.uri));
    await settled();
    for (const message of [
        'text',
        Buffer.alloc(0),
        Buffer.of(1),
        Buffer.alloc(1601, 1),
        Buffer.alloc(65_000),
        Buffer.of(0, 0xff, 1, 2, 3),
    ])
        hub.sendRaw(message);
    await settled();
    expect([client.adapter.IsConnected(), hub.nodes.size]).toEqual([true, 1]);

    hub.traits = { accept: 'never' };
    // With a minute to wait and a hub that never accepts, nothing but the cancel can end this
    // connect in time.
    const connect = client.adapter.Connect(settings(hub.uri, { connectTimeoutMs: 60_000 }));
    // Attached before the cancel, so that the rejection finds a handler when it comes.
    const outcome = expect(connect).rejects.toThrow('cancelled');
    await vi.waitFor(() => expect(hub.dials).toBe(2));
    expect(client.adapter.CancelConnect()).toBe(true);
    await outcome;
    // A cancel isn't a failure: the steps go back to pending and none is marked failed.
    expect(client.diagnostics().steps.map(({ status }) => status)).toEqual(Array(7).fill('pending'));
});
