/*
 * Mounts TreeView on a small in-memory device database and checks the rows it draws, marks and
 * reports. Each test starts with fake timers, a fake bridge, a new Pinia and a new tree, in that
 * order before anything is mounted. The helpers of show() read rows as plain text and drive the
 * view through its input, its keys and the shared event bus. Changes to the database made after
 * mounting show only once REBUILD_PAUSE_MS has run out, so such tests move the clock themselves.
 * The last two tests also build a TreeList directly, without a view.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { nextTick } from 'vue';
import { FakeBridge } from '../../bridge/testing';
import { emitter } from '../../Common/EventBus';
import { useBrindorStore } from '../../stores/Brindor';
import { useDeviceSettingsStore } from '../../stores/DeviceSettings';
import { DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { FilterRouters } from './TreeFilter';
import { TreeList } from './TreeList';
import { BuildTreeMenu } from './TreeMenus';
import TreeView from './TreeView.vue';
import { REBUILD_PAUSE_MS } from './useTreeList';

const AHU = '/IP/10.0.0.1:47808/0//1';
const VAV = '/IP/10.0.0.2:47808/5/0A/21';
const METER = '/IP/10.0.0.2:47808/5/0B/22';
/**
 * All rows when everything is open. The tests cut it by index: 0 to 5 are the first connection
 * with AHU and its four objects, 6 is the second connection, 7 and 8 are VAV and its fan, 9 is
 * METER. A badge such as the network runs into the label because only the text is read.
 */
const ALL = [
    ...['10.0.0.1:47808', '1 - AHU', '1 - AHU', 'AI2 - Supply', 'AI10', 'Trend Log1'],
    ...['10.0.0.2:47808Network: 5', '21', 'BV1 - Fan', '22'],
];

let tree: DeviceTreeDatabase;
function add(device: string, type: number, instance: number, name = '') {
    tree.InsertObject(device, type, instance);
    tree.UpdateName(device, type, instance, name);
}

const monitorList = { addPath: vi.fn(), addPaths: vi.fn() };

// Views are attached to the document and listen on the shared emitter, so one left mounted would
// still react in the next test.
enableAutoUnmount(afterEach);
beforeEach(() => {
    vi.useFakeTimers();
    FakeBridge();
    setActivePinia(createPinia());
    tree = new DeviceTreeDatabase();
    // Objects go in out of order, AI10 before AI2 and the Device object last, and METER before
    // VAV, so the expected order can only come from sorting.
    add(AHU, 20, 1);
    add(AHU, 0, 10);
    add(AHU, 0, 2, 'Supply');
    add(AHU, 8, 1, 'AHU');
    tree.InsertDevice(METER, 22);
    add(VAV, 5, 1, 'Fan');
    // Vitest runs a function returned from beforeEach as the cleanup after the test.
    return () => vi.useRealTimers();
});

function show() {
    const view = mount(TreeView, { props: { deviceTree: tree, path: { networkKey: '' }, monitorList }, attachTo: document.body });
    return {
        view,
        rows: () => view.findAll('[role=treeitem]').map(row => row.text()),
        marked: () => view.findAll('[aria-selected=true]').map(row => row.text())[0],
        selections: () => view.emitted<[{ networkKey: string }]>('OnPathSelect')?.map(([{ networkKey }]) => networkKey),
        filter: (text: string) => view.get('input').setValue(text),
        press: (key: string) => view.get('[role=tree]').trigger('keydown', { key }),
        // The comma expression sends the command and then returns the nextTick promise, so
        // awaiting it waits for the redraw.
        all: (action: 'expand' | 'collapse') => (emitter.emit('tree:expand-command', action), nextTick()),
    };
}

it('lists starred devices first, and objects by type and number behind the Device object', async () => {
    const { rows } = show();
    await nextTick();
    expect(rows()).toEqual(ALL);
    useDeviceSettingsStore().toggleStar(METER);
    await nextTick();
    expect(rows().slice(7)).toEqual(['22', '21', 'BV1 - Fan']);
});

// A hit on a device brings all its objects, a hit on an object only the rows above it: "21" finds
// VAV and "FAN" its object, and both end in rows 6 to 8. Type names match with their hyphen, so
// "analog input" finds nothing.
it.each([
    ['  ', ALL],
    ['network', ALL.slice(6)],
    ['FAN', ALL.slice(6, 9)],
    ['21', ALL.slice(6, 9)],
    ['ahu', ALL.slice(0, 6)],
    ['analog-input', [...ALL.slice(0, 2), 'AI2 - Supply', 'AI10']],
    ['analog input', []],
])('shows under the filter %j what matches and the way there, also after Collapse All', async (text, expected) => {
    const { rows, filter, all } = show();
    // Blank text counts as no filter and would not reopen the rows, so that case skips the
    // collapse.
    if (text.trim()) await all('collapse');
    await filter(text);
    expect(rows()).toEqual(expected);
});

it('drops the filter when a change of network clears the tree', async () => {
    const { rows, filter } = show();
    await filter('fan');
    useBrindorStore().requestTreeClear();
    await nextTick();
    await nextTick();
    expect(rows()).toEqual(ALL);
});

// With nothing marked, ArrowUp lands on the first row. ArrowLeft closes an open device but goes
// from an object to its parent, and ArrowRight on a row without children stays put.
it('is walked by the keys, which report devices and objects but never a connection', async () => {
    const { press, marked, rows, selections } = show();
    const steps = [
        ['ArrowUp', ALL[0]],
        ['ArrowRight', '1 - AHU'],
        ['ArrowLeft', '1 - AHU'], // closes it
        ['ArrowDown', ALL[6]],
        ['End', '22'],
        ['ArrowRight', '22'],
        ['ArrowUp', 'BV1 - Fan'],
        ['ArrowLeft', '21'],
    ] as const;
    for (const [key, row] of steps) {
        await press(key);
        expect([key, marked()]).toEqual([key, row]);
    }
    // Closing AHU hid its four objects, which leaves 6 of the 10 rows.
    expect(rows()).toHaveLength(6);
    expect(selections()).toEqual([AHU, METER, `${VAV}/5/1`, VAV]);
});

it('follows a scan a few times a second, and starts new rows as the last command left the others', async () => {
    const { rows, all, press } = show();
    await all('collapse');
    await press('Home');
    await press('ArrowRight');
    add('/MSTP/0/0//7', 0, 1);
    await nextTick();
    // Mounting built the list and started the pause, so neither the new device nor a new name
    // shows yet.
    expect(rows()).toEqual([ALL[0], '1 - AHU', ALL[6]]);
    tree.UpdateName(AHU, 8, 1, 'Renamed');
    await vi.advanceTimersByTimeAsync(REBUILD_PAUSE_MS);
    // The connection opened by hand stays open, while the new one arrives closed because the last
    // command was a collapse.
    expect(rows()).toEqual([ALL[0], '1 - Renamed', ALL[6], 'MAC 0']);
});

it('marks every row of an instance that is there twice, until one of them is gone', async () => {
    const { rows } = show();
    // Lets the rebuild pause run out first; otherwise the rows would still be those from before
    // the change.
    const doubled = async () => (
        await vi.advanceTimersByTimeAsync(REBUILD_PAUSE_MS),
        rows().filter(row => /Duplicate/.test(row))
    );
    tree.InsertDevice(AHU, 22);
    expect(await doubled()).toEqual([]);
    tree.MarkDuplicates(tree.WithInstance(22), ['one', 'other']);
    expect(await doubled()).toEqual(['22Duplicate ID', '22Duplicate ID']);
    tree.RemoveDevice(22, 0);
    expect(await doubled()).toEqual([]);
});

it('marks a selection from elsewhere once its row exists', async () => {
    const { view, all, marked } = show();
    await all('collapse');
    await view.setProps({ path: { networkKey: `${AHU}/0/10` } });
    expect(marked()).toBeUndefined();
    await all('expand');
    expect(marked()).toBe('AI10');
});

it('draws few of many rows, and pins the branches above the top one', () => {
    for (let instance = 100; instance < 5100; instance++) add(VAV, 2, instance);
    expect(show().rows().length).toBeLessThan(80);
    const list = new TreeList(FilterRouters(Object.values(tree.GetDatabase()), ''), () => true);
    const pinned = (top: number) => list.pinnedAt(top).map(({ index }) => index);
    // Each pin covers one row, and a branch stays pinned only while it has rows beyond its pin. At
    // top 4 the connection's pin covers row 4 and row 5 is left, but a pin for AHU would cover row
    // 5, its last. The 5000 new objects sort ahead of BV1 and take rows 8 to 5007, so at 5007 only
    // connection 6 is pinned.
    expect([1, 4, 5, 6, 3000, 5007].map(pinned)).toEqual([[0, 1], [0], [], [6, 7], [6, 7], [6]]);
    expect(list.nearest(`${VAV}/2/5099`)?.index).toBe(5007);
});

it('gives the monitor list the objects that the filter shows', () => {
    // The filter leaves connection, device and one object, so row 1 is the device.
    const list = new TreeList(FilterRouters(Object.values(tree.GetDatabase()), 'supply'), () => true);
    const addAll = BuildTreeMenu(list.rowAt(1), { list, select: vi.fn(), clear: vi.fn(), monitorList })
        .filter(entry => entry !== 'separator')
        .find(({ label }) => label.startsWith('Add all'));
    addAll?.run();
    expect(monitorList.addPaths).toHaveBeenCalledWith([`${AHU}/0/2`]);
});
