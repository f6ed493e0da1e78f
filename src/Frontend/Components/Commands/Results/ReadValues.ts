/*
 * Links writes to the values read back: ToReadValue turns a property result into an element with
 * its display text, and ValuesShowing names the elements whose values show the effect of a write.
 */
import { Datatype, DatatypeOf, ValueMember, type PropertyResult } from '../../../../Common/Packet';
import type { PropertyElement, TaskParameters } from '../../../../Common/Tasks';
import { PROPERTY } from '../../../../Enumerations/Identifiers';
import { ElementIdentity, ElementOf, PropertyIdentity } from '../../../Common/Values/Elements';
import { OctetsLabel } from '../../../Common/Values/TypedOctets';
import type { ReadValue } from './CommandResultEntry';
import { PropertyResultText } from './Extractors';

export function ToReadValue(result: PropertyResult): ReadValue {
    const text = PropertyResultText(result);
    const isOctets = DatatypeOf(ValueMember(result.value)?.node) === Datatype.OctetString;
    return { element: ElementOf(result), value: isOctets ? OctetsLabel(result.property, text) : text };
}

/** The values that show what a write has left. Of a property written at several priorities only the Priority_Array tells that. */
export function ValuesShowing({ properties = [] }: TaskParameters): Set<string> {
    // Priorities are compared as text, so 8 and "8" count as the same one.
    const isAtSeveral = (one: PropertyElement) =>
        properties.some(
            other => PropertyIdentity(other) === PropertyIdentity(one) && String(other.priority) !== String(one.priority),
        );
    const priorityArrays = properties
        .filter(element => element.usePriority && isAtSeveral(element))
        .map(({ objectType, objectInstance }) => ({ objectType, objectInstance, propertyIdentifier: PROPERTY.PRIORITY_ARRAY }));
    // Writes at 8 and 10 to one property both yield its priority array; the set keeps one identity
    // of it, beside that of the property itself.
    return new Set([...properties, ...priorityArrays].map(ElementIdentity));
}
