/*
 * Asks the update server for the latest version and turns its answer into a result for the user
 * interface or an error in the user's words. Settings are resolved from the caller, the
 * environment and the build, in this order, then handed to one shared updater and kept beside it.
 * A check uses the kept settings, or initializes with the defaults when there are none yet. It
 * then fetches, vets the download link and compares versions. Failures are logged in one line with
 * all known details and thrown on to the caller.
 */
import {
    DEFAULT_CLOUDFLARE_APP_NAME,
    DEFAULT_UPDATE_BASE_URL,
    FULL_VERSION,
    TRUSTED_DOWNLOAD_DOMAIN,
    WINDOWS_SIGNER_SUBJECT,
} from '../Common/BuildSettings';
import { loggerObj } from '../Common/Host/Logger';
import { OverrideEnv } from '../Common/Host/OverrideEnv';
import type { UpdateCheckResult } from '../Common/Records/MainProcess';
import { isRecord } from '../Common/Unknown';
import { IsUnnamedService, Updater, type Lookup, type UpdaterSettings } from '../Platform/CloudClient';

const logger = loggerObj.child({ label: 'AutoUpdate' });

export const DEFAULT_UPDATE_TIMEOUT_MS = 10_000;

/** What the user reads. */
const LOOKUP_FAILURE_TEXT = new Map([
    ['network', 'The update server could not be reached'],
    ['http', 'The update server answered with an error'],
    ['timeout', 'The update server did not answer in time'],
    ['malformed', "The update server's answer could not be read"],
    ['busy', 'An update download is already in progress'],
]);

const LINK_REFUSED = "The update manifest's download link was not accepted (not https on the update server or a Quorvane host): ";

const autoUpdater = new Updater(FULL_VERSION);
/**
 * Undefined until the first initialization. It must match what the updater was initialized with,
 * since links are judged by this base address.
 */
let keptConfiguration: UpdaterSettings | undefined;

/** Scheme, host and port. */
export function NormalizeBaseUrlHost(raw: string = DEFAULT_UPDATE_BASE_URL): string {
    try {
        const { origin } = new URL(raw.trim());
        if (origin === 'null') throw new TypeError('It is no web address'); // as of "host:port", where the scheme is missing
        return origin;
    } catch (error) {
        logger.error(
            `Invalid UPDATE_BASE_URL '${raw}', falling back to ${DEFAULT_UPDATE_BASE_URL}. Error: ${(error as Error).message}`,
        );
        return DEFAULT_UPDATE_BASE_URL;
    }
}

export function ResolveUpdaterConfiguration(input: { baseUrl?: string; appName?: string } = {}): UpdaterSettings {
    // "||" lets an empty text count as not given, so the next source is asked.
    const appName =
        input.appName || OverrideEnv('UPDATE_APP_NAME') || OverrideEnv('DEFAULT_PRODUCT') || DEFAULT_CLOUDFLARE_APP_NAME;
    return {
        baseUrl: NormalizeBaseUrlHost(input.baseUrl || OverrideEnv('UPDATE_BASE_URL')),
        appName: appName.trim(),
        autoCheck: false,
        timeout: DEFAULT_UPDATE_TIMEOUT_MS,
        windowsSignature: { subject: WINDOWS_SIGNER_SUBJECT },
        linuxPackageFormat: 'appimage', // whatever the distribution
    };
}

export function InitializeCloudflareAutoUpdater(input?: { baseUrl?: string; appName?: string }): UpdaterSettings {
    const configuration = ResolveUpdaterConfiguration(input);
    autoUpdater.initialize(configuration);
    // Kept only once the updater has taken it: if initializing throws, the former configuration
    // stays.
    keptConfiguration = configuration;
    logger.info(`Cloudflare updater initialized with baseUrl=${configuration.baseUrl} appName=${configuration.appName}`);
    return configuration;
}

/**
 * Before the first initialization this resolves the defaults anew at each call and keeps nothing.
 */
export const GetCurrentConfiguration = (): UpdaterSettings => keptConfiguration ?? ResolveUpdaterConfiguration();

/** The link, if it leads to the update server or to the maker and carries no credentials; else an empty text. */
export function CheckDownloadUrl(rawUrl: string, baseUrl: string): string {
    if (!URL.canParse(rawUrl)) return '';
    const { protocol, username, password, hostname, href } = new URL(rawUrl);
    if (protocol !== 'https:' || username || password) return '';
    // The dot before the domain matters: without it a host that merely ends in the same letters
    // would pass.
    const isOurs = hostname === TRUSTED_DOWNLOAD_DOMAIN || hostname.endsWith(`.${TRUSTED_DOWNLOAD_DOMAIN}`);
    // What is returned is the parsed form, in which a space has become "%20". With a base address
    // that can't be parsed, only the maker's hosts are accepted.
    return isOurs || (URL.canParse(baseUrl) && hostname === new URL(baseUrl).hostname) ? href : '';
}

/**
 * A failure "http" with the detail "HTTP status 503" gives "The update server answered with an
 * error. (http: HTTP status 503)" and the code "http". Without a lookup it reads "The update check
 * did not complete. (unknown: no detail)".
 */
export function CreateLookupError(lookup?: Partial<Extract<Lookup, { ok: false }>>): Error & { code: string } {
    const { failure: code = 'unknown', detail = 'no detail' } = lookup ?? {};
    const sentence = LOOKUP_FAILURE_TEXT.get(code) ?? 'The update check did not complete';
    return Object.assign(new Error(`${sentence}. (${code}: ${detail})`), { code });
}

function textOf(value: unknown): string {
    // Null and undefined become an empty text, other simple values their usual one.
    if (typeof value !== 'object' || value === null) return String(value ?? '');
    try {
        return JSON.stringify(value);
    } catch {
        // JSON.stringify throws on an object that contains itself; the log line must come about
        // even then.
        return String(value);
    }
}

const FAILURE_DETAILS = ['code', 'status', 'statusCode', 'errno', 'syscall', 'hostname', 'path'];

/** All that is known of a failure, as one line for the log. */
export function DescribeUpdateError(error: unknown, configuration: Partial<UpdaterSettings> = {}): string {
    // Object() makes an empty object of null and undefined and wraps simple values, so the fields
    // can be read from whatever was thrown. A thrown text has no message and is itself shown
    // instead.
    const details = Object(error) as Record<string, unknown>;
    const { message, cause, response } = details;
    const isAnswered = isRecord(response) && (response.status ?? response.data) !== undefined;
    // Fields without a value are left out of the line, but a code or status of 0 stays, since only
    // null and undefined are dropped there.
    const fields = [
        ...['baseUrl', 'appName'].map(name => [name, configuration[name as 'baseUrl']] as const).filter(([, value]) => value),
        ['platform', process.platform],
        ['arch', process.arch],
        ...(error ? [['message', message || error]] : [['error', '<empty>']]),
        ...FAILURE_DETAILS.map(name => [name, details[name]]).filter(([, value]) => value != null),
        ...(cause ? [['cause', (cause as Partial<Error>).message || cause]] : []),
        ...(isAnswered ? Object.entries({ responseStatus: response.status, responseData: response.data }) : []),
    ];
    return fields.map(([name, value]) => `${String(name)}=${textOf(value)}`).join(' ');
}

/** Fails with an error whose message is meant for the user. */
export async function CheckForUpdates(): Promise<UpdateCheckResult> {
    // The first check initializes the updater if nobody has done so before.
    const { baseUrl, appName } = keptConfiguration ?? InitializeCloudflareAutoUpdater();
    try {
        logger.info(
            `Checking for updates baseUrl=${baseUrl} appName=${appName} platform=${process.platform} arch=${process.arch}`,
        );
        const lookup = await autoUpdater.fetchLatestVersion();
        if (!lookup.ok) throw CreateLookupError(lookup);
        const { version, file, url: link, sha256 } = lookup.info;
        logger.info(`Version server response: ${JSON.stringify(lookup.info)}`);
        const currentVersion = autoUpdater.getCurrentVersion();
        const url = CheckDownloadUrl(link, baseUrl);
        // A refused link doesn't fail the check: the user still learns of the version, with an
        // empty link.
        if (link && !url) logger.warn(LINK_REFUSED + link);
        const updateAvailable = autoUpdater.isNewer(currentVersion, version);
        return { updateAvailable, baseUrl, appName, currentVersion, version, file, url, sha256 };
    } catch (error) {
        const line = `Cloudflare updater check failed: ${DescribeUpdateError(error, GetCurrentConfiguration())}`;
        // A build without an update service fails here at every check, so that isn't logged as an
        // error. The caller gets the exception in both cases.
        if (IsUnnamedService(baseUrl))
            logger.info(line); // such a build is as it should be
        else {
            logger.error(line);
            if (error instanceof Error && error.stack) logger.error(`Cloudflare updater stack: ${error.stack}`);
        }
        throw error;
    }
}
