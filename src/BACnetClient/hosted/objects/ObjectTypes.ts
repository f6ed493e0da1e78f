import type { StackObjectType } from '../../../Common/Records/ObjectStructures';

const words = (text: string): readonly string[] => Object.freeze(text.trim().split(/\s+/));

/** Types whose properties the callbacks serve from the object table. */
export const TABLE_OBJECT_TYPES = [
    'analog-input',
    'analog-output',
    'analog-value',
    'binary-input',
    'binary-output',
    'binary-value',
    'multi-state-input',
    'multi-state-output',
    'multi-state-value',
    'characterstring-value',
    'integer-value',
    'positive-integer-value',
    'large-analog-value',
    'bitstring-value',
    'octetstring-value',
    'date-value',
    'time-value',
    'datetime-value',
    'loop',
    'accumulator',
    'pulse-converter',
    'structured-view',
] as const;

export type HostedObjectType = (typeof TABLE_OBJECT_TYPES)[number] | StackObjectType;

/** Types whose constructed properties have callbacks. */
export const CONSTRUCTED_OBJECT_TYPES = words('datetime-value loop accumulator pulse-converter structured-view');

/** Constructed, but the stack's own or beyond what its callbacks carry. */
export const CONSTRUCTED_EXCLUDED = words('event-algorithm-inhibit-ref');

/** The types whose lists and logs the stack keeps, each with the properties that its table entry still holds. */
export const STACK_TABLE_PROPERTIES: Readonly<Record<StackObjectType, readonly string[]>> = {
    schedule: words('description out-of-service reliability'),
    calendar: words('description'),
    'notification-class': words('description'),
    'trend-log': words('description'),
    'event-enrollment': words('description'),
    'event-log': words('description'),
    averaging: words('description'),
    file: words('description file-type archive'),
    channel: words('description out-of-service channel-number control-groups'),
    'life-safety-point': words('description out-of-service reliability'),
    'life-safety-zone': words('description out-of-service reliability'),
    'audit-log': words('description'),
    group: words('description'),
};

export const STACK_OBJECT_TYPES = Object.freeze(Object.keys(STACK_TABLE_PROPERTIES)) as readonly StackObjectType[];

/** Served by the stack on every type. */
export const STACK_PROPERTIES = words(`
    object-identifier object-type property-list object-list current-command-priority
    event-state acked-transitions event-time-stamps event-message-texts`);

/** Worked out from other properties. */
export const DERIVED_PROPERTIES = words('status-flags');

export const IsTableObjectType = (objectType: string) => (TABLE_OBJECT_TYPES as readonly string[]).includes(objectType);
export const IsStackObjectType = (objectType: string): objectType is StackObjectType =>
    Object.hasOwn(STACK_TABLE_PROPERTIES, objectType);
export const IsHostedObjectType = (objectType: string) => IsTableObjectType(objectType) || IsStackObjectType(objectType);
export const IsMultiStateType = (objectType: string) => objectType.startsWith('multi-state-');
