/** What the main process tells a page's script before the page starts. */
export interface PageAccelerator {
    item: number;
    key: string;
    ctrl: boolean;
    shift: boolean;
    alt: boolean;
}

export interface PageMenuItem {
    item: number;
    label: string;
    /** The accelerator as the user reads it. */
    keys: string;
}

export interface PageMenu {
    label: string;
    items: (PageMenuItem | 'separator')[];
}

export interface PageSetup {
    /** The protocol's way out of the page. */
    post: string;
    /** The function that the main process calls with messages. */
    receive: string;
    accelerators: PageAccelerator[];
    menu?: PageMenu[];
    least?: { width: number; height: number };
}

/** What the script tells the main process about its page, each on a channel of this prefix. */
export const shellChannel = 'shell:';

export const editCommands = ['cut', 'copy', 'paste', 'selectAll'] as const;
export type EditCommand = (typeof editCommands)[number];

export interface PageNews {
    navigation: string;
    newWindow: string;
    permission: string;
    /** The chosen menu item. */
    menu: number;
    /** Chosen in a text field's menu: a page's script may not paste by itself. */
    edit: EditCommand;
    tooSmall: undefined;
    focus: boolean;
    visibility: boolean;
}

export type Tell = <Kind extends keyof PageNews>(kind: Kind, payload: PageNews[Kind]) => void;

/** The address at which a page waits for an answer before its first script goes on. */
export const syncPath = '/__shell/invoke';
