import { loggerObj } from '../../../Common/Host/Logger';
import type { ProcedureStep } from '../../../Common/Records/Procedures';
import { messageOf, traceOf } from '../../../Common/Unknown';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import type { ReinitializeName } from '../Identifiers';
import type { Procedure, ProcedureFailure } from '../Procedure';
import { PATIENCE_MS, ProcedureStop, Stop } from '../Procedure';
import type { ConfirmedReply } from '../replies/ConfirmedReplies';
import { DescribeReply, HasLeft, IsBusy, IsError, MayHaveActed, ReadNumberValue } from '../replies/ConfirmedReplies';
import type { DeviceIdentity } from './BackupImage';

const logger = loggerObj.child({ label: 'DeviceMode' });

const POLL_INTERVAL_MS = 1000;
/** Beyond the time that the device says it needs. */
const GRACE_SECONDS = 30;
/** After so many polls in a row without a state, the last one that the device gave no longer counts: it may be restarting. */
const POLLS_UNTIL_GONE = 3;
/** Some give their old System_Status for a moment longer. */
const STATUS_AFTER_MS = 1000;

/** Backup_And_Restore_State. */
const BACKUP_STATE_NAMES = [
    'idle',
    'preparing-for-backup',
    'preparing-for-restore',
    'performing-a-backup',
    'performing-a-restore',
    'backup-failure',
    'restore-failure',
] as const;
type StateName = (typeof BACKUP_STATE_NAMES)[number] | `in backup state ${number}`;

/** A failure is over: the device shows it until the next start. */
const RESTING: readonly StateName[] = ['idle', 'backup-failure', 'restore-failure'];

const modes = {
    backup: {
        preparing: 'preparing-for-backup',
        performing: 'performing-a-backup',
        failure: 'backup-failure',
        leave: 'end backup',
    },
    restore: {
        preparing: 'preparing-for-restore',
        performing: 'performing-a-restore',
        failure: 'restore-failure',
        leave: 'abort restore',
    },
} as const;

const isIn = (mode: keyof typeof modes, state: StateName | undefined): boolean =>
    state === modes[mode].preparing || state === modes[mode].performing;

/** By network key: the mode that our last run may have left a device in, since it didn't acknowledge the end. */
const unended = new Map<string, keyof typeof modes>();

function stateOf(reply: ConfirmedReply): StateName | undefined {
    const value = ReadNumberValue(reply);
    return value === null ? undefined : (BACKUP_STATE_NAMES[value] ?? `in backup state ${value}`);
}

/** The device must not be left in its mode for a fault of ours either. */
function faultOfOurs(error: unknown): ProcedureStop {
    logger.error(`A backup or restore stopped unexpectedly: ${traceOf(error)}`);
    return new ProcedureStop(`The procedure stopped unexpectedly. ${messageOf(error)}`);
}

export interface BackupRestoreFailure extends ProcedureFailure {
    abortSent: boolean;
    abortReply?: string;
}

/**
 * How a wait has ended. Unconfirmed: to the last the device gave the state that was waited for, but it never counted.
 * `isStillInMode`: to the last it gave a state of this mode.
 */
export type Waited =
    | { end: 'reached' }
    | { end: 'failure' | 'unconfirmed'; problem: string }
    | { end: 'late'; problem: string; isStillInMode: boolean };

interface WaitOptions {
    /** The device has had its time to get there: the first poll doesn't wait. */
    isDue?: boolean;
    /** The target counts once it says so. */
    isConfirmed?(): boolean | Promise<boolean>;
    /** For so long one that is busy, or still in this mode, is believed to get there. */
    busyMs?: number;
    /** At each poll that finds it in this mode. */
    onInMode?(): Promise<void>;
}

/** The device's backup or restore mode (clause 19.1). Once it may have entered it, every failure takes it out again. */
export class DeviceMode {
    mayBeEntered = false;
    private readonly states: (typeof modes)[keyof typeof modes];
    /** From before the start, until the device gives another. It may still show an old failure for a while. */
    private restingState?: StateName;

    constructor(
        private readonly run: Procedure,
        private readonly mode: keyof typeof modes,
        private readonly password: string,
    ) {
        this.states = modes[mode];
    }

    async CheckDevice(): Promise<DeviceIdentity> {
        const { run } = this;
        const { deviceInstance } = run.options;
        run.Info('check', `Reading device ${deviceInstance}.`);
        const reply = await run.ReadDeviceProperty(PROPERTY.BACKUP_AND_RESTORE_STATE);
        if (IsError(reply, 'unknownProperty')) {
            Stop("The device doesn't support backup and restore. Its Device object has no Backup_And_Restore_State.");
        }
        this.restingState = stateOf(reply) ?? Stop("Couldn't read Backup_And_Restore_State.", reply);
        if (!RESTING.includes(this.restingState))
            Stop(`The device is ${this.restingState}, not idle. ${this.whoseMode(this.restingState)}`);
        unended.delete(run.client.networkKey);
        const identity = {
            deviceInstance,
            vendorIdentifier: await run.ReadOptionalNumber(PROPERTY.VENDOR_IDENTIFIER),
            modelName: await run.ReadOptionalText(PROPERTY.MODEL_NAME),
            firmwareRevision: await run.ReadOptionalText(PROPERTY.FIRMWARE_REVISION),
            applicationSoftwareVersion: await run.ReadOptionalText(PROPERTY.APPLICATION_SOFTWARE_VERSION),
            objectName: await run.ReadOptionalText(PROPERTY.OBJECT_NAME),
        };
        await run.FitChunkToDevice();
        return identity;
    }

    /** Returns when the device is performing. */
    async Start(preparationSeconds: number): Promise<void> {
        const { run } = this;
        const name = `start ${this.mode}` as const;
        run.CheckCancelled();
        run.Info('start', `Sending Reinitialize Device ${name}.`);
        this.mayBeEntered = true;
        let wasUnanswered = false;
        const reply = await run.Repeat(() => this.Reinitialize(name), {
            lookForEffect: async () => {
                wasUnanswered = true;
                const state = this.noteState(await run.ReadDeviceProperty(PROPERTY.BACKUP_AND_RESTORE_STATE));
                if (state === this.restingState) return 'not done';
                return this.isInMode(state) ? 'done' : 'unknown';
            },
        });
        if (reply.kind !== 'simpleAck') {
            // What a repeated start runs into may be our own first one.
            this.mayBeEntered = wasUnanswered || MayHaveActed(reply);
            if (IsError(reply, 'passwordFailure'))
                Stop(`The device refused ${name}: the password is wrong, or the device needs one.`);
            if (IsError(reply, 'configurationInProgress'))
                Stop(`The device refused ${name}: it is already running a backup or restore.`);
            Stop(`The device didn't accept ${name}.`, reply);
        }
        const waited = await this.WaitForState(this.states.performing, preparationSeconds, 'prepare');
        if (waited.end !== 'reached') Stop(waited.problem);
        run.isUnderWay = true;
    }

    /** A device may ignore requests meanwhile, so a poll without an answer is no failure. Stops only on a cancel. */
    async WaitForState(
        target: StateName,
        advertisedSeconds: number,
        step: ProcedureStep,
        { isDue = false, isConfirmed = () => true, busyMs = 0, onInMode }: WaitOptions = {},
    ): Promise<Waited> {
        const { run } = this;
        const { clock } = run.client;
        const startedAt = clock.elapsed();
        const waitMs = (advertisedSeconds + GRACE_SECONDS) * 1000;
        let deadline = startedAt + waitMs;
        run.Info(step, `Waiting for the device to be ${target}. It may take up to ${advertisedSeconds} seconds.`);
        let lastState: StateName | undefined;
        for (let [silentPolls, pauseMs] = [0, isDue ? 0 : POLL_INTERVAL_MS]; ; pauseMs = POLL_INTERVAL_MS) {
            run.CheckCancelled();
            await run.client.Sleep(pauseMs);
            run.CheckCancelled();
            const reply = await this.readState();
            const state = this.noteState(reply);
            silentPolls = state ? 0 : silentPolls + 1;
            if (state || silentPolls === POLLS_UNTIL_GONE) lastState = state;
            if (state === target && (await isConfirmed())) return { end: 'reached' };
            if (state === this.states.failure && state !== this.restingState)
                return { end: 'failure', problem: `The device reported ${state}.` };
            if (this.isInMode(state)) await onInMode?.();
            // It may restart after that, and has its whole time for it.
            if ((this.isInMode(state) || IsBusy(reply)) && clock.elapsed() < startedAt + busyMs)
                deadline = clock.elapsed() + waitMs;
            if (clock.elapsed() < deadline) continue;
            const seconds = Math.floor((deadline - startedAt) / 1000);
            const problem = `The device wasn't ${target} after ${seconds} seconds. ${state ? `The device is ${state}.` : DescribeReply(reply)}`;
            if (lastState === target) return { end: 'unconfirmed', problem };
            return { end: 'late', problem, isStillInMode: this.isInMode(lastState) };
        }
    }

    /** The network was away, and the device may have restarted with it: it isn't written to before it has said. */
    async CheckAfterReturn(): Promise<void> {
        const { run, mode } = this;
        const reply = await run.ReadDeviceProperty(PROPERTY.BACKUP_AND_RESTORE_STATE);
        if (IsError(reply, 'unknownObject')) {
            // It must not hear of this restore, nor its password.
            this.mayBeEntered = false;
            this.NoteUnended();
            Stop(
                `The network was away, and another device answers at this address now. Device ${run.options.deviceInstance} may still be in ${mode} mode. It leaves that mode by itself after its Backup_Failure_Timeout.`,
            );
        }
        if (!stateOf(reply))
            Stop(`The network was away, and the device hasn't said since whether it is still in ${mode} mode.`, reply);
        this.checkNotLeft(reply);
        run.Info('files', `The network was away. The device is still in ${mode} mode.`);
    }

    /** Before the end: a device that has restarted or given up meanwhile was no longer in its mode for all of the files. */
    async CheckNotLeft(): Promise<void> {
        this.checkNotLeft(await this.run.ReadDeviceProperty(PROPERTY.BACKUP_AND_RESTORE_STATE));
    }

    private checkNotLeft(reply: ConfirmedReply): void {
        const state = stateOf(reply);
        if (!state || !RESTING.includes(state)) return;
        // One that reports a failure may still wait to be taken out, as it may after the start.
        this.mayBeEntered = state === this.states.failure;
        const { mode } = this;
        Stop(
            `The device left ${mode} mode before all files were through, so the ${mode} isn't whole. It may have restarted: it is ${state}.`,
        );
    }

    Reinitialize(name: ReinitializeName): Promise<ConfirmedReply> {
        return this.run.client.ReinitializeDevice(name, this.password);
    }

    /** Ends the backup or aborts the restore, cancelled or not. */
    async Leave(step: ProcedureStep): Promise<{ reply: ConfirmedReply; mayStay: boolean }> {
        const { run, states } = this;
        this.mayBeEntered = false;
        run.Info(step, `Sending Reinitialize Device ${states.leave}.`);
        let state: StateName | undefined;
        const reply = await run.Repeat(() => this.Reinitialize(states.leave), {
            silentMs: PATIENCE_MS,
            goesOn: () => true,
            // Only a device that is still in the mode has plainly not heard us. One that isn't may never have been.
            lookForEffect: async () => {
                const goesOn = () => !run.client.isLinkEnding;
                state = stateOf(await run.Repeat(() => this.readState(), { silentMs: PATIENCE_MS, goesOn }));
                return this.isInMode(state) ? 'not done' : 'unknown';
            },
        });
        const isOpen = !HasLeft(reply) || MayHaveActed(reply) || IsBusy(reply);
        const mayStay = isOpen && (!state || this.isInMode(state));
        if (mayStay) this.NoteUnended();
        else this.NoteLeft();
        return { reply, mayStay };
    }

    NoteUnended(): void {
        unended.set(this.run.client.networkKey, this.mode);
    }

    /** Its System_Status is read once more, for the device tree. Nobody waits for that. */
    NoteLeft(): void {
        const { client, options } = this.run;
        const { session } = client;
        void client.Sleep(STATUS_AFTER_MS).then(hasPassed => {
            // Another device may have the address on the next network.
            if (hasPassed && session === client.session)
                void client.ReadProperty(OBJECT_TYPE.DEVICE, options.deviceInstance, PROPERTY.SYSTEM_STATUS);
        });
    }

    async Fail(stop: unknown): Promise<BackupRestoreFailure> {
        const failure = this.run.Fail(stop instanceof ProcedureStop ? stop : faultOfOurs(stop));
        if (!this.mayBeEntered) return { ...failure, abortSent: false };
        const { reply, mayStay } = await this.Leave('abort');
        const { run, mode, states } = this;
        const isAcknowledged = reply.kind === 'simpleAck';
        const abortSent = HasLeft(reply);
        let abortReply = isAcknowledged ? `The device acknowledged ${states.leave}.` : DescribeReply(reply);
        if (mayStay) {
            const why = abortSent ? '' : `, since ${states.leave} wasn't sent`;
            abortReply += ` The device may still be in ${mode} mode${why}. It leaves that mode by itself after its Backup_Failure_Timeout.`;
        }
        run[isAcknowledged ? 'Info' : 'Warn']('abort', abortReply);
        return { ...failure, abortSent, ...(abortSent && { abortReply }) };
    }

    /** Tells what to wait for. */
    private whoseMode(state: StateName): string {
        const mode = unended.get(this.run.client.networkKey);
        if (!mode || !isIn(mode, state)) return 'Wait for the other backup or restore to finish.';
        return `This is probably the ${mode} that this Brindor started last: the device didn't acknowledge its end. It leaves ${mode} mode by itself after its Backup_Failure_Timeout. Try again then.`;
    }

    private noteState(reply: ConfirmedReply): StateName | undefined {
        const state = stateOf(reply);
        if (state && state !== this.restingState) this.restingState = undefined;
        return state;
    }

    private isInMode(state: StateName | undefined): boolean {
        return isIn(this.mode, state);
    }

    private readState(): Promise<ConfirmedReply> {
        const { client, options } = this.run;
        return client.ReadProperty(OBJECT_TYPE.DEVICE, options.deviceInstance, PROPERTY.BACKUP_AND_RESTORE_STATE);
    }
}
