import { BrokerNames } from '../../Common/BrokerNames';
import type { Task, TaskMeta, TaskParameters } from '../../Common/Tasks';
import { isRecord } from '../../Common/Unknown';
import { PackedWriteTargets } from '../actions/properties/PackedElements';
import { AgedMap } from '../requests/AgedMap';
import { GetActionClassification } from '../../Common/ActionClassification';
import { IsResend } from '../scheduling/Attempts';
import { GetNodeKey } from '../scheduling/Stations';

/** A change that is no longer remembered is not sent again. */
const MAX_REMEMBERED_CHANGES = 10_000;
const APPEND = -1;

/** A resend has a new invoke id. If only the reply was lost, the device would carry these out a second time. */
const doneTwice: Partial<Record<string, (parameters: TaskParameters) => boolean>> = {
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_REINITIALIZE_DEVICE]: () => true,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_TYPE]: () => true,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE]: ({ fileStart, fileStartRecord }) =>
        [fileStart, fileStartRecord].map(Number).includes(APPEND),
};

const OBJECT = ['object', 'objectType', 'objectInstance'];
const SUBSCRIPTION = ['subscription', 'subscriberProcessIdentifier', 'monitoredObjectType', 'monitoredObjectInstance'];
const PROPERTY_SUBSCRIPTION = [...SUBSCRIPTION, 'monitoredPropertyIdentifier', 'propertyArrayIndex'];

/** What else than properties an action changes, and the fields that tell one such thing on a device from another. */
const changedThings: Partial<Record<string, readonly string[]>> = {
    // A Disable that came again after the Enable would leave the device silent.
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_DEVICE_COMMUNICATION_CONTROL]: ['communication'],
    // One operation can be for all objects of the device.
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_LIFE_SAFETY_OPERATION]: ['life safety'],
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_IDENTIFIER]: OBJECT,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_DELETE_OBJECT]: OBJECT,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV]: SUBSCRIPTION,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV]: SUBSCRIPTION,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV_PROPERTY]: PROPERTY_SUBSCRIPTION,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV_PROPERTY]: PROPERTY_SUBSCRIPTION,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV_PROPERTY_MULTIPLE]: ['subscriptions', 'subscriberProcessIdentifier'],
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE]: ['file', 'fileInstance', 'fileStart', 'fileStartRecord'],
};

const CANCELS: readonly string[] = [
    BrokerNames.EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV,
    BrokerNames.EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV_PROPERTY,
];

/** A symbol stays with every copy of a task's meta, and never leaves the process. */
const ORDER = Symbol('order of the change');
type OrderedMeta = TaskMeta & { [ORDER]?: number };

const orderOf = ({ parameters }: Task): number | undefined => (parameters._meta as OrderedMeta | undefined)?.[ORDER];

function elementsOf({ action, parameters }: Task): unknown[] {
    if (action === BrokerNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_ASYNC)
        return PackedWriteTargets(parameters.propertyArraysHex);
    return Array.isArray(parameters.properties) ? parameters.properties : [parameters];
}

/** A key for each thing on a device that the request changes. */
function changesOf({ action, parameters }: Task): string[] {
    const node = GetNodeKey(parameters.networkKey);
    const [thing, ...fields] = changedThings[action] ?? [];
    if (thing) return [[node, thing, ...fields.map(field => Number(parameters[field] ?? 0))].join('|')];
    if (GetActionClassification(action).kind !== 'confirmed-write') return [];
    return elementsOf({ action, parameters })
        .filter(isRecord)
        .filter(element => element.propertyIdentifier !== undefined)
        .map(element =>
            [node, ...[element.objectType, element.objectInstance, element.propertyIdentifier].map(Number)].join('|'),
        );
}

/** Knows which unanswered requests can be sent again without harm. */
export class Resends {
    private readonly latest = new AgedMap<string, { order: number; wentPastQueue: boolean; isCancel: boolean }>(
        MAX_REMEMBERED_CHANGES,
    );
    private count = 0;

    /** For every task that the queue has taken. */
    noteQueued(task: Task): void {
        this.note(task, false);
    }

    noteSentPastQueue(task: Task): void {
        this.note(task, true);
    }

    /** Whether a later request has left while this one waited to be sent again, or a cancellation while it waited at all. */
    isOvertaken(task: Task): boolean {
        const order = orderOf(task);
        if (order === undefined) return false;
        return changesOf(task).some(change => {
            const latest = this.latest.get(change);
            return latest?.wentPastQueue && latest.order !== order && (latest.isCancel || IsResend(task));
        });
    }

    /** Why this one can't; undefined when it can. */
    objectionTo(task: Task): string | undefined {
        if (doneTwice[task.action]?.(task.parameters)) return 'the device would carry it out twice';
        const order = orderOf(task);
        const isLatest = changesOf(task).every(change => this.latest.get(change)?.order === order);
        return isLatest ? undefined : 'it would undo a later request';
    }

    /** A resend, or a part of a task, keeps the place of the whole. */
    private note(task: Task, wentPastQueue: boolean): void {
        const meta: OrderedMeta = task.parameters._meta ?? {};
        const changes = changesOf(task);
        if (changes.length === 0 || ORDER in meta) return;
        meta[ORDER] = ++this.count;
        for (const change of changes) {
            this.latest.delete(change);
            this.latest.set(change, { order: this.count, wentPastQueue, isCancel: CANCELS.includes(task.action) });
        }
    }
}
