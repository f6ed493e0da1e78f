import { MembersOf, type PacketNode } from '../../../Common/Packet';
import { DescribeValue } from './DecodedValueText';
import { HasValueReader, ValueLabel } from './ValueLabels';

/** One line that says what a value holds: its label where that tells more than the name of its type, else all its members. */
export function ValueSummary(value: PacketNode | undefined): string {
    const [member, ...others] = MembersOf(value);
    const hasLabel = member && others.length === 0 && (HasValueReader(member.name) || MembersOf(member.node).length === 0);
    return hasLabel ? ValueLabel(value) : DescribeValue(value);
}
