/*
 * Tests PushToCloud from its public methods down to the saved file and the HTTP requests, with
 * Services answering in place of the cloud. setUp gives each test a folder of its own, and every
 * call of start builds a new PushToCloud over the same file, so what one instance saved is what
 * the next one reads. The key store is passed in as a value or a promise, which lets a test keep
 * it closed, or open it at a chosen moment. Answers have to be queued before the call that asks
 * for them.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { Needs } from '../../test/Machine';
import { PropertyValue } from '../../test/Packets';
import { Services, type PlayedAnswer } from '../../test/program/Services';
import { CreateLogger } from '../Common/Logger';
import { AnsweredByAnother } from '../Common/Records/MonitorList';
import { Secrets } from '../Platform/Shell';
import { PushToCloud } from './PushToCloud';

const KEY = new Secrets(Buffer.alloc(32, 'a'));
const CLOSED = new Secrets(undefined);
const KEYS = ['/IP/10.0.0.1:47808/0//7/0/1', '/MSTP/4/0//8/0/1'] as const;

async function setUp() {
    const folder = mkdtempSync(join(tmpdir(), 'push-'));
    const services = await Services.open(folder);
    // Vitest runs these hooks last registered first, so the instances made by start are switched
    // off, which also saves, while the folder and the server still exist.
    onTestFinished(() => {
        services.close();
        rmSync(folder, { recursive: true });
    });
    const path = join(folder, 'push_to_cloud.json');
    const log: string[] = [];
    const logger = CreateLogger('debug', ({ line }) => log.push(line));
    const places = { file: path, apiBaseUrl: services.address, siteBaseUrl: services.address, registrationSecret: 'secret' };
    return {
        services,
        folder,
        path,
        log,
        file: () => JSON.parse(readFileSync(path, 'utf8')) as object,
        /** As after a restart of the program, when the key store answers thus. */
        start: (secrets: Secrets | Promise<Secrets> = KEY, more = {}) => {
            const push = new PushToCloud(async () => secrets, { ...places, ...more }, logger);
            onTestFinished(() => void push.SetEnabled(false));
            return push;
        },
    };
}

const issue = (siteId: string): PlayedAnswer => ({ status: 201, body: { siteId, token: `token of ${siteId}` } });

it('keeps a token through a start at which the key store stays closed, and what is changed meanwhile', async () => {
    const { services, start, path, file, log } = await setUp();
    services.answer('/api/sites/register', issue('a/b'));
    expect(await start().RegisterAnonymous(' Plant ')).toMatchObject({ activeSite: { siteId: 'a/b', name: 'Plant' } });
    expect(readFileSync(path, 'utf8')).not.toContain('token of');

    // This instance saves once before it has asked for the key and once after asking in vain.
    // Neither save may lose the encrypted token, which it can't read itself.
    const closed = start(CLOSED);
    closed.ToggleKey(KEYS[0], true);
    await closed.UnlockProtectedState();
    closed.ToggleKey(KEYS[1], true);
    expect(log.at(-1)).toContain("can't be decrypted");

    const push = start();
    await push.UnlockProtectedState();
    push.ToggleKey(KEYS[1], false);
    expect(file()).toMatchObject({ enabledKeys: [KEYS[0]], savedSites: [{ tokenEncrypted: expect.any(String) as string }] });
    expect(push.GetPublicState().cloudSiteUrl).toBe(`${services.address}/sites/a%2Fb`);
    expect(JSON.stringify(push.GetPublicState())).not.toMatch(/token of|Encrypted/);
    const problems: string[] = [push.GetPublicState().problem];
    push.Subscribe(({ problem }) => problems.push(problem));
    // An empty record holds no value to push, but it proves that the list is being read. That
    // alone notifies the listeners and clears the hint.
    push.RecordValue(KEYS[0], {});
    expect(problems).toEqual([expect.stringContaining('while the Monitor List is open'), '']);
    push.RecordValue(KEYS[0], { 85: { PropertyValue: PropertyValue(0, 85, 21.5) } });
    push.RecordValue(KEYS[0], { 85: null }); // forgotten and not read again yet
    // The instance that registered the site has a running loop too, but no value was recorded
    // there, so it sends nothing and the request seen here comes from this one.
    push.StartIfConfigured();
    await vi.waitFor(() => expect(services.requestsTo('/api/telemetry')[0]).toBeDefined());
    expect(String(services.requests.at(-1)?.body)).toContain('"value":"21.5"');
    expect(services.requests.at(-1)?.headers.authorization).toBe('Bearer token of a/b');
    Needs('rights of files by mode');
    expect(statSync(path).mode & 0o777).toBe(0o600);
});

it('pushes no value any more for a device whose address another one has', async () => {
    const { services, start } = await setUp();
    services.answer('/api/sites/register', issue('a'));
    const push = start();
    await push.RegisterAnonymous('Plant');
    // Registering has started the loop with a delay of zero, and from here to waitFor nothing
    // yields, so the first push sees just the last record. An await in between could let that push
    // pass without data, and the next one comes 10 seconds later, when waitFor has long given up.
    push.ToggleKey(KEYS[0], true);
    push.RecordValue(KEYS[0], { 85: { PropertyValue: PropertyValue(0, 85, 21.5) } });
    push.RecordValue(KEYS[0], { 85: AnsweredByAnother() });
    await vi.waitFor(() => expect(services.requestsTo('/api/telemetry')[0]).toBeDefined());
    expect(String(services.requestsTo('/api/telemetry')[0]?.body)).toContain('"value":null');
});

it('opens no key store without a token, and makes nobody wait for it', async () => {
    const { start, file, path } = await setUp();
    const never = new Promise<Secrets>(() => undefined);
    // With no token in the state the unlocking must return before it asks for the key; otherwise
    // this line would wait for ever.
    await start(never).UnlockProtectedState();
    expect(existsSync(path)).toBe(false);

    const site = { siteId: 'old', name: 'Old', mode: 'anonymous', registeredAt: '', token: 'plain' };
    writeFileSync(path, JSON.stringify({ site, activeSiteId: 'old', ofANewerVersion: 1 }), { mode: 0o666 });
    // The promise's executor runs at once inside start's argument, so by the time open is called
    // below it is the real resolve.
    let open = (_: Secrets) => undefined as void;
    const push = start(new Promise<Secrets>(resolve => (open = resolve)));
    const unlocking = push.UnlockProtectedState();
    // Changed while the key is still awaited: the save that follows the unlocking must write this
    // state, and not the one read at the start.
    push.SetEnabled(false);
    open(KEY);
    await unlocking;
    expect(file()).toMatchObject({ isEnabled: false, ofANewerVersion: 1, savedSites: [{ siteId: 'old' }] });
    // The pattern has both quotes around site, so it finds the old single entry but not siteId or
    // savedSites.
    expect(readFileSync(path, 'utf8')).not.toMatch(/plain|"site"/);
});

it('writes over no file that it could not read, and tries a failed save again', async () => {
    const { start, folder, path, file, log } = await setUp();
    writeFileSync(path, '{"savedSites": [');
    const damaged = start();
    damaged.ToggleKey(KEYS[0], true);
    expect(damaged.GetPublicState().problem).toContain('could not be read');
    const aside = readdirSync(folder).find(name => name.endsWith('.bak'))!;
    expect(readFileSync(join(folder, aside), 'utf8')).toBe('{"savedSites": [');

    // Has to come before start, so that the timer of the second attempt is a fake one.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const push = start();
    // A directory with the name of the temporary file makes the write fail with EISDIR. The name
    // has to match the one the store builds from the path and the process id, or the save would
    // simply succeed.
    const inTheWay = `${path}.${process.pid}.tmp`;
    mkdirSync(inTheWay);
    push.ToggleKey(KEYS[1], true);
    expect(log.at(-1)).toContain('Failed to save push_to_cloud.json: EISDIR');
    rmSync(inTheWay, { recursive: true });
    vi.advanceTimersByTime(10_000);
    expect(file()).toMatchObject({ enabledKeys: KEYS });
});

it('forgets a key that leaves the monitor list and no other, and follows one that moves there', async () => {
    const { start } = await setUp();
    const push = start();
    for (const key of KEYS) push.ToggleKey(key, true);
    push.ForgetKeys([KEYS[0], 'another']);
    expect(push.GetPublicState().enabledKeys).toEqual([KEYS[1]]);
    // The move of the first key changes nothing: it is not among the keys given and was forgotten
    // above, so its new name must not be switched on.
    push.ForgetKeys([KEYS[1]], { [KEYS[1]]: 'there', [KEYS[0]]: 'never pushed' });
    expect(push.GetPublicState().enabledKeys).toEqual(['there']);
});

it.each<[string, PlayedAnswer, string]>([
    [
        'a refusal',
        { status: 403, body: { error: { message: 'No\nmore <b>sites</b>' } } },
        'Anonymous registration failed: No more sites',
    ],
    ['a bare status', { status: 302, headers: { Location: '/other' } }, 'Anonymous registration failed: HTTP 302'],
    ['half an answer', { body: { siteId: 'a' } }, 'Registration response missing siteId or token'],
    ['a web page', { body: '<html>' }, 'Anonymous registration failed: a web page answered in place of the service'],
])('takes %s for no site', async (_, answer, message) => {
    const { services, start, path } = await setUp();
    services.answer('/api/sites/register', answer);
    await expect(start().RegisterAnonymous('')).rejects.toMatchObject({ message });
    await expect(start(KEY, { registrationSecret: '' }).RegisterAnonymous('')).rejects.toThrow('not available in this build');
    // One request from two attempts: without a registration secret the second is turned down
    // before anything is sent. Neither leaves a file behind.
    expect([services.requests.length, existsSync(path)]).toEqual([1, false]);
});

it('signs in through the browser, once, and closes its port', async () => {
    const { services, start, log } = await setUp();
    const push = start();
    const ports: number[] = [];
    let state = '';
    const open = (address: string) => {
        const { searchParams } = new URL(address);
        ports.push(Number(searchParams.get('port')));
        state = String(searchParams.get('state'));
    };
    /** Answers the status. `fetch` would add headers of its own. */
    const back = (headers = {}, path = `/callback?token=good&state=${state}`, method = 'GET', port = ports.at(-1)) =>
        new Promise<number | undefined>((resolve, reject) =>
            request({ host: '127.0.0.1', port, path, method, headers }, answer => resolve(answer.resume().statusCode))
                .on('error', reject)
                .end(),
        );

    const navigation = { 'Sec-Fetch-Mode': 'navigate', 'Sec-Fetch-Dest': 'document' };
    const first = push.Login(open);
    // Attached before the second sign-in aborts the first, so that the rejection finds a handler.
    const ended = expect(first).rejects.toThrow('Another sign-in was started');
    await vi.waitFor(() => expect(ports).toHaveLength(1));
    const second = push.Login(open);
    await ended;
    // Has to be read before the second sign-in opens its address and overwrites it. The later
    // check that an old state is refused depends on this.
    const stateBefore = state;
    await vi.waitFor(() => expect(ports).toHaveLength(2));
    await expect(back({}, undefined, undefined, ports[0])).rejects.toThrow('ECONNREFUSED');

    expect(await back({}, '/favicon.ico')).toBe(404);
    expect(await back({}, undefined, 'POST')).toBe(403);
    // These requests carry the right token and state, so it is the header alone that gets them
    // refused.
    for (const headers of [{ Origin: 'https://elsewhere' }, { 'Sec-Fetch-Mode': 'no-cors' }, { 'Sec-Fetch-Dest': 'image' }])
        expect(await back(headers), JSON.stringify(headers)).toBe(403);
    for (const query of ['token=strange', `token=strange&state=${stateBefore}`, 'token=strange&state=', ''])
        expect(await back(navigation, `/callback?${query}`), query).toBe(403);
    expect(services.requests).toEqual([]);

    // The delay keeps the exchange under way while both the HEAD and the GET arrive. Both get 200,
    // yet the login token is exchanged just once.
    services.answer('/api/auth/session', { delayMs: 50, body: { sessionToken: 'session', expiresAt: Date.now() + 60_000 } });
    services.answer('/api/sites', { body: { sites: [{ id: 'remote', name: 'Elsewhere' }] } });
    expect(await Promise.all([back(navigation, undefined, 'HEAD'), back(navigation)])).toEqual([200, 200]);
    expect(await second).toMatchObject({ isLoggedIn: true });
    expect(services.requestsTo('/api/auth/session')).toMatchObject([{ headers: { authorization: 'Bearer good' } }]);
    await vi.waitFor(() => expect(push.GetPublicState().remoteSites).toMatchObject([{ siteId: 'remote' }]));
    await expect(back()).rejects.toThrow('ECONNREFUSED');
    expect(log.join()).not.toContain('good');

    // The session was given 60 seconds, and the clock now stands at least 61 after that. Faking
    // Date alone leaves the real timers to the network.
    vi.useFakeTimers({ now: Date.now() + 61_000, toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    expect(push.GetPublicState().isLoggedIn).toBe(false);
    await expect(push.CreateAuthenticatedSite('')).rejects.toThrow('Not logged in');
});
