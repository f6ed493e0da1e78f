/*
 * Matches incoming messages to sent requests and words them for a card. IsExpectedReply decides
 * for requests whose answers carry no reference to them, and ToReplyRow makes a list row of such
 * an answer. ToReplyDetail words a direct reply and adds a short answer built from its data.
 */
import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { ListOf, Member, NetworkMessageOf, NumberOf, PropertyResultsOf, type BACnetJSONPacket } from '../../../../Common/Packet';
import type { ActivityLogMessage } from '../../../../Common/Records/Replies';
import { DescribeBroadcastDestination } from '../../../../Common/RequestEnvelope';
import type { TaskAction } from '../../../../Common/TaskActions';
import type { TaskParameters } from '../../../../Common/Tasks';
import { BuildActivityLogInfo } from '../../../Common/Logs/PacketInfo';
import { IsSameStation } from '../../../Common/Values/Elements';
import { FormatDestination, Labelled } from '../../../Common/Wording/BasicLabels';
import { DescribeReply } from '../../../Common/Wording/ReplyText';
import { SaysText } from '../../../Common/Wording/RequestSentences';
import { Join } from '../../../Common/Wording/Words';
import { ExplainBbmdReply } from './BbmdReplies';
import type { CommandResultEntry, ReplyDetail, ReplyRow } from './CommandResultEntry';
import { ExtractReadFileData, ExtractReplyTable } from './Extractors';
import { ToReadValue } from './ReadValues';

/**
 * How long answers are gathered; one that comes after 10,001 ms no longer counts.
 */
export const REPLY_WINDOW_MS = 10_000;
/**
 * A full list takes no more, so 300 devices answering a Who-Is leave 250 rows.
 */
export const MAX_REPLIES = 250;

/** Answers to these carry nothing that ties them to the request: all of their kind count, for a while. */
const EXPECTED_REPLIES: Partial<Record<TaskAction, string>> = {
    'bacnetClient:SendWhoIs': 'iAm',
    'bacnetClient:SendWhoHasWithObjectIdentifier': 'iHave',
    'bacnetClient:SendWhoHasWithObjectName': 'iHave',
    'bacnetClient:SendWhoIsRouterToNetwork': 'IAmRouterToNetwork',
    'bacnetClient:SendWhatIsNetworkNumber': 'NetworkNumberIs',
    'bacnetClient:SendInitializeRoutingTable': 'InitializeRoutingTableAck',
    'bacnetClient:SendInitializeRoutingTableQuery': 'InitializeRoutingTableAck',
    'bacnetClient:SendWhoAmI': 'youAre',
    'bacnetClient:SendYouAre': 'iAm',
};

export const CollectsReplies = (action: TaskAction): boolean => action in EXPECTED_REPLIES;

/** The log's line only counts them, and they are what was asked for. */
const routesOf = ({ BACnetPacket: packet }: BACnetJSONPacket) =>
    ListOf(NetworkMessageOf(packet)?.node, 'PortMappings', 'PortMapping').map(
        mapping => `network ${NumberOf(Member(mapping, 'ConnectedNetwork'))} on port ${NumberOf(Member(mapping, 'PortId'))}`,
    );

export function IsExpectedReply({ action, payload: request }: CommandResultEntry, message: ActivityLogMessage): boolean {
    const packet = message.payload.BACnetPacket;
    // An unconfirmed request is known by its service choice, anything else by the name of its
    // network message, if it has one.
    const kind = packet.UnconfirmedRequestPDU?._serviceChoice ?? NetworkMessageOf(packet)?.name;
    // The check for undefined is needed: for an action outside the table the lookup gives
    // undefined too, and the two would match.
    if (kind === undefined || kind !== EXPECTED_REPLIES[action]) return false;
    if (action !== 'bacnetClient:SendInitializeRoutingTable') return true;
    // One with a table answers whoever has asked for it.
    const isFromAsked =
        request.broadcast ||
        DescribeBroadcastDestination(request.networkKey) !== '' ||
        IsSameStation(message.networkKey, request.networkKey);
    // The acknowledgement without a table thus counts from the station asked, or from whoever
    // sends it if the request was a broadcast.
    return isFromAsked && routesOf(message.payload).length === 0;
}

export function ToReplyRow({ connectionString, networkKey, payload, timeStamp }: ActivityLogMessage): ReplyRow {
    // Behind a router, or at a hub, many devices answer from one address.
    const { destinationNetwork, destinationAddress } = networkKeyDecoder.GetNetworkObject(networkKey ?? '');
    const route = FormatDestination(destinationNetwork, destinationAddress || '');
    // A network wins over a bare MAC: a routed device reads "network 5 / 0A", one at a hub "MAC
    // 0A2F14010001".
    const station = Labelled('network', route) || Labelled('MAC', destinationAddress || '');
    const source = Join([connectionString || networkKey, station]);
    const summary = [BuildActivityLogInfo(payload), ...routesOf(payload)].join(', ');
    // The key joins source and wording, so a device that repeats the same answer yields the same
    // key and can be listed once.
    return { key: `${source}|${summary}`, source, summary, receivedAt: timeStamp };
}

/** A single value as it is, several as their number. */
function answerOf({ BACnetPacket: packet }: BACnetJSONPacket, request: TaskParameters): string | undefined {
    const [result, ...others] = PropertyResultsOf(packet);
    if (result && others.length === 0) return SaysText([ToReadValue(result)]);
    return (ExtractReplyTable(packet, request) ?? ExtractReadFileData(packet))?.caption;
}

export function ToReplyDetail(message: ActivityLogMessage, request: TaskParameters): ReplyDetail {
    const detail = DescribeReply(message, request);
    const { payload } = message;
    // The explanation of DescribeReply comes first; the one for a BBMD's refusal fills in where
    // that is empty.
    return {
        ...detail,
        explanation: detail.explanation || ExplainBbmdReply(payload.BACnetPacket),
        answer: answerOf(payload, request),
    };
}

/**
 * Puts a space after each pair but the last: 0a2f00 becomes 0A 2F 00. Old white space goes first,
 * as it would shift the pairs.
 */
export const SpacedHex = (hex = ''): string =>
    hex
        .replace(/\s/g, '')
        .toUpperCase()
        .replace(/..(?!$)/g, '$& ');
