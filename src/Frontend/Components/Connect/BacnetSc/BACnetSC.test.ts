/*
 * Exercises the BACnet/SC page of the connect dialog against a fake host, then the plain text
 * functions beside it. A dialog test calls show, which builds the host and mounts the dialog,
 * presses buttons by their captions, and checks the page text or what the host was sent. The
 * variables host, dialog and needsPassword are shared by the helpers; show replaces the first two
 * and beforeEach resets the third. The last test reads the settings of the host that an earlier
 * dialog test left behind, so it can't run alone.
 */
import { DOMWrapper, enableAutoUnmount, flushPromises, mount, type VueWrapper } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createBacnetScConfigurationFields } from '../../../../Common/BacnetScConfiguration';
import { createBacnetScSteps } from '../../../../Common/BacnetScConnectionSteps';
import type { BacnetScCertificateSummary } from '../../../../Common/Records/BacnetSc';
import type { BrindorState } from '../../../../Common/Records/BrindorState';
import type { NetworkState } from '../../../../Common/Records/Network';
import { ApplicationSettings, EventNames } from '../../../bridge';
import { FakeBridge, type FakeHost } from '../../../bridge/testing';
import { useBrindorStore } from '../../../stores/Brindor';
import { useNetworkStateStore } from '../../../stores/NetworkState';
import ConnectDialog from '../ConnectDialog.vue';
import { BuildDiagnosticsReport, CertificateVerdict, ExpiryLabel, TrustAnchorWarning } from './DiagnosticsTexts';
import { BuildPackageSummaryRows, HubAddressError } from './FieldTexts';
import ImportDialog from './ImportDialog.vue';

/**
 * Searching the whole body also finds dialogs that are rendered outside the mounted component.
 */
const page = new DOMWrapper(document.body);
/**
 * The caption must match in full, so "Connect" doesn't find "Stop connecting". A missing button
 * gives undefined, and a press on it then fails the test.
 */
const button = (text: string) => page.findAll('button').find(one => one.text() === text)!;
const press = async (text: string) => (await button(text).trigger('click'), flushPromises());
const block = {
    enabled: true,
    primaryHub: 'wss://10.0.0.5:4443',
    caCertificateFile: '/sc/ca.pem',
    clientCertificateFile: '/sc/own.pem',
    clientPrivateKeyFile: '/sc/own.key',
};
let host: FakeHost;
/**
 * The host reads this when it is asked, not when it is set up, so a test may set it before or
 * after show.
 */
let needsPassword: boolean;
let dialog: VueWrapper;

/**
 * Writes the state straight into the store, as if the network had reported it. The error code is
 * the same for each message, so a test that expects different behaviour for two failures relies on
 * the wording alone.
 */
async function report(state: NetworkState, message = ''): Promise<void> {
    const error = message ? ({ code: 'CONNECTION_FAILED', message } as const) : null;
    useNetworkStateStore().applyStateChange({ networkName: 'BACnetSC', enabled: true, state, error });
    await flushPromises();
}

/**
 * What is passed in `more` overrides the block of the same name. The host and its answers must
 * stand before the mount, because the dialog may ask for them while it is being set up.
 */
async function show(more: object = {}): Promise<void> {
    host = FakeBridge({ settings: { network: { BACnetIP: { enabled: false }, BACnetSC: { ...block, ...more } } } });
    host.serve('NeedsKeyPassword', async () => needsPassword);
    host.serve('ReadFileAsHex', async () => ({ ok: false, reason: 'Too large', size: 9 }));
    host.serve('ResolveRouteToHub', async () => ({ usesText: 'Brindor will use: eth0', warning: '' }) as never);
    useBrindorStore().applyState({ brindor: { instance: 7, name: '' }, activeTransport: null } as BrindorState);
    useBrindorStore().openConnect();
    dialog = mount(ConnectDialog, { attachTo: document.body });
    await flushPromises();
}
/**
 * A function, because the list of what was sent grows during a test and has to be read anew for
 * each check.
 */
const connects = () => host.sent('broker:NetworkConnect').map(({ parameters }) => parameters.BACnetSC);
const tests = () => host.sent('broker:BACnetSCTestConnection') as { parameters: object }[];

async function importFile(): Promise<void> {
    await press('Import certificates');
    // The event stands for a finished import, so the steps inside the import dialog are not gone
    // through here.
    dialog.getComponent(ImportDialog).vm.$emit('imported', '/sc/new.config');
    await flushPromises();
}

async function typePassword(password: string): Promise<void> {
    await page.get('input[type=password]').setValue(password);
    // The password is asked for in a dialog on top of the connect dialog; the last one in the
    // document is the one to confirm.
    await page.findAll('[role=dialog]').at(-1)!.get('[data-variant=primary]').trigger('click');
    await flushPromises();
}

// The dialogs are attached to the body, and page searches all of it: one left from an earlier test
// would be found as well.
enableAutoUnmount(afterEach);
beforeEach(() => {
    setActivePinia(createPinia());
    needsPassword = false;
});

describe('the BACnet/SC settings', () => {
    it('read the chosen configuration again before each connect', async () => {
        await show({ configFilePath: '/sc/site.config' });
        const parsedConfiguration = createBacnetScConfigurationFields({ ...block, primaryHub: 'wss://new/' });
        host.serve('LoadBacnetScConfiguration', async ({ path }) => ({
            ...{ configText: '', configFilePath: path, extractedDirectory: '' },
            parsedConfiguration,
        }));
        await press('Connect');
        // Neither the block nor the fields above name validateHubCertificate, so true is what a
        // default fills in.
        expect(connects()).toMatchObject([{ enabled: true, primaryHub: 'wss://new/', validateHubCertificate: true }]);

        host.serve('LoadBacnetScConfiguration', () => Promise.reject(new Error('BACnet/SC configuration XML is empty.')));
        // Ends the first attempt, so that the next press starts a new one.
        await report('failed', 'The hub is gone.');
        await press('Connect');
        expect(page.text()).toContain('BACnet/SC configuration XML is empty.');
        // Still one request: a file that can't be read stops the second connect before anything is
        // sent.
        expect(connects()).toHaveLength(1);
    });

    it('ask once for the password of a key, and say when it is wrong', async () => {
        needsPassword = true;
        await show();
        await press('Connect');
        // Nothing may leave until the password has been typed.
        expect(connects()).toEqual([]);
        await typePassword('plantroom');
        expect(connects()).toMatchObject([{ clientPrivateKeyPassword: 'plantroom' }]);
        // A failure for another reason keeps the password, so the test that follows sends it
        // without asking again.
        await report('failed', 'The hub is gone.');
        await press('Test the connection');
        expect(tests()).toMatchObject([{ parameters: { clientPrivateKeyPassword: 'plantroom' } }]);

        await press('Connect');
        await report('failed', 'BACnet/SC private-key password was rejected (BAD_DECRYPT): it does not decrypt key=/sc/own.key.');
        expect(page.text()).toContain('The password was rejected');
        // A rejection alone opens no prompt; the user has to press Retry password first.
        expect(page.find('input[type=password]').exists()).toBe(false);
        await press('Retry password');
        await typePassword('better');
        expect(connects().at(-1)).toMatchObject({ clientPrivateKeyPassword: 'better' });
        // Both passwords went out in requests, yet neither may show up in the log.
        expect(host.log.join()).not.toMatch(/plantroom|better/);
    });

    it('tell a failure by the step on which it stopped', async () => {
        await show();
        await press('Connect');
        const steps = createBacnetScSteps();
        // Index 2 is the third step, in line with "step 3 of 7" in the message below.
        Object.assign(steps[2]!, {
            status: 'failed',
            detail: 'Nothing answered.',
            remedy: 'Check the port.',
            raw: 'ECONNREFUSED',
        });
        host.deliver('BACnetSCDiagnostics', {
            ...{ steps, certificates: [], reachedStep: 'resolve', primaryHub: 'wss://10.0.0.5:4443/', lastError: '' },
            timestamp: '',
        });
        await report('failed', 'Failed at step 3 of 7');
        // The heading and the detail stand in neighbouring elements, whose texts are joined
        // without a space.
        expect(page.text()).toContain('Connection failedNothing answered.');
        expect(page.text()).toContain('Network state: failed | Failed at step 3 of 7');
        // Anchored at the start: the banner has to open with the step that failed, followed by its
        // detail and its remedy, and not with the general message of the network.
        expect(page.get('[data-error-banner]').text()).toMatch(
            /^Stopped at: Reach the hub's port. Nothing answered.\s*What to do: Check the port./,
        );
        expect(button('Connect').attributes('aria-busy')).not.toBe('true');
    });

    it('end a test that nobody can answer any more', async () => {
        await show();
        // The client is gone before the test is started, so no result will ever be delivered. The
        // page has to end the test by itself instead of staying busy.
        host.deliver('frontend:BACnetClientStopped');
        await press('Test the connection');
        expect(page.text()).toContain('The test has failed.');
        expect(button('Test the connection').attributes('aria-busy')).not.toBe('true');
    });

    it('show no result beside another configuration, and tell one that can’t be read from a failed test', async () => {
        await show();
        // Whatever the field holds by then, this result is about the hub in block.
        const hearTest = () =>
            host.deliver('BACnetSCDiagnostics', {
                ...{ source: 'test', ok: true, message: 'Fine.', steps: createBacnetScSteps(), certificates: [] },
                ...{ reachedStep: 'upgrade', primaryHub: block.primaryHub, lastError: '', timestamp: '' },
            } as never);
        hearTest();
        await flushPromises();
        expect(page.text()).toContain('The test has passed.');
        host.answer(EventNames.EVENT_MAIN_SELECT_FILE, () => '/sc/site.config');
        // The file fails to load, which must be worded as a fault of the configuration although a
        // test result was on show just before.
        host.serve('LoadBacnetScConfiguration', () => Promise.reject(new Error('It is empty.')));
        await press('Choose a configuration');
        expect(page.text()).toContain("The configuration can't be used. It is empty.");
        expect(page.text()).not.toContain('The test has failed.');
        // Found by its present value and kept, since after the first edit it could no longer be
        // found that way.
        const field = page.findAll('input').find(({ element }) => element.value === block.primaryHub)!;
        // The result was for the former address, so an edit has to take it away.
        await field.setValue('wss://10.0.0.6:4443');
        expect(page.text()).not.toContain('The test has passed.');

        await press('Test the connection');
        // The address changes while the test is still running. Its late result then belongs to
        // another configuration: it may not be shown, but it must still end the busy state.
        await field.setValue('wss://10.0.0.7:4443');
        hearTest();
        await flushPromises();
        expect(page.text()).not.toContain('The test has passed.');
        expect(button('Test the connection').attributes('aria-busy')).not.toBe('true');
    });

    // Each row has the words for the title and the action that should clear the message.
    it.each([
        ['another choice', () => press('Choose a configuration')],
        ['an edit', async () => (await press('Edit'), await press('Save'))],
        ['an import', importFile],
        ['what is typed', () => press('Enter the values here instead')],
    ])('tell of a configuration that can’t be used until %s takes its place', async (_, replace) => {
        await show({ configFilePath: '/sc/site.config' });
        const parsedConfiguration = createBacnetScConfigurationFields(block);
        // Only the empty file fails, so whichever other path an action brings can be loaded.
        host.serve('LoadBacnetScConfiguration', async ({ path }) => {
            if (path === '/sc/empty.config') throw new Error('It is empty.');
            return { configText: '', configFilePath: path, extractedDirectory: '', parsedConfiguration };
        });
        host.serve('ResolveRelativePath', ({ target }) => target);
        host.serve('WriteBacnetScConfiguration', async () => ({ copied: [] }) as never);
        // Handed out in this order: the first choice causes the message, and a second one, made by
        // the first row, gets a file that loads.
        const choices = ['/sc/empty.config', '/sc/other.config'];
        host.answer(EventNames.EVENT_MAIN_SELECT_FILE, () => choices.shift()!);
        await press('Choose a configuration');
        await press('Test the connection');
        expect(page.text()).toContain("The configuration can't be used.");
        await replace();
        expect(page.text()).not.toContain("The configuration can't be used.");
    });

    it('keep the hub while its address is mistyped or emptied, and hold Connect back meanwhile', async () => {
        await show({ secondaryHub: 'wss://10.0.0.6:4443' });
        // Read anew at each call, since the settings change with each edit.
        const saved = () => host.savedSettings.network.BACnetSC;
        const fields = page.findAll('input').filter(({ element }) => element.value.startsWith('wss:'));
        // The second hub is optional, so emptying it is saved at once, unlike the first.
        await fields[1]!.setValue('');
        for (const text of ['10.0.0.9', '']) {
            await fields[0]!.setValue(text);
            expect(button('Connect').attributes('disabled')).toBeDefined();
            expect(saved()).toMatchObject({ primaryHub: block.primaryHub, secondaryHub: '' });
        }
        // Leaving the field doesn't bring the saved address back, so what is seen remains what was
        // typed.
        await fields[0]!.trigger('blur');
        expect(fields.map(({ element }) => element.value)).toEqual(['', '']);
        // A change of the setting from elsewhere does replace the text, even though the field was
        // left empty.
        ApplicationSettings.settings.network.BACnetSC.primaryHub = 'wss://10.0.0.9:4443';
        await flushPromises();
        expect(fields[0]!.element.value, 'as an import brings it').toBe('wss://10.0.0.9:4443');
    });

    it('say in view that the hub isn’t checked, and let a mended file be used', async () => {
        // The address in the settings is no valid one, yet Connect stays enabled: with a chosen
        // file, the values are read from it again at the connect.
        await show({ configFilePath: '/sc/imported/config.config', validateHubCertificate: false, primaryHub: 'http://typo' });
        expect(page.text()).toContain("The hub's certificate isn't checked.");
        // A file named config.config says little, so the page shows its folder instead.
        expect(page.text()).toContain('imported');
        expect(page.text()).not.toContain('config.config');
        expect(button('Connect').attributes('disabled')).toBeUndefined();
    });

    it('ask once for a password that was rejected, not at each opening', async () => {
        // Reported before the dialog is mounted, so the rejection is already in the store when the
        // page opens and counts as old.
        await report('failed', 'BACnet/SC private-key password was rejected (BAD_DECRYPT): it does not decrypt key=/sc/own.key.');
        await show();
        expect(page.text()).not.toContain('The password was rejected');
    });

    it('say so when the clipboard refuses the report', async () => {
        await show();
        // Refuses a single write. The spy is on a global object, so it has to be restored below
        // for the tests that follow.
        const write = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('Refused'));
        await press('Copy a report for support');
        expect(button("Couldn't copy")).toBeDefined();
        write.mockRestore();
    });

    it('can call a connect off, which leaves the page ready', async () => {
        await show();
        await press('Connect');
        await press('Stop connecting');
        // The request names the network to be left, so that others stay connected.
        expect(host.sent('broker:NetworkDisconnect')).toEqual(['BACnetSC']);
        // The page waits for this state before it offers Connect again; the second request then
        // shows that nothing was left over from the first.
        await report('disconnected');
        await press('Connect');
        expect(connects()).toHaveLength(2);
    });

    it('can call a connect off while its files are still read', async () => {
        await show({ configFilePath: '/sc/site.config' });
        // Takes over the reject of the pending read once the file is asked for, so the test can
        // let it fail after the user has already stopped.
        let fail = (_reason: Error) => {};
        host.serve('LoadBacnetScConfiguration', () => new Promise((_, reject) => (fail = reject)));
        await press('Connect');
        await press('Stop connecting');
        fail(new Error('The drive is gone.'));
        await flushPromises();
        // The connect was called off before its request was sent, so there is nothing to
        // disconnect either.
        expect([connects(), host.sent('broker:NetworkDisconnect')]).toEqual([[], []]);
        // The error comes after the stop and concerns nobody any more, so it must not be shown.
        expect(page.text()).not.toContain('The drive is gone.');
        expect(button('Connect').attributes('aria-busy')).not.toBe('true');
    });
});

it('takes only addresses of hubs', () => {
    // Capitals in the scheme and spaces around the address are accepted. An empty address is no
    // problem unless it is required, as the last check shows.
    for (const address of ['wss://10.0.0.5:4443', ' WSS://10.0.0.5 ', '']) expect(HubAddressError(address), address).toBe('');
    // A missing scheme and a missing host get the same hint. "C:\hub" reads as if it had a scheme
    // of its own, so it gets the other one.
    for (const [address, problem] of [
        ['10.0.0.5:4443', 'Enter a wss:// address'],
        ['wss://', 'Enter a wss:// address'],
        ['ws://10.0.0.5', 'must start with wss://'],
        ['C:\\hub', 'must start with wss://'],
    ] as const)
        expect(HubAddressError(address), address).toContain(problem);
    expect(HubAddressError(' ', { required: true })).toBe('Enter the hub address.');
});

it('sums up what a connection needs', () => {
    // Flattens a row into "value: status note"; the trim removes the space that an empty note
    // leaves.
    const status = (settings: object, probes = {}, options = {}) =>
        BuildPackageSummaryRows(settings, probes, options).map(row => `${row.value}: ${row.status} ${row.note}`.trim());
    // The four rows are the hub, the CA certificate, the client certificate and the private key,
    // in that order.
    expect(status({})).toEqual(Array(4).fill('Not set: missing'));
    // The results are looked up by the full path, while the row shows the file name only, for
    // paths with slashes and with backslashes.
    const files = { '/a/ca.pem': { found: true }, 'C:\\a\\own.key': { found: true } };
    const settings = { primaryHub: 'ws://a', caCertificateFile: '/a/ca.pem', clientPrivateKeyFile: 'C:\\a\\own.key' };
    expect(status(settings, files, { encryptedKey: true })).toEqual([
        'ws://a: missing not a wss:// address',
        'ca.pem: found',
        'Not set: missing',
        'own.key: found password protected',
    ]);
    // One .p12 file settles both the certificate and the key, without a probe and in capitals too.
    // The hub and the CA are still missing, hence the check for a part of the rows.
    expect(status({ clientCertificateFile: '/a/id.P12' })).toEqual(
        expect.arrayContaining(['From the .p12: ok', 'id.P12: ok In the .p12']),
    );
});

it('words certificates, and reports all but the password', () => {
    // A fixed noon makes the days exact. They are rounded down: an hour ago is already day -1,
    // "Expired 1 day ago", 24 hours ahead is 1 day, and one hour ahead is 0, "Expires today". An
    // end that is no date counts as valid.
    const now = Date.parse('2026-01-10T12:00:00Z');
    expect(
        ['2026-01-10T11:00:00Z', '2026-01-11T12:00:00Z', '2026-01-10T13:00:00Z', 'never'].map(end => ExpiryLabel(end, now)),
    ).toEqual(['Expired 1 day ago', 'Expires in 1 day', 'Expires today', 'valid']);
    const hub = {
        role: 'hubPresented',
        roleLabel: "Hub's certificate",
        error: '',
        issuer: 'O=Lab, CN=Other, C=X',
    } as BacnetScCertificateSummary;
    // Only the CN is taken from the issuer, here Other. No name of a configured CA is given, so
    // "your CA" stands in its place.
    expect(CertificateVerdict({ ...hub, issuedByTrustedCa: false })).toContain(
        "issued by 'Other', but your package trusts 'your CA'",
    );
    // Null means that the issuer could not be judged, which is not the same as false and gives no
    // verdict.
    expect(CertificateVerdict({ ...hub, issuedByTrustedCa: null })).toBe('');
    // Set up as the trusted CA although it is no certificate authority. That is worth a warning
    // only while the hub's certificate isn't issued by a trusted one.
    const trusted = { ...hub, role: 'configuredCa', isCertificateAuthority: false } as const;
    const warnings = [false, true].map(issuedByTrustedCa => TrustAnchorWarning([trusted, { ...hub, issuedByTrustedCa }]));
    expect(warnings).toEqual([expect.stringContaining('nothing can chain to it'), '']);
    // The password is put in on purpose, so that its absence from the report below proves
    // something.
    const settings = { ...host.savedSettings.network.BACnetSC, clientPrivateKeyPassword: 'plantroom' };
    const text = BuildDiagnosticsReport({
        settings,
        hubUri: '',
        steps: createBacnetScSteps(),
        certificates: [hub],
        diagnostics: [],
    });
    // The spaces count: the report lines up its columns, and these checks hold the exact widths.
    expect(text).toContain('  1. Settings ready         PENDING\n');
    expect(text).toContain('    issuer:  O=Lab, CN=Other, C=X\n');
    expect(text).not.toContain('plantroom');
});
