import { BOUNDS, FindInvalidNumericParameter, IsFlagSet, IsPresent, ToBooleanParameter } from '../../../Common/taskParameters';
import { IsIntegerInRange, ParseHexBuffer, ParseTextBuffer, ToBufferParameter } from '../../../Common/taskParameters';
import type { Bounds, NumericRule } from '../../../Common/taskParameters';
import type { ListResult } from '../../encoding/listParameters';
import { Refuse } from './Refusal';

type NumberField = readonly [field: string, rule: NumericRule];
type NumbersFor<Fields extends readonly unknown[]> = { -readonly [At in keyof Fields]: number };

/** The refusal for a missing key in the actions that name the `properties` along with it. */
export const MISSING_KEY_OR_PROPERTIES = 'Missing required parameters: networkKey or properties.';

/** The parameters of one task, each read through its guard. The first that fails refuses the task. */
export class TaskFields {
    constructor(
        readonly actionName: string,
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

    /** As `number`, for the local actions, whose refusal names no field. */
    setting(field: string, { min, max }: Bounds): number {
        const value = this.given[field];
        return IsIntegerInRange(value, min, max) ? Number(value) : Refuse(`Invalid ${this.actionName} parameters.`);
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

    /** An optional part as the stack takes it: its flag, then its numbers. While the flag is clear they are 0, and not looked at. */
    part<const Fields extends readonly NumberField[]>(flag: string, ...fields: Fields): [isUsed: boolean, ...NumbersFor<Fields>] {
        const numbers = fields.map(([field, rule]) => this.numberIf(flag, field, rule) ?? 0);
        return [this.flag(flag), ...(numbers as NumbersFor<Fields>)];
    }

    objectPart(flag: string, typeField = 'objectType', instanceField = 'objectInstance') {
        return this.part(flag, [typeField, BOUNDS.objectType], [instanceField, BOUNDS.instance]);
    }

    /** Fields of one octet each, as dates and times have them. */
    octetNumbers<const Names extends readonly string[]>(names: Names, prefix = ''): NumbersFor<Names> {
        return names.map(name => this.number(prefix + name, BOUNDS.uint8)) as NumbersFor<Names>;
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

    /** Octets that go out unseen. None when the field is absent, unless it is required. */
    data(field: string, maxBytes: number, absent: 'empty' | 'refused' = 'empty'): Uint8Array {
        const octets = ParseHexBuffer(this.given[field] ?? (absent === 'empty' ? '' : undefined), maxBytes);
        return octets ?? this.invalid(`${field} must be whole bytes of hex, at most ${maxBytes} bytes`);
    }

    /** Text or octets of any length, none when absent. The refusal doesn't quote it: it may be a password. */
    buffer(field: string, words: string): Uint8Array {
        return ToBufferParameter(this.given[field]) ?? Refuse(`Invalid ${this.actionName} ${words}.`);
    }

    /** `words` name the list in a refusal: "Invalid SendWriteGroup change list: …". */
    list<Fields>(field: string, words: string, read: (value: unknown) => ListResult<Fields>): Fields {
        const result = read(this.given[field]);
        return result.ok ? result : Refuse(`Invalid ${this.actionName} ${words}: ${result.reason}`);
    }
}

/** Octets as most sends take them. */
export const Counted = (octets: Uint8Array) => [octets, octets.length] as const;
