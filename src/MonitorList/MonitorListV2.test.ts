/*
 * Mounts the whole monitor list page and drives it as the program and the user would, by messages
 * and button presses. setUp replaces the message bridge with recorded functions, gives the page
 * new stores and stops the clock, so that time passes only when a test says so. The chart is
 * replaced too, as only the frames handed to it matter here. The tests then compare the cards, the
 * sample buffers and the messages sent back.
 */
import { mount } from '@vue/test-utils';
import { createPinia } from 'pinia';
import { expect, it, onTestFinished, vi } from 'vitest';
import { Tagged } from '../../test/site';
import type { Hears } from '../Common/Link';
import { AnsweredByAnother } from '../Common/Records/MonitorList';
import type { CloudPushState } from '../Common/Records/MainProcess';
import MonitorListV2 from './MonitorListV2.vue';
import SettingsOverlay from './SettingsOverlay.vue';
import { MAX_SAMPLES, useMonitorBufferStore } from './stores/Buffers';
import { TRACE_PALETTE, useMonitorViewStore } from './stores/View';
import { ItemOf, KeyOf } from './testing';

/**
 * vi.mock is moved above the imports, so the function its factory uses has to be created there as
 * well.
 */
const { show } = vi.hoisted(() => ({ show: vi.fn<(frame: { to: number }) => void>() }));
vi.mock('./Graph/Chart', () => ({ CreateChart: () => ({ show, destroy: vi.fn() }) }));

const [A, B] = [KeyOf(0, 1), KeyOf(0, 1, 99)];
/**
 * The async variant also lets pending promises settle, which is why even 0 ms is useful.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

function setUp() {
    // Comes before mounting, so that timers the page starts while it is set up belong to the fake
    // clock.
    vi.useFakeTimers();
    const listeners = new Map<string, (payload: unknown) => void>();
    const send = vi.fn();
    const invoke = vi.fn<(channel: string) => Promise<unknown>>(async () => undefined);
    const on = (channel: string, listener: (payload: unknown) => void) => {
        // Like the real bridge as the page uses it, returns the function that ends the
        // subscription.
        listeners.set(channel, listener);
        return () => listeners.delete(channel);
    };
    // Has to stand before the page is mounted, which subscribes to its channels through this
    // global.
    vi.stubGlobal('MessageChannels', { send, invoke, on });
    // A new Pinia for each test keeps samples and graphed keys from carrying over. Installing it
    // also makes it the active one, so the stores fetched below are the page's own.
    const page = mount(MonitorListV2, { global: { plugins: [createPinia()] } });
    // Runs after a failed test too. The page goes first, while the bridge and the clock it may use
    // in cleaning up are still the fake ones.
    onTestFinished(() => {
        page.unmount();
        vi.unstubAllGlobals();
        vi.useRealTimers();
    });
    return {
        page,
        send,
        invoke,
        view: useMonitorViewStore(),
        values: (key: string) =>
            useMonitorBufferStore()
                .getBuffer(key)
                .map(({ value }) => value),
        cards: () => page.findAll('article'),
        // Presses the first button with that label, or with that text if it has no label. A
        // pressed 'Add to graph' changes its label, so pressing it twice reaches two cards. An
        // unknown name throws.
        press: (name: string) =>
            page
                .findAll('button')
                .find(each => (each.attributes('aria-label') ?? each.text()) === name)!
                .trigger('click'),
        // Calls the page's listener directly, then waits for the page to render. A channel without
        // a listener is passed over silently.
        async hear<C extends keyof Hears<'monitorListWindow'>>(channel: C, payload: Hears<'monitorListWindow'>[C]) {
            listeners.get(channel)?.(payload);
            await pass(0);
        },
    };
}

it('lets the card of a silent device age, without new samples, while the other goes on', async () => {
    const { hear, cards, press, values } = setUp();
    // Built once and sent again unchanged in each round, whereas the other device's item is built
    // anew and so counts as a new reading.
    const silent = ItemOf(0, { 85: 7 });
    await hear('monitorList:UpdatePollingRate', 2000);
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 0 }), [B]: silent });
    await press('Add to graph');
    await press('Add to graph');
    for (const value of [1, 1, 1, 2]) {
        await pass(2000);
        await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: value }), [B]: silent });
    }
    // Equal readings in a row are all kept as samples, but an item that has not been read again
    // adds none.
    expect([values(A), values(B)]).toEqual([[0, 1, 1, 1, 2], [7]]);
    const looks = cards().map(card => [
        card.get('[data-age]').text(),
        'data-stale' in card.attributes(),
        card.find('[data-flash]').exists(),
    ]);
    // Four rounds of 2 s make the silent card 8 s old, and stale at a polling rate of 2 s. The
    // other flashes because its last value went from 1 to 2.
    expect(looks).toEqual([
        ['0s ago', false, true],
        ['8s ago', true, false],
    ]);
    expect(cards()[0]!.text()).toContain('Poll 2s');
});

it('says on the card that another device has the address, with no value, state or age, and drops what may be its samples', async () => {
    const { hear, cards, press, values } = setUp();
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 7, 111: [false, false, false, false] }) });
    await press('Add to graph');
    // The moment up to which the device is known to be the right one. The 7 was taken then, the 80
    // a second later.
    const provenAt = Date.now();
    await pass(1000);
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 80 }) });
    expect(values(A)).toEqual([7, 80]);
    await hear('monitorList:UpdateData', { [A]: { 77: null, 85: AnsweredByAnother(provenAt), 111: null } });
    const text = cards()[0]!.text();
    expect(text).toContain('Another device answers at this address');
    expect(text).not.toMatch(/No flags set|Refused|ago|loading/);
    // Only the sample after the proven moment goes: 80 may have come from the other device, 7 did
    // not.
    expect(values(A)).toEqual([7]);
});

it('shows no sign that all is well because no flag is set: some devices set none in an alarm', async () => {
    const { hear, cards } = setUp();
    // All four flags are false, which is worth a plain text but no element in the success tone.
    await hear('monitorList:UpdateData', { [A]: ItemOf(22, { 85: 2, 111: [false, false, false, false] }) });
    expect([cards()[0]!.text().includes('No flags set'), cards()[0]!.find('[data-tone=success]').exists()]).toEqual([
        true,
        false,
    ]);
});

it('takes a removed card out for good, though values were under way', async () => {
    const { hear, cards, press, send, view, values } = setUp();
    const both = { [A]: ItemOf(0, { 85: 1 }), [B]: ItemOf(0, { 85: 2 }) };
    await hear('monitorList:UpdateData', both);
    for (const name of ['Add to graph', 'Expand', 'Remove']) await press(name);
    expect(send).toHaveBeenLastCalledWith('monitorList:RemoveItem', A);
    // Values for both objects that arrive after the removal must restore neither the card nor the
    // samples of the removed one.
    await hear('monitorList:UpdateValues', both);
    expect([cards().length, view.graphedKeys, values(A)]).toEqual([1, [], []]);
    await hear('monitorList:UpdateData', both);
    // Had the removed object still counted as graphed, its card would outlast this empty list, as
    // the cards from another network do.
    await hear('monitorList:UpdateData', {});
    expect(cards()).toEqual([]);
});

it('keeps the history and the colour of an object that is reached by another key', async () => {
    const { hear, press, view, values, cards } = setUp();
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 1 }), [B]: ItemOf(0, { 85: 2 }) });
    await press('Add to graph');
    const moved = KeyOf(0, 1, 5000);
    // Maps old keys to new ones, and arrives before the first data under the new key. The sample 1
    // from before the move and the 3 after it must end up in one buffer.
    await hear('monitorList:MoveKeys', { [A]: moved });
    await pass(1000);
    await hear('monitorList:UpdateData', { [moved]: ItemOf(0, { 85: 3 }), [B]: ItemOf(0, { 85: 2 }) });
    expect([values(moved), view.graphedKeys, cards().length]).toEqual([[1, 3], [moved], 2]);
    // It was the first object graphed and so has the first colour, which the new key must inherit.
    expect(view.colorFor(moved)).toBe(TRACE_PALETTE[0]);
});

it('keeps the history and the card of what was graphed on another network, until it is taken off', async () => {
    const { hear, press, page, cards, values, send } = setUp();
    // The third object is listed but not graphed at first. The second constant is the data of a
    // different network with a single object.
    const [C, onThisNetwork] = [KeyOf(0, 1, 7), { [KeyOf(2)]: ItemOf(2, { 85: 5 }) }];
    // The list names keys of both networks, while the data holds only the objects of the network
    // in use.
    const list = (...keys: string[]) => hear('monitorList:UpdateKeys', [...keys, KeyOf(2)]);
    const record = async () => {
        await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 1 }), [B]: ItemOf(0, { 85: 2 }), [C]: ItemOf(0, { 85: 3 }) });
        await pass(1000);
    };
    await list(A, B, C);
    await record();
    for (const name of ['Add to graph', 'Add to graph']) await press(name);
    expect(page.text()).toContain('Nothing is recorded while this window is closed.');
    await hear('monitorList:UpdateData', onThisNetwork);
    const shown = () => cards().map(card => card.text().includes('Other network'));
    // The first card is the new network's own. Both graphed objects stay with their samples and
    // are marked as foreign; the third was not graphed and disappears.
    expect([shown(), values(A), values(B)]).toEqual([[false, true, true], [1], [2]]);
    const leads = () => cards().map(card => card.get('.references button').attributes('disabled') === undefined);
    // The buttons on foreign cards are disabled, because their objects are not on the network in
    // use.
    expect(leads(), 'whose references lead to the main window').toEqual([true, false, false]);
    await record();
    // Back on the first network the marks are gone, and the new sample joins the old one instead
    // of starting a new history.
    expect([shown(), values(A)]).toEqual([
        [false, false, false],
        [1, 1],
    ]);

    await hear('monitorList:UpdateData', onThisNetwork);
    // The new network's card is not graphed, so the first button of this name belongs to the first
    // foreign object. Its card and samples go, the second keeps both of its own.
    await press('Remove from graph');
    expect([shown(), values(A), values(B)]).toEqual([[false, true], [], [2, 2]]);
    // In the main window.
    await list(A, C);
    await hear('monitorList:UpdateData', onThisNetwork);
    // The second object was still graphed, but the key list no longer names it, so its card and
    // history go as well.
    expect([shown(), values(B)]).toEqual([[false], []]);

    await record();
    await press('Add to graph');
    await hear('monitorList:UpdateData', onThisNetwork);
    await press('Settings');
    // The event is raised on the overlay itself, which skips whatever it asks before clearing.
    await page.getComponent(SettingsOverlay).vm.$emit('clear');
    // The graphed object from the other network is removed by a message of its own, before the one
    // that clears the list.
    expect(send.mock.calls.slice(-2)).toEqual([['monitorList:RemoveItem', A], ['broker:MonitorListClear']]);
    expect([shown(), values(A)]).toEqual([[], []]);
});

it('names the histories of which more than a minute was not exported', async () => {
    const { hear, press, send, invoke } = setUp();
    const asked = async () => {
        // The page answers this question with a message of its own, whose text is empty if nothing
        // would be lost.
        await hear('monitorList:GetLosses', undefined);
        expect(send.mock.lastCall![0]).toBe('main:Losses');
        return String(send.mock.lastCall![1]);
    };
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 1 }), [B]: ItemOf(0, { 85: 2 }) });
    await press('Add to graph');
    await press('Add to graph');
    const told = [await asked()];
    await pass(61_000);
    // The second sample makes each history 61 s long, just over the minute that is tolerated.
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 1 }), [B]: ItemOf(0, { 85: 2 }) });
    told.push(await asked());
    await press('Expand');
    // The invoke function still returns undefined, which stands for a dialog without a chosen
    // path, so the history goes on counting as not exported.
    await press('Save history as CSV'); // and cancels
    await pass(0);
    told.push(await asked());
    // With a path the save goes through, and only the history of the other object remains to be
    // named.
    invoke.mockResolvedValue('/a/file.csv');
    await press('Save history as CSV');
    await pass(0);
    told.push(await asked());
    // Two rounds of 61 s put 122 s of new samples after the export, so the saved history is named
    // again.
    for (let minute = 0; minute < 2; minute++) {
        await pass(61_000);
        await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 1 }), [B]: ItemOf(0, { 85: 2 }) });
    }
    told.push(await asked());
    const [one, both] = ['history of an object', 'history of 2 objects'].map(text => expect.stringContaining(text));
    // In order: at the start, after a minute, after the cancelled save, after the real one, and
    // after two more minutes.
    expect(told).toEqual(['', both, both, one, both]);
});

it('moves the time axis without samples, stands while paused, and keeps the newest samples', async () => {
    const { hear, press, page, view, values } = setUp();
    const first = ItemOf(0, { 85: 1 });
    await hear('monitorList:UpdateData', { [A]: first });
    // Adding it again takes the second colour of the palette rather than the first one back.
    for (const name of ['Add to graph', 'Remove from graph', 'Add to graph']) await press(name);
    expect(view.colorFor(A)).toBe(TRACE_PALETTE[1]);
    // How far the right end of the last drawn frame lags behind the clock.
    const behind = () => Date.now() - show.mock.lastCall![0].to;
    await pass(5000);
    // No data came in these 5 s, so only the page's own timer can have moved the axis.
    expect(behind()).toBeLessThan(1000);
    await press('Pause graph');
    await pass(5000);
    // Exactly the 5 s that passed since the pause: the frame's end has not moved at all.
    expect(behind()).toBe(5000);
    await press('Resume graph');
    // Resuming draws at once instead of waiting for the next tick.
    expect(behind()).toBe(0);

    // Minutes: 2.5 becomes 150 s. Zero, a negative number and a letter must each leave that
    // setting as it is.
    for (const typed of ['2.5', '0', '-1', 'x']) {
        await page.get('input').setValue(typed);
        await page.get('form').trigger('submit');
    }
    expect(view.graphOptions.timeframeSec).toBe(150);

    for (let step = 1; step <= MAX_SAMPLES; step++) {
        // Each time stamp is one millisecond later than the last, so that every push counts as a
        // new sample. A refused read is stored as null.
        const PropertyAccessError = { lastUpdated: new Date(Date.now() + step).toISOString() };
        useMonitorBufferStore().pushSample(A, { 85: { PropertyIdentifier: 85, PropertyAccessError } });
    }
    // The buffer already held the value 1, so one sample too many was pushed. Only nulls are left,
    // which shows that the oldest was dropped.
    expect(values(A)).toEqual(Array(MAX_SAMPLES).fill(null));
});

it('shows what the user has chosen to monitor besides the value', async () => {
    const { hear, press, page } = setUp();
    // Sixteen slots of which only index 7 holds a value. The card counts from one and leaves out
    // the empty ones, hence '8: 72.5'.
    const priorities = Array.from({ length: 16 }, (_, index) => (index === 7 ? Tagged.Real(72.5) : Tagged.Null));
    const several = Buffer.concat([Tagged.Real(1), Tagged.Boolean(true)]);
    // Covers the odd cases: an empty string, two values in one buffer, and a property that is
    // null.
    const item = { ...ItemOf(2, { 85: 72.5, 87: priorities, 103: 1, 31: '', 600: several }), 28: null };
    const refused = { ErrorClass: { _text: 'property' }, ErrorCode: { _text: 'unknownProperty' } };
    // The rows follow this order, not that of the item. 77 and 85 get no row among them.
    await hear('monitorList:UpdateHeaders', [77, 103, 87, 85, 31, 600, 28, 0]);
    await hear('monitorList:UpdateData', { [A]: { ...item, 0: { PropertyIdentifier: 0, PropertyAccessError: refused } } });
    await press('Expand');
    const rows = page.findAll('dl > div').map(row => row.findAll('dt, dd').map(cell => cell.text()));
    // An empty string shows as quotes, so that it differs from the dash for a missing value. A
    // property the object does not know is worded as such, not as an error.
    expect(rows).toEqual([
        ['Reliability', 'No Sensor'],
        ['Priority Array', '8: 72.5'],
        ['Device Type', '""'],
        ['Property 600', 'Shown in the main window'],
        ['Description', '—'],
        ['Acked Transitions', 'This object has none'],
    ]);
});

it('tells at the missing value why the device gives none', async () => {
    const { hear, page } = setUp();
    const PropertyAccessError = { ErrorClass: { _text: 'property' }, ErrorCode: { _text: 'valueNotInitialized' } };
    await hear('monitorList:UpdateData', { [A]: { ...ItemOf(0, {}), 85: { PropertyIdentifier: 85, PropertyAccessError } } });
    // The card itself shows only the dash; the reason, with the error code split into words,
    // stands in the tip.
    expect(page.get('[data-tip="Refused (value not initialized)"]').text()).toBe('—');
});

it('says so when the history could not be saved', async () => {
    const { hear, press, page, invoke } = setUp();
    // Saving calls the bridge twice: the first answer is the chosen path, the second is the failed
    // writing.
    invoke.mockResolvedValueOnce('/full/a.csv').mockRejectedValueOnce(new Error('No space left'));
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 1 }) });
    for (const name of ['Add to graph', 'Expand', 'Save history as CSV']) await press(name);
    await pass(0);
    expect(page.get('[role=alert]').text()).toBe('Could not save history CSV: No space left');
});

it('calls nothing pushed that has no site to go to, and leads there', async () => {
    const { hear, press, send, page } = setUp();
    // Pushing is switched on and the first object is chosen, but there is no site to receive it.
    const state = { isEnabled: true, activeSite: null, frontendBaseUrl: 'https://cloud.example', enabledKeys: [A] };
    const captions = () => page.findAll('[role=switch]').map(each => each.text());
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 1 }), [B]: ItemOf(0, { 85: 2 }) });
    await hear('frontend:PushToCloudState', state as unknown as CloudPushState);
    expect(captions()).toEqual(['Graph', 'Cloud off', 'Graph', 'Cloud off']);
    await press('Cloud');
    // Without a site the button leads to the dialog where pushing is set up.
    expect(send).toHaveBeenLastCalledWith('main:OpenDialog', '#push-to-cloud');

    await hear('frontend:PushToCloudState', { ...state, activeSite: {} } as unknown as CloudPushState);
    // The same choice of keys now counts: the first object is pushed, the second could be.
    expect(captions()).toEqual(['Graph', 'Pushing', 'Graph', 'Cloud']);
    await press('Start pushing to cloud');
    expect(send).toHaveBeenLastCalledWith('main:PushToCloudToggleKey', { networkKey: B, enabled: true });
    // The switch turns right after the press, though no new state has been heard.
    expect(captions()).toEqual(['Graph', 'Pushing', 'Graph', 'Pushing']);
    await press('Cloud');
    // Now that there is a site, the same button opens it instead of the dialog.
    expect(send).toHaveBeenLastCalledWith('main:PushToCloudOpenCloudSite');
});

it('marks the sample that ends a silence, so that the line up to it does not pass for readings', async () => {
    const { hear, press } = setUp();
    await hear('monitorList:UpdatePollingRate', 2000);
    await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 0 }) });
    await press('Add to graph');
    // At a polling rate of 2 s only the pause of a minute is a silence.
    for (const pauseMs of [2000, 60_000, 2000]) {
        await pass(pauseMs);
        await hear('monitorList:UpdateData', { [A]: ItemOf(0, { 85: 1 }) });
    }
    const samples = useMonitorBufferStore().getBuffer(A);
    // The mark sits on the sample after the pause, the third of four. The first has nothing before
    // it and ends no silence.
    expect(samples.map(({ endsSilence }) => endsSilence)).toEqual([false, false, true, false]);
});
