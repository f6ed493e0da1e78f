/** The BACnet/SC configuration file: what a hub connection needs, apart from the key's password and the device UUID. */

export const BACNET_SC_CONFIGURATION_ROOT_TAG = 'BACnetSCConfigChannel';
/** The configuration's name inside a package. */
export const BACNET_SC_CONFIGURATION_FILE_NAME = 'bacnetsc.config';
/** Its name in the folder of an import. */
export const IMPORTED_CONFIGURATION_NAME = 'config.config';
export const BACNET_SC_PACKAGE_EXTENSION = '.bacnetsc';
export const BACNET_SC_CONFIGURATION_EXTENSION = '.config';

/** The first name is written; files of earlier versions and of other tools have the others. The order is that of the file. */
const CONFIG_TAG_ALIASES = {
    role: ['Role'],
    primaryHub: ['primaryHubURI'],
    secondaryHub: ['failoverHubURI'],
    clientCertificateFile: ['operationalCertificate', 'deviceCertificateFile', 'OwnCertificateFile'],
    clientPrivateKeyFile: ['devicePrivateKeyFile', 'OwnPrivateKeyFile'],
    caCertificateFile: ['issuerCertificate', 'HubCertificateFile'],
    validateHubCertificate: ['ValidateHubCertificate'],
} as const;

type Member = keyof typeof CONFIG_TAG_ALIASES;
const members = Object.keys(CONFIG_TAG_ALIASES) as Member[];

/** `validateHubCertificate` is "true" or "false". A file is named as the configuration states it. */
export type BacnetScConfigurationFields = Record<Member, string>;
/** As a page, the settings or a file hold them. */
export type LooseConfigurationFields = { readonly [M in Member]?: unknown };

export const BACNET_SC_FILE_MEMBERS = ['clientCertificateFile', 'clientPrivateKeyFile', 'caCertificateFile'] as const;
const isFileMember = (member: Member) => (BACNET_SC_FILE_MEMBERS as readonly Member[]).includes(member);

export const DEFAULT_BACNET_SC_CONFIGURATION_FIELDS: Readonly<BacnetScConfigurationFields> = {
    role: 'device',
    primaryHub: '',
    secondaryHub: '',
    clientCertificateFile: '',
    clientPrivateKeyFile: '',
    caCertificateFile: '',
    validateHubCertificate: 'true',
};

const textOf = (value: unknown) => (typeof value === 'string' ? value : String((value as boolean | null | undefined) ?? ''));

const fieldsFrom = (valueOf: (member: Member) => string) =>
    Object.fromEntries(members.map(member => [member, valueOf(member)])) as BacnetScConfigurationFields;

export function normalizeBooleanText(value: unknown, fallback = 'true'): string {
    const text = textOf(value).trim().toLowerCase();
    return text === 'true' || text === 'false' ? text : fallback;
}

export function createBacnetScConfigurationFields(overrides: LooseConfigurationFields = {}): BacnetScConfigurationFields {
    const fields = fieldsFrom(member =>
        overrides[member] === undefined ? DEFAULT_BACNET_SC_CONFIGURATION_FIELDS[member] : textOf(overrides[member]),
    );
    return { ...fields, validateHubCertificate: normalizeBooleanText(fields.validateHubCertificate) };
}

/** "&" comes first, so that nothing is escaped twice, and last when reading. */
const ENTITIES = [
    ['&', '&amp;'],
    ['<', '&lt;'],
    ['>', '&gt;'],
    ['"', '&quot;'],
    ["'", '&apos;'],
] as const;

const escapeXml = (text: string) => ENTITIES.reduce((done, [plain, entity]) => done.replaceAll(plain, entity), text);
const decodeXmlEntities = (text: string) => ENTITIES.reduceRight((done, [plain, entity]) => done.replaceAll(entity, plain), text);

/** Undefined when the text has no such element; an empty one counts. */
function extractTagValue(text: string, tag: string): string | undefined {
    const start = text.search(new RegExp(`<${tag}>`, 'i'));
    if (start < 0) return undefined;
    const content = text.slice(start + tag.length + 2);
    const end = content.search(new RegExp(`</${tag}>`, 'i'));
    return end < 0 ? undefined : decodeXmlEntities(content.slice(0, end).trim());
}

function firstTagValue(text: string, tags: readonly string[]): string {
    for (const tag of tags) {
        const value = extractTagValue(text, tag);
        if (value !== undefined) return value;
    }
    return '';
}

export function parseBacnetScConfigurationText(text: unknown): BacnetScConfigurationFields {
    const xml = textOf(text).trim();
    if (xml === '') throw new Error('BACnet/SC configuration XML is empty.');
    if (!new RegExp(`<${BACNET_SC_CONFIGURATION_ROOT_TAG}[>\\s]`, 'i').test(xml))
        throw new Error(`BACnet/SC configuration XML must contain <${BACNET_SC_CONFIGURATION_ROOT_TAG}>.`);
    return createBacnetScConfigurationFields(fieldsFrom(member => firstTagValue(xml, CONFIG_TAG_ALIASES[member])));
}

/** Whether writing the configuration anew would lose what another tool has put into it. */
export function HasForeignElements(text: string): boolean {
    const own = [BACNET_SC_CONFIGURATION_ROOT_TAG, ...members.map(member => CONFIG_TAG_ALIASES[member][0])].map(tag =>
        tag.toLowerCase(),
    );
    const found = text.replace(/<!--[^]*?-->/g, '').matchAll(/<([a-z_][\w.:-]*)/gi);
    return [...found].some(([, tag = '']) => !own.includes(tag.toLowerCase()));
}

export function buildBacnetScConfigurationText(
    fields: LooseConfigurationFields = {},
    referenceFormatter: (path: string) => string = sanitizeBacnetScConfigurationReference,
): string {
    const complete = createBacnetScConfigurationFields(fields);
    const lines = members.map(member => {
        const [tag] = CONFIG_TAG_ALIASES[member];
        const value = isFileMember(member) ? referenceFormatter(complete[member]) : complete[member];
        return `    <${tag}>${escapeXml(value)}</${tag}>`;
    });
    const root = BACNET_SC_CONFIGURATION_ROOT_TAG;
    return ['<?xml version="1.0" encoding="utf-8"?>', `<${root}>`, ...lines, `</${root}>`].join('\n');
}

/** The file's name alone, whichever system's separators the path has. */
export function sanitizeBacnetScConfigurationReference(path: string): string {
    const trimmed = path.trim().replace(/(?<![\\/])[\\/]+$/, '');
    return trimmed.slice(Math.max(trimmed.lastIndexOf('/'), trimmed.lastIndexOf('\\')) + 1);
}

/** A name that is nothing but an extension has none. */
function hasExtension(path: unknown, ...extensions: string[]): boolean {
    const name = sanitizeBacnetScConfigurationReference(textOf(path)).toLowerCase();
    const dot = name.lastIndexOf('.');
    return dot > 0 && extensions.includes(name.slice(dot));
}

/** A file that holds a certificate together with its key. */
export const isPkcs12FilePath = (path: unknown): boolean => hasExtension(path, '.p12', '.pfx');
export const isBacnetScPackagePath = (path: unknown): boolean => hasExtension(path, BACNET_SC_PACKAGE_EXTENSION);

const normalizeReferenceSlashes = (path: string) => path.replaceAll('\\', '/').replace(/\/{2,}/g, '/');
const isAbsoluteReference = (path: string) => /^([a-z]:)?[\\/]/i.test(path);

/** The same on every system, since a page shows the text that the host then writes. */
export function formatBacnetScConfigurationReference(configPath: string, filePath: string): string {
    const file = filePath.trim();
    if (!isAbsoluteReference(configPath.trim()) || !isAbsoluteReference(file)) return file;
    const folder = normalizeReferenceSlashes(configPath.trim()).replace(/[^/]*$/, '');
    const path = normalizeReferenceSlashes(file);
    const comparable = (text: string) => (/^[a-z]:/i.test(folder) ? text.toLowerCase() : text);
    return path.length > folder.length && comparable(path).startsWith(comparable(folder)) ? path.slice(folder.length) : file;
}

/** The rules for paths of the system that the files lie on, as Node's `path` has them. */
export interface ReferencePathApi {
    resolve(...paths: string[]): string;
    dirname(path: string): string;
    join(...paths: string[]): string;
}

/**
 * Where a file may lie that a configuration names: as stated, with either separator, or beside the configuration, which may
 * come from another computer.
 */
export function PlacesOfReference(configPath: string, reference: string, pathApi: ReferencePathApi): [string, ...string[]] {
    const stated = reference.trim();
    const folder = pathApi.dirname(configPath.trim());
    return [
        pathApi.resolve(folder, stated),
        pathApi.resolve(folder, stated.replaceAll('\\', '/')),
        pathApi.join(folder, sanitizeBacnetScConfigurationReference(stated)),
    ];
}

export function resolveBacnetScConfigurationReference(
    configPath: string,
    reference: string,
    exists: (path: string) => boolean,
    pathApi: ReferencePathApi,
): string {
    if (reference.trim() === '') return '';
    const places = PlacesOfReference(configPath, reference, pathApi);
    return places.find(exists) ?? places[0];
}
