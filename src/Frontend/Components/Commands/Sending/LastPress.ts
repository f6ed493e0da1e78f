import { computed, inject, provide, ref, watch, type ComputedRef, type InjectionKey } from 'vue';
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
    const fates = parts.flatMap(part => part.fates);
    return { ...worst, payload: { ...worst.payload, properties }, fates, readBack: undefined };
}

/** With what has become of it. Nothing while it is under way. */
const endOf = (press?: CommandResultEntry) =>
    press && StateOf(press).isDone !== undefined ? `${press.requestId} ${StateOf(press).label}` : undefined;

/**
 * For the send bars of the page, some of which stand in views of their own. What had ended before a visit is left to its card:
 * beside Send it would pass for the outcome of a press that has sent nothing.
 */
export function ProvideLastPress(entries: () => readonly CommandResultEntry[], visit: () => string): void {
    const endedBefore = ref<string>();
    watch(visit, () => (endedBefore.value = endOf(OfLastPress(entries()))), { immediate: true });
    const press = computed(() => OfLastPress(entries()));
    provide(
        LAST_PRESS,
        computed(() => (endedBefore.value && endOf(press.value) === endedBefore.value ? undefined : press.value)),
    );
}
export const useLastPress = () =>
    inject(
        LAST_PRESS,
        computed(() => undefined),
    );
