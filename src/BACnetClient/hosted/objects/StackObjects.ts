/** The objects whose lists, logs and alarms the stack holds, from their saved structures. */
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
