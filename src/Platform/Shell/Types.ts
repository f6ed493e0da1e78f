import type { FailedRequest } from './FailedRequests';

/** What the program sees of windows, channels, dialogs and the desktop. */

export interface Rectangle {
    x: number;
    y: number;
    width: number;
    height: number;
}

export interface WindowBounds extends Rectangle {
    maximized: boolean;
    minimized: boolean;
}

export interface Display {
    bounds: Rectangle;
    /** Without task bars and docks. */
    workArea: Rectangle;
    primary: boolean;
}

export interface ProcessMemory {
    processId: number;
    privateKB: number;
    residentKB: number;
    sharedKB: number;
}

export interface WindowOptions {
    /** For logs and errors; the window's title is its page's. */
    name: string;
    /** A file below the page root, or an http address while developing. Without one the window is blank until `load`. */
    page?: string;
    query?: Record<string, string>;
    /** Script file that runs before any script of the page and may take `shellChannels` away from it. */
    bridge?: string;
    /** The channels this page may send or invoke on; the main process checks every message. Default: none. */
    channels?: (channel: string) => boolean;
    width?: number;
    height?: number;
    x?: number;
    y?: number;
    minWidth?: number;
    minHeight?: number;
    center?: boolean;
    maximized?: boolean;
    frame?: boolean;
    /** False keeps the window unseen until `show`. Default: shown with its first paint. */
    show?: boolean;
    /**
     * Draws the application menu at the top of the page, which has --shell-menu-height less for itself. Its accelerators work
     * in every window.
     */
    menuBar?: boolean;
    /** Emits `requestFailed`, for pages that are being worked on. */
    watchRequests?: boolean;
}

export interface Refusable {
    readonly refused: boolean;
    refuse(): void;
}

export interface WindowEvents {
    /** X button, Alt+F4, task bar or `close`. Not refused by a listener: the window closes. */
    closeRequested: [event: Refusable];
    closed: [];
    loaded: [];
    requestFailed: [request: FailedRequest];
    /** First paint. */
    readyToShow: [];
    /** Codes are the browser's network errors: -3 is an aborted load, -6 a missing file. */
    loadFailed: [code: number, text: string, address: string];
    /** Every navigation away from the page is refused; the program may open the address elsewhere. */
    navigationRefused: [address: string];
    redirectRefused: [address: string];
    newWindowRefused: [address: string];
    permissionRefused: [permission: string];
    /** The page's process has ended: "crashed", "killed", "oom" or the like. */
    pageGone: [reason: string, exitCode: number];
    unresponsive: [];
    responsive: [];
    console: [level: string, text: string, source: string, line: number];
}

/** One window. The hidden client process offers the same interface; what it has not got does nothing. */
export interface AppWindow {
    readonly name: string;
    readonly address: string;
    readonly destroyed: boolean;
    readonly crashed: boolean;
    readonly loading: boolean;
    readonly visible: boolean;
    readonly minimized: boolean;
    readonly focused: boolean;
    /** The window system's own name for it, so that dialogs can belong to it. */
    readonly nativeHandle: number | undefined;

    on<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): this;
    once<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): this;
    off<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): this;

    /** Payloads are JSON. False: nobody is there to take the message. */
    send(channel: string, payload?: unknown): boolean;
    invoke<Answer = unknown>(channel: string, payload?: unknown, limitMs?: number): Promise<Answer>;
    /** Diagnostics and tests only. */
    evaluate<Answer = unknown>(expression: string, limitMs?: number): Promise<Answer>;

    /** Loads a page, or the present one again, which also revives a crashed window. */
    load(page?: string, query?: Record<string, string>): Promise<void>;
    show(options?: { focus?: boolean }): Promise<void>;
    hide(): Promise<void>;
    focus(): Promise<void>;
    raise(): Promise<void>;
    restore(): Promise<void>;
    maximize(): Promise<void>;
    center(): Promise<void>;
    bounds(): Promise<WindowBounds>;
    /** Where the window lies when it is neither maximised nor minimised. */
    normalBounds(): Promise<Rectangle>;
    setBounds(bounds: Partial<Rectangle>): Promise<void>;
    memory(): Promise<ProcessMemory | undefined>;
    toggleDevTools(): Promise<void>;
    /** As the X button does: can be refused. */
    close(): Promise<void>;
    /** At once, asking nobody. */
    destroy(): Promise<void>;
}

export interface MenuItem {
    label?: string;
    /** Such as "F1" or "CommandOrControl+Q". */
    accelerator?: string;
    separator?: boolean;
    /** Not drawn; its accelerator still works. */
    hidden?: boolean;
    /** `focused` is the window that had the focus. */
    click?: (focused: AppWindow) => void;
    items?: MenuItem[];
}

export interface ShellOptions {
    /** Lower-case program name: window class, profile folder and the pages' private origin, https://<name>.invalid. */
    name: string;
    /** Folder of the built pages; nothing outside it is served. */
    pageRoot: string;
    /** The built script that runs in every page before all others. */
    pageScript: string;
    /** Sent with every page and every file of it. */
    contentSecurityPolicy: string;
    /** Picture file for windows whose page names no icon of its own. */
    icon?: string;
    /** What pages may do without a question, such as "notifications" or "clipboard-sanitized-write"; all else is refused. */
    permissions?: readonly string[];
    /** Where the browser's profile of this run is made; default the system's temporary folder. */
    profileRoot?: string;
    /** Tests only: a debugging port beside the pipe, on the loopback address. */
    testPort?: boolean;
}

export interface ShellEvents {
    /** Such as "Chrome/156.0.8078.73", and its program file. */
    browserStarted: [version: string, executable: string];
    /** This one opened no window; it or another one is tried next. */
    browserFailed: [executable: string, reason: string];
    /** The browser has ended by itself; all its windows are closed. */
    browserGone: [];
    /** No access to the window system: hidden windows are minimised ones, and the focus cannot be kept from a shown one. */
    cannotHide: [reason: string];
    /** A window that nobody asked for was closed at once. */
    strayWindow: [address: string];
    /** A page used a channel that its window may not use. */
    refusedMessage: [from: AppWindow, channel: string];
}

/** A message or request from a window; the payload comes from outside and is the caller's to check. */
export type MessageListener<Payload = unknown> = (from: AppWindow, payload: Payload) => void;
export type RequestHandler<Payload = unknown> = (from: AppWindow, payload: Payload) => unknown;

/** The main process's side of the desktop; `Shell` implements it on the installed browser. */
export interface DesktopShell {
    readonly windows: Iterable<AppWindow>;
    on<K extends keyof ShellEvents>(event: K, listener: (...args: ShellEvents[K]) => void): this;
    once<K extends keyof ShellEvents>(event: K, listener: (...args: ShellEvents[K]) => void): this;
    off<K extends keyof ShellEvents>(event: K, listener: (...args: ShellEvents[K]) => void): this;

    createWindow(options: WindowOptions): Promise<AppWindow>;
    /** A hidden Node process behind the interface of a window; it may use every channel. */
    createNodeWindow(name: string, script: string): AppWindow;

    listen<Payload = unknown>(channel: string, listener: MessageListener<Payload>): void;
    unlisten<Payload = unknown>(channel: string, listener: MessageListener<Payload>): void;
    /** The one answer to requests on this channel. */
    handle<Payload = unknown>(channel: string, handler: RequestHandler<Payload>): void;

    /** Holds for windows created afterwards. */
    setMenu(menu: MenuItem[]): void;
    displays(): Promise<Display[]>;
    /** The display that shows most of the given bounds; without any, the primary one. */
    displayOf(bounds?: Rectangle): Promise<Display>;
    /** Ends all windows at once, asking none of them. */
    quit(): Promise<void>;
}

export interface FileFilter {
    name: string;
    /** Without dots; "*" is any. */
    extensions: string[];
}

export interface FileDialogOptions {
    title?: string;
    buttonLabel?: string;
    /** A folder, or a folder with a suggested file name. */
    defaultPath?: string;
    filters?: FileFilter[];
    parent?: AppWindow;
}

export interface MessageBoxOptions {
    kind?: 'info' | 'warning' | 'error' | 'question';
    title: string;
    text: string;
    buttons?: string[];
    /** The index of the one that Enter chooses. Default: the first. */
    defaultButton?: number;
    parent?: AppWindow;
}
