import type { Rectangle } from '../Types';

/** The window system's own name of a window. */
export type NativeHandle = number;

export interface CaughtWindow {
    handle: Promise<NativeHandle | undefined>;
    /** Gives up: no window of the browser came. */
    cancel(): void;
}

/** What the browser's protocol cannot do to a window. */
export interface NativeWindows {
    readonly canHide: boolean;
    /** Catches the browser's next new window and keeps it from being seen until `show`. */
    catchNext(browserProcess: number): CaughtWindow;
    /** Done when the window may be shown again. */
    hide(window: NativeHandle): Promise<void>;
    /** The place counts at the first time only, in real pixels. */
    show(window: NativeHandle, place: Rectangle, how: { focus: boolean; maximized: boolean }): void;
    raise(window: NativeHandle): void;
    focus(window: NativeHandle): void;
    setFrameless(window: NativeHandle): void;
    close(): void;
}

/** Without access to the display: windows are minimised in place of hidden. */
const noNativeWindows: NativeWindows = {
    canHide: false,
    catchNext: () => ({ handle: Promise.resolve(undefined), cancel: () => undefined }),
    hide: () => Promise.resolve(),
    show: () => undefined,
    raise: () => undefined,
    focus: () => undefined,
    setFrameless: () => undefined,
    close: () => undefined,
};

/** Test runs without a display: nobody sees a window anyway. */
const headlessWindows: NativeWindows = {
    ...noNativeWindows,
    canHide: true,
    catchNext: () => ({ handle: Promise.resolve(0), cancel: () => undefined }),
};

/** Tells why when there is no access to the windows; the program runs on without. */
export async function openNativeWindows(onMissing: (reason: string) => void): Promise<NativeWindows> {
    if (process.env.SHELL_HEADLESS) return headlessWindows;
    try {
        if (process.platform === 'win32') return (await import('./WindowsWindows')).openWindowsWindows();
        if (process.env.DISPLAY) return await (await import('./X11Windows')).openX11Windows();
        onMissing('there is no X display');
    } catch (error) {
        onMissing(error instanceof Error ? error.message : String(error));
    }
    return noNativeWindows;
}
