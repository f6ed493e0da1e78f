/*
 * Turns one device of an import and the user's hub settings into a folder that a configuration can
 * be loaded from. The hub, the device and its key are checked before anything touches the disk,
 * then the configuration text is built, and the folder is made last. The files are written inside
 * FillNewFolder, which removes the folder again when one of them fails, so a caller gets either a
 * complete folder or an error.
 */
import { join } from 'node:path';
import { buildBacnetScConfigurationText, IMPORTED_CONFIGURATION_NAME } from '../../Common/BacnetScConfiguration';
import type { BacnetScImportChoice } from '../../Common/Records/BacnetScImport';
import type { CandidateWithKeys } from './Candidate';
import { CreateFile, FillNewFolder, PRIVATE_FILE } from './PrivateFiles';

/**
 * The names are fixed, so the configuration can name the files before they are written.
 */
const FILES = {
    ca: 'issuer-certificate.pem',
    certificate: 'operational-certificate.pem',
    key: 'private-key.pem',
    p12: 'identity.p12',
    configuration: IMPORTED_CONFIGURATION_NAME,
};

/** Windows makes folders with a device's name or a dot at the end, and then can't open them. */
const slug = (name: string) =>
    name
        .trim()
        .replace(/[^A-Za-z\d._ -]/g, '')
        .replace(/ +/g, '-')
        .slice(0, 60)
        .replace(/\.+$/, '')
        .replace(/^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i, '$1-') || 'identity';

/** Copies the chosen identity, with all issuers and a configuration that names them, into a new folder below the one given. */
export async function SaveBacnetScImport(
    { devices, issuers }: CandidateWithKeys,
    { deviceId, name, validateHubCertificate, ...hubs }: Omit<BacnetScImportChoice, 'candidateId'>,
    rootDirectory: string,
): Promise<{ folder: string; configFilePath: string }> {
    const primaryHub = hubs.primaryHub.trim();
    if (!primaryHub) throw new Error('Enter the hub address (for example wss://10.0.0.5:4443) before saving.');
    const device = devices.find(({ id }) => id === deviceId);
    if (!device) throw new Error("Choose which device's certificate this Brindor should use.");
    const { label, p12, certificate, key } = device;
    if (!p12 && !(certificate && key)) throw new Error(`${label} has no private key, so it can't be used.`);

    // The conditions here must match those of the writes below, or the configuration would name a
    // file that isn't there. A PKCS#12 file goes before a separate certificate and key, and holds
    // both, so the key's name stays empty.
    const text = buildBacnetScConfigurationText({
        primaryHub,
        secondaryHub: hubs.secondaryHub.trim(),
        clientCertificateFile: p12 ? FILES.p12 : FILES.certificate,
        clientPrivateKeyFile: p12 ? '' : FILES.key,
        caCertificateFile: issuers.length > 0 ? FILES.ca : '',
        validateHubCertificate,
    });
    return FillNewFolder(join(rootDirectory, 'bacnet-sc'), slug(name), async folder => {
        const at = (file: string) => join(folder, file);
        if (issuers.length > 0) await CreateFile(at(FILES.ca), issuers.map(({ pem }) => `${pem.trim()}\n`).join(''));
        if (p12) await CreateFile(at(FILES.p12), p12.bytes, PRIVATE_FILE);
        else if (certificate && key) {
            // A certificate is public and gets the default mode; what holds a private key gets
            // PRIVATE_FILE.
            await CreateFile(at(FILES.certificate), certificate.pem);
            await CreateFile(at(FILES.key), key.bytes, PRIVATE_FILE);
        }
        await CreateFile(at(FILES.configuration), text);
        return { folder, configFilePath: at(FILES.configuration) };
    });
}
