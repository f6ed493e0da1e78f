import { existsSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import {
    BACNET_SC_FILE_MEMBERS,
    buildBacnetScConfigurationText,
    createBacnetScConfigurationFields,
    formatBacnetScConfigurationReference,
    parseBacnetScConfigurationText,
    resolveBacnetScConfigurationReference,
    type LooseConfigurationFields,
} from '../../Common/BacnetScConfiguration';
import { defaultPackageBaseDirectory } from '../../Common/Host/BacnetScPackageFolders';
import { IsWithinRoot } from '../../Common/Host/ExternalOpenGuards';
import type { BacnetScPackageLoadResult } from '../Contracts';
import type { AcceptPath } from '../Files';
import { RefuseFilesElsewhere } from './OtherComputers';
import { CreateFile, PRIVATE_FILE, ReadNamedFile, SaveFile } from './PrivateFiles';

const isRegularFile = (candidate: string) => statSync(candidate, { throwIfNoEntry: false })?.isFile() ?? false;

export async function LoadConfigurationFile(configFilePath: string, accepted: AcceptPath): Promise<BacnetScPackageLoadResult> {
    const configText = (await ReadNamedFile(configFilePath)).toString('utf8');
    const parsedConfiguration = parseBacnetScConfigurationText(configText);
    const references = BACNET_SC_FILE_MEMBERS.map(member => parsedConfiguration[member]);
    await RefuseFilesElsewhere(configFilePath, references, accepted);
    for (const member of BACNET_SC_FILE_MEMBERS) {
        const reference = parsedConfiguration[member];
        parsedConfiguration[member] = resolveBacnetScConfigurationReference(configFilePath, reference, isRegularFile, path);
    }
    return { configText, configFilePath, extractedDirectory: '', parsedConfiguration };
}

/** Under its own name, or with "-2", "-3" and so on, so that nothing is overwritten. */
async function copyBeside(configPath: string, file: string): Promise<string> {
    const { name, ext } = path.parse(file);
    const content = await ReadNamedFile(file);
    for (let number = 1; ; number++) {
        const copy = path.join(path.dirname(configPath), `${name}${number === 1 ? '' : `-${number}`}${ext}`);
        if (existsSync(copy)) continue;
        await CreateFile(copy, content, PRIVATE_FILE);
        return copy;
    }
}

/** An unpacked package goes once no setting names it: the configuration gets files of its own then. */
export async function WriteConfigurationFile(
    configPath: string,
    sent: LooseConfigurationFields,
    packages = defaultPackageBaseDirectory(),
): Promise<{ configText: string; copied: string[] }> {
    const fields = createBacnetScConfigurationFields(sent);
    const copied: string[] = [];
    try {
        for (const member of BACNET_SC_FILE_MEMBERS) {
            if (!fields[member] || !IsWithinRoot(fields[member], packages)) continue;
            fields[member] = await copyBeside(configPath, fields[member]);
            copied.push(fields[member]);
        }
        const configText = buildBacnetScConfigurationText(fields, file => formatBacnetScConfigurationReference(configPath, file));
        await SaveFile(configPath, configText);
        return { configText, copied };
    } catch (error) {
        for (const copy of copied) await rm(copy, { force: true }).catch(() => undefined);
        throw error;
    }
}
