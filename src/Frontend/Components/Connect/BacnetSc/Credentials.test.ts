/*
 * Mounts the whole connect dialog against a fake host and works it as a user would, through button
 * texts and field labels. Each test calls `show` first, which builds the host, fills the store and
 * opens the dialog; the test then replaces single handlers to stage a failure or the next answer.
 * Results are read from the page text, the saved settings, the messages sent to the host and the
 * recorded writes. `host`, `chosen` and `written` are shared between the helpers and the tests, so
 * each is set anew for every test.
 */
import { DOMWrapper, enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createBacnetScConfigurationFields, type LooseConfigurationFields } from '../../../../Common/BacnetScConfiguration';
import type {
    BacnetScImportChoice,
    BacnetScImportDevice,
    BacnetScImportFindings,
    PendingCertificateRequest,
} from '../../../../Common/Records/BacnetScImport';
import type { BrindorState } from '../../../../Common/Records/BrindorState';
import { FakeBridge, type FakeHost } from '../../../bridge/testing';
import { useBrindorStore } from '../../../stores/Brindor';
import ConnectDialog from '../ConnectDialog.vue';

/**
 * Searches the document body instead of the mounted wrapper, so that content rendered elsewhere in
 * the document is found too.
 */
const page = new DOMWrapper(document.body);
/**
 * The text must match exactly, so 'Save' doesn't hit 'Save as…'. Of several equal buttons the last
 * in document order wins. A missing one only fails where the result is used.
 */
const button = (text: string) => page.findAll('button').findLast(one => one.text() === text)!;
/**
 * The click is awaited first, then the promises it set off, so a test can check the page right
 * after `press`.
 */
const press = async (text: string) => (await button(text).trigger('click'), flushPromises());
/**
 * Goes from the label's `for` to the element with that id. The id is escaped because it may hold
 * characters that mean something else in a selector.
 */
const fieldOf = (label: string) => {
    const caption = page.findAll('label').findLast(one => one.text() === label)!;
    return page.get<HTMLInputElement>(`#${CSS.escape(caption.attributes('for')!)}`);
};

const HUB = 'wss://10.0.0.5:4443';
let host: FakeHost;
/**
 * The path that both file dialogs answer with. While it is '', the save dialog accepts the
 * suggested name instead.
 */
let chosen: string;
let written: { path: string; fields: LooseConfigurationFields }[];

/**
 * `more` is merged into the BACnet/SC settings, for example a `configFilePath` to start from. It
 * makes a new host, so a test has to replace handlers after this call, not before.
 */
async function show(more: object = {}): Promise<void> {
    host = FakeBridge({ settings: { network: { BACnetIP: { enabled: false }, BACnetSC: { enabled: true, ...more } } } });
    host.serve('NeedsKeyPassword', async () => false);
    host.serve('ReadFileAsHex', async () => ({ ok: false, reason: 'Too large', size: 9 }));
    host.serve('ResolveRouteToHub', async () => ({ usesText: '', warning: '' }) as never);
    host.serve('ListBacnetScCertificateRequests', async () => []);
    // Absolute and empty targets come back as they are. Others are joined without being
    // normalized: 'ca.pem' against '/unpacked/bacnetsc.config' gives
    // '/unpacked/bacnetsc.config/../ca.pem', the very text that the template test expects.
    host.serve('ResolveRelativePath', ({ base, target }) => (/^\/|^$/.test(target) ? target : `${base}/../${target}`));
    // A .bacnetsc package reports a configuration in another folder, as if it had been unpacked;
    // any other path is echoed.
    host.serve('LoadBacnetScConfiguration', async ({ path }) => ({
        ...{ configText: '', extractedDirectory: '' },
        configFilePath: path.endsWith('.bacnetsc') ? '/unpacked/bacnetsc.config' : path,
        parsedConfiguration: createBacnetScConfigurationFields({
            primaryHub: HUB,
            caCertificateFile: '/unpacked/ca.pem',
            clientCertificateFile: '/unpacked/device.p12',
        }),
    }));
    written = [];
    host.serve('WriteBacnetScConfiguration', async request => {
        written.push(request);
        return { configText: '', copied: ['/sc/device.p12'] };
    });
    host.answer('main:SelectFile', () => chosen);
    // Puts the suggestion into /sc once, whether or not it is there already: 'site.config' and
    // '/sc/site.config' both give '/sc/site.config'.
    host.answer('main:SaveFile', ({ defaultPath }) => chosen || `/sc/${defaultPath?.replace('/sc/', '')}`);
    // Instance 7 matches 'device-2' of the findings below, and not 'device-1'.
    useBrindorStore().applyState({ brindor: { instance: 7, name: '' }, activeTransport: null } as BrindorState);
    useBrindorStore().openConnect();
    mount(ConnectDialog, { attachTo: document.body });
    await flushPromises();
}

// A dialog left in the body would still be found by `page` in the next test.
enableAutoUnmount(afterEach);
beforeEach(() => {
    // Has to come before `show`, which uses the store; a new one keeps state from leaking between
    // tests.
    setActivePinia(createPinia());
    chosen = '';
});

const device = (id: string, instance: number, problems: string[] = []): BacnetScImportDevice => ({
    ...{ id, label: `Device ${instance}`, instance, port: '', subject: '', notAfter: 'Jan  5 10:00:00 2031 GMT', problems },
    checks: {
        ...{ chainsToIssuer: true, csrMatches: null, keyMatches: true, keyEncrypted: false, sanInstance: null, expired: false },
    },
});
/**
 * The matching device comes second and no default is named, so a dialog that simply took the first
 * one would fail. The blank hub address has to be filled in by the user.
 */
const findings: BacnetScImportFindings = {
    ...{ id: 'c-1', format: 'cari', sourcePath: '/mail/response.zip', primaryHub: '', secondaryHub: '' },
    ...{ validateHubCertificate: true, issuers: [], defaultDeviceId: '', problems: [], notes: [] },
    devices: [device('device-1', 3, ['No private key was found for this certificate.']), device('device-2', 7)],
};

it('imports the identity of this Brindor from what was handed over, and tests it', async () => {
    await show();
    let saved: BacnetScImportChoice | undefined;
    await press('Import certificates');
    host.serve('ReadBacnetScImportSource', () => Promise.reject(new Error('it is cut off')));
    chosen = '/mail/response.zip';
    await press('Choose a file…');
    expect(page.text()).toContain("That couldn't be read: it is cut off");

    host.serve('ReadBacnetScImportSource', async () => findings);
    await press('Choose a file…');
    expect(page.text()).toContain('expires 2031-01-05');
    // The name is made of the file's name and the device's number: 'response.zip' and 7. It
    // follows the choice, so picking device 3 turns it into 'response 3'.
    expect(fieldOf('Save as').element.value).toBe('response 7');
    expect(button('Import and test').attributes('disabled')).toBeDefined();
    await fieldOf('Hub address').setValue(HUB);
    await page.get('input[value=device-1]').setValue();
    expect(fieldOf('Save as').element.value).toBe('response 3');
    expect(page.text()).toContain('The certificate is for device 3, but this Brindor is device 7.');

    // The mismatch is only a warning: the press still reaches the host, whose refusal is shown
    // word for word.
    host.serve('SaveBacnetScImport', () => Promise.reject(new Error("Device 3 has no private key, so it can't be used.")));
    await press('Import and test');
    expect(page.text()).toContain("Device 3 has no private key, so it can't be used.");
    host.serve('SaveBacnetScImport', async choice => {
        saved = choice;
        return { folder: '/docs', configFilePath: '/docs/config.config' };
    });
    await page.get('input[value=device-2]').setValue();
    await press('Import and test');
    expect(saved).toMatchObject({ candidateId: 'c-1', deviceId: 'device-2', name: 'response 7', primaryHub: HUB });
    expect(host.savedSettings.network.BACnetSC.configFilePath).toBe('/docs/config.config');
    // Exactly one, so the refused import before it started no connection test.
    expect(host.sent('broker:BACnetSCTestConnection')).toHaveLength(1);
});

it('saves a template under a name of its own, and names the files that went along', async () => {
    await show({ configFilePath: '/sc/site.bacnetsc' });
    await press('Edit');
    expect(fieldOf('Issuer (CA) certificate').element.value).toBe('ca.pem');
    // `chosen` is '' here, so the suggested name is taken: 'site.bacnetsc' becomes 'site.config',
    // and the package itself isn't the target.
    await press('Save as…');
    expect(written).toMatchObject([
        { path: '/sc/site.config', fields: { caCertificateFile: '/unpacked/bacnetsc.config/../ca.pem', primaryHub: HUB } },
    ]);
    expect(page.text()).toContain('copied beside the configuration: device.p12.');
    expect(host.savedSettings.network.BACnetSC.configFilePath).toBe('/sc/site.config');

    await press('Edit');
    await press('New template');
    // Stopped by the blank hub address. The list of paths at the end has no entry for this press.
    await press('Save');
    expect(page.text()).toContain('Enter the hub address.');
    await fieldOf('Hub address').setValue(HUB);
    await fieldOf('Issuer (CA) certificate').setValue('/a/ca.pem');
    // A .pfx is enough without a private key, so that field stays empty.
    await fieldOf("This Brindor's certificate").setValue('/a/own.pfx');
    chosen = '/sc/other.config';
    await press('Save');
    expect(written.map(({ path }) => path)).toEqual(['/sc/site.config', '/sc/other.config']);
});

it('never writes over a configuration that another tool has added to', async () => {
    await show({ configFilePath: '/sc/other-tool.config' });
    const parsedConfiguration = createBacnetScConfigurationFields({
        ...{ primaryHub: HUB, caCertificateFile: '/sc/ca.pem', clientCertificateFile: '/sc/own.p12' },
    });
    // `Vendor` has no counterpart among the parsed fields, so writing those fields back would lose
    // it.
    const configText = '<BACnetSCConfigChannel><Vendor>x</Vendor></BACnetSCConfigChannel>';
    host.serve('LoadBacnetScConfiguration', async ({ path }) => ({
        ...{ configText, configFilePath: path, extractedDirectory: '', parsedConfiguration },
    }));
    await press('Edit');
    // The same path is refused and nothing is written. With '' the next save takes the suggested
    // name, which ends in '-copy'.
    chosen = '/sc/other-tool.config';
    await press('Save');
    expect(page.text()).toContain('Choose another name.');
    chosen = '';
    await press('Save');
    expect(written.map(({ path }) => path)).toEqual(['/sc/other-tool-copy.config']);
});

it('keeps a certificate request whose file was not saved, and tells when its answer is in', async () => {
    const request: PendingCertificateRequest = {
        ...{ folder: '/docs/r', instance: 7, portId: '1', name: 'brindor', createdAt: '2030-01-01T00:00:00.000Z' },
        ...{ zipFileName: 'request.zip', csrPem: 'CSR', keyFile: '/docs/r/key.pem', publicKeyFingerprint: 'ab' },
    };
    await show();
    // An empty path means that no place was chosen. The request exists all the same and has to
    // stay on the page.
    host.answer('main:SaveFile', () => '');
    // The list changes only once the request is made, so the page has to read it again to show
    // that it is waiting.
    host.serve('CreateBacnetScCertificateRequest', async () => {
        host.serve('ListBacnetScCertificateRequests', async () => [request]);
        return { request, zipHex: '504b' };
    });
    host.serve('RebuildBacnetScCertificateRequest', async () => ({ request, zipHex: '504b' }));
    await press('Request a certificate');
    expect(page.text()).toContain('The request has not been saved.');
    expect(page.text()).toContain('Waiting for the signed certificate.');

    const files: object[] = [];
    host.serve('WriteFileFromHex', async file => files.push(file));
    host.answer('main:SaveFile', () => '/mail/request.zip');
    await press('Save the request again');
    expect(files).toEqual([{ path: '/mail/request.zip', hex: '504b' }]);
    expect(page.text()).toContain('Saved /mail/request.zip');

    host.serve('ListBacnetScCertificateRequests', async () => [
        { ...request, imported: { importedAt: 'x', configFilePath: '', notAfter: '' } },
    ]);
    host.serve('CreateBacnetScCertificateRequest', () => Promise.reject(new Error('the disk is full')));
    await press('Request another certificate');
    expect(page.text()).toContain('The certificate request could not be made. the disk is full');
});
