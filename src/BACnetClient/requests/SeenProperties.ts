/** Properties that replies have named, some with the reason of a refusal. By object: a scan brings millions, thirty at a time. */
export class SeenProperties {
    size = 0;
    private readonly objects = new Map<string, Map<number, string | undefined>>();
    /** The object that is being given up, and the walk that has led to it: a fresh one would pass the holes of all before. */
    private oldest?: { object: string; properties: Map<number, unknown>; left: Iterator<number, undefined> };
    private walk?: Iterator<[string, Map<number, unknown>], undefined>;

    has(object: string, property: number): boolean {
        return this.objects.get(object)?.has(property) ?? false;
    }

    get(object: string, property: number): string | undefined {
        return this.objects.get(object)?.get(property);
    }

    set(object: string, property: number, reason: string | undefined): void {
        let properties = this.objects.get(object);
        if (!properties) this.objects.set(object, (properties = new Map()));
        if (!properties.has(property)) this.size++;
        properties.set(property, reason);
    }

    delete(object: string, property: number): void {
        const properties = this.objects.get(object);
        if (!properties?.delete(property)) return;
        this.size--;
        if (properties.size === 0) this.objects.delete(object);
    }

    /** The first property of the object that was seen first. False when there is none. */
    dropOldest(): boolean {
        if (this.size === 0) return false;
        if (!this.oldest?.properties.size) {
            const [object, properties] = (this.walk ??= this.objects.entries()).next().value!;
            this.oldest = { object, properties, left: properties.keys() };
        }
        this.delete(this.oldest.object, this.oldest.left.next().value!);
        return true;
    }

    /** The objects whose keys begin so. */
    clear(start: string): void {
        for (const [object, properties] of this.objects) {
            if (!object.startsWith(start)) continue;
            this.size -= properties.size;
            properties.clear();
            this.objects.delete(object);
        }
    }

    countRefused(): number {
        let count = 0;
        for (const properties of this.objects.values())
            for (const reason of properties.values()) if (reason !== undefined) count++;
        return count;
    }
}
