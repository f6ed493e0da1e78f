/*
 * Writes one or more properties of a device, as one WritePropertyMultiple or as a series of
 * WriteProperty requests. Each given element is turned into numbers and a text value, labelled for
 * messages and checked in full before anything is sent. The mode, the number of elements and the
 * services that the device has listed then decide between one batch and separate requests. Both
 * ways go through one function that sends, counts and keeps the task cut down to the elements it
 * carries.
 */
import { BOUNDS, FindInvalidNumericParameter, IsDecimalNumber, IsFlagSet, QuotedValue } from '../../../Common/taskParameters';
import type { PropertyElement, SendOutcome, TaskMeta, ServiceMode } from '../../../Common/Tasks';
import { enumerationName } from '../../../Enumerations/Lookup';
import { encodeWritePropertyArrays, rehearse, WRITABLE_TAG_MAX } from '../../../Platform/BACnetStack';
import type { PackedList, Sends, WritePropertyElement } from '../../../Platform/BACnetStack';
import {
    BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED,
    GetWritePropertyMultipleSupport,
} from '../../discovery/DiscoveryCapabilities';
import { BACNET_DATATYPE, EncodePrimitiveValueBinary } from '../../encoding/primitiveValueBinary';
import type { ActionRun, StackTarget } from '../frame';
import { Addressed, Counted, DefineAction, KnownDeviceProperty, OversizedRequestReason } from '../frame';
import { Refuse, RefuseIf, RefuseUntaken, SendConfirmed, TargetOf } from '../frame';
import { validatePriority, validatePropertyArrayIndex, validatePropertyIdentity } from '../frame';
import { CountSent, GivenElements, NO_ARRAY_INDEX, TaskFor } from './elements';
import { SERVICE_TYPE_WRITE_PROPERTY, SERVICE_TYPE_WRITE_PROPERTY_MULTIPLE, ServiceModeOf } from './serviceMode';
import { StringValueTooLongReason, WritePropertyMultipleRequestBytes, WritePropertyRequestBytes } from './writeRequestSize';
import { NormalizeWriteValue } from './writeValueText';

/**
 * Marks an element that carries no priority; the priorities of BACnet run from 1 to 16.
 */
const NO_PRIORITY = 0;

/**
 * Both forms are kept: the checks need the flags and the type of the value as given, the sender's
 * task is cut from the given form, and only the element goes to the stack.
 */
interface Write {
    given: PropertyElement;
    element: WritePropertyElement & { value: string };
    /** Names the element to the user. */
    label: string;
}

/**
 * The write actions for packed elements use it as well.
 */
export function SendPackedWrite(
    stack: Sends,
    invokeId: Uint8Array,
    serviceType: number,
    to: StackTarget,
    list: PackedList,
): boolean {
    return stack.SendWriteProperty(invokeId, serviceType, ...Addressed(to), list.count, ...Counted(list.buffer));
}

/** Stricter than for a read: "12abc" must not write to object 12. */
const numberOf = (value: unknown) => (IsDecimalNumber(value) ? Number(value) : NaN);

/**
 * The offset counts from 0 and the label from 1, so the second of three reads "Write 2 of 3
 * (...)". Labels are made before any check, so a type or property without a known name is shown
 * quoted, as it was given.
 */
function labelOf({ objectType, objectInstance, propertyIdentifier }: PropertyElement, offset: number, count: number): string {
    const named = (table: string, value: unknown) => enumerationName(table, numberOf(value)) ?? QuotedValue(value);
    const property = `${named('BACnetObjectType', objectType)} ${QuotedValue(objectInstance)}, ${named('BACnetPropertyIdentifier', propertyIdentifier)}`;
    return count > 1 ? `Write ${offset + 1} of ${count} (${property})` : `Write to ${property}`;
}

/**
 * Doesn't judge the numbers: text that is no decimal number becomes NaN and is left to
 * numbersFault. An index or a priority whose flag is off is replaced by its marker, whatever the
 * field holds.
 */
function elementOf(given: PropertyElement): Write['element'] {
    // Either spelling is accepted, and dataType wins when both are there.
    const datatype = numberOf(given.dataType ?? given.datatype);
    return {
        objectType: numberOf(given.objectType),
        objectInstance: numberOf(given.objectInstance),
        propertyIdentifier: numberOf(given.propertyIdentifier),
        propertyArrayIndex: IsFlagSet(given.usePropertyArrayIndex) ? numberOf(given.propertyArrayIndex) : NO_ARRAY_INDEX,
        priority: IsFlagSet(given.usePriority) ? numberOf(given.priority) : NO_PRIORITY,
        datatype,
        value: NormalizeWriteValue(datatype, String(given.value ?? '')),
    };
}

function numbersFault({ given, element }: Write): string | null {
    // The data type is copied under the name dataType, which the range list below asks for. This
    // result is worked out first but used last, after the checks that give a fuller reason.
    const outOfRange = FindInvalidNumericParameter({ ...element, dataType: element.datatype }, [
        { field: 'objectType', ...BOUNDS.objectType },
        { field: 'objectInstance', ...BOUNDS.instance },
        { field: 'dataType', max: WRITABLE_TAG_MAX },
    ]);
    const fault =
        validatePropertyIdentity(element.objectType, element.objectInstance, element.propertyIdentifier) ??
        validatePropertyArrayIndex(IsFlagSet(given.usePropertyArrayIndex), element.propertyArrayIndex) ??
        validatePriority(IsFlagSet(given.usePriority), element.priority) ??
        (outOfRange && `${outOfRange} is out of range`);
    // Null passes through unchanged, which tells the caller that the numbers are fine.
    return fault && `${fault}.`;
}

/**
 * Looks for a missing value first, then for one that doesn't fit its type, and at last asks the
 * stack itself by a rehearsal. It counts on numbers that have already passed numbersFault.
 */
function valueFault({ given, element }: Write, to: StackTarget): string | null {
    const { datatype, value } = element;
    // A forgotten value must not blank a text.
    if (datatype !== BACNET_DATATYPE.NULL && !['string', 'number', 'boolean'].includes(typeof given.value))
        return 'It has no value.';
    // Encodes the value as it was given, not the normalized text, mostly to learn a reason that
    // can be shown. Except for a Real, a fault here doesn't refuse the write by itself.
    const typed = EncodePrimitiveValueBinary(datatype, given.value);
    const typedFault = typed.ok ? null : typed.reason;
    // The stack would round a Real that is too small to 0.
    if (datatype === BACNET_DATATYPE.REAL && typedFault) return typedFault;
    // Packs the element just as a single write would and tries it without sending; the one-byte
    // invoke id only fills the argument.
    const isTaken = rehearse(stack =>
        SendPackedWrite(stack, new Uint8Array(1), SERVICE_TYPE_WRITE_PROPERTY, to, encodeWritePropertyArrays([element])),
    );
    // What the stack takes is accepted even if the encoder above found a fault. When the stack
    // refuses, the encoder's reason is preferred to the general sentence.
    return isTaken ? null : (typedFault ?? `"${value}" can't be written as this data type.`);
}

function usesMultiple({ task, context }: ActionRun, mode: ServiceMode, count: number): boolean {
    // A mode that was asked for is obeyed whatever the count. In auto mode a lone element goes out
    // as a plain WriteProperty.
    if (mode !== 'auto' || count === 1) return mode === 'multiple';
    // A device that takes single writes may well reject the batch, so it must have listed the service.
    const services = KnownDeviceProperty(
        task.parameters.networkKey,
        BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED,
        context,
    );
    // Support that isn't known counts as none here, while a read would try the Multiple form.
    return GetWritePropertyMultipleSupport(services) === 'supported';
}

/** The record of a batch lists the elements in the order in which they travel: an Error names the first that failed. */
function sendRequest(
    run: ActionRun,
    to: StackTarget,
    serviceType: number,
    writes: readonly Write[],
    meta?: TaskMeta,
): SendOutcome | undefined {
    const { task, context } = run;
    // Undefined, not false, for a single write: the mark is set only on a batch.
    const writePropertyMultiple = serviceType === SERVICE_TYPE_WRITE_PROPERTY_MULTIPLE || undefined;
    const record = TaskFor(
        task,
        writes.map(write => write.given),
        { ...meta, writePropertyMultiple },
    );
    const list = encodeWritePropertyArrays(writes.map(write => write.element));
    // An undefined outcome is passed on, not refused here, because a series goes on after a
    // request that the stack didn't take. Only requests that went out are counted.
    const outcome = SendConfirmed(record, context, invokeId => SendPackedWrite(context.stack, invokeId, serviceType, to, list));
    if (outcome) CountSent(run, 'WriteProperty');
    return outcome;
}

function writeTogether(run: ActionRun, to: StackTarget, writes: readonly Write[]): SendOutcome {
    // Each element has passed the size check for a single write by now, but several that fit alone
    // can be too large together.
    const apduBytes = WritePropertyMultipleRequestBytes(writes.map(write => write.element));
    RefuseIf(OversizedRequestReason(run.task.parameters.networkKey, apduBytes, 'The WritePropertyMultiple request', run.context));
    return (
        sendRequest(run, to, SERVICE_TYPE_WRITE_PROPERTY_MULTIPLE, writes) ??
        RefuseUntaken('The WritePropertyMultiple did not go out: the stack refused it.')
    );
}

/** Whether the two may set the same value, whatever their priorities: a property that takes no commands ignores them. */
function overlap({ element: one }: Write, { element: other }: Write): boolean {
    // An element without an index covers the whole property, so it overlaps every index of it.
    // Indexes 3 and 4 of the same property don't overlap; index 3 and no index do.
    const indexes = [one.propertyArrayIndex, other.propertyArrayIndex];
    return (
        one.objectType === other.objectType &&
        one.objectInstance === other.objectInstance &&
        one.propertyIdentifier === other.propertyIdentifier &&
        (indexes[0] === indexes[1] || indexes.includes(NO_ARRAY_INDEX))
    );
}

/** All at once: what went back into the queue could be overtaken by a later write to the same property. */
function writeEach(run: ActionRun, to: StackTarget, writes: readonly Write[]): SendOutcome {
    // The map sends in the given order and doesn't stop at a refusal, so each outcome stands at
    // the position of its write.
    const outcomes = writes.map((write, at) => {
        // Its resend would undo that later one.
        const isOverwritten = writes.slice(at + 1).some(later => overlap(write, later));
        // If the first and the third of three writes set the same property, the first gets a
        // retryCount of 0 and the other two keep the task's own retry settings.
        return sendRequest(run, to, SERVICE_TYPE_WRITE_PROPERTY, [write], isOverwritten ? { retryCount: 0 } : undefined);
    });
    // The first request that went out answers for the whole task; its invoke id is the one
    // reported.
    const first = outcomes.find(Boolean) ?? RefuseUntaken('No WriteProperty went out: the stack refused every one.');
    // Outcomes and writes share their positions, so a gap in the outcomes points to the label of
    // the write that stayed behind.
    const unsent = writes.filter((_write, at) => !outcomes[at]).map(write => write.label);
    // A series that went out in part is still refused, and the message says so: with the second of
    // three left behind, the first and the third have already reached the stack and aren't taken
    // back.
    return unsent.length === 0 ? first : Refuse(`${unsent.join(', ')} did not go out; the others were sent.`);
}

/**
 * Builds both exports, which differ only in the mode that ServiceModeOf is given as its default.
 */
function writeAction(defaultMode: ServiceMode) {
    return DefineAction('WriteProperty', run => {
        const properties = GivenElements(run);
        const { networkKey, serviceMode } = run.task.parameters;
        const to = TargetOf(networkKey, run.context);
        const mode = ServiceModeOf(serviceMode, defaultMode);
        // Converting and labelling refuse nothing on purpose of their own, so the loop below can
        // name the element at fault by its label.
        const writes = properties.map((given, offset) => ({
            given,
            element: elementOf(given),
            label: labelOf(given, offset, properties.length),
        }));
        // Every element is checked before the first leaves: half a change can be worse than none.
        for (const write of writes) {
            const { element, label } = write;
            // The first reason found wins, and the order matters: the size and value checks work
            // with numbers that numbersFault has passed. Each element is measured as a single
            // write here even if a batch follows; the batch is measured again as a whole.
            const fault =
                numbersFault(write) ??
                StringValueTooLongReason(element.datatype, element.value) ??
                OversizedRequestReason(
                    networkKey,
                    WritePropertyRequestBytes(element),
                    'The WriteProperty request',
                    run.context,
                ) ??
                valueFault(write, to);
            // The label tells the user which element is at fault, as in "Write 2 of 3 (...): It
            // has no value."
            RefuseIf(fault, reason => `${label}: ${reason}`);
        }
        // Chosen only after all elements have passed, so neither way has to check the values
        // again.
        return usesMultiple(run, mode, writes.length) ? writeTogether(run, to, writes) : writeEach(run, to, writes);
    });
}

/**
 * Both actions carry the name WriteProperty; with 'auto' the number of elements and the device's
 * listed services decide.
 */
export const WriteProperty = writeAction('auto');
/**
 * Here a single element goes out as a WritePropertyMultiple too, because the count is looked at
 * only in auto mode.
 */
export const WritePropertyMultiple = writeAction('multiple');
