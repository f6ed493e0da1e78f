/*
 * Composes the types that particular object types hold in their properties, from simple records to
 * subscriptions. Nearly all are declarations put together from codec parts. Channel values and
 * priority arrays go further: they take over how an existing type reads and writes and replace its
 * show, which fills a node of the tree. For a priority array, show walks the reader slot by slot
 * and hands each new node to showSlot, which notes the priority and then lets the slot's type show
 * the value.
 */
import { choice, inline, listOf, named, optional, sequence, shownAs } from '../Codec/Constructed';
import {
    bitString,
    boolean,
    characterString,
    enumeration,
    nothing,
    objectIdentifier,
    real,
    signed,
    unsigned,
} from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import type { TreeReader } from '../Codec/TreeReader';
import type { TreeNode, Type } from '../Codec/Type';
import {
    address,
    colorCommand,
    dateTime,
    error,
    lightingCommand,
    objectPropertyReference,
    recipient,
    recipientProcess,
    xyColor,
} from './Common';
import { covSubscriptionSpecification } from './Properties';
import { subjectIndex, subjectObject, subjectProperty } from './Subject';
import { anyValue, likePresentValue, oneValue, propertyValue, showOne, valueOrDateTime } from './Values';

// What single object types hold in their properties.

export const accumulatorRecord = named(
    'AccumulatorRecord',
    sequence({
        timestamp: tagged(0, dateTime),
        presentValue: tagged(1, unsigned),
        accumulatedValue: tagged(2, unsigned),
        accumulatorStatus: tagged(3, enumeration()),
    }),
);
export const prescale = named('Prescale', sequence({ multiplier: tagged(0, unsigned), moduloDivide: tagged(1, unsigned) }));
/**
 * The tag alone tells the scale's kind: 0 is a Real, 1 a signed integer.
 */
export const scale = named('Scale', choice({ floatScale: tagged(0, real), integerScale: tagged(1, signed) }));
/**
 * Percent and level are both unsigned, so nothing but the tag, 0 or 1, tells them apart.
 */
export const shedLevel = named(
    'ShedLevel',
    choice({ percent: tagged(0, unsigned), level: tagged(1, unsigned), amount: tagged(2, real) }),
);
/**
 * These members have no context tags. Limit and deadband are both Real, so their order around the
 * bit string is what distinguishes them.
 */
export const stageLimitValue = named('StageLimitValue', sequence({ limit: real, values: bitString, deadband: real }));
/**
 * Without context tags, the datatype decides: a Real is an increment, a Null selects the default.
 */
export const clientCov = named('BACnetCov', choice({ realIncrement: real, defaultIncrement: nothing }));

/**
 * The whole list stands under tag 0, and every command in it starts again at tag 0 with its
 * optional device. The object comes before the property, and the property before its index and
 * value.
 */
export const actionList = named(
    'ActionList',
    sequence({
        action: tagged(
            0,
            listOf(
                named(
                    'ActionCommand',
                    sequence({
                        deviceIdentifier: optional(tagged(0, objectIdentifier)),
                        objectIdentifier: tagged(1, subjectObject),
                        propertyIdentifier: tagged(2, subjectProperty),
                        propertyArrayIndex: optional(tagged(3, subjectIndex)),
                        propertyValue: tagged(4, propertyValue),
                        priority: optional(tagged(5, unsigned)),
                        postDelay: optional(tagged(6, unsigned)),
                        quitOnFailure: tagged(7, boolean),
                        writeSuccessful: tagged(8, boolean),
                    }),
                ),
                { uncounted: true },
            ),
        ),
    }),
);

/**
 * The choice at the end continues the sequence's numbers: tag 4 brings the value, tag 5 an error,
 * and one of them has to follow.
 */
export const propertyAccessResult = named(
    'PropertyAccessResult',
    sequence({
        objectIdentifier: tagged(0, subjectObject),
        propertyIdentifier: tagged(1, subjectProperty),
        propertyArrayIndex: optional(tagged(2, subjectIndex)),
        deviceIdentifier: optional(tagged(3, objectIdentifier)),
        accessResult: inline(choice({ propertyValue: tagged(4, propertyValue), propertyAccessError: tagged(5, error) })),
    }),
);

/**
 * The name has context tag 0; the value after it has no tag from here and may be missing.
 */
export const nameValue = named('NameValue', sequence({ name: tagged(0, characterString), value: optional(valueOrDateTime) }));
export const nameValueCollection = named(
    'NameValueCollection',
    sequence({ members: tagged(0, listOf(nameValue, { uncounted: true })) }),
);

/**
 * Kept as an object of its own because two places need it: the type that reads the value, and the
 * show of channelPresentValue.
 */
const channelConstructed = {
    LightingCommand: tagged(0, lightingCommand),
    xyColor: tagged(1, xyColor),
    ColorCommand: tagged(2, colorCommand),
};
const channelValue = oneValue(channelConstructed);
/** As a property's value, a channel's value stands without the name of its datatype. */
export const channelPresentValue = named('ChannelValue', {
    ...channelValue,
    // Has to come after the spread, or the show of channelValue would win. The callback ignores
    // the datatype's name and puts whatever was read under Value; groupChannelValue keeps the
    // original show.
    show: (reader: TreeReader, node: TreeNode) => showOne(reader, channelConstructed, (_name, value) => (node.Value = value)),
});

/**
 * The value has no tag of its own at this level. It follows tag 0, or tag 1 if an overriding
 * priority is given.
 */
export const groupChannelValue = named(
    'GroupChannelValue',
    sequence({ channel: tagged(0, unsigned), overridingPriority: optional(tagged(1, unsigned)), value: channelValue }),
);

/**
 * Shared by a slot read alone and by the slots of a whole array, so that both show a value in the
 * same way.
 */
const slotValue = likePresentValue(oneValue({ ConstructedValue: tagged(0, anyValue), DateTime: tagged(1, dateTime) }));
const SLOTS = 16;
/**
 * Writes the priority into the node as text, then adds the slot's value to the same node.
 */
function showSlot(reader: TreeReader, node: TreeNode, priority: number | undefined): void {
    node._priority = String(priority);
    slotValue.show(reader, node);
}

/** One slot, read alone: its place is the array index. */
export const priorityValue = named('PriorityValue', {
    ...slotValue,
    // Replaces the show from the spread above. Reading element 8 gives a node with _priority "8".
    show: (reader: TreeReader, node: TreeNode) => showSlot(reader, node, reader.arrayIndex),
});
/**
 * Reading and writing come from listOf; the show below replaces the list's own, because a slot's
 * number follows from its place and has to be counted along.
 */
export const priorityArray = named('PriorityArray', {
    ...listOf(priorityValue, { alwaysArray: true, uncounted: true }),
    // Stops at the end of the input or after 16 slots, whichever comes first. What follows a
    // sixteenth slot stays unread here, for the caller to deal with.
    show(reader: TreeReader, node: TreeNode) {
        const slots: TreeNode[] = [];
        // With more than 16 it is no Priority_Array.
        while (!reader.ended && slots.length < SLOTS) {
            // A fresh node for every slot, since showSlot writes into the node it is given.
            const slot: TreeNode = {};
            // Counted before the push: with no slots yet the priority is 1, with 15 it is 16.
            showSlot(reader, slot, slots.length + 1);
            slots.push(slot);
        }
        // Empty input leaves the node without a PriorityValue member instead of with an empty
        // array.
        if (slots.length > 0) node.PriorityValue = slots;
    },
});

/**
 * Tag 0 stands for no value at all; its content is a Null.
 */
export const timerStateChangeValue = named(
    'TimerStateChangeValue',
    oneValue({
        NoValue: tagged(0, nothing),
        ConstructedValue: tagged(1, anyValue),
        DateTime: tagged(2, dateTime),
        LightingCommand: tagged(3, lightingCommand),
    }),
);

/**
 * Told apart by datatype: Null selects nothing, an object identifier one object, an enumerated
 * value a type of object.
 */
export const objectSelector = named(
    'ObjectSelector',
    choice({ none: nothing, object: objectIdentifier, objectType: enumeration('BACnetObjectType') }),
);
export const processIdSelection = named('ProcessIdSelection', choice({ processIdentifier: unsigned, nullValue: nothing }));

/** BACnetOptional…: a value or Null. */
const orNull = <T>(name: string, member: string, type: Type<T>) =>
    named(`Optional${name}`, choice({ null: nothing, value: shownAs(member, type) }));
/**
 * The keys are the names of the datatypes, because the table in PropertyTypes spreads this object
 * into its own rows. For the priority filter, the name of the type and the member under which its
 * value is shown differ.
 */
export const optionals = {
    BACnetOptionalBinaryPV: orNull('BinaryPV', 'BinaryPV', enumeration('BACnetBinaryPV')),
    BACnetOptionalCharacterString: orNull('CharacterString', 'CharacterString', characterString),
    BACnetOptionalPriorityFilter: orNull('PriorityFilter', 'BitString', bitString),
    BACnetOptionalREAL: orNull('Real', 'Real', real),
    BACnetOptionalUnsigned: orNull('Unsigned', 'Unsigned', unsigned),
};

/**
 * No context tags here: the identifier comes first and the address follows.
 */
export const addressBinding = named('AddressBinding', sequence({ deviceIdentifier: objectIdentifier, deviceAddress: address }));
export const vtSession = named(
    'VtSession',
    sequence({ localVtSessionId: unsigned, remoteVtSessionId: unsigned, remoteVtAddress: address }),
);

/**
 * The recipient is a plain one and the process identifier has a tag of its own; the two COV
 * subscriptions below have both in one recipientProcess.
 */
export const eventNotificationSubscription = named(
    'EventNotificationSubscription',
    sequence({
        recipient: tagged(0, recipient),
        processIdentifier: tagged(1, unsigned),
        issueConfirmedNotifications: tagged(2, boolean),
        timeRemaining: tagged(3, unsigned),
    }),
);
/**
 * The increment may be missing, the remaining time may not.
 */
export const covSubscription = named(
    'CovSubscription',
    sequence({
        recipient: tagged(0, recipientProcess),
        monitoredPropertyReference: tagged(1, objectPropertyReference),
        issueConfirmedNotifications: tagged(2, boolean),
        timeRemaining: tagged(3, unsigned),
        covIncrement: optional(tagged(4, real)),
    }),
);
/**
 * Covers many properties with one subscription: the recipient and the times are given once, and
 * the list under tag 4 names objects with their properties.
 */
export const covMultipleSubscription = named(
    'CovMultipleSubscription',
    sequence({
        recipient: tagged(0, recipientProcess),
        issueConfirmedNotifications: tagged(1, boolean),
        timeRemaining: tagged(2, unsigned),
        maxNotificationDelay: tagged(3, unsigned),
        listOfCovSubscriptionSpecifications: tagged(4, listOf(covSubscriptionSpecification)),
    }),
);
