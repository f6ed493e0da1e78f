import { loggerObj } from '../../../Common/Host/Logger';
import { DESTINATION_ADDRESS_BROADCAST, networkKeyDecoder } from '../../../Common/NetworkKey';
import type { BACnetJSONPacket, PacketNode } from '../../../Common/Packet';
import { BodyOf, ListOf, NumberOf, ObjectIdOf } from '../../../Common/Packet';
import type { CovSubscription, CovSubscriptionStatus } from '../../../Common/Records/CovSubscriptions';
import type { RequestData } from '../../../Common/Records/Replies';
import type { SendOutcome, Task } from '../../../Common/Tasks';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import type { Clock } from '../../contracts';
import { TimeStampOf } from '../../contracts';
import { GetNodeKey, GetStationKey } from '../../scheduling/Stations';
import type { ConfirmedReply } from '../replies/ConfirmedReplies';
import { DescribeReply, IsBusy, IsError, ToConfirmedReply } from '../replies/ConfirmedReplies';
import type { CovRequest, CovTerms } from './CovRequests';
import { CovRequestOf, TermsOf } from './CovRequests';

export const logger = loggerObj.child({ label: 'CovSubscriptions' });

const SENT = { status: 'sent', detail: 'Sent; waiting for the device.', renewing: false } as const;
const UNANSWERED = {
    acknowledgedAt: null,
    expiresAt: null,
    autoRenew: false,
    renewals: 0,
    notifications: 0,
    lastNotificationAt: null,
    lastTimeRemaining: null,
};
/** Of a clock that the network keeps right. */
const SMALL_CORRECTION_MS = 1000;
/** So long a device is left in peace that is busy or doesn't answer. A busy one is asked once more before it drops the subscription. */
const PAUSE_MS = 60_000;
/** Longer than from one health poll to the next: a device that ignores some requests may have nothing else to answer. */
const AWAY_MS = 65_000;
/** Renewals that leave closer together are due at the same tick. */
const SAME_TICK_MS = 1000;
const LAST_CHANCE_MS = 7500;
const NOUNS = { subscribe: 'request', renewal: 'renewal', cancel: 'cancellation' };

/** A device tells of its restart by the time of it, with no subscription (clause 19.3). */
const IsRestartNotification = (notification: PacketNode | undefined): boolean =>
    ObjectIdOf(notification, 'MonitoredObjectIdentifier')?.type === OBJECT_TYPE.DEVICE &&
    ListOf(notification, 'ListOfValues', 'PropertyValue').some(
        value => NumberOf(value, 'PropertyIdentifier') === PROPERTY.TIME_OF_DEVICE_RESTART,
    );

/** In milliseconds. */
const lifetimeOf = ({ lifetime }: Pick<CovTerms, 'lifetime'>) => (lifetime > 0 ? lifetime * 1000 : Infinity);

/** It may have some again as soon as another subscription ends, such as one for an earlier address of ours. */
const HasNoRoom = (reply: ConfirmedReply): boolean =>
    (reply.kind === 'error' && reply.errorClass === 'resources') || IsError(reply, 'covSubscriptionFailed');

/** All times are by the elapsed clock. */
interface Device {
    /** When it was last asked for a subscription. */
    asked: number;
    /** When it last said anything. */
    heard: number;
    /** Since when it says nothing, and the first two requests of any kind that it has left unanswered since. */
    silence?: { since: number; unanswered: RequestData[] };
}

/** What has become of each subscription that we have asked for. A device drops one without a word when its lifetime is over. */
export class CovList {
    /** In the order in which they were first asked for. */
    readonly entries = new Map<string, CovSubscription>();
    /** What the device has agreed to. That stays in force when a later subscribe fails. */
    private readonly agreed = new WeakMap<CovSubscription, CovTerms>();
    /** Those of this computer when the device agreed: it goes on notifying one of them. */
    private readonly addresses = new WeakMap<CovSubscription, readonly string[]>();
    /** When their lifetimes are over, by the elapsed clock. */
    private readonly ends = new WeakMap<CovSubscription, number>();
    /** Until when their devices are not asked again, by the elapsed clock. */
    private readonly pauses = new WeakMap<CovSubscription, number>();
    /** Since when their devices are not taken to hold them, by the elapsed clock. */
    private readonly lapses = new WeakMap<CovSubscription, number>();
    /** When each was last asked for, by the elapsed clock. */
    private readonly asked = new WeakMap<CovSubscription, number>();
    /** By node. */
    private readonly devices = new Map<string, Device>();

    constructor(
        private readonly clock: Clock,
        private readonly tell: {
            changed(): void;
            /** Nothing but the numbers of notifications have moved. */
            counted(): void;
            /** This device reports from the address of the one that the subscription names. */
            replaced(entry: CovSubscription, device: number): void;
        },
        private readonly ownAddresses: () => readonly string[],
    ) {}

    readonly RecordCovTaskOutcome = (task: Task, { ok, reason }: SendOutcome): void => {
        const request = CovRequestOf(task);
        if (!request) return;
        const { purpose, terms } = request;
        // A subscribe that never went out is never listed.
        if (ok && purpose !== 'cancel' && !this.entries.has(terms.id))
            this.entries.set(terms.id, { ...terms, ...SENT, ...UNANSWERED });
        this.update(request, entry => {
            if (!ok) {
                const detail = `The ${NOUNS[purpose]} wasn't sent: ${(reason ?? 'unknown').replace(/\.$/, '')}.`;
                return purpose === 'cancel' ? { detail } : { detail, renewing: false };
            }
            if (purpose === 'cancel') return { status: 'cancelling', detail: 'Cancellation sent.', autoRenew: false };
            this.noteAsked(entry);
            return { ...terms, ...(purpose === 'renewal' ? { detail: 'Renewal sent.' } : SENT) };
        });
    };

    readonly RecordCovReply = (requestData: RequestData, packet: BACnetJSONPacket): void => {
        const request = CovRequestOf(requestData);
        const reply = request && ToConfirmedReply(packet);
        if (!reply) return;
        this.update(request, entry => {
            if (request.purpose === 'cancel') return this.afterCancelReply(entry, reply);
            return reply.kind === 'simpleAck'
                ? this.afterAcknowledgement(entry, request)
                : this.afterRefusal(entry, request, reply);
        });
    };

    readonly RecordCovTimeout = (task: Task): void => {
        const request = CovRequestOf(task);
        if (!request) return;
        this.update(request, entry => {
            if (request.purpose === 'renewal') return { renewing: false, detail: 'The renewal got no reply.' };
            const detail =
                request.purpose === 'cancel' ? 'The cancellation got no reply.' : "The device didn't reply, but may hold it.";
            return { status: this.isHeld(entry) ? 'active' : 'noReply', detail };
        });
    };

    /** `sender` names the station, and no device. */
    readonly RecordCovNotification = ({ BACnetPacket: packet }: BACnetJSONPacket, sender: string): void => {
        // With another destination it is for one of the devices that we host behind us.
        const destination = packet.NPDU?.DestinationNetwork;
        if (destination !== undefined && Number(destination) !== DESTINATION_ADDRESS_BROADCAST) return;
        const notification = BodyOf(packet)?.node;
        const process = NumberOf(notification, 'SubscriberProcessIdentifier');
        const object = ObjectIdOf(notification, 'MonitoredObjectIdentifier');
        const device = ObjectIdOf(notification, 'InitiatingDeviceIdentifier')?.instance;
        const entries = [...this.entries.values()];
        const isFrom = (nameOf: (networkKey: string) => string) => (entry: CovSubscription) =>
            nameOf(entry.networkKey) === nameOf(sender);
        // A device may send from another address than it is asked at. But two devices may also have one instance.
        const isOfSender =
            [isFrom(GetStationKey), isFrom(GetNodeKey)].find(isSame => entries.some(isSame)) ??
            (({ networkKey }: CovSubscription) => networkKeyDecoder.GetDeviceInstance(networkKey) === device);
        const isRestart = IsRestartNotification(notification);
        const isMeant = (entry: CovSubscription) =>
            entry.subscriberProcessIdentifier === process &&
            entry.monitoredObjectType === object?.type &&
            entry.monitoredObjectInstance === object.instance;
        const concerned = entries.filter(entry => (isRestart || isMeant(entry)) && isOfSender(entry));
        const own = concerned.filter(({ networkKey }) =>
            [false, device].includes(networkKeyDecoder.GetDeviceInstance(networkKey)),
        );
        for (const entry of concerned) if (device !== undefined && !own.includes(entry)) this.tell.replaced(entry, device);

        const lost = isRestart ? own.filter(({ status }) => status === 'active' || status === 'noReply') : [];
        for (const entry of lost) this.Expire(entry, 'The device has restarted and no longer holds it.');
        if (lost.length > 0) this.tell.changed();
        const counting = own.filter(isMeant);
        for (const entry of counting) {
            entry.notifications++;
            entry.lastNotificationAt = TimeStampOf(this.clock);
            entry.lastTimeRemaining = NumberOf(notification, 'TimeRemaining') ?? null;
        }
        // One to an object and one to its property can't be told apart, nor what a device broadcasts to nobody, as process 0.
        const [only] = counting;
        if (only && counting.length === 1 && (process || only.lastTimeRemaining)) this.recognise(only);
        if (counting.length > 0) this.tell.counted();
    };

    /** Milliseconds of its lifetime. One clock may be set back, and the other stand still while the computer sleeps. */
    TimeLeft(entry: CovSubscription): number {
        if (entry.expiresAt === null) return Infinity;
        const { clock, ends } = this;
        return Math.min(entry.expiresAt - clock.now(), (ends.get(entry) ?? Infinity) - clock.elapsed());
    }

    /** The time of day at which they end is another one once the clock has been set back. Answers whether any has changed. */
    FollowClock(): boolean {
        const now = this.clock.now();
        const late = [...this.entries.values()].filter(
            entry => entry.expiresAt !== null && entry.expiresAt - now > this.TimeLeft(entry) + SMALL_CORRECTION_MS,
        );
        for (const entry of late) entry.expiresAt = Math.round(now + this.TimeLeft(entry));
        return late.length > 0;
    }

    /** Their devices hold them, but may notify an address that this computer no longer has. While it has none, that one may come back. */
    Astray(): CovSubscription[] {
        const present = this.ownAddresses();
        const isGone = (address: string) => present.length > 0 && !present.includes(address);
        return [...this.entries.values()].filter(entry => this.addresses.get(entry)?.some(isGone));
    }

    /** The device of this key has said something: an answer to this request, if there is one. */
    readonly NoteHeard = (networkKey: string, request?: RequestData): void => {
        const node = this.devices.size > 0 && GetNodeKey(networkKey);
        const device = node && this.devices.get(node);
        if (!device) return;
        const { since, unanswered } = device.silence ?? { since: Infinity, unanswered: [] };
        Object.assign(device, { heard: this.clock.elapsed(), silence: undefined });
        // One that is merely slow answers what it seemed to have missed.
        const isSlow = request !== undefined && unanswered.includes(request);
        // It may have been without power.
        if (unanswered.length > 1 && device.heard - since >= AWAY_MS && !isSlow)
            this.Doubt('The device was away, and may no longer hold it.', entry => GetNodeKey(entry.networkKey) === node);
    };

    /** A request of any kind, whether or not it is sent again. */
    readonly NoteUnanswered = (request: RequestData, ageSeconds: number): void => {
        const device = this.devices.get(GetNodeKey(request.parameters?.networkKey ?? ''));
        if (!device || this.clock.elapsed() - ageSeconds * 1000 < device.heard) return;
        const { unanswered } = (device.silence ??= { since: device.heard, unanswered: [] });
        if (unanswered.length < 2) unanswered.push(request);
    };

    /** For how long its device has said nothing. */
    SilenceOf(entry: CovSubscription): number {
        return this.clock.elapsed() - (this.devices.get(GetNodeKey(entry.networkKey))?.heard ?? -Infinity);
    }

    /** Its user wants it asked for now. */
    EndPause(entry: CovSubscription): void {
        this.pauses.delete(entry);
        const device = this.devices.get(GetNodeKey(entry.networkKey));
        if (device) device.heard = this.clock.elapsed();
    }

    /** The device that was asked longest ago comes first, and so does the one of its subscriptions: it may ignore some of them. */
    InTurn(entries: CovSubscription[]): CovSubscription[] {
        const askedAt = (entry: CovSubscription) => this.asked.get(entry) ?? 0;
        const deviceAskedAt = ({ networkKey }: CovSubscription) => this.devices.get(GetNodeKey(networkKey))?.asked ?? 0;
        return entries.toSorted((one, other) => deviceAskedAt(one) - deviceAskedAt(other) || askedAt(one) - askedAt(other));
    }

    /**
     * On an MS/TP bus each request that a device leaves unanswered costs all others a quarter of a second. So one that has been
     * silent for a minute is asked for one subscription at a time, and once a minute for what it has dropped.
     */
    IsPaused(entry: CovSubscription): boolean {
        const now = this.clock.elapsed();
        if (now < (this.pauses.get(entry) ?? 0)) return true;
        const device = this.devices.get(GetNodeKey(entry.networkKey));
        const isUnanswered = device && (this.asked.get(entry) ?? -Infinity) > device.heard;
        if (!isUnanswered || now - device.heard < PAUSE_MS) return false;
        return now - device.asked < (this.isDropped(entry) ? PAUSE_MS : SAME_TICK_MS);
    }

    /** From now on the device is not taken to hold it. */
    Expire(entry: CovSubscription, detail: string, status: CovSubscriptionStatus = 'expired'): void {
        Object.assign(entry, { status, renewing: false, detail });
        this.agreed.delete(entry);
        this.lapses.set(entry, this.clock.elapsed());
    }

    /** Their devices may hold none of them any more. The next notification tells that one still does. */
    Doubt(detail: string, isMeant = (_entry: CovSubscription) => true): void {
        for (const entry of [...this.entries.values()].filter(isMeant)) {
            this.agreed.delete(entry);
            if (entry.status === 'active') this.Expire(entry, detail, 'noReply');
        }
        this.tell.changed();
    }

    private update({ terms }: CovRequest, changesOf: (entry: CovSubscription) => Partial<CovSubscription>): void {
        const entry = this.entries.get(terms.id);
        if (!entry) return;
        Object.assign(entry, changesOf(entry));
        this.tell.changed();
    }

    private noteAsked(entry: CovSubscription): void {
        const now = this.clock.elapsed();
        const node = GetNodeKey(entry.networkKey);
        const device = this.devices.get(node) ?? { heard: -Infinity };
        // A device that talks may ignore this one for ever.
        if (this.isDropped(entry) && now - device.heard < PAUSE_MS) this.pauses.set(entry, now + PAUSE_MS);
        this.asked.set(entry, now);
        this.devices.set(node, { ...device, asked: now });
    }

    /** Until a minute after the end it may be frames that are lost. */
    private isDropped(entry: CovSubscription): boolean {
        return entry.status !== 'active' && this.clock.elapsed() - (this.lapses.get(entry) ?? -Infinity) >= PAUSE_MS;
    }

    private isHeld(entry: CovSubscription): boolean {
        return this.agreed.has(entry) && this.TimeLeft(entry) > 0;
    }

    private afterAcknowledgement(entry: CovSubscription, { purpose, terms }: CovRequest): Partial<CovSubscription> {
        const isRenewal = purpose === 'renewal';
        return {
            ...this.hold(entry, terms, lifetimeOf(terms)),
            detail: isRenewal ? 'Renewed.' : 'Acknowledged.',
            acknowledgedAt: TimeStampOf(this.clock),
            renewing: false,
            renewals: entry.renewals + Number(isRenewal),
        };
    }

    /** What a device notifies it holds, though its acknowledgement was lost, or it was away. */
    private recognise(entry: CovSubscription): void {
        if (entry.status !== 'noReply') return;
        const sinceAsked = this.clock.elapsed() - (this.asked.get(entry) ?? 0);
        const timeLeft = Math.min(lifetimeOf(entry) - sinceAsked, (entry.lastTimeRemaining || Infinity) * 1000);
        if (timeLeft <= 0) return;
        const detail = 'The device holds it: it has sent a notification.';
        Object.assign(entry, this.hold(entry, TermsOf(entry.kind, entry.parameters), timeLeft), { detail });
        this.tell.changed();
    }

    private hold(entry: CovSubscription, terms: CovTerms, timeLeft: number): Partial<CovSubscription> {
        this.lapses.delete(entry);
        this.pauses.delete(entry);
        this.agreed.set(entry, terms);
        this.addresses.set(entry, this.ownAddresses());
        this.ends.set(entry, this.clock.elapsed() + timeLeft);
        return { ...terms, status: 'active', expiresAt: timeLeft < Infinity ? Math.round(this.clock.now() + timeLeft) : null };
    }

    private afterRefusal(entry: CovSubscription, { purpose }: CovRequest, reply: ConfirmedReply): Partial<CovSubscription> {
        const detail = `${purpose === 'renewal' ? 'The renewal was refused. ' : ''}${DescribeReply(reply)}`;
        logger.warn(`COV subscription ${entry.id}: ${detail}`);
        // One that it may still hold for our earlier address can be in the way, whatever reason it gives.
        const isInTheWay = entry.status === 'expired' && this.TimeLeft(entry) > 0;
        const mayChange = IsBusy(reply) || (entry.autoRenew && (isInTheWay || HasNoRoom(reply)));
        if (mayChange) this.pauses.set(entry, this.clock.elapsed() + this.busyPause(entry));
        if (this.isHeld(entry)) return { ...this.agreed.get(entry), status: 'active', detail, renewing: false };
        // What a device has had no time for counts as unanswered.
        const unanswered = entry.status === 'sent' ? 'noReply' : entry.status;
        return { status: mayChange ? unanswered : 'refused', detail, renewing: false };
    }

    private busyPause(entry: CovSubscription): number {
        const toLastChance = this.TimeLeft(entry) - LAST_CHANCE_MS;
        return toLastChance > 0 ? Math.min(PAUSE_MS, toLastChance) : PAUSE_MS;
    }

    private afterCancelReply(entry: CovSubscription, reply: ConfirmedReply): Partial<CovSubscription> {
        if (reply.kind === 'simpleAck') {
            this.entries.delete(entry.id);
            logger.info(`COV subscription cancelled: ${entry.id}`);
            return {};
        }
        const unacknowledged = entry.status === 'cancelling' ? 'noReply' : entry.status;
        return {
            status: this.isHeld(entry) ? 'active' : unacknowledged,
            detail: `The cancellation was refused. ${DescribeReply(reply)}`,
        };
    }
}
