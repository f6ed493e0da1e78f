/*
 * Offers the menu entries that open or close the whole tree. They hold no tree state: each sends
 * the same event on the given bus, with the action as its payload, for a listener to carry out.
 */
import { ChevronsDownUp, ChevronsUpDown } from '@lucide/vue';
import type { MenuEntry } from '../../../PageCommon/Kit';
import type { EventBus } from '../../Common/EventBus';

export const EXPAND_ALL = 'expand';
export const COLLAPSE_ALL = 'collapse';
export const TREE_EXPAND_COMMAND_EVENT = 'tree:expand-command';

export type ExpandAction = typeof EXPAND_ALL | typeof COLLAPSE_ALL;

/** What every menu of the tree ends with. */
export const BuildExpandMenuItems = (bus: EventBus): MenuEntry[] => [
    'separator',
    { label: 'Expand All', icon: ChevronsUpDown, run: () => bus.emit(TREE_EXPAND_COMMAND_EVENT, EXPAND_ALL) },
    { label: 'Collapse All', icon: ChevronsDownUp, run: () => bus.emit(TREE_EXPAND_COMMAND_EVENT, COLLAPSE_ALL) },
];
