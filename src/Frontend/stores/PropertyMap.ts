import { isReactive, shallowReactive, toRaw } from 'vue';
import type { PropertyEntry } from '../../Common/Records/Properties';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { GivenProperties } from './GivenProperties';
import { PackedEntry } from './PackedEntry';

/** The tree's path of a device's own Device object. */
const DEVICE_OBJECT_KEY = /^(.*\/(\d+))\/8\/\2$/;

/** These can't be old: the object's key says the same. Read one by one, no property brings them. */
const IDENTITY: readonly number[] = [PROPERTY.OBJECT_IDENTIFIER, PROPERTY.OBJECT_TYPE];

/** An entry as the map holds it. */
export type HeldEntry = PropertyEntry | PackedEntry;

export const EntryOf = (held: HeldEntry): PropertyEntry => (held instanceof PackedEntry ? held.Unpack() : held);

/**
 * Every property value that the window has received, by object key. A view follows the keys and the properties that it reads
 * and nothing deeper: nodes are replaced, never changed, and a site has more than a million of them. An entry that no view
 * has asked for is kept packed.
 */
export class PropertyMap {
    /** What came from each device's address since the device last answered as itself: it may be another's. */
    readonly unproven = new GivenProperties();
    private readonly byKey = shallowReactive(new Map<string, HeldEntry>());
    /** The entry that was last handed out for writing. */
    private openKey = '';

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

    /** The entry as it stands, for a reader that won't follow it. */
    Peek(networkKey: string): Readonly<PropertyEntry> | undefined {
        const held = toRaw(this.byKey).get(networkKey);
        return held && EntryOf(toRaw(held));
    }

    /** The entries as they stand, for a walk over the whole map that no view should follow. */
    Snapshot(): [networkKey: string, held: HeldEntry][] {
        return Array.from(toRaw(this.byKey), ([key, held]) => [key, toRaw(held)]);
    }

    /** Gives an object its entry, if it has none. */
    Add(networkKey: string): void {
        if (!toRaw(this.byKey).has(networkKey)) this.byKey.set(networkKey, PackedEntry.EMPTY);
    }

    /** The entry to write into at once, made when there is none. It is of no use after the next call for another key. */
    Ensure(networkKey: string): PropertyEntry {
        if (networkKey !== this.openKey) this.packOpenEntry();
        this.openKey = networkKey;
        this.Add(networkKey);
        const held = toRaw(this.byKey).get(networkKey)!;
        const entry = EntryOf(held);
        if (entry !== held) toRaw(this.byKey).set(networkKey, entry);
        return entry;
    }

    /** Takes properties out of an entry, which stays. */
    Drop(networkKey: string, properties: Iterable<number | string>): void {
        const entry = this.Ensure(networkKey);
        for (const property of properties) delete entry[property];
    }

    /** Takes out all properties but these. Most objects lose nothing, and stay packed. */
    KeepOnly(networkKey: string, properties: readonly number[]): void {
        const held = toRaw(this.byKey).get(networkKey);
        if (!held || (held instanceof PackedEntry && held.propertyCount === properties.length)) return;
        const kept = properties.length > 0 ? [...properties, ...IDENTITY] : properties;
        // The members of an I-Am that are no property have a name.
        const gone = Object.keys(EntryOf(held)).filter(key => /^\d+$/.test(key) && !kept.includes(Number(key)));
        // No read of ALL brings the list: it is as old as the rest.
        if (gone.some(key => Number(key) !== PROPERTY.PROPERTY_LIST)) this.Drop(networkKey, gone);
    }

    /** Forgets a device with all its objects. */
    RemoveDevice(deviceKey: string): void {
        this.unproven.Forget(deviceKey);
        const below = `${deviceKey}/`;
        for (const key of toRaw(this.byKey).keys()) if (key === deviceKey || key.startsWith(below)) this.byKey.delete(key);
    }

    Clear(): void {
        this.unproven.Clear();
        this.byKey.clear();
    }

    /** An Object_List may come in ten thousand replies: its entry would be unpacked for each. */
    private packOpenEntry(): void {
        const entry = toRaw(this.byKey).get(this.openKey);
        if (!entry || entry instanceof PackedEntry || isReactive(entry) || entry[PROPERTY.OBJECT_LIST]) return;
        toRaw(this.byKey).set(this.openKey, new PackedEntry(entry));
    }

    /** An entry becomes reactive when it is first asked for, and stays so. Few ever are. */
    private follow(networkKey: string): PropertyEntry | undefined {
        const held = this.byKey.get(networkKey);
        if (!held) return undefined;
        const followed = shallowReactive(EntryOf(held));
        if (followed !== held) toRaw(this.byKey).set(networkKey, followed);
        return followed;
    }
}

/** The window's one map. */
export const propertyMap = new PropertyMap();

export const GetObjectProperties = (networkKey: string): PropertyEntry | null => propertyMap.get(networkKey) ?? null;
