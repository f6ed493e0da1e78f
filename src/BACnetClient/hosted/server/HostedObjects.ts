/** Tells the stack of a device's objects: which there are, what they list, what peers may write and subscribe to. */
import { SETTING_SERVER_DEBUG_MESSAGES_ENABLED } from '../../../Common/BuildSettings';
import { messageOf } from '../../../Common/Unknown';
import {
    ObjectsOf,
    PropertyNamesOf,
    WritablePropertiesOf,
    type ObjectDatabase,
    type ObjectEntry,
} from '../objects/ObjectDatabase';
import type { BACnetStack } from '../../contracts';
import { DEVICE_OBJECT_TYPE, ObjectTypeNumber, PropertyNumber } from '../objects/Names';
import { IsCommandable, IsWritableByPeer } from '../objects/ObjectState';
import { LOCAL_TIME_PROPERTIES } from './LocalTime';
import { log } from './ServerLog';

/** Logs every name that the enumeration tables lack, and changes nothing. */
export function ValidateObjectDatabase(objects: ObjectDatabase, label: string): boolean {
    const problems = [
        ...Object.keys(objects)
            .filter(objectType => ObjectTypeNumber(objectType) === undefined)
            .map(objectType => `object type not found in BACnetObjectType enumeration. objectType: ${objectType}`),
        ...ObjectsOf(objects)
            .flatMap(({ entry }) => PropertyNamesOf(entry))
            .filter(name => PropertyNumber(name) === undefined)
            .map(name => `property not found in BACnetPropertyIdentifier enumeration. property: ${name}`),
    ];
    for (const problem of problems) log.error(`${label}: ${problem}`);
    return problems.length === 0;
}

function addObject(stack: BACnetStack, device: number, objectType: string, instance: number, entry: ObjectEntry): void {
    const type = ObjectTypeNumber(objectType);
    const text = `device: ${device}, object-type: ${objectType} (${type}), object-instance: ${instance}`;
    if (type === undefined) return log.error(`Skipped an object of an unknown type. ${text}`);
    if (type !== DEVICE_OBJECT_TYPE) {
        if (SETTING_SERVER_DEBUG_MESSAGES_ENABLED) log.debug(`Adding object: ${text}`);
        if (!stack.AddObject(device, type, instance)) log.error(`Failed to add object. ${text}`);
    }
    const mark = (call: BACnetStack['SetPropertyEnabled'], name: string) => {
        const property = PropertyNumber(name);
        return property !== undefined && call(device, type, instance, property, true);
    };

    for (const name of PropertyNamesOf(entry)) {
        // A Channel is commanded through slots, but lists no Priority_Array (clause 12.53).
        if (objectType === 'channel' && name === 'priority-array') continue;
        const property = PropertyNumber(name);
        if (property === undefined) log.error(`Skipped an unknown property. ${text}, property-identifier: ${name}`);
        else if (!mark(stack.SetPropertyEnabled, name))
            log.error(`Failed to enable property. ${text}, property-identifier: ${name} (${property})`);
    }
    for (const name of [...(IsWritableByPeer(entry, 'present-value') ? ['present-value'] : []), ...WritablePropertiesOf(entry)]) {
        if (!mark(stack.SetPropertyWritable, name))
            log.error(`Failed to enable property as writable. property: ${name}, ${text}`);
    }
    for (const name of 'present-value' in entry || IsCommandable(entry) ? ['present-value', 'status-flags'] : []) {
        if (!mark(stack.SetPropertySubscribable, name)) log.debug(`Could not make ${name} subscribable. ${text}`);
    }
}

/** A whole table, or one that holds a single new object. What the stack refuses is logged, and the rest goes on. */
export function AddHostedDeviceObjects(stack: BACnetStack, deviceInstance: number, objects: ObjectDatabase): void {
    for (const { objectType, instance, entry } of ObjectsOf(objects)) {
        // A port is added when its link connects.
        if (objectType !== 'network-port') addObject(stack, deviceInstance, objectType, Number(instance), entry);
    }
}

export function EnableLocalTime(stack: BACnetStack, deviceInstance: number): void {
    for (const property of LOCAL_TIME_PROPERTIES) {
        if (stack.SetPropertyEnabled(deviceInstance, DEVICE_OBJECT_TYPE, deviceInstance, property, true)) continue;
        log.debug(`Could not enable local-time property ${property} on device ${deviceInstance}.`);
    }
}

const STATUS_FLAGS_SOURCES = ['out-of-service', 'reliability', 'event-state'];

/** Has the stack notify its subscribers. Inside one of its callbacks that must be `deferred`: the stack is not re-entrant. */
export function NotifyValueChanged(
    stack: BACnetStack,
    { deviceInstance, objectType, objectInstance }: { deviceInstance: number; objectType: string; objectInstance: number },
    properties: readonly string[],
    { deferred = false } = {},
): void {
    const type = ObjectTypeNumber(objectType);
    const names = new Set(properties);
    if (type === undefined || names.size === 0) return;
    if (STATUS_FLAGS_SOURCES.some(name => names.has(name))) names.add('status-flags');
    const send = () => {
        for (const name of names) {
            const property = PropertyNumber(name);
            try {
                if (property !== undefined) stack.UpdateValue(deviceInstance, type, objectInstance, property);
            } catch (error) {
                log.debug(
                    `UpdateValue failed. device: ${deviceInstance}, ${objectType} ${objectInstance}, ${name}: ${messageOf(error)}`,
                );
            }
        }
    };
    if (deferred) setImmediate(send);
    else send();
}
