import type { SendOutcome, Task } from '../../../Common/Tasks';
import type { ActionContext } from '../../contracts';
import { NetworkTypeToPortInstance } from '../../networking/core/NetworkPortInstances';
import { Refuse } from './Refusal';
import { Counted } from './TaskFields';

/** Where a send goes. */
export interface StackTarget {
    /** The peer on its data link: the device itself, the router in front of its network, or the hub. */
    connectionString: Uint8Array;
    networkPortInstance: number;
    /** 0 local, 65535 global broadcast. */
    destinationNetwork: number;
    /** Empty when the key names none. */
    destinationAddress: Uint8Array;
}

export type StackTargetResult = { ok: true; target: StackTarget } | { ok: false; reason: string };

export function ResolveStackTarget(networkKey: unknown, { helpers }: Pick<ActionContext, 'helpers'>): StackTargetResult {
    if (typeof networkKey !== 'string' || networkKey === '') {
        return { ok: false, reason: 'Missing required parameter: networkKey.' };
    }
    const converted = helpers.NetworkKeyToBACnetStackParams(networkKey);
    if (!converted)
        return { ok: false, reason: `Could not convert network key to BACnet network key. networkKey: ${networkKey}` };
    const target = {
        connectionString: converted.connectionStringBuffer,
        networkPortInstance: NetworkTypeToPortInstance(converted.networkType),
        destinationNetwork: converted.destinationNetwork,
        destinationAddress: converted.destinationAddressBuffer,
    };
    return { ok: true, target };
}

/** Refuses the task when its key leads nowhere. */
export function TargetOf(networkKey: unknown, context: Pick<ActionContext, 'helpers'>): StackTarget {
    const resolved = ResolveStackTarget(networkKey, context);
    return resolved.ok ? resolved.target : Refuse(resolved.reason);
}

// The three ways in which the stack's sends take a target.

export function Addressed(to: StackTarget) {
    return [
        ...Counted(to.connectionString),
        to.networkPortInstance,
        to.destinationNetwork,
        ...Counted(to.destinationAddress),
    ] as const;
}

export function AddressedOrBroadcast(to: StackTarget, broadcast: boolean) {
    const { connectionString, networkPortInstance, destinationNetwork, destinationAddress } = to;
    return [
        ...Counted(connectionString),
        networkPortInstance,
        broadcast,
        destinationNetwork,
        ...Counted(destinationAddress),
    ] as const;
}

export function AddressedUncounted(to: StackTarget, broadcast: boolean) {
    return [to.connectionString, to.networkPortInstance, broadcast, to.destinationNetwork, to.destinationAddress] as const;
}

/** Reply, timeout and resend find the request only through this record. */
export function RecordConfirmedSend(task: Task, invokeId: number, { inFlight }: Pick<ActionContext, 'inFlight'>): SendOutcome {
    inFlight.set(task.parameters.networkKey, invokeId, task);
    return { ok: true, invokeId };
}

/** Empty when the send may go ahead. */
export function TestToolUnavailableReason(what: string, { stack }: Pick<ActionContext, 'stack'>): string {
    return stack.IsTestToolBuild() ? '' : `${what} needs a test-tool build of the QRV BACnet Stack.`;
}
