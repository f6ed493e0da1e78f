import type { ActionTable } from '../contracts';
import { propertyActions } from './properties';
import { whoActions } from './who';

/** Every action of the client window, one table for each family. */
export const actions = { ...propertyActions, ...whoActions } satisfies ActionTable;
