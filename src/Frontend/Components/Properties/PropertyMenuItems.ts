import { Pencil, RefreshCw } from '@lucide/vue';
import type { PropertyNode } from '../../../Common/Records/Properties';
import type { MenuItem } from '../../../PageCommon/Kit';
import { CleanupReadParametersFromContext, SendReadProperty } from '../../BACnetActions/Senders';

export interface RowContext {
    path: string;
    property: PropertyNode;
    /** The property's number. */
    index: number;
}

type Handler = (action: 'write') => void;

export const RefreshPropertyMenuItem = (context: RowContext): MenuItem => ({
    label: 'Refresh',
    icon: RefreshCw,
    tip: 'Refresh the current property',
    run: () => SendReadProperty(CleanupReadParametersFromContext(context)),
});

/** Offered for every property: the device's answer decides what is writable. */
export const WritePropertyMenuItem = (handler: Handler): MenuItem => ({
    label: 'Write',
    icon: Pencil,
    tip: 'Write to the current property',
    run: () => handler('write'),
});

/** What a property's right-click menu and its toolbar offer. A member of an I-Am without a number can't be asked for. */
export function createMenuItems(context: RowContext, handler: Handler): MenuItem[] {
    if (Number.isNaN(context.index)) return [];
    return [RefreshPropertyMenuItem(context), WritePropertyMenuItem(handler)];
}
