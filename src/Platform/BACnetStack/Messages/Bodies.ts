import { enumerated } from '../Codec/Primitives';
import type { TreeReader } from '../Codec/TreeReader';
import { mark, show, type TreeNode, type Type } from '../Codec/Type';
import { error } from '../Types/Common';
import { confirmedServices } from './Confirmed';
import { unconfirmedServices } from './Unconfirmed';

type Part = 'request' | 'ack' | 'error';
interface Service extends Partial<Record<Part, Type<unknown>>> {
    choice: number;
}

/** Members of the decoded tree that don't follow from the service's name. */
const irregular: Record<string, string> = {
    UtcTimeSynchronizationRequest: 'UTCTimeSynchronizationRequest',
    AuditLogQueryAck: 'AuditLogQueryACK',
};

interface ShownService {
    name: string;
    bodies: Partial<Record<Part, { member: string; type: Type<unknown> }>>;
}

function shownServices(services: Record<string, Service>): ReadonlyMap<number, ShownService> {
    return new Map(
        Object.entries(services).map(([name, service]) => {
            const bodies: ShownService['bodies'] = {};
            for (const [part, suffix] of [
                ['request', 'Request'],
                ['ack', 'Ack'],
                ['error', 'Error'],
            ] as const) {
                const type = service[part];
                const member = name.charAt(0).toUpperCase() + name.slice(1) + suffix;
                if (type) bodies[part] = { member: type === error ? 'Error' : (irregular[member] ?? member), type };
            }
            return [service.choice, { name, bodies }];
        }),
    );
}

const confirmed = shownServices(confirmedServices);
const unconfirmed = shownServices(unconfirmedServices);

/** The decoded name of a service choice. */
export function serviceName(isConfirmed: boolean, choice: number): string {
    return (isConfirmed ? confirmed : unconfirmed).get(choice)?.name ?? `unknownService (${choice})`;
}

/** Readers take each of its members for a property of the device, so that what can't be read leaves no mark. */
const ANNOUNCEMENT = 'IAmRequest';

/** Adds the member that holds a service's parameters; none for a service without any. */
export function showBody(isConfirmed: boolean, choice: number, part: Part, reader: TreeReader, pdu: TreeNode): void {
    const service = (isConfirmed ? confirmed : unconfirmed).get(choice);
    let body = service?.bodies[part];
    // Some devices answer every service by a plain Error.
    if (part === 'error' && (!body || reader.key === enumerated.datatype)) body = { member: 'Error', type: error };
    if (!body) {
        if (reader.remaining > 0) mark(pdu);
        return;
    }
    const node: TreeNode = {};
    show(body.type, reader, node);
    if (body.member === ANNOUNCEMENT) delete node.UnknownAPDU;
    // A service without parameters has no body.
    if (body.type.keys?.length === 0 && Object.keys(node).length === 0) return;
    pdu[body.member] = node;
    // Readers find the failed write beside the error too.
    if (part === 'error' && node.FirstFailedWriteAttempt) pdu.FirstFailedWriteAttempt = node.FirstFailedWriteAttempt;
}
