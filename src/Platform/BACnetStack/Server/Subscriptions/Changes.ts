import type { ObjectIdentifier } from '../../Codec/Primitives';
import { DEVICE, findObject, objectKey, type HostedDevice, type HostedObject } from '../Model/Device';
import type { Cancel, Due } from '../Model/Due';

/** What has happened to a watched property: its value may differ, or its object has come into being or is gone. */
export type Happening = 'changed' | 'appeared' | 'gone';
type Listener = (what: Happening) => void;

interface Watcher {
    readonly property: number;
    readonly listener: Listener;
}

/** Tells what hangs on the properties of hosted objects that they may have changed. Watched objects may come later. */
export class Changes {
    private readonly byDevice = new WeakMap<HostedDevice, Map<number, Set<Watcher>>>();

    constructor(
        private readonly due: Due,
        /** Hears of every change, before those that watch the property. */
        private readonly report: (object: HostedObject, property: number) => void,
    ) {}

    watch(
        device: HostedDevice,
        { type, instance, property }: ObjectIdentifier & { property: number },
        listener: Listener,
    ): Cancel {
        const watched = this.byDevice.get(device) ?? new Map<number, Set<Watcher>>();
        this.byDevice.set(device, watched);
        const key = keyOf({ type, instance });
        const watchers = watched.get(key) ?? new Set();
        watched.set(key, watchers);
        const watcher = { property, listener };
        watchers.add(watcher);
        return () => {
            watchers.delete(watcher);
            if (watchers.size === 0 && watched.get(key) === watchers) watched.delete(key);
        };
    }

    /** "This value may have changed": whether it has is for the listener to find out. */
    changed(object: HostedObject, property: number): void {
        this.report(object, property);
        const watchers = this.watchersOf(object);
        if (!watchers) return;
        for (const watcher of [...watchers]) {
            if (watcher.property === property) watcher.listener('changed');
        }
    }

    /** The listeners hear of it with the next tick, when the system has given the object its properties. */
    appeared(object: HostedObject): void {
        this.tellSoon(object, 'appeared', now => now === object);
    }

    /** Nobody hears of an object that is only built anew. */
    gone(object: HostedObject): void {
        this.tellSoon(object, 'gone', now => now === undefined);
    }

    private tellSoon(object: HostedObject, what: Happening, isStillSo: (now: HostedObject | undefined) => boolean): void {
        if (!this.watchersOf(object)) return;
        this.due.in(0, () => {
            if (!isStillSo(findObject(object.device, object.identifier))) return;
            for (const { listener } of [...(this.watchersOf(object) ?? [])]) listener(what);
        });
    }

    private watchersOf({ device, identifier }: HostedObject): Set<Watcher> | undefined {
        return this.byDevice.get(device)?.get(keyOf(identifier));
    }
}

/** A Device object is watched on when it is renumbered. */
function keyOf({ type, instance }: ObjectIdentifier): number {
    return objectKey(type, type === DEVICE ? 0 : instance);
}
