import { expect, it, onTestFinished, vi } from 'vitest';
import { FakeWindow } from '../../../test/fakes/Desktop';
import { FakeProgram } from '../../../test/fakes/Program';
import { BrokerNames } from '../../Common/BrokerNames';
import { MONITOR_LIST_BACKGROUND_PRELOAD_DELAY_MS, MonitorListWindow } from './MonitorListWindow';
import { ComputeMonitorListBounds } from './Placement';

const box = ([x, y, width, height]: number[]) => ({ x: x!, y: y!, width: width!, height: height! });

it.each([
    ['beside the main window', [0, 0, 1920, 1040], [0, 0, 1200, 900], [1200, 0, 560, 720]],
    ['at the edge over a maximised one', [0, 0, 1920, 1040], [0, 0, 1920, 1040], [1360, 0, 560, 720]],
    ['lifted onto the display', [0, 0, 1920, 1040], [200, 500, 900, 400], [1100, 320, 560, 720]],
    ['below a bar at the top', [0, 40, 1920, 1000], [100, -20, 800, 600], [900, 40, 560, 720]],
    ['on a second display', [1920, 0, 1920, 1080], [1920, 100, 1000, 800], [2920, 100, 560, 720]],
    ['cut to a small display', [0, 0, 400, 300], undefined, [0, 0, 400, 300]],
])('is placed %s', (_, workArea, frontend, placed) => {
    expect(ComputeMonitorListBounds(box(workArea), frontend && box(frontend))).toEqual(box(placed));
});

function setUp() {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { program, frontend } = FakeProgram();
    const windows: FakeWindow[] = [];
    const create = async () => windows[windows.push(new FakeWindow('monitorList')) - 1]!;
    const broker = { SetWindows: vi.fn(), OpenMonitorListWindow: vi.fn(async () => undefined) };
    async function report(name: string): Promise<void> {
        program.shell.deliver(frontend, BrokerNames.EVENT_MAIN_WINDOW_READY, name);
        await vi.advanceTimersByTimeAsync(0);
    }
    const list = new MonitorListWindow(program, { create, broker });
    return { list, program, frontend, windows, report, opened: broker.OpenMonitorListWindow };
}

it('makes one window for all who ask, and opens it once its page listens, with the focus if anybody wanted that', async () => {
    const { list, windows, report, opened } = setUp();
    list.ScheduleMonitorListBackgroundPreload();
    await Promise.all([list.RequestOpenMonitorListWindow(), list.RequestOpenMonitorListWindow({ background: true })]);
    await vi.advanceTimersByTimeAsync(MONITOR_LIST_BACKGROUND_PRELOAD_DELAY_MS);
    expect([windows.length, opened.mock.calls]).toEqual([1, []]);
    await report('monitorList');
    expect(opened.mock.calls).toEqual([[{ background: false }]]);
});

it('is loaded unseen, hides when closed and stays where the user has put it', async () => {
    const { list, windows, frontend, report, opened } = setUp();
    list.ScheduleMonitorListBackgroundPreload();
    await vi.advanceTimersByTimeAsync(MONITOR_LIST_BACKGROUND_PRELOAD_DELAY_MS);
    await report('monitorList');
    const window = windows[0]!;
    expect([window.visible, opened.mock.calls]).toEqual([false, []]);

    const placed = vi.spyOn(window, 'setBounds');
    await list.RequestOpenMonitorListWindow({ background: true });
    await window.show();
    await window.close();
    expect([window.visible, window.destroyed, frontend.channelsSent()]).toEqual([false, false, ['monitorList:CloseWindow']]);
    await list.RequestOpenMonitorListWindow();
    expect([opened.mock.calls.length, placed.mock.calls.length]).toEqual([2, 1]);
});

it('tells a main window that was loaded again to feed it, and goes on or comes anew after a crash', async () => {
    const { list, windows, frontend, report, opened } = setUp();
    await list.RequestOpenMonitorListWindow();
    await report('monitorList');
    await report('frontend-window');
    windows[0]!.crash();
    expect(frontend.channelsSent()).toEqual(['monitorList:OpenWindow', 'monitorList:CloseWindow']);
    await windows[0]!.load();
    await report('monitorList');
    expect(opened.mock.calls.length).toBe(2);
    windows[0]!.crash();
    await windows[0]!.destroy();
    await list.RequestOpenMonitorListWindow();
    await report('monitorList');
    expect([windows.length, opened.mock.calls.length]).toEqual([2, 3]);
});
