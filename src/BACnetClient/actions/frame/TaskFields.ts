import { BOUNDS, FindInvalidNumericParameter, IsFlagSet, IsPresent, ToBooleanParameter } from '../../../Common/taskParameters';
import { ParseHexBuffer, ParseTextBuffer } from '../../../Common/taskParameters';
import type { Bounds, NumericRule } from '../../../Common/taskParameters';
import type { ListResult } from '../../encoding/listParameters';
import { Refuse } from './Refusal';

/** The parameters of one task, each read through its guard. The first that fails refuses the task. */
export class TaskFields {
    constructor(
        private readonly actionName: string,
        /** As the task has them. */
        readonly given: Readonly<Record<string, unknown>>,
    ) {}

    invalid(what: string): never {
        return Refuse(`Invalid ${this.actionName} parameter: ${what}.`);
    }

    /** Refuses when one of them is absent or null. */
    require(fields: readonly string[], reason: string): void {
        if (fields.some(field => this.given[field] == null)) Refuse(reason);
    }

    /** For the actions that miss their key before they look at anything else. */
    requireKey(reason = 'Missing required parameter: networkKey.'): void {
        this.require(['networkKey'], reason);
    }

    /** An optional one is 0 when it is absent. */
    number(field: string, rule: NumericRule): number {
        const fault = FindInvalidNumericParameter(this.given, [{ field, ...rule }]);
        return fault === null ? Number(this.given[field] ?? 0) : this.invalid(fault);
    }

    optional(field: string, rule: NumericRule): number | undefined {
        return IsPresent(this.given[field]) ? this.number(field, rule) : undefined;
    }

    /** The field is not looked at while its flag is clear. */
    numberIf(flag: string, field: string, rule: NumericRule): number | undefined {
        return this.flag(flag) ? this.number(field, rule) : undefined;
    }

    object(typeField = 'objectType', instanceField = 'objectInstance'): [type: number, instance: number] {
        return [this.number(typeField, BOUNDS.objectType), this.number(instanceField, BOUNDS.instance)];
    }

    /** Set for true, 1 and their texts. */
    flag(field: string): boolean {
        return ToBooleanParameter(this.given[field]);
    }

    /** Set for anything but what is empty, false or 0. */
    isSet(field: string): boolean {
        return IsFlagSet(this.given[field]);
    }

    /** As UTF-8; the bounds count octets. */
    text(field: string, { min, max }: Bounds): Uint8Array {
        const octets = ParseTextBuffer(this.given[field], max);
        if (octets && octets.length >= min) return octets;
        return this.invalid(`${field} must be text of ${min > 0 ? `${min} to` : 'at most'} ${max} bytes`);
    }

    hex(field: string, { min, max }: Bounds): Uint8Array {
        const octets = ParseHexBuffer(this.given[field], max);
        if (octets && octets.length >= min) return octets;
        return this.invalid(`${field} must be ${min > 0 ? `${min} to` : 'up to'} ${max} bytes of hex`);
    }

    /** `words` name the list in a refusal: "Invalid SendWriteGroup change list: …". */
    list<Fields>(field: string, words: string, read: (value: unknown) => ListResult<Fields>): Fields {
        const result = read(this.given[field]);
        return result.ok ? result : Refuse(`Invalid ${this.actionName} ${words}: ${result.reason}`);
    }
}

/** Octets as most sends take them. */
export const Counted = (octets: Uint8Array) => [octets, octets.length] as const;
