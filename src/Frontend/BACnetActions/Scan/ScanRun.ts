import type { NetworkTypeName } from '../../../Common/NetworkKey';
import type { DiscoveryProgress } from '../../../Common/Records/Discovery';
import type { CommandResult } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';
import { logger } from '../../bridge';
import { TransportLabel } from '../../Common/NetworkSelection';
import type { ScanOutcome, SendFailure } from '../../Common/Wording/ScanNotifications';
import type { PropertyMap } from '../../stores/PropertyMap';
import { useBrindorStore } from '../../stores/Brindor';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { NoteUnheard } from '../../stores/MuteDevices';
import { useNetworkStateStore } from '../../stores/NetworkState';
import type { Queue } from '../../stores/Queue';
import { SettingSeconds } from '../../stores/SettingSeconds';
import { ClearDiscoveryCache, ClearQueue, SendDiscoverDevices, SendDiscoverObjects, SendReadProperty } from '../Senders';
import { Answers } from './Answers';
import * as Tasks from './ScanTasks';
import { Sightings } from './Sightings';

const FEED_TASKS = 100;
const FEED_INTERVAL_MS = 10;
/** No more are fed while so many wait in the client: a slow bus would have the whole site stand in its queue. */
const MAX_WAITING_TASKS = 20_000;
const RUN_TICK_MS = 500;
const DISCOVERY_RUN_IDLE_TICKS_REQUIRED = 2;
/** Counted in ticks, not in time, so that a page that stood still doesn't blame the client. */
const MAX_UNANSWERED_TICKS = 120;
/** A lost token comes back within half a minute at the lowest rate, and a hub after a restart. */
const MAX_STALLED_TICKS = 120;
/** The client forgets a read that follows an I-Am after 15 s; devices that keep announcing themselves hold up no longer. */
const MAX_BOOTSTRAP_TICKS = 32;
const QUEUE_TICK_MS = 250;
/** Whose old values go at once: then the window takes clicks. */
const DEVICES_PER_SLICE = 50;
const MAX_QUEUE_TICKS = 20;
/** Devices whose I-Am comes late are read in a further round. */
const MAX_DEVICE_ROUNDS = 3;

export interface ScanParts {
    properties: PropertyMap;
    queue: Queue;
    /** Asks the client how far it has got. Answers the number that the client's answer will carry. */
    RequestBackendDiscoveryProgress(): number;
}

/** One scan, from the Who-Is to the last property. It only sends tasks and watches how much of its work is left. */
export class ScanRun {
    readonly id: string;
    message = '';
    /** 1 devices, 2 objects, 3 properties. */
    step = 0;
    /** Requests still to be sent, answered or applied; -1 while it waits for I-Am replies. */
    tasksCount = -1;
    readonly sendFailures: SendFailure[] = [];
    readonly sightings = new Sightings();
    readonly answers = new Answers();
    /** Never rejects. */
    readonly ended: Promise<ScanOutcome>;

    private readonly options: Tasks.ScanOptions;
    private stopped?: { reason?: string };
    private askedOn: readonly NetworkTypeName[] = [];
    /** The networks whose Who-Is hasn't left the client. */
    private readonly unasked = new Set<string>();
    private wake?: () => void;
    /** Read tasks: all that the phases so far are to send, and those sent. */
    private planned = 0;
    private fed = 0;
    private idleTicks = 0;
    private bootstrapTicks = 0;
    /** Without a break, while the link could send nothing. */
    private stalledTicks = 0;
    /** For each question still open, how many tasks had been fed when it was asked. */
    private readonly questions = new Map<number, number>();
    /** The client's latest answer, which covers the first `fed` tasks. */
    private report = { fed: 0, work: 0 };

    constructor(
        options: Tasks.ScanOptions,
        private readonly parts: ScanParts,
    ) {
        this.id = options.discoveryRunId ?? Tasks.CreateDiscoveryRunId();
        this.options = { ...options, discoveryRunId: this.id };
        logger.debug(`Handling Discovery ${JSON.stringify({ ...this.options, networks: undefined })}`);
        this.ended = this.run();
    }

    get isOfOneDevice(): boolean {
        return !this.options.devices;
    }

    /** No further phase starts, and this run's waiting tasks leave the client's queue. With a reason it counts as failed. */
    Cancel(reason?: string): void {
        if (this.stopped) return;
        this.stopped = { reason };
        ClearQueue(this.id);
        this.wake?.();
    }

    /** Messages keep their order: an answer counts every task that was sent before its question. */
    TakeProgress(progress: DiscoveryProgress, asked: number | undefined): void {
        const fed = this.questions.get(asked ?? -1);
        if (fed === undefined) return;
        this.questions.delete(asked ?? -1);
        const work =
            (progress.totalPendingByDiscoveryRunId[this.id] ?? 0) + (progress.activeConfirmedByDiscoveryRunId[this.id] ?? 0);
        this.report = { fed, work };
        this.tasksCount = this.planned - fed + work + this.parts.queue.LengthForDiscoveryRun(this.id);

        const awaitsBootstrap = progress.discoveryRunId === this.id && progress.pendingIAmBootstrapCount > 0;
        const isIdle = this.tasksCount === 0 && !(awaitsBootstrap && ++this.bootstrapTicks < MAX_BOOTSTRAP_TICKS);
        this.idleTicks = isIdle ? this.idleTicks + 1 : 0;
    }

    /** What became of the Who-Is on a network. */
    TakeWhoIsResult(network: string, { ok, reason = '' }: Pick<CommandResult, 'ok' | 'reason'>): void {
        this.unasked.delete(network);
        this.wake?.();
        if (ok) return;
        this.sendFailures.push({ network, reason });
        logger.warn(`Discovery: the Who-Is on ${TransportLabel(network)} wasn't sent: ${reason || 'no reason given'}`);
    }

    private async run(): Promise<ScanOutcome> {
        try {
            this.clearCache();
            await this.discoverDevices();
            const isThorough = this.options.devicesObjectsAndProperties;
            if (!isThorough) logger.debug('Discover Device Objects Properties Not Enabled');
            let rounds = 0;
            do {
                if (isThorough) await this.discoverObjectsAndProperties();
                // For the I-Am replies of a scan for devices alone, and for stragglers.
                await this.pause(SettingSeconds('discoveryTimeout') * 1000);
            } while (isThorough && ++rounds < MAX_DEVICE_ROUNDS && this.unreadDevices().length > 0);
            // A restart, noise or a slow line would pass for a way that no long answer gets through.
            await this.feed(this.sightings.MissedReads(), read =>
                SendReadProperty(Tasks.ConfigureMissedRead(this.options, read)),
            );
            for (const [index, key] of this.sightings.Complete().entries()) {
                this.answers.DropTheRest(key, this.parts.properties);
                if (index % DEVICES_PER_SLICE === DEVICES_PER_SLICE - 1) await this.pause(0);
            }
        } catch (error) {
            this.Cancel(messageOf(error));
        }
        const { reason: error } = this.stopped ?? {};
        if (error) logger.error(`Discovery ${this.id} failed: ${error}`);
        const cancelled = this.stopped !== undefined && !error;
        this.stopped ??= {};
        const { sendFailures, sightings } = this;
        const asksForUs = Tasks.AsksForOneDevice(this.options, useBrindorStore().brindorInstance);
        const asksOneAddress = this.options.properties?.addressRequested === true;
        return {
            ...{ cancelled, error, sendFailures, askedOn: this.askedOn, asksForUs, asksOneAddress },
            ...sightings.Summary(this.parts.properties),
        };
    }

    private clearCache(): void {
        const { networkKey } = this.options;
        const reference = networkKey ? `clear-discovery-cache-${networkKey}` : 'clear-discovery-cache';
        ClearDiscoveryCache({
            networkKey,
            _meta: { ...Tasks.ConfigureMeta(this.options, 'clear-cache'), priority: 0, reference },
        });
    }

    private async discoverDevices(): Promise<void> {
        const { devices, devicesObjectsAndProperties, networks, networkConnectionStates, properties } = this.options;
        if (!devices) return logger.debug('Discover Devices Not Enabled');
        const names = Tasks.GetEnabledNetworks(networks, networkConnectionStates);
        logger.debug(`Enabled Networks ${JSON.stringify(names)}`);
        if (names.length === 0) throw new Error('No network is connected, so nothing was asked. Connect, then scan again.');
        this.step = 1;
        if (properties?.addressRequested && !properties.targetAddress) {
            logger.warn("Discovery: one address was chosen but it isn't a valid IPv4 address; nothing was sent.");
            this.message = 'Enter a valid IP address to scan one address.';
            this.sendFailures.push({ network: 'IP', reason: this.message });
            return;
        }
        this.askedOn = names;
        for (const name of names) {
            if (properties?.addressRequested && name !== 'IP')
                logger.debug(`Discovery: one address was chosen, so ${name} is not scanned.`);
            else {
                SendDiscoverDevices(Tasks.ConfigureDiscoverDevices(this.options, name));
                this.unasked.add(name);
            }
        }
        const identityRead = names.includes('IP') && Tasks.ConfigureIdentityRead(this.options);
        if (identityRead) SendReadProperty(identityRead);
        this.message = 'Step 1 of 3: finding devices ...';
        // A link without its token, or its hub, takes none yet.
        while (this.unasked.size > 0) {
            await this.pause(RUN_TICK_MS);
            if (this.unasked.size > 0) this.ask();
        }
        this.tasksCount = -1;

        const seconds = SettingSeconds('discoveryTimeout');
        this.message = `Step 1 of 3: finding devices. Waiting ${seconds} seconds for I-Am replies ...`;
        if (!devicesObjectsAndProperties) return;
        await this.pause(seconds * 1000);
        this.message = 'Step 1 of 3 done: devices found ...';
        await this.WaitForQueue();
    }

    private async discoverObjectsAndProperties(): Promise<void> {
        const devices: string[] = [];
        this.step = 2;
        this.message = "Step 2 of 3: reading each device's objects ...";
        for (let round = 0; round < MAX_DEVICE_ROUNDS; round++) {
            const keys = this.unreadDevices();
            for (const key of keys) {
                this.sightings.Note(key, 'read');
                if (this.options.devices && !this.sightings.Has(key, 'announced')) NoteUnheard(key);
            }
            await this.SendDiscoverObjectsByConnection(keys, 'objects');
            devices.push(...keys);
        }
        if (this.planned === 0) logger.debug('No Network Keys Found in Properties List');

        this.step = 3;
        this.message = 'Step 3 of 3: reading the properties of each object ...';
        const { isReplaced } = useDeviceHealthStore();
        await this.SendDiscoverObjectsByConnection(
            Tasks.GetObjectPropertiesFromPropertiesList(
                this.parts.properties,
                devices.filter(key => !this.sightings.IsGone(key) && !isReplaced(key)),
            ),
            'properties',
        );
    }

    private unreadDevices(): string[] {
        const hasAnnounced = (key: string) => this.sightings.Has(key, 'announced');
        return Tasks.GetDeviceNetworkKeysFromPropertiesList(this.parts.properties, this.options, hasAnnounced).filter(
            key => !this.sightings.Has(key, 'read'),
        );
    }

    private SendDiscoverObjectsByConnection(keys: readonly string[], phase: string): Promise<void> {
        return this.feed(keys, key => {
            // Two lost frames must not pass for a device that is gone: that would cost it all its values.
            const retryCount = phase === 'objects' && !this.sightings.Has(key, 'announced') ? 1 : undefined;
            SendDiscoverObjects(Tasks.ConfigureObjectsOrProperties(this.options, key, phase, retryCount));
        });
    }

    /** Sends one task for each item, a few at a time, and ends when the client has done them and their replies are applied. */
    private async feed<Item>(items: readonly Item[], send: (item: Item) => void): Promise<void> {
        if (items.length === 0) return;
        const start = this.fed;
        this.planned += items.length;
        this.tasksCount = items.length;
        this.idleTicks = this.bootstrapTicks = 0;
        let nextTick = 0;

        while (this.idleTicks < DISCOVERY_RUN_IDLE_TICKS_REQUIRED) {
            const hasRoom = this.report.work + this.fed - this.report.fed < MAX_WAITING_TASKS;
            for (const item of hasRoom ? items.slice(this.fed - start, this.fed - start + FEED_TASKS) : []) {
                send(item);
                this.fed++;
            }
            if (performance.now() >= nextTick) {
                this.ask();
                nextTick = performance.now() + RUN_TICK_MS;
            }
            await this.pause(hasRoom && this.fed < this.planned ? FEED_INTERVAL_MS : QUEUE_TICK_MS);
        }
    }

    private ask(): void {
        const { linkTrouble } = useNetworkStateStore();
        // Where nobody is heard, the questions leave all the same.
        this.stalledTicks = linkTrouble && linkTrouble.kind !== 'unheard' ? this.stalledTicks + 1 : 0;
        if (this.stalledTicks >= MAX_STALLED_TICKS) throw new Error(linkTrouble?.message);
        if (this.questions.size >= MAX_UNANSWERED_TICKS) throw new Error("The BACnet client doesn't answer.");
        this.questions.set(this.parts.RequestBackendDiscoveryProgress(), this.fed);
    }

    /** Until the I-Am replies are applied; other traffic may never let the queue run empty. */
    private async WaitForQueue(): Promise<void> {
        for (let tick = 0; tick < MAX_QUEUE_TICKS && this.parts.queue.Length() > 0; tick++) await this.pause(QUEUE_TICK_MS);
    }

    /** Throws when the run has been stopped. */
    private async pause(ms: number): Promise<void> {
        if (!this.stopped) {
            await new Promise<void>(resolve => {
                const timer = setTimeout(resolve, ms);
                this.wake = () => {
                    clearTimeout(timer);
                    resolve();
                };
            });
        }
        if (this.stopped) throw new Error('The scan was stopped.');
    }
}
