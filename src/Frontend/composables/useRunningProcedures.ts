/*
 * Keeps a reactive list of the procedures under way, fed by two progress events and, when the
 * caller passes no list, by one question to the broker. Both ways go through `take`, which holds
 * at most one entry per procedure id.
 */
import { shallowRef } from 'vue';
import type { RunningProcedure } from '../../Common/ProcedureWords';
import { useChannel } from '../../PageCommon/useChannel';
import { EventNames, MessageChannels } from '../bridge';

const ONGOING = ['running', 'waiting-for-signature'];

/** What goes on with devices right now: to leave the network breaks it off. Asked for, unless the caller knows it. */
export function useRunningProcedures(known?: RunningProcedure[]) {
    const running = shallowRef(known ?? []);
    // Ids that ended while the broker's answer was on its way: without them the late answer would
    // put a finished procedure back.
    const ended = new Set<unknown>();

    function take(message: RunningProcedure): void {
        const others = running.value.filter(({ procedureId }) => procedureId !== message.procedureId);
        // A new array each time, since a `shallowRef` doesn't notice a push.
        if (ONGOING.includes(message.status)) running.value = [...others, message];
        else {
            ended.add(message.procedureId);
            running.value = others;
        }
    }
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, take);
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS, take);

    async function ask(): Promise<void> {
        const asked = await MessageChannels.invoke(EventNames.EVENT_BROKER_GET_RUNNING_PROCEDURES).catch(() => []);
        for (const one of asked) if (!ended.has(one.procedureId)) take(one);
    }
    if (!known) void ask();
    return running;
}
