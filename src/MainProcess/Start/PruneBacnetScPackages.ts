import { homedir } from 'node:os';
import { pruneExtractedPackages, UsersOfPackages } from '../../Common/Host/BacnetScPackageFolders';
import { loggerObj } from '../../Common/Host/Logger';
import { appPaths, BuildAppPaths } from '../../Common/Host/Paths';
import { ReadStoredNetworks } from './StoredNetworks';

const logger = loggerObj.child({ label: 'Main' });

const fileSettings = ['configFilePath', 'clientCertificateFile', 'clientPrivateKeyFile', 'caCertificateFile'];

const settingsIn = (documents?: string) => BuildAppPaths(documents, homedir()).PATH_SETTINGS_FILE_JSON;

function credentialsIn(settings: string): string[] {
    const { BACnetSC = {} } = ReadStoredNetworks(settings);
    return fileSettings.map(name => BACnetSC[name]).filter(path => typeof path === 'string' && path !== '') as string[];
}

/** Each unpacked package holds a private key: those that no settings name any more go. */
export function PruneUnusedBacnetScPackages(own = appPaths.PATH_SETTINGS_FILE_JSON, baseDirectory?: string): void {
    try {
        // A run with a documents folder of its own shares the packages with all others: it must not take theirs.
        const files = new Set([own, settingsIn(), ...UsersOfPackages(baseDirectory).map(settingsIn)]);
        const credentials = new Map([...files].map(file => [file, credentialsIn(file)]));
        // A start before the drive of its documents folder is mounted has just left a folder there, with settings that name none.
        const isThere = (documents: string) => (credentials.get(settingsIn(documents)) ?? []).length > 0;
        const removed = pruneExtractedPackages([...credentials.values()].flat(), baseDirectory, isThere).length;
        if (removed > 0) logger.info(`Removed ${removed} extracted BACnet/SC package folder(s) no setting uses.`);
    } catch (error) {
        logger.warn(`Could not tidy the extracted BACnet/SC packages: ${(error as Error).message}`);
    }
}
