/*
 * Tells whether an action sends a property write, by exact match against a fixed list of names.
 */
import type { TaskAction } from '../../../Common/TaskActions';

const WRITE_ACTIONS: readonly string[] = [
    'bacnetClient:SendWriteProperty',
    'bacnetClient:SendWritePropertyMultiple',
    'bacnetClient:SendWritePropertyConstructed',
] satisfies TaskAction[];

export const IsWriteAction = (action: string): boolean => WRITE_ACTIONS.includes(action);
