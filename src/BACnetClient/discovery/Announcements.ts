import { loggerObj } from '../../Common/Host/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { DiscoverySchedulerDiagnostics } from '../../Common/Records/Discovery';
import type { RequestData } from '../../Common/Records/Replies';
import { TASK_PRIORITY } from '../../Common/TaskPriorities';
import type { Clock, Messenger } from '../contracts';
import { BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION } from './DiscoveryCapabilities';
import { BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED } from './DiscoveryCapabilities';
import { MetaOfRun } from './FollowUps';
import { ObjectOfKey, type Reader } from './PropertyReads';

const PAUSE_AFTER_CANCEL_MS = 5000;
const PENDING_TTL_MS = 15000;
const MAX_PENDING_READS = 20000;
/** The marks run out, the tasks don't. A device that is not asked at once is read all the same. */
const MAX_QUEUE_LENGTH = 50000;

const FIRST_READS_PHASE = 'i-am-bootstrap';

/** How the device's objects are read depends on these two, so they are asked for as soon as it is heard. */
const FIRST_READS = [
    {
        propertyIdentifier: BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED,
        backendNotes: 'On IAm - automatically requested protocol services supported',
        referenceSuffix: 'protocol-services-supported',
    },
    {
        propertyIdentifier: BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION,
        backendNotes: 'On IAm - automatically requested protocol revision',
        referenceSuffix: 'protocol-revision',
    },
];

const logger = loggerObj.child({ label: 'DiscoveryScheduler' });

const pendingKeyOf = (deviceKey: string, propertyIdentifier: number) => `${deviceKey}::${propertyIdentifier}`;

/** Asks the devices that announce themselves for what the reading of their objects depends on. */
export class Announcements {
    /** When each read was queued, oldest first. Any of them keeps a scan from ending. */
    private readonly pending = new Map<string, number>();
    /** After a cancelled scan, for what its Who-Is still brings. By the time of day. */
    private pause = { until: 0, ignored: 0 };

    constructor(private readonly core: Reader & { clock: Clock; messenger: Pick<Messenger, 'BACnetQueueLength'> }) {}

    take(networkKey: string, discoveryRunId: string | undefined): void {
        if (!discoveryRunId && this.isPaused()) {
            this.pause.ignored++;
            logger.debug(`Ignoring I-Am bootstrap during post-clear suppression window. networkKey=${networkKey}`);
            return;
        }
        const device = ObjectOfKey(networkKeyDecoder.GetDeviceNetworkKey(networkKey) || '');
        if (!device) return logger.error(`Invalid Network Key. networkKey: ${networkKey}`);
        this.dropExpired();
        for (const { propertyIdentifier, backendNotes, referenceSuffix } of FIRST_READS) {
            if (!this.isWanted(device.networkKey, propertyIdentifier)) continue;
            const isQueued = this.core.messenger.SendReadProperty(device.networkKey, [device.target(propertyIdentifier)], {
                ...MetaOfRun(discoveryRunId),
                priority: TASK_PRIORITY.BOOTSTRAP,
                discoveryPhase: FIRST_READS_PHASE,
                reference: `discover-bootstrap-${referenceSuffix}-${device.networkKey}`,
                backendNotes,
                objectRead: 'standard-property',
            });
            // A read that failed before is dropped as a duplicate, and no answer would ever take its mark away.
            if (isQueued) this.pending.set(pendingKeyOf(device.networkKey, propertyIdentifier), this.core.clock.elapsed());
        }
    }

    /** The value has come, whoever asked for it. */
    resolve(deviceNetworkKey: string, propertyIdentifier: number): void {
        const deviceKey = networkKeyDecoder.GetDeviceNetworkKey(deviceNetworkKey);
        if (deviceKey) this.pending.delete(pendingKeyOf(deviceKey, propertyIdentifier));
    }

    /** No scan need wait any longer for a device that has just let it time out. */
    noteEnded({ parameters }: RequestData): void {
        const { _meta, networkKey = '', properties = [] } = parameters ?? {};
        if (_meta?.discoveryPhase !== FIRST_READS_PHASE) return;
        for (const { propertyIdentifier } of properties) this.resolve(networkKey, Number(propertyIdentifier));
    }

    pauseAfterCancel(): void {
        this.pause = { until: this.core.clock.now() + PAUSE_AFTER_CANCEL_MS, ignored: 0 };
    }

    endPause(): void {
        this.pause = { until: 0, ignored: 0 };
    }

    diagnostics(): Pick<
        DiscoverySchedulerDiagnostics,
        'pendingIAmBootstrapCount' | 'suppressIAmBootstrapUntilMs' | 'suppressedIAmBootstrapCount'
    > {
        this.dropExpired();
        return {
            pendingIAmBootstrapCount: this.pending.size,
            suppressIAmBootstrapUntilMs: this.pause.until,
            suppressedIAmBootstrapCount: this.pause.ignored,
        };
    }

    /** The reads. A pause goes on. */
    forget(): void {
        this.pending.clear();
    }

    private isPaused(): boolean {
        const remainingMs = this.pause.until - this.core.clock.now();
        // The upper bound keeps a clock that was set back from prolonging it.
        return remainingMs > 0 && remainingMs <= PAUSE_AFTER_CANCEL_MS;
    }

    private isWanted(deviceKey: string, propertyIdentifier: number): boolean {
        return (
            this.core.networkCatch.get(deviceKey, propertyIdentifier) == null &&
            !this.pending.has(pendingKeyOf(deviceKey, propertyIdentifier)) &&
            this.pending.size < MAX_PENDING_READS &&
            this.core.messenger.BACnetQueueLength() < MAX_QUEUE_LENGTH
        );
    }

    /** A device that has announced itself and then falls silent must not hold up the scan for ever. */
    private dropExpired(): void {
        const now = this.core.clock.elapsed();
        for (const [pendingKey, queuedAt] of this.pending) {
            if (now - queuedAt < PENDING_TTL_MS) return;
            this.pending.delete(pendingKey);
        }
    }
}
