/*
 * Keeps the notification classes of the hosted devices: three priorities, three acknowledgement
 * flags and a list of recipients, held as the state behind the object's properties. Recipients
 * come in through the recipient list property or through `AddRecipientToNotificationClass`, and
 * both ways pass `isDestination`, on which the code that distributes events relies.
 * `notificationClassOf` gives that code the state for a class number, and `savedDestination` turns
 * a recipient into plain values for storage.
 */
import { bitString, unsigned, type BACnetTime } from '../../Codec/Primitives';
import type { ValueOf } from '../../Codec/Type';
import { destination } from '../../Types/Schedules';
import type { Hosting } from '../Hosting';
import { DEVICE, findObject, isDeviceInstance, isWhole, type HostedDevice } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import { savedTime } from '../Properties/CalendarEntries';
import { elements } from '../Properties/ElementLists';
import { heldType, value, values, type Building } from '../Properties/HeldType';

export type Destination = ValueOf<typeof destination>;

/** To whom events go, and how urgent they are: by transition to-offnormal, to-fault, to-normal. */
export interface NotificationClass {
    priority: readonly number[];
    ackRequired: boolean[];
    readonly recipients: Destination[];
}

const NOTIFICATION_CLASS = 15;
const MOST_RECIPIENTS = 64;
/**
 * Priorities run from 0, the most urgent, up to this number, so it is both the upper bound and
 * what a class begins with.
 */
const LOWEST_PRIORITY = 255;
const HIGHEST_U32 = 2 ** 32 - 1;
const LONGEST_MAC = 7;
/**
 * One bit for each day, which makes 127 the highest mask that is accepted.
 */
const EVERY_DAY = 0b1111111;

/**
 * A function and not a constant, because recipients are pushed into the array: with a shared one,
 * a recipient of one class would turn up in all the others.
 */
const nobody = (): NotificationClass => ({
    priority: [LOWEST_PRIORITY, LOWEST_PRIORITY, LOWEST_PRIORITY],
    ackRequired: [false, false, false],
    recipients: [],
});

/**
 * Times have to be given in full, with each field in its range, since `Notifications` calculates
 * hundredths of a second from them. An hour of 24 fails.
 */
function isDestination({ validDays, fromTime, toTime, recipient, processIdentifier, transitions }: Destination): boolean {
    const areTimes = [fromTime, toTime].every(
        ({ hour, minute, second, hundredths }) =>
            isWhole(hour, 23) && isWhole(minute, 59) && isWhole(second, 59) && isWhole(hundredths, 99),
    );
    // A recipient named by identifier has to be a device, not some other object. For an address
    // the MAC may be empty, which stands for a broadcast on that network.
    const isNode =
        'device' in recipient
            ? recipient.device.type === DEVICE && isDeviceInstance(recipient.device.instance)
            : isWhole(recipient.address.networkNumber, 0xffff) && recipient.address.macAddress.length <= LONGEST_MAC;
    // The lengths matter because days and transitions are looked up by index later: in a shorter
    // list the missing ones would silently count as not wanted.
    return areTimes && isNode && validDays.length === 7 && transitions.length === 3 && isWhole(processIdentifier, HIGHEST_U32);
}

/**
 * Days become a string of digits with Monday first, so Monday to Friday is "1111100", and the MAC
 * bytes 0x0a, 0x1f become "0A1F". Either `deviceInstance` or `address` is there, never both, and
 * that tells the two kinds of recipient apart.
 */
function savedDestination({ validDays, fromTime, toTime, recipient, ...rest }: Destination) {
    return {
        validDays: validDays.map(Number).join(''),
        from: savedTime(fromTime),
        to: savedTime(toTime),
        processIdentifier: rest.processIdentifier,
        confirmed: rest.issueConfirmedNotifications,
        transitions: rest.transitions,
        ...('device' in recipient
            ? { deviceInstance: recipient.device.instance }
            : {
                  address: {
                      networkNumber: recipient.address.networkNumber,
                      macAddress: Buffer.from(recipient.address.macAddress).toString('hex').toUpperCase(),
                  },
              }),
    };
}

/** Clause 12.21. */
export const notificationClass = heldType<NotificationClass>({
    type: NOTIFICATION_CLASS,
    begin: nobody,
    rows: {
        [properties.notificationClass]: value(unsigned, ({ object }) => object.identifier.instance),
        [properties.priority]: values(unsigned, ({ state }) => state.priority),
        [properties.ackRequired]: value(bitString, ({ state }) => state.ackRequired),
        [properties.recipientList]: elements({
            type: destination,
            of: ({ recipients }) => recipients,
            most: MOST_RECIPIENTS,
            // The same test as for a recipient added by call, but here a failure is thrown as a
            // BACnet error instead of returned as false.
            check(element) {
                if (!isDestination(element)) throw new Refusal(errorCodes.valueOutOfRange);
            },
            saved: savedDestination,
        }),
    },
});

/** One that isn't there, or not yet, has nobody to tell. */
export function notificationClassOf(device: HostedDevice, instance: number, hosting: Hosting): NotificationClass {
    const object = findObject(device, { type: NOTIFICATION_CLASS, instance });
    // Callers needn't test for a missing class: they get a fresh one with no recipients and
    // priorities of 255.
    return object ? notificationClass.at(object, hosting).state : nobody();
}

type TimeArguments = [hour: number, minute: number, second: number, hundredths: number];
type Flags = [toOffnormal: boolean, toFault: boolean, toNormal: boolean];

/**
 * Checks nothing itself: it needs four numbers, and `isDestination` looks at their ranges
 * afterwards.
 */
function timeOf([hour, minute, second, hundredths]: number[]): BACnetTime {
    return { hour: hour!, minute: minute!, second: second!, hundredths: hundredths! };
}

export function notificationClassFunctions(building: Building) {
    return {
        AddNotificationClassObject(
            device: number,
            instance: number,
            toOffnormal: number,
            toFault: number,
            toNormal: number,
            ...ackRequired: Flags
        ): boolean {
            const priority = [toOffnormal, toFault, toNormal];
            // Tested before the object is created, so a wrong priority leaves no half-made class
            // behind.
            if (!priority.every(each => isWhole(each, LOWEST_PRIORITY))) return false;
            return building.create(notificationClass, device, instance, ({ state }) => {
                Object.assign(state, { priority, ackRequired: ackRequired.map(Boolean) });
            });
        },

        /** The recipient is a device or an address: each has its flag and its values, which are empty for the other. */
        AddRecipientToNotificationClass(
            device: number,
            instance: number,
            validDays: number,
            ...rest: [
                ...from: TimeArguments,
                ...to: TimeArguments,
                processIdentifier: number,
                isConfirmed: boolean,
                ...transitions: Flags,
                isDevice: boolean,
                recipientDevice: number,
                isAddress: boolean,
                network: number,
                mac: Uint8Array,
                macLength: number,
            ]
        ): boolean {
            // Positions in `rest`: 0 to 3 are the start time, 4 to 7 the end time, 8 the process
            // identifier, 9 the confirmed flag, 10 to 12 the transitions and 13 to 18 the
            // recipient. A change to the tuple above has to move these slices along.
            const times = rest.slice(0, 8) as number[];
            const [processIdentifier, issueConfirmedNotifications] = rest.slice(8, 10) as [number, boolean];
            const [isDevice, recipientDevice, isAddress, networkNumber, mac, macLength] = rest.slice(13) as [
                ...[boolean, number, boolean, number, Uint8Array, number],
            ];
            // Exactly one of the two kinds must be flagged: both or neither is refused. The mask
            // is tested here because the shifts below would drop higher bits unnoticed, and 128
            // would pass as no day at all.
            if (!isWhole(validDays, EVERY_DAY) || Boolean(isDevice) === Boolean(isAddress)) return false;
            // The length counts only for an address; for a device the MAC is ignored.
            if (isAddress && mac.length !== macLength) return false;
            // Bit 0 is Monday: a mask of 31 sets the first five days. The MAC is copied, so the
            // caller may reuse its buffer afterwards.
            const recipient: Destination = {
                validDays: Array.from({ length: 7 }, (_, day) => ((validDays >> day) & 1) === 1),
                fromTime: timeOf(times.slice(0, 4)),
                toTime: timeOf(times.slice(4)),
                recipient: isDevice
                    ? { device: { type: DEVICE, instance: recipientDevice } }
                    : { address: { networkNumber, macAddress: Uint8Array.from(mac) } },
                processIdentifier,
                issueConfirmedNotifications: Boolean(issueConfirmedNotifications),
                transitions: rest.slice(10, 13).map(Boolean),
            };
            return building.change(notificationClass, device, instance, ({ state: { recipients } }) => {
                // With 63 recipients one more fits, with 64 the call returns false. Duplicates
                // aren't looked for: a recipient added twice is in the list twice.
                if (!isDestination(recipient) || recipients.length >= MOST_RECIPIENTS) return false;
                recipients.push(recipient);
                return true;
            });
        },
    };
}
