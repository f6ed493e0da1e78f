/*
 * Makes sure that no other start already works with the documents folder, then makes the parts of
 * the program, connects them and starts them. The folder is claimed before logging and settings
 * are set up, because their failures are reported to it. Most later parts receive the shared
 * `program` object, and parts that need each other are joined by functions or getters that are
 * read only when used. Startup runs last, once each listener and handler is in place.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { CheckForUpdates, InitializeCloudflareAutoUpdater } from './AutoUpdate/AutoUpdate';
import { Broker } from './Broker/Broker';
import { BrokerNames } from './Common/BrokerNames';
import { GuardedFile } from './Common/Host/GuardedFile';
import { createLoggerTransports } from './Common/Host/LogFiles';
import { CloseLogger, loggerObj, SetUpLogger, WriteForwardedLogLine } from './Common/Host/Logger';
import { appPaths } from './Common/Host/Paths';
import { ApplicationSettings } from './Common/Host/Settings';
import { FindSystemFolders, UserDataFolder } from './Common/Host/SystemFolders';
import { stats } from './Common/Host/Stats';
import { ALLOWED_PERMISSIONS, CONTENT_SECURITY_POLICY } from './Common/Host/WindowSecurity';
import { LOG_FORWARD_CHANNEL } from './Common/LogLine';
import { InstallErrorHandlers, PrintSystemInfo } from './MainProcess/Diagnostics';
import { CreateFrontendWindowMenu } from './MainProcess/Menu';
import { RendererMemorySampling } from './MainProcess/MemorySampling';
import { MonitorListWindow } from './MainProcess/MonitorList/MonitorListWindow';
import { NotifyUser } from './MainProcess/Notify';
import { DocumentsFolder } from './MainProcess/Start/DocumentsFolder';
import { PrepareServices } from './MainProcess/Start/PrepareServices';
import { IsAlreadyOpen, ShowOpenWindow } from './MainProcess/Start/SecondStart';
import type { Program } from './MainProcess/Program';
import { CreateReferenceGuide } from './MainProcess/ReferenceGuide/GuideWindow';
import { CreateProgramState } from './MainProcess/ProgramState';
import { RegisterRequestHandlers } from './MainProcess/Requests/RequestHandlers';
import { Shutdown } from './MainProcess/Closing/Shutdown';
import { Startup } from './MainProcess/Start/Startup';
import { StartupTiming } from './MainProcess/Start/StartupTiming';
import { InstallTerminationHandlers } from './MainProcess/Closing/TerminationHandlers';
import { WaitAtMost } from './Common/WaitAtMost';
import { RegisterPageServices } from './PageServices/PageServices';
import { askMessage, NativeDialogs, openSecrets, Shell, showFatal } from './Platform/Shell';
import { PushToCloud } from './PushToCloud/PushToCloud';
import { CreateReportWriter } from './Reports/Reports';
import { SubmitFeedback, WantsFeedback } from './Session/Feedback';
import { SendSession } from './Session/SessionTelemetry';

/** The program is put together here; what it does and in which order stands in Startup and Shutdown. */

const WINDOWS_END_LIMIT_MS = 2_000;

const NAME = 'qrv-bacnet-brindor';
const folder = import.meta.dirname;
const nativeHost = join(folder, 'NativeHost.js');
const dialogs = new NativeDialogs(nativeHost);

// Comes before the claim, so a second start leaves the folder to the first. The callback may name
// `program`, which is made further down, because it reads it only when it is called.
if (await IsAlreadyOpen(appPaths.PATH_DOCUMENTS_DIR, () => ShowOpenWindow(program.state))) {
    const text = `The program is already open with the documents in ${appPaths.PATH_DOCUMENTS_DIR}.`;
    // If the dialog can't be shown, the text goes to the error output, so that the program doesn't
    // end without a word.
    await askMessage(dialogs, { title: 'Quorvane BACnet Brindor', text }).catch(() => process.stderr.write(`${text}\n`));
    process.exit();
}

const documents = new DocumentsFolder(appPaths.PATH_DOCUMENTS_DIR);
documents.Claim();
// Exit listeners can only do synchronous work, since Node doesn't wait for more. This one also
// runs after the process.exit in `program.exit`.
process.on('exit', () => documents.Release());
/**
 * Shared by the log files and the settings, so that failures of both end up in the same place.
 */
const onFailure = (error: unknown) => documents.ReportWriteFailure(error);
SetUpLogger(createLoggerTransports({ onFailure }));
ApplicationSettings.onFailure = onFailure;
GuardedFile.onKept = (path, aside) => documents.TellKept(path, aside);

/**
 * Passed as a function, so nothing is opened on this line; when to open the secrets is left to
 * PushToCloud.
 */
const cloudPush = new PushToCloud(() => openSecrets(dialogs, NAME, UserDataFolder()));
const shell = new Shell({
    name: NAME,
    pageRoot: join(folder, 'pages'),
    pageScript: join(folder, 'scripts', 'PageScript.js'),
    contentSecurityPolicy: CONTENT_SECURITY_POLICY,
    permissions: ALLOWED_PERMISSIONS,
    testPort: process.env.SHELL_TEST_PORT === '1',
    icon: join(folder, '..', 'assets', 'icons', 'logo.png'),
});
const program: Program = {
    folder,
    shell,
    state: CreateProgramState(),
    services: {
        reports: CreateReportWriter(),
        updates: { InitializeCloudflareAutoUpdater, CheckForUpdates },
        feedback: { SubmitFeedback, WantsFeedback },
        telemetry: { SendSession },
        cloudPush,
        // These two need the program and so are made after it.
        get monitorList() {
            // Read at the moment of use. A plain property would read the constant before its
            // declaration has run, and that throws.
            return monitorList;
        },
        get referenceGuide() {
            return referenceGuide;
        },
    },
    dialogs,
    showFatal: (title, text) => showFatal(nativeHost, title, text),
    // The order matters: the flag is set first, then the windows end, then the log is closed, and
    // process.exit comes last because nothing after it would run.
    async exit(code) {
        program.state.isApplicationClosing = true; // windows that end now are no news
        // The wait is limited to two seconds and a failed quit is passed over, so windows that
        // hang can't keep the program from ending.
        await WaitAtMost(shell.quit(), WINDOWS_END_LIMIT_MS, undefined).catch(() => undefined);
        // Closed after the windows, so that what is logged while they end can still be written.
        await CloseLogger();
        process.exit(code); // takes along whatever of the windows is left
    },
};

PrintSystemInfo();
// This and the listeners below are registered before Startup runs, so that the first messages and
// events find them.
program.shell.listen(LOG_FORWARD_CHANNEL, (_, line) => WriteForwardedLogLine(line));
shell.on('browserStarted', (version, executable) => loggerObj.info(`Browser: ${version} (${executable})`));
shell.on('browserFailed', (executable, reason) => loggerObj.warn(`Browser failed: ${executable}: ${reason}`));
shell.on('cannotHide', reason => loggerObj.warn(`Windows can't be hidden here: ${reason}`));
shell.on('strayWindow', address => loggerObj.warn(`Closed a window that nobody asked for: ${address}`));
shell.on('refusedMessage', (from, channel) => loggerObj.warn(`Refused a message of ${from.name} on ${channel}`));
// TellReplaced is called for each window that reports ready, but notices are shown only once the
// main one does, as they are delivered to a window by its name.
program.shell.listen(BrokerNames.EVENT_MAIN_WINDOW_READY, (_, window) => {
    documents.TellReplaced();
    if (window === 'frontend-window') documents.ShowWith((name, notice) => NotifyUser(program.state, name, { ...notice }));
});

RegisterRequestHandlers(program);
/**
 * The page services and the broker get this same object, not copies of it, so both work from one
 * set of chosen paths.
 */
const { chosenPaths } = program.state;
RegisterPageServices(shell, ApplicationSettings, { chosen: chosenPaths, findFolders: FindSystemFolders }, (keys, moved) =>
    cloudPush.ForgetKeys(keys, moved),
);
const broker = new Broker(shell, { stats, chosenPaths, cloudPush });
const sampling = new RendererMemorySampling(program.state);
const shutdown = new Shutdown(program, {
    stats,
    broker,
    // Stops the sampling first and then takes one last sample, whose result goes back to the
    // shutdown.
    StopMemorySampling() {
        sampling.StopRendererMemorySampling();
        return sampling.SampleRendererMemory();
    },
});
InstallTerminationHandlers(program, shutdown);

/**
 * A src/main.ts beside the program's own folder is the sign of a run from the sources; only the
 * menu is told of it.
 */
const runsFromSources = existsSync(join(folder, '..', 'src', 'main.ts'));
const startup: Startup = new Startup(program, {
    timing: new StartupTiming(loggerObj.child({ label: 'Startup' })),
    PrepareServices: () => PrepareServices(program, sampling),
    broker,
    menu: CreateFrontendWindowMenu(program, shutdown, runsFromSources),
    shutdown,
    // `monitorList` is made below and itself needs `startup`. Both sides reach the other inside a
    // function, which works as long as neither is called before both constants are set.
    onShown: () => monitorList.ScheduleMonitorListBackgroundPreload(),
});
const monitorList = new MonitorListWindow(program, { create: () => startup.windows.CreateMonitorList(), broker });
const referenceGuide = CreateReferenceGuide(program);
InstallErrorHandlers(program); // only now: a program that can't be put together must not go on
// Must stay below the declarations of `monitorList` and `referenceGuide`, which the functions and
// getters above read once the program runs.
await startup.Start();
