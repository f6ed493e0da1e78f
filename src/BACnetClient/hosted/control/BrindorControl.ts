import { BrokerNames } from '../../../Common/BrokerNames';
import { loggerObj } from '../../../Common/Host/Logger';
import type {
    BrindorRequestResult,
    BrindorState,
    SetIdentityRequest,
    VirtualDeviceRequest,
} from '../../../Common/Records/BrindorState';
import type { ConnectionState } from '../../../Common/Records/Network';
import { messageOf, traceOf } from '../../../Common/Unknown';
import type { BrindorConfiguration } from '../../config/BrindorConfiguration';
import type { Clock, ConnectionReports, Messenger } from '../../contracts';
import type { BACnetServer } from '../server/BACnetServer';
import { CREATABLE_OBJECT_TYPES, DEVICE_TEMPLATES } from '../objects/DeviceTemplates';
import { ObjectsOf } from '../objects/ObjectDatabase';
import type { VirtualDeviceParts } from '../virtual/CreateVirtualDevices';
import type { News } from '../virtual/Summary';
import { IAmTask } from './Announcements';
import { ReadNumber } from './ReadNumber';
import { SelfTests, type RunTrendLogSelfTest } from './SelfTests';
import { VirtualDeviceRequests, type Outcome } from './VirtualDeviceRequests';

const log = loggerObj.child({ label: 'BrindorControl' });

/** Every state is the whole state, and a peer can write as fast as its link allows. */
export const PUBLICATION_INTERVAL_MS = 250;
export const STARTUP_I_AM_DELAY_MS = 10000;
/** A cable that was just plugged in, or an adapter that has just woken up, passes nothing on yet. */
const SETTLING_MS = 5000;
/** More would hold up the main window. */
const OBJECTS_AT_ONCE = 500;
const EVERYTHING: News = { hasObjects: () => true, hasRequests: () => true };

export interface ControlOptions {
    messenger: Pick<Messenger, 'Send' | 'BACnetQueuePush' | 'RegisterBrindorConfigCallbacks'>;
    clock: Clock;
    configuration: BrindorConfiguration;
    server: Pick<BACnetServer, 'ApplyBrindorIdentity' | 'GetHostedDevices'>;
    connections: ConnectionReports;
    virtual: VirtualDeviceParts;
    runSelfTest: RunTrendLogSelfTest;
}

/** The main window's view of the Brindor device, and its requests to change it. The only answer is a published state. */
export class BrindorControl {
    private isRegistered = false;
    private isAnswering = false;
    private publication: NodeJS.Timeout | undefined;
    private lastUnaskedAt = -Infinity;
    /** Why the Brindor device announces itself next. */
    private news = 'brindor-connected-i-am';
    private startupIAm: NodeJS.Timeout | undefined;
    private settling: NodeJS.Timeout | undefined;
    /** The virtual devices whose objects the main window doesn't have as they are, the longest waiting first. */
    private readonly outdated = new Set<string>();
    /** The history that the main window has of each virtual device. */
    private readonly toldRequests = new Map<string, number>();
    /** Virtual devices that a request has changed: whoever asked sees them with the answer. */
    private readonly asked = new Set<string>();
    private readonly subscriptions: (() => void)[] = [];
    private readonly selfTests: SelfTests;
    private readonly requests: VirtualDeviceRequests;

    constructor(private readonly options: ControlOptions) {
        const { clock, configuration, virtual, runSelfTest } = options;
        this.selfTests = new SelfTests({
            clock,
            network: virtual.network,
            runningInstance: virtual.manager.InstanceInStack,
            run: runSelfTest,
            ended: () => this.PublishState(),
        });
        this.requests = new VirtualDeviceRequests(configuration, virtual, this.selfTests);
    }

    Register(): void {
        if (this.isRegistered) return;
        this.isRegistered = true;
        const { messenger, configuration, connections, virtual } = this.options;
        messenger.RegisterBrindorConfigCallbacks(
            () => {
                this.outdateAll();
                this.toldRequests.clear();
                this.PublishState();
            },
            request => this.SetIdentity(request),
            request => void this.VirtualDeviceRequest(request),
            () => configuration.ResetToDefaults(),
        );
        this.outdateAll();
        this.subscriptions.push(
            configuration.OnObjectsChanged(id => (this.isAnswering ? this.asked : this.outdated).add(id)),
            configuration.OnSaveStatus(() => (this.isAnswering ? this.PublishState() : this.PublishSoon())),
            virtual.remoteSources.OnChange(() => {
                this.outdateAll();
                this.PublishSoon();
            }),
            connections.OnConnectionStateChanged(() => this.PublishState()),
            connections.OnConnectionStateChanged(this.followConnection()),
        );
        virtual.Register();
        virtual.manager.StartAll();
    }

    Stop(): void {
        for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe();
        clearTimeout(this.publication);
        clearTimeout(this.startupIAm);
        clearTimeout(this.settling);
        this.options.virtual.Stop();
    }

    BuildState(lastResult?: BrindorRequestResult, news: News = EVERYTHING): BrindorState {
        const { configuration, connections, server, virtual } = this.options;
        const { brindor } = configuration.Current();
        const { activeTransport, sessionId } = connections.GetConnectionState();
        return {
            brindor: { instance: brindor.instance, name: brindor.name },
            firstRun: configuration.IsFirstRun(),
            saveStatus: configuration.SaveStatusNow(),
            activeTransport,
            sessionId,
            hostedDevices: server.GetHostedDevices().map(device => {
                const found = virtual.network.NetworkKeyForDevice(device.instance);
                return found.ok ? { ...device, networkKey: found.networkKey } : device;
            }),
            ownHosts: virtual.network.OwnHosts(),
            simulation: virtual.Summary(news),
            templates: DEVICE_TEMPLATES.map(({ key, label, description }) => ({ key, label, description })),
            creatableObjectTypes: Object.entries(CREATABLE_OBJECT_TYPES).map(([objectType, { label, kind, group }]) => ({
                objectType,
                label,
                kind,
                group,
            })),
            selfTests: this.selfTests.States(),
            ...(lastResult && { lastResult }),
        };
    }

    PublishState(lastResult?: BrindorRequestResult): BrindorState {
        // This one tells all that a waiting one would.
        clearTimeout(this.publication);
        this.publication = undefined;
        const told = this.takeOutdated();
        const state = this.BuildState(lastResult, {
            hasObjects: id => told.has(id),
            hasRequests: (id, revision) => {
                const isNews = this.toldRequests.get(id) !== revision;
                this.toldRequests.set(id, revision);
                return isNews;
            },
        });
        this.options.messenger.Send(BrokerNames.EVENT_BROKER_BRINDOR_CONFIG_STATE, state);
        if (this.outdated.size > 0) this.PublishSoon();
        return state;
    }

    SetIdentity(request: SetIdentityRequest | undefined): BrindorState {
        return this.answer(request, () => this.changeIdentity(ReadNumber(request?.instance)));
    }

    /** Answered by one published state: at once, or when the network has been asked. */
    async VirtualDeviceRequest(request: VirtualDeviceRequest | undefined): Promise<void> {
        const given = request ?? ({} as VirtualDeviceRequest);
        const fail = (error: unknown): Outcome => {
            log.error(`Virtual device request failed: ${traceOf(error)}`);
            return { ok: false, error: `The request failed: ${messageOf(error)}` };
        };
        let later: Promise<Outcome> | undefined;
        const carryOut = (): Outcome | undefined => {
            try {
                const outcome = this.requests.CarryOut(given);
                if (!(outcome instanceof Promise)) return outcome;
                later = outcome;
                return undefined;
            } catch (error) {
                return fail(error);
            }
        };
        const outcome = this.whileAnswering(carryOut) ?? (await later!.catch(fail));
        if (!outcome.ok) log.warn(`Virtual device request ${given.action} refused: ${outcome.error}`);
        this.publishResult(given, outcome);
    }

    /** Nobody else on the network has its instance. */
    AnnounceBrindor = (): void => this.announce(this.news);

    /** Once more, a while after the device has come up: for those who missed the I-Am of the connect. */
    ScheduleStartupIAm(): void {
        this.startupIAm = setTimeout(() => this.announce('server-startup-i-am'), STARTUP_I_AM_DELAY_MS).unref();
    }

    /** A link can outlive a change of its cable, and a sleep of this computer: we may be at another site. */
    NoteMove(): void {
        const { presence } = this.options.virtual;
        presence.Stop();
        clearTimeout(this.settling);
        // Our own address may be another one already.
        this.PublishState();
        this.settling = setTimeout(() => {
            log.info('The link may lead to another network by now: asking it anew before our devices speak up.');
            presence.ChangeNetwork();
            this.PublishState();
        }, SETTLING_MS).unref();
    }

    /** For changes that nobody waits for. They may come from inside a callback of the stack, which mustn't be held up. */
    PublishSoon(): void {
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

    private outdateAll(): void {
        for (const { id } of this.options.configuration.virtualDevices.List()) this.outdated.add(id);
    }

    private takeOutdated(): Set<string> {
        const { virtualDevices } = this.options.configuration;
        const taken = new Set(this.asked);
        this.asked.clear();
        let room = OBJECTS_AT_ONCE;
        for (const id of this.outdated) {
            if (room <= 0) break;
            room -= ObjectsOf(virtualDevices.FindVirtualDevice(id)?.objects ?? {}).length;
            taken.add(id);
        }
        for (const id of taken) this.outdated.delete(id);
        return taken;
    }

    /** The reconnect of a transport reports that none is active in between. */
    private followConnection(): (state: ConnectionState) => void {
        let last: ConnectionState['activeTransport'] = null;
        return ({ activeTransport }) => {
            if (activeTransport === last) return;
            last = activeTransport;
            clearTimeout(this.settling);
            this.news = 'brindor-connected-i-am';
            this.options.virtual.presence.ChangeNetwork();
        };
    }

    private answer(request: { requestId?: unknown } | undefined, carryOut: () => Outcome): BrindorState {
        return this.publishResult(request, this.whileAnswering(carryOut));
    }

    /** What a request changes is published at once: whoever asked sees it pending first. */
    private whileAnswering<T>(work: () => T): T {
        this.isAnswering = true;
        try {
            return work();
        } finally {
            this.isAnswering = false;
        }
    }

    private publishResult(request: { requestId?: unknown } | undefined, outcome: Outcome): BrindorState {
        const requestId = request?.requestId;
        return this.PublishState({ ...(typeof requestId === 'string' && { requestId }), ...outcome });
    }

    private changeIdentity(instance: number | undefined): Outcome {
        const { configuration } = this.options;
        const before = configuration.BrindorInstance();
        const { ok, error, instanceChanged } = configuration.SetBrindorIdentity({ instance });
        if (!ok) {
            log.warn(`Brindor identity change refused: ${error}`);
            return { ok, error };
        }
        const wasRunning = this.runningInstance() !== null;
        const refusal = this.applyIdentity();
        if (refusal) {
            log.error(`Brindor identity change could not be applied, going back: ${refusal}`);
            configuration.RestoreBrindorInstance(before);
            return { ok: false, error: refusal };
        }
        const { brindor } = configuration.Current();
        if (instanceChanged) this.redirectAlarms(before);
        // Without our own device they could not.
        if (!wasRunning) this.options.virtual.manager.StartAll();
        log.info(`Brindor device: instance ${brindor.instance}, name "${brindor.name}".`);
        if (instanceChanged) {
            this.news = 'brindor-identity-changed';
            this.options.virtual.presence.Claim([brindor.instance!]);
        }
        return { ok, instanceChanged };
    }

    /** The alarms of the virtual devices are addressed to the Brindor device. */
    private redirectAlarms(before: number | null): void {
        const { configuration, virtual } = this.options;
        const now = configuration.BrindorInstance();
        if (now === null) return;
        for (const device of configuration.virtualDevices.FollowInstance(before, now))
            virtual.objects.RebuildNotificationClasses(device);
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

    /** Not while another device has its instance. Without a link there is nobody to tell: the next connect announces it. */
    private announce(reference: string): void {
        const { connections, messenger, virtual } = this.options;
        try {
            const { activeTransport } = connections.GetConnectionState();
            const instance = this.runningInstance();
            if (!activeTransport || instance === null || !virtual.presence.IsFree(instance)) return;
            const task = IAmTask(activeTransport, instance, reference);
            const where = `${activeTransport} (${task.parameters.networkKey})`;
            log.info(`Announcing the Brindor's device ${instance} on ${where} now that it is connected.`);
            messenger.BACnetQueuePush(task);
        } catch (error) {
            log.warn(`The I-Am "${reference}" could not be queued: ${messageOf(error)}`);
        }
    }
}
