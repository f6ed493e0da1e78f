/*
 * Looks after the client's COV subscriptions from the time they are recorded until they are
 * cancelled, forgotten or lost. A tick every five seconds expires those whose lifetime has run out
 * and sends the renewals that are due. Commands from the page take the same way out: through
 * SendNow, with each outcome recorded in the shared list. Replies are recorded there too, and the
 * reply to a renewal starts another pass over the lapsed ones. Publishing sends the whole list and
 * also starts or stops the tick, so a change to the entries has to end in a publish. Cancelling
 * for a shutdown or network change must come while requests can still go out.
 */
import { BrokerNames } from '../../../Common/BrokerNames';
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { NetworkOf } from '../../../Common/Networks';
import type { CovSubscription, CovSubscriptionStatus } from '../../../Common/Records/CovSubscriptions';
import { IsLiveCovSubscription, RENEW_REFERENCE } from '../../../Common/Records/CovSubscriptions';
import { QuotedValue, ToBooleanParameter } from '../../../Common/taskParameters';
import { Capitalise } from '../../../Common/TextTransforms';
import { type SendOutcome, type TaskMeta } from '../../../Common/Tasks';
import { isRecord } from '../../../Common/Unknown';
import type { ClientCore, CovSubscriptionList } from '../../contracts';
import { SendNotification } from '../../networking/errors/ConnectionNotices';
import { ANY_ADDRESS, isLoopback } from '../../networking/ip/LocalAddresses';
import { ConnectionRateLimiter, CreateDefaultConnectionRateLimiterConfig } from '../../scheduling/ConnectionRateLimiter';
import { GetAdmissionKey, GetStationKey } from '../../scheduling/Stations';
import { Tally } from '../../scheduling/Tally';
import { IsOnNetworks } from '../OnNetworks';
import type { GetContext } from '../SendNow';
import { SendNow } from '../SendNow';
import { CovList, logger } from './CovList';
import { COV_ACTIONS } from './CovRequests';

const TICK_MS = 5000;
/** Whoever has said something since then merely loses frames: held back like the silent ones, it would drop its subscriptions. */
const SILENT_MS = 2 * TICK_MS;
const MIN_RENEW_LEAD_S = 5;
const MAX_RENEW_LEAD_S = 60;
/**
 * Counted for each admission key, and only for subscriptions that aren't active.
 */
const MADE_AGAIN_AT_ONCE = 5;
/**
 * Replies that arrive within this time share one renewal pass.
 */
const NEXT_RENEWAL_MS = 10;
/** A busy site notifies a thousand times a second, and the page gets the whole list each time. */
const COUNTS_SHOWN_MS = 250;
const CANCEL_WAIT_MS = 1000;
const CANCEL_LOOK_MS = 25;
const PAGE_CANCEL_REFERENCE = 'cov-cancel';
const PAGE_SUBSCRIBE_REFERENCE = 'cov-subscribe';
/**
 * Also serves as a marker: the tick looks for this beginning in an entry's detail to keep the
 * reason when the entry expires.
 */
const NOT_RENEWED = 'Auto-renew off: ';
const RENEW_AGAIN = 'Turn it on again on the page COV Subscriptions.';

/** A device that was away gets its subscription back, however long that takes. */
const RENEWED: readonly CovSubscriptionStatus[] = ['active', 'expired', 'noReply'];

/**
 * A quarter of the lifetime, held between the two bounds and given in milliseconds: 12 s gives 3
 * and so 5 s, 120 s gives 30 s, and 3600 s gives 900 and so 60 s.
 */
const RenewLeadMs = (lifetime: number) => Math.min(MAX_RENEW_LEAD_S, Math.max(MIN_RENEW_LEAD_S, lifetime / 4)) * 1000;

const IsOnNetwork = (host: string) => host !== ANY_ADDRESS && !isLoopback(host);

const isLapsed = ({ status }: CovSubscription) => status !== 'active';

const slotsOf = ({ networkKey }: CovSubscription) => GetAdmissionKey(GetStationKey(networkKey));

const IsRenewed = ({ autoRenew }: CovSubscription) => autoRenew;

/**
 * One that has lapsed is due at once, whatever its time left. An active one with a lifetime of 120
 * s has a lead of 30 s, so it is due from 35 s before its end.
 */
function isRenewalDue({ autoRenew, renewing, status, lifetime }: CovSubscription, timeLeft: number): boolean {
    if (!autoRenew || renewing || !RENEWED.includes(status)) return false;
    // The next tick would come too late for one that only then is within its lead.
    return status !== 'active' || timeLeft <= RenewLeadMs(lifetime) + TICK_MS;
}

/** Keeps our COV subscriptions alive, carries out the page's commands, and cancels them before their link goes. */
export function CreateCovSubscriptions(
    { clock, messenger, inFlight }: Pick<ClientCore, 'clock' | 'messenger' | 'inFlight'>,
    context: GetContext,
): CovSubscriptionList {
    const tell = { changed: Publish, counted: PublishSoon, replaced: EndReplaced };
    // Passed as a function, so the addresses are those of the moment when the list asks. Without
    // an IP link there are none.
    const list = new CovList(clock, tell, () => context().ipLink?.GetOwnHosts?.().filter(IsOnNetwork) ?? []);
    const limiter = new ConnectionRateLimiter(CreateDefaultConnectionRateLimiterConfig(), inFlight);
    const all = () => [...list.entries.values()];
    let timer: NodeJS.Timeout | undefined;
    let publishing: NodeJS.Timeout | undefined;
    let next: NodeJS.Timeout | undefined;
    let isClosing = false;

    // Only the first count starts the timer and later ones join it, so counts alone cause at most
    // about four messages a second.
    function PublishSoon(): void {
        publishing ??= setTimeout(Publish, COUNTS_SHOWN_MS).unref();
    }

    function Publish(): void {
        // The list sent now already holds the counts that a delayed publish was waiting to show.
        clearTimeout(publishing);
        publishing = undefined;
        // A running tick is kept, since a new interval at each publish would put the tick off
        // again and again.
        if (list.entries.size > 0 && !isClosing) timer ??= setInterval(TickCovSubscriptions, TICK_MS).unref();
        else StopTimer();
        messenger.Send(BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS, all());
    }

    function StopTimer(): void {
        clearInterval(timer);
        clearTimeout(next);
        // They must be undefined again, or the ??= that starts each of them would never do so.
        timer = next = undefined;
    }

    // The reference travels in _meta and is what RecordCovReply later recognises a renewal by. The
    // outcome is recorded here, so a send that fails reaches the list as well.
    function send(entry: CovSubscription, purpose: 'subscribe' | 'cancel', reference: string): SendOutcome {
        const _meta: TaskMeta = { origin: reference === PAGE_CANCEL_REFERENCE ? 'user' : 'system', reference };
        const task = { action: COV_ACTIONS[entry.kind][purpose], parameters: { ...entry.parameters, _meta } };
        const outcome = SendNow(task, context());
        list.RecordCovTaskOutcome(task, outcome);
        return outcome;
    }

    function SendRenewal(entry: CovSubscription): void {
        // Keeps isRenewalDue from choosing the entry again while its request is out.
        entry.renewing = true;
        logger.info(`Renewing COV subscription ${entry.id} (lifetime ${entry.lifetime} s)`);
        // One that has ended is asked for anew: from then on the device may hold it, whether or not its reply arrives.
        const isRenewal = entry.status === 'active' || entry.autoRenew;
        // An expired entry without auto-renew that the user renews goes out as a page
        // subscription, so its reply doesn't start a pass over the other lapsed ones.
        send(entry, 'subscribe', isRenewal ? RENEW_REFERENCE : PAGE_SUBSCRIBE_REFERENCE);
    }

    function SendCancel(entry: CovSubscription, reference = PAGE_CANCEL_REFERENCE): SendOutcome {
        // Turned off before sending, or a later tick could renew what is being cancelled. It stays
        // off even if the send fails.
        entry.autoRenew = false;
        return send(entry, 'cancel', reference);
    }

    // The clock is followed before any time left is read, and RenewDue comes last so that it sees
    // the statuses that this tick has changed.
    function TickCovSubscriptions(): void {
        context().NoticeSleepOrMove?.();
        const hasMoved = list.FollowClock();
        const over = all().filter(entry => entry.status === 'active' && list.TimeLeft(entry) <= 0);
        // If renewing was ended earlier, the reason is carried over into the new detail, so the
        // user can still read why nothing renewed it.
        for (const entry of over)
            list.Expire(entry, `Its lifetime ran out.${entry.detail.startsWith(NOT_RENEWED) ? ` ${entry.detail}` : ''}`);
        // One that is being renewed has its request out already, and one without a link couldn't
        // be made again now.
        const astray = list
            .Astray()
            .filter(entry => entry.status === 'active' && IsRenewed(entry) && !entry.renewing && !isWithoutLink(entry));
        for (const entry of astray) list.Expire(entry, "This computer's address has changed.");
        if (hasMoved || over.length + astray.length > 0) Publish();
        RenewDue();
    }

    /**
     * Those that are still held can't wait. On a bus that was without power hundreds are to be made again, and would take it for many
     * seconds: of them a few are out at once, and the next follows an answer.
     */
    function RenewDue(isMeant = (_entry: CovSubscription) => true): void {
        // This pass takes the place of one that was still waiting.
        clearTimeout(next);
        next = undefined;
        // Starts from the lapsed ones whose requests are still out from earlier passes. With three
        // out for a key, this pass adds at most two.
        const out = new Tally();
        for (const entry of all()) if (entry.renewing && isLapsed(entry)) out.add(slotsOf(entry));
        const due = all().filter(entry => isMeant(entry) && isRenewalDue(entry, list.TimeLeft(entry)) && !isWithoutLink(entry));
        for (const entry of list.InTurn(due)) {
            // False for an active subscription, which is therefore neither counted nor held up by
            // the limit.
            const slots = isLapsed(entry) && slotsOf(entry);
            // Goes on to the next entry instead of ending the loop, because another key may still
            // have room. Whatever is skipped stays due for a later pass.
            if (list.IsPaused(entry) || isKeptBack(entry) || (slots && out.get(slots) >= MADE_AGAIN_AT_ONCE)) continue;
            if (slots) out.add(slots);
            SendRenewal(entry);
        }
    }

    // Silence alone doesn't hold an entry back: the limiter must also say so for its network key.
    const isKeptBack = (entry: CovSubscription) =>
        list.SilenceOf(entry) >= SILENT_MS && limiter.isKeptFromSilent(entry.networkKey);

    // A context that lacks these checks counts as having a link.
    const isWithoutLink = ({ networkKey }: CovSubscription) =>
        Boolean(context().IsDisconnected?.(networkKey) || context().IsLinkInterrupted?.());

    /** The user has to know: he counts on their going on. */
    function EndRenewals(renewed: CovSubscription[], why: string, advice = RENEW_AGAIN): void {
        if (renewed.length === 0) return;
        for (const entry of renewed) Object.assign(entry, { autoRenew: false, detail: NOT_RENEWED + why });
        Publish();
        const heading = 'COV subscriptions are no longer renewed';
        const message = `${NOT_RENEWED}${why} ${advice}`;
        SendNotification(messenger, { type: 'warning', heading, message, action: undefined }, `cov-not-renewed: ${why}`);
    }

    function EndReplaced(entry: CovSubscription, device: number): void {
        const named = networkKeyDecoder.GetDeviceInstance(entry.networkKey);
        const why = `device ${device} now answers at the address of device ${named}.`;
        // If the entry wasn't being renewed the list is empty, and the user is told nothing.
        EndRenewals([entry].filter(IsRenewed), why, 'Subscribe again to the one that you want to follow.');
    }

    /** Answers why the command is refused, if it is. */
    function CovSubscriptionsControl({ command = '', id, autoRenew }: Record<string, unknown>): string | undefined {
        const entry = list.entries.get(String(id));
        const unknown = `No COV subscription with id ${QuotedValue(id)}.`;
        switch (command) {
            case 'list':
                break;
            case 'cancelAll':
                for (const live of all().filter(IsLiveCovSubscription)) SendCancel(live);
                break;
            case 'autoRenew': {
                const isOn = ToBooleanParameter(autoRenew);
                if (!entry) return unknown;
                // Only turning it on is refused; turning it off is accepted for any lifetime.
                if (isOn && entry.lifetime === 0)
                    return "A subscription with lifetime 0 doesn't expire, so it needs no renewing.";
                Object.assign(entry, { autoRenew: isOn, detail: isOn ? 'Auto-renew on.' : 'Auto-renew off.' });
                // A paused entry would be passed over by RenewDue although the user has just asked
                // for renewals.
                if (isOn) list.EndPause(entry);
                break;
            }
            case 'renew':
            case 'cancel':
            case 'forget':
                if (!entry) return unknown;
                // The case labels leave only these three names, so the lookup finds a function.
                // Forgetting removes the entry here and sends the device no cancellation.
                ({ renew: SendRenewal, cancel: SendCancel, forget: () => list.entries.delete(entry.id) })[command](entry);
                break;
            default:
                return `Unknown COV subscriptions command: ${QuotedValue(command)}.`;
        }
        logger.debug(`CovSubscriptionsControl ${command}${entry ? ` ${entry.id}` : ''}`);
        Publish();
        return undefined;
    }

    /** A device goes on sending to an address where nobody listens any more. Answers how many cancellations went out. */
    async function CancelLive(included: () => CovSubscription[], reference: string, what: string): Promise<number> {
        let count = 0;
        for (const entry of included().filter(IsLiveCovSubscription)) {
            const { ok, reason } = SendCancel(entry, reference);
            if (ok) count++;
            else logger.warn(`${what}: couldn't cancel COV subscription ${entry.id}: ${reason}`);
        }
        // With nothing sent there is no reply to wait for.
        if (count === 0) return 0;
        logger.info(`${what}: cancelled ${count} COV subscription(s); waiting up to ${CANCEL_WAIT_MS} ms for the replies.`);
        const deadline = clock.elapsed() + CANCEL_WAIT_MS;
        // Ends early once none is waiting for its answer; at 25 ms a look, that is about 40 looks
        // at most.
        while (clock.elapsed() < deadline && included().some(({ status }) => status === 'cancelling')) {
            await new Promise(resolve => setTimeout(resolve, CANCEL_LOOK_MS));
        }
        return count;
    }

    return {
        RecordCovTaskOutcome: list.RecordCovTaskOutcome,
        RecordCovReply(requestData, packet) {
            list.RecordCovReply(requestData, packet);
            // The timer hands isLapsed to RenewDue as its filter, so a reply makes room only for
            // lapsed ones. Active ones are left to the tick.
            if (requestData.parameters?._meta?.reference === RENEW_REFERENCE)
                next ??= setTimeout(RenewDue, NEXT_RENEWAL_MS, isLapsed).unref();
        },
        RecordCovTimeout: list.RecordCovTimeout,
        RecordCovNotification: list.RecordCovNotification,
        NoteHeard: list.NoteHeard,
        NoteUnanswered: list.NoteUnanswered,
        HasLiveCovSubscriptions: () => all().some(IsLiveCovSubscription),

        RegisterCovSubscriptionsControl() {
            messenger.On(BrokerNames.EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL, (sent: unknown) => {
                // Anything that isn't a record becomes an empty command, which is refused as
                // unknown.
                const refusal = CovSubscriptionsControl(isRecord(sent) ? sent : {});
                if (refusal) logger.warn(`CovSubscriptionsControl: ${refusal}`);
            });
        },

        NoteMove(why) {
            list.Doubt(Capitalise(why));
            EndRenewals(all().filter(IsRenewed), why);
        },

        CancelCovSubscriptionsForShutdown() {
            // Set before the cancellations go out, because a publish during them would otherwise
            // start the tick again.
            isClosing = true;
            StopTimer();
            return CancelLive(all, 'cov-cancel-shutdown', 'Shutdown');
        },

        async CancelCovSubscriptionsForNetworkChange(networkNames) {
            const changing = () => all().filter(({ networkKey }) => IsOnNetworks(networkKey, networkNames));
            // Has to be gathered before CancelLive, which turns auto-renew off; afterwards
            // IsRenewed would miss those it had tried to cancel.
            const withoutLink = changing().filter(entry => IsRenewed(entry) && isWithoutLink(entry));
            const count = await CancelLive(changing, 'cov-cancel-network', 'Network change');
            // After the change neither a reply nor a timeout reaches a request that is still out, and no device its cancellation.
            for (const entry of changing()) {
                if (entry.status === 'cancelling')
                    list.Expire(entry, "Cancelled when its network was disconnected; the device hadn't answered yet.");
                else if (IsLiveCovSubscription(entry)) list.Expire(entry, `Its network was left. ${entry.detail}`);
                // Left set, it would keep isRenewalDue from ever choosing the entry again.
                entry.renewing = false;
            }
            if (changing().length > 0) Publish();
            // With nobody in withoutLink the label is undefined, but EndRenewals then returns
            // before using the text.
            const network = NetworkOf(networkKeyDecoder.GetNetworkType(withoutLink[0]?.networkKey))?.label;
            EndRenewals(withoutLink, `the connection to ${network} was lost, and may lead to another network by now.`);
            return count;
        },
    };
}
