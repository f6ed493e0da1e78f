import type { TaskAction } from '../../../../Common/TaskActions';
import { CleanupReadParametersFromContext, SendReadProperty } from '../../../BACnetActions/Senders';
import { GetObjectProperties } from '../../../stores/PropertyMap';
import { BuildNetworkKey } from '../Pages/PageDestination';
import type { CommandResultEntry } from './CommandResultEntry';

const EDITS: readonly TaskAction[] = [
    'bacnetClient:SendWritePropertyConstructed',
    'bacnetClient:SendAddListElement',
    'bacnetClient:SendRemoveListElement',
];

/**
 * After an acknowledged change of a property that an object's page holds. The next "Edit" or "Add exception" starts from what
 * that page shows: from the old value it would undo this change.
 */
export function RefreshShownValue({
    action,
    payload,
    formParameters,
}: Pick<CommandResultEntry, 'action' | 'payload' | 'formParameters'>): void {
    if (!EDITS.includes(action)) return;
    const path = BuildNetworkKey(formParameters ?? payload, Number(payload.objectType), Number(payload.objectInstance));
    const index = Number(payload.propertyIdentifier);
    if (path && GetObjectProperties(path)?.[index]) SendReadProperty(CleanupReadParametersFromContext({ path, index }));
}
