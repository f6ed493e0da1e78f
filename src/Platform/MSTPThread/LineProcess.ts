import { constants, setPriority } from 'node:os';
import { SleepWatch } from '../../Common/Host/SleepWatch';
import { Line, type LineReports } from './Line';
import { LONGEST_SLEEP_MS, Lookout } from './Lookout';
import type { OpenOrder, Order, Outcome, Report } from './Messages';
import { openPort, type SerialPort } from './SerialPort';
import { WallClock } from './WallClock';

/**
 * The process of the line. It does nothing else and waits for nobody, since a token has to be used within 15 ms. It ends with
 * its channel, which frees the port however the client has ended.
 */

const MAX_RECEIVED = 1000;
const MAX_KEPT = 10_000;
const STATUS_INTERVAL_MS = 200;
/** A timer may be so late: the end of a wait is spent looking. No more of it, or a busy system lets others run when we should speak. */
const TIMER_SLACK_MS = 2;
/** By then the token has gone on, or another station has made a new one. */
const CLOSE_LIMIT_MS = 300;

const now = () => performance.now();
const clock = new WallClock(now);
const counts = { taken: 0, withdrawals: 0 };
const newReport = (): Report => ({ received: [], requestsLeft: [], kept: [], droppedFrames: 0, waiting: 0, ...counts });

let line: Line | undefined;
let lookout: Lookout | undefined;
let report = newReport();
let isTelling = false;
let closesBy = Infinity;
let timer: NodeJS.Timeout | undefined;
let look: NodeJS.Immediate | undefined;
/** The bus may be another one after a sleep, and whoever waits for its turn there doesn't want to speak to that. */
const sleepWatch = new SleepWatch(() => line?.queue.clear());

/** The client is waiting for these; frames for its capture go along. */
const hasNews = () => report.outcome !== undefined || report.received.length > 0 || report.requestsLeft.length > 0;

/** One report at a time: while the client doesn't read, the next one gathers, up to its caps. */
function tell(): void {
    if (isTelling || !process.connected) return;
    isTelling = true;
    const { outcome } = report;
    const message: Report = { ...report, ...counts, waiting: line?.queue.length ?? 0 };
    report = newReport();
    process.send!(message, () => {
        isTelling = false;
        if (outcome && !('joined' in outcome)) process.exit(0);
        if (hasNews()) tell();
    });
}

function tellStatus(): void {
    report.status = line?.status(now());
    tell();
}

function end(outcome: Outcome): void {
    report.status = line?.status(now());
    line = lookout = undefined;
    report.outcome = outcome;
    tell();
}

function wake(): void {
    clearTimeout(timer);
    clearImmediate(look);
    sleepWatch.Look();
    lookout?.look();
    if (hasNews()) tell();
    if (!line || !lookout) return;
    if (closesBy < Infinity && (line.mayLeave(now()) || now() >= closesBy)) process.exit(0);
    wakeAt(Math.min(lookout.dueAt, closesBy));
}

/** By way of the event loop, so that the system's news of the port come first. */
function wakeAt(time: number): void {
    const wait = time - now();
    const lookOn = () => (now() >= time ? wake() : (look = setImmediate(lookOn)));
    if (wait <= TIMER_SLACK_MS) look = setImmediate(lookOn);
    else timer = setTimeout(() => (look = setImmediate(wake)), Math.min(wait - TIMER_SLACK_MS, LONGEST_SLEEP_MS));
}

function reportsOf(keepsFrames: boolean): LineReports {
    return {
        received: frame => void (report.received = [...report.received, frame].slice(-MAX_RECEIVED)),
        requestLeft: request => void report.requestsLeft.push(request),
        joined() {
            report.outcome = { joined: true };
            report.status = line?.status(now());
        },
        refused: refused => end({ refused }),
        kept(frame) {
            if (!keepsFrames) return;
            if (report.kept.length >= MAX_KEPT) report.droppedFrames++;
            else report.kept.push({ ...frame, at: clock.dateOf(frame.at) });
        },
    };
}

async function open({ port: name, keepsFrames, ...settings }: OpenOrder): Promise<void> {
    let port: SerialPort;
    try {
        port = await openPort(name, settings.baudRate, { arrived: wake, lost: reason => end({ lost: reason }) });
    } catch (error) {
        return end({ notOpened: error instanceof Error ? error.message : String(error) });
    }
    line = new Line(settings, reportsOf(keepsFrames), now());
    lookout = new Lookout(line, port, now);
    setInterval(tellStatus, STATUS_INTERVAL_MS);
    wake();
}

function obey(order: Order): void {
    if ('open' in order) return void open(order.open);
    if ('send' in order) {
        counts.taken++;
        line?.send(order.send, order.to, now());
    } else if ('withdraw' in order) {
        counts.withdrawals++;
        line?.queue.withdraw(order.withdraw);
    } else if ('forgetObserved' in order) line?.forgetObserved();
    else {
        if (!line) process.exit(0);
        line.queue.clear();
        closesBy = now() + CLOSE_LIMIT_MS;
    }
    wake();
}

/** Timers of 1 ms in place of 16. */
async function quickenWindows(): Promise<void> {
    if (process.platform !== 'win32') return;
    const { default: koffi } = await import('koffi');
    koffi.load('winmm.dll').func('uint32_t timeBeginPeriod(uint32_t)')(1);
}

try {
    setPriority(constants.priority.PRIORITY_HIGH);
} catch {
    // An ordinary user of Linux may not.
}
quickenWindows().catch(() => undefined); // it is a wish
// The client decides when this process ends; a terminal's Ctrl+C reaches both.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => undefined);
process.on('disconnect', () => process.exit(0));
process.on('message', order => obey(order as Order));
