/*
 * Carries BACnet messages over an MS/TP serial bus by joining a thread that runs the bus, an
 * adapter with the rules of joining and leaving, and a watch that judges trouble from the thread's
 * counters. Sends and receives go to the thread and are counted on the way back. A timer reads the
 * thread's status once a second, publishes it as statistics and turns changes into notifications
 * and reports. A faster timer runs while a capture is wanted and moves raw frames into a pcap
 * file. Reports reach somebody once ReportTo has been called; until then they are dropped.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import { appPaths } from '../../../Common/Host/Paths';
import { NETWORK_TYPE_MSTP_ENUMERATION as MSTP } from '../../../Common/NetworkKey';
import { LEFT_OUT, NameStations, NO_TOKEN, RX_NO_TOKEN, STATION_TROUBLES, UNHEARD } from '../../../Common/Records/Mstp';
import { SanitizeSettingsForLogging } from '../../../Common/Settings';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import type { NetworkParameters } from '../../../Common/Tasks';
import { isRecord, messageOf } from '../../../Common/Unknown';
import { MSTPThread } from '../../../Platform/MSTPThread';
import type { Messenger } from '../../contracts';
import { ConnectionBufferToConnectionString } from '../../requests/Connections';
import { linkTypes } from '../core/PcapFormat';
import { PcapSessionRecorder } from '../core/PcapSessionRecorder';
import { NotifyEndedCapture, SendNotification } from '../errors/ConnectionNotices';
import type { AdapterReports, NetworkAdapterContract, SentRequest } from '../types/NetworkAdapterContract';
import { BacnetMstpAdapter, UNREADABLE } from './BacnetMstpAdapter';
import { TrunkWatch, type Trouble } from './TrunkWatch';

const logger = loggerObj.child({ label: 'BACnetMSTP' });

/**
 * TrunkWatch counts looks, not time: its limits of 2, 3 and 60 looks mean about as many seconds as
 * long as this stays at 1000.
 */
const MAINTENANCE_INTERVAL_MS = 1000;
const DRAIN_INTERVAL_MS = 100;
/**
 * Bounds one drain, so that a steady flow of frames can't hold the event loop. With a drain every
 * 100 ms, up to 10,000 frames a second can still be taken.
 */
const MAX_DRAINED = 1000;
const RAW_FRAME_SIZE = 1024;
/**
 * Room for the whole status as JSON. A text that is cut short doesn't parse, and readStatus then
 * gives an empty status.
 */
const STATUS_SIZE = 4096;
/** Each takes the place of the one before. */
const TRUNK_NOTIFICATION = 'mstp-no-token';
const TOKEN_RECEIVED = {
    heading: 'MS/TP token received',
    message: 'This station now gets the token: requests and scans reach the devices on the bus.',
};
const OPEN_DIAGNOSTICS = { label: 'Open MS/TP diagnostics', type: 'dialog', href: '#mstp-diagnostics' } as const;
const HEARD_AGAIN = { heading: 'MS/TP: heard again', message: 'Other stations are heard on the trunk again.' };

export interface BACnetMSTPParts {
    messenger: Pick<Messenger, 'StatsSet' | 'StatsIncrement' | 'SendBACnetMessageQueue'>;
    /**
     * Without it the constructor makes an MSTPThread. The mapped type drops private members, so a
     * plain object with the same public methods will do.
     */
    thread?: Pick<MSTPThread, keyof MSTPThread>;
    serialPortService?: ConstructorParameters<typeof BacnetMstpAdapter>[0]['serialPortService'];
}

/** The statistics that follow the thread's totals: path below "MSTP", and counter. */
const mirrored = [
    [['Messages', 'Sent'], 'sentFrames'],
    [['Messages', 'Recv'], 'recvFrames'],
    [['Bytes', 'Sent'], 'sentBytes'],
    [['Bytes', 'Recv'], 'recvBytes'],
    [['APDU', 'Sent'], 'sentAPDU'],
    [['APDU', 'Recv'], 'recvAPDU'],
    [['Frames', 'InvalidRecv'], 'recvInvalidFrame'],
] as const;

type Status = ReturnType<CBACnetMSTP['readStatus']>;

/** The MS/TP data link (clause 9). The bus itself is the thread's. */
export class CBACnetMSTP implements NetworkAdapterContract {
    private readonly thread: Pick<MSTPThread, keyof MSTPThread>;
    private readonly mstpAdapter: BacnetMstpAdapter;
    private readonly mstpPcapRecorder: PcapSessionRecorder;
    /**
     * The timers of the running connect. GetGap also takes an empty set as the sign that the link
     * isn't in use, even if the port is still held.
     */
    private readonly timers = new Set<NodeJS.Timeout>();
    /**
     * Set by a connect that succeeds and not cleared on leaving, so GetOwnConnectionString asks
     * IsConnected before it gives this out.
     */
    private ownAddress?: Uint8Array;
    private reports?: AdapterReports;
    /**
     * Replaced at each successful connect, so that counts and times begin anew.
     */
    private watch = new TrunkWatch();
    /** Whose trunk that is. */
    private port?: unknown;
    /** What the user has been told of. */
    private trouble?: Trouble;
    /** Stations that he has been told of since the connect, each with its trouble. */
    private readonly named = new Set<string>();
    /** No other station is heard: the cable isn't plugged in, or the others are off. */
    private isAlone = false;

    constructor(private readonly parts: BACnetMSTPParts) {
        const thread = (this.thread = parts.thread ?? new MSTPThread());
        logger.info(`BACnetMSTP constructor. MSTPThread Version: ${thread.GetVersion()}`);
        this.mstpAdapter = new BacnetMstpAdapter({
            configure: (...settings) => thread.Configure(...settings),
            getLastConfigureError: () => thread.GetLastConfigureError(),
            // Read when an error sentence is made, so the sentence lists the stations that the
            // status names at that moment.
            addressesHeard: () => this.readStatus().observedSourceMacs?.list ?? [],
            serialPortService: parts.serialPortService,
        });
        this.mstpPcapRecorder = new PcapSessionRecorder(linkTypes.mstp, {
            onFailure: error => NotifyEndedCapture(parts.messenger, error),
        });
        thread.Listen({
            frameWaiting: () => this.reports?.frameWaiting(),
            // The thread names a station by number, the reports by text: 5 becomes "5". Withdraw
            // turns it back.
            requestLeft: ({ mac, ...request }) => {
                // The watch calls the trunk unheard only after a request has gone out while we
                // were alone, so it has to learn of each one.
                this.watch.noteRequest();
                this.reports?.requestLeft({ connectionString: String(mac), ...request });
            },
            lost: reason => this.lose(reason),
            log: text => logger.warn(text),
        });
    }

    ReportTo = (reports: AdapterReports) => void (this.reports = reports);
    IsConnected = () => this.mstpAdapter.isConnected();
    IsRecording = () => this.mstpPcapRecorder.enabled;
    DescribeConnectionString = (octets: Uint8Array) => ConnectionBufferToConnectionString(MSTP, octets);
    CancelConnect = () => this.mstpAdapter.cancelConnect();
    GetOwnConnectionString = () => (this.IsConnected() && this.ownAddress) || null;
    /** A port that couldn't be freed counts as connected, and must hold up no other network. */
    GetGap = () => (this.timers.size > 0 && this.IsConnected() && this.lacksToken ? 'long' : undefined);
    HearsNobody = () => this.trouble === 'unheard';
    NoteGiven = () => this.thread.NoteGiven();
    Withdraw = ({ connectionString, ...request }: SentRequest) =>
        this.thread.Withdraw({ mac: Number(connectionString), ...request });

    /**
     * Gives false when the block lacks a setting, and rejects with a sentence for the user when
     * the join fails. In both cases no timer is left running, since the old ones stop first and
     * new ones start after success.
     */
    async Connect(block: NetworkParameters): Promise<boolean> {
        logger.info(`Connect ${JSON.stringify(SanitizeSettingsForLogging(block))}`);
        const enabled = Boolean(block.recordWiresharkLog);
        this.stopTimers();
        // Set before the join, so that it already holds while the adapter opens the port and waits
        // for the bus.
        this.thread.KeepRawFrames(enabled);
        // The adapter leaves the old link as part of joining. When that or the join throws,
        // configure below isn't reached, so a capture left from the session before is closed here.
        const isConnected = await this.mstpAdapter.connect(block).catch(async (error: unknown) => {
            await this.mstpPcapRecorder.close();
            throw error;
        });
        this.mstpPcapRecorder.configure({ enabled: isConnected && enabled, filePath: appPaths.PATH_SESSION_MSTP_PCAP_FILE });
        if (!isConnected) return false;
        // The adapter has checked by now that the address is within the manager range, so it fits
        // in one octet without wrapping.
        this.ownAddress = Uint8Array.of(Number(block.MSTPAddress));
        // What is known of other managers holds for one trunk: a second connect to the same port
        // keeps it, a connect to another port starts without it.
        this.watch = new TrunkWatch(this.port === block.port && this.watch.hasMetManagers);
        this.port = block.port;
        this.named.clear();
        this.timers.add(setInterval(() => this.MSTPMaintenance(), MAINTENANCE_INTERVAL_MS));
        if (enabled) this.timers.add(setInterval(() => this.DrainRawMstpFramesToPcap(), DRAIN_INTERVAL_MS));
        // Looks at once instead of after a second. The flag makes trouble that lasts be told
        // again, and keeps the old link's state from counting as a change.
        this.MSTPMaintenance(true);
        logger.info('Connected to MSTP network');
        return true;
    }

    /**
     * Raw frames are fetched before the thread lets go of the port. If leaving fails, the caller
     * gets the error, the capture is closed all the same, and IsConnected stays true because the
     * port may still be held.
     */
    async Disconnect(): Promise<void> {
        this.stopTimers();
        try {
            this.DrainRawMstpFramesToPcap();
            await this.mstpAdapter.disconnect();
            logger.info('Disconnected from MSTP network');
        } finally {
            await this.mstpPcapRecorder.close();
        }
    }

    SendMessage(
        message: Uint8Array,
        length: number,
        connection: Uint8Array,
        connectionLength: number,
        networkType: number,
        broadcast: boolean,
    ): number {
        if (!this.IsConnected()) {
            logger.error('SendMessage: Not connected to the network');
            return 0;
        }
        return this.count('Sent', this.thread.SendMessage(message, length, connection, connectionLength, networkType, broadcast));
    }

    RecvMessage(...areas: Parameters<NetworkAdapterContract['RecvMessage']>): number {
        return this.count('Recv', this.thread.RecvMessage(...areas));
    }

    ResetObservedMacs(): void {
        if (!this.thread.ResetObservedMacMap()) throw new Error('MS/TP is not connected.');
    }

    /**
     * A length of 0 or below isn't counted, but goes back to the caller unchanged. The four paths
     * used here are also in the mirrored list, so the next publish with totals replaces these
     * increments by the thread's own figures.
     */
    private count(direction: 'Sent' | 'Recv', length: number): number {
        if (length > 0) {
            this.parts.messenger.StatsIncrement(['MSTP', 'Messages', direction]);
            this.parts.messenger.StatsIncrement(['MSTP', 'Bytes', direction], length);
        }
        return length;
    }

    private readStatus(): {
        stats?: Record<string, number>;
        runningVariables?: Record<string, number>;
        observedSourceMacs?: { list: number[]; shared?: number[]; keepingToken?: number[] };
    } {
        const area = Buffer.alloc(STATUS_SIZE);
        const length = this.thread.GetStatus(area, area.length);
        try {
            const status: unknown = JSON.parse(area.toString('utf8', 0, length));
            return isRecord(status) ? status : {};
        } catch (error) {
            logger.debug(`MSTPMaintenance: Failed to parse MSTP status JSON: ${messageOf(error)}`);
            return {};
        }
    }

    /**
     * One tick: drain, publish, tell of stations, then judge the trunk. The watch counts calls as
     * seconds, so look must run once in a tick and nowhere else.
     */
    private MSTPMaintenance(hasJustConnected = false): void {
        this.DrainRawMstpFramesToPcap();
        const status = this.readStatus();
        this.publish(status);
        this.tellOfStations(status);
        const { hasToken, SoleMaster } = status.runningVariables ?? {};
        // A status without this variable, such as the empty one after a parse failure, says
        // nothing of our turns. The last trouble and isAlone stay as they are.
        if (hasToken === undefined) return;
        const wasAlone = this.isAlone && !hasJustConnected;
        this.isAlone = SoleMaster === 1;
        if (wasAlone && !this.isAlone) this.reports?.linkMoved();
        const before = this.trouble;
        this.trouble = this.watch.look(status);
        // After a new connect it remains to be seen.
        const isUnknown = hasJustConnected && before === 'unheard' && this.isAlone;
        // Tells of a change, not of a state: leftOut is told once, not each second, but again
        // after a new connect. A fresh watch can't say unheard yet, so while we are still alone
        // its silence must not pass for "heard again".
        if (!isUnknown && (this.trouble !== before || (this.trouble && hasJustConnected))) this.tellOfTrouble(before);
    }

    private publish(status: Status): void {
        const { messenger } = this.parts;
        messenger.StatsSet(['MSTP', 'Status'], status);
        // Without totals the mirrored counters keep their last values rather than fall to 0. A
        // single counter that is absent from the totals does become 0.
        if (!status.stats) return;
        for (const [path, counter] of mirrored) messenger.StatsSet(['MSTP', ...path], Number(status.stats[counter] ?? 0));
    }

    private DrainRawMstpFramesToPcap(): void {
        if (!this.mstpPcapRecorder.enabled) return;
        const frame = Buffer.alloc(RAW_FRAME_SIZE);
        // Arrays of one element, because the thread writes its results into them. Of the two, the
        // time goes on to the recorder.
        const [direction, time] = [new Uint8Array(1), new Float64Array(1)];
        for (let count = 0; count < MAX_DRAINED; count++) {
            const length = this.thread.RecvRawFrame(frame, frame.length, direction, time);
            if (length <= 0) return;
            // A view of the buffer that the next pass overwrites: the recorder must not hold on to
            // it after the call.
            this.mstpPcapRecorder.recordPacket(frame.subarray(0, length), time[0]);
        }
    }

    /**
     * The adapter is told first, so that IsConnected is already false when linkLost reaches the
     * receiver. The last status and the waiting frames are fetched before the capture closes.
     */
    private lose(reason: string): void {
        this.mstpAdapter.noteLost();
        this.stopTimers();
        this.publish(this.readStatus());
        this.DrainRawMstpFramesToPcap();
        void this.mstpPcapRecorder.close();
        logger.error(`The MS/TP link is lost: ${reason}`);
        this.reports?.linkLost(
            this.mstpAdapter.describeError() ||
                'The MS/TP port has failed: check that the adapter is plugged in, then connect again.',
        );
    }

    /**
     * Unheard is left out: there we may speak, and it is the others who are missing.
     */
    private get lacksToken(): boolean {
        return this.trouble !== undefined && !this.HearsNobody();
    }

    private tellOfTrouble(before?: Trouble): void {
        const { trouble } = this;
        // The code is passed in because the port did open, so the last configure error wouldn't
        // describe this. The sentence names the baud rate of the last connect.
        const unreadable = this.mstpAdapter.describeError(UNREADABLE);
        const { title, message, action } = RX_NO_TOKEN;
        const warnings: Record<Trouble, { problem: string; heading?: string; message?: string }> = {
            unreadable: { problem: unreadable },
            leftOut: { problem: LEFT_OUT },
            notLetIn: { problem: NO_TOKEN, heading: title, message: `${message} ${action}` },
            unheard: { problem: UNHEARD },
        };
        if (!trouble) {
            // Called without a sentence, which tells the receiver that the trouble is over.
            this.reports?.turnsChanged();
            return this.notify({ type: 'info', action: undefined, ...(before === 'unheard' ? HEARD_AGAIN : TOKEN_RECEIVED) });
        }
        const { problem, ...notice } = warnings[trouble];
        this.reports?.turnsChanged(problem);
        // The notice is spread last, so notLetIn shows its own longer message while turnsChanged
        // gets the short one.
        this.notify({ type: 'warning', message: problem, ...notice });
    }

    /** A scan doesn't find them, or not those behind them, and seems to have gone well. */
    private tellOfStations({ observedSourceMacs }: Status): void {
        for (const trouble of ['shared', 'keepingToken'] as const) {
            const stations = observedSourceMacs?.[trouble] ?? [];
            // The trouble is part of the name, as in "shared 5", so a station with both troubles
            // is told of once for each.
            const news = stations.map(station => `${trouble} ${station}`).filter(name => !this.named.has(name));
            if (news.length === 0) continue;
            for (const name of news) this.named.add(name);
            const { title: heading, message, action } = STATION_TROUBLES[trouble];
            // Lists all stations with this trouble, not just the new ones, because the notice
            // replaces the one before: if 5 was told of and 9 follows, it reads "5, 9".
            const advice = NameStations(message, { [trouble]: stations.join(', ') });
            const notice = { heading, advice, message: `${advice} ${action}`, action: OPEN_DIAGNOSTICS };
            this.notify({ type: 'warning', ...notice }, `mstp-${trouble}`);
        }
    }

    private notify(notice: NotificationRecord, name = TRUNK_NOTIFICATION): void {
        SendNotification(this.parts.messenger, notice, name);
    }

    private stopTimers(): void {
        for (const timer of this.timers) clearInterval(timer);
        this.timers.clear();
    }
}
