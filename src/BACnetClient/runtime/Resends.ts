import { BrokerNames } from '../../Common/BrokerNames';
import type { Task, TaskMeta, TaskParameters } from '../../Common/Tasks';
import { isRecord } from '../../Common/Unknown';
import { PackedWriteTargets } from '../actions/properties/PackedElements';
import { AgedMap } from '../requests/AgedMap';
import { GetActionClassification } from '../scheduling/ActionClassification';
import { GetStationKey } from '../scheduling/Stations';

/** A write that is no longer remembered is not sent again. */
const MAX_REMEMBERED_WRITES = 10_000;
const APPEND = -1;

/** A resend has a new invoke id. If only the reply was lost, the device would carry these out a second time. */
const doneTwice: Partial<Record<string, (parameters: TaskParameters) => boolean>> = {
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_REINITIALIZE_DEVICE]: () => true,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_TYPE]: () => true,
    [BrokerNames.EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE]: ({ fileStart, fileStartRecord }) =>
        [fileStart, fileStartRecord].map(Number).includes(APPEND),
};

/** A symbol stays with every copy of a task's meta, and never leaves the process. */
const ORDER = Symbol('order of the write');
type OrderedMeta = TaskMeta & { [ORDER]?: number };

function elementsOf({ action, parameters }: Task): unknown[] {
    if (action === BrokerNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_ASYNC)
        return PackedWriteTargets(parameters.propertyArraysHex);
    return Array.isArray(parameters.properties) ? parameters.properties : [parameters];
}

function writtenProperties(task: Task): string[] {
    // A Disable that came again after the Enable would leave the device silent.
    const isControl = task.action === BrokerNames.EVENT_BACNET_CLIENT_SEND_DEVICE_COMMUNICATION_CONTROL;
    if (!isControl && GetActionClassification(task.action).kind !== 'confirmed-write') return [];
    const station = GetStationKey(task.parameters.networkKey);
    if (isControl) return [`${station}|communication`];
    return elementsOf(task)
        .filter(isRecord)
        .filter(element => element.propertyIdentifier !== undefined)
        .map(element =>
            [station, ...[element.objectType, element.objectInstance, element.propertyIdentifier].map(Number)].join('|'),
        );
}

/** Knows which unanswered requests can be sent again without harm. */
export class Resends {
    private readonly latestWrites = new AgedMap<string, number>(MAX_REMEMBERED_WRITES);
    private writes = 0;

    /** For every task that the queue has taken. A resend, or a part of a task, keeps the place of the whole. */
    noteQueued(task: Task): void {
        const meta: OrderedMeta = task.parameters._meta ?? {};
        const properties = writtenProperties(task);
        if (properties.length === 0 || ORDER in meta) return;
        meta[ORDER] = ++this.writes;
        for (const property of properties) {
            this.latestWrites.delete(property);
            this.latestWrites.set(property, this.writes);
        }
    }

    /** Why this one can't; undefined when it can. */
    objectionTo(task: Task): string | undefined {
        if (doneTwice[task.action]?.(task.parameters)) return 'the device would carry it out twice';
        const { [ORDER]: order }: OrderedMeta = task.parameters._meta ?? {};
        const isLatest = writtenProperties(task).every(property => this.latestWrites.get(property) === order);
        return isLatest ? undefined : 'it would undo a later write';
    }
}
