import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue';
import { FULL_VERSION } from '../../../Common/BuildSettings';
import type { DialogRequest } from '../../../Common/Records/Dialogs';
import { useChannel } from '../../../PageCommon/useChannel';
import { ApplicationSettings, EventNames, logger, MessageChannels } from '../../bridge';
import type { FrameContent } from '../../Components/Dialogs/FrameContent';
import { useTopic } from '../../composables/useTopic';
import { GetLocalization } from '../../lang/Localization';
import { useBrindorStore } from '../../stores/Brindor';
import { DIALOG_REGISTRY } from '../../stores/DialogRegistry';
import { DialogState } from '../../stores/DialogState';
import { BuildCommandCatalogContext } from './CommandContext';

export type ToolbarPage = 'connect' | 'scan' | 'commands' | 'settings' | 'activityLog' | 'alarms' | 'networks';

export const CHANGELOG_POPUP_DELAY = 1500;
const COMMANDS = 'BACnetCommandCatalog';
const LOG = 'ActivityLog';
/** What they show, and what their buttons send, is one device's. */
const DEVICE_PAGES = ['EventInformation', 'LogViewer'];

/** The toolbar page that each dialog counts as. */
const DIALOG_PAGES = new Map([
    [COMMANDS, 'commands'],
    [LOG, 'activityLog'],
    ['EventNotifications', 'alarms'],
    ['LogViewer', 'logViewer'],
    ['EventInformation', 'eventInformation'],
    ['NetworkMap', 'networks'],
]);

/** The pages of the General dialog by their address; any other address leads to About. */
const GENERAL_PAGES = new Map([
    ['#contact-us', 'Contact Us'],
    ['#eula', 'EULA'],
    ['#settings', 'Settings'],
    ['#virtual-devices', 'Virtual devices'],
    ['#push-to-cloud', 'Push to Cloud'],
    ['#mstp-diagnostics', 'MS/TP diagnostics'],
    ['#changelog', 'Changelog'],
]);

/** Which dialogs and pages are open, and every way to ask for one. */
export function usePages({ selectedKey }: { selectedKey: () => string }) {
    const brindor = useBrindorStore();
    const dialogState = new DialogState(logger);
    /** The Activity Log lies over the commands window, as the settings do: its lists, typed values and results stay. */
    const overCommands = new DialogState(logger);
    const top = () => (overCommands.IsOpen() ? overCommands : dialogState);
    const hasCommands = () => dialogState.IsOpen() && dialogState.context.component === COMMANDS;
    const general = shallowRef<FrameContent['context']>();
    /** Each opening gets a fresh dialog, also while one is shown. */
    const generalOpening = ref(0);
    /** Apart from the General dialog: only the user's answer takes it away. */
    const hardError = shallowRef<FrameContent['context']>();
    const showScan = ref(false);

    const activeToolbarPage = computed(() => {
        if (brindor.connectOpen) return 'connect';
        if (showScan.value) return 'scan';
        if (general.value) return 'settings';
        return (top().IsOpen() && DIALOG_PAGES.get(top().context.component ?? '')) || '';
    });

    function OpenDialog(name: string, key: string, options: object = {}): void {
        general.value = undefined;
        if (name === LOG && hasCommands()) return void overCommands.SetupAndOpenDialog(key, name, options);
        const namesPage = 'commandName' in options && options.commandName;
        if (name === COMMANDS && hasCommands() && !namesPage) return overCommands.Reset();
        dialogState.AskThen(() => {
            overCommands.Reset();
            const commands = name === COMMANDS && { contextPath: key, context: BuildCommandCatalogContext(key) };
            dialogState.SetupAndOpenDialog(key, name, { ...options, ...commands });
        });
    }

    const OpenCommands = (key: string, options?: object) => OpenDialog(COMMANDS, key, options);

    /** From a button of an open page, which is there again when the commands are left. */
    function OpenCommandsFromPage(key: string, options?: object): void {
        const { component = '', options: { networkKey, ...own } = {} } = top().IsOpen() ? top().context : {};
        OpenCommands(key, options);
        if (component && component !== COMMANDS) dialogState.leadBack = () => OpenDialog(component, networkKey ?? '', own);
    }

    const OpenConnect = () => brindor.openConnect('user');

    function OpenGeneral(tab?: string, dialogName?: string, subtab?: string): void {
        general.value = { name: 'general', tab, dialogName, subtab };
        generalOpening.value++;
    }

    const isChangelogSeen = () => ApplicationSettings.settings.acknowledgementsDismissed.includes(FULL_VERSION);

    /** On whichever page it is closed, this version's changelog counts as seen. */
    function CloseDialog(): void {
        general.value = undefined;
        if (isChangelogSeen()) return;
        ApplicationSettings.settings.acknowledgementsDismissed.push(FULL_VERSION);
        ApplicationSettings.save();
    }

    function OpenDiscover(): void {
        // The settings, or the changelog of a first start, would hide the tree with what the scan finds.
        if (general.value) CloseDialog();
        if (brindor.activeTransport) return void (showScan.value = true);
        logger.info('Scan was asked for with no network connected. Opening the Connect page.');
        brindor.openConnect('no-network');
    }

    function HandleDialogEvent(request: DialogRequest | null | undefined): void {
        general.value = undefined;
        const record = typeof request === 'string' ? { name: request } : (request ?? {});
        if (record.type === 'hardError') return void (hardError.value = { name: 'hardError', context: record });

        const name = record.name || record.dialogName || record.component || '';
        if (name === 'WriteProperty') OpenCommands(selectedKey(), { ...record.options, commandName: 'SendWriteProperty' });
        else if (DIALOG_REGISTRY.has(name)) OpenDialog(name, selectedKey(), record.options);
        else if (name === '#network' || name === '#connect') OpenConnect();
        else if (GENERAL_PAGES.has(name)) OpenGeneral(`${name}-tab`, GENERAL_PAGES.get(name));
        else OpenGeneral('#about-tab', 'About');
    }

    function ClosePage(page: ToolbarPage): void {
        logger.info(`Closing the ${page} page from the toolbar`);
        if (page === 'connect') brindor.closeConnect();
        else if (page === 'scan') showScan.value = false;
        else if (page === 'settings') CloseDialog();
        else {
            const state = top();
            state.AskThen(() => state.Close());
        }
    }

    /** For a jump to a node, which lies beneath them all. */
    function LeaveDialogs(then: () => void): void {
        dialogState.AskThen(() => {
            for (const state of [overCommands, dialogState]) if (state.IsOpen()) state.Reset();
            general.value = undefined;
            then();
        });
    }

    /** The commands window was opened on a node of the cleared tree. What it says of a backup that this ended stays. */
    function leaveNode(): void {
        const { context } = dialogState;
        if (context.component === COMMANDS) dialogState.SetContext({ ...context, options: {} });
    }

    /** For when the user clears the tree: somebody else may have the addresses of its devices by now. */
    function LeaveDevices(): void {
        leaveNode();
        dialogState.leadBack = undefined;
        if (DEVICE_PAGES.includes(dialogState.context.component ?? '')) dialogState.Reset();
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_OPEN_DIALOG, HandleDialogEvent);
    useTopic('footer:openAboutDialog', OpenGeneral);
    watch(() => brindor.treeClearRequest, leaveNode);

    if (!isChangelogSeen()) {
        const isDue = ref(false);
        const timer = setTimeout(() => (isDue.value = true), CHANGELOG_POPUP_DELAY);
        onScopeDispose(() => clearTimeout(timer));
        watch(
            () => isDue.value && !brindor.connectOpen && !hardError.value && !general.value && !showScan.value,
            () =>
                isChangelogSeen() || OpenGeneral('#changelog-tab', GetLocalization('dialogs.Changelog.title', 'en', 'Changelog')),
            { once: true },
        );
    }

    return {
        dialogState,
        overCommands,
        general,
        generalOpening,
        hardError,
        showScan,
        activeToolbarPage,
        OpenDialog,
        OpenCommands,
        OpenCommandsFromPage,
        OpenConnect,
        OpenDiscover,
        HandleDialogEvent,
        CloseDialog,
        ClosePage,
        LeaveDialogs,
        LeaveDevices,
    };
}

export type Pages = ReturnType<typeof usePages>;
