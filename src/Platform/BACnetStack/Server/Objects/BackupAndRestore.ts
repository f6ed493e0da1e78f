/*
 * Leads a device through backup and restore as a state machine that peers drive with
 * ReinitializeDevice. A caller first asks isBackupStep, then requireBackupStep, and only then
 * runBackupStep, which relies on both answers. The device's backup record holds the state and one
 * pending timer, which is either the preparation that is about to run or the wait for a silent
 * peer. File access renews that wait, and the system does the real work in callbacks. Without a
 * record, backup and restore are off.
 */
import { enumerated, unsigned } from '../../Codec/Primitives';
import { encode } from '../../Codec/Type';
import { timeStamp } from '../../Types/Common';
import type { Hosting } from '../Hosting';
import { enableProperty } from '../Model/Creation';
import { DEVICE, deviceObject, isWhole, type HeldProperty, type HostedDevice, type HostedObject } from '../Model/Device';
import type { Cancel } from '../Model/Due';
import type { HostedDevices } from '../Model/HostedDevices';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, notSupported, Refusal } from '../Model/Refusal';
import type { CallbackName } from '../Properties/Callbacks';
import { readAs } from '../Properties/GivenValues';
import { always } from '../Properties/Held';
import { localTime, type DateTime } from '../Properties/LocalTime';

/** BACnetBackupState. */
const states = {
    idle: 0,
    preparingForBackup: 1,
    preparingForRestore: 2,
    performingABackup: 3,
    performingARestore: 4,
    backupFailure: 5,
    restoreFailure: 6,
} as const;
type State = (typeof states)[keyof typeof states];

/** What ReinitializeDevice asks for (BACnetReinitializedStateOfDevice). */
const steps = { startBackup: 2, endBackup: 3, startRestore: 4, endRestore: 5, abortRestore: 6 } as const;

/** A failure is over: the device shows it until the next start. */
const resting: readonly State[] = [states.idle, states.backupFailure, states.restoreFailure];
/**
 * For each step, the states in which it is accepted. A backup can be ended while it is still being
 * prepared, but a restore only once it is under way; before that it can be aborted. Ending a
 * failed backup or aborting a failed restore brings the device back to idle.
 */
const followsOn: Readonly<Record<number, readonly State[]>> = {
    [steps.startBackup]: resting,
    [steps.endBackup]: [states.preparingForBackup, states.performingABackup, states.backupFailure],
    [steps.startRestore]: resting,
    [steps.endRestore]: [states.performingARestore],
    [steps.abortRestore]: [states.preparingForRestore, states.performingARestore, states.restoreFailure],
};

/** Of a device that peers can back up and restore (clause 19.1). Times are in seconds. */
export interface BackupAndRestore {
    /**
     * The three readonly times are only shown to peers; no timer here uses them.
     */
    readonly backupPreparationTime: number;
    readonly restorePreparationTime: number;
    readonly restoreCompletionTime: number;
    /** Peers set it as their way to the device needs it. */
    failureTimeout: number;
    state: State;
    /**
     * Undefined until a restore has been completed; peers then read a time with all its fields
     * unspecified.
     */
    lastRestore: DateTime | undefined;
    /** Takes back what happens next without the peer. */
    stopWaiting: Cancel;
}

/**
 * The highest number of seconds accepted for each time, both from the system and from a peer.
 */
const LONGEST_TIME = 0xffff;
const ANY = 255;
const unspecified: DateTime = {
    date: { year: ANY, month: ANY, day: ANY, weekday: ANY },
    time: { hour: ANY, minute: ANY, second: ANY, hundredths: ANY },
};

/**
 * Also guards the lookup in requireBackupStep, which takes for granted that the step has an entry.
 */
export const isBackupStep = (reinitializedState: number) => reinitializedState in followsOn;

/** Refuses a step that doesn't follow on what the device is doing. */
export function requireBackupStep({ backup }: HostedDevice, step: number): void {
    if (!backup) throw notSupported();
    if (followsOn[step]!.includes(backup.state)) return;
    // A start that comes too early meets a procedure that is still running, so it gets a different
    // error from an end or abort that has nothing to act on.
    const isStart = step === steps.startBackup || step === steps.startRestore;
    throw new Refusal(isStart ? errorCodes.configurationInProgress : errorCodes.invalidOperationInThisState);
}

/** A start is only acknowledged here: preparing may take its time. What ends a procedure is done when the peer hears of it. */
export function runBackupStep(device: HostedDevice, step: number, hosting: Hosting): void {
    const { callbacks, transport } = hosting;
    // Needs requireBackupStep to have passed, since that is what proves the record exists.
    const backup = device.backup!;
    // Whatever step comes, the pending preparation or timeout must not run any more. An abort that
    // arrives before PrepareRestore has been called thus keeps it from being called.
    backup.stopWaiting();
    switch (step) {
        case steps.startBackup:
            return prepare(device, 'PrepareBackup', hosting, {
                preparing: states.preparingForBackup,
                ready: states.performingABackup,
                failed: states.backupFailure,
            });
        case steps.startRestore:
            return prepare(device, 'PrepareRestore', hosting, {
                preparing: states.preparingForRestore,
                ready: states.performingARestore,
                failed: states.restoreFailure,
            });
        case steps.endRestore:
            // False means that the restore is to be completed; end passes true when it is given
            // up. Any answer but true counts as failure, and the peer is refused while the device
            // stays in restoreFailure.
            if (callbacks.call('CompleteRestore', device.instance, false) !== true) {
                backup.state = states.restoreFailure;
                throw new Refusal(errorCodes.invalidConfigurationData);
            }
            backup.state = states.idle;
            backup.lastRestore = localTime(callbacks, device, transport.now());
            return;
        // Left are endBackup and abortRestore, which both go back to idle whatever the callback
        // answers.
        default:
            return end(device, step === steps.endBackup, hosting);
    }
}

function prepare(
    device: HostedDevice,
    callback: CallbackName,
    hosting: Hosting,
    { preparing, ready, failed }: Record<'preparing' | 'ready' | 'failed', State>,
): void {
    const backup = device.backup!;
    backup.state = preparing;
    // The state changes at once, so a second start is refused even before the callback has run.
    backup.stopWaiting = hosting.due.in(0, () => {
        const isReady = hosting.callbacks.call(callback, device.instance) === true;
        backup.state = isReady ? ready : failed;
        // Only a device that is ready waits for its peer; after a failed preparation no timer is
        // left.
        if (isReady) waitForPeer(device, hosting);
    });
}

/** Ends the procedure of a peer that has fallen silent (Backup_Failure_Timeout). */
function waitForPeer(device: HostedDevice, hosting: Hosting): void {
    const backup = device.backup!;
    // Each file access comes through here, so the former timeout has to go first. With a timeout
    // of 60 seconds and an access after 50, the procedure would end at 110, not at 60.
    backup.stopWaiting();
    // The state is read when the time is up, and decides whether a backup is completed or a
    // restore is given up.
    backup.stopWaiting = hosting.due.in(backup.failureTimeout, () =>
        end(device, backup.state === states.performingABackup, hosting),
    );
}

function end(device: HostedDevice, isBackup: boolean, { callbacks }: Hosting): void {
    // Idle is set before the callback, so the system already finds the procedure over when it is
    // called.
    device.backup!.state = states.idle;
    if (isBackup) callbacks.call('CompleteBackup', device.instance);
    else callbacks.call('CompleteRestore', device.instance, true);
}

/** A peer has read or written a file: it is still there. */
export function noteFileAccess({ device, file }: HostedObject, hosting: Hosting): void {
    const isBusy = device.backup?.state === states.performingABackup || device.backup?.state === states.performingARestore;
    // Access to other files doesn't show that the peer is still at its backup or restore, so it
    // doesn't extend the wait.
    if (isBusy && file?.isConfiguration) waitForPeer(device, hosting);
}

/** BACnetDeviceStatus. */
const OPERATIONAL = 0;
/**
 * Idle and both failures are left out: in those the device counts as operational.
 */
const statuses: Partial<Record<State, number>> = {
    [states.preparingForBackup]: 5,
    [states.performingABackup]: 5,
    [states.preparingForRestore]: 3,
    [states.performingARestore]: 3,
};
export const systemStatus = ({ backup }: HostedDevice) => (backup && statuses[backup.state]) ?? OPERATIONAL;

/**
 * Gives undefined while backup is off, as there is no time to encode then.
 */
const time = (name: 'backupPreparationTime' | 'restorePreparationTime' | 'restoreCompletionTime') =>
    always(({ device: { backup } }) => backup && encode(unsigned, backup[name]));

/** Listed once backup and restore are enabled. */
export const heldForBackup: readonly (readonly [number, HeldProperty])[] = [
    [properties.backupAndRestoreState, always(({ device: { backup } }) => backup && encode(enumerated, backup.state))],
    [properties.backupPreparationTime, time('backupPreparationTime')],
    [properties.restorePreparationTime, time('restorePreparationTime')],
    [properties.restoreCompletionTime, time('restoreCompletionTime')],
    [
        properties.lastRestoreTime,
        always(({ device: { backup } }) => encode(timeStamp, { dateTime: backup?.lastRestore ?? unspecified })),
    ],
    [
        properties.backupFailureTimeout,
        {
            ...always(({ device: { backup } }) => backup && encode(unsigned, backup.failureTimeout)),
            // A new timeout applies from the next wait on; one that is already running keeps its
            // length until a file access renews it. The system is told the value only after it has
            // been accepted.
            write({ device: { instance, backup } }, { value }, { callbacks }) {
                const seconds = readAs(unsigned, value);
                if (!backup || seconds < 1 || seconds > LONGEST_TIME) throw new Refusal(errorCodes.valueOutOfRange);
                backup.failureTimeout = seconds;
                callbacks.call('ListChanged', instance, DEVICE, instance, properties.backupFailureTimeout, [seconds]);
            },
        },
    ],
];

export function backupFunctions(devices: HostedDevices) {
    return {
        SetBackupAndRestoreEnabled(
            device: number,
            backupPreparationTime: number,
            restorePreparationTime: number,
            restoreCompletionTime: number,
            failureTimeout: number,
            isEnabled: boolean,
        ): boolean {
            const hosted = devices.get(device);
            const times = { backupPreparationTime, restorePreparationTime, restoreCompletionTime, failureTimeout };
            // All four times must be whole numbers up to 65535. The failure timeout can't be 0,
            // which would end a procedure as soon as it was ready.
            if (!hosted || !Object.values(times).every(seconds => isWhole(seconds, LONGEST_TIME)) || failureTimeout === 0)
                return false;
            const own = deviceObject(hosted);
            // The record is about to be replaced or dropped, and a timer left over would act on
            // whatever stands in its place. The ending looks the record up when it runs, so it
            // stops the one in use by then.
            if (hosted.backup) hosted.backup.stopWaiting();
            else own.endings.push(() => hosted.backup?.stopWaiting());
            // Calling this again while enabled starts afresh: a procedure under way is forgotten
            // and the last restore with it.
            hosted.backup = isEnabled ? { ...times, state: states.idle, lastRestore: undefined, stopWaiting() {} } : undefined;
            for (const [property] of heldForBackup) enableProperty(own, property, isEnabled);
            own.writable.add(properties.backupFailureTimeout);
            return true;
        },
    };
}
