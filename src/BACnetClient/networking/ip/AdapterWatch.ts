import type { Gap } from '../types/NetworkAdapterContract';
import { Absence, LOOKS_UNTIL_SURE } from './Absence';
import { addressOf, isLinkLocal, isLoopback, SubnetsByAdapter } from './LocalAddresses';

const LOOK_INTERVAL_MS = 1000;

export interface WatchListener {
    /** The answers to what is out are lost. */
    gone(): void;
    /** Told when that is no matter of a moment, and once it is over; with a sentence for the user. */
    away(problem: string | undefined): void;
    /** It may be another cable, and after a long time another network. */
    moved(mayBeElsewhere: boolean): void;
}

export interface AdapterWatch {
    /** No adapter leads anywhere, or none did at the last look. */
    isCutOff(): boolean;
    /** While requests are to wait, or to fail at once. */
    gap(): Gap | undefined;
    /** Looks now, not only when it is time. */
    look(): void;
    /** Before a change leaves: it must not by an adapter that is back, and of which nobody knows yet. */
    lookForReturn(): void;
    /** Waits for what it has begun. */
    end(): Promise<unknown>;
}

const lossOf = (adapters: readonly string[]) =>
    `The network adapter ${adapters.join(' and ')} has lost its connection: check its cable or Wi-Fi. The Brindor goes on by itself once it is back.`;

/** Tells of each problem once, and of its end. */
function told(tell: WatchListener['away']): (missing: readonly string[]) => void {
    let last: string | undefined;
    return missing => {
        const problem = missing.length > 0 ? lossOf(missing) : undefined;
        if (problem === last) return;
        last = problem;
        tell(problem);
    };
}

/**
 * A UDP socket whose address has gone reports nothing: it just never receives again. With another mask, broadcasts go
 * astray. So the system's list is looked at. An adapter without an address is waited for; with another one the link is over.
 */
export function WatchAdapter(
    name: string,
    address: string,
    {
        lost,
        reopen,
        ...listener
    }: WatchListener & {
        /** The watch is to end; with a sentence for the user. */
        lost(reason: string): void;
        /** Not every system's sockets outlive their address. False: not yet. */
        reopen(): Promise<boolean>;
    },
    list = SubnetsByAdapter,
): AdapterWatch {
    const isOurs = (subnet: string) => subnet.startsWith(`${address}/`);
    // The adapter's own last, as its last one counts at the connect: a tunnel may have the same address with another mask.
    const subnetsOf = (adapters = list()) => [...(adapters?.values() ?? []), adapters?.get(name) ?? []].flat();
    let subnet = subnetsOf().findLast(isOurs);
    const absence = new Absence(() => listener.moved(true));
    absence.Note([name]);
    const tell = told(listener.away);
    /** In how many looks in a row the adapter has had another address, or ours with another mask. */
    let others = 0;
    let hasEnded = false;
    let reopening: Promise<void> | undefined;

    async function comeBack(): Promise<void> {
        const isOpen = await reopen();
        reopening = undefined;
        if (!isOpen || hasEnded) return;
        absence.Note([name]);
        listener.moved(false);
        tell([]);
    }

    function look(): void {
        const adapters = list();
        if (!adapters || reopening || hasEnded) return;
        const subnets = subnetsOf(adapters);
        subnet ??= subnets.findLast(isOurs);
        if (subnet !== undefined && subnets.includes(subnet)) {
            others = 0;
            if (absence.isComplete) reopening = comeBack();
            else absence.Note([name]);
            return;
        }
        if (!absence.isComplete) listener.gone();
        absence.Note([]);
        const own = (adapters.get(name) ?? []).filter(each => isLinkLocal(address) || !isLinkLocal(each));
        others = own.length > 0 ? others + 1 : 0;
        if (others === 0) return tell(absence.Missing());
        if (others < LOOKS_UNTIL_SURE) return;
        lost(
            own.some(isOurs)
                ? `The subnet mask of the network adapter ${name} has changed: connect again to use the new one.`
                : `The address of the network adapter ${name} has changed from ${address} to ${addressOf(own.at(-1))}: connect again to use the new one.`,
        );
    }

    const timer = setInterval(look, LOOK_INTERVAL_MS).unref();
    function end(): Promise<unknown> {
        hasEnded = true;
        clearInterval(timer);
        return Promise.resolve(reopening);
    }
    return {
        isCutOff: () => absence.isComplete,
        gap: () => (absence.isLong ? 'long' : absence.isComplete ? 'short' : undefined),
        look,
        // Until then nothing leaves at all.
        lookForReturn: () => {},
        end,
    };
}

/**
 * A socket that is bound to all adapters goes on with whatever they lead to. One without an IPv4 address leads nowhere. Until
 * another device is heard there is no network to lose: at the desk our own devices go on without one.
 */
export function WatchAllAdapters(
    {
        changed,
        heard,
        ...listener
    }: WatchListener & {
        /** There are other addresses. */
        changed(): void;
        /** Grows when others are heard. */
        heard(isOwn: (address: string) => boolean): number;
    },
    list = SubnetsByAdapter,
): AdapterWatch {
    const isOwn = new Set<string>();
    /** Adapters that have had an address of a network: for them a link-local one counts as none. */
    const placed = new Set<string>();
    const newAbsence = () => new Absence(() => listener.moved(true));
    const tell = told(listener.away);
    let absence = newAbsence();
    let hasHeard = false;
    /** There is an address, be it one that doesn't count. */
    let hasAddress = false;
    let last: string | undefined;
    let count = 0;

    const outerOf = (subnets: readonly string[]) => subnets.filter(subnet => !isLoopback(subnet));

    function leadsSomewhere([name, subnets]: [string, string[]]): boolean {
        const outer = outerOf(subnets);
        if (outer.some(subnet => !isLinkLocal(subnet))) placed.add(name);
        else if (placed.has(name)) return false;
        return outer.length > 0;
    }

    function look(): void {
        const adapters = list();
        if (!adapters) return;
        for (const subnet of [...adapters.values()].flat()) isOwn.add(addressOf(subnet));
        const before = count;
        count = heard(address => isOwn.has(address));
        hasAddress = [...adapters.values()].some(subnets => outerOf(subnets).length > 0);
        // Whoever is heard by then is on a network where nobody gives out others.
        if (absence.isLong && count > before) placed.clear();
        if (!hasHeard) absence = newAbsence();
        absence.Note(
            [...adapters].filter(leadsSomewhere).map(([name]) => name),
            count > before,
        );
        hasHeard ||= count > before;
        if (hasHeard) {
            const missing = absence.Missing();
            // What is sent all the same goes nowhere: no device is to blame.
            if (absence.isComplete || missing.length > 0) listener.gone();
            tell(missing);
        }
        const subnets = JSON.stringify([...adapters.values()].filter(({ length }) => length > 0));
        if (last !== undefined && subnets !== last) changed();
        last = subnets;
    }

    look();
    const timer = setInterval(look, LOOK_INTERVAL_MS).unref();
    // After so long nobody may ever give out another one. The only device there may be one that speaks when it is asked.
    const isCutOff = () => hasHeard && absence.isComplete && !(absence.isLong && hasAddress);
    return {
        isCutOff,
        // Our own devices are there all the same: requests to them don't wait for the network for long.
        gap: () => (isCutOff() && !absence.isLong ? 'short' : undefined),
        look,
        lookForReturn: () => hasHeard && absence.IsReturnLate() && look(),
        end: async () => clearInterval(timer),
    };
}
