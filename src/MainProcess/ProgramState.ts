import type { AppWindow } from '../Platform/Shell';

/** What the modules of the main process share: the windows there are, and how far the program's life has come. */
export interface ProgramState {
    windows: {
        splash?: AppWindow;
        /** The hidden client process that runs the protocol stack. */
        client?: AppWindow;
        frontend?: AppWindow;
        monitorList?: AppWindow;
        referenceGuide?: AppWindow;
    };
    /** The main window has been shown; never cleared. */
    startupMainShown: boolean;
    /** The closing sequence has started; never cleared. */
    isApplicationClosing: boolean;
    /** The signal or system quit that asked for the close: a window that ends then has not crashed. */
    quitSignalReceived?: string;
    /** A fatal error box is open: there is never a second one. */
    isShowingErrorDialog: boolean;
    /** Something has failed for good: however the program ends, it ends with exit code 1. */
    hasFailed: boolean;
    /** Files that the user has chosen for an export: no other is written. */
    exportDialogPaths: Set<string>;
    /** Files and folders that the user has chosen in the pages' dialogs: pages may read and write them. */
    chosenPaths: Set<string>;
}

export function CreateProgramState(): ProgramState {
    return {
        windows: {},
        startupMainShown: false,
        isApplicationClosing: false,
        isShowingErrorDialog: false,
        hasFailed: false,
        exportDialogPaths: new Set(),
        chosenPaths: new Set(),
    };
}
