/** Asks the network whether a device has an instance. A device that is off or slow doesn't answer: the result only warns. */
import { loggerObj } from '../../../Common/Host/Logger';
import type { InstanceProbeResult } from '../../../Common/Records/BrindorState';
import { messageOf } from '../../../Common/Unknown';
import { AgedMap } from '../../requests/AgedMap';

const log = loggerObj.child({ label: 'InstanceProbe' });

export const INSTANCE_PROBE_TIMEOUT_MS = 3000;
const MOST_HEARD = 50_000;

type IAmListener = (instance: number, networkKey: string) => void;

interface InstanceProbeOptions {
    /** Answers why the Who-Is was not sent. */
    sendWhoIs(instance: number): string | undefined;
    timeoutMs?: number;
}

export class InstanceProbe {
    private readonly listeners = new Set<IAmListener>();
    /** The instances of other devices. */
    private readonly heard = new AgedMap<number, true>(MOST_HEARD);

    /** Whether another device has said in this run that it has the instance. */
    HasHeard = (instance: number): boolean => this.heard.has(instance);

    /** Of every I-Am of another device. */
    ReportIAm(instance: number, networkKey: string): void {
        this.heard.set(instance, true);
        for (const listener of [...this.listeners]) listener(instance, networkKey);
    }

    /** Never fails. */
    async ProbeDeviceInstance(
        instance: number,
        { sendWhoIs, timeoutMs = INSTANCE_PROBE_TIMEOUT_MS }: InstanceProbeOptions,
    ): Promise<InstanceProbeResult> {
        const answeredBy = new Set<string>();
        const listener: IAmListener = (announced, networkKey) => {
            if (announced === instance) answeredBy.add(networkKey);
        };
        // A device on the same link can answer before the send returns.
        this.listeners.add(listener);
        try {
            const problem = attempt(() => sendWhoIs(instance));
            if (problem) {
                log.info(`Probe for device ${instance} not run: ${problem}`);
                return { instance, sent: false, problem, answeredBy: [] };
            }
            await new Promise(resolve => setTimeout(resolve, timeoutMs));
        } finally {
            this.listeners.delete(listener);
        }
        const keys = [...answeredBy];
        if (keys.length > 0) log.warn(`Probe for device ${instance}: already on the network, answered by ${keys.join(', ')}`);
        else log.info(`Probe for device ${instance}: no other device answered.`);
        return { instance, sent: true, answeredBy: keys };
    }
}

function attempt(send: () => string | undefined): string | undefined {
    try {
        return send();
    } catch (error) {
        return `The Who-Is was not sent: ${messageOf(error)}`;
    }
}
