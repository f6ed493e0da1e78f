/*
 * Drives the program against a simulated BACnet/SC hub and a simulated building, from the first
 * failed connection to a search for leaked secrets. `onConnectPage` bundles the actions on the
 * Connect page, and the stages take that bundle together with the program. Their order matters:
 * `meetEveryTrouble` leaves the page open and the hub healthy, `joinWithEveryForm` starts from
 * there and ends connected, and `workThere` needs that connection. `whatIsTold` comes last, so
 * that it gathers traces of all the earlier stages, passwords included.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { buildBacnetScConfigurationText } from '../../src/Common/BacnetScConfiguration';
import { OBJECT_TYPE } from '../../src/Enumerations/Identifiers';
import { tsharkDecode } from '../../src/Platform/BACnetStack/testing/Tshark';
import {
    Analog,
    CertificateAuthority,
    ContentOf,
    NODE_DUPLICATE_VMAC,
    RaiseEvent,
    Restorable,
    SmallBuilding,
    type HubCertificates,
    type HubTraits,
    type Identity,
} from '../site';
import { OpenCommands } from './CommandsWindow';
import { Mouse } from './Hands';
import { AcknowledgeAlarm, SubscribeAndRestore } from './Maintenance';
import { ScanEnded, StartFullScan } from './Scanning';

const [AIR_HANDLER, CHILLER, VIRTUAL] = [1001, 9100, 5000];
const { DEVICE, FILE } = OBJECT_TYPE;
/** Of our own device: the file that its port names as its certificate. */
const SAMPLE_CERTIFICATE = 4_194_201;
const [KEY_PASSWORD, DEVICE_PASSWORD] = ['Plantroom-7', 'Chiller-42'];

/** One identity in every form that users are given, as `openssl` makes them. */
function everyForm(folder: string, { certificate, key }: Identity) {
    // Adds the output path itself, so callers pass only the subcommand and its options. A failing
    // `openssl` makes `execFileSync` throw, which ends the test here and not later at a puzzling
    // connection error.
    const make = (name: string, ...command: string[]) => {
        const file = join(folder, name);
        execFileSync('openssl', [...command, '-out', file], { stdio: 'pipe' });
        return file;
    };
    // A PKCS #12 bundle holds certificate and key in one file, so a configuration that names it
    // can leave the key file empty. The extra options go in before the inputs; `-legacy` makes the
    // older kind of encryption.
    const bundle = (name: string, ...options: string[]) =>
        make(name, 'pkcs12', '-export', ...options, '-in', certificate, '-inkey', key, '-passout', `pass:${KEY_PASSWORD}`);
    return {
        der: make('own.cer', 'x509', '-in', certificate, '-outform', 'der'),
        derKey: make('own.der', 'pkcs8', '-topk8', '-nocrypt', '-in', key, '-outform', 'der'),
        lockedKey: make('locked.key', 'pkcs8', '-topk8', '-in', key, '-passout', `pass:${KEY_PASSWORD}`),
        bundle: bundle('own.p12'),
        oldBundle: bundle('old.pfx', '-legacy'),
    };
}

/** The page with a configuration file, which is read again before each connect. */
function onConnectPage(program: Driver) {
    const { main } = program;
    const { primary, authority, identity } = program.hubs!;
    const page = main.getByRole('dialog', { name: 'Connect to a BACnet network' });
    const file = program.file('site.config');
    // Takes the last match because the toolbar behind a dialog can have a button of the same name,
    // as with "Connect".
    const press = (name: string) => main.getByRole('button', { name, exact: true }).last().click();
    // Writes a complete configuration that works, with `fields` laid over it. A caller names only
    // what differs, and a call without arguments restores the good one.
    const configure = (fields: object = {}) => {
        const good = {
            primaryHub: primary.uri,
            caCertificateFile: authority.certificate,
            clientCertificateFile: identity.certificate,
            clientPrivateKeyFile: identity.key,
        };
        // Repeated at each call, since certificates are added between calls. The capital X opens
        // folders for passing through without making plain files executable.
        execFileSync('chmod', ['-R', 'a+rX', program.file('certificates')]);
        writeFileSync(
            file,
            buildBacnetScConfigurationText({ ...good, ...fields }, path => path),
        );
    };
    return {
        ...{ page, file, press, configure },
        banner: page.locator('[data-error-banner]'),
        open: () => main.getByRole('toolbar').getByRole('button', { name: 'Connect' }).click(),
        connect: () => page.locator('button[type=submit]').click(),
        async typePassword(password: string): Promise<void> {
            await main.locator('input[type=password]').fill(password);
            await press('Connect');
        },
        /** A page that has done its work closes. */
        async joined(): Promise<void> {
            await page.waitFor({ state: 'detached', timeout: 30_000 });
            // Exactly one node is expected: a connection left over from an earlier join would make
            // it two, and this wait would fail.
            await until('the program is at the hub', () => primary.nodes.size === 1);
        },
    };
}
type Page = ReturnType<typeof onConnectPage>;

/**
 * What one row of the table below changes: fields of our configuration, the behaviour of the hub,
 * or the certificates that the hub runs with. Whatever is left out stays as in the working setup.
 */
interface Trouble {
    fields?: object;
    traits?: HubTraits;
    hub?: Partial<HubCertificates>;
}

async function meetEveryTrouble(program: Driver, { page, banner, connect, configure }: Page) {
    const { primary, authority, certificates, identity } = program.hubs!;
    const [READY, FIND, REACH, CERTIFICATES, CHANNEL, ACCEPTED] = [
        'Settings ready',
        'Find the hub',
        "Reach the hub's port",
        'Check certificates',
        'Open the secure channel',
        'Hub accepted',
    ];
    const others = new CertificateAuthority(program.file('certificates/others'), 'Another CA');
    const request = identity.certificate.replace('.pem', '.csr');
    // Each row spoils one thing and names the step at which the page must stop. The closed port
    // relies on the hub's address containing 4443, as `replace` would otherwise change nothing.
    // `from` and `to` count from the present: -9 to -2 is a validity already over, and one from 2
    // has yet to begin.
    const troubles: [what: string, step: string, Trouble][] = [
        ['a request as certificate', READY, { fields: { clientCertificateFile: request } }],
        ["another certificate's key", READY, { fields: { clientPrivateKeyFile: certificates.key } }],
        ['an unknown name', FIND, { fields: { primaryHub: 'wss://no-such-hub.invalid/' } }],
        ['a closed port', REACH, { fields: { primaryHub: primary.uri.replace('4443', '4444') } }],
        ['a hub of another CA', CERTIFICATES, { hub: others.issue('Hub') }],
        ['a hub without a CA to judge it by', CERTIFICATES, { fields: { caCertificateFile: '' } }],
        ['an expired hub', CERTIFICATES, { hub: authority.issue('Old', { from: -9, to: -2 }) }],
        ['a hub of tomorrow', CERTIFICATES, { hub: authority.issue('Early', { from: 2 }) }],
        ['a hub that refuses our certificate', CERTIFICATES, { hub: { authority: others.certificate } }],
        ['HTTP 503', CHANNEL, { traits: { httpStatus: 503 } }],
        ['no subprotocol', CHANNEL, { traits: { withoutSubprotocol: true } }],
        ['no Accept', ACCEPTED, { traits: { accept: 'never' } }],
        ['a duplicate ID', ACCEPTED, { traits: { refusal: NODE_DUPLICATE_VMAC } }],
    ];
    // Collects the banner texts. As a set drops duplicates, its size at the end shows whether two
    // troubles were told in the same words.
    const told = new Set<string>();
    for (const [what, step, { fields, traits = {}, hub }] of troubles) {
        // The hub is stopped before its traits change and started with this row's certificates
        // laid over the good ones, so nothing carries over from the row before.
        primary.die();
        primary.traits = traits;
        await primary.start({ ...certificates, ...hub });
        configure(fields);
        // `heard` grows over all rows, so only the difference from this count belongs to the
        // present attempt.
        const before = primary.heard.length;
        await connect();
        await banner.waitFor({ timeout: 30_000 });
        const text = await banner.innerText();
        expect(text, what).toContain(`Stopped at: ${step}.`);
        told.add(text);
        // Up to the secure channel, a failed attempt must not have delivered any message to the
        // hub. At the last step the hub has to hear us before it can refuse or stay silent, so the
        // count isn't checked there.
        if (step !== ACCEPTED) expect(primary.heard.length, what).toBe(before);
        await page.getByText('Not connected').first().waitFor();
    }
    expect(told.size).toBe(troubles.length);
    // Puts the healthy hub back, which the next stage takes for granted.
    primary.die();
    primary.traits = {};
    await primary.start(certificates);
}

async function joinWithEveryForm(program: Driver, { page, open, connect, press, configure, typePassword, joined }: Page) {
    const { main } = program;
    const { primary, authority, certificates, identity } = program.hubs!;
    const folder = program.file('certificates');
    const own = everyForm(folder, identity);
    const asksForPassword = main.locator('input[type=password]');
    // The page is still open from the stage before, so this first round needs no `open()`. Each
    // successful join closes the page, and the later rounds open it again.
    configure({ clientCertificateFile: own.der, clientPrivateKeyFile: own.derKey });
    await connect();
    await joined();

    for (const clientCertificateFile of [own.bundle, own.oldBundle]) {
        configure({ clientCertificateFile, clientPrivateKeyFile: '' });
        await open();
        await connect();
        await typePassword(KEY_PASSWORD);
        await joined();
    }

    // The hub now shows a certificate from an issuing CA created under the first authority, and
    // the configuration names only that issuing CA. Joining must therefore work without the
    // authority above it being configured.
    const issuing = new CertificateAuthority(join(folder, 'issuing'), 'Issuing CA', authority);
    primary.die();
    await primary.start({ ...certificates, ...issuing.issue('Hub') });
    configure({ caCertificateFile: issuing.certificate, clientPrivateKeyFile: own.lockedKey });
    await open();
    await connect();
    await typePassword('wrong');
    await main.getByText('The password was rejected').waitFor();
    // A rejected password takes the prompt away; it comes back only through "Retry password", not
    // by itself.
    expect(await asksForPassword.count()).toBe(0);
    await press('Retry password');
    await typePassword(KEY_PASSWORD);
    await joined();
    await open();
    await press('Test the connection');
    await page.getByText('The test has passed.').waitFor();
    await press('Close');

    await program.restart();
    // `onConnectPage` reads `program.main` once, when called, so its locators are built anew after
    // the restart.
    const again = onConnectPage(program);
    // Nobody opens the page here: the program has to ask for the password on its own after
    // starting. The missing banner below shows that this counts as a question and not as a failed
    // connection.
    await program.main.locator('input[type=password]').waitFor();
    expect(await again.banner.count()).toBe(0);
    await again.typePassword(KEY_PASSWORD);
    await again.joined();
}

async function workThere(program: Driver) {
    const { main, site } = program;
    await StartFullScan(program);
    await ScanEnded(program);
    const { page, open, chooseDevice, type, send } = await OpenCommands(program);
    const valve = site.device(AIR_HANDLER).object('analog-output 1');
    await open('Write Property');
    await chooseDevice(AIR_HANDLER);
    await type({ 'Object type': 'Analog Output', 'Object instance': '1', Property: 'Present Value' });
    await type({ 'Data type': 'Real', Value: '42', Priority: '9' });
    await send();
    // Looks at the simulated valve itself, so a success that is merely displayed would not do.
    await until('the valve has moved', () => valve.get('present-value') === 42);
    await open('Reinitialize Device');
    await type({ reinitializedStateOfDevice: 'Activate changes', password: DEVICE_PASSWORD });
    await send();
    // Any final status will do. The command also sends the device password through the program,
    // which the search for secrets later depends on.
    await page.locator('[data-status]:not([data-status=pending])').waitFor();
    await Mouse.leave(main.getByRole('dialog'));

    const [{ address }] = program.hubs!.primary.nodes.values() as unknown as [{ address: Buffer }];
    const us = { address: `${address.subarray(0, 4).join('.')}:${address.readUInt16BE(4)}` };
    RaiseEvent(site.device(AIR_HANDLER), 'analog-input 1', 'high-limit', { to: us });
    await AcknowledgeAlarm(program);

    const chiller = site.device(CHILLER);
    const temperature = chiller.add(Analog('analog-input 1', 'Flow Temp', 6, 'degrees-celsius'));
    // Raises the value by one twice a second, 6, 7, 8 and so on, so that a subscription has
    // changes to report. The clearing is registered at once and so runs even if a later step
    // fails.
    const changes = setInterval(() => temperature.set('present-value', Number(temperature.get('present-value')) + 1), 500);
    onTestFinished(() => clearInterval(changes));
    const content = () => ContentOf(chiller.object('file 1')) as Buffer;
    // `Buffer.from` copies the octets. Without a copy, the zeros written below could end up in
    // `saved` too, and the comparison would prove nothing.
    const saved = Buffer.from(content());
    await SubscribeAndRestore(program, CHILLER, async () => void content().fill(0));
    expect(content().equals(saved)).toBe(true);

    // Listening starts before the request is sent, so that the state announcing the virtual
    // network can't be missed. `at(-1)` looks at the newest state each time.
    const states = await program.listen(BrokerNames.EVENT_BRINDOR_CONFIG_STATE);
    const device = { action: 'add', instance: VIRTUAL, template: 'sample-points', requestId: 'virtual' } as const;
    await program.send(BrokerNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE, device);
    const network = await until('the virtual device runs', () => states.at(-1)?.simulation.networkInStack);
    // From here the roles are reversed: the chiller asks, and the program has to answer. The first
    // request reads up to 400 octets from the start of a file in the program's own device.
    const certificate = {
        fileIdentifier: { type: FILE, instance: SAMPLE_CERTIFICATE },
        accessMethod: { streamAccess: { fileStartPosition: 0, requestedOctetCount: 400 } },
    };
    await expect(chiller.ask('atomicReadFile', certificate, us)).resolves.toBe('complexAck');
    // Addresses the virtual device behind the program by its network and a two-octet address, high
    // octet first: 5000 becomes 19 and 136, as 19 × 256 + 136 = 5000.
    const behind = { network, address: Buffer.of(VIRTUAL >> 8, VIRTUAL & 255) };
    const name = { objectIdentifier: { type: DEVICE, instance: VIRTUAL }, propertyIdentifier: 77 };
    await expect(chiller.ask('readProperty', name, { ...us, behind })).resolves.toBe('complexAck');
}

/** Everything that the program has written, and the report that users send to support. */
async function whatIsTold(program: Driver, { open, press }: Page): Promise<string> {
    const { main, documents } = program;
    await open();
    // Diverts the copied text into the document's title, which the test can read from outside
    // without access to a clipboard. This must be in place before the button is pressed.
    await main.evaluate(() => {
        navigator.clipboard.writeText = async text => void (document.title = text);
    });
    await press('Copy a report for support');
    // Yields `false` until the title holds the report, and then the title itself, which `until`
    // hands on.
    const report = await until('the report is copied', async () => {
        const title = await main.title();
        return title.includes('Connection steps') && title;
    });
    // Reads binary files along with text. Latin-1 turns every octet into one character, so nothing
    // is lost to decoding and a plain ASCII secret can be found in any of them.
    const files = readdirSync(documents, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile());
    return [report, ...files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1'))].join('\n');
}

it.runIf(canIsolate)(
    'says on the Connect page what keeps us from a hub, joins with credentials of every form, works there, and tells no secret',
    async () => {
        const network = { BACnetIP: { enabled: false }, BACnetSC: { enabled: true, connectTimeoutMs: 3000 } };
        // Only BACnet/SC is enabled, so the work on the building has to go through the hub.
        // Logging is turned up to its most talkative level, which gives the search for secrets as
        // much text as possible.
        const program = await StartProgram({
            hubs: true,
            devices: [...SmallBuilding(), Restorable(CHILLER, { name: 'Chiller' })],
            settings: { network },
            environment: { LOG_LEVEL: 'silly', BACNET_SC_VERBOSE_TRANSPORT_LOGS: 'true' },
        });
        const { identity, primary } = program.hubs!;
        const at = onConnectPage(program);
        await at.page.getByText('Enter the hub address.').waitFor();
        expect(await at.banner.count()).toBe(0);

        // A copy is used because the original is still needed. What counts is the user that the
        // program runs as, so the owner of its process is looked up: mode 0 doesn't stop root, but
        // a deleted file can't be read by anyone.
        const closed = program.file('closed.pem', readFileSync(identity.certificate));
        chmodSync(closed, 0);
        if (statSync(`/proc/${program.process.id}`).uid === 0) rmSync(closed); // root may read all that is there
        at.configure({ clientCertificateFile: closed });
        // The answer has to be ready before the button opens the file dialog.
        program.dialogs.answer(at.file);
        await at.press('Choose a configuration');
        await at.page.getByText("This file can't be read.").waitFor();

        await meetEveryTrouble(program, at);
        await joinWithEveryForm(program, at);
        await workThere(program);

        const told = await whatIsTold(program, onConnectPage(program));
        // Takes the second line of the PEM file, the first one of key data; the line above it is
        // the same in other keys.
        const [, line = ''] = readFileSync(identity.key, 'utf8').split('\n');
        // Each secret is sought as text and as the hex of its characters, since a log of raw
        // octets would show only the latter.
        for (const secret of [line, KEY_PASSWORD, DEVICE_PASSWORD]) {
            expect(told.includes(secret), secret).toBe(false);
            expect(told.toLowerCase().includes(Buffer.from(secret).toString('hex')), `${secret} as hex`).toBe(false);
        }
        // The key could also be written as hex of its decoded octets. A full PEM line of 64
        // characters decodes to 48 octets, and the last 12 are taken because the data begins with
        // fields that describe the key.
        const scalar = Buffer.from(line, 'base64').subarray(-12).toString('hex');
        expect(told.toLowerCase().includes(scalar), 'the key as hex').toBe(false);
        // Has an independent decoder go through all that the hub heard in the whole test; a single
        // malformed message fails it.
        const frames = primary.heard.map(octets => ({ networkType: 2 as const, octets }));
        expect(tsharkDecode(frames).flatMap(({ complaints }) => complaints)).toEqual([]);
        expect(program.consoleProblems).toEqual([]);
    },
    600_000,
);
