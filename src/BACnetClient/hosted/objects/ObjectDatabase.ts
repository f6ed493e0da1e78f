import { isRecord } from '../../../Common/Unknown';

/** The program's own settings for one object. No BACnet property: peers never see them. */
export interface BrindorOptions {
    /** Peers may write Present_Value when this is anything but false. */
    Writable?: unknown;
    /** The further properties that peers may write. */
    WritableProperties?: string[];
    Simulation?: unknown;
    Structure?: unknown;
    Intrinsic?: unknown;
    TrendLogMultiple?: unknown;
    /** At which peers have commanded it for a test, and may still release it. */
    TriedPriorities?: number[];
    /** The service of the program that owns the object. */
    Owner?: string;
}

/** Values by the kebab-case name of their property. They may come from a file edited by hand: readers trust no shape. */
export interface ObjectEntry {
    BrindorOptions?: BrindorOptions;
    [property: string]: unknown;
}

/** The objects of one hosted device: by type name, then by instance as decimal text. */
export type ObjectDatabase = Record<string, Record<string, ObjectEntry>>;

export function IsObjectDatabase(value: unknown): value is ObjectDatabase {
    return isRecord(value) && Object.values(value).every(type => isRecord(type) && Object.values(type).every(isRecord));
}

/** Types in the order in which they came, instances ascending. */
export function ObjectsOf(objects: ObjectDatabase): { objectType: string; instance: string; entry: ObjectEntry }[] {
    return Object.entries(objects).flatMap(([objectType, instances]) =>
        Object.entries(instances).map(([instance, entry]) => ({ objectType, instance, entry })),
    );
}

/** The BACnet/IP port keeps its broadcast address for the link: it is no property. */
const NO_PROPERTIES = ['BrindorOptions', 'broadcast-ip-address'];

export const PropertyNamesOf = (entry: ObjectEntry): string[] => Object.keys(entry).filter(name => !NO_PROPERTIES.includes(name));

export function WritablePropertiesOf(entry: ObjectEntry): string[] {
    const names = entry.BrindorOptions?.WritableProperties;
    return Array.isArray(names) ? names : [];
}

/** Undefined takes the option off, and the last one its record too. */
export function SetBrindorOption<K extends keyof BrindorOptions>(entry: ObjectEntry, name: K, value: BrindorOptions[K]): void {
    const options = { ...entry.BrindorOptions, [name]: value };
    if (value === undefined) delete options[name];
    if (Object.keys(options).length > 0) entry.BrindorOptions = options;
    else delete entry.BrindorOptions;
}

/** Refills a record in place, so that all who hold it see the new contents. */
export function ReplaceContents<T extends Record<string, unknown>>(target: T, source: T): T {
    for (const key of Object.keys(target)) delete target[key];
    return Object.assign(target, source);
}

/** Object_Name is unique within a device (clause 12.1.2); upper and lower case differ. */
export function ObjectNameInUse(device: { objects: ObjectDatabase }, name: string, exceptType?: string, exceptInstance?: number) {
    return ObjectsOf(device.objects).some(
        ({ objectType, instance, entry }) =>
            !(objectType === exceptType && Number(instance) === exceptInstance) && String(entry['object-name'] ?? '') === name,
    );
}

export const NameTaken = (name: string) => `Another object on this device is already named "${name}".`;
