import { loggerObj } from '../../../../Common/Host/Logger';
import type { BACnetStack } from '../../../contracts';

export const log = loggerObj.child({ label: 'StackObjects' });

type StackFunctions = {
    [K in keyof BACnetStack]: BACnetStack[K] extends (...values: never[]) => unknown ? K : never;
}[keyof BACnetStack];

/** One object on its way into the stack. What is refused is noted, and the rest is built all the same. */
export class StackBuilder {
    /** The calls that failed, in their order. */
    readonly problems: string[] = [];

    constructor(
        private readonly stack: BACnetStack,
        readonly device: number,
        readonly type: number,
        readonly instance: number,
    ) {}

    call<K extends StackFunctions>(name: K, ...values: Parameters<BACnetStack[K]>): ReturnType<BACnetStack[K]> {
        const run = this.stack[name] as (...values: Parameters<BACnetStack[K]>) => ReturnType<BACnetStack[K]>;
        const answer: unknown = run(...values);
        const hasFailed = typeof answer === 'object' && answer !== null ? 'success' in answer && !answer.success : !answer;
        if (hasFailed) this.problems.push(name);
        return answer as ReturnType<BACnetStack[K]>;
    }

    addObject(): void {
        this.call('AddObject', this.device, this.type, this.instance);
    }

    letPeersWrite(property: number): void {
        this.call('SetPropertyWritable', this.device, this.type, this.instance, property, true);
    }

    /** One line for the whole object, however much of it is refused. */
    finish(objectType: string): string[] {
        const names = [...new Set(this.problems)].join(', ');
        if (names) log.warn(`${objectType} ${this.instance} on device ${this.device}: ${names} failed.`);
        return this.problems;
    }
}
