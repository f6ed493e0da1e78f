import type { TaskAction } from '../../../Common/BrokerNames';
import type { SendOutcome, Task } from '../../../Common/Tasks';
import { CreateBACnetStack } from '../../../Platform/BACnetStack';
import { tsharkDecode } from '../../../Platform/BACnetStack/testing/Tshark';
import type { Judgement } from '../../../Platform/BACnetStack/testing/Tshark';
import { Wire } from '../../../Platform/BACnetStack/testing/Wire';
import type { ActionContext } from '../../contracts';
import { systemClock } from '../../contracts/Clock';
import { CreateBACnetHelpers } from '../../requests/BACnetHelpers';
import { CBACnetNetworkCatch } from '../../requests/BACnetNetworkCatch';
import { actions } from '..';

export const DEVICE_KEY = '/IP/10.0.0.7:47808/0//7';
export const BROADCAST_KEY = '/IP/255.255.255.255:47808/65535';

export type ActionName = TaskAction extends `bacnetClient:${infer Name}` ? Name : never;

/** A task, and words that must come of it. */
export type Case = [name: ActionName, parameters: object, ...shown: string[]];

/** What tshark complains of, and the case's words that it doesn't show. Words after a "!" must not be shown. */
export function FaultsOf([, , ...shown]: Case, { lines, complaints }: Judgement): string[] {
    const text = lines.join('\n');
    const wrong = shown.filter(words => (words.startsWith('!') ? text.includes(words.slice(1)) : !text.includes(words)));
    return [
        ...complaints,
        ...wrong.map(words => `${words} in: ${lines.filter(line => !/Tag|^[\d. ]+=/.test(line)).join(' | ')}`),
    ];
}

/** The actions on a real stack whose frames nobody answers: for what goes out, what is recorded and what is refused. */
export class ActionBench {
    readonly stack = CreateBACnetStack();
    readonly link = new Wire().join(this.stack, Uint8Array.of(10, 0, 0, 1, 0xba, 0xc0));
    readonly networkCatch = new CBACnetNetworkCatch();
    /** What was entered in the in-flight table, and what was pushed into the queue. */
    readonly recorded: Task[] = [];
    readonly queued: Task[] = [];

    constructor(private readonly collaborators: Partial<ActionContext> = {}) {}

    /** To `DEVICE_KEY`, unless the parameters name another. */
    run(name: ActionName, parameters: object): SendOutcome {
        const action = `bacnetClient:${name}` as const;
        const context = {
            stack: this.stack,
            clock: systemClock,
            networkCatch: this.networkCatch,
            helpers: CreateBACnetHelpers(),
            inFlight: { set: (_key: string, _invokeId: number, task: Task) => this.recorded.push(task) > 0 },
            messenger: { StatsIncrement() {}, BACnetQueuePush: (task: Task) => this.queued.push(task) },
            ownDevice: { NoteMove() {} },
            ...this.collaborators,
        } as ActionContext;
        return actions[action]({ action, parameters: { networkKey: DEVICE_KEY, ...parameters } }, context);
    }

    /** What the device at `DEVICE_KEY` has told of itself. */
    knows({ maxApdu, services }: { maxApdu?: number; services?: number[] }): this {
        if (maxApdu) this.networkCatch.set(DEVICE_KEY, 62, { UnsignedInteger: { _value: String(maxApdu) } });
        const bits = Array.from({ length: 40 }, (_, bit) => Number(services?.includes(bit)));
        if (services) this.networkCatch.set(DEVICE_KEY, 97, { BitString: { _text: `b${bits.join('')}` } });
        return this;
    }

    /** The service choice of each confirmed request that went to a device of the local network. */
    get choices(): number[] {
        const CHOICE_OFFSET = 9;
        return this.link.sent.map(({ octets }) => octets[CHOICE_OFFSET]!);
    }

    /** What an independent decoder makes of all that went out. */
    judged() {
        return tsharkDecode(this.link.sent.map(({ octets }) => ({ networkType: 0, octets })));
    }
}
