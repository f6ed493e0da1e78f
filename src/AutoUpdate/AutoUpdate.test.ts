/*
 * Checks the update check against a played update service, and its helpers by themselves. The
 * first two tests open the services, initialize the updater that the module shares among its
 * callers, set an answer and compare what the check returns or throws. The remaining ones call the
 * comparison of versions, the check of links, the normalizing of the base address and the log line
 * directly, without a service.
 */
import { describe, expect, it } from 'vitest';
import { OpenServices } from '../../test/program/OpenServices';
import type { PlayedAnswer } from '../../test/program/Services';
import { FULL_VERSION, TRUSTED_DOWNLOAD_DOMAIN } from '../Common/BuildSettings';
import { Updater } from '../Platform/CloudClient';
import {
    CheckDownloadUrl,
    CheckForUpdates,
    DescribeUpdateError,
    InitializeCloudflareAutoUpdater,
    NormalizeBaseUrlHost,
} from './AutoUpdate';

const LATEST = '/releases/latest';

it('tells of a newer version, with the link and the file that the service chose for this platform', async () => {
    const services = await OpenServices();
    // Without an argument the base address comes from the environment or the build. This call
    // follows the opening of the services, and the result below must name their address.
    InitializeCloudflareAutoUpdater();
    // The space is there on purpose: the link must come back with "%20", while the file name keeps
    // its space.
    const release = { version: '99.10.0', url: `${services.address}/a b.AppImage`, file: 'a b.AppImage', sha256: 'ab12' };
    services.answer(LATEST, { body: release });
    expect(await CheckForUpdates()).toEqual({
        ...release,
        updateAvailable: true,
        baseUrl: services.address,
        appName: 'quorvane-bacnet-brindor',
        currentVersion: FULL_VERSION,
        url: `${services.address}/a%20b.AppImage`,
    });
    // The question is compared as a whole, so a parameter that is added or dropped fails here too.
    const question = new URL(services.requests[0]!.path, services.address).searchParams;
    expect(Object.fromEntries(question)).toEqual({
        app: 'quorvane-bacnet-brindor',
        platform: process.platform,
        arch: process.arch,
        linuxPackageFormat: 'appimage',
        windowsSigner: 'Quorvane',
    });

    // A link to a foreign host doesn't hide the newer version: the update is still told, with an
    // empty link. The answer names no file, which gives an empty text as well.
    services.answer(LATEST, { body: { version: '99.11.0', url: 'https://example.org/virus' } });
    expect(await CheckForUpdates()).toMatchObject({ updateAvailable: true, version: '99.11.0', url: '', file: '' });
    services.answer(LATEST, { body: { version: FULL_VERSION } });
    expect(await CheckForUpdates()).toMatchObject({ updateAvailable: false, version: FULL_VERSION });
});

it('says in one sentence why it knows of none', async () => {
    const services = await OpenServices();
    InitializeCloudflareAutoUpdater();
    // Each message has a sentence for the user and, in brackets, the failure's code and detail.
    // The 302 shows that a redirect isn't followed but counts as an error. The page of a Wi-Fi
    // login stands for an answer with status 200 that isn't JSON.
    const answers: [PlayedAnswer, string][] = [
        [{ status: 503 }, 'The update server answered with an error. (http: HTTP status 503)'],
        [
            { status: 302, headers: { Location: '/elsewhere' } },
            'The update server answered with an error. (http: HTTP status 302)',
        ],
        [
            { body: '<html>Welcome to our Wi-Fi</html>' },
            "The update server's answer could not be read. (malformed: the answer is no JSON)",
        ],
        [
            { body: { version: '<b>9</b>' } },
            "The update server's answer could not be read. (malformed: the answer names no version)",
        ],
        [{ body: { version: '9', url: 5 } }, `The update server's answer could not be read. (malformed: "url" is no short text)`],
    ];
    for (const [answer, message] of answers) {
        services.answer(LATEST, answer);
        await expect(CheckForUpdates()).rejects.toThrow(message);
    }
    services.goAway();
    await expect(CheckForUpdates()).rejects.toThrow(/^The update server could not be reached\. \(network: .*ECONNREFUSED/);
    // This address fails with another detail than the refused connection above: the build is taken
    // to name no service at all.
    InitializeCloudflareAutoUpdater({ baseUrl: 'https://updates.quorvane.invalid' });
    await expect(CheckForUpdates()).rejects.toThrow(
        'The update server could not be reached. (network: this build names no such service)',
    );
});

// Parts are compared as numbers, so 0.10.0 is newer than 0.9.0 although it sorts before it as
// text. Missing parts count as zero, as 1.2 equals 1.2.0.0. A pre-release is older than its
// release, beta.2 is older than beta.10, and what follows "+" decides nothing.
it.each([
    ['0.9.0', '0.10.0', true],
    ['0.10.0', '0.9.9', false],
    ['1.2', '1.2.0.0', false],
    ['1.2.0.3', '1.2.0', false],
    ['1.2.0-beta.2', '1.2.0', true],
    ['1.2.0', '1.2.0-beta.2', false],
    ['1.2.0-beta.2', '1.2.0-beta.10+5', true],
    ['1.2.0+7', '1.2.0+8', false],
])('after %s, %s is newer: %s', (current, latest, isNewer) => expect(new Updater('').isNewer(current, latest)).toBe(isNewer));

// The third link puts "evil" right before the maker's domain without a dot, so it ends in the same
// letters but is another host. The first shows that the case of a host doesn't matter.
describe('a download link', () => {
    const base = 'https://updates.example.org';
    it.each([
        ['https://UPDATES.example.org/x', 'https://updates.example.org/x'],
        [`https://files.${TRUSTED_DOWNLOAD_DOMAIN}/x`, `https://files.${TRUSTED_DOWNLOAD_DOMAIN}/x`],
        [`https://evil${TRUSTED_DOWNLOAD_DOMAIN}/x`, ''],
        ['https://example.org/x', ''],
        ['http://updates.example.org/x', ''],
        ['https://me@updates.example.org/x', ''],
        ['file:///bin/sh', ''],
        ['x', ''],
        ['', ''],
    ])('%s is taken as "%s"', (link, taken) => expect(CheckDownloadUrl(link, base)).toBe(taken));
});

it('keeps scheme, host and port of the base address, and falls back from what is none', () => {
    expect(NormalizeBaseUrlHost(' https://Example.org:8443/a/?b ')).toBe('https://example.org:8443');
    // "example" can't be parsed at all. "example.org:8443" can, with "example.org:" as its scheme,
    // and must be caught by its missing origin.
    for (const wrong of ['example', 'example.org:8443']) expect(NormalizeBaseUrlHost(wrong)).toBe(NormalizeBaseUrlHost());
});

it('describes a failure in one line, with what is known of it', () => {
    // The fields are given as Node and HTTP clients put them on errors, to fix their order in the
    // line. Without an error the platform is still told.
    const error = Object.assign(new Error('no way', { cause: new Error('the cable') }), {
        code: 'EHOSTDOWN',
        errno: -112,
        response: { status: 500, data: { a: 1 } },
    });
    const platform = `platform=${process.platform} arch=${process.arch}`;
    expect(DescribeUpdateError(error, { baseUrl: 'https://a', appName: 'b' })).toBe(
        `baseUrl=https://a appName=b ${platform} message=no way code=EHOSTDOWN errno=-112 cause=the cable responseStatus=500 responseData={"a":1}`,
    );
    expect(DescribeUpdateError(undefined)).toBe(`${platform} error=<empty>`);
});
