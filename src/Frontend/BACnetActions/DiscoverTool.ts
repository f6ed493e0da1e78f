import type { DiscoveryProgress } from '../../Common/Records/Discovery';
import type { BACnetJSONPacket } from '../../Common/Packet';
import type { RequestData } from '../../Common/Records/Replies';
import { RunsOf, type CommandResult, type TaskParameters } from '../../Common/Tasks';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../bridge';
import { DeviceNetworkKey } from '../Common/Values/KeyParts';
import type { PropertyMap } from '../stores/PropertyMap';
import type { Queue } from '../stores/Queue';
import { NoteRuns } from './Scan/FormerScan';
import { ScanRun } from './Scan/ScanRun';
import { WhoIsRequestPrefix, type ScanOptions } from './Scan/ScanTasks';
import type { Sighting } from './Scan/Sightings';

export type { ScanOptions, ScanRun };

/** Starts scans, and hands each running one what the client says about it. A device can be read again while a site is scanned. */
export class DiscoverTool {
    private readonly runs = new Map<string, ScanRun>();
    private asked = 0;

    constructor(
        private readonly properties: PropertyMap,
        private readonly queue: Queue,
    ) {}

    HandleDiscovery(options: ScanOptions): ScanRun {
        const run = new ScanRun(options, {
            properties: this.properties,
            queue: this.queue,
            RequestBackendDiscoveryProgress: () => {
                MessageChannels.send(EventNames.EVENT_BACNET_CLIENT_DISCOVERY_PROGRESS_GET, { asked: ++this.asked });
                return this.asked;
            },
        });
        this.runs.set(run.id, run);
        NoteRuns(this.runs.keys());
        void run.ended.then(() => {
            this.runs.delete(run.id);
            NoteRuns(this.runs.keys());
        });
        return run;
    }

    /** Answers the ids of the runs that it stopped. */
    CancelAll(reason?: string): string[] {
        for (const run of this.runs.values()) run.Cancel(reason);
        return [...this.runs.values()].map(({ id }) => id);
    }

    /** Whether it belongs to the reading of one device, not to a scan of the network. */
    IsOfOneDevice = (request: RequestData | undefined): boolean =>
        RunsOf(request?.parameters?._meta).some(id => this.runs.get(id)?.isOfOneDevice);

    TakeProgress(progress: DiscoveryProgress, asked: number | undefined): void {
        for (const run of this.runs.values()) run.TakeProgress(progress, asked);
    }

    TakeCommandResult(result: CommandResult): void {
        for (const run of this.runs.values()) {
            const prefix = WhoIsRequestPrefix(run.id);
            if (result.requestId.startsWith(prefix)) run.TakeWhoIsResult(result.requestId.slice(prefix.length), result);
        }
    }

    /** Counts for every scan that runs: no I-Am says which one it answers. `isRead` tells that the device was asked in another way. */
    TakeIAm(sender: string, instance: number, isRead = false): void {
        const deviceKey = `${NetworkKeyDecoder.GetRouterNetworkKey(sender)}/${instance}`;
        for (const { sightings } of this.runs.values()) {
            sightings.Note(deviceKey, 'announced');
            if (!isRead) sightings.Note(deviceKey, 'heard');
        }
    }

    TakeAnswer(request: TaskParameters, packet: BACnetJSONPacket): void {
        for (const run of this.runs.values())
            if (run.answers.Take(request, packet)) run.sightings.Note(DeviceNetworkKey(request.networkKey), 'outdated');
    }

    /** What became of a request, so that its run can say which devices were silent. */
    TakeOutcome(request: RequestData | undefined, outcome: Sighting): void {
        const read = request?.parameters;
        if (!read) return;
        for (const run of RunsOf(read._meta))
            this.runs.get(run)?.sightings.Note(DeviceNetworkKey(read.networkKey), outcome, read);
    }
}
