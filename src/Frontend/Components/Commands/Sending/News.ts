import { computed, inject, provide, type ComputedRef, type InjectionKey } from 'vue';
import { IsTroubled } from '../Results/CardStatus';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import { IsPreparation } from './EnlargeArray';
import { IsHeldRead } from './ReplaceHeld';
import { SEND_LOCK_MS } from './useSendLock';

const NEWS: InjectionKey<ComputedRef<readonly CommandResultEntry[]>> = Symbol('news');

const failedAt = ({ status, resolvedAt, reply }: CommandResultEntry) =>
    Date.parse((status === 'failed' ? resolvedAt : reply?.receivedAt) ?? '');

/**
 * What the line beside Send tells of, newest first: all that has failed since the last press, else what was sent last. A press that comes
 * within a second of a failure was on its way before its user could see that.
 */
export function NewsOf(entries: readonly CommandResultEntry[]): CommandResultEntry[] {
    const told = entries.filter(entry => !IsHeldRead(entry) && !IsPreparation(entry));
    const pressedAt = Math.max(...told.map(({ sentAt }) => Date.parse(sentAt)));
    const failures = told.filter(entry => IsTroubled(entry) && failedAt(entry) + SEND_LOCK_MS > pressedAt);
    if (failures.length > 0) return failures.sort((one, other) => failedAt(other) - failedAt(one));
    // The card of a write that has waited for its device comes first again once it goes out.
    return told.filter(({ sentAt }) => Date.parse(sentAt) === pressedAt).slice(0, 1);
}

/** For the send bars of the page, some of which stand in views of their own. */
export const ProvideNews = (entries: () => readonly CommandResultEntry[]): void =>
    provide(
        NEWS,
        computed(() => NewsOf(entries())),
    );
export const useNews = () =>
    inject(
        NEWS,
        computed(() => []),
    );
