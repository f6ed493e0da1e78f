/*
 * Puts together the context menu of the device tree for one row, or for the pane when there is no
 * row. BuildTreeMenu picks the parts by depth: device actions at depth 1, monitoring entries at
 * depths 1 and 2, then Clear and the expand entries whatever the row is. Building the menu changes
 * nothing. Each entry holds a closure that works later through the settings store, the health
 * poller, the event bus or the callbacks of the context.
 */
import { CircleX, Clipboard, Eye, HeartPulse, List, RotateCw, ScanEye, Search, Star, StarOff } from '@lucide/vue';
import { messageOf } from '../../../Common/Unknown';
import type { MenuEntry } from '../../../PageCommon/Kit';
import { DeviceHealthPoller } from '../../BACnetActions/DeviceHealthPoller';
import { logger } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import type { ObjectEntry } from '../../stores/DeviceTreeDatabase';
import { useDeviceSettingsStore } from '../../stores/DeviceSettings';
import { BuildExpandMenuItems } from './ExpandCommand';
import type { DeviceRow, TreeList, TreeRow } from './TreeList';

/** Takes the keys of objects that are to be watched. */
export interface MonitorList {
    addPath(key: string): unknown;
    addPaths(keys: string[]): unknown;
}

interface MenuContext {
    list: TreeList;
    select: (row: TreeRow) => void;
    clear: () => void;
    monitorList: MonitorList;
}

/**
 * A refused clipboard write ends in a logged warning, so the promise still resolves and the menu
 * has no rejection to handle.
 */
function CopyDeviceId({ device }: DeviceRow): Promise<void> {
    return navigator.clipboard
        .writeText(String(device._meta.deviceInstance))
        .catch((error: unknown) => void logger.warn(`Copy Device ID failed: ${messageOf(error)}`));
}

function deviceEntries(row: DeviceRow, { list, select }: MenuContext): MenuEntry[] {
    const { key } = row;
    const settings = useDeviceSettingsStore();
    // Label and icon show the star as it is while the menu is built; a menu left open doesn't
    // follow later changes.
    const star = settings.isStarred(key) ? { label: 'Remove star', icon: StarOff } : { label: 'Star device', icon: Star };
    return [
        {
            label: 'Refresh present values',
            icon: RotateCw,
            // The objects are looked up on the click, in the list the menu was built with, so a
            // filtered list refreshes only what it holds.
            run: () => DeviceHealthPoller.RefreshDeviceObjects(key, list.objectsOf(row)),
        },
        { label: 'Discover objects and properties', icon: Search, run: () => emitter.emit('tree:discoverDevice', { path: key }) },
        { ...star, run: () => settings.toggleStar(key) },
        { label: 'Copy Device ID', icon: Clipboard, run: () => CopyDeviceId(row) },
        { label: 'View properties', icon: List, run: () => select(row) },
        { label: 'Force re-poll health', icon: HeartPulse, run: () => DeviceHealthPoller.PollNow(key) },
        'separator',
    ];
}

const getObjectPaths = (objects: readonly ObjectEntry[]) => objects.map(({ _meta }) => _meta.path);

/**
 * A connection (depth 0) gets no entry here and an object (depth 2) only the single one. A device
 * gets both, the second disabled while it has no child rows.
 */
function monitorEntries(row: TreeRow, { list, monitorList }: MenuContext): MenuEntry[] {
    if (row.depth === 0) return [];
    const one = { label: 'Add Object to Monitoring List', icon: Eye, run: () => monitorList.addPath(row.key) };
    if (row.depth === 2) return [one];
    const run = () => monitorList.addPaths(getObjectPaths(list.objectsOf(row)));
    return [one, { label: 'Add all Objects to Monitoring List', icon: ScanEye, disabled: row.childCount === 0, run }];
}

/** The context menu of a row, or of the pane around the rows. */
export const BuildTreeMenu = (row: TreeRow | undefined, context: MenuContext): MenuEntry[] => [
    ...(row?.depth === 1 ? deviceEntries(row, context) : []),
    ...(row ? monitorEntries(row, context) : []),
    { label: 'Clear', icon: CircleX, run: context.clear },
    ...BuildExpandMenuItems(emitter),
];
