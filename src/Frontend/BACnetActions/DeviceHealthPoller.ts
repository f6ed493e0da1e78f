import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import { ObjectTypeDefinesProperty } from '../../Common/ObjectTypeProperties';
import { IsUnanswered, type Outcome } from '../../Common/Outcomes';
import { ErrorOf, NumberOf, TextOf } from '../../Common/Packet';
import type { FailedReplyNotice } from '../../Common/Records/Replies';
import { TASK_PRIORITY } from '../../Common/TaskPriorities';
import type { CommandResult, PropertyElement } from '../../Common/Tasks';
import { messageOf } from '../../Common/Unknown';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { BACnetEnumerations, logger, NetworkKeyDecoder } from '../bridge';
import { LocalTimeText, type DeviceHealthStore } from '../stores/DeviceHealth';
import { deviceTree, type DeviceEntry, type ObjectEntry } from '../stores/DeviceTreeDatabase';
import { propertyMap } from '../stores/PropertyMap';
import { SettingSeconds } from '../stores/SettingSeconds';
import { SendReadProperty } from './Senders';

export const POLL_ORIGIN = 'deviceHealthPoller';
export const UNKNOWN_OBJECT = 31;
export const UNKNOWN_PROPERTY = 32;
/** The devices that one scan finds are not all polled in the same instant. */
const INITIAL_STAGGER_MAX_MS = 3000;
/** So many references fit the 480 octets of MS/TP. */
const REFRESH_BATCH_SIZE = 20;
/** Devices announce themselves to every search on the network. */
const QUESTION_SPACING_MS = 10_000;
/** A controller that has just started may be silent or busy for so many questions. */
const MAX_REPEATED_QUESTIONS = 5;
/** Of the reply's own header, and of the answer to one reference: a number with its object. The client halves what is longer. */
const REPLY_HEADER_OCTETS = 3;
const OCTETS_PER_REFERENCE = 16;
const REFRESH_SPACING_MS = 50;
/** A poll that the device never saw says nothing about it. */
const UNSEEN: readonly Outcome[] = ['cancelled', 'replaced', 'noTurn'];

type Timer = ReturnType<typeof setTimeout>;
/** Answers why the device is not to be polled, if there is a reason. */
export type SkipCheck = (deviceKey: string) => string | null | undefined;

interface Polled {
    deviceKey: string;
    deviceInstance: number;
    intervalHandle?: Timer;
    /** Of the last poll. */
    requestId?: string;
    /** It goes out though polls pause. */
    isUrgent?: boolean;
    /** Whether the device has let itself be heard since that poll left; missed when the poll had no answer either. */
    sign?: 'given' | 'missed';
    /** It may answer everything but its polls: after a sign it gets one of them in each interval. */
    hasFollowedSign?: boolean;
    /** Whether it still has its address: when it was last asked, how often it may be asked again, and the next time. */
    question?: { askedAt: number; repeatsLeft: number; handle?: Timer };
}

const devices = new Map<string, Polled>();
/** By request id: those that have no end yet. */
const openPolls = new Map<string | undefined, Polled>();
let polls = 0;
let paused = false;
/** Which devices are polled through a pause. */
let pollsAlways = (_deviceKey: string): boolean => false;
let store: DeviceHealthStore | undefined;
let skipCheck: SkipCheck | undefined;

const intervalMs = () => SettingSeconds('deviceHealthPollIntervalSec') * 1000;

const wholeProperty = (objectType: number, objectInstance: number, propertyIdentifier: number): PropertyElement => ({
    objectType,
    objectInstance,
    propertyIdentifier,
    usePropertyArrayIndex: false,
    propertyArrayIndex: 0,
});

function reasonToSkip({ deviceKey }: Polled): ReturnType<SkipCheck> {
    try {
        return skipCheck?.(deviceKey);
    } catch (error) {
        logger.warn(`Device health skip check failed for ${deviceKey}: ${messageOf(error)}`);
        return null;
    }
}

/** One poll without an answer may be a lost frame. The next one tells, also while polls pause: else old values stand as new. */
const isInDoubt = ({ deviceKey }: Polled): boolean => store?.getRecord(deviceKey).missed === 1;

function PollDevice(device: Polled, isUrgent = false): void {
    const { deviceKey, deviceInstance } = device;
    if (paused && !isUrgent && !pollsAlways(deviceKey) && !isInDoubt(device)) return;
    const reason = reasonToSkip(device);
    if (reason) return store?.recordFailure(deviceKey, reason);

    // The client drops a poll that still waits in favour of this one. Behind a monitor list that fills its line it would wait forever.
    const stillWaits = openPolls.delete(device.requestId) && !store?.getRecord(deviceKey).inFlight;
    const priority = stillWaits || isUrgent ? TASK_PRIORITY.MONITOR : TASK_PRIORITY.SCAN;
    const requestId = (device.requestId = `health-${++polls}`);
    device.isUrgent = isUrgent;
    device.sign = undefined;
    openPolls.set(requestId, device);
    logger.debug(`Polling system-status on ${deviceKey}`);
    try {
        SendReadProperty({
            networkKey: deviceKey,
            properties: [wholeProperty(BACNET_OBJECT_TYPE_DEVICE, deviceInstance, PROPERTY.SYSTEM_STATUS)],
            _meta: { origin: POLL_ORIGIN, priority, requestId },
        });
    } catch (error) {
        logger.error(`Failed to send system-status read for ${deviceKey}: ${messageOf(error)}`);
        store?.recordFailure(deviceKey, `Send error: ${messageOf(error)}`);
    }
}

/**
 * The client has the last word on every poll: it knows when that has left, and whether the device's time to answer is over. It
 * may have waited for minutes behind a scan.
 */
function HandleCommandResult({ requestId, ok, outcome, reason = 'no reason given' }: CommandResult): void {
    const device = openPolls.get(requestId);
    if (!device) return;
    const { deviceKey } = device;
    if (ok) return store?.markInFlight(deviceKey, true);

    openPolls.delete(requestId);
    store?.markInFlight(deviceKey, false);
    if (UNSEEN.includes(outcome)) return;
    if (!IsUnanswered(outcome)) return store?.recordFailure(deviceKey, `Send error: ${reason}`);
    logger.info(`system-status poll timed out for ${deviceKey}`);
    const isHeard = device.sign === 'given';
    device.sign = 'missed';
    store?.recordFailure(deviceKey);
    if (isInDoubt(device)) return PollDevice(device, device.isUrgent);
    if (isHeard) followSign(device);
    askAgain(device);
}

function followSign(device: Polled): void {
    if (device.hasFollowedSign) return;
    device.hasFollowedSign = true;
    PollDevice(device);
}

/** After an I-Am or any answer. One that is back after a restart must not stand as dead for the rest of the interval. */
function NoteSign(deviceKey = ''): void {
    const device = devices.get(deviceKey);
    if (device?.sign === 'missed') followSign(device);
    else if (device) device.sign = 'given';
}

function RegisterDevice(deviceKey: string): void {
    if (devices.has(deviceKey)) return;
    const deviceInstance = NetworkKeyDecoder.GetDeviceInstance(deviceKey);
    if (deviceInstance === false) return;
    const device: Polled = { deviceKey, deviceInstance };
    devices.set(deviceKey, device);
    store?.ensureRecord(deviceKey);

    const delay = Math.floor(Math.random() * Math.min(intervalMs(), INITIAL_STAGGER_MAX_MS));
    logger.info(
        `Registering device ${deviceKey} (instance ${deviceInstance}) — initial poll in ${delay}ms, interval ${intervalMs()}ms`,
    );
    const poll = () => {
        device.intervalHandle = setTimeout(poll, intervalMs());
        device.hasFollowedSign = false;
        PollDevice(device);
    };
    device.intervalHandle = setTimeout(poll, delay);
}

function endPolling(deviceKey: string): void {
    const device = devices.get(deviceKey);
    clearTimeout(device?.intervalHandle);
    clearTimeout(device?.question?.handle);
    openPolls.delete(device?.requestId);
    devices.delete(deviceKey);
}

function UnregisterDevice(deviceKey: string): void {
    endPolling(deviceKey);
    store?.forget(deviceKey);
}

/** A device that isn't registered yet is registered instead. */
function PollNow(deviceKey: string): void {
    const device = devices.get(deviceKey);
    if (device) PollDevice(device);
    else RegisterDevice(deviceKey);
}

/**
 * Another device has announced itself from the address of this one: whether that is still there must be known before the next write,
 * and so also while polls pause.
 */
function AskWhoItIs(deviceKey: string): void {
    RegisterDevice(deviceKey);
    const device = devices.get(deviceKey);
    if (!device) return;
    const question = (device.question ??= { askedAt: -Infinity, repeatsLeft: 0 });
    question.repeatsLeft = MAX_REPEATED_QUESTIONS;
    askSoon(device, question);
}

function askSoon(device: Polled, question: NonNullable<Polled['question']>): void {
    if (question.handle || store?.isReplaced(device.deviceKey)) return;
    const ask = () => {
        question.handle = undefined;
        question.askedAt = performance.now();
        PollDevice(device, true);
    };
    question.handle = setTimeout(ask, Math.max(0, question.askedAt + QUESTION_SPACING_MS - performance.now()));
}

/** Whoever is there hasn't said who it is, to whichever poll. */
function askAgain(device: Polled): void {
    const { question } = device;
    if (question && question.repeatsLeft-- > 0) askSoon(device, question);
}

/** Another device has the address. What has come from there since this one last answered as itself may be the other's. */
function NoteReplaced(deviceKey: string): void {
    store?.recordReplaced(deviceKey);
    for (const { type, instance, properties } of propertyMap.unproven.Of(deviceKey)) {
        propertyMap.Drop(`${deviceKey}/${type}/${instance}`, properties);
        if (properties.includes(PROPERTY.OBJECT_NAME)) deviceTree.UpdateName(deviceKey, type, instance, '');
    }
    propertyMap.unproven.Forget(deviceKey);
}

/** It has announced itself from its address, or given a value of its own Device object. */
function NoteItself(deviceKey: string): void {
    deviceTree.NoteHeard(deviceKey);
    propertyMap.unproven.Forget(deviceKey);
    const question = devices.get(deviceKey)?.question;
    if (question) question.repeatsLeft = 0;
    if (!store?.isReplaced(deviceKey)) return;
    store.recordReturn(deviceKey);
    PollNow(deviceKey);
}

/** Another station on the same connection may have the same instance: its health is its own. */
const ResolveRegisteredKey = (replyKey: string): Polled | undefined =>
    devices.get(replyKey) ?? devices.get(NetworkKeyDecoder.GetDeviceNetworkKey(replyKey) || '');

/** Takes every System_Status that a ReadProperty brings, whoever asked for it. */
function HandleSystemStatusResponse(replyKey: string, rawValue?: number | string): void {
    const device = ResolveRegisteredKey(replyKey);
    const recordKey = device?.deviceKey ?? (NetworkKeyDecoder.GetDeviceNetworkKey(replyKey) || replyKey);
    openPolls.delete(device?.requestId);
    const value = Number.parseInt(String(rawValue));
    if (Number.isNaN(value)) {
        logger.warn(`system-status response for ${replyKey} could not be decoded (rawValue=${JSON.stringify(rawValue)})`);
        return store?.recordNoStatus(recordKey, `System_Status decode failed at ${LocalTimeText()}`);
    }
    const name = BACnetEnumerations.GetNameByValue(value, 'BACnetDeviceStatus') || String(value);
    logger.debug(`system-status response for ${replyKey} → resolved=${recordKey} value=${name} (${value})`);
    store?.recordSuccess(recordKey, value, name);
}

/** A refusal is an answer too: it must not pass for a timeout. */
function HandleRefusal({ requestData: { parameters }, payload }: FailedReplyNotice): void {
    const device = parameters?._meta?.origin === POLL_ORIGIN && devices.get(parameters.networkKey);
    if (!device) return;
    openPolls.delete(parameters._meta?.requestId);
    const error = ErrorOf(payload.BACnetPacket);
    const code = NumberOf(error, 'ErrorCode');
    if (code === UNKNOWN_OBJECT) return NoteReplaced(device.deviceKey);
    // Only who has the object can refuse its property.
    if (code === UNKNOWN_PROPERTY || TextOf(error, 'ErrorClass') === 'property') NoteItself(device.deviceKey);
    else askAgain(device);
    store?.recordNoStatus(device.deviceKey, `Refused to give its System_Status at ${LocalTimeText()}`);
}

/** Status flags that are on show are read with the value: old ones would vouch for a sensor that has failed since. */
const propertiesToRefresh = (objectKey: string): number[] =>
    propertyMap.Peek(objectKey)?.[PROPERTY.STATUS_FLAGS]?.PropertyValue
        ? [PROPERTY.PRESENT_VALUE, PROPERTY.STATUS_FLAGS]
        : [PROPERTY.PRESENT_VALUE];

function batchSizeFor(deviceKey: string): number {
    const maxApdu = NumberOf(propertyMap.Peek(deviceKey)?.[PROPERTY.MAX_APDU_LENGTH_ACCEPTED]?.PropertyValue, 'UnsignedInteger');
    const fitting = Math.floor(((maxApdu ?? Infinity) - REPLY_HEADER_OCTETS) / OCTETS_PER_REFERENCE);
    return Math.min(REFRESH_BATCH_SIZE, Math.max(1, fitting));
}

/** Reads the Present_Value of every object of the device that can have one, a batch at a time. */
function RefreshDeviceObjects(deviceKey: string, objects: DeviceEntry['objects'] | readonly ObjectEntry[] | undefined): void {
    const entries: ObjectEntry[] = Object.values(objects ?? {});
    const byObject = entries.flatMap(({ _meta: { objectTypeNumeric: type, objectInstance, path } }) =>
        type !== null && ObjectTypeDefinesProperty(type, PROPERTY.PRESENT_VALUE)
            ? [propertiesToRefresh(path).map(property => wholeProperty(type, objectInstance, property))]
            : [],
    );
    const references = byObject.flat();
    const size = batchSizeFor(deviceKey);
    const batches = Math.ceil(references.length / size);
    logger.info(
        `Refreshing the present value of ${byObject.length} of ${entries.length} object(s) on ${deviceKey} in ${batches} request(s)`,
    );
    for (let batch = 0; batch < batches; batch++) {
        const properties = references.slice(batch * size, (batch + 1) * size);
        setTimeout(() => {
            try {
                SendReadProperty({
                    networkKey: deviceKey,
                    properties,
                    _meta: { origin: 'deviceHealthPoller-refresh', priority: TASK_PRIORITY.MONITOR },
                });
            } catch (error) {
                logger.error(`RefreshDeviceObjects send failed: ${messageOf(error)}`);
            }
        }, batch * REFRESH_SPACING_MS);
    }
}

/** Reads the System_Status of every registered device again and again, behind all that the user asks for. */
export const DeviceHealthPoller = {
    SetHealthStore: (healthStore: DeviceHealthStore) => void (store = healthStore),
    SetSkipCheck: (check?: SkipCheck) => void (skipCheck = check),
    SetAlwaysCheck: (check: typeof pollsAlways) => void (pollsAlways = check),
    RegisterDevice,
    UnregisterDevice,
    AskWhoItIs,
    PollNow,
    /** Polls that fall due meanwhile are left out, not put off. */
    Pause(): void {
        paused = true;
        logger.info('Device health polling paused');
    },
    Resume(): void {
        paused = false;
        logger.info('Device health polling resumed');
    },
    /** Until they are registered anew. */
    ClearAll(): void {
        for (const deviceKey of [...devices.keys()]) {
            endPolling(deviceKey);
            store?.forgetResult(deviceKey);
        }
    },
    HandleCommandResult,
    HandleRefusal,
    HandleSystemStatusResponse,
    IsReplaced: (deviceKey: string): boolean => store?.isReplaced(deviceKey) ?? false,
    NoteItself,
    NoteReplaced,
    NoteSign,
    RefreshDeviceObjects,
};
