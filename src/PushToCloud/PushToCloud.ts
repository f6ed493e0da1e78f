/*
 * Keeps the sites, the session and the chosen points, and feeds their newest values to the push
 * loop. Values come in through RecordValue; the loop fetches them, with the active site's token,
 * through callbacks given to it in the constructor. Nearly everything lasting lives in the store's
 * state object, which the methods change in place, then save and announce to the listeners as a
 * public state without tokens. The exception is the set of chosen keys, which is copied into that
 * object at each save. After a start, UnlockProtectedState makes saved tokens readable; until then
 * a running loop finds no token and sends nothing.
 */
import { CLOUD_API_BASE_URL, CLOUD_SITE_BASE_URL } from '../Common/BuildSettings';
import { DEFAULT_REGISTRATION_SECRET } from '../Common/Host/BuildSecrets';
import { loggerObj } from '../Common/Host/Logger';
import { OverrideEnv } from '../Common/Host/OverrideEnv';
import { appPaths } from '../Common/Host/Paths';
import { networkKeyDecoder } from '../Common/NetworkKey';
import { ObjectTypeDefinesProperty } from '../Common/ObjectTypeProperties';
import type { MonitorItem, MovedKeys } from '../Common/Records/MonitorList';
import type { CloudPushState, CloudSite } from '../Common/Records/MainProcess';
import { isRecord, messageOf } from '../Common/Unknown';
import { OBJECT_TYPE, PROPERTY } from '../Enumerations/Identifiers';
import { IsUnnamedService } from '../Platform/CloudClient';
import { CloudApi, type NewSite, type RemoteSite } from './CloudApi';
import { ReceiveLogin } from './LoginServer';
import { BuildCloudData, ExtractObjectName, type RecordedItem } from './PushedPoints';
import { PushLoop } from './PushLoop';
import { StateStore } from './StateStore';
import type { Encryption, SiteRecord } from './tokenStorage';

const { PRESENT_VALUE } = PROPERTY;
const DEFAULT_SITE_NAME = 'BACnet Brindor Site';
const TOKEN_UNREADABLE = "The site's token can't be read. Unlock the system's key store, or register the site again.";
const FILE_UNREADABLE =
    'push_to_cloud.json could not be read, so your sites are missing. It is kept: once a new one is saved, its name ends in .bak.';

/** What the build says, or else the environment. */
const placesOfBuild = () => ({
    file: appPaths.PATH_PUSH_TO_CLOUD_FILE_JSON,
    apiBaseUrl: OverrideEnv('PUSH_TO_CLOUD_API_BASE_URL') ?? CLOUD_API_BASE_URL,
    siteBaseUrl: OverrideEnv('PUSH_TO_CLOUD_SITE_BASE_URL') ?? CLOUD_SITE_BASE_URL,
    registrationSecret: OverrideEnv('PUSH_TO_CLOUD_REGISTRATION_SECRET') ?? DEFAULT_REGISTRATION_SECRET,
});

const NOTHING_READ = 'Nothing is sent yet: the chosen values are read only while the Monitor List is open.';

/**
 * Picks the fields by name, so that the token and its encrypted form, or a field added to the
 * record later, don't reach the listeners.
 */
const publicSite = ({ siteId, name, mode, registeredAt }: SiteRecord): CloudSite => ({ siteId, name, mode, registeredAt });

function siteNameOf(given: string): string {
    // An empty name becomes the default, but one of blanks alone counts as given: it is trimmed to
    // nothing and refused.
    const name = (given || DEFAULT_SITE_NAME).trim();
    if (!name) throw new Error('Site name is required');
    return name;
}

/** Sends the latest values of chosen monitor list points to a site of the cloud service. */
export class PushToCloud {
    private readonly store: StateStore;
    private readonly api: CloudApi;
    private readonly loop: PushLoop;
    /**
     * The working copy. The list in the store's state is brought up to date only by save, so
     * changes belong here.
     */
    private readonly enabledKeys: Set<string>;
    /**
     * One entry for each key, the newest. A key that is switched off keeps its entry, and
     * buildData passes over it.
     */
    private readonly latestValues = new Map<string, RecordedItem>();
    private readonly deviceNames = new Map<string | false, string>();
    private readonly listeners = new Set<(state: CloudPushState) => void>();
    private remoteSites: RemoteSite[] = [];
    private waitingLogin?: AbortController;
    private deliveryProblem = '';
    /** The monitor list has been open since the start. */
    private hasHeardValues = false;

    constructor(
        openEncryption: () => Promise<Encryption>,
        private readonly places = placesOfBuild(),
        private readonly logger = loggerObj.child({ label: 'PushToCloud' }),
    ) {
        // The store comes first: the chosen keys are read from its state, and so are the loop's
        // answers.
        this.store = new StateStore(places.file, openEncryption, logger);
        this.api = new CloudApi(places.apiBaseUrl);
        this.enabledKeys = new Set(this.store.state.enabledKeys);
        // The loop asks these afresh for each push, so another site, token or choice of keys
        // counts from the next push on without a restart.
        this.loop = new PushLoop(
            {
                IsEnabled: () => this.store.state.isEnabled,
                GetToken: () => this.GetActiveSite()?.token,
                GetData: () => this.buildData(),
                Upload: (token, envelope) => this.api.UploadValues(token, envelope),
                NoteProblem: problem => this.noteProblem(problem),
            },
            logger,
        );
    }

    async UnlockProtectedState(): Promise<void> {
        if (!this.store.holdsTokens) return;
        await this.store.OpenKeyStore();
        // The text about an unreadable token may no longer apply, so the listeners need a new
        // state.
        this.NotifyListeners();
    }

    StartIfConfigured(): void {
        // The loop itself declines to start when it is running or pushing is switched off, so
        // callers need not check either.
        if (this.GetActiveSite()) this.loop.Start();
    }

    /**
     * Not a pure read: when the session's time is over, IsLoggedIn clears it and saves the file.
     */
    GetPublicState(): CloudPushState {
        const { isEnabled, savedSites, lastSiteName } = this.store.state;
        const active = this.GetActiveSite();
        return {
            apiBaseUrl: this.places.apiBaseUrl,
            frontendBaseUrl: this.places.siteBaseUrl,
            isEnabled,
            isLoggedIn: this.IsLoggedIn(),
            activeSite: active ? publicSite(active) : null,
            savedSites: savedSites.map(publicSite),
            remoteSites: [...this.remoteSites],
            lastSiteName: lastSiteName || active?.name || '',
            enabledKeys: [...this.enabledKeys],
            cloudSiteUrl: this.GetCloudSiteUrl(),
            problem: this.problemOf(active),
        };
    }

    GetCloudSiteUrl(): string {
        const active = this.GetActiveSite();
        // A site id may contain characters with a meaning in addresses: "a/b" has to become
        // "a%2Fb" to stay one part of the path.
        return this.places.siteBaseUrl + (active ? `/sites/${encodeURIComponent(active.siteId)}` : '');
    }

    Subscribe(listener: (state: CloudPushState) => void): () => void {
        this.listeners.add(listener);
        return () => this.listeners.delete(listener);
    }

    SetEnabled(isEnabled: boolean): CloudPushState {
        if (isEnabled !== this.store.state.isEnabled) {
            // Set before the loop is started, because Start asks for it and would do nothing.
            this.store.state.isEnabled = isEnabled;
            this.saveAndNotify();
            if (isEnabled) this.StartIfConfigured();
            else this.loop.Stop();
        }
        return this.GetPublicState();
    }

    async RegisterAnonymous(name: string): Promise<CloudPushState> {
        const siteName = siteNameOf(name);
        const { registrationSecret } = this.places;
        if (!registrationSecret)
            throw new Error('Anonymous registration is not available in this build. Log in to create a site instead.');
        // Opened before the service is asked, because PersistSite saves the issued token without
        // waiting, and the key to encrypt it should be at hand by then.
        await this.store.OpenKeyStore();
        return this.PersistSite(await this.api.RegisterSite(registrationSecret, siteName), siteName, 'anonymous');
    }

    async CreateAuthenticatedSite(name: string): Promise<CloudPushState> {
        const siteName = siteNameOf(name);
        await this.store.OpenKeyStore();
        // Read after the key store was opened, since a session from an earlier run may be held in
        // encrypted form until then.
        const token = this.sessionToken();
        if (!token) throw new Error('Not logged in');
        return this.PersistSite(await this.api.CreateSite(token, siteName), siteName, 'authenticated');
    }

    /** Ends when the user has signed in through his browser, or has not within 5 minutes. */
    async Login(openAddress: (address: string) => unknown): Promise<CloudPushState> {
        const { siteBaseUrl } = this.places;
        // Before the system asks the user to unlock its key store for nothing.
        if (IsUnnamedService(siteBaseUrl)) throw new Error('Sign-in failed: this build names no such service');
        // Done before the first await, so an earlier sign-in ends even if it is still waiting for
        // the key store. Its signal is then already aborted when it goes on to ReceiveLogin.
        this.waitingLogin?.abort(new Error('Another sign-in was started'));
        const waiting = (this.waitingLogin = new AbortController());
        await this.store.OpenKeyStore();
        const browser = {
            openBrowser: (port: number, state: string) =>
                openAddress(`${siteBaseUrl}/auth/desktop-callback?port=${port}&state=${state}`),
            exchange: (loginToken: string) => this.api.ExchangeSession(loginToken),
            siteHost: new URL(siteBaseUrl).hostname,
        };
        const session = await ReceiveLogin(browser, waiting.signal, this.logger);
        this.setSession(session.token, session.expiresAt);
        this.saveAndNotify();
        // Not awaited: the sign-in is complete without the list of sites, which reaches the
        // listeners later. A failure here is logged and leaves the user signed in.
        this.RefreshRemoteSites().catch((error: unknown) =>
            this.logger.warn(`Failed to refresh remote sites after login: ${messageOf(error)}`),
        );
        return this.GetPublicState();
    }

    /** Pushing goes on: it uses the site's own token. */
    Logout(): CloudPushState {
        this.setSession(null, null);
        this.remoteSites = [];
        this.saveAndNotify();
        return this.GetPublicState();
    }

    IsLoggedIn(): boolean {
        return Boolean(this.sessionToken());
    }

    async RefreshRemoteSites(): Promise<CloudPushState> {
        const token = this.sessionToken();
        const sites = token ? await this.api.ListSites(token) : [];
        // The user may have signed out, or in to another account, while the service was thinking.
        if (token === this.sessionToken()) this.remoteSites = sites;
        this.NotifyListeners();
        return this.GetPublicState();
    }

    SelectSite(siteId: string | null): CloudPushState {
        const { state } = this.store;
        const site = state.savedSites.find(saved => saved.siteId === siteId);
        // Thrown before anything is changed, so an unknown id leaves the present choice as it was.
        // Null means no site, and stops the loop further down.
        if (siteId && !site) throw new Error('Site not found in local store');
        state.activeSiteId = site?.siteId ?? null;
        // The last problem belongs to the site chosen before.
        this.deliveryProblem = '';
        if (site) state.lastSiteName = site.name;
        else this.loop.Stop();
        this.saveAndNotify();
        this.StartIfConfigured();
        return this.GetPublicState();
    }

    ToggleKey(networkKey: string, isEnabled: boolean): void {
        if (isEnabled) this.enabledKeys.add(networkKey);
        else this.enabledKeys.delete(networkKey);
        this.saveAndNotify();
    }

    IsKeyEnabled(networkKey: string): boolean {
        return this.enabledKeys.has(networkKey);
    }

    /** What is taken off the monitor list has no switch any more, and is pushed no longer. What has moved there is pushed on. */
    ForgetKeys(networkKeys: readonly string[], moved: MovedKeys = {}): void {
        // Set.delete answers true only for a key that was there, so this removes the keys and at
        // the same time picks those that were being pushed. For ["a", "x"] with only "a" switched
        // on, gone is ["a"].
        const gone = networkKeys.filter(key => this.enabledKeys.delete(key));
        if (gone.length === 0) return;
        // All the old keys are out of the set before the first new one is added. So two points
        // that change places, "a" to "b" and "b" to "a", both stay switched on; removing and
        // adding in turn would lose one. A moved key has no value until the next one is recorded.
        for (const key of gone) {
            this.latestValues.delete(key);
            if (moved[key]) this.enabledKeys.add(moved[key]);
        }
        this.saveAndNotify();
    }

    RecordValue(networkKey: string, values: unknown): void {
        if (!isRecord(values)) return;
        const item = values as MonitorItem;
        const type = networkKeyDecoder.GetObjectType(networkKey);
        if (type === OBJECT_TYPE.DEVICE)
            this.RecordDeviceName(networkKeyDecoder.GetDeviceNetworkKey(networkKey), ExtractObjectName(item));
        // After a start the device has yet to answer: the cloud must not take that for its word.
        const isUnread = !item[PRESENT_VALUE] && type !== false && ObjectTypeDefinesProperty(type, PRESENT_VALUE);
        // A record without a present value is passed over only if its object type defines one;
        // objects of other types are kept as they are. Passing over leaves the previous entry in
        // place, so the value read before goes on being sent.
        if (this.store.state.isEnabled && this.IsKeyEnabled(networkKey) && !isUnread)
            this.latestValues.set(networkKey, { item, capturedAt: new Date().toISOString() });
        // Only the first record after a start notifies, whether or not it was kept, because it
        // ends the hint that nothing is read. Later values come too often for that and wait for
        // the loop.
        if (this.hasHeardValues) return;
        this.hasHeardValues = true;
        this.NotifyListeners();
    }

    private RecordDeviceName(deviceKey: string | false, name: string): void {
        // A blank name doesn't replace one that is already known.
        if (deviceKey && name.trim()) this.deviceNames.set(deviceKey, name.trim());
    }

    private problemOf(active: SiteRecord | undefined): string {
        // The order decides which text is shown when several apply. A site whose token can't be
        // read gets that message even if no value has been heard yet, and a delivery problem shows
        // only when nothing before it stands in the way.
        if (!active && this.store.wasFileUnreadable) return FILE_UNREADABLE;
        if (!active || !this.store.state.isEnabled) return '';
        if (!active.token) return TOKEN_UNREADABLE;
        return this.enabledKeys.size > 0 && !this.hasHeardValues ? NOTHING_READ : this.deliveryProblem;
    }

    private noteProblem(problem: string): void {
        // The loop reports after each push, so an outage would otherwise send the same state to
        // the listeners every 10 seconds.
        if (problem === this.deliveryProblem) return;
        this.deliveryProblem = problem;
        this.NotifyListeners();
    }

    private buildData() {
        const enabled = [...this.latestValues].filter(([key]) => this.IsKeyEnabled(key));
        // Undefined rather than an empty envelope, at which the loop skips the upload.
        return enabled.length > 0 ? BuildCloudData(enabled, this.deviceNames) : undefined;
    }

    private GetActiveSite(): SiteRecord | undefined {
        const { activeSiteId, savedSites } = this.store.state;
        return savedSites.find(({ siteId }) => siteId === activeSiteId);
    }

    private PersistSite(issued: NewSite, name: string, mode: 'anonymous' | 'authenticated'): CloudPushState {
        const { state } = this.store;
        const site = { ...issued, name, mode, registeredAt: new Date().toISOString() };
        const known = state.savedSites.findIndex(({ siteId }) => siteId === site.siteId);
        // Replaces a known site in its place and appends a new one. With two sites saved, a known
        // one at 0 gives splice(0, 1, site); an unknown one gives splice(2, 1, site), which finds
        // nothing to remove there. SelectSite then saves the list.
        state.savedSites.splice(known < 0 ? state.savedSites.length : known, 1, site);
        return this.SelectSite(site.siteId);
    }

    /** Nothing when none is held, or its time is over. */
    private sessionToken(): string | null | undefined {
        const { sessionToken, sessionExpiresAt } = this.store.state;
        // Without a readable token it returns before the expiry is looked at, so a session still
        // held in encrypted form is not wiped. An expiry of null never ends, and the very
        // millisecond of the expiry still counts as valid.
        if (!sessionToken || sessionExpiresAt === null || Date.now() <= sessionExpiresAt) return sessionToken;
        this.setSession(null, null);
        // Saves without notifying, since GetPublicState comes through here and a mere read would
        // otherwise call the listeners.
        this.save();
        return null;
    }

    private setSession(token: string | null, expiresAt: number | null): void {
        // The encrypted form was made from the previous token and must go with it, or it would
        // outlast a sign-out.
        Object.assign(this.store.state, { sessionToken: token, sessionTokenEncrypted: undefined, sessionExpiresAt: expiresAt });
    }

    private save(): void {
        this.store.state.enabledKeys = [...this.enabledKeys];
        this.store.SaveState();
    }

    private saveAndNotify(): void {
        this.save();
        this.NotifyListeners();
    }

    private NotifyListeners(): void {
        // One state object is shared by all listeners, which are called in turn before the caller
        // goes on. They should neither change it nor throw: an error would keep it from the
        // listeners after them.
        const state = this.GetPublicState();
        for (const listener of this.listeners) listener(state);
    }
}
