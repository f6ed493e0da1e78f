import { computed, inject, provide, type ComputedRef, type InjectionKey } from 'vue';
import type { PropertyElement } from '../../../../Common/Tasks';
import { StateOf } from '../../../Common/Wording/RequestStates';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import { IsPreparation } from './EnlargeArray';
import { IsHeldRead } from './ReplaceHeld';

const LAST_PRESS: InjectionKey<ComputedRef<CommandResultEntry | undefined>> = Symbol('lastPress');

/** What the last press on a page has sent. A list that took several requests is told as one. */
export function OfLastPress(entries: readonly CommandResultEntry[]): CommandResultEntry | undefined {
    const sends = entries.filter(entry => !IsHeldRead(entry) && !IsPreparation(entry));
    // The card of a write that has waited for its device comes first again once it goes out.
    const pressedAt = Math.max(...sends.map(({ sentAt }) => Date.parse(sentAt)));
    const parts = sends.filter(({ sentAt }) => Date.parse(sentAt) === pressedAt).toReversed();
    const worst = parts.find(entry => StateOf(entry).isDone !== true) ?? parts[0];
    if (!worst || parts.length === 1) return worst;
    const properties = parts.flatMap(({ payload }) => payload.properties ?? [payload as unknown as PropertyElement]);
    return { ...worst, payload: { ...worst.payload, properties }, parts, readBack: [] };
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
