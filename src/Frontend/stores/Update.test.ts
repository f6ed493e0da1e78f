/*
 * Runs the update store against a fake bridge and a fake clock. Each test calls start for a new
 * store and a host whose next answer it sets with say, then checks by hand or moves the clock past
 * the hourly ticks. What the user would see is read from the shared notification list, which is
 * emptied before each test.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { UpdateCheckResult } from '../../Common/Records/MainProcess';
import { EventNames } from '../bridge';
import { FakeBridge } from '../bridge/testing';
import { NotificationsInstance } from './Notifications';
import { OpenDownloadLink, UPDATE_NOTIFICATION_NAME, useUpdateStore } from './Update';

const HOUR = 60 * 60 * 1000;
const URL = 'https://downloads.example/2.1';
const found = (version: string, more = {}) => ({ updateAvailable: true, currentVersion: '2.0', version, url: URL, ...more });

beforeEach(() => {
    // The clock must not start at 0, which the store takes for no check yet.
    vi.useFakeTimers({ now: 1_800_000_000_000 });
    NotificationsInstance.clear();
    // Vitest runs the returned function after each test.
    return () => vi.useRealTimers();
});

function start() {
    const host = FakeBridge();
    setActivePinia(createPinia());
    const update = useUpdateStore();
    onTestFinished(update.StopAutomaticChecks);
    // An empty answer has neither an error nor an update, so it counts as up to date.
    let answer: object = {};
    const asked = vi.fn(async () => answer as UpdateCheckResult);
    host.answer(EventNames.EVENT_MAIN_CHECK_FOR_UPDATES, asked);
    const notice = () => NotificationsInstance.list.get(UPDATE_NOTIFICATION_NAME);
    return { host, update, asked, notice, say: (next: object) => (answer = next) };
}

it('checks at the start, a day after a success and an hour after a failure, and counts what the user asked for', async () => {
    const { update, asked, notice, say } = start();
    const checksAfter = async (hours: number) => {
        asked.mockClear();
        await vi.advanceTimersByTimeAsync(hours * HOUR);
        return asked.mock.calls.length;
    };
    update.StartAutomaticChecks();
    // The second start must add neither a check nor a timer.
    update.StartAutomaticChecks();
    expect(asked).toHaveBeenCalledOnce();
    // The ticks at 1 to 23 hours all come before the check is due at 24.
    expect(await checksAfter(23.5)).toBe(0);
    say({ error: 'no connection' });
    // From 23.5 to 26.5 hours there are ticks at 24, 25 and 26. The first is due a day after the
    // success, the others an hour after a failure.
    expect(await checksAfter(3)).toBe(3);
    expect(update.status).toBe('error');
    say({});
    await update.Check({ manual: true });
    // The check by hand at 26.5 hours moves the next one to 50.5, so the tick at 50 does nothing
    // and the one at 51 checks.
    expect(await checksAfter(24)).toBe(0);
    expect(await checksAfter(1)).toBe(1);
    update.StopAutomaticChecks();
    expect(await checksAfter(48)).toBe(0);
    // The automatic checks since then were silent, so the notice is still that of the check by
    // hand.
    expect(notice()?.heading).toBe('No updates found');
});

it('tells of each new version once by itself, and whenever the user asks', async () => {
    const { update, notice, say } = start();
    const isTold = async (options?: { manual: boolean }) => {
        // Emptied first, so that a notice found afterwards can only come from this check.
        NotificationsInstance.clear();
        expect(await update.Check(options)).toBe('available');
        return notice() !== undefined;
    };
    say(found('2.1'));
    expect(await isTold()).toBe(true);
    expect(notice()).toMatchObject({
        heading: 'Update available',
        message: 'Quorvane BACnet Brindor 2.1 is available. You have 2.0.',
        action: { type: 'url', href: URL, label: 'Download', dismissOnAction: true },
    });
    expect(await isTold()).toBe(false);
    expect(await isTold({ manual: true })).toBe(true);
    say(found('2.2', { url: '', currentVersion: undefined }));
    expect(await isTold()).toBe(true);
    // The answer named no current version, so the 2.0 of the earlier one is kept. Without an
    // address the text says where to download, and there is no button.
    expect(notice()?.message).toMatch(/ 2\.2 is available\. You have 2\.0\. Download it from \S+\.$/);
    expect(notice()?.action).toBeUndefined();
});

it('tells why a check failed only whoever asked for it, and runs one at a time', async () => {
    const { host, update, notice, say } = start();
    say({ error: 'the service did not answer in time' });
    const checks = [update.Check(), update.Check({ manual: true })];
    // The first call sets the status before it waits, so the second returns at once. Though asked
    // for by hand, it shows no notice.
    expect(await Promise.all(checks)).toEqual(['error', 'checking']);
    expect(notice()).toBeUndefined();
    // A rejected call must end like an answered error, with its text unchanged even where it looks
    // like a link.
    host.answer(EventNames.EVENT_MAIN_CHECK_FOR_UPDATES, () => Promise.reject(new Error('[no](https://a.example) answer')));
    await update.Check({ manual: true });
    expect(notice()).toMatchObject({ heading: 'Update check failed', type: 'danger', message: '[no](https://a.example) answer' });
});

it('opens no link without an address', () => {
    const { host } = start();
    expect([OpenDownloadLink(''), OpenDownloadLink(URL)]).toEqual([false, true]);
    expect(host.sent(EventNames.EVENT_MAIN_OPEN_WEB)).toEqual([URL]);
});
