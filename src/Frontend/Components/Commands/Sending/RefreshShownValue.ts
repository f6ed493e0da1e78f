import { CleanupReadParametersFromContext, SendReadProperty } from '../../../BACnetActions/Senders';
import { GetObjectProperties } from '../../../stores/PropertyMap';
import { BuildNetworkKey } from '../Pages/PageDestination';
import type { CommandResultEntry } from '../Results/CommandResultEntry';

/**
 * Of a property that an object's page holds, and that somebody else has changed. The next "Edit" starts from what that page shows:
 * from the old value it would undo that change.
 */
export function RefreshShownValue({ payload, formParameters }: Pick<CommandResultEntry, 'payload' | 'formParameters'>): void {
    const path = BuildNetworkKey(formParameters ?? payload, Number(payload.objectType), Number(payload.objectInstance));
    const index = Number(payload.propertyIdentifier);
    if (path && GetObjectProperties(path)?.[index]) SendReadProperty(CleanupReadParametersFromContext({ path, index }));
}
