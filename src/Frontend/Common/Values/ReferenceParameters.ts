import { NumberOf, ObjectIdOf } from '../../../Common/Packet';
import type { CommandForm } from '../Commands';
import type { MaybeNode } from '../Wording/BasicLabels';

/** A reference in the fields of the write pages. What it lacks is left to the page's defaults. */
export function ReferenceParameters(reference: MaybeNode): CommandForm {
    const object = ObjectIdOf(reference, 'ObjectIdentifier');
    const parameters = {
        refObjectType: object?.type,
        refObjectInstance: object?.instance,
        refPropertyIdentifier: NumberOf(reference, 'PropertyIdentifier'),
        refArrayIndex: NumberOf(reference, 'PropertyArrayIndex'),
        refDeviceInstance: ObjectIdOf(reference, 'DeviceIdentifier')?.instance,
    };
    return Object.fromEntries(Object.entries(parameters).filter(([, value]) => value !== undefined));
}
