/*
 * Reads a Trend Log Multiple of a virtual device by its network key and keeps the outcome for
 * display. StartSelfTest checks what it can at once and answers with a refusal or undefined, while
 * the reading goes on in the background. The record it puts in the map is the very object that
 * `finish` completes later, and `ended` then tells the owner to look at States again.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import type { SelfTestState } from '../../../Common/Records/BrindorState';
import { messageOf, traceOf } from '../../../Common/Unknown';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import type { VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import { TimeStampOf, type Clock, type Procedures } from '../../contracts';
import type { VirtualNetwork } from '../virtual/VirtualNetwork';

const log = loggerObj.child({ label: 'BrindorControl' });

export type RunTrendLogSelfTest = Procedures['RunTrendLogSelfTest'];

interface SelfTestOptions {
    clock: Pick<Clock, 'now'>;
    network: Pick<VirtualNetwork, 'NetworkKeyForDevice'>;
    /**
     * Undefined makes the test fall back on the configured instance.
     */
    runningInstance(device: VirtualDeviceConfiguration): number | undefined;
    run: RunTrendLogSelfTest;
    /** A test has ended. */
    ended(): void;
}

/** Shows that a virtual device serves its Trend Log Multiple completely. The last test of each device is kept. */
export class SelfTests {
    /**
     * Keyed by the device's id rather than its instance, so a renumbered device keeps its last
     * test.
     */
    private readonly tests = new Map<string, SelfTestState>();

    constructor(private readonly options: SelfTestOptions) {}

    /**
     * The object is new, but the records in it are the live ones, which `finish` still changes.
     */
    States = (): Record<string, SelfTestState> => Object.fromEntries(this.tests);

    /**
     * A test under way goes on and still calls `ended`, but its result no longer shows up in
     * States.
     */
    Forget(id: string): void {
        this.tests.delete(id);
    }

    /** Answers why it doesn't run. */
    StartSelfTest(device: VirtualDeviceConfiguration, wanted: number | undefined): string | undefined {
        if (this.tests.get(device.id)?.status === 'running') return 'A self-test of this device is already running.';
        // Integer keys come in ascending order: logs 7 and 3 give [3, 7], so 3 is read when none
        // is wanted.
        const logs = Object.keys(device.objects['trend-log-multiple'] ?? {}).map(Number);
        const objectInstance = wanted ?? logs[0];
        // Refuses a device without logs, and also a wanted number that is NaN or belongs to no
        // log.
        if (objectInstance === undefined || !logs.includes(objectInstance))
            return 'The device has no Trend Log Multiple to read.';
        const { clock, network, runningInstance } = this.options;
        const instance = runningInstance(device) ?? device.instance;
        const found = network.NetworkKeyForDevice(instance);
        if (!found.ok) return found.error;
        const test: SelfTestState = { status: 'running', instance, objectInstance, startedAt: TimeStampOf(clock) };
        // Stored before the reading begins, so a second request finds it running and is refused.
        this.tests.set(device.id, test);
        log.info(`Self-test: reading Trend Log Multiple ${objectInstance} on virtual device ${instance} (${found.networkKey}).`);
        void this.finish(test, found.networkKey);
        return undefined;
    }

    private async finish(test: SelfTestState, networkKey: string): Promise<void> {
        const { instance, objectInstance } = test;
        const target = { objectType: OBJECT_TYPE.TREND_LOG_MULTIPLE, objectInstance };
        try {
            // Awaited inside the `try`, so that a rejection ends up as a failed result too and the
            // test can't stay running.
            const result = await this.options.run(networkKey, target);
            const { ok, problem, recordsRead, recordCount, requests, elapsedMs } = result;
            log.info(
                `Self-test of virtual device ${instance}: ${ok ? 'passed.' : `failed, ${problem}`} ${recordsRead} of ${recordCount} records in ${requests} requests, ${elapsedMs} ms.`,
            );
            test.result = result;
        } catch (error) {
            log.error(`Self-test of virtual device ${instance} threw: ${traceOf(error)}`);
            // The count is null because it was never learned; 0 would say that the log is empty.
            const nothing = { recordCount: null, recordsRead: 0, requests: 0, pages: [], pageSize: 0, elapsedMs: 0 };
            test.result = { ok: false, ...target, ...nothing, problem: messageOf(error) };
        }
        // The result is in place before the status says done, and both before `ended`, which may
        // read them at once.
        test.status = 'done';
        this.options.ended();
    }
}
