/*
 * Carries out the requests that manage a device as a whole: silencing it, restarting it, backup
 * steps, setting its clock and passing on text messages. Decisions belong to the system, which is
 * asked through callbacks; the device's state changes only after it has agreed. Callbacks report
 * their reasons by writing into small buffers handed to them, which are read back after the call.
 * Confirmed services turn a refusal into an error reply, while the unconfirmed text message drops
 * it.
 */
import { textOf } from '../../Codec/CharacterSets';
import type { CharacterString } from '../../Codec/Primitives';
import type { ValueOf } from '../../Codec/Type';
import { confirmedServices, unconfirmedServices } from '../../Messages/Services';
import type { Hosting } from '../Hosting';
import { enableCommunication, type Communication } from '../Model/Device';
import { errorCodes, notSupported, Refusal } from '../Model/Refusal';
import { isBackupStep, requireBackupStep, runBackupStep } from '../Objects/BackupAndRestore';
import type { CallbackName } from '../Properties/Callbacks';
import { localTime, secondsOf, type DateTime } from '../Properties/LocalTime';
import { confirmed, unconfirmed, type Call, type ConfirmedService, type UnconfirmedService } from './Service';

const { deviceCommunicationControl, reinitializeDevice, confirmedTextMessage } = confirmedServices;
const { timeSynchronization, utcTimeSynchronization, unconfirmedTextMessage } = unconfirmedServices;

/** By the request's enable-disable parameter. */
const communications: readonly Communication[] = ['enabled', 'disabled', 'initiationDisabled'];

/**
 * States from this number on are refused before the system hears of them.
 */
const REINITIALIZED_STATES = 8;
/**
 * States 0 and 1 are the cold and the warm start.
 */
const isRestart = (state: number) => state <= 1;

/**
 * An absent password becomes a buffer of no octets, so the callback always gets a buffer.
 */
function passwordOctets(password: CharacterString | undefined): Buffer {
    return Buffer.from(password ? textOf(password) : '');
}

/** The system checks the password and decides. */
function requireConsent({ callbacks }: Hosting, name: CallbackName, values: unknown[]): void {
    if (!callbacks.has(name)) throw notSupported();
    // The callback writes its error code here as a little-endian number. The buffer starts zeroed,
    // so a callback that refuses without writing gives code 0 and not leftover memory.
    const code = Buffer.alloc(4);
    if (callbacks.call(name, ...values, code) !== true) throw new Refusal(code.readUInt32LE(0));
}

export const managementServices: ConfirmedService[] = [
    confirmed(deviceCommunicationControl, 17, ({ timeDuration, enableDisable, password }, { device }, hosting) => {
        // A number outside the table gives undefined and is refused before the password is looked
        // at.
        const communication = communications[enableDisable];
        if (!communication) throw new Refusal(errorCodes.parameterOutOfRange);
        const isTimed = timeDuration !== undefined;
        // The flag goes along with the duration because a missing duration is passed as 0, which
        // alone couldn't be told from a given 0.
        requireConsent(hosting, 'DeviceCommunicationControl', [
            device.instance,
            enableDisable,
            passwordOctets(password),
            isTimed,
            timeDuration ?? 0,
        ]);
        // Done for all three requests, so a new silence starts from the enabled state and not on
        // top of an earlier one.
        enableCommunication(device);
        if (communication === 'enabled') return;
        device.communication = communication;
        // The duration is in minutes, so 5 becomes 300 seconds. Without one no timer is set, and
        // the silence lasts until a later request or a restart lifts it.
        if (isTimed) device.keepSilence = hosting.due.in(timeDuration * 60, () => enableCommunication(device));
    }),

    confirmed(reinitializeDevice, 20, ({ reinitializedStateOfDevice: state, password }, { device }, hosting) => {
        if (state >= REINITIALIZED_STATES) throw new Refusal(errorCodes.parameterOutOfRange);
        // Tested before consent, so the system isn't asked to approve a step that the device can't
        // take now. The step itself runs last, after consent.
        if (isBackupStep(state)) requireBackupStep(device, state);
        requireConsent(hosting, 'ReinitializeDevice', [device.instance, state, passwordOctets(password)]);
        // A device that was silenced speaks again once it has started (clause 16.1).
        if (isRestart(state)) enableCommunication(device);
        if (isBackupStep(state)) runBackupStep(device, state, hosting);
    }),

    confirmed(confirmedTextMessage, 19, (message, call, hosting) => {
        const refusal = tellTextMessage(message, call, hosting);
        if (refusal) throw refusal;
    }),
];

export const unconfirmedManagementServices: UnconfirmedService[] = [
    unconfirmed(timeSynchronization, 32, ({ dateTime }, call, hosting) => setTime(dateTime, call, hosting)),

    unconfirmed(utcTimeSynchronization, 36, ({ dateTime }, call, hosting) => {
        // A date and time that can't be turned into seconds is dropped without a word, as the
        // service has no reply.
        const seconds = secondsOf(dateTime);
        if (seconds !== undefined) setTime(localTime(hosting.callbacks, call.device, seconds), call, hosting);
    }),

    unconfirmed(unconfirmedTextMessage, 31, (message, call, hosting) => {
        tellTextMessage(message, call, hosting);
    }),
];

/**
 * Both time services end here, so the callback gets local time in either case. Its result isn't
 * looked at.
 */
function setTime({ date, time }: DateTime, { device }: Call, { callbacks }: Hosting): void {
    const { year, month, day, weekday } = date;
    const { hour, minute, second, hundredths } = time;
    callbacks.call('SetSystemTime', device.instance, year, month, day, weekday, hour, minute, second, hundredths);
}

function tellTextMessage(
    { textMessageSourceDevice, messageClass, messagePriority, message }: ValueOf<typeof confirmedTextMessage.request>,
    { from }: Call,
    { callbacks }: Hosting,
): Refusal | undefined {
    // Returned and not thrown, which lets each of the two callers decide what becomes of it.
    if (!callbacks.has('TextMessage')) return notSupported();
    // A class is a number or a text; the form not used is passed as 0 or as no octets. The flag
    // before them in the call tells a numeric class 0 from no class at all.
    const classNumber = messageClass && 'numeric' in messageClass ? messageClass.numeric : 0;
    const classText = Buffer.from(messageClass && 'character' in messageClass ? textOf(messageClass.character) : '');
    // Converted before its length is taken, because the callback needs octets: 'é' is one
    // character but two octets in UTF-8.
    const text = Buffer.from(textOf(message));
    const [errorClass, errorCode] = [Buffer.alloc(2), Buffer.alloc(2)];
    const isTaken = callbacks.call(
        'TextMessage',
        textMessageSourceDevice.instance,
        messageClass !== undefined,
        classNumber,
        classText,
        classText.length,
        messagePriority,
        text,
        text.length,
        Buffer.from(from.connection),
        from.connection.length,
        from.port,
        from.network,
        Buffer.from(from.address),
        from.address.length,
        errorClass,
        errorCode,
    );
    if (isTaken === true) return undefined;
    const code = errorCode.readUInt16LE(0);
    // With the general code the class is left undefined, and what the callback wrote there isn't
    // read.
    return new Refusal(code, code === errorCodes.other ? undefined : errorClass.readUInt16LE(0));
}
