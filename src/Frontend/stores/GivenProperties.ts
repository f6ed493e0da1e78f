/** The type and the instance of an object in one number: a scan notes a hundred thousand of them. */
const INSTANCES = 2 ** 22;

interface Given {
    type: number;
    instance: number;
    properties: readonly number[];
}

const isSame = (one: readonly number[], other: readonly number[]) =>
    one.length === other.length && one.every((property, index) => property === other[index]);

/** Which properties each device has given, by object. Objects of one kind share their list. */
export class GivenProperties {
    private readonly devices = new Map<string, Map<number, readonly number[]>>();
    private latest: readonly number[] = [];

    Note(deviceKey: string, { type, instance }: Pick<Given, 'type' | 'instance'>, properties: readonly number[]): void {
        let objects = this.devices.get(deviceKey);
        if (!objects) this.devices.set(deviceKey, (objects = new Map()));
        const object = type * INSTANCES + instance;
        const known = objects.get(object);
        if (known && properties.every(property => known.includes(property))) return;
        const all = known ? [...new Set([...known, ...properties])] : properties;
        if (!isSame(all, this.latest)) this.latest = all;
        objects.set(object, this.latest);
    }

    Of(deviceKey: string): Given[] {
        return Array.from(this.devices.get(deviceKey) ?? [], ([object, properties]) => ({
            type: Math.floor(object / INSTANCES),
            instance: object % INSTANCES,
            properties,
        }));
    }

    Forget(deviceKey: string): void {
        this.devices.delete(deviceKey);
    }

    Clear(): void {
        this.devices.clear();
    }
}
