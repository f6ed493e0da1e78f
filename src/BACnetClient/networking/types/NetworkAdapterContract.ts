import type { BacnetScCertificateSummary, BacnetScStep } from '../../../Common/Records/BacnetSc';
import type { NetworkParameters } from '../../../Common/Tasks';
import type { ShownCertificates } from '../../contracts';
import type { StationAddress } from '../../requests/BACnetConfirmRequestCatch';

/** A confirmed request on its way, by the link's address, the device behind that, and the invoke id. */
export interface SentRequest {
    connectionString: string;
    station: StationAddress;
    invokeId: number;
}

/** What an adapter tells without being asked. A reason is a sentence for the user. */
export interface AdapterReports {
    /** A frame has arrived for `RecvMessage`: the stack is ticked without waiting for its timer. */
    frameWaiting(): void;
    /** On a bus a request waits for our turn: only now can it be answered. */
    requestLeft(request: SentRequest): void;
    /** The way by which the answers to all that is out would come has ended. The link may have another one already. */
    answersLost(): void;
    /** The link was up, and has gone without a `Disconnect`. */
    linkLost(reason: string): void;
    /** The link tries by itself to come back; `linkResumed` tells when it has. */
    linkInterrupted(reason: string): void;
    linkResumed(): void;
    /** Its cable may lead to another network by now. After so long an absence that this is likely, what was asked for on it ends. */
    linkMoved(mayBeElsewhere?: boolean): void;
    /** The link is up but can't reach everybody, or has no turn to send, for this reason; without one it can again. */
    turnsChanged(problem?: string): void;
    /** The other side has turned down a connect, also one whose `Connect` has completed already. */
    connectRefused(reason: string): void;
}

export interface ReceiveBufferStats {
    queueLength: number;
    queueBytes: number;
    droppedMessages: number;
    droppedBytes: number;
    maxQueueMessages: number;
    maxQueueBytes: number;
}

export interface ScTestResult {
    ok: boolean;
    steps: BacnetScStep[];
    certificates: BacnetScCertificateSummary[];
    message: string;
    raw?: string;
    summary?: string;
    remedy?: string;
    hubUri: string;
}

/** Nothing can be sent, though the link is up: for a moment, while it changes hubs, or until a hub or the token comes back. */
export type Gap = 'short' | 'long';

/** One data link. `SendMessage` and `RecvMessage` run inside the stack's callbacks: they answer at once, with 0 for any problem. */
export interface NetworkAdapterContract {
    IsConnected(): boolean;
    /** False, or an error whose message is for the user, when the link is not up. It may write into the parameters. */
    Connect(networkParameters: NetworkParameters): Promise<boolean>;
    /** Fails only when the link could not be released. */
    Disconnect(): Promise<void>;
    DescribeConnectionString(connectionStringBuffer: Uint8Array): string | false;
    /** The octets accepted for sending. */
    SendMessage(
        message: Uint8Array,
        messageLength: number,
        connectionStringBuffer: Uint8Array,
        connectionStringLength: number,
        networkType: number,
        broadcast: boolean,
    ): number;
    /** Takes one frame off the receive queue and answers its length. The lengths and the type are areas of one octet. */
    RecvMessage(
        message: Uint8Array,
        maxMessageLength: number,
        sourceConnectionString: Uint8Array,
        sourceConnectionStringLength: Uint8Array,
        destinationConnectionString: Uint8Array,
        destinationConnectionStringLength: Uint8Array,
        maxConnectionStringLength: number,
        networkType: Uint8Array,
    ): number;
    /** Called once, by the registry. */
    ReportTo(reports: AdapterReports): void;
    GetGap?(): Gap | undefined;
    /** Requests leave, but no other station is heard where there were some. */
    HearsNobody?(): boolean;
    /** Before a change leaves: has `linkMoved` tell of another network that nobody knows of yet. */
    LookForReturn?(): void;
    /** Whether a capture is written. It may have ended by itself. */
    IsRecording?(): boolean;
    /** Ends a `Connect` that waits for others: it fails at once. */
    CancelConnect?(): void;

    /** BACnet/IP. */
    getReceiveBufferStats?(): ReceiveBufferStats;
    /** The address that peers see as our source, while the link is up. */
    GetOwnConnectionString?(): Uint8Array | null;
    /** Bound to all adapters, a link has as many addresses. */
    IsOwnConnectionString?(octets: Uint8Array): boolean;
    IsBroadcastHost?(host: string): boolean;
    BroadcastProblem?(): Promise<string>;
    /** This computer's IP addresses, as far as others can see them; behind a hub its virtual one, in hex. */
    GetOwnHosts?(): string[];
    /** No adapter has an address: there is nobody else. */
    IsAlone?(): boolean;
    /**
     * Bound to all adapters, the link is heard in every subnet, while a broadcast leaves by the default route alone. Notes the
     * subnets that there are now, and answers by which addresses the others of them are reached.
     */
    NoteSubnets?(): Uint8Array[];
    /** Whether a question to the noted subnets has gone to the peer's too. */
    HasAsked?(peer: Uint8Array): boolean;
    /** MS/TP. */
    ResetObservedMacs?(): void;
    /** Answers how to ask whether all that the link was given until now has had its turn on the bus. */
    NoteGiven?(): () => boolean;
    /** Takes a request back that has timed out before it could leave. Answers how to ask whether that is done; `requestLeft` has told by then of one that was leaving. */
    Withdraw?(request: SentRequest): () => boolean;
    /** BACnet/SC. */
    GetHubConnectionString?(): Uint8Array | null | undefined;
    GetLocalVmac?(): Uint8Array | null;
    IsAtFailoverHub?(): boolean;
    GetShownCertificates?(): ShownCertificates | undefined;
    EnsureDeviceUuidConfigured?(networkParameters: NetworkParameters): Promise<unknown>;
    TestConnection?(networkParameters: NetworkParameters): Promise<ScTestResult>;
}

/** A link that can list what it may be opened on. */
export interface InterfaceBACnetNetworkLayer<Adapters> extends NetworkAdapterContract {
    GetAdapters(): Promise<Adapters>;
}
