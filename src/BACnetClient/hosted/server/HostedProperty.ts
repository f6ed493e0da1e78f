/** Where the stack's callbacks meet the object tables. */
import { SETTING_SERVER_DEBUG_MESSAGES_ENABLED } from '../../../Common/BuildSettings';
import type { ObjectEntry } from '../objects/ObjectDatabase';
import { DEVICE_OBJECT_TYPE, ObjectTypeName, PropertyName } from '../objects/Names';
import type { DeviceStore } from '../store/DeviceStore';
import { log } from './ServerLog';

/** The property that a callback is asked about. */
export interface HostedProperty {
    deviceInstance: number;
    objectType: string;
    objectInstance: number;
    property: string;
    /** Elements count from 1; 0 is the array's size. */
    index: number | undefined;
    /** None when the device's table lacks the object. */
    entry: ObjectEntry | undefined;
}

/** The arguments that every callback begins with. */
export type PropertyNumbers = [deviceInstance: number, objectType: number, objectInstance: number, propertyIdentifier: number];

export function FindProperty(
    store: DeviceStore,
    numbers: PropertyNumbers,
    useArrayIndex: boolean,
    index: number,
): HostedProperty {
    const [deviceInstance, type, objectInstance, identifier] = numbers;
    const objectType = ObjectTypeName(type);
    const instances = store.Objects(deviceInstance)[objectType] ?? {};
    return {
        deviceInstance,
        objectType,
        objectInstance,
        property: PropertyName(identifier),
        index: useArrayIndex ? index : undefined,
        // The table of a device that is renumbered for one run keeps its Device object under the saved instance.
        entry:
            type === DEVICE_OBJECT_TYPE && objectInstance === deviceInstance
                ? Object.values(instances)[0]
                : instances[objectInstance],
    };
}

export function IdentifierText({ deviceInstance, objectType, objectInstance, property, index }: HostedProperty): string {
    const element = index === undefined ? '' : `, useArrayIndex: true, propertyArrayIndex: ${index}`;
    return `device: ${deviceInstance}, object-type: ${objectType}, object-instance: ${objectInstance}, property-identifier: ${property}${element}`;
}

/** One line for a callback, in builds that ask for it. */
export function TraceCallback(
    name: string,
    [, type, , identifier]: PropertyNumbers,
    at: HostedProperty,
    more?: () => string,
): void {
    if (!SETTING_SERVER_DEBUG_MESSAGES_ENABLED) return;
    log.debug(
        `${name} - deviceInstance: ${at.deviceInstance}, objectType: ${at.objectType} (${type}), objectInstance: ${at.objectInstance}, ` +
            `propertyIdentifier: ${at.property} (${identifier}), useArrayIndex: ${at.index !== undefined}, ` +
            `propertyArrayIndex: ${at.index ?? 0}${more?.() ?? ''}`,
    );
}

function storedValue(at: HostedProperty): unknown {
    const value = at.entry?.[at.property];
    if (value === undefined) log.debug(`Property not found in database. ${IdentifierText(at)}`);
    return value;
}

export function GetDatabaseList(at: HostedProperty): unknown[] | undefined {
    const value = storedValue(at);
    if (value === undefined || Array.isArray(value)) return value;
    log.error(`useArrayIndex=true, dbValue is not an array. dbValue: ${JSON.stringify(value)}, ${IdentifierText(at)}`);
    return undefined;
}

/** The stored value or its element; undefined when there is none. A stored null is a value. */
export function GetDatabaseValue(at: HostedProperty): unknown {
    if (at.index === undefined) return storedValue(at);
    const list = GetDatabaseList(at);
    if (!list || (at.index >= 1 && at.index <= list.length)) return list?.[at.index - 1];
    log.error(`PropertyArrayIndex out of range. propertyArrayIndex: ${at.index}, ${IdentifierText(at)}`);
    return undefined;
}

const ERROR_CODE_OTHER = 0;

/** Nothing thrown may reach the stack. It doesn't clear the error-code area, which ends the arguments where there is one. */
export function GuardNativeCallback<Values extends unknown[]>(name: string, callback: (...values: Values) => boolean) {
    return (...values: Values): boolean => {
        try {
            return callback(...values);
        } catch (error) {
            log.error(
                `Unhandled exception in native callback ${name}: ${(error instanceof Error && error.stack) || String(error)}`,
            );
            const last = values.at(-1);
            if (Buffer.isBuffer(last) && last.length >= 4) last.writeUInt32LE(ERROR_CODE_OTHER);
            return false;
        }
    };
}
