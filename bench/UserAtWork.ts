import { setTimeout as sleep } from 'node:timers/promises';
import type { PublishedReply } from '../src/Common/Records/Replies';
import type { HostChannels } from '../src/Frontend/bridge/Host';
import type { Driver } from '../test/program/Driver';

/** What the page notes of itself; times are its own, in ms. */
export interface Notes {
    replies: number;
    firstReply: number;
    lastReply: number;
    clicks: number[];
    reads: number[];
    /** The largest distance between the requests that the bar says are left and those that are. */
    progressOff: number;
    isStanding: boolean;
}
export type Watched = { notes: Notes; MessageChannels: HostChannels; ask(): void };

/** Runs in the page. */
export function watchPage(expected: number): void {
    const page = window as unknown as Watched;
    const notes: Notes = { replies: 0, firstReply: 0, lastReply: 0, clicks: [], reads: [], progressOff: 0, isStanding: false };
    let asked: { at: number } | undefined;
    let lastKey = '';
    /** By device and instance. */
    const read = new Set<number>();
    page.notes = notes;
    page.MessageChannels.on('frontend:ReceivedPacketAsJSON', ({ requestData: { parameters }, requestId }: PublishedReply) => {
        if (requestId === 'probe' && asked) {
            if (asked.at > 0) notes.reads.push(performance.now() - asked.at);
            asked = undefined;
        }
        // The program's own device answers too. An object that the user selects while its read still waits is read for him.
        const { discoveryPhase, objectRead } = parameters?._meta ?? {};
        const [, device, instance] = /\/(1\d{5})\/0\/(\d+)$/.exec(parameters?.networkKey ?? '') ?? [];
        if (!device || !parameters || (discoveryPhase !== 'properties' && !objectRead)) return;
        notes.firstReply ||= performance.now();
        read.add(Number(device) * 1000 + Number(instance));
        // He reads on when the scan has read all.
        if (read.size > notes.replies) notes.lastReply = performance.now();
        notes.replies = read.size;
        lastKey = parameters.networkKey;
    });
    page.ask = () => {
        if (asked && notes.isStanding) asked.at = 0;
        if (asked || !lastKey || notes.isStanding) return;
        asked = { at: performance.now() };
        const properties = [{ objectType: 0, objectInstance: 1, propertyIdentifier: 85 }];
        const parameters = { networkKey: lastKey, properties, _meta: { priority: 50, origin: 'user', requestId: 'probe' } };
        page.MessageChannels.send('broker:BACnetQueuePush', { action: 'bacnetClient:SendReadProperty', parameters });
        const left = /([\d,]+) requests? left/.exec(document.querySelector('section[aria-label=Scan]')?.textContent ?? '')?.[1];
        if (left)
            notes.progressOff = Math.max(
                notes.progressOff,
                Math.abs(Number(left.replaceAll(',', '')) - expected + notes.replies),
            );
    };
    addEventListener(
        'click',
        ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => notes.clicks.push(performance.now() - timeStamp))),
        true,
    );
}

/** A user who goes on working until `work` ends: he clicks on rows of the tree and reads a value. Answers what the page noted. */
export async function workDuring(
    program: Driver,
    work: Promise<unknown>,
    each?: (notes: Notes) => Promise<void>,
): Promise<Notes> {
    const { main } = program;
    const notes = () => main.evaluate(() => (window as unknown as Watched).notes);
    let isOver = false;
    const over = work.finally(() => (isOver = true));
    await main.evaluate(() => void Object.assign((window as unknown as Watched).notes, { clicks: [], reads: [] }));
    const { x, y, height } = (await main.getByRole('treeitem').first().boundingBox())!;
    for (let turn = 0; !isOver; turn++) {
        await main.mouse.click(x + 200, y + height * (5.5 + (turn % 4)));
        await main.evaluate(() => (window as unknown as Watched).ask());
        await each?.(await notes());
        await sleep(300);
    }
    await over;
    return notes();
}
