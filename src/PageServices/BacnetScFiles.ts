import { statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { createSecureContext } from 'node:tls';
import {
    BACNET_SC_FILE_MEMBERS,
    isBacnetScPackagePath,
    isPkcs12FilePath,
    parseBacnetScConfigurationText,
    resolveBacnetScConfigurationReference,
} from '../Common/BacnetScConfiguration';
import { ResolveRouteToHub } from '../Common/Host/BacnetScRoute';
import { messageOf } from '../Common/Unknown';
import type { BacnetScPackageLoadResult } from './Contracts';
import { fieldsOf, isPath, type AcceptPath } from './Files';

const isRegularFile = (candidate: string) => statSync(candidate, { throwIfNoEntry: false })?.isFile() ?? false;

async function loadConfigurationFile(configFilePath: string): Promise<BacnetScPackageLoadResult> {
    const configText = await readFile(configFilePath, 'utf8');
    const parsedConfiguration = parseBacnetScConfigurationText(configText);
    for (const member of BACNET_SC_FILE_MEMBERS) {
        const reference = parsedConfiguration[member];
        parsedConfiguration[member] = resolveBacnetScConfigurationReference(configFilePath, reference, isRegularFile, path);
    }
    return { configText, configFilePath, extractedDirectory: '', parsedConfiguration };
}

/** The configurations and credentials of BACnet/SC, read and written for a page. */
export function CreateBacnetScServices(accepted: AcceptPath) {
    return {
        async LoadBacnetScConfiguration(sent: unknown): Promise<BacnetScPackageLoadResult> {
            const { path: named } = fieldsOf(sent);
            if (!isPath(named)) throw new Error('A BACnet/SC configuration path is required.');
            const file = await accepted(named);
            if (isBacnetScPackagePath(file))
                throw new Error("The Brindor can't open BACnet/SC packages yet. Choose the configuration file instead.");
            return loadConfigurationFile(file);
        },

        /** The key itself never reaches a page. A file that can't be read is for the connect to report. */
        async NeedsKeyPassword(sent: unknown): Promise<boolean> {
            const { certificate, key } = fieldsOf(sent);
            const isBundle = isPkcs12FilePath(certificate);
            const named = isBundle ? certificate : key;
            const file =
                isPath(named) &&
                (await accepted(named)
                    .then(readFile)
                    .catch(() => undefined));
            if (!file) return false;
            if (!isBundle) return /ENCRYPTED|DEK-Info:/i.test(file.toString('latin1'));
            try {
                createSecureContext({ pfx: file });
                return false;
            } catch (error) {
                return /mac verify failure/i.test(messageOf(error));
            }
        },

        ResolveRouteToHub(sent: unknown) {
            const { hubUri, adapterName } = fieldsOf(sent);
            return ResolveRouteToHub(String(hubUri ?? ''), String(adapterName ?? ''));
        },
    };
}
