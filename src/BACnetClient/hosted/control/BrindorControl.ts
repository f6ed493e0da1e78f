import { BrokerNames } from '../../../Common/BrokerNames';
import { loggerObj } from '../../../Common/Host/Logger';
import type { BrindorRequestResult, BrindorState, SetIdentityRequest } from '../../../Common/Records/BrindorState';
import { messageOf } from '../../../Common/Unknown';
import type { BrindorConfiguration } from '../../config/BrindorConfiguration';
import type { Clock, ConnectionReports, Messenger } from '../../contracts';
import type { BACnetServer } from '../server/BACnetServer';
import { CreateConnectAnnouncer, IAmTask } from './Announcements';

const log = loggerObj.child({ label: 'BrindorControl' });

/** Every state is the whole state, and a peer can write as fast as its link allows. */
export const PUBLICATION_INTERVAL_MS = 250;
export const STARTUP_I_AM_DELAY_MS = 10000;

export interface ControlOptions {
    messenger: Pick<Messenger, 'Send' | 'BACnetQueuePush' | 'RegisterBrindorConfigCallbacks'>;
    clock: Pick<Clock, 'elapsed'>;
    configuration: BrindorConfiguration;
    server: Pick<BACnetServer, 'ApplyBrindorIdentity' | 'GetHostedDevices'>;
    connections: ConnectionReports;
}

type Outcome = Omit<BrindorRequestResult, 'requestId'>;

/** None for an empty field; NaN, which the configuration refuses, for what is no decimal number. */
function readInstance(given: unknown): number | undefined {
    if (typeof given === 'number') return given;
    const text = String(given ?? '').trim();
    if (text === '') return undefined;
    return /^[+-]?\d+(\.\d*)?$/.test(text) ? Number(text) : NaN;
}

/** The main window's view of the Brindor device, and its requests to change it. The only answer is a published state. */
export class BrindorControl {
    private isRegistered = false;
    private isAnswering = false;
    private publication: NodeJS.Timeout | undefined;
    private lastUnaskedAt = -Infinity;
    private startupIAm: NodeJS.Timeout | undefined;
    private readonly subscriptions: (() => void)[] = [];

    constructor(private readonly options: ControlOptions) {}

    Register(): void {
        if (this.isRegistered) return;
        this.isRegistered = true;
        const { messenger, configuration, connections } = this.options;
        messenger.RegisterBrindorConfigCallbacks(
            () => this.PublishState(),
            request => this.SetIdentity(request),
            request => this.answer(request, () => ({ ok: false, error: 'Virtual devices are not part of this version.' })),
            () => configuration.ResetToDefaults(),
        );
        this.subscriptions.push(
            configuration.OnSaveStatus(() => (this.isAnswering ? this.PublishState() : this.publishSoon())),
            connections.OnConnectionStateChanged(() => this.PublishState()),
            connections.OnConnectionStateChanged(
                CreateConnectAnnouncer(
                    task => messenger.BACnetQueuePush(task),
                    () => this.runningInstance(),
                ),
            ),
        );
    }

    Stop(): void {
        for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe();
        clearTimeout(this.publication);
        clearTimeout(this.startupIAm);
    }

    BuildState(lastResult?: BrindorRequestResult): BrindorState {
        const { configuration, connections, server } = this.options;
        const { brindor, simulation } = configuration.Current();
        const { activeTransport, sessionId } = connections.GetConnectionState();
        return {
            brindor: { instance: brindor.instance, name: brindor.name },
            firstRun: configuration.IsFirstRun(),
            saveStatus: configuration.SaveStatusNow(),
            activeTransport,
            sessionId,
            hostedDevices: server.GetHostedDevices(),
            simulation: { networkNumber: simulation.networkNumber, networkInStack: null, devices: [] },
            templates: [],
            creatableObjectTypes: [],
            selfTests: {},
            ...(lastResult && { lastResult }),
        };
    }

    PublishState(lastResult?: BrindorRequestResult): BrindorState {
        // This one tells all that a waiting one would.
        clearTimeout(this.publication);
        this.publication = undefined;
        const state = this.BuildState(lastResult);
        this.options.messenger.Send(BrokerNames.EVENT_BROKER_BRINDOR_CONFIG_STATE, state);
        return state;
    }

    SetIdentity(request: SetIdentityRequest | undefined): BrindorState {
        return this.answer(request, () => this.changeIdentity(readInstance(request?.instance)));
    }

    /** Once more, a while after the device has come up: for those who missed the I-Am of the connect. */
    ScheduleStartupIAm(): void {
        this.startupIAm = setTimeout(() => this.announce('server-startup-i-am'), STARTUP_I_AM_DELAY_MS).unref();
    }

    private answer(request: { requestId?: unknown } | undefined, carryOut: () => Outcome): BrindorState {
        const requestId = request?.requestId;
        this.isAnswering = true;
        try {
            return this.PublishState({ ...(typeof requestId === 'string' && { requestId }), ...carryOut() });
        } finally {
            this.isAnswering = false;
        }
    }

    private changeIdentity(instance: number | undefined): Outcome {
        const { configuration } = this.options;
        const before = configuration.BrindorInstance();
        const { ok, error, instanceChanged } = configuration.SetBrindorIdentity({ instance });
        if (!ok) {
            log.warn(`Brindor identity change refused: ${error}`);
            return { ok, error };
        }
        const refusal = this.applyIdentity();
        if (refusal) {
            log.error(`Brindor identity change could not be applied, going back: ${refusal}`);
            configuration.RestoreBrindorInstance(before);
            return { ok: false, error: refusal };
        }
        const { brindor } = configuration.Current();
        log.info(`Brindor device: instance ${brindor.instance}, name "${brindor.name}".`);
        if (instanceChanged) this.announce('brindor-identity-changed');
        return { ok, instanceChanged };
    }

    private applyIdentity(): string | undefined {
        try {
            return this.options.server.ApplyBrindorIdentity();
        } catch (error) {
            return `The device instance could not be changed: ${messageOf(error)}`;
        }
    }

    /** The configured one, unless the device has been renumbered for this run. */
    private runningInstance(): number | null {
        return this.options.server.GetHostedDevices().find(({ role }) => role === 'brindor')?.instance ?? null;
    }

    /** Without a link there is nobody to tell: the next connect announces the device. */
    private announce(reference: string): void {
        const { connections, messenger } = this.options;
        try {
            const { activeTransport } = connections.GetConnectionState();
            const instance = this.runningInstance();
            if (activeTransport && instance !== null) messenger.BACnetQueuePush(IAmTask(activeTransport, instance, reference));
        } catch (error) {
            log.warn(`The I-Am "${reference}" could not be queued: ${messageOf(error)}`);
        }
    }

    /** For changes that nobody waits for. They may come from inside a callback of the stack, which mustn't be held up. */
    private publishSoon(): void {
        const { clock } = this.options;
        const publish = () => {
            this.lastUnaskedAt = clock.elapsed();
            this.PublishState();
        };
        this.publication ??= setTimeout(
            publish,
            Math.max(0, this.lastUnaskedAt + PUBLICATION_INTERVAL_MS - clock.elapsed()),
        ).unref();
    }
}
