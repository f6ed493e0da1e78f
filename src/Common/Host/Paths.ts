import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folders and files below the documents folder: everything that must survive a new version. */
export function BuildAppPaths(documentsDir: string | undefined, home: string) {
    // "Documents" is the literal name: a redirected or translated system folder would move the user's data with it.
    const documents = documentsDir || join(home, 'Documents', 'qrv-bacnet-brindor');
    const sessions = join(documents, 'sessions');
    return Object.freeze({
        PATH_DOCUMENTS_DIR: documents,
        PATH_SESSION_DIR: sessions,
        PATH_REPORTS_DIR: join(documents, 'reports'),
        PATH_LOGGING_FILE: join(documents, 'application.log'),
        PATH_MEMORY_LOGGING_FILE: join(documents, 'memory.log'),
        PATH_SETTINGS_FILE_JSON: join(documents, 'settings.json'),
        PATH_TEST_SEQUENCES_FILE_JSON: join(documents, 'test_sequences.json'),
        PATH_MONITOR_LIST_FILE_JSON: join(documents, 'monitor_list.json'),
        PATH_REFERENCE_GUIDE_FILE_JSON: join(documents, 'reference_guide.json'),
        PATH_PUSH_TO_CLOUD_FILE_JSON: join(documents, 'push_to_cloud.json'),
        PATH_BRINDOR_CONFIGURATION_FILE: join(documents, 'brindor.json'),
        PATH_BACNET_ENUMERATIONS_FILE: join(documents, 'BACnetEnumerations.json'),
        PATH_PROPERTY_ORDERING_FILE: join(documents, 'PropertyOrdering.json'),
        PATH_SESSION_PCAP_FILE: join(sessions, 'session.pcap'),
        PATH_SESSION_MSTP_PCAP_FILE: join(sessions, 'session-mstp.pcap'),
    });
}

export const appPaths = BuildAppPaths(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR, homedir());

/** Creates each missing folder with its parents; a folder that can't be created throws the file system's error. */
export function CreateFolders(folders: readonly string[]): void {
    for (const folder of folders) mkdirSync(folder, { recursive: true });
}
