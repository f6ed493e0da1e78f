import type { BrowserSession } from './BrowserConnection';
import type { NativeHandle, NativeWindows } from './Native/NativeWindows';
import type { Display, Rectangle, WindowBounds } from './Types';

const TITLE_BAR_HEIGHT = 40;

type WindowState = 'normal' | 'minimized' | 'maximized';

export interface PlaceParts {
    browser: BrowserSession;
    /** The browser's number of the window. */
    windowId: number;
    native: NativeWindows;
    handle: NativeHandle | undefined;
    displayOf(bounds: Rectangle): Promise<Display>;
    /** The page's pixels are scaled, the display's are real. */
    pixelRatio(): Promise<number>;
    /** A window that was minimised has the focus, but its page gets no keys without this. */
    focusPage(): Promise<void>;
}

/** Whether and where a window is on the screen. */
export class WindowPlace {
    visible: boolean;
    minimized = false;
    /** The browser tells only the present bounds, so the last normal ones are kept. */
    private normal?: Rectangle;
    /** Asked for while the window was hidden; they take hold when it is shown. */
    private wanted: Partial<Rectangle> = {};
    private wantsMaximized = false;

    constructor(private readonly parts: PlaceParts) {
        this.visible = !this.canHide;
    }

    get canHide(): boolean {
        return this.parts.handle !== undefined && this.parts.native.canHide;
    }

    async bounds(): Promise<WindowBounds> {
        const { bounds } = await this.parts.browser.send('Browser.getWindowBounds', { windowId: this.parts.windowId });
        const place = { x: bounds.left ?? 0, y: bounds.top ?? 0, width: bounds.width ?? 0, height: bounds.height ?? 0 };
        const minimized = bounds.windowState === 'minimized';
        const maximized = bounds.windowState === 'maximized';
        this.minimized = minimized && this.visible;
        if (!minimized && !maximized) this.normal = place;
        return { ...place, ...this.wanted, maximized: maximized || this.wantsMaximized, minimized };
    }

    async normalBounds(): Promise<Rectangle> {
        const { x, y, width, height } = await this.bounds();
        return { ...(this.normal ?? { x, y, width, height }), ...this.wanted };
    }

    async setBounds(asked: Partial<Rectangle>): Promise<void> {
        const bounds: Partial<Rectangle> = Object.fromEntries(Object.entries(asked).filter(([, value]) => value !== undefined));
        if (!this.visible) this.wanted = { ...this.wanted, ...bounds };
        if (this.visible || this.canHide) await this.place(bounds);
    }

    /** One that is larger than its display fills it, also once it is no longer maximised: its lower edge couldn't be reached. */
    async center(): Promise<void> {
        const bounds = await this.bounds();
        const room = await this.roomFor(bounds);
        const width = Math.min(bounds.width, room.width);
        const height = Math.min(bounds.height, room.height);
        const isTooLarge = width < bounds.width || height < bounds.height;
        await this.setBounds({
            x: room.x + Math.round((room.width - width) / 2),
            y: room.y + Math.round((room.height - height) / 2),
            ...(isTooLarge && { width, height }),
        });
        if (isTooLarge) await this.maximize();
    }

    /** To this size at least, but never beyond its display. */
    async growTo(leastWidth: number, leastHeight: number): Promise<void> {
        const bounds = await this.bounds();
        if (bounds.maximized || bounds.minimized) return;
        const room = await this.roomFor(bounds);
        await this.setBounds({
            width: Math.max(bounds.width, Math.min(leastWidth, room.width)),
            height: Math.max(bounds.height, Math.min(leastHeight, room.height)),
        });
    }

    /** On some desktops the title bar isn't part of a window's bounds. */
    private async roomFor(bounds: Rectangle): Promise<Rectangle> {
        const { workArea } = await this.parts.displayOf(bounds);
        return { ...workArea, height: workArea.height - TITLE_BAR_HEIGHT };
    }

    async show(focus: boolean): Promise<void> {
        const { native, handle } = this.parts;
        if (!this.canHide || handle === undefined) {
            await this.setState('normal');
        } else if (this.visible) {
            if ((await this.bounds()).minimized) await this.setState('normal');
            if (focus) native.focus(handle);
            else native.raise(handle);
        } else {
            const { x, y, width, height } = await this.bounds();
            const ratio = await this.parts.pixelRatio();
            const place = { x: Math.round(x * ratio), y: Math.round(y * ratio), width, height };
            native.show(handle, place, { focus, maximized: this.wantsMaximized });
        }
        this.visible = true;
        this.minimized = false;
        const { wanted, wantsMaximized } = this;
        this.wanted = {};
        this.wantsMaximized = false;
        if (Object.keys(wanted).length > 0) await this.place(wanted);
        if (wantsMaximized) await this.setState('maximized');
        if (focus) await this.parts.focusPage();
    }

    async hide(): Promise<void> {
        if (!this.visible) return;
        const { native, handle } = this.parts;
        if (this.canHide && handle !== undefined) {
            const { x, y, width, height, maximized, minimized } = await this.bounds();
            if (!maximized && !minimized) this.wanted = { x, y, width, height };
            this.wantsMaximized = maximized;
            await native.hide(handle);
        } else {
            await this.setState('minimized');
        }
        this.visible = false;
        this.minimized = false;
    }

    async focus(): Promise<void> {
        if (this.visible) await this.show(true);
    }

    raise(): void {
        if (this.parts.handle !== undefined) this.parts.native.raise(this.parts.handle);
    }

    setFrameless(): void {
        if (this.parts.handle !== undefined) this.parts.native.setFrameless(this.parts.handle);
    }

    async maximize(): Promise<void> {
        // a window manager hears nothing of a hidden window
        if (this.visible) await this.setState('maximized');
        else this.wantsMaximized = true;
    }

    async restore(): Promise<void> {
        if (this.visible) await this.setState('normal');
        else this.wantsMaximized = false;
        this.minimized = false;
    }

    private async setState(windowState: WindowState): Promise<void> {
        await this.parts.browser.send('Browser.setWindowBounds', { windowId: this.parts.windowId, bounds: { windowState } });
    }

    private async place(bounds: Partial<Rectangle>): Promise<void> {
        if (this.normal) this.normal = { ...this.normal, ...bounds };
        const { x: left, y: top, width, height } = bounds;
        await this.parts.browser.send('Browser.setWindowBounds', {
            windowId: this.parts.windowId,
            bounds: { left, top, width, height },
        });
    }
}
