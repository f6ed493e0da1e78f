/*
 * Builds the one-line news of a sent request: its target in brackets, then the most telling thing
 * that has come back. NewsText finds the object and the station, answerText picks the answer, and
 * a repeated object name is cut from its front.
 */
import { PropertyResultsOf, type PropertyResult } from '../../../../Common/Packet';
import { Join, Plural } from '../../../Common/Wording/Words';
import { ElementOf } from './AutoRead';
import type { CommandResultEntry } from './CommandResultEntry';
import { ExtractReadFileData, ExtractReplyTable, PropertyResultText } from './Extractors';
import { ObjectName, ObjectText, PropertyText, SentTo, StationText } from './RequestText';

export const ReadText = (result: PropertyResult): string => `${PropertyText(ElementOf(result))} = ${PropertyResultText(result)}`;

/** What has come back so far: a single value as it is, several as their number. */
function answerText({ reason, reply, readBack, replies, elementReplies, payload }: CommandResultEntry): string {
    // The order decides: a failure hides values read back, and those hide the replies.
    if (reason || reply?.explanation) return reason || reply!.explanation;
    if (readBack?.length) return readBack.length > 1 ? `${readBack.length} values read back` : readBack[0]!;
    if (replies) return Plural(replies.length, 'reply', 'replies');
    if (!reply) return '';
    // One packet can't speak for writes that were answered differently, so their answers are
    // counted.
    if (elementReplies && new Set(elementReplies).size > 1) return Plural(elementReplies.length, 'answer');
    const packet = reply.decoded.BACnetPacket;
    const results = PropertyResultsOf(packet);
    if (results.length === 1) return ReadText(results[0]!);
    return (ExtractReplyTable(packet, payload) ?? ExtractReadFileData(packet))?.caption ?? reply.summary;
}

/** Of one request: which object of which device it was for, and the answer, which needn't name the object again. */
export function NewsText(entry: CommandResultEntry): string {
    const [element, ...others] = entry.payload.properties ?? [];
    const object = element && others.length === 0 ? ObjectName(element.objectType, element.objectInstance) : ObjectText(entry);
    const target = Join([object, StationText(SentTo(entry))]);
    const answer = answerText(entry);
    // For Analog Output 3, the answer "Analog Output 3, Present Value = 40.0" loses the name and
    // the two characters after it.
    const isNamed = object !== '' && answer.startsWith(`${object}, `);
    return Join([target && `(${target})`, isNamed ? answer.slice(object.length + 2) : answer], ' ');
}
