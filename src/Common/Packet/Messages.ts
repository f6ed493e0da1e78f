import { ListOf, Member, MembersOf, NumberOf, ObjectIdOf, ToNumber, ValueMember, type NamedMember, type ObjectId } from './Nodes';
import { PduNames, type BACnetPacket, type PacketNode, type Pdu, type PduName } from './Tree';

type Packet = BACnetPacket | null | undefined;

/** Messages of the network layer and of the link have no PDU. */
export function PduOf(packet: Packet): { name: PduName; pdu: Pdu } | undefined {
    for (const name of PduNames) {
        const pdu = packet?.[name];
        if (pdu) return { name, pdu };
    }
    return undefined;
}

/** Such as "readProperty". Reject, Abort and Segment-ACK name no service. */
export function ServiceOf(packet: Packet): string | undefined {
    const pdu = PduOf(packet)?.pdu;
    return pdu?._serviceChoice ?? pdu?._serviceAckChoice ?? pdu?._errorChoice;
}

/** Of a confirmed request its own, of a reply that of the request. */
export function InvokeIdOf(packet: Packet): number | undefined {
    const pdu = PduOf(packet)?.pdu;
    return ToNumber(pdu?._originalInvokeId ?? pdu?._invokeId);
}

/** The service's parameters, under a name such as "ReadPropertyAck". */
export const BodyOf = (packet: Packet): NamedMember | undefined => ValueMember(PduOf(packet)?.pdu);

/** Such as "IAmRouterToNetwork". */
export function NetworkMessageOf(packet: Packet): NamedMember | undefined {
    return MembersOf(packet?.NPDU).find(({ name }) => name !== 'DestinationAddress' && name !== 'SourceAddress');
}

/** What an I-Am-Router-To-Network leads to; undefined for any other message. */
export function RoutedNetworksOf(packet: Packet): number[] | undefined {
    const body = Member(packet?.NPDU, 'IAmRouterToNetwork');
    return body && ListOf(body, 'NetworkNumbers', 'NetworkNumber').map(node => NumberOf(node) ?? ToNumber(node._text) ?? 0);
}

/** Behind a router the network layer names the device, else on BACnet/SC its VMAC. Undefined: the connection alone does. */
function stationOf(network?: string, address?: string, vmac?: string): { network: number; address: string } | undefined {
    if (Number(network) && address) return { network: Number(network), address };
    return vmac ? { network: 0, address: vmac } : undefined;
}

export const SourceOf = ({ NPDU, BACnetSCEncapsulatedNPDU: sc }: BACnetPacket) =>
    stationOf(NPDU?.SourceNetwork, NPDU?.SourceAddress?._text, sc?.OriginatingVirtualAddress);

export const DestinationOf = ({ NPDU, BACnetSCEncapsulatedNPDU: sc }: BACnetPacket) =>
    stationOf(NPDU?.DestinationNetwork, NPDU?.DestinationAddress?._text, sc?.DestinationVirtualAddress);

/** The node with `ErrorClass` and `ErrorCode`; in the errors that say more it stands one member deeper. */
export function ErrorOf(packet: Packet): PacketNode | undefined {
    return Member(packet?.ErrorPDU, 'Error') ?? Member(ValueMember(packet?.ErrorPDU)?.node, 'Error');
}

/** What a device said of one property: its `PropertyValue`, or the node with `ErrorClass` and `ErrorCode`. */
export interface PropertyResult {
    object: ObjectId;
    property: number;
    arrayIndex?: number;
    value?: PacketNode;
    error?: PacketNode;
}

/** The results of a ReadProperty-ACK or a ReadPropertyMultiple-ACK, but for those cut off before they name their property. */
export function PropertyResultsOf(packet: Packet): PropertyResult[] {
    const single = Member(packet?.ComplexAckPDU, 'ReadPropertyAck');
    if (single) return resultsOf(single, [single]);
    return ListOf(packet?.ComplexAckPDU, 'ReadPropertyMultipleAck', 'ListOfReadAccessResults', 'ReadAccessResult').flatMap(
        access => resultsOf(access, ListOf(access, 'ListOfResults', 'ReadResult')),
    );
}

function resultsOf(holder: PacketNode, results: PacketNode[]): PropertyResult[] {
    const object = ObjectIdOf(holder, 'ObjectIdentifier');
    const found: PropertyResult[] = [];
    for (const result of results) {
        const property = NumberOf(result, 'PropertyIdentifier');
        if (!object || property === undefined) continue;
        const arrayIndex = NumberOf(result, 'PropertyArrayIndex');
        found.push({
            object,
            property,
            arrayIndex,
            value: Member(result, 'PropertyValue'),
            error: Member(result, 'PropertyAccessError'),
        });
    }
    return found;
}
