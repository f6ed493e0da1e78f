/*
 * Drives the settings of a BACnet/SC connection: it loads the chosen file, tests the connection,
 * checks the certificate files and looks up the route to the hub. The settings are the shared
 * state: LoadConfigurationSource() writes a file's values into them through update(), and watchers
 * on them repeat the checks and drop outdated test results. isReady() rereads the file before a
 * test or connect and may open the password prompt instead; SubmitPassword() then starts the
 * action again. A test is sent as one event, and its outcome arrives later on the diagnostics
 * channel.
 */
import { computed, onMounted, reactive, ref, shallowRef, watch } from 'vue';
import { isBacnetScPackagePath, sanitizeBacnetScConfigurationReference } from '../../../../Common/BacnetScConfiguration';
import { CLIENT_STOPPED } from '../../../../Common/ClientStopped';
import type { BacnetScCertificateSummary, BacnetScStep, BacnetScTestDiagnostics } from '../../../../Common/Records/BacnetSc';
import type { NetworkErrorInfo } from '../../../../Common/Records/Network';
import type { BACnetSCSettings } from '../../../../Common/Settings';
import { messageOf } from '../../../../Common/Unknown';
import { useChannel } from '../../../../PageCommon/useChannel';
import { BacnetScRoute, EventNames, FileDialogs, MessageChannels } from '../../../bridge';
import { useBrindorStore } from '../../../stores/Brindor';
import { useNetworkStateStore } from '../../../stores/NetworkState';
import type { ConnectError, UpdateNetwork } from '../useConnectPage';
import { DescribeState } from './DiagnosticsTexts';
import { GetFileBrowseOptions, type FileProbes } from './FieldTexts';
import { useConfigurationEditor } from './useConfigurationEditor';
import { useKeyPassword } from './useKeyPassword';

const SC = 'BACnetSC';

/**
 * validateHubCertificate isn't listed, because the file gives it as text while the settings hold a
 * boolean.
 */
const LOADED = [
    'primaryHub',
    'secondaryHub',
    'caCertificateFile',
    'clientCertificateFile',
    'clientPrivateKeyFile',
] as const satisfies (keyof BACnetSCSettings)[];

/**
 * update() must have changed what settings() returns by the time it comes back, since
 * useConfiguration() sets the path and the loading reads it at once.
 */
export interface ScPageOptions {
    settings(): BACnetSCSettings;
    update: UpdateNetwork;
    connect(): unknown;
}

/** The state and the actions of the BACnet/SC settings, for one showing. */
export function useScPage({ settings, update, connect }: ScPageOptions) {
    const networkState = useNetworkStateStore();
    const password = useKeyPassword(settings);
    const steps = shallowRef<BacnetScStep[]>([]);
    const certificates = shallowRef<BacnetScCertificateSummary[]>([]);
    const hubUri = ref('');
    const isTesting = ref(false);
    /** The steps and certificates shown are those of a test, not of the connection. */
    let isOfTest = false;
    /** What a test speaks of. */
    const onTrial = () => {
        // One string, so that two moments can be compared by value, both by the watcher and by the
        // channel handler.
        const { primaryHub, configFilePath, clientCertificateFile, caCertificateFile, validateHubCertificate } = settings();
        return [primaryHub, configFilePath, clientCertificateFile, caCertificateFile, validateHubCertificate].join('\n');
    };
    // Starts with the current values, so the result of a test begun in an earlier showing is still
    // taken if nothing has changed.
    let tested = onTrial();
    /** Why the configuration that was chosen last can't be used. */
    const unreadable = ref('');
    const testResult = shallowRef<Pick<BacnetScTestDiagnostics, 'ok' | 'message' | 'summary' | 'remedy' | 'raw'>>();
    const probes = shallowRef<FileProbes>({});
    const isKeyEncrypted = ref(false);
    const isImporting = ref(false);
    /** What else a save has done. */
    const notice = ref('');
    const route = reactive({ text: '', warning: '' });

    const note = (message: string, status: 'info' | 'success' | 'error' = 'info') =>
        networkState.appendNetworkDiagnostic({ networkName: SC, message, status });

    /** The file may have changed since it was chosen, and what it says holds. */
    async function LoadConfigurationSource(): Promise<void> {
        const { configFilePath } = settings();
        if (!configFilePath) return note('No configuration selected. Connecting with the currently loaded BACnet/SC values.');
        note(`Reading BACnet/SC configuration: ${configFilePath}`);
        const { parsedConfiguration } = await FileDialogs.loadBacnetScConfiguration(configFilePath);
        for (const member of LOADED) update(parsedConfiguration[member], member, SC);
        // Anything but the text 'false' turns the check on, an empty or missing value included.
        update(parsedConfiguration.validateHubCertificate !== 'false', 'validateHubCertificate', SC);
        const kind = isBacnetScPackagePath(configFilePath) ? 'package' : 'configuration';
        note(`BACnet/SC ${kind} loaded successfully.`, 'success');
    }

    /** False: the user is asked for the password first. */
    async function isReady(purpose: 'connect' | 'test'): Promise<boolean> {
        // Loading comes first, because the file may name another key; the watcher in
        // useKeyPassword() then drops the held password, and the question below is about the right
        // files.
        await LoadConfigurationSource();
        if (!(await password.ShouldPromptBeforeConnect())) return true;
        password.open(purpose);
        return false;
    }

    async function TestConnection(): Promise<void> {
        testResult.value = undefined;
        steps.value = [];
        isTesting.value = true;
        note('Testing the BACnet/SC connection (read-only).');
        try {
            // isTesting stays true after the send until the channel answers. When the prompt opens
            // instead, it becomes false here and this run ends.
            isTesting.value = await isReady('test');
            if (!isTesting.value) return;
            // Copied after isReady(), so the values just loaded and the held password go along;
            // the signature is taken at the same moment to match them.
            const parameters = { ...settings() };
            tested = onTrial();
            // Nobody would answer, and the test would go on for ever.
            if (!MessageChannels.send(EventNames.EVENT_BROKER_BACNET_SC_TEST_CONNECTION, { parameters }))
                throw new Error(CLIENT_STOPPED.text);
        } catch (error) {
            isTesting.value = false;
            testResult.value = { ok: false, message: messageOf(error) };
            note(`Connection test could not start: ${messageOf(error)}`, 'error');
        }
    }

    function finishTest(result: BacnetScTestDiagnostics): void {
        isTesting.value = false;
        testResult.value = result;
        // raw is joined in because the words about a password may stand there and not in the
        // message; password.explain() searches the whole text.
        const text = [result.message, result.raw].filter(Boolean).join(' ');
        note(`Connection test ${result.ok ? 'passed' : 'failed'}. ${text}`, result.ok ? 'success' : 'error');
        if (!result.ok) password.explain(text, 'test');
    }

    useChannel(MessageChannels, EventNames.EVENT_BACNET_SC_DIAGNOSTICS, message => {
        if (message.source === 'test' && tested !== onTrial()) {
            isTesting.value = false;
            return note('The settings have changed during the connection test: test again.');
        }
        isOfTest = message.source === 'test';
        // An empty list keeps the steps already shown, and a missing hub keeps the last one, but
        // the certificates are replaced each time.
        if (message.steps.length > 0) steps.value = message.steps;
        certificates.value = message.certificates;
        hubUri.value = message.primaryHub || hubUri.value;
        if (message.source === 'test') finishTest(message);
    });

    /** In the words of the step that failed. Undefined: the user is asked for a password instead. */
    function explain(error: NetworkErrorInfo | null): ConnectError | undefined {
        const raw = error?.message || 'BACnet/SC reported an unknown connection error.';
        // Asked first, as this call opens the prompt or the rejection itself and the caller then
        // has nothing to show.
        if (password.explain(raw, 'connect')) return undefined;
        const failed = steps.value.find(({ status }) => status === 'failed');
        if (!failed) return { summary: raw, message: '', raw };
        // A step 'TLS' with the detail 'Certificate expired' gives 'Stopped at: TLS. Certificate
        // expired'; an empty detail leaves no trailing blank.
        return {
            summary: `Stopped at: ${failed.label}. ${failed.detail}`.trim(),
            message: failed.remedy ? `What to do: ${failed.remedy}` : '',
            raw: failed.raw || raw,
        };
    }

    async function CheckFiles(): Promise<void> {
        const { caCertificateFile, clientCertificateFile, clientPrivateKeyFile } = settings();
        const paths = [caCertificateFile, clientCertificateFile, clientPrivateKeyFile].filter(Boolean);
        if (paths.length === 0) return;
        // Its size is all that is wanted: no key comes into this window.
        const found = await Promise.all(
            paths.map(async path => [path, { found: (await FileDialogs.readFileAsHex(path, 0)).size !== undefined }] as const),
        );
        const isEncrypted = await FileDialogs.needsKeyPassword(clientCertificateFile, clientPrivateKeyFile);
        if (clientPrivateKeyFile !== settings().clientPrivateKeyFile) return; // a later check follows
        probes.value = Object.fromEntries(found);
        isKeyEncrypted.value = isEncrypted;
    }

    let routeRequest = 0;
    async function RefreshRoute(): Promise<void> {
        const { primaryHub, adapter } = settings();
        // Lookups can finish out of order: when request 1 answers after request 2 has begun, the
        // numbers differ and its answer is dropped. A blank hub also takes a number, which stops
        // an older lookup from filling the emptied route.
        const request = ++routeRequest;
        const answer = primaryHub.trim()
            ? await BacnetScRoute.resolve(primaryHub.trim(), adapter).catch((error: unknown) => ({
                  usesText: '',
                  warning: messageOf(error),
              }))
            : { usesText: '', warning: '' };
        if (request === routeRequest) Object.assign(route, { text: answer.usesText, warning: answer.warning });
    }

    /** Takes a file as the configuration of the connection. One that can't be read leaves all as it was. */
    async function useConfiguration(path: string): Promise<void> {
        const before = settings().configFilePath;
        update(path, 'configFilePath', SC);
        try {
            await LoadConfigurationSource();
            unreadable.value = '';
        } catch (error) {
            // The path alone has to go back, as a failed read comes before the values are updated.
            // The error is thrown on so that the editor stays open and ChooseConfiguration() can
            // show the reason.
            update(before, 'configFilePath', SC);
            throw error;
        }
    }

    function TypeValues(): void {
        notice.value = unreadable.value = '';
        // Without a path LoadConfigurationSource() returns early, so typed values aren't
        // overwritten before a test or connect; the loaded ones stay as a start.
        update('', 'configFilePath', SC);
    }

    async function ChooseConfiguration(): Promise<void> {
        const path = await FileDialogs.selectFile(GetFileBrowseOptions('configFilePath'));
        if (!path) return;
        notice.value = '';
        try {
            await useConfiguration(path);
        } catch (error) {
            unreadable.value = messageOf(error);
            note(`Failed to load configuration: ${messageOf(error)}`, 'error');
        }
    }

    const editor = useConfigurationEditor({
        settings,
        note,
        async onSaved(path, copied) {
            // A rejection here passes back into the editor's write(), which leaves the editor
            // open, and no notice is set.
            await useConfiguration(path);
            const names = copied.map(sanitizeBacnetScConfigurationReference).join(', ');
            notice.value = names && `The files of the package were copied beside the configuration: ${names}.`;
        },
    });

    async function OnImported(path: string): Promise<void> {
        isImporting.value = false;
        notice.value = unreadable.value = '';
        // Not through useConfiguration(): TestConnection() does the loading, and a failure there
        // shows as a test result with the path kept.
        update(path, 'configFilePath', SC);
        note(`Imported BACnet/SC certificates into ${path}.`, 'success');
        await TestConnection();
    }

    function NewId(): void {
        update(crypto.randomUUID(), 'deviceUuid', SC);
        note("Replaced this PC's BACnet/SC ID (UUID); the hub will see it as a new device.", 'success');
    }

    function SubmitPassword(typed: string): void {
        const { purpose } = password.prompt;
        if (!password.submit(typed)) return;
        // The test starts from the beginning and rereads the file; the password now held lets
        // isReady() pass as long as the files are the same.
        if (purpose === 'test') void TestConnection();
        else connect();
    }

    // flush 'sync' notes each state as it comes; by default, changes within one tick would be
    // merged and a short state lost.
    watch(
        () => networkState.getNetworkState(SC),
        record => {
            if (!record) return;
            const status = { connected: 'success', failed: 'error' } as const;
            const reason = record.error ? ` | ${record.error.message}` : '';
            note(`Network state: ${record.state}${reason}`, status[record.state as keyof typeof status] ?? 'info');
        },
        { flush: 'sync' },
    );
    // The getter returns a new array each time, so a change to one of the three is enough. Loading
    // a file updates them in one go and leads to a single check.
    watch(
        () => [settings().caCertificateFile, settings().clientCertificateFile, settings().clientPrivateKeyFile],
        () => void CheckFiles(),
        { immediate: true },
    );
    watch(
        () => [settings().primaryHub, settings().adapter],
        () => void RefreshRoute(),
        { immediate: true },
    );
    // What was found out of one hub, or with one certificate, says nothing of another.
    watch(onTrial, () => {
        // A test still running isn't stopped; the channel handler drops its answer if the values
        // still differ by then. Steps of the connection itself stay.
        testResult.value = undefined;
        if (isOfTest) [steps.value, certificates.value] = [[], []];
    });
    onMounted(() => {
        const last = networkState.getNetworkState(SC);
        if (!useBrindorStore().connectError) return; // it has been answered or put away
        // password.explain() below opens the prompt as a side effect, so it stands last in the
        // condition: without a recorded failure, or with a password held, it isn't called.
        const reason = last?.state === 'failed' ? last.error?.message : '';
        // The question takes the place of the failure that it answers.
        if (reason && !settings().clientPrivateKeyPassword && password.explain(reason, 'connect'))
            useBrindorStore().clearConnectError();
    });

    return reactive({
        password,
        steps,
        certificates,
        hubUri,
        isTesting,
        unreadable,
        testResult,
        probes,
        isKeyEncrypted,
        route,
        isImporting,
        notice,
        editor,
        OnImported,
        diagnostics: computed(() => networkState.getNetworkDiagnostics(SC)),
        TestConnection,
        ChooseConfiguration,
        TypeValues,
        NewId,
        SubmitPassword,
        state: computed(() => DescribeState(networkState.getNetworkState(SC), steps.value)),
        hooks: {
            // Resolves to false when the password prompt has taken over, and rejects when the file
            // can't be read.
            prepare(): Promise<boolean> {
                note('Connect requested from the BACnet/SC settings page.');
                return isReady('connect');
            },
            explain,
        },
    });
}

export type ScPage = ReturnType<typeof useScPage>;
