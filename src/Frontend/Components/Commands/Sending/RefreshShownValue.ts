import type { PacketNode } from '../../../../Common/Packet';
import { CleanupReadParametersFromContext, SendReadProperty } from '../../../BACnetActions/Senders';
import { GetObjectProperties } from '../../../stores/PropertyMap';
import { BuildNetworkKey } from '../Pages/PageDestination';
import type { CommandResultEntry } from '../Results/CommandResultEntry';

type Change = Pick<CommandResultEntry, 'payload' | 'formParameters'>;

const placeOf = ({ payload, formParameters }: Change) => ({
    path: BuildNetworkKey(formParameters ?? payload, Number(payload.objectType), Number(payload.objectInstance)),
    index: Number(payload.propertyIdentifier),
});

/** What the object's page shows of the property that a change is for: from there the next "Edit" starts. */
export function ShownValue(change: Change): PacketNode | undefined {
    const { path, index } = placeOf(change);
    return (path && GetObjectProperties(path)?.[index]?.PropertyValue) || undefined;
}

/** Of a property that somebody else has changed: from the old value the next "Edit" would undo that. */
export function RefreshShownValue(change: Change): void {
    const { path, index } = placeOf(change);
    if (path && GetObjectProperties(path)?.[index]) SendReadProperty(CleanupReadParametersFromContext({ path, index }));
}
