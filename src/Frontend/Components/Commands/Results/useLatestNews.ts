import { shallowReactive, watch } from 'vue';
import { IsPreparation } from '../Sending/EnlargeArray';
import { IsHeldRead } from '../Sending/ReplaceHeld';
import { IsTroubled } from './CardStatus';
import type { CommandResultEntry } from './CommandResultEntry';

/**
 * The request that the line beside Send tells of, by page: the one that was sent last, unless another has failed since. Whoever is at
 * the next device by then learns of it there, until the next press.
 */
export function useLatestNews(entries: () => readonly CommandResultEntry[]) {
    const latest = shallowReactive(new Map<string, string>());
    const told = () => entries().filter(entry => !IsHeldRead(entry) && !IsPreparation(entry));
    watch(
        () => new Set(told().flatMap(entry => [entry.requestId, ...(IsTroubled(entry) ? [`${entry.requestId} troubled`] : [])])),
        (now, before) => {
            const isNews = ({ requestId }: CommandResultEntry) =>
                [requestId, `${requestId} troubled`].some(sign => now.has(sign) && !before.has(sign));
            for (const { commandName, requestId } of told().filter(isNews).reverse()) latest.set(commandName, requestId);
        },
    );
    return (commandName: string) => latest.get(commandName);
}
