import type { FileFilter, MessageBoxOptions } from '../Types';

export interface FileRequest {
    kind: 'open' | 'save' | 'folder';
    title?: string;
    buttonLabel?: string;
    folder?: string;
    file?: string;
    filters?: FileFilter[];
    /** The window system's own name of the window that the dialog belongs to. */
    parent?: number;
}

export interface MessageRequest {
    kind: 'message';
    icon: NonNullable<MessageBoxOptions['kind']>;
    title: string;
    text: string;
    buttons: string[];
    defaultButton: number;
    parent?: number;
}

export interface KeyRequest {
    kind: 'key';
    program: string;
    /** Where the sealed key lies on a system whose key store keeps none itself. */
    file: string;
}

/** What the native host is asked: a path ('' when cancelled), the index of a button (-1 when closed), or a key in base64. */
export type HostRequest = FileRequest | MessageRequest | KeyRequest;
export type HostAnswer = { value: string | number } | { error: string };
