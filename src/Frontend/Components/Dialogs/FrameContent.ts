import type { HardErrorFields } from './HardErrorText';

/** What the window's second dialog slot shows: the hard error for the name "hardError", else the General dialog. */
export interface FrameContent {
    show: boolean;
    context?: HardErrorFields & { name?: string; context?: HardErrorFields; tab?: string; dialogName?: string; subtab?: string };
    settings?: unknown;
}
