import type { CloudPushState, FeedbackOutcome, ReferenceTopic, UpdateCheckResult } from '../Common/Records/MainProcess';
import type { PropertyMapRecord } from '../Common/Records/Properties';
import type { AppWindow } from '../Platform/Shell';

/** What the main process calls of the program's larger parts. */
export interface ProgramServices {
    updates: UpdateCheck;
    feedback: FeedbackService;
    telemetry: SessionTelemetry;
    reports: ReportWriter;
    cloudPush: PushToCloud;
    referenceGuide: ReferenceGuide;
    monitorList: MonitorListOpener;
}

export interface UpdateCheck {
    InitializeCloudflareAutoUpdater(): unknown;
    /** Fails with an error whose message is meant for the user. */
    CheckForUpdates(): Promise<UpdateCheckResult>;
}

export interface FeedbackService {
    /** False: the build names nobody to send it to. */
    WantsFeedback(): boolean;
    /** Never fails; what the page sent is the service's to check. */
    SubmitFeedback(feedback: unknown): Promise<FeedbackOutcome>;
}

export interface SessionTelemetry {
    /** Ends when the send has ended in any way; true when the service has taken the record. */
    SendSession(devices: Record<string, unknown>): Promise<boolean>;
}

export interface ReportWriter {
    /** Tells the window how it went. */
    GenerateReports(properties: PropertyMapRecord, target: AppWindow): Promise<void>;
}

export interface PushToCloud {
    /** The system may ask the user to unlock its key store, and waits for him. */
    UnlockProtectedState(): Promise<void>;
    StartIfConfigured(): void;
    GetPublicState(): CloudPushState;
    /** The operations below fail with an error whose message is meant for the user. */
    RegisterAnonymous(name: string): Promise<CloudPushState>;
    CreateAuthenticatedSite(name: string): Promise<CloudPushState>;
    Login(openAddress: (address: string) => unknown): Promise<CloudPushState>;
    Logout(): CloudPushState;
    SelectSite(siteId: string | null): CloudPushState;
    RefreshRemoteSites(): Promise<CloudPushState>;
    SetEnabled(enabled: boolean): CloudPushState;
    ToggleKey(networkKey: string, enabled: boolean): void;
    ForgetKeys(networkKeys: readonly string[]): void;
    GetCloudSiteUrl(): string;
    Subscribe(listener: (state: CloudPushState) => void): () => void;
    RecordValue(networkKey: string, values: unknown): void;
}

export interface ReferenceGuide {
    /** Without a topic the guide comes forward where it was. False: refused. */
    Open(topic: ReferenceTopic | null): Promise<boolean>;
    OnReady(): void;
    /** From then on no other is opened. Ends when the window's place is saved, and never fails. */
    Shutdown(): Promise<void>;
    IsGuideSender(window: AppWindow): boolean;
}

export interface MonitorListOpener {
    /** `background` leaves the focus with the main window. */
    RequestOpenMonitorListWindow(options?: { background?: boolean }): Promise<void>;
}
