import type { TaskAction } from '../../Common/TaskActions';
import type { Action } from '../contracts';
import { bbmdActions } from './bbmd';
import { covActions } from './cov';
import { eventActions } from './events';
import { managementActions } from './management';
import { networkActions } from './network';
import { objectActions } from './objects';
import { procedureActions } from './procedures';
import { propertyActions } from './properties';
import { whoActions } from './who';

/** Every action of the client window, one table for each family. */
export const actions = {
    ...propertyActions,
    ...whoActions,
    ...covActions,
    ...eventActions,
    ...objectActions,
    ...managementActions,
    ...networkActions,
    ...bbmdActions,
    ...procedureActions,
} satisfies Record<TaskAction, Action>;
