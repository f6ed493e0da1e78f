import { encode, type ValueOf } from '../../Codec/Type';
import type { Address } from '../../Engine/Contracts';
import { peerKey } from '../../Engine/Routes';
import { GLOBAL_BROADCAST } from '../../Frame/Npdu';
import { confirmedServices, unconfirmedServices } from '../../Messages/Services';
import type { eventNotification } from '../../Types/Notifications';
import type { Hosting } from '../Hosting';
import type { HostedDevice, HostedObject, Voice } from '../Model/Device';
import type { Cancel } from '../Model/Due';
import { localTime, type DateTime } from '../Properties/LocalTime';
import type { Destination } from './NotificationClass';

/** As every recipient gets it. */
export type Notification = Omit<ValueOf<typeof eventNotification>, 'processIdentifier'>;

interface Waiting {
    /** What it tells of; undefined for a search. */
    readonly object: HostedObject | undefined;
    readonly sender: HostedDevice;
    readonly recipient: Destination['recipient'];
    readonly isConfirmed: boolean;
    readonly service: number;
    /** Encoded when it leaves: the sender may be renumbered meanwhile. */
    body(): Uint8Array;
    /** When it is given up, in seconds that have passed. */
    readonly until: number;
    /** Told when an unconfirmed one has left. */
    sent?(): void;
}

/** To a device that is being looked for. */
interface Unaddressed {
    readonly instance: number;
    readonly waiting: Waiting;
    /** For ever before the question for it has left: without a network nobody can answer. */
    until: number;
}

/** What goes to one peer, in order. */
interface Queue {
    readonly to: Address;
    readonly waiting: Waiting[];
    /** After a failure of the link, in seconds that have passed. */
    resumes: number;
}

/** For one peer, with a whole site of devices in alarm at once. */
const MOST_WAITING = 5000;
/** For recipients that haven't said yet where they are. */
const MOST_UNADDRESSED = 100;
const SEARCH_TIME = 30;
/** A peer that takes them slowly gets them late, one that takes none isn't bothered for ever. */
const LIFETIME = 300;
const RETRY_INTERVAL = 10;
/** To ask again whether a device may speak by now. */
const VOICE_INTERVAL = 1;

const { confirmedEventNotification } = confirmedServices;
const { unconfirmedEventNotification, whoIs } = unconfirmedServices;
const nothing = new Uint8Array();

const inHundredths = ({ hour, minute, second, hundredths }: DateTime['time']) =>
    ((hour * 60 + minute) * 60 + second) * 100 + hundredths;

function isWanted(
    { validDays, fromTime, toTime, transitions }: Destination,
    transition: number,
    { date, time }: DateTime,
): boolean {
    const now = inHundredths(time);
    const isInside = inHundredths(fromTime) <= now && now <= inHundredths(toTime);
    return isInside && validDays[date.weekday - 1] === true && transitions[transition] === true;
}

/** The event notifications that the hosted devices owe their recipients. Each tick sends one. */
export class Notifications {
    private readonly queues = new Map<string, Queue>();
    /** The oldest first. */
    private readonly unaddressed: Unaddressed[] = [];
    /** By the instance sought: takes the next Who-Is back. */
    private readonly searches = new Map<number, Cancel>();
    /** The confirmed ones that haven't been answered yet, with the `peerKey` of their recipient. */
    private readonly underWay = new Map<Waiting, string>();

    constructor(
        private readonly hosting: Pick<Hosting, 'addresses' | 'callbacks' | 'due' | 'open' | 'transport'>,
        /** Writes it into the sender's own logs. */
        private readonly note: (sender: HostedDevice, notification: ValueOf<typeof eventNotification>) => void,
    ) {}

    /** To those of the recipients that want to hear of this transition now (clause 13.2.5). */
    distribute(object: HostedObject, recipients: readonly Destination[], transition: number, notification: Notification): void {
        const { callbacks, transport } = this.hosting;
        const { device: sender } = object;
        const now = localTime(callbacks, sender, transport.now());
        const reached = recipients.filter(destination => isWanted(destination, transition, now));
        // Once for all of them; an event that nobody is told of belongs into the device's own log as well.
        this.note(sender, { processIdentifier: reached[0]?.processIdentifier ?? 0, ...notification });
        for (const destination of reached) {
            const { recipient, processIdentifier, issueConfirmedNotifications } = destination;
            // Several nodes can't all be asked to acknowledge.
            const isConfirmed = issueConfirmedNotifications && !this.isForMany(recipient, sender);
            const { choice: service } = isConfirmed ? confirmedEventNotification : unconfirmedEventNotification;
            const body = () => encode(confirmedEventNotification.request, { processIdentifier, ...notification });
            this.route({ object, sender, recipient, isConfirmed, service, body, until: transport.elapsed() + LIFETIME });
        }
    }

    /** A device has said where it is. */
    found(instance: number): void {
        const found = this.unaddressed.filter(each => each.instance === instance);
        // The time of the search was none of the peer's.
        const until = this.hosting.transport.elapsed() + LIFETIME;
        for (const each of found) {
            this.unaddressed.splice(this.unaddressed.indexOf(each), 1);
            this.sendTo(instance, { ...each.waiting, until });
        }
    }

    forget(object: HostedObject): void {
        retain(this.unaddressed, each => each.waiting.object !== object);
        this.takeBack(waiting => waiting.object === object);
    }

    /** Their recipients may be elsewhere by now, and others at their addresses. On a link that is down they wait for the next. */
    leaveNetwork(): void {
        const owed = this.takeBack(({ sender }) => this.hosting.transport.ownAddress(sender.link) !== undefined);
        for (const waiting of owed) this.route(waiting);
    }

    tick(): boolean {
        if (this.queues.size === 0) return false;
        const now = this.hosting.transport.elapsed();
        for (const [peer, queue] of this.queues) {
            const { to, waiting } = queue;
            if (queue.resumes > now) continue;
            // Whoever has to wait holds up none of the others.
            const at = waiting.findIndex(({ sender, until }) => until <= now || voiceOf(sender, to) !== 'waits');
            const next = waiting[at];
            if (!next) {
                queue.resumes = now + VOICE_INTERVAL;
                continue;
            }
            if (next.isConfirmed && !this.hosting.open.hasRoom(peer, to.port, next)) continue;
            const isOver = voiceOf(next.sender, to) === 'silent' || next.until <= now || this.send(peer, to, next);
            if (isOver) waiting.splice(at, 1);
            else queue.resumes = now + RETRY_INTERVAL;
            // The other peers come first now.
            this.queues.delete(peer);
            if (waiting.length > 0) this.queues.set(peer, queue);
            return true;
        }
        return false;
    }

    /** Takes out the notifications that are under way, or wait for an address that is known: the oldest first. */
    private takeBack(isWanted: (waiting: Waiting) => boolean): Waiting[] {
        const taken = [...this.underWay.keys()].filter(isWanted);
        for (const waiting of taken) {
            this.hosting.open.withdraw(this.underWay.get(waiting)!, waiting);
            this.underWay.delete(waiting);
        }
        for (const [peer, { waiting }] of this.queues) {
            taken.push(...waiting.filter(isWanted));
            retain(waiting, each => !isWanted(each));
            if (waiting.length === 0) this.queues.delete(peer);
        }
        return taken;
    }

    private route(waiting: Waiting): void {
        const { recipient, sender } = waiting;
        if ('device' in recipient) return this.sendTo(recipient.device.instance, waiting);
        const { networkNumber, macAddress } = recipient.address;
        this.add(this.hosting.transport.locate(sender.link, networkNumber, macAddress), waiting);
    }

    private isForMany(recipient: Destination['recipient'], { link }: HostedDevice): boolean {
        if ('device' in recipient) return false;
        const { networkNumber, macAddress } = recipient.address;
        return this.hosting.transport.isForMany(link, networkNumber, macAddress);
    }

    private send(peer: string, to: Address, waiting: Waiting): boolean {
        const { sender, service, isConfirmed } = waiting;
        const { addresses, open, transport } = this.hosting;
        const body = waiting.body();
        if (!isConfirmed) {
            const hasLeft = transport.sendUnconfirmed(to, service, body, { sender });
            if (hasLeft) waiting.sent?.();
            return hasLeft;
        }
        this.underWay.set(waiting, peer);
        const isStarted = open.start(peer, waiting, {
            ...{ to, sender, service, body },
            done: kind => {
                this.underWay.delete(waiting);
                if (kind === 'timeout') addresses.forget(to);
            },
        });
        if (!isStarted) this.underWay.delete(waiting);
        return isStarted;
    }

    private sendTo(instance: number, waiting: Waiting): void {
        const to = this.hosting.addresses.find(instance, waiting.sender.link);
        if (to) return this.add(to, waiting);
        if (voiceOf(waiting.sender) === 'silent') return;
        const isSought = this.unaddressed.some(each => each.instance === instance);
        this.unaddressed.push({ instance, waiting, until: Infinity });
        if (this.unaddressed.length > MOST_UNADDRESSED) this.unaddressed.shift();
        if (!isSought) this.search(instance);
    }

    /** Asks until the device has answered or nothing waits for it any longer, in the name of one that may speak. */
    private search(instance: number): void {
        const { due, transport } = this.hosting;
        const now = transport.elapsed();
        const isSought = (each: Unaddressed) => each.instance === instance;
        retain(this.unaddressed, each => !isSought(each) || voiceOf(each.waiting.sender) !== 'silent');
        const before = this.unaddressed.filter(isSought).length;
        retain(this.unaddressed, each => !isSought(each) || each.until > now);
        const seekers = this.unaddressed.filter(isSought).map(({ waiting }) => waiting.sender);
        const left = seekers.length;
        if (left < before) {
            transport.log(
                `Device ${instance} hasn't said where it is: ${before - left} event notifications were not sent.`,
                'info',
            );
        }
        this.searches.get(instance)?.();
        this.searches.delete(instance);
        if (left === 0) return;
        const sender = seekers.find(seeker => voiceOf(seeker) === 'speaks');
        const until = now + (sender ? RETRY_INTERVAL : VOICE_INTERVAL);
        this.searches.set(
            instance,
            due.at(until, () => this.search(instance)),
        );
        if (!sender) return;
        const recipient = { address: { networkNumber: GLOBAL_BROADCAST, macAddress: nothing } };
        const body = () =>
            encode(whoIs.request, { deviceInstanceRangeLowLimit: instance, deviceInstanceRangeHighLimit: instance });
        const sent = () => {
            const end = transport.elapsed() + SEARCH_TIME;
            for (const each of this.unaddressed.filter(isSought)) each.until = Math.min(each.until, end);
        };
        this.route({ object: undefined, sender, recipient, isConfirmed: false, service: whoIs.choice, body, until, sent });
    }

    private add(to: Address, waiting: Waiting): void {
        const peer = peerKey(to);
        const queue = this.queues.get(peer) ?? { to, waiting: [], resumes: 0 };
        this.queues.set(peer, queue);
        queue.waiting.push(waiting);
        if (queue.waiting.length > MOST_WAITING) queue.waiting.shift();
    }
}

/** Nobody is told what happens while communication is disabled (clause 16.1), or while others have the device's number. */
const voiceOf = (sender: HostedDevice, to?: Address): Voice => (sender.communication === 'enabled' ? sender.voice(to) : 'silent');

function retain<T>(list: T[], isKept: (element: T) => boolean): void {
    const kept = list.filter(isKept);
    if (kept.length < list.length) list.splice(0, list.length, ...kept);
}
