import { BrokerNames } from '../../../Common/BrokerNames';
import { loggerObj } from '../../../Common/Host/Logger';
import { NETWORK_TYPE_SC_ENUMERATION } from '../../../Common/NetworkKey';
import type { Messenger } from '../../contracts';
import { classifyDial, ConnectionLadder } from './ConnectionLadder';
import type { BacnetScRuntimeConfig } from './HubConfiguration';
import type { HubSocket } from './HubSocket';
import { ProbeHubCertificate } from './ProbeHubCertificate';

const logger = loggerObj.child({ label: 'BacnetScAdapter' });

type SocketEvent = 'websocketConnecting' | 'websocketConnected' | 'websocketClosed';

/** What the user is told of the link: its steps and certificates, why a hub can't be had, and what its sockets go through. */
export class LinkReport {
    readonly ladder = new ConnectionLadder(() => this.emitDiagnostics());
    private config?: BacnetScRuntimeConfig;
    /** By hub, why it can't be had, until it accepts. */
    private readonly failures = new Map<string, string>();

    constructor(private readonly messenger: Pick<Messenger, 'Send' | 'ActivityLogMessage'>) {}

    get reasons(): string {
        return [...this.failures.values()].join(' ');
    }

    emitDiagnostics(): void {
        const { steps, certificates, reachedStep } = this.ladder;
        this.messenger.Send(BrokerNames.EVENT_BROKER_BACNET_SC_DIAGNOSTICS, {
            steps,
            certificates,
            reachedStep,
            primaryHub: this.config?.primaryHub ?? '',
            lastError: this.reasons,
            timestamp: new Date().toISOString(),
        });
    }

    begin(config: BacnetScRuntimeConfig): void {
        this.config = config;
        this.ladder.summarizeConfigured(config.credentials);
    }

    end(): void {
        this.failures.clear();
        // What has failed stays to be read; nothing else is under way or established any more.
        if (!this.ladder.hasFailed) this.ladder.reset();
    }

    noteAccepted(hubUri: string): void {
        logger.info(`BACnet/SC: the hub ${hubUri} has accepted us.`);
        this.failures.delete(hubUri);
    }

    /** `showsSteps` where the steps are those of this hub. */
    noteFailure({ uri, progress, config, shown }: HubSocket, raw: string, showsSteps: boolean): void {
        const { headline, ...failure } = classifyDial(raw, uri, config, progress);
        const text = `${headline} (${raw})`;
        const known = this.failures.get(uri);
        this.failures.set(uri, text);
        // A hub may be gone for days, and each try of it fails.
        if (known === undefined) logger.warn(`BACnet/SC: ${text}`);
        else if (known !== text) logger.debug(`BACnet/SC: still without ${uri}: ${text}`);
        if (!showsSteps) return;
        this.ladder.fail(failure, raw);
        const problem = known !== text && this.ladder.trustProblem;
        if (problem) logger.warn(`BACnet/SC trust anchor problem: ${problem}`);
        if (failure.step === 'tls' && known !== text) void this.showCertificate(uri, config, shown.ofHub);
    }

    /** A hub that can't be had is dialled for days: that must not push the user's own requests out of the log. */
    noteDial(hubUri: string): void {
        if (!this.failures.has(hubUri)) this.noteSocket(hubUri, 'websocketConnecting', `dialling ${hubUri}`);
    }

    noteSocket(hubUri: string, event: SocketEvent, detail: string): void {
        this.messenger.ActivityLogMessage({
            direction: event === 'websocketConnecting' ? 'outbound' : 'inbound',
            payload: {
                BACnetPacket: {
                    _networkType: NETWORK_TYPE_SC_ENUMERATION,
                    ConnectionString: hubUri,
                    SCTransportEvent: { _event: event, _detail: detail },
                },
            },
            connectionString: hubUri,
            networkType: NETWORK_TYPE_SC_ENUMERATION,
            rawBytes: '',
            broadcast: false,
            timeStamp: new Date().toISOString(),
        });
    }

    /** The user compares it with his CA. One that an earlier dial has met no longer counts. */
    private async showCertificate(hubUri: string, config: BacnetScRuntimeConfig, chain: string): Promise<void> {
        this.ladder.summarizeHub(chain, config.credentials);
        if (chain) return;
        const shown = await ProbeHubCertificate(hubUri, config);
        if (this.config === config && !this.ladder.hubCertificate) this.ladder.summarizeHub(shown, config.credentials);
    }
}
