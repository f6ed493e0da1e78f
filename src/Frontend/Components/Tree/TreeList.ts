import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { SortDeviceObjects } from '../../Common/Values/DeviceObjects';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import type { ConnectionEntry, DeviceEntry, ObjectEntry } from '../../stores/DeviceTreeDatabase';
import type { ShownConnection, ShownDevice } from './TreeFilter';

interface Placed {
    key: string;
    /** Its place among the open rows. */
    index: number;
}

interface Branch extends Placed {
    childCount: number;
    isOpen: boolean;
}

export interface ConnectionRow extends Branch {
    depth: 0;
    parent?: undefined;
    connection: ConnectionEntry;
}

export interface DeviceRow extends Branch {
    depth: 1;
    parent: ConnectionRow;
    device: DeviceEntry;
    objects: ShownDevice['objects'];
}

export interface ObjectRow extends Placed {
    depth: 2;
    parent: DeviceRow;
    object: ObjectEntry;
}

export type BranchRow = ConnectionRow | DeviceRow;
export type TreeRow = BranchRow | ObjectRow;

/** Undefined for a row that has nothing to open. */
export const IsExpanded = (row: TreeRow): boolean | undefined => (row.depth !== 2 && row.childCount > 0 ? row.isOpen : undefined);

/**
 * The open rows of the tree, at one moment. Only connections and devices are laid out: an object's row is worked out when it
 * is asked for, so that the cost follows the number of devices, whatever they hold.
 */
export class TreeList {
    readonly length: number = 0;
    private readonly branches: BranchRow[] = [];
    private readonly byKey = new Map<string, BranchRow>();
    private readonly sorted = new Map<DeviceRow, ObjectEntry[]>();
    /** A row that is the same record as before is not drawn again. */
    private readonly objectRows = new WeakMap<ObjectEntry, ObjectRow>();

    constructor(shown: readonly ShownConnection[], isOpen: (key: string) => boolean) {
        for (const { connection, devices } of shown) {
            const key = connection._meta.path;
            const childCount = devices.length;
            const parent: ConnectionRow = { depth: 0, key, index: this.length++, childCount, isOpen: isOpen(key), connection };
            this.add(parent);
            if (!parent.isOpen) continue;
            for (const { device, objects } of devices) {
                const key = device._meta.path;
                const childCount = objects?.length ?? device.objectCount;
                const row: DeviceRow = {
                    depth: 1,
                    key,
                    index: this.length++,
                    childCount,
                    isOpen: isOpen(key),
                    parent,
                    device,
                    objects,
                };
                this.add(row);
                if (row.isOpen) this.length += childCount;
            }
        }
    }

    branch(key: string): BranchRow | undefined {
        return this.byKey.get(key);
    }

    rowAt(index: number): TreeRow | undefined {
        if (index < 0 || index >= this.length) return undefined;
        let [low, high] = [0, this.branches.length - 1];
        while (low < high) {
            const middle = Math.ceil((low + high) / 2);
            if (this.branches[middle]!.index <= index) low = middle;
            else high = middle - 1;
        }
        const branch = this.branches[low]!;
        return branch.index === index || branch.depth === 0 ? branch : this.objectRow(branch, index - branch.index - 1);
    }

    /** The key's row; where that is closed away or filtered out, the nearest row above it in the tree. */
    nearest(key: string): TreeRow | undefined {
        const branch = this.branch(key) ?? this.branch(DeviceNetworkKey(key));
        if (!branch) {
            const prefix = `${networkKeyDecoder.GetConnectionNetworkKey(key)}/`;
            return this.branches.find(row => row.depth === 0 && row.key.startsWith(prefix));
        }
        if (branch.key === key || branch.depth === 0 || !branch.isOpen) return branch;
        return (
            this.objectRow(
                branch,
                this.objectsOf(branch).findIndex(({ _meta }) => _meta.path === key),
            ) ?? branch
        );
    }

    /** The objects that the row shows when it is open, in their order. */
    objectsOf(row: DeviceRow): readonly ObjectEntry[] {
        let objects = this.sorted.get(row);
        if (!objects) this.sorted.set(row, (objects = SortDeviceObjects(row.objects ?? row.device.objects)));
        return objects;
    }

    /** The rows that stay at the top while the row `top` lies there: the branches whose children pass beneath them. */
    pinnedAt(top: number): BranchRow[] {
        const second = this.rowAt(top + 1);
        if (!second?.parent) return [];
        const connection = second.depth === 2 ? second.parent.parent : second.parent;
        const third = this.rowAt(top + 2);
        return third?.depth === 2 ? [connection, third.parent] : [connection];
    }

    private add(row: BranchRow): void {
        this.branches.push(row);
        this.byKey.set(row.key, row);
    }

    private objectRow(parent: DeviceRow, place: number): ObjectRow | undefined {
        const object = place < parent.childCount ? this.objectsOf(parent)[place] : undefined;
        if (object && !this.objectRows.has(object)) {
            this.objectRows.set(object, { depth: 2, key: object._meta.path, index: parent.index + 1 + place, parent, object });
        }
        return object && this.objectRows.get(object);
    }
}
