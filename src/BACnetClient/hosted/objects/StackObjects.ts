/** The objects whose lists, logs and alarms the stack holds, from their saved structures. */
import type { StackObjectType } from '../../../Common/Records/ObjectStructures';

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

/** Each type after those that it names. Types without a structure come first. */
const BUILD_STAGES: Readonly<Record<StackObjectType | 'trend-log-multiple', number>> = {
    'life-safety-point': 0,
    file: 0,
    'audit-log': 0,
    calendar: 1,
    'notification-class': 1,
    'life-safety-zone': 1,
    schedule: 2,
    'event-enrollment': 2,
    'trend-log': 3,
    'trend-log-multiple': 3,
    'event-log': 3,
    averaging: 3,
    channel: 3,
    group: 3,
};

export function BuildOrder(objectTypes: readonly string[]): string[] {
    const stageOf = (objectType: string) => (BUILD_STAGES as Partial<Record<string, number>>)[objectType] ?? 0;
    return [...objectTypes].sort((one, other) => stageOf(one) - stageOf(other));
}
