import { watch } from 'vue';
import { EventNames, MessageChannels } from '../../bridge';
import { useBrindorStore } from '../../stores/Brindor';

const IDENTITY_REPLY_TIMEOUT_MS = 5000;

/** Asks the client to give our own device this instance. Settles with the empty text, or with why it was not done. */
export function SaveIdentity(instance: string): Promise<string> {
    const brindor = useBrindorStore();
    const requestId = `identity-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
    return new Promise(resolve => {
        const timer = setTimeout(settle, IDENTITY_REPLY_TIMEOUT_MS, "The Brindor didn't answer. Try again.");
        // At once: the next state, which carries no result, may follow before the window is drawn again.
        const stop = watch(
            () => brindor.state?.lastResult,
            result => {
                if (result?.requestId === requestId)
                    settle(result.ok ? '' : result.error || 'The device instance was not accepted.');
            },
            { flush: 'sync' },
        );
        function settle(problem: string): void {
            clearTimeout(timer);
            stop();
            resolve(problem);
        }
        MessageChannels.send(EventNames.EVENT_BROKER_BRINDOR_CONFIG_SET_IDENTITY, { requestId, instance });
    });
}
