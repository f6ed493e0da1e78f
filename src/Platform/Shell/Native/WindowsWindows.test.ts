import { expect, it, vi } from 'vitest';
import { openWindowsWindows } from './WindowsWindows';

interface PlayedWindow {
    isPopup: boolean;
    isVisible: boolean;
}

const BROWSER = 47;
const POPUP = 0x80000000 | 0;
/** The browser's windows; each one's handle is its place in the list, from 1 up. */
const desktop: PlayedWindow[] = [];
const played: Record<string, (window: number, ...others: never[]) => unknown> = {
    FindWindowExW: (_, after: number) => (after < desktop.length ? after + 1 : 0),
    GetWindowThreadProcessId: (_, owner: number[]) => (owner[0] = BROWSER),
    GetWindowLongW: window => (desktop[window - 1]!.isPopup ? POPUP : 0),
    IsWindowVisible: window => desktop[window - 1]!.isVisible,
    ShowWindow: (window, command: number) => (desktop[window - 1]!.isVisible = command !== 0),
};
vi.mock('koffi', () => ({
    default: { load: () => ({ func: (declared: string) => played[/(\w+)\(/.exec(declared)![1]!] }) },
}));

it("hides the browser's next window, and no menu or tooltip that opens before it", async () => {
    desktop.push({ isPopup: false, isVisible: true });
    const { handle } = openWindowsWindows().catchNext(BROWSER);
    desktop.push({ isPopup: true, isVisible: true }, { isPopup: false, isVisible: true });
    expect(await handle).toBe(3);
    expect(desktop.map(({ isVisible }) => isVisible)).toEqual([true, true, false]);
});
