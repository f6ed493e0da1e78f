import { setTimeout as delay } from 'node:timers/promises';
import koffi from 'koffi';
import type { CaughtWindow, NativeHandle, NativeWindows } from './NativeWindows';

const windowClass = 'Chrome_WidgetWin_1';
const STYLE = -16;
/** Of the same class, but for its menus, lists and tooltips alone. */
const POPUP = 0x80000000;
const commands = { hide: 0, showWithoutFocus: 4, show: 5 };
const keepPlaceSizeAndFocus = 0x1 | 0x2 | 0x10;
const LOOK_EVERY_MS = 2;

/** Window control through user32, which allows it for the windows of another process of the same user. */
export function openWindowsWindows(): NativeWindows {
    const user = koffi.load('user32.dll');
    const findWindow = user.func('intptr_t __stdcall FindWindowExW(intptr_t, intptr_t, const char16_t *, const char16_t *)');
    const threadOf = user.func('uint32_t __stdcall GetWindowThreadProcessId(intptr_t, _Out_ uint32_t *)');
    const isVisible = user.func('bool __stdcall IsWindowVisible(intptr_t)');
    const longOf = user.func('int32_t __stdcall GetWindowLongW(intptr_t, int)');
    const showWindow = user.func('bool __stdcall ShowWindow(intptr_t, int)');
    const setPosition = user.func('bool __stdcall SetWindowPos(intptr_t, intptr_t, int, int, int, int, uint32_t)');
    const setForeground = user.func('bool __stdcall SetForegroundWindow(intptr_t)');

    function windowsOf(processId: number): NativeHandle[] {
        const found: NativeHandle[] = [];
        const owner = [0];
        for (
            let window = Number(findWindow(0, 0, windowClass, null));
            window;
            window = Number(findWindow(0, window, windowClass, null))
        ) {
            threadOf(window, owner);
            if (owner[0] === processId && !(longOf(window, STYLE) & POPUP)) found.push(window);
        }
        return found;
    }

    const known = new Set<NativeHandle>();

    function catchNext(browserProcess: number): CaughtWindow {
        let cancelled = false;
        for (const window of windowsOf(browserProcess)) known.add(window);
        // the browser shows a window soon after it has made it: it is hidden at that moment
        const look = async () => {
            while (!cancelled) {
                const window = windowsOf(browserProcess).find(candidate => !known.has(candidate) && isVisible(candidate));
                if (window !== undefined) {
                    known.add(window);
                    showWindow(window, commands.hide);
                    return window;
                }
                await delay(LOOK_EVERY_MS);
            }
            return undefined;
        };
        return { handle: look(), cancel: () => void (cancelled = true) };
    }

    return {
        canHide: true,
        catchNext,
        async hide(window) {
            showWindow(window, commands.hide);
        },
        show(window, _place, { focus }) {
            showWindow(window, focus ? commands.show : commands.showWithoutFocus);
            if (focus) setForeground(window);
        },
        raise: window => void setPosition(window, 0, 0, 0, 0, 0, keepPlaceSizeAndFocus),
        focus: window => void setForeground(window),
        setFrameless: () => undefined, // the browser draws its own title bar there
        close: () => undefined,
    };
}
