import { markRaw, type Component } from 'vue';

export type DialogType = 'BACnetCommand' | 'Application';
export type DialogErrors = Record<string, unknown>;

export interface DialogContext {
    /** The dialog's registered name. */
    component?: string;
    localization?: { title?: string; [text: string]: unknown };
    name?: string;
    /** What the view reads for this opening. */
    options?: { networkKey?: string; [option: string]: unknown };
}

export interface FooterButton {
    /** Hides the button. */
    empty?: boolean;
    label?: string;
    action?: 'send' | 'close';
}

export interface DialogPresentation {
    /** Takes the place of the tree and the property pane, instead of floating above them. */
    fullscreen?: boolean;
    footer?: { send?: FooterButton; close?: FooterButton };
}

export interface DialogSetupState {
    dialogType?: DialogType;
    context?: DialogContext;
    options?: DialogPresentation;
    sendAction?: (model: unknown) => unknown;
    validate?: (model: unknown) => DialogErrors | void;
}

export interface DialogEntry {
    type: DialogType;
    state?: DialogSetupState;
    component: Component;
}

/** What the dialog host hands to a dialog's view. */
export interface DialogViewProps {
    modelValue?: unknown;
    networkKey?: string;
    context: DialogContext;
    actions: { close(): void; send(): boolean };
    errors?: DialogErrors;
}

/** The dialogs that can be opened by name, in the order of their declaration. */
export const DIALOG_REGISTRY = new Map<string, DialogEntry>();

interface Declaration extends Pick<DialogSetupState, 'sendAction' | 'validate'>, DialogPresentation {
    type?: DialogType;
    title: string;
    /** The options of an opening that names none. */
    defaults?: Record<string, unknown>;
}

/** The area that owns a dialog declares it once, when the window starts. Without a `footer` it has no footer buttons. */
export function DeclareDialog(name: string, component: Component, declaration: Declaration): void {
    const { type = 'Application', title, defaults, fullscreen, sendAction, validate } = declaration;
    const footer = declaration.footer ?? { send: { empty: true }, close: { empty: true } };
    const context = { component: name, name: title, localization: { title }, options: { networkKey: '', ...defaults } };
    DIALOG_REGISTRY.set(name, {
        type,
        component: markRaw(component),
        state: { dialogType: type, context, options: { fullscreen, footer }, sendAction, validate },
    });
}

export const GetDialogComponent = (name: string | null | undefined): Component | null =>
    DIALOG_REGISTRY.get(name ?? '')?.component ?? null;

/** A fresh setup for one opening: the definition keeps its defaults for the next. */
export function GetDialogSetupState(name: string | null, networkKey = '', contextOptions: object = {}): DialogSetupState | null {
    const entry = DIALOG_REGISTRY.get(name ?? '');
    if (!entry) return null;
    const { context, options, ...rest } = entry.state ?? {};
    return {
        ...rest,
        context: { ...context, options: { ...context?.options, ...contextOptions, networkKey } },
        options: { ...options },
    };
}
