import { BrokerNames } from '../../Common/BrokerNames';
import { RestoreTree, UnpackReply, type ActivityLogMessage, type PublishedReply } from '../../Common/Records/Replies';
import { decodeFrame } from '../../Platform/BACnetStack/DecodeFrame';
import type { HostChannels } from './Host';

const { EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE: ACTIVITY, EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON: RECEIVED } = BrokerNames;

/**
 * A received packet crosses the borders once. Here it also becomes the activity log's message, before its own listeners get it.
 * Whatever came without its tree gets it first.
 */
export function WithInboundActivity(host: HostChannels): HostChannels {
    const listeners = new Set<(payload: never) => void>();
    host.on(ACTIVITY, (message: ActivityLogMessage) => RestoreTree(message, decodeFrame));
    host.on(RECEIVED, (reply: PublishedReply) => {
        if (!reply.frame) return;
        RestoreTree(reply, decodeFrame);
        if (listeners.size === 0) return;
        const { activity } = UnpackReply(reply);
        for (const listener of [...listeners]) listener(activity as never);
    });

    function off(channel: string, listener: (payload: never) => void): void {
        if (channel === ACTIVITY) listeners.delete(listener);
        host.off(channel, listener);
    }
    function on(channel: string, listener: (payload: never) => void): () => void {
        if (channel === ACTIVITY) listeners.add(listener);
        host.on(channel, listener);
        return () => off(channel, listener);
    }
    return { ...host, on, off };
}
