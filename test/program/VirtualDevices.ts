/*
 * Sends virtual device requests through the program's broker and finds each answer among the
 * states that the program publishes. It listens before the first request goes out, so no answer is
 * missed.
 */
import { BrokerNames } from '../../src/Common/BrokerNames';
import type { VirtualDeviceRequest } from '../../src/Common/Records/BrindorState';
import { expect } from 'vitest';
import { until, type Driver } from '.';

/** The requests of the virtual devices' page. */
export async function asking(program: Driver) {
    const states = await program.listen(BrokerNames.EVENT_BRINDOR_CONFIG_STATE);
    let requests = 0;
    return {
        states,
        async ask(fields: VirtualDeviceRequest) {
            // The id, test-1 and then test-2, keeps the result of an earlier request from passing
            // as this one's.
            const requestId = `test-${++requests}`;
            await program.send(BrokerNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE, { ...fields, requestId });
            const answer = await until(`the answer to ${fields.action}`, () =>
                states.find(({ lastResult }) => lastResult?.requestId === requestId),
            );
            expect(answer.lastResult).toMatchObject({ ok: true });
            return answer;
        },
    };
}
