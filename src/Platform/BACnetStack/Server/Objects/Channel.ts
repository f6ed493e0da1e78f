/*
 * Holds Channel objects, which pass a written value on to a list of references. A write of the
 * present value reaches command, which checks the datatype, fills or relinquishes the Channel's
 * own slot through the callbacks, and then writes the same encoded value at the same priority to
 * the references, keeping the outcome as the write status. A read goes back to the slots and takes
 * no notice of that outcome. Until AddChannelObject has set a datatype, the value reads NULL and
 * any value but NULL is refused.
 */
import { decodeApplicationValue } from '../../Codec/ApplicationValue';
import { enumerated, unsigned } from '../../Codec/Primitives';
import { deviceObjectPropertyReference } from '../../Types/Common';
import type { HeldWrite } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import type { DatatypeName } from '../Properties/Datatypes';
import { asValue } from '../Properties/GivenValues';
import { fixed, otherwise } from '../Properties/Held';
import { heldType, value, values, type At, type Building } from '../Properties/HeldType';
import { PRIORITIES } from '../Properties/Reading';
import { referenceOf, writeReference, type Reference, type ReferenceArguments } from '../Properties/References';
import { NULL } from './ScheduleValues';

/** BACnetWriteStatus. */
const writeStatuses = { idle: 0, inProgress: 1, successful: 2, failed: 3 } as const;

interface Channel {
    /** Of its values; undefined until it is set. */
    datatype: number | undefined;
    /**
     * Written in this order. A reference that is added twice stands twice and is written twice.
     */
    readonly references: Reference[];
    /**
     * Doubles as the guard against a command that comes back to this Channel while it is still
     * writing.
     */
    status: (typeof writeStatuses)[keyof typeof writeStatuses];
}

export const CHANNEL = 53;
const MOST_REFERENCES = 64;
/** The callbacks by which the datatypes of a Channel pass. */
const callbacksByDatatype: Readonly<Record<number, DatatypeName>> = {
    1: 'Bool',
    2: 'UnsignedInteger',
    4: 'Real',
    9: 'Enumerated',
};

/** From the slots, as of any commanded object; a Channel has no Relinquish_Default. */
function presentValue({ object, state, hosting }: At<Channel>): Uint8Array {
    const { callbacks, reader } = hosting;
    // No entry has the key -1, so a Channel without a datatype reads NULL.
    const datatype = callbacksByDatatype[state.datatype ?? -1];
    if (!datatype) return NULL;
    // The lowest number is the highest priority, so the first filled slot wins: with slots 8 and
    // 12 filled, 1 to 7 are passed over and 8 is read. Only an explicit false marks a slot as
    // filled; any other answer moves on to the next priority.
    for (let priority = 1; priority <= PRIORITIES; priority++) {
        if (callbacks.get('Bool', object, properties.priorityArray, priority) === false) {
            // A filled slot whose value can't be had ends the search with NULL, not with the value
            // of a lower priority.
            return reader.tableValue(object, properties.priorityArray, datatype, priority) ?? NULL;
        }
    }
    return NULL;
}

/** The system keeps the value; what the Channel names takes it at the same priority (clause 12.53). */
function command({ object, state, hosting }: At<Channel>, { property, value, priority }: HeldWrite): void {
    const given = asValue(() => decodeApplicationValue(value));
    const datatype = callbacksByDatatype[given.datatype];
    const isNull = given.value === null;
    // NULL passes whatever the datatype, because it relinquishes. Anything else must have exactly
    // the Channel's datatype: with 4, a value of datatype 2 is refused, not converted.
    if (!isNull && (!datatype || given.datatype !== state.datatype)) throw new Refusal(errorCodes.invalidDataType);
    // Channels can name each other.
    if (state.status === writeStatuses.inProgress) throw new Refusal(errorCodes.busy);
    // The Channel's own slot is set before the references are tried, and stays set when they fail.
    if (isNull) hosting.callbacks.relinquish(object, property, priority);
    else hosting.callbacks.setter(datatype!, given.value as never)(object, property, priority);

    // Must be set before the first reference is written: if A names B and B names A, the second
    // entry into A finds this status and is refused instead of going round without end.
    state.status = writeStatuses.inProgress;
    let isWritten = false;
    try {
        // All results are gathered before they are judged, so a false from one reference doesn't
        // keep the later ones from being written. One false makes the whole write failed; an empty
        // list counts as successful.
        const written = state.references.map(reference => writeReference(object.device, reference, value, priority, hosting));
        isWritten = !written.includes(false);
    } finally {
        // If a reference throws, isWritten is still false and the status ends as failed. Left at
        // inProgress, it would refuse each later command as busy.
        state.status = isWritten ? writeStatuses.successful : writeStatuses.failed;
        hosting.changes.changed(object, properties.writeStatus);
    }
}

export const channel = heldType<Channel>({
    type: CHANNEL,
    // A new array for each object; a shared one would mix the references of all Channels.
    begin: () => ({ datatype: undefined, references: [], status: writeStatuses.idle }),
    rows: {
        [properties.presentValue]: find => ({
            tableFirst: false,
            read: object => presentValue(find(object)),
            write: (object, write) => command(find(object), write),
        }),
        [properties.lastPriority]: () => otherwise(fixed(unsigned, PRIORITIES)),
        [properties.writeStatus]: value(enumerated, ({ state }) => state.status),
        [properties.listOfObjectPropertyReferences]: values(deviceObjectPropertyReference, ({ state }) => state.references),
        // 0 takes part in no group.
        [properties.channelNumber]: () => otherwise(fixed(unsigned, 0)),
        [properties.controlGroups]: () => otherwise(() => []),
    },
});

export function channelFunctions(building: Building) {
    return {
        AddChannelObject: (device: number, instance: number, datatype: number): boolean =>
            building.change(channel, device, instance, ({ state }) => {
                // Keeps state.datatype either undefined or a key of callbacksByDatatype, which
                // presentValue and command build on.
                if (!callbacksByDatatype[datatype]) return false;
                state.datatype = datatype;
                return true;
            }),

        /** Nothing comes of the reserved arguments: the references are on the same device and written without a delay. */
        AddObjectPropertyReferenceToChannel: (device: number, instance: number, ...given: ReferenceArguments): boolean =>
            building.change(channel, device, instance, ({ state: { references } }) => {
                const reference = referenceOf(given);
                // The 65th reference is refused, as is one that referenceOf can't make; the list
                // then stays as it was.
                if (!reference || references.length >= MOST_REFERENCES) return false;
                references.push(reference);
                return true;
            }),
    };
}
