import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import type { BACnetPacket } from '../../../../Common/Packet';
import type { ActivityLogMessage } from '../../../../Common/Records/Replies';
import type { TaskAction } from '../../../../Common/TaskActions';
import type { CommandResultEntry } from './CommandResultEntry';

/** A BBMD's answer carries no invoke id: only its sender and its kind tie it to a request (clause J.2.1.1). */

const SUCCESS = 0;

/** The result code that refuses each request, and the message that answers it where that is no plain result. */
const ANSWERS: Partial<Record<TaskAction, { nak: number; table?: string }>> = {
    'bacnetClient:SendWriteBroadcastDistributionTable': { nak: 0x10 },
    'bacnetClient:SendReadBroadcastDistributionTable': { nak: 0x20, table: 'readBroadcastDistributionTableAck' },
    'bacnetClient:SendRegisterForeignDevice': { nak: 0x30 },
    'bacnetClient:SendReadForeignDeviceTable': { nak: 0x40, table: 'readForeignDeviceTableAck' },
    'bacnetClient:SendDeleteForeignDeviceTableEntry': { nak: 0x50 },
};

export const AwaitsBbmdReply = (action: TaskAction): boolean => action in ANSWERS;

const resultCodeOf = ({ BVLL }: BACnetPacket) => Number.parseInt(BVLL?.Result?._code ?? '', 16);

export const ExplainBbmdReply = (packet: BACnetPacket): string =>
    resultCodeOf(packet) > SUCCESS
        ? 'The device refused. Check that it is a BBMD, and that its settings allow this request.'
        : '';

function isAnswerTo({ action, payload: request }: CommandResultEntry, message: ActivityLogMessage): boolean {
    const answers = ANSWERS[action];
    if (!answers || message.connectionString !== networkKeyDecoder.GetNetworkObject(request.networkKey).connectionString)
        return false;
    const packet = message.payload.BACnetPacket;
    const code = resultCodeOf(packet);
    return code === answers.nak || (answers.table ? packet.BVLL?._function === answers.table : code === SUCCESS);
}

/**
 * Of the latest requests the one that is answered. A success names none: it counts for the newest that waits, and nobody can say any
 * more that an older one was heard. So a refusal, which names its request, also counts after a success.
 */
export function AnsweredByBbmd(latest: readonly CommandResultEntry[], message: ActivityLogMessage) {
    const code = resultCodeOf(message.payload.BACnetPacket);
    const mayBeMeant = ({ reply, isListening }: CommandResultEntry) =>
        code > SUCCESS ? !reply?.explanation : !reply && isListening;
    const [answered, ...others] = latest
        .filter(entry => mayBeMeant(entry) && isAnswerTo(entry, message))
        .sort((a, b) => b.sentAt.localeCompare(a.sentAt));
    return { answered, unheard: code === SUCCESS ? others : [] };
}
