/** Where each of the latest writes went: the word of its failure comes without that. */
import type { TaskParameters } from '../../Common/Tasks';
import { NetworkKeyDecoder } from '../bridge';
import { FormatObjectId } from '../Common/Wording/BasicLabels';
import { Plural } from '../Common/Wording/Words';

const MAX_WRITES = 200;
const writes = new Map<string, { target: string; size: number }>();

function targetOf({ networkKey, properties = [], objectType, objectInstance }: TaskParameters): string {
    const [first = { objectType, objectInstance }, ...others] = properties;
    const device = NetworkKeyDecoder.GetDeviceInstance(networkKey);
    const place = device === false ? NetworkKeyDecoder.GetConnectionString(networkKey) || networkKey : `Device: ${device}`;
    // Of several, one may have been refused: its failure names that.
    if (others.length > 0) return `${place}, ${Plural(others.length + 1, 'value')}`;
    return `${place}, ${FormatObjectId(first.objectType as number, first.objectInstance as number)}`;
}

export function NoteSentWrite(parameters: TaskParameters): void {
    const requestId = parameters._meta?.requestId;
    if (!requestId) return;
    writes.set(requestId, { target: targetOf(parameters), size: parameters.properties?.length ?? 1 });
    const [oldest = ''] = writes.keys();
    if (writes.size > MAX_WRITES) writes.delete(oldest);
}

/** Such as "Device: 1001, analog output (1)". */
export const TargetOfWrite = (requestId: string): string | undefined => writes.get(requestId)?.target;

/** How many values it sets, which may travel one by one. */
export const SizeOfWrite = (requestId = ''): number => writes.get(requestId)?.size ?? 1;
