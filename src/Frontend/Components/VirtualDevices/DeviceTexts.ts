/*
 * Turns the state of virtual devices into the wording shown to the user: status labels with their
 * tone, object type names, where another device was found, and self-test results. The functions
 * only build strings and leave out the parts for which there is no value.
 */
import type { SelfTestState, VirtualDeviceSummary } from '../../../Common/Records/BrindorState';
import { StartCase } from '../../../Common/TextTransforms';
import type { Tone } from '../../../PageCommon/Kit';
import { NetworkKeyDecoder } from '../../bridge';

export const STATUSES: Record<VirtualDeviceSummary['status'], { label: string; tone?: Tone }> = {
    running: { label: 'Running', tone: 'success' },
    silent: { label: 'Silent here', tone: 'warning' },
    stopped: { label: 'Stopped' },
    'restart-required': { label: 'Restart required', tone: 'warning' },
};

/** "analog-input" as "Analog Input". */
export const TypeLabel = (objectType: string): string => StartCase(objectType).replace('Multi State', 'Multi-state');

/**
 * True for 1 to 65534. A missing network becomes NaN, fails both comparisons and so drops out of
 * the text, as 0 and 65535 do.
 */
const isNetworkNumber = (network: unknown): network is number => Number(network) > 0 && Number(network) < 65535;

/** Where a device that answered to an instance is. */
export function DescribeAnswer(networkKey: string): string {
    // A key that yields no connection text is shown as it is, so the answer is never blank for a
    // key that isn't.
    const connection = NetworkKeyDecoder.GetConnectionString(networkKey) || networkKey;
    const network = Number(NetworkKeyDecoder.GetDestinationNetwork(networkKey));
    const address = NetworkKeyDecoder.GetDestinationAddress(networkKey);
    return isNetworkNumber(network) ? `${connection}, network ${network}${address ? `, MAC ${address}` : ''}` : connection;
}

/** A discovered device whose object a simulation follows. */
export const RemoteDeviceText = (instance: number | string, connection?: string, network?: number): string =>
    `on device ${instance}${connection ? ` at ${connection}` : ''}${isNetworkNumber(network) ? `, network ${network}` : ''}, read every 10 s`;

/**
 * Any status but running is worded as finished. Without a result the defaults give "Self-test
 * failed: no reply (0 of ? records in 0 requests, 0 ms)."
 */
export function SelfTestText({ status, objectInstance, result }: SelfTestState): string {
    const object = `Trend Log Multiple ${objectInstance}`;
    if (status === 'running') return `Reading ${object} from this Brindor…`;
    const { recordsRead = 0, recordCount, requests = 0, pageSize, elapsedMs = 0, ok, problem } = result ?? {};
    const pages = pageSize ? ` (pages of ${pageSize})` : '';
    const counts = `${recordsRead} of ${recordCount ?? '?'} records in ${requests} requests${pages}, ${elapsedMs} ms`;
    return ok ? `Self-test passed: read ${object}, ${counts}.` : `Self-test failed: ${problem || 'no reply'} (${counts}).`;
}
