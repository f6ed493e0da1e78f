/*
 * Creates and deletes objects in a device and writes values to a group. Each action first turns
 * the task's fields into a tuple or a small record in the order of the stack's arguments, and its
 * send then adds the address. Both ways of creating share one factory and differ in who picks the
 * instance. Creating and deleting are confirmed and carry an invoke id; the group write is
 * unconfirmed and may be broadcast.
 */
import { BOUNDS, MAX_UINT32 } from '../../../Common/taskParameters';
import { EncodeChangeList, EncodeInitialValues } from '../../encoding/listParameters';
import { Addressed, AddressedOrBroadcast, ConfirmedAction, Counted, RefuseIf, UnconfirmedAction } from '../frame';
import { validateObjectIdentity } from '../frame';
import type { TaskFields } from '../frame';

const CREATE_OBJECT_FLAGS_BY_TYPE = 0;
const CREATE_OBJECT_FLAGS_BY_IDENTIFIER = 1;

/**
 * Asks for the key before the object, so a task that lacks both is told of the key first.
 */
function requireObject(fields: TaskFields): void {
    fields.requireKey();
    fields.require(['objectType', 'objectInstance'], 'Missing required parameters: objectType or objectInstance.');
}

/**
 * The object is read before the initial values, so a fault in it is reported ahead of theirs. Its
 * tuple is spread straight into the stack call: type, flags, instance.
 */
function creation(name: string, readObject: (fields: TaskFields) => readonly [type: number, flags: number, instance: number]) {
    return ConfirmedAction(name, {
        read: fields => ({
            object: readObject(fields),
            values: fields.list('initialValues', 'initial values', EncodeInitialValues),
        }),
        oversized: 'The CreateObject request',
        send: (stack, { object, values }, to, invokeId) =>
            stack.SendCreateObject(invokeId, ...object, ...Addressed(to), values.count, ...Counted(values.buffer)),
    });
}

// The first refusals name the widths of the stack's arguments; an object identifier holds less.

/** The device chooses the instance. */
export const SendCreateObjectByType = creation('SendCreateObjectByType', fields => {
    const { objectType } = fields.given;
    fields.requireKey();
    fields.require(['objectType'], 'Missing required parameter: objectType.');
    // The check takes a type and an instance together; 0 fills the place of the instance, which
    // isn't known yet.
    RefuseIf(validateObjectIdentity(objectType, 0), reason => `Invalid objectType: ${reason}.`);
    return [fields.number('objectType', BOUNDS.objectType), CREATE_OBJECT_FLAGS_BY_TYPE, 0];
});

export const SendCreateObjectByIdentifier = creation('SendCreateObjectByIdentifier', fields => {
    const { objectType, objectInstance } = fields.given;
    requireObject(fields);
    RefuseIf(validateObjectIdentity(objectType, objectInstance), reason => `Invalid objectType/objectInstance: ${reason}.`);
    // fields.object() gives type and instance side by side, but the flags travel between them.
    const [type, instance] = fields.object();
    return [type, CREATE_OBJECT_FLAGS_BY_IDENTIFIER, instance];
});

export const SendDeleteObject = ConfirmedAction('SendDeleteObject', {
    read(fields) {
        requireObject(fields);
        return fields.object();
    },
    send: (stack, object, to, invokeId) => stack.SendDeleteObject(invokeId, ...object, ...Addressed(to)),
});

export const SendWriteGroup = UnconfirmedAction('SendWriteGroup', {
    read: fields => {
        // Clause 15.11: group 0 is reserved.
        const group = fields.number('groupNumber', { min: 1, max: MAX_UINT32 });
        const priority = fields.number('writePriority', BOUNDS.priority);
        const { buffer, count } = fields.list('changeList', 'change list', EncodeChangeList);
        const useInhibitDelay = fields.flag('useInhibitDelay');
        // The delay is looked at only when its use flag is set: useInhibitDelay false with
        // inhibitDelay true sends false for both.
        return [group, priority, buffer, count, useInhibitDelay, useInhibitDelay && fields.flag('inhibitDelay')];
    },
    send: (stack, values, to, broadcast) => stack.SendWriteGroup(...values, ...AddressedOrBroadcast(to, broadcast)),
});
