import type { Action } from '../../contracts';

/** What the device has told of itself is asked again, in a run of its own. */
export const ClearDiscoveryCache: Action = ({ parameters }, { networkCatch, discovery }) => {
    networkCatch.clear(parameters.networkKey);
    discovery.startOrResetRun(parameters._meta);
    return { ok: true };
};
