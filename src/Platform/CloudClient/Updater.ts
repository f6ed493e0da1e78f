/*
 * Asks a web service for the newest release and decides which of two versions is higher.
 * `initialize` has to come before `fetchLatestVersion`, which throws without settings; the
 * comparison needs none. The answer's text goes through `readRelease`, and only what passes its
 * checks becomes a `Release`. Failures that are a `ServiceError` come back as a `Lookup` with `ok:
 * false`; other errors are thrown on.
 */
import { RequestService, ServiceError } from './Request';

export interface UpdaterSettings {
    baseUrl: string;
    appName: string;
    autoCheck: false;
    /** In milliseconds. */
    timeout: number;
    windowsSignature: { subject: string };
    linuxPackageFormat: string;
}

/** The newest release for this platform; what the service left out is empty. */
export interface Release {
    version: string;
    url: string;
    file: string;
    sha256: string;
}

export type Lookup =
    { ok: true; info: Release } | { ok: false; failure: 'network' | 'http' | 'timeout' | 'malformed' | 'busy'; detail: string };

const MAX_TEXT_LENGTH = 2_000;

const malformed = (detail: string) => new ServiceError('malformed', detail);

function readRelease(text: string): Release {
    let answer: Record<string, unknown>;
    try {
        // `Object` makes an empty object of a JSON `null`, which would otherwise throw a TypeError
        // at the first field.
        answer = Object(JSON.parse(text)) as Record<string, unknown>;
    } catch {
        throw malformed('the answer is no JSON');
    }
    const textOf = (name: string) => {
        const value = answer[name] ?? '';
        if (typeof value !== 'string' || value.length > MAX_TEXT_LENGTH) throw malformed(`"${name}" is no short text`);
        return value;
    };
    const version = textOf('version');
    // It is shown to the user, where markup would be rendered.
    if (!/^[\da-z.+-]{1,50}$/i.test(version)) throw malformed('the answer names no version');
    return { version, url: textOf('url'), file: textOf('file'), sha256: textOf('sha256') };
}

const numbersOf = (text = '') => text.match(/\d+/g)?.map(Number) ?? [];

/** Above 0 when `b` is the higher one; a number that is missing counts as 0. */
function compareNumbers(a: number[], b: number[]): number {
    // Without a difference the index is -1; both lists have nothing there, so the result is 0.
    const index = Array.from({ length: Math.max(a.length, b.length) }).findIndex((_, i) => (a[i] ?? 0) !== (b[i] ?? 0));
    return (b[index] ?? 0) - (a[index] ?? 0);
}

/** Asks what the newest release is, and never fetches it. */
export class Updater {
    private settings?: UpdaterSettings;

    constructor(private readonly currentVersion: string) {}

    initialize(settings: UpdaterSettings): void {
        this.settings = settings;
    }

    getCurrentVersion = (): string => this.currentVersion;

    /** Number by number; "1.2.0-beta.1" comes before "1.2.0". */
    isNewer(current: string, latest: string): boolean {
        // "1.2.0-beta.1+7" gives "1.2.0" and "beta.1": what follows the plus sign has no say in
        // the order.
        const parts = (version: string) => /^([^+-]*)(?:-([^+]*))?/.exec(version) ?? [];
        const [[, release, trial], [, newRelease, newTrial]] = [parts(current), parts(latest)];
        const byRelease = compareNumbers(numbersOf(release), numbersOf(newRelease));
        const byTrial = Number(trial !== undefined) - Number(newTrial !== undefined);
        // From "1.2.0-beta.1" to "1.2.0" the releases tie at 0, then 1 - 0 = 1 makes the second
        // one newer. The numbers of two trials count only if both steps before give 0.
        return (byRelease || byTrial || compareNumbers(numbersOf(trial), numbersOf(newTrial))) > 0;
    }

    async fetchLatestVersion(): Promise<Lookup> {
        if (!this.settings) throw new Error('The updater was not initialised');
        const { baseUrl, appName, timeout, windowsSignature, linuxPackageFormat } = this.settings;
        const question = new URLSearchParams({
            app: appName,
            platform: process.platform,
            arch: process.arch,
            linuxPackageFormat,
            windowsSigner: windowsSignature.subject,
        });
        try {
            const limits = { idleTimeoutMs: timeout, totalTimeoutMs: timeout };
            const { status, text } = await RequestService(`${baseUrl}/releases/latest?${question.toString()}`, limits);
            if (status !== 200) return { ok: false, failure: 'http', detail: `HTTP status ${status}` };
            return { ok: true, info: readRelease(text) };
        } catch (error) {
            // An error of another kind is no answer about the service, so it isn't turned into a
            // `Lookup`.
            if (!(error instanceof ServiceError)) throw error;
            return { ok: false, failure: error.code === 'unnamed' ? 'network' : error.code, detail: error.message };
        }
    }
}
