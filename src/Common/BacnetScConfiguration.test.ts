/*
 * Checks that the configuration's text survives writing and reading, that names from older files
 * are understood, and that references to certificate files can be made and followed. No file or
 * folder is touched: the rules for paths and the answer to whether a file exists are handed in.
 * Windows and POSIX cases therefore run on either system. The tests share nothing but a small
 * helper that wraps elements in a root.
 */
import { posix, win32 } from 'node:path';
import { expect, test } from 'vitest';
import {
    buildBacnetScConfigurationText,
    createBacnetScConfigurationFields,
    formatBacnetScConfigurationReference,
    HasForeignElements,
    isBacnetScPackagePath,
    isPkcs12FilePath,
    parseBacnetScConfigurationText,
    resolveBacnetScConfigurationReference,
} from './BacnetScConfiguration';

/**
 * The attribute matters: the parser accepts whitespace as well as ">" after the root's name.
 */
const parseElements = (elements: string) =>
    parseBacnetScConfigurationText(`<BACnetSCConfigChannel version="1">${elements}</BACnetSCConfigChannel>`);

test('a configuration is written in ten lines and read back, whatever its values hold', () => {
    // The hub's "&lt;" is plain text here, so its "&" becomes "&amp;". The default formatter cuts
    // "certs\ca.pem" down to "ca.pem".
    expect(buildBacnetScConfigurationText({ primaryHub: 'wss://a/?x=1&lt;', caCertificateFile: 'certs\\ca.pem' })).toBe(
        `<?xml version="1.0" encoding="utf-8"?>
<BACnetSCConfigChannel>
    <Role>device</Role>
    <primaryHubURI>wss://a/?x=1&amp;lt;</primaryHubURI>
    <failoverHubURI></failoverHubURI>
    <operationalCertificate></operationalCertificate>
    <devicePrivateKeyFile></devicePrivateKeyFile>
    <issuerCertificate>ca.pem</issuerCertificate>
    <ValidateHubCertificate>true</ValidateHubCertificate>
</BACnetSCConfigChannel>`,
    );
    // Entities and bare characters stand side by side: were "&amp;" decoded first, "&amp;lt;"
    // would end as "<" instead of "&lt;".
    const fields = createBacnetScConfigurationFields({ primaryHub: `&lt;<>"'&amp;`, validateHubCertificate: false });
    expect(fields.validateHubCertificate).toBe('false');
    expect(parseBacnetScConfigurationText(buildBacnetScConfigurationText(fields))).toEqual(fields);
    // The values hold no capitals, so this compares nothing but the case of the tags.
    expect(parseBacnetScConfigurationText(buildBacnetScConfigurationText(fields).toLowerCase())).toEqual(fields);
});

test("older files and other tools' files are read; an element that is there, if empty, hides the older name", () => {
    const older = `<OwnCertificateFile>a.pem</OwnCertificateFile><OwnPrivateKeyFile> a.key
        </OwnPrivateKeyFile><HubCertificateFile>ca.pem</HubCertificateFile>`;
    // A missing role reads as '', not as the default "device", because the parser hands over ''
    // and not undefined.
    expect(parseElements(older)).toMatchObject({
        role: '',
        clientCertificateFile: 'a.pem',
        clientPrivateKeyFile: 'a.key',
        caCertificateFile: 'ca.pem',
        validateHubCertificate: 'true',
    });
    // The empty pair yields '' rather than undefined, which ends the search before
    // OwnCertificateFile.
    expect(parseElements(`${older}<operationalCertificate/><operationalCertificate></operationalCertificate>`)).toMatchObject({
        clientCertificateFile: '',
    });
    // What is neither "true" nor "false" leaves the check of the hub's certificate on.
    for (const [flag, read] of [
        [' FALSE ', 'false'],
        ['no', 'true'],
        ['', 'true'],
    ])
        expect(parseElements(`<ValidateHubCertificate>${flag}</ValidateHubCertificate>`).validateHubCertificate).toBe(read);
    expect(() => parseBacnetScConfigurationText(' \n')).toThrow('is empty');
    expect(() => parseBacnetScConfigurationText('<BACnetSCConfigChannel/>')).toThrow('must contain');
});

test('what another tool has put into a configuration is noticed', () => {
    // The URI's "<b>" is escaped when written, so it doesn't count as an element.
    const own = buildBacnetScConfigurationText({ primaryHub: 'wss://a/?<b>' });
    expect(HasForeignElements(own)).toBe(false);
    expect(HasForeignElements(own.replace('</BACnet', '<Vendor>x</Vendor></BACnet'))).toBe(true);
});

test('a file in the folder of its configuration is named from there', () => {
    // Case is ignored only under a drive letter. A relative configuration path, the folder itself
    // and "C:ca.pem", which has no separator after the drive, leave the file's path as it was.
    for (const [configuration, file, reference] of [
        ['C:\\Creds\\site.config', 'c:\\creds\\certs\\Ca.pem', 'certs/Ca.pem'],
        ['/home/u/sc/site.config', '/home/u/sc//ca.pem', 'ca.pem'],
        ['/home/u/sc/site.config', '/home/u/SC/ca.pem', '/home/u/SC/ca.pem'],
        ['/home/u/sc/site.config', '/home/u/sc/', '/home/u/sc/'],
        ['sc/site.config', '/home/u/sc/ca.pem', '/home/u/sc/ca.pem'],
        ['C:\\site.config', 'C:ca.pem', 'C:ca.pem'],
    ] as const)
        expect(formatBacnetScConfigurationReference(configuration, file), file).toBe(reference);
});

test('a reference leads to the file, also when the configuration came from another computer', () => {
    // `there` is the one path that exists; where it matches no place, the stated one is answered.
    // The blank reference answers '' although the folder "/sc" exists.
    for (const [pathApi, configuration, reference, there, file] of [
        [posix, '/sc/site.config', 'certs/ca.pem', '', '/sc/certs/ca.pem'],
        [posix, '/sc/site.config', 'certs\\ca.pem', '/sc/certs/ca.pem', '/sc/certs/ca.pem'],
        [posix, '/sc/site.config', 'C:\\Certs\\ca.pem', '/sc/ca.pem', '/sc/ca.pem'],
        [posix, '/sc/site.config', '/old/ca.pem', '/old/ca.pem', '/old/ca.pem'],
        [posix, '/sc/site.config', '/old/ca.pem', '/sc/ca.pem', '/sc/ca.pem'],
        [posix, '/sc/site.config', '/old/ca.pem', '', '/old/ca.pem'],
        [posix, '/sc/site.config', ' ', '/sc', ''],
        [win32, 'D:\\sc\\site.config', 'C:\\old\\ca.pem', 'D:\\sc\\ca.pem', 'D:\\sc\\ca.pem'],
    ] as const)
        expect(resolveBacnetScConfigurationReference(configuration, reference, path => path === there, pathApi)).toBe(file);
});

test('kinds of files go by their extension', () => {
    for (const path of ['identity.PFX', 'folder/a.p12/', ' b.p12 ']) expect(isPkcs12FilePath(path), path).toBe(true);
    // The dot of ".p12" stands at index 0, and "a.p12.pem" goes by its last extension.
    for (const path of ['.p12', 'a.p12.pem', '', undefined]) expect(isPkcs12FilePath(path)).toBe(false);
    expect(isBacnetScPackagePath('C:\\Site.BACNETSC')).toBe(true);
});
