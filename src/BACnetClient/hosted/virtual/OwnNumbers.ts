/** Whether our device instances and the number of our virtual network are free where we are connected. */
/** Devices behind slow routers take so long. */
export const ANSWER_TIME_MS = 3000;
const LOOK_INTERVAL_MS = 100;
/** Counted in looks, not in time: while this process stands still it hears no answer. */
const ANSWER_LOOKS = ANSWER_TIME_MS / LOOK_INTERVAL_MS;
/** The loop to our own devices holds 256 frames, and each question goes to all of them. */
const ASKED_AT_ONCE = 32;
/** One question for a few numbers too many is less traffic than two. */
const NEIGHBOURHOOD = 10;
/** Several devices that answer one question are one notice. */
const NOTICE_DELAY_MS = 500;

/** A device instance, or that of our virtual network. */
export type OwnNumber = number | 'network';
/** `behind` is a router: who is there on the network of our number to which it leads. */
type Question = 'network' | { low: number; high: number } | { behind: string };

export interface OwnNumbersOptions {
    link: {
        /** Without a network there is nobody to ask. */
        isAlone(): boolean;
        /** For now nothing gets through. */
        hasGap(): boolean;
        /** On a bus what is sent waits for our turn: answers how to ask whether all of until now has left. */
        noteGiven(): () => boolean;
    };
    ask(question: Question): void;
    /** Whether we have announced our network's number before, here or elsewhere: routers remember it. */
    hasAnnouncedNetwork(): boolean;
    /** Nobody else has them: they may be announced. */
    found(free: readonly OwnNumber[]): void;
    /** Others have all of these by now. */
    tell(taken: readonly OwnNumber[]): void;
}

function questionsFor(numbers: readonly OwnNumber[]): Question[] {
    const ranges: { low: number; high: number }[] = [];
    for (const instance of numbers.filter(number => number !== 'network').sort((a, b) => a - b)) {
        const last = ranges.at(-1);
        if (last && instance - last.high <= NEIGHBOURHOOD) last.high = instance;
        else ranges.push({ low: instance, high: instance });
    }
    return numbers.includes('network') ? ['network', ...ranges] : ranges;
}

/** What was built at the desk may be there already at the next site. So each number is asked for before it is used. */
export class OwnNumbers {
    /** On the present connection. */
    private readonly standings = new Map<OwnNumber, 'asked' | 'free' | 'taken'>();
    /** Routers that claim our network's number, and have been checked. */
    private readonly checkedRouters = new Set<string>();
    /** Still to be sent; undefined before we ask, or when it has to be done again. */
    private questions: Question[] | undefined;
    /** Routers that may only remember our own announcement, and whether they have been asked for others there twice. */
    private readonly doubtful = new Map<string, 'once' | 'twice'>();
    private haveLeft = () => true;
    private looksLeft = 0;
    private looking: NodeJS.Timeout | undefined;
    private telling: NodeJS.Timeout | undefined;

    constructor(private readonly options: OwnNumbersOptions) {}

    /** The connection has ended. */
    Leave(): void {
        clearTimeout(this.looking);
        clearTimeout(this.telling);
        this.telling = undefined;
        this.standings.clear();
        this.checkedRouters.clear();
    }

    /** Asks for them; until nobody has answered they are not ours. */
    Claim(numbers: readonly OwnNumber[]): void {
        for (const number of numbers) this.standings.set(number, 'asked');
        this.beginAnew();
        this.look();
    }

    IsFree = (number: OwnNumber): boolean => this.standings.get(number) === 'free';
    IsTaken = (number: OwnNumber): boolean => this.standings.get(number) === 'taken';
    IsKnown = (number: OwnNumber): boolean => this.standings.has(number);

    /** Another device has one of them. It may speak up at any time. */
    Lose(number: OwnNumber): void {
        if (!this.IsKnown(number) || this.IsTaken(number)) return;
        this.standings.set(number, 'taken');
        this.telling ??= setTimeout(() => {
            this.telling = undefined;
            this.options.tell(this.all('taken'));
        }, NOTICE_DELAY_MS).unref();
    }

    /**
     * Somebody else says that he leads to a network of our number. Once we have announced ours, that may be a router which
     * leads to us from elsewhere, or to where we were before: then nobody answers there.
     */
    HearRouter(router: string): void {
        if (this.IsFree('network')) {
            if (this.checkedRouters.has(router)) return;
            this.checkedRouters.add(router);
            this.Claim(['network']);
        } else if (!this.options.hasAnnouncedNetwork()) {
            this.Lose('network');
        } else if (!this.IsTaken('network') && !this.doubtful.has(router)) {
            this.checkedRouters.add(router);
            this.doubtful.set(router, 'once');
            this.questions?.push({ behind: router });
        }
    }

    private all(standing: 'asked' | 'taken'): OwnNumber[] {
        return [...this.standings].flatMap(([number, its]) => (its === standing ? number : []));
    }

    private beginAnew(): void {
        this.questions = undefined;
        this.doubtful.clear();
    }

    private look(): void {
        clearTimeout(this.looking);
        const asked = this.all('asked');
        if (asked.length === 0) return;
        if (this.options.link.isAlone() || this.hasWaited(asked)) {
            for (const number of asked) this.standings.set(number, 'free');
            return this.options.found(asked);
        }
        this.looking = setTimeout(() => this.look(), LOOK_INTERVAL_MS).unref();
    }

    /** The time for answers begins when the last question has left. */
    private hasWaited(asked: readonly OwnNumber[]): boolean {
        const { link, ask } = this.options;
        if (link.hasGap()) {
            this.beginAnew();
            return false;
        }
        this.questions ??= questionsFor(asked);
        const next = this.questions.splice(0, ASKED_AT_ONCE);
        for (const question of next) ask(question);
        if (next.length > 0) this.haveLeft = link.noteGiven();
        if (next.length > 0 || !this.haveLeft()) this.looksLeft = ANSWER_LOOKS;
        if (this.looksLeft-- > 0) return false;
        // A slow trunk may have lost the first question.
        const again = [...this.doubtful].flatMap(([router, asked]) => (asked === 'once' ? router : []));
        for (const router of again) {
            this.doubtful.set(router, 'twice');
            this.questions.push({ behind: router });
        }
        return again.length === 0;
    }
}
