/** What the windows and the main process's own handlers tell each other. */

export interface FileQuestion {
    title?: string;
    buttonLabel?: string;
    defaultPath?: string;
    filters?: { name: string; extensions: string[] }[];
}

export interface UpdateCheckResult {
    updateAvailable: boolean;
    baseUrl: string;
    appName: string;
    currentVersion: string;
    version: string;
    /** Empty when the release names none; the link also when it was refused. */
    file: string;
    url: string;
    sha256: string;
}

export type FeedbackOutcome =
    { ok: true; status: number } | { ok: false; status?: number; error: string; code: 'SUBMIT_REJECTED' | 'SUBMIT_FAILED' };

export interface CloudSite {
    siteId: string;
    name: string;
    mode: string;
    registeredAt: string;
}

/** Never holds a token. */
export interface CloudPushState {
    apiBaseUrl: string;
    frontendBaseUrl: string;
    isEnabled: boolean;
    isLoggedIn: boolean;
    activeSite: CloudSite | null;
    savedSites: CloudSite[];
    remoteSites: { siteId: string; name: string; createdAt: string }[];
    lastSiteName: string;
    enabledKeys: string[];
    cloudSiteUrl: string;
    /** For the user: why the values don't reach the active site. Empty while they do. */
    problem: string;
}

export interface ReferenceTopic {
    path: string;
    anchor: string;
}

/** As the guide hears of it. Without the text it reads the page itself. */
export interface ShownReferenceTopic extends ReferenceTopic {
    text?: string;
}

export type CloudPushOutcome = { ok: true; state: CloudPushState } | { ok: false; error: string };

export interface GenerateReportsResult {
    /** "loading" asks the main window for its property map. */
    state: 'loading' | 'success' | 'error';
    /** What stopped the run or, with `partial`, some of its devices. */
    message?: string;
    partial?: boolean;
    failedDeviceCount?: number;
    reportsFolderName?: string;
    reportsFolderPath?: string;
}
