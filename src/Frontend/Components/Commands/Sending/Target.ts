import { computed, inject, provide, type ComputedRef, type InjectionKey } from 'vue';
import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { DescribeBroadcastDestination } from '../../../../Common/RequestEnvelope';
import type { CommandForm } from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';
import { ShownContext } from '../Form/Context';
import { DestinationKeyOf } from '../Pages/PageDestination';

/** The key of the one device that the window says the form goes to; empty for a broadcast, or an address with no known device. */
export function TargetKeyOf(form: CommandForm, node: CommandForm | undefined): string {
    const key = DestinationKeyOf(form);
    if (!key || DescribeBroadcastDestination(key)) return '';
    if (networkKeyDecoder.GetDeviceInstance(key) !== false) return key;
    // Two devices of the tree are filed under the address since they have changed places: the window was opened on one of them.
    const instance = textOf(ShownContext(node, form)?.deviceInstance);
    return instance && `${networkKeyDecoder.GetRouterNetworkKey(key) || ''}/${instance}`;
}

const TARGET: InjectionKey<ComputedRef<string>> = Symbol('target');

/** For the send bars of the page, some of which stand in views of their own. */
export const ProvideTarget = (target: () => string): void => provide(TARGET, computed(target));
export const useTarget = () =>
    inject(
        TARGET,
        computed(() => ''),
    );
