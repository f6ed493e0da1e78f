import type { ReferenceTarget } from '../../../PageCommon/BACnetReference/Records';
import { emitter } from '../../Common/EventBus';

/** Shows that place in the guide's window. */
export const OpenReference = ({ path, anchor = '' }: { path: string; anchor?: string }): void =>
    emitter.emit('reference:open', { path, anchor } satisfies ReferenceTarget);
