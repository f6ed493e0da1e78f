import { ErrorOf, ListOf, NumberOf, TextOf } from '../../Common/Packet';
import type { BACnetErrorNotice } from '../../Common/Records/Replies';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { TOO_LONG } from '../Common/Values/TooLong';
import { DeviceNetworkKey } from '../Common/Values/KeyParts';
import { useDeviceHealthStore } from '../stores/DeviceHealth';
import type { PropertyMap } from '../stores/PropertyMap';
import { SendReadPropertyMultiple, SetupReadPropertyMultiplePayloadFromMonitoringList } from './Senders';

const PROPERTY_IDENTIFIER_PROPERTY_LIST = PROPERTY.PROPERTY_LIST;
/** The reads of a long list leave in slices, between which the window takes clicks. */
const OBJECTS_PER_SLICE = 50;
const SLICE_PAUSE_MS = 10;
const ABOUT_THE_OBJECT = ['object', 'property'];
const UNKNOWN_SERVICE = 'unrecognizedService';
/** A device that is short of something for a moment is not asked four times as much for it. */
const REFUSALS_UNTIL_SINGLE_READS = 3;

/** Reads the watched objects, and learns from refusals how each device wants to be asked. */
export class MonitorPoller {
    /** An object that is due again before its turn has come keeps its place. */
    private readonly due = new Set<string>();
    private timer?: ReturnType<typeof setTimeout>;
    /** The devices and objects that are read one property at a time. */
    private readonly readSingly = new Set<string>();
    /** By object key: how often in a row its properties were refused together. */
    private readonly refusals = new Map<string, number>();
    /** By object key: the properties that are not asked for again. */
    private readonly refused = new Map<string, number[]>();

    constructor(
        private readonly properties: PropertyMap,
        private readonly headings: () => readonly number[],
    ) {}

    Poll(keys: readonly string[]): void {
        for (const key of keys) this.due.add(key);
        if (this.timer === undefined) this.sendSlice();
    }

    Stop(): void {
        clearTimeout(this.timer);
        this.timer = undefined;
        this.due.clear();
    }

    /** A device may have been changed since it refused. */
    ForgetRefusals(): void {
        this.readSingly.clear();
        this.refusals.clear();
        this.refused.clear();
    }

    /** Takes the failure of one of its reads. True: the card does without that read, so the user need not hear of it. */
    TakeFailure(notice: BACnetErrorNotice): boolean {
        const { networkKey, properties = [] } = notice.requestData.parameters ?? {};
        if (notice._synthetic || !networkKey) return false;
        const { AbortPDU: abort, RejectPDU: reject } = notice.payload.BACnetPacket;
        const error = ErrorOf(notice.payload.BACnetPacket);
        if (properties.length > 1) {
            // An Error about the object would come back to single reads as well.
            if (error && ABOUT_THE_OBJECT.includes(TextOf(error, 'ErrorClass') ?? '')) return false;
            const reason = abort?._abortReason ?? reject?._rejectReason ?? TextOf(error, 'ErrorCode') ?? '';
            const count = (this.refusals.get(networkKey) ?? 0) + 1;
            this.refusals.set(networkKey, count);
            if (reason === UNKNOWN_SERVICE) this.readSingly.add(DeviceNetworkKey(networkKey));
            else if (TOO_LONG.has(reason) || count >= REFUSALS_UNTIL_SINGLE_READS) this.readSingly.add(networkKey);
            return true;
        }
        const property = Number(properties[0]?.propertyIdentifier);
        if (property !== PROPERTY.STATE_TEXT && TextOf(error, 'ErrorCode') !== 'unknownProperty') return false;
        this.refused.set(networkKey, [...new Set(this.refused.get(networkKey)).add(property)]);
        return true;
    }

    TakeAnswer(key: string): void {
        this.refusals.delete(key);
    }

    ReadsSingly(key: string): boolean {
        return this.readSingly.has(key) || this.readSingly.has(DeviceNetworkKey(key));
    }

    private sendSlice(): void {
        let left = OBJECTS_PER_SLICE;
        for (const key of this.due) {
            if (left-- === 0) break;
            this.due.delete(key);
            this.read(key);
        }
        this.timer = this.due.size > 0 ? setTimeout(() => this.sendSlice(), SLICE_PAUSE_MS) : undefined;
    }

    private read(key: string): void {
        // The values of the device that has its address now would show under its name.
        if (useDeviceHealthStore().isReplaced(key)) return;
        const entry = this.properties.get(key);
        const wanted = this.headings().filter(heading => !this.refused.get(key)?.includes(heading));
        // Many state texts fit no reply of a small device, and would take the value down with them.
        const requests = [
            wanted.filter(heading => heading !== PROPERTY.STATE_TEXT),
            wanted.filter(heading => heading === PROPERTY.STATE_TEXT && !entry?.[PROPERTY.STATE_TEXT]),
        ];
        const propertyList = ListOf(entry?.[PROPERTY_IDENTIFIER_PROPERTY_LIST]?.PropertyValue, 'PropertyIdentifier').flatMap(
            listed => NumberOf(listed) ?? [],
        );
        const isSingle = this.ReadsSingly(key);
        for (const headings of requests)
            for (const task of SetupReadPropertyMultiplePayloadFromMonitoringList([key], headings, () => propertyList))
                SendReadPropertyMultiple(isSingle ? { ...task, readMode: 'readProperty' } : task);
    }
}
