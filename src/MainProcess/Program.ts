import type { ChannelEndpoint } from '../Broker/Types';
import type { DesktopShell, DialogBackend } from '../Platform/Shell';
import type { ProgramState } from './ProgramState';
import type { ProgramServices } from './Services';

/** What the modules of the main process are handed. */
export interface Program {
    /** Where the built program lies. */
    folder: string;
    shell: Omit<DesktopShell, keyof ChannelEndpoint> & ChannelEndpoint;
    state: ProgramState;
    services: ProgramServices;
    /** For `askFile` and `askMessage`. */
    dialogs: DialogBackend;
    /** For a program that cannot go on: nothing else of it runs until the box is closed. */
    showFatal(title: string, text: string): void;
    /** Ends the program at once: no window is asked, only the log is written out. */
    exit(code: number): Promise<void>;
}
