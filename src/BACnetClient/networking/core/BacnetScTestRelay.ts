/*
 * Runs a BACnet/SC connection test on the adapter and sends the outcome to the diagnostics
 * channel. A finished test and one that throws both go through the same `answer` helper, so the
 * receiver gets the same shape of message either way, marked as a test and stamped with the time
 * of sending. An adapter that can't run a test leads to a log entry and no message.
 */
import { BrokerNames } from '../../../Common/BrokerNames';
import { loggerObj } from '../../../Common/Host/Logger';
import type { BacnetScTestDiagnostics } from '../../../Common/Records/BacnetSc';
import { isRecord, messageOf } from '../../../Common/Unknown';
import type { Messenger } from '../../contracts';
import type { NetworkAdapterContract } from '../types/NetworkAdapterContract';

const logger = loggerObj.child({ label: 'NetworkConnectionManager' });

/** The test touches no link, so it runs at once, beside whatever connects. */
export async function BacnetScTestConnection(
    messenger: Pick<Messenger, 'Send'>,
    adapter: NetworkAdapterContract | undefined,
    request: unknown,
): Promise<void> {
    if (!adapter?.TestConnection) return logger.error('BACnet/SC test connection requested but the adapter cannot run one.');
    const answer = (result: Omit<BacnetScTestDiagnostics, 'source' | 'timestamp'>) =>
        messenger.Send(BrokerNames.EVENT_BROKER_BACNET_SC_DIAGNOSTICS, {
            source: 'test',
            ...result,
            timestamp: new Date().toISOString(),
        });
    try {
        // Takes the first record of the two: `{ parameters: { a: 1 } }` gives the inner block, a
        // bare block gives itself, and null gives `{}`.
        const block = [isRecord(request) && request.parameters, request].find(isRecord) ?? {};
        const {
            ok,
            steps,
            certificates,
            message,
            raw = '',
            summary = '',
            remedy = '',
            hubUri,
        } = await adapter.TestConnection(block);
        logger.info(`BACnet/SC test connection finished. ok=${ok} ${message}${raw && ` (${raw})`}`);
        answer({ ok, steps, certificates, message, raw, summary, remedy, primaryHub: hubUri });
    } catch (error) {
        // The error is not passed on, so awaiting callers see a normal return and learn of the
        // failure from the message alone.
        logger.error(`BACnet/SC test connection threw: ${messageOf(error)}`);
        answer({
            ok: false,
            steps: [],
            certificates: [],
            message: `The connection test could not run: ${messageOf(error)}`,
            primaryHub: '',
        });
    }
}
