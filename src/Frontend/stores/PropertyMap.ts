import { shallowReactive, toRaw } from 'vue';
import type { PropertyEntry } from '../../Common/Records/Properties';

/** The tree's path of a device's own Device object. */
const DEVICE_OBJECT_KEY = /^(.*\/(\d+))\/8\/\2$/;

const FAR_INDEX = 2 ** 30;

/**
 * A record with numbers for keys gets a slot for every number up to its highest: 2 KB for an object's thirty properties. One
 * that has once held a very high number stays a hash table of a third that size.
 */
function sparseEntry(): PropertyEntry {
    const entry: PropertyEntry = {};
    entry[FAR_INDEX] = { PropertyIdentifier: FAR_INDEX };
    delete entry[FAR_INDEX];
    return entry;
}

/**
 * Every property value that the window has received, by object key. A view follows the keys and the properties that it reads
 * and nothing deeper: nodes are replaced, never changed, and a site has more than a million of them.
 */
export class PropertyMap {
    private readonly byKey = shallowReactive(new Map<string, PropertyEntry>());

    /** A Device object has one entry, under its device key; its object key answers the same. */
    get(networkKey: string): PropertyEntry | undefined {
        return this.follow(networkKey) ?? this.follow(DEVICE_OBJECT_KEY.exec(networkKey)?.[1] ?? networkKey);
    }

    has(networkKey: string): boolean {
        return this.get(networkKey) !== undefined;
    }

    get size(): number {
        return this.byKey.size;
    }

    /** In the order in which the entries were made. */
    keys(): IterableIterator<string> {
        return this.byKey.keys();
    }

    /** The entry as it stands, for a walk over the whole map that no view should follow. */
    Peek(networkKey: string): Readonly<PropertyEntry> | undefined {
        return toRaw(toRaw(this.byKey).get(networkKey));
    }

    /** The entry to write into at once, not to keep; made when there is none. */
    Ensure(networkKey: string): PropertyEntry {
        let entry = toRaw(this.byKey).get(networkKey);
        if (!entry) this.byKey.set(networkKey, (entry = sparseEntry()));
        return entry;
    }

    /** Forgets a device with all its objects. */
    RemoveDevice(deviceKey: string): void {
        const below = `${deviceKey}/`;
        for (const key of toRaw(this.byKey).keys()) if (key === deviceKey || key.startsWith(below)) this.byKey.delete(key);
    }

    Clear(): void {
        this.byKey.clear();
    }

    /** An entry becomes reactive when it is first asked for. Few ever are, and each one lengthens every full collection's pause. */
    private follow(networkKey: string): PropertyEntry | undefined {
        const entry = this.byKey.get(networkKey);
        if (!entry) return undefined;
        const followed = shallowReactive(entry);
        if (followed !== entry) toRaw(this.byKey).set(networkKey, followed);
        return followed;
    }
}

/** The window's one map. */
export const propertyMap = new PropertyMap();

export const GetObjectProperties = (networkKey: string): PropertyEntry | null => propertyMap.get(networkKey) ?? null;
