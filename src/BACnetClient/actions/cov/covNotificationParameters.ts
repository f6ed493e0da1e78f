import { BOUNDS, FindInvalidNumericParameter, MAX_UINT8 } from '../../../Common/taskParameters';
import { isRecord } from '../../../Common/Unknown';
import { EncodeInitialValues, EncodePropertyValues } from '../../encoding/listParameters';
import { Counted } from '../frame';
import type { TaskFields } from '../frame';

/** The arguments of the COV notifications whose values the user makes up, as their confirmed and unconfirmed sends take them. */

const MAX_ROWS = 256;
const OBJECT_HEADER_BYTES = 7;
const OBJECT = [
    { field: 'monitoredObjectType', ...BOUNDS.objectType },
    { field: 'monitoredObjectInstance', ...BOUNDS.instance },
];

function ParseSubscription(fields: TaskFields) {
    const process = fields.number('subscriberProcessIdentifier', BOUNDS.uint32);
    const device = fields.number('initiatingDeviceInstance', BOUNDS.instance);
    const timeRemaining = fields.number('timeRemaining', BOUNDS.uint32);
    if (fields.flag('broadcast') && process !== 0) {
        fields.invalid('a broadcast COV notification must have subscriber process identifier 0 (135-2024 13.1)');
    }
    return { process, device, timeRemaining };
}

export function ParseCovNotification(fields: TaskFields) {
    const { process, device, timeRemaining } = ParseSubscription(fields);
    const object = fields.object('monitoredObjectType', 'monitoredObjectInstance');
    const { count, buffer } = fields.list('propertyValues', 'parameter', EncodePropertyValues);
    return [device, process, ...object, timeRemaining, count, ...Counted(buffer)] as const;
}

interface ObjectRows {
    type: number;
    instance: number;
    rows: unknown[];
}

/** In the order in which the objects first occur: the rows of one need not stand together. */
function rowsByObject(fields: TaskFields): ObjectRows[] {
    const rows = fields.given.notifications;
    if (!Array.isArray(rows) || rows.length === 0) return fields.invalid('Notifications must have at least one row');
    if (rows.length > MAX_ROWS) fields.invalid(`Notifications has ${rows.length} rows; at most ${MAX_ROWS} are allowed`);
    const objects = new Map<string, ObjectRows>();
    for (const [at, row] of rows.entries()) {
        const fault = isRecord(row) ? FindInvalidNumericParameter(row, OBJECT) : 'not a row object';
        if (fault) fields.invalid(`Notifications row ${at + 1}: ${fault}`);
        const [type, instance] = [Number(row.monitoredObjectType), Number(row.monitoredObjectInstance)];
        const object = objects.get(`${type}:${instance}`) ?? { type, instance, rows: [] };
        object.rows.push(row);
        objects.set(`${type}:${instance}`, object);
    }
    return [...objects.values()];
}

function packedObject(fields: TaskFields, { type, instance, rows }: ObjectRows): Uint8Array {
    if (rows.length > MAX_UINT8) fields.invalid(`Notifications: object ${type}:${instance} has more than ${MAX_UINT8} values`);
    const label = `Notifications for object ${type}:${instance}`;
    const { count, buffer } = fields.list('notifications', 'parameter', () => EncodeInitialValues(rows, label, false));
    const header = Buffer.alloc(OBJECT_HEADER_BYTES);
    header.writeUInt8(count, header.writeUInt32LE(instance, header.writeUInt16LE(type)));
    return Buffer.concat([header, buffer]);
}

export function ParseCovNotificationMultiple(fields: TaskFields) {
    const { process, device, timeRemaining } = ParseSubscription(fields);
    const objects = rowsByObject(fields).map(object => packedObject(fields, object));
    return [device, process, timeRemaining, objects.length, ...Counted(Buffer.concat(objects))] as const;
}
