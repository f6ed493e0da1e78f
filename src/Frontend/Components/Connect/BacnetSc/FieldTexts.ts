/** The settings of a BACnet/SC connection, as every form of them asks. */
import {
    IMPORTED_CONFIGURATION_NAME,
    isPkcs12FilePath,
    sanitizeBacnetScConfigurationReference,
} from '../../../../Common/BacnetScConfiguration';
import type { FileQuestion } from '../../../../Common/Records/MainProcess';
import type { BACnetSCSettings } from '../../../../Common/Settings';

export interface BacnetScField {
    /**
     * These are the names of the settings. The file ones are also the keys of `BROWSE_OPTIONS`,
     * which takes any string, so a renamed key there raises no type error and just falls back to
     * the general 'Select File'.
     */
    key: 'primaryHub' | 'secondaryHub' | 'caCertificateFile' | 'clientCertificateFile' | 'clientPrivateKeyFile';
    label: string;
    /** The key isn't, when the certificate is a PKCS#12 file. */
    required: boolean;
    placeholder?: string;
    /** Chosen, not typed. */
    file: boolean;
    help: string;
}

/**
 * The dialog's tests look fields up by label texts equal to these, so a reworded label has to be
 * changed there too.
 */
export const BACNET_SC_FIELDS: readonly BacnetScField[] = [
    {
        key: 'primaryHub',
        label: 'Hub address',
        required: true,
        placeholder: 'wss://10.0.0.5:4443',
        file: false,
        help: "Ask whoever runs the hub, for example wss://10.0.0.5:4443. The port must match the hub's (4443 and 47819 are common).",
    },
    {
        key: 'secondaryHub',
        label: 'Failover hub address',
        required: false,
        placeholder: '',
        file: false,
        help: 'Optional. Leave blank unless you were given a second hub.',
    },
    {
        key: 'caCertificateFile',
        label: 'Issuer (CA) certificate',
        required: true,
        file: true,
        help: "The authority that signed the hub's certificate. Often iss-*.pem, ca.pem or a .cer.",
    },
    {
        key: 'clientCertificateFile',
        label: "This Brindor's certificate",
        required: true,
        file: true,
        help: 'Often opr-*.pem or operational-certificate.pem, or a .p12 / .pfx that holds the key too.',
    },
    {
        key: 'clientPrivateKeyFile',
        label: 'Private key',
        required: true,
        file: true,
        help: 'Often key-*.pem or private-key.pem. Not needed with a .p12 / .pfx. If it is password protected, the Brindor asks for the password when you connect.',
    },
];

/**
 * Stands apart from the list above because its value is a yes or no, neither typed nor chosen as a
 * file. `as const` keeps `key` a literal type, so it can be used as the name of a setting.
 */
export const BACNET_SC_VALIDATE_FIELD = {
    key: 'validateHubCertificate',
    label: "Check the hub's certificate (recommended)",
    onLabel: 'Checked',
    offLabel: 'Not checked',
    warning: 'Anyone can pretend to be the hub. Use only for testing.',
} as const;

/** An import gives its folder the name that the user typed, and all files in it the same names. */
export function ConfigurationName(path: string): string {
    // Every import ends in the same file name, which would tell the user nothing. In that case the
    // name's length is cut off the end of the path and the rest is reduced again, which leaves the
    // folder's name. The cut counts on the name being the unchanged end of the path.
    const name = sanitizeBacnetScConfigurationReference(path);
    return name === IMPORTED_CONFIGURATION_NAME ? sanitizeBacnetScConfigurationReference(path.slice(0, -name.length)) : name;
}

/**
 * Comes last in every list of filters, so that a file with an unusual ending can still be picked.
 */
const ANY_FILE = { name: 'All Files', extensions: ['*'] };
const PEM_FILE = { name: 'PEM Files', extensions: ['pem'] };
/**
 * Shared by the CA and the Brindor's own certificate, so an ending added here shows up in both.
 */
const CERTIFICATES = ['pem', 'crt', 'cer', 'der'];
/**
 * `Partial` makes a lookup possibly undefined, which is what the fallback in
 * `GetFileBrowseOptions` is for.
 */
const BROWSE_OPTIONS: Partial<Record<string, Pick<FileQuestion, 'title' | 'filters'>>> = {
    configFilePath: {
        title: 'Select BACnet/SC Configuration',
        filters: [{ name: 'BACnet/SC configuration or package', extensions: ['config', 'bacnetsc'] }, ANY_FILE],
    },
    caCertificateFile: {
        title: 'Select the issuer (CA) certificate',
        filters: [{ name: 'Certificate Files', extensions: CERTIFICATES }, PEM_FILE, ANY_FILE],
    },
    clientCertificateFile: {
        title: "Select this Brindor's certificate or a .p12 file",
        filters: [
            { name: 'Identity Files', extensions: ['p12', 'pfx', ...CERTIFICATES] },
            { name: 'PKCS#12 Files', extensions: ['p12', 'pfx'] },
            PEM_FILE,
            ANY_FILE,
        ],
    },
    clientPrivateKeyFile: {
        title: 'Select the private key',
        filters: [{ name: 'Private Key Files', extensions: ['pem', 'key', 'p8'] }, PEM_FILE, ANY_FILE],
    },
};

/** What the open dialog asks for a setting's file. */
export const GetFileBrowseOptions = (setting: string) => BROWSE_OPTIONS[setting] ?? { title: 'Select File', filters: [ANY_FILE] };

/** '' for an address that can be used. */
export function HubAddressError(value: unknown, { required = false } = {}): string {
    // The value may be of any type; null and undefined are treated like a blank field, and spaces
    // around the address don't count.
    const address = String(value ?? '').trim();
    if (address === '') return required ? 'Enter the hub address.' : '';
    if (!URL.canParse(address)) return "Enter a wss:// address with the hub's host and port, for example wss://10.0.0.5:4443.";
    const { protocol, hostname } = new URL(address);
    if (protocol !== 'wss:') return 'The hub address must start with wss://, for example wss://10.0.0.5:4443.';
    return hostname === '' ? "The hub address needs the hub's host name or IP address." : '';
}

export interface SummaryRow {
    key: 'hub' | 'ca' | 'certificate' | 'key';
    label: string;
    value: string;
    /**
     * 'ok' is decided from the settings alone, 'found' needs a probe that saw the file, and
     * 'missing' stands for a value that is unset or unusable as well as for a file that wasn't
     * found.
     */
    status: 'ok' | 'found' | 'missing';
    note: string;
}

/** By path, as configured. */
export type FileProbes = Readonly<Record<string, { found: boolean }>>;

/** One row for each thing that a connection needs. */
export function BuildPackageSummaryRows(
    settings: Partial<BACnetSCSettings>,
    probes: FileProbes,
    { encryptedKey = false } = {},
): SummaryRow[] {
    const { primaryHub = '', caCertificateFile, clientCertificateFile = '', clientPrivateKeyFile } = settings;
    const row = (key: SummaryRow['key'], label: string, value: string, status: SummaryRow['status'], note = '') => ({
        key,
        label,
        value: value || 'Not set',
        status,
        note,
    });
    // Probes are looked up by the full path as configured, while the row shows only the reduced
    // name. A path that was never probed counts as missing, and the note is given only for a file
    // that was found.
    const fileRow = (key: SummaryRow['key'], label: string, path = '', foundNote = '') => {
        const isFound = path !== '' && probes[path]?.found === true;
        const name = sanitizeBacnetScConfigurationReference(path);
        return row(key, label, name, isFound ? 'found' : 'missing', isFound ? foundNote : '');
    };

    const hub = primaryHub.trim();
    // The blank case needs its own test, because `HubAddressError` returns '' for a blank address
    // that isn't required.
    const isUsable = hub !== '' && HubAddressError(hub) === '';
    // A key file that is set wins over the one in the .p12 and is then probed like any other file.
    const isInCertificate = isPkcs12FilePath(clientCertificateFile) && !clientPrivateKeyFile;
    // With just a usable hub and '/sc/own.p12', and that file found, the statuses are ok, ok,
    // found, ok: the .p12 stands in for both the CA and the key. Whether the .p12 itself is there
    // is told by the certificate row alone. A CA file that is set is always probed, .p12 or not.
    return [
        row('hub', 'Hub', hub, isUsable ? 'ok' : 'missing', hub === '' || isUsable ? '' : 'not a wss:// address'),
        caCertificateFile || !isPkcs12FilePath(clientCertificateFile)
            ? fileRow('ca', 'Issuer (CA)', caCertificateFile)
            : row('ca', 'Issuer (CA)', 'From the .p12', 'ok'),
        fileRow('certificate', "This Brindor's certificate", clientCertificateFile),
        isInCertificate
            ? row('key', 'Private key', sanitizeBacnetScConfigurationReference(clientCertificateFile), 'ok', 'In the .p12')
            : fileRow('key', 'Private key', clientPrivateKeyFile, encryptedKey ? 'password protected' : ''),
    ];
}
