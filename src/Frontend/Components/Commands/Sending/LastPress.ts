import { computed, inject, provide, type ComputedRef, type InjectionKey } from 'vue';
import { StateOf } from '../../../Common/Wording/RequestStates';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import { IsPreparation } from './EnlargeArray';
import { IsHeldRead } from './ReplaceHeld';

const LAST_PRESS: InjectionKey<ComputedRef<CommandResultEntry | undefined>> = Symbol('lastPress');

/** What the last press on a page has sent: of several requests the first that isn't done, so that none of them passes for all. */
export function OfLastPress(entries: readonly CommandResultEntry[]): CommandResultEntry | undefined {
    const sends = entries.filter(entry => !IsHeldRead(entry) && !IsPreparation(entry));
    // The card of a write that has waited for its device comes first again once it goes out.
    const pressedAt = Math.max(...sends.map(({ sentAt }) => Date.parse(sentAt)));
    const together = sends.filter(({ sentAt }) => Date.parse(sentAt) === pressedAt);
    return together.find(entry => StateOf(entry).isDone !== true) ?? together[0];
}

/** For the send bars of the page, some of which stand in views of their own. */
export const ProvideLastPress = (entries: () => readonly CommandResultEntry[]): void =>
    provide(
        LAST_PRESS,
        computed(() => OfLastPress(entries())),
    );
export const useLastPress = () =>
    inject(
        LAST_PRESS,
        computed(() => undefined),
    );
