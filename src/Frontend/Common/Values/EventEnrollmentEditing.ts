/** Event_Parameters and Fault_Parameters as their write pages take them, so that a change starts from what the device holds. */
import { BitsOf, ListOf, Member, MembersOf, TextOf, ValueMember, type PacketNode } from '../../../Common/Packet';
import type { CommandForm } from '../Commands';
import { Text, Value, type MaybeNode } from '../Wording/BasicLabels';
import { ReferenceParameters } from './ReferenceParameters';

/**
 * One member can fill several fields of the form, so a reader returns a form of its own.
 */
type Reader = (node: PacketNode) => CommandForm;

const textsOf = (list: MaybeNode) => ListOf(list, 'CharacterString').map(leaf => TextOf(leaf) ?? '');

/**
 * Goes by position: bit 0 is flagInAlarm, bit 3 flagOutOfService. A node without bits leaves all
 * four undefined.
 */
function flagFields(node: PacketNode): CommandForm {
    const [flagInAlarm, flagFault, flagOverridden, flagOutOfService] = BitsOf(node) ?? [];
    return { flagInAlarm, flagFault, flagOverridden, flagOutOfService };
}

const VALUE_TYPES: Partial<Record<string, string>> = {
    Real: 'real',
    UnsignedInteger: 'unsigned',
    Double: 'double',
    SignedInteger: 'integer',
};
/**
 * Undefined for a missing limit and for a datatype that isn't in the table; IsEditableAlgorithm
 * has to tell these two apart.
 */
const valueTypeOf = (limit: MaybeNode) => VALUE_TYPES[ValueMember(limit)?.name ?? ''];

/** By the name of an algorithm's member. A plain value has the page's field of the same name. */
const READERS: Partial<Record<string, Reader>> = {
    // The member holds one of two choices. Whatever isn't a Bitmask counts as an increment.
    CovCriteria: node => ({
        covCriteria: Member(node, 'Bitmask') ? 'bitmask' : 'increment',
        bitmask: Text(node, 'Bitmask'),
        increment: Value(node, 'ReferencedPropertyIncrement'),
    }),
    ListOfBitstringValues: node => ({
        alarmValues: ListOf(node, 'BitString')
            .map(bits => Text(bits))
            .join(' '),
    }),
    // One text on each line, which is why IsEditableAlgorithm refuses texts that are empty or have
    // line breaks.
    ListOfAlarmValues: node => ({ alarmValues: textsOf(node).join('\n') }),
    ListOfFaultValues: node => ({ faultValues: textsOf(node).join('\n') }),
    SelectedFlags: flagFields,
    // The datatype is taken from this limit alone; IsEditableAlgorithm has made sure that the
    // other has the same.
    MinNormalValue: node => ({ minNormalValue: Value(ValueMember(node)?.node), valueType: valueTypeOf(node) }),
    MaxNormalValue: node => ({ maxNormalValue: Value(ValueMember(node)?.node) }),
    FeedbackPropertyReference: ReferenceParameters,
    SetpointReference: ReferenceParameters,
    StatusFlagsReference: ReferenceParameters,
    FaultListReference: ReferenceParameters,
};

const fieldName = (member: string) => member.charAt(0).toLowerCase() + member.slice(1);
/**
 * "ChangeOfState" becomes "change-of-state". The first letter is lowered beforehand, or the result
 * would start with a hyphen. A missing member gives an empty string.
 */
const algorithmOf = (member = '') => fieldName(member).replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`);

/** The algorithm's member of a `PropertyValue`. */
const chosen = (value: MaybeNode) => ValueMember(ValueMember(value)?.node);

/** The page has one text on each line, and one datatype for both limits. */
export function IsEditableAlgorithm(value: MaybeNode, algorithms: readonly unknown[]): boolean {
    // An algorithm without texts or limits passes: every holds for an empty list, and both
    // datatypes are undefined with no first limit. Two limits of an unlisted datatype are equal as
    // well, but the last condition refuses them. Real beside Double fails the comparison.
    const { name, node } = chosen(value) ?? {};
    const texts = [...textsOf(Member(node, 'ListOfAlarmValues')), ...textsOf(Member(node, 'ListOfFaultValues'))];
    const limits = [Member(node, 'MinNormalValue'), Member(node, 'MaxNormalValue')];
    const [lowest, highest] = limits.map(valueTypeOf);
    return (
        algorithms.includes(algorithmOf(name)) &&
        texts.every(text => /^.+$/.test(text)) &&
        lowest === highest &&
        (lowest !== undefined || !limits[0])
    );
}

export function AlgorithmParameters(value: MaybeNode): CommandForm {
    const { name, node } = chosen(value) ?? {};
    // A member with no reader becomes one field, so TimeDelay fills timeDelay. All the parts are
    // then merged into one flat form, where a later member would overwrite an earlier field of the
    // same name.
    const fields = MembersOf(node).map(
        member => READERS[member.name]?.(member.node) ?? { [fieldName(member.name)]: Value(member.node) },
    );
    return Object.assign({ algorithm: algorithmOf(name) }, ...fields) as CommandForm;
}
