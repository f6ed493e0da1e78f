import type { BacnetScConfigurationFields, LooseConfigurationFields } from '../Common/BacnetScConfiguration';
import type { LoadedMonitorList, MonitorListRecord, MovedKeys } from '../Common/Records/MonitorList';
import type { PropertyOrderingTable } from '../Common/PropertyOrdering';
import type { AdapterMap } from '../Common/Records/Adapters';
import type { BacnetScRoute } from '../Common/Records/BacnetSc';
import type {
    BacnetScImportChoice,
    BacnetScImportFindings,
    CertificateRequestFile,
    PendingCertificateRequest,
} from '../Common/Records/BacnetScImport';
import type { SerialPortInfo } from '../Common/Records/SerialPorts';
import type { SettingsRecord } from '../Common/Settings';
import type { NameTables } from '../Enumerations/NameTables';

/** What a page must know before its first script. */
export interface PageStart {
    /** Lines below this level are not worth sending. */
    logLevel?: string;
    isDev?: string;
    platform?: { name: string; architecture: string };
    /** The installed tables with what the user's files add. */
    enumerations: NameTables;
    propertyOrdering: PropertyOrderingTable;
}

export type HexFile = { ok: true; hex: string; size: number } | { ok: false; reason: string; size?: number };

/** A configuration file or package as it was read: the three files are named by their full paths. */
export interface BacnetScPackageLoadResult {
    configText: string;
    configFilePath: string;
    /** Where the package was unpacked; empty for a configuration file. */
    extractedDirectory: string;
    parsedConfiguration: BacnetScConfigurationFields;
}

export interface SavedTestSequences {
    /** As the file has them, which its user may have edited. */
    sequences: readonly unknown[];
    /** Why there are none though there was a file. */
    problem?: string;
}

/** What the pages need of the host. The main process answers; a page waits for those that answer no promise. */
export interface PageServices {
    Start(): PageStart;
    /**
     * `ok` false: the file could not be read, and `settings` are the defaults or those loaded before. `problem` tells the user
     * that they are the defaults though he had a file.
     */
    LoadSettings(): { ok: boolean; settings: SettingsRecord; problem?: string };
    SaveSettings(settings: SettingsRecord): boolean;
    LoadTestSequences(): SavedTestSequences;
    /** False: the file could not be written. */
    SaveTestSequences(sequences: readonly unknown[]): boolean;
    LoadMonitorList(): LoadedMonitorList;
    SaveMonitorList(settings: MonitorListRecord & { moved?: MovedKeys }): boolean;
    ListAdapters(): Promise<AdapterMap>;
    ListSerialPorts(): Promise<SerialPortInfo[]>;
    ReadFileAsHex(request: { path: string; maxBytes?: number }): Promise<HexFile>;
    /** Answers the number of octets. */
    WriteFileFromHex(request: { path: string; hex: string }): Promise<number>;
    ReadTextFile(request: { path: string }): Promise<string>;
    /** A long text goes in pieces, all but the first with `append`, all but the last `unfinished`. */
    WriteTextFile(request: { path: string; content: string; append?: boolean; unfinished?: boolean }): Promise<true>;
    /** The full path of a file that the file `base` names. */
    ResolveRelativePath(request: { base: string; target: string }): string;
    /** Fails with a sentence for the user. */
    ResolveRouteToHub(request: { hubUri: string; adapterName: string }): Promise<BacnetScRoute>;
    /** Whether the key, or the PKCS#12 file in the place of the certificate, can't be opened without one. */
    NeedsKeyPassword(request: { certificate: string; key: string }): Promise<boolean>;
    LoadBacnetScConfiguration(request: { path: string }): Promise<BacnetScPackageLoadResult>;
    /** Files that would go with an unpacked package are copied beside the configuration; `copied` names them. */
    WriteBacnetScConfiguration(request: {
        path: string;
        fields: LooseConfigurationFields;
    }): Promise<{ configText: string; copied: string[] }>;
    WriteBacnetScPackage(request: { path: string; fields: LooseConfigurationFields }): Promise<{ configText: string }>;
    ReadBacnetScImportSource(request: { path: string }): Promise<BacnetScImportFindings>;
    ReadBacnetScImportFiles(request: { paths: string[] }): Promise<BacnetScImportFindings>;
    SaveBacnetScImport(choice: BacnetScImportChoice): Promise<{ folder: string; configFilePath: string }>;
    CreateBacnetScCertificateRequest(request: { instance: number }): Promise<CertificateRequestFile>;
    /** The newest first. */
    ListBacnetScCertificateRequests(): Promise<PendingCertificateRequest[]>;
    RebuildBacnetScCertificateRequest(request: { folder: string }): Promise<CertificateRequestFile>;
}

export type PageServiceName = keyof PageServices;

const CHANNEL_PREFIX = 'pageServices:';

export const PageServiceChannel = (name: PageServiceName): string => CHANNEL_PREFIX + name;
export const IsPageServiceChannel = (channel: string): boolean => channel.startsWith(CHANNEL_PREFIX);
