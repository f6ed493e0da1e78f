/*
 * Mounts the General dialog on a fake bridge and a fresh Pinia, then types, presses and waits as a
 * user would. What the dialog does is read from the outside: from ApplicationSettings, the
 * activity log's limit, the notifications and the rendered text. Several tests unmount the dialog
 * themselves, because removal is the moment when edits are saved and the log is cut. The last test
 * needs no dialog and checks the copied version text alone.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { nextTick } from 'vue';
import { ApplicationSettings } from '../../bridge';
import { FakeBridge } from '../../bridge/testing';
import { GetMaxEntries } from '../../stores/ActivityLog';
import { NotificationsInstance } from '../../stores/Notifications';
import { SetStatValue } from '../../stores/ProgramInfo';
import type { FrameContent } from '../Dialogs/FrameContent';
import DialogGeneral from './DialogGeneral.vue';
import { BuildVersionInformationText } from './VersionInformation';

enableAutoUnmount(afterEach);

/**
 * The bridge and the Pinia have to be in place before the mount, since the dialog uses them from
 * then on. Changelog is stubbed to keep its content out of these tests. Fields are found by the
 * end of their id, which is the name of the setting.
 */
function open(context: FrameContent['context'] = { tab: '#settings-tab' }) {
    FakeBridge();
    setActivePinia(createPinia());
    const save = vi.spyOn(ApplicationSettings, 'save').mockReturnValue(true);
    // Runs after the afterEach hooks, so save is still the mock while the dialog is unmounted
    // automatically.
    onTestFinished(() => save.mockRestore());
    const dialog = mount(DialogGeneral, { props: { content: { show: true, context } }, global: { stubs: { Changelog: true } } });
    return { dialog, save, field: (name: string) => dialog.get<HTMLInputElement>(`input[id$=${name}]`) };
}

// In the third row no MS/TP network is connected, so the page asked for is unavailable and Stats
// opens instead. In the fourth, "Settings" with a capital is no key, which leads to About.
it.each([
    [{ tab: '#about-tab', subtab: 'stats' }, 'Stats'],
    [{ dialogName: 'network' }, 'Stats'],
    [{ tab: '#mstp-diagnostics-tab' }, 'Stats'],
    [{ tab: '#nothing', dialogName: 'Settings' }, 'About'],
    [{ tab: '#push-to-cloud-tab' }, 'Push to Cloud'],
])('opens for %j on %s, and writes nothing without an edit', async (context, title) => {
    const { dialog, save } = open(context);
    expect(dialog.get('h3.k-title').text()).toBe(title);
    // Saving belongs to the removal, so only after it, and a tick later, does an uncalled save
    // prove anything.
    dialog.unmount();
    await nextTick();
    expect(save).not.toHaveBeenCalled();
});

// The last column is the setting afterwards: 9 means that the text was refused and the earlier
// value stayed. Zero is refused for the discovery timeout but accepted for the polling rate, and
// spaces around a number do no harm.
it.each([
    ['apduTimeout', '2.9', 9],
    ['apduTimeout', '+5', 9],
    ['apduTimeout', '3000', 9],
    ['discoveryTimeout', '', 9],
    ['discoveryTimeout', '0', 9],
    ['pollingRate', '0', 0],
    ['pollingRate', '-1', 9],
    ['deviceHealthPollIntervalSec', '5x', 9],
    ['activityLogMaxRecordCount', '10.000', 9],
    ['activityLogMaxRecordCount', '10,000', 9],
    ['activityLogMaxRecordCount', '0', 9],
    ['activityLogMaxRecordCount', '25000', 9],
    ['activityLogMaxRecordCount', ' 500 ', 500],
] as const)('%s typed as "%s" after 9 is %d', async (key, text, kept) => {
    const { field } = open();
    await field(key).setValue('9');
    await field(key).trigger('blur');
    // Types the text character by character: "2.9" gives "", "2", "2." and "2.9". With "25000" the
    // steps "2" to "2500" are valid numbers for the log size, yet 9 must be left at the end, so no
    // half-typed value may stay behind.
    for (const typed of ['', ...text].keys()) await field(key).setValue(text.slice(0, typed));
    expect(ApplicationSettings.settings[key]).toBe(kept);
    await field(key).trigger('blur');
    // Refused text stays as it was typed, while an accepted one is rewritten as its number: " 500
    // " becomes "500".
    expect(field(key).element.value).toBe(kept === 9 ? text : `${kept}`);
});

it('keeps a number that was not taken in sight, and says why', async () => {
    const { dialog, field } = open();
    const count = field('activityLogMaxRecordCount');
    // Searched anew at each call, because the element exists only while there is a problem.
    const problem = () => dialog.find('[id$=Count-problem]');
    vi.spyOn(document, 'hasFocus').mockReturnValue(true);
    await count.setValue('10.000');
    await count.trigger('blur');
    // JavaScript would read "10.000" as ten, where the user may have meant ten thousand. It is
    // therefore marked invalid and left visible instead of being converted.
    expect([count.element.value, count.attributes('aria-invalid')]).toEqual(['10.000', 'true']);
    expect(problem().text()).toBe('Not taken: it needs a whole number from 1 to 10000, in digits only.');
    // The message goes with the correcting input itself, before any blur.
    await count.setValue('10000');
    expect(problem().exists()).toBe(false);
});

it('cuts the log when the dialog is removed, not while its size is typed, and saves then', async () => {
    const { dialog, field, save } = open();
    // Each size reaches the settings at once, but the log keeps its limit of 100. Applying the 5
    // on the way to 500 would throw entries away.
    for (const typed of ['5', '50', '500']) {
        await field('activityLogMaxRecordCount').setValue(typed);
        await field('activityLogMaxRecordCount').trigger('blur');
        expect([GetMaxEntries(), ApplicationSettings.settings.activityLogMaxRecordCount]).toEqual([100, Number(typed)]);
    }
    const saved: number[] = [];
    // Notes the value at the moment of saving. push returns the new length, which is never below
    // zero, so this save reports false, that is, a failure.
    save.mockImplementation(() => saved.push(ApplicationSettings.settings.activityLogMaxRecordCount) < 0);
    dialog.unmount();
    await nextTick();
    // A single save with the final value. The new limit applies although the save failed, and the
    // user gets a warning.
    expect([saved, GetMaxEntries()]).toEqual([[500], 500]);
    expect(NotificationsInstance.list.get('settings-not-saved')?.type).toBe('warning');
});

it('works out the statistics only in view, once a second, and shows them raw without the telemetry', async () => {
    // Before the mount, so that any timer the dialog starts is a faked one.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { dialog } = open();
    const press = (text: string) =>
        dialog
            .findAll('button')
            .find(button => button.text().startsWith(text))!
            .trigger('click');
    const rows = (table: string) =>
        dialog.findAll(`table[aria-label="${table}"] tbody tr`).map(row => row.findAll('td').map(cell => cell.text()));
    SetStatValue(['Telemetry', 'NetworkCatch'], 'large');
    SetStatValue(['BACnetService', 'segmentAckPDU', 'Recv'], 4);
    await vi.advanceTimersByTimeAsync(2000);
    // Two seconds have passed and there are counts to show, but the page is not in view and so
    // stays empty.
    expect(dialog.get('#stats').text()).toBe('');

    await press('Stats');
    // The columns are name, sent and received; a direction without a count shows as 0.
    expect(rows('Message type totals')).toEqual([
        ['Segment Ack PDU', '0', '4'],
        ['Total', '0', '4'],
    ]);
    SetStatValue(['NetworkKey:/IP/a/0//1', 'BACnetService'], {
        ReadProperty: { Sent: 3 },
        errorPDU: { Recv: 1 },
        abortPDU: { Recv: 1 },
    });
    // A tick is enough for Vue to render but not for new figures: they come with the next second.
    // The device row then adds up its services, 3 sent and 1 + 1 = 2 received, and drops
    // "NetworkKey:" from its name.
    await nextTick();
    expect(rows('Device traffic')).toEqual([['No per-device traffic yet', '-', '-']]);
    await vi.advanceTimersByTimeAsync(1000);
    expect(rows('Device traffic')).toEqual([['/IP/a/0//1', '3', '2']]);
    await press('View raw');
    expect(dialog.get('#stats pre').text()).toContain('segmentAckPDU');
    expect(dialog.get('#stats pre').text()).not.toContain('Telemetry');
});

// The protocol revision is "?" and loses its line, so Macros follows the library version directly.
// The library version keeps its line even as "?".
it('copies the versions without what the stack has not said', () => {
    const table = { 'QRV BACnet Stack Version': '?', 'BACnet Protocol Revision': '?', 'Stack Macros': 'A, B' };
    expect(BuildVersionInformationText(table)).toMatch(
        /^Version Information\n\nApplication\nApplication Name: Quorvane BACnet Brindor\n/,
    );
    expect(BuildVersionInformationText(table)).toContain('\n\nBACnet Stack Library\nLibrary Version: ?\nMacros: A, B\n\n');
});
