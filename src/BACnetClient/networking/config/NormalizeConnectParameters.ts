/*
 * Prepares a hand-edited connect request for the network adapters. Each block is copied, then
 * passed to the normalizer registered under its name, which turns text into numbers and flags,
 * fills gaps and throws an Error whose message is meant for the user. A name without a normalizer
 * keeps its copied block unchanged. Nothing is shared between calls, and the caller's blocks are
 * not written to.
 */
import { ListAdapters } from '../../../Common/Host/GetAdapters';
import { loggerObj } from '../../../Common/Host/Logger';
import { isPkcs12FilePath } from '../../../Common/BacnetScConfiguration';
import { NETWORK_ADAPTER_UNBOUND, type AdapterMap } from '../../../Common/Records/Adapters';
import { isRecord } from '../../../Common/Unknown';

const logger = loggerObj.child({ label: 'NetworkConfigNormalizer' });

/** Users edit the settings file, so a field may hold anything. What can't be mended here is the adapter's to refuse. */
type Block = Record<string, unknown>;
/** A block for each network, beside the request's `_meta`. */
export type NetworkConnectInput = Record<string, unknown>;

/**
 * Left out, both fall back to the running host: `process.platform` and `ListAdapters`.
 */
export interface NetworkNormalizationOptions {
    platform?: NodeJS.Platform;
    listAdapters?: () => Promise<AdapterMap>;
}

/**
 * The third group must start with 1 to 5 and the fourth with 8, 9, a or b, so a version 7 UUID is
 * refused.
 */
const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
const SC_TEXTS = [
    'adapter',
    'primaryHub',
    'secondaryHub',
    'caCertificateFile',
    'clientCertificateFile',
    'clientPrivateKeyFile',
    'deviceUuid',
];

export const EnabledNetworkNames = (input: NetworkConnectInput | undefined): string[] =>
    Object.entries(input ?? {})
        .filter(([name, block]) => name !== '_meta' && isRecord(block) && block.enabled)
        .map(([name]) => name);

/** Converts those of the fields that hold text; undefined leaves the text. */
function convertTexts(block: Block, fields: string[], convert: (text: string) => unknown): void {
    // `??` keeps the old text only when the converter gives undefined or null. With `||`, a
    // converted `false` or 0 would be lost and the text would stay.
    for (const field of fields) if (typeof block[field] === 'string') block[field] = convert(block[field]) ?? block[field];
}

/**
 * Leading digits are enough: "47808 " and "47808x" both give 47808, while "abc" gives undefined
 * and so stays as it is.
 */
const wholeNumber = (text: string) => (Number.isNaN(parseInt(text, 10)) ? undefined : parseInt(text, 10));
const flag = (text: string) => (/^\s*(true|false)\s*$/i.test(text) ? /true/i.test(text) : undefined);

async function fillAdapter(block: Block, choose: () => Promise<string | undefined>): Promise<void> {
    // Runs before `choose`, so adapters are not listed for a disabled block or one that already
    // names an adapter.
    if (!block.enabled || (typeof block.adapter === 'string' && block.adapter.trim() !== '')) return;
    logger.warn('BACnetIP is enabled but adapter is empty. Selecting default adapter.');
    const adapter = await choose();
    if (adapter === undefined) throw new Error('No network adapters found. Please check your network settings');
    block.adapter = adapter;
    logger.info(`Selected default BACnetIP adapter: ${adapter}`);
}

type Host = { platform: NodeJS.Platform; adapterNames(): Promise<string[]> };

/**
 * A Map, since the names come from the settings: a block called "constructor" finds no normalizer
 * here, where a plain object would return an inherited function.
 */
const normalizers = new Map<string, (block: Block, host: Host) => Promise<void> | void>(
    Object.entries({
        async BACnetIP(block: Block, host: Host) {
            convertTexts(block, ['udp_port'], wholeNumber);
            convertTexts(block, ['recordWiresharkLog'], flag);
            // Linux needs no listing. Elsewhere the first listed name is taken, and an empty list
            // gives undefined, which `fillAdapter` turns into an error.
            const choose = async () => (host.platform === 'linux' ? NETWORK_ADAPTER_UNBOUND : (await host.adapterNames())[0]);
            await fillAdapter(block, choose);
        },
        BACnetMSTP: (block: Block) => convertTexts(block, ['recordWiresharkLog'], flag),
        BACnetSC(block: Block) {
            convertTexts(block, ['recordWiresharkLog', 'validateHubCertificate'], flag);
            // Must precede the PKCS#12 and UUID checks below, as a trailing space would make a
            // valid UUID fail its pattern. The password isn't in the list, because spaces may
            // belong to it.
            convertTexts(block, SC_TEXTS, text => text.trim());
            convertTexts(block, ['connectTimeoutMs'], wholeNumber);
            // A PKCS#12 file can carry the private key itself, so a separate key file is dropped.
            if (isPkcs12FilePath(block.clientCertificateFile)) block.clientPrivateKeyFile = '';
            if (typeof block.clientPrivateKeyPassword !== 'string') block.clientPrivateKeyPassword = '';
            // A block that isn't used must not keep another network from connecting.
            if (block.enabled && block.deviceUuid && !UUID.test(String(block.deviceUuid)))
                throw new Error('BACnet/SC deviceUuid must be a valid UUID');
        },
    }),
);

/** Copies of the blocks, as the adapters take them. Fails with a sentence for the user. */
export async function normalizeNetworkConnectParameters(
    rawParameters: NetworkConnectInput | undefined,
    { platform = process.platform, listAdapters = ListAdapters }: NetworkNormalizationOptions = {},
): Promise<NetworkConnectInput> {
    const host = { platform, adapterNames: async () => Object.keys(await listAdapters()) };
    const normalized = new Map<string, unknown>();
    for (const [name, raw] of Object.entries(rawParameters ?? {})) {
        // The normalizers write into their block, hence the copy. A value that is no record
        // becomes an empty block.
        const block = isRecord(raw) ? { ...raw } : {};
        await normalizers.get(name)?.(block, host);
        normalized.set(name, name === '_meta' ? raw : block);
    }
    return Object.fromEntries(normalized);
}
