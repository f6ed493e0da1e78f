/** The objects whose lists, logs and alarms the stack holds, from their saved structures. */
import type { ObjectPropertyReference } from '../../../Common/Records/ObjectStructures';
import { isRecord } from '../../../Common/Unknown';
import type { ObjectDatabase } from './ObjectDatabase';
import { StoredReference } from './ObjectChecks';

export { IsStackObjectType, STACK_OBJECT_TYPES } from './ObjectTypes';
export { Build } from './structures/Build';
export { DefaultStructure } from './structures/DefaultStructure';
export { CheckStructure, type StructureContext } from './structures/StructureChecks';
export {
    CopyTrendLogRecords,
    KeepsTrendLogRecords,
    RestoreTrendLogRecords,
    UpdateInPlace,
    type TrendLogRecordCopy,
} from './structures/TrendLogRecords';

/** Each type after those that it names; all others come first. */
const BUILD_STAGES: readonly string[][] = [
    ['calendar', 'notification-class', 'life-safety-zone'],
    ['schedule', 'event-enrollment'],
    ['trend-log', 'trend-log-multiple', 'event-log', 'averaging', 'channel', 'group'],
];

export function BuildOrder(objectTypes: readonly string[]): string[] {
    const stageOf = (objectType: string) => BUILD_STAGES.findIndex(stage => stage.includes(objectType));
    return [...objectTypes].sort((one, other) => stageOf(one) - stageOf(other));
}

/**
 * What Event Enrollments with a delay watch. The stack evaluates them when the value is reported, and a delay has to run out while
 * it holds still.
 */
export function TimeDelayedWatches(objects: ObjectDatabase | undefined): ObjectPropertyReference[] {
    const watches = new Map<string, ObjectPropertyReference>();
    for (const { BrindorOptions } of Object.values(objects?.['event-enrollment'] ?? {})) {
        const structure = BrindorOptions?.Structure;
        if (!isRecord(structure) || structure.eventDetectionEnable === false) continue;
        const { objectType, objectInstance, propertyIdentifier } = StoredReference(structure.monitored) ?? {};
        const hasDelay = Number(structure.timeDelay) > 0 || Number(structure.timeDelayNormal) > 0;
        if (!hasDelay || objectType === undefined || objectInstance === undefined || propertyIdentifier === undefined) continue;
        const key = [objectType, objectInstance, propertyIdentifier].join(':');
        if (!watches.has(key)) watches.set(key, { objectType, objectInstance, propertyIdentifier });
    }
    return [...watches.values()];
}
