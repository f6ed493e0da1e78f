import { setTimeout as delay } from 'node:timers/promises';
import x11, { type X11Client, type X11Display, type X11Event } from 'x11';
import type { CaughtWindow, NativeHandle, NativeWindows } from './NativeWindows';

const connect = (): Promise<X11Display> =>
    new Promise((resolve, reject) => {
        x11.createClient((error, display) => (error ? reject(error) : resolve(display))).on('error', reject);
    });

const internAtom = (client: X11Client, name: string): Promise<number> =>
    new Promise((resolve, reject) => client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom))));

const readProperty = (client: X11Client, window: NativeHandle, name: number): Promise<Buffer | undefined> =>
    new Promise(resolve =>
        client.GetProperty(0, window, name, 0, 0, 4, (error, property) => resolve(error ? undefined : property.data)),
    );

/** Some window managers put a window that is shown without focus below the active one. */
const RAISE_AFTER_MS = 100;
const ABOVE = 0;
const WITHDRAWN = 0;
const WITHDRAWAL_LIMIT_MS = 1_000;

/** Window control over the X protocol itself; the browser runs as an X client too. */
export async function openX11Windows(): Promise<NativeWindows> {
    const display = await connect();
    const { client } = display;
    const root = display.screen[0]!.root;
    client.on('error', () => undefined); // a window that is gone already is no fault
    const atomOf = (name: string) => internAtom(client, name);
    const activeWindow = await atomOf('_NET_ACTIVE_WINDOW');
    const userTime = await atomOf('_NET_WM_USER_TIME');
    const motifHints = await atomOf('_MOTIF_WM_HINTS');
    const processId = await atomOf('_NET_WM_PID');
    const managedState = await atomOf('WM_STATE');
    const windowState = await atomOf('_NET_WM_STATE');
    const maximizedStates = [await atomOf('_NET_WM_STATE_MAXIMIZED_VERT'), await atomOf('_NET_WM_STATE_MAXIMIZED_HORZ')];
    const managerMask = x11.eventMask.SubstructureNotify | x11.eventMask.SubstructureRedirect;

    // Never mapped: a window moved into it exists, draws and runs, and no window manager hears of it.
    const shelter = client.AllocID();
    client.CreateWindow(shelter, root, -10, -10, 1, 1, 0, 0, 0, 0, { overrideRedirect: true });
    const sheltered = new Set<NativeHandle>();

    let waiting: ((event: X11Event) => void) | undefined;
    client.on('event', event => {
        if (event.name === 'CreateNotify') waiting?.(event);
        if (event.name === 'DestroyNotify') sheltered.delete(event.wid);
        // On a busy computer the window manager may have been told of the window before, and take it in only now.
        const isTakenOut = event.name === 'ReparentNotify' && event.parent !== shelter && sheltered.has(event.wid);
        if (isTakenOut) client.ReparentWindow(event.wid, shelter, 0, 0);
    });
    for (const parent of [root, shelter]) client.ChangeWindowAttributes(parent, { eventMask: x11.eventMask.SubstructureNotify });

    /** The display's client that the browser is, by the browser's process. */
    let browser: { processId: number; client: number } | undefined;
    const clientOf = (window: NativeHandle) => window & ~display.resource_mask;

    async function isOfBrowser(window: NativeHandle, browserProcess: number, isAwaited: () => boolean): Promise<boolean> {
        if (browser?.processId === browserProcess) return clientOf(window) === browser.client;
        // The browser writes its process id after it has made its first window: on a busy computer, long after.
        while (isAwaited()) {
            const data = await readProperty(client, window, processId);
            if (data?.length !== 4) {
                await delay(1);
                continue;
            }
            if (data.readUInt32LE(0) !== browserProcess) return false;
            browser = { processId: browserProcess, client: clientOf(window) };
            return true;
        }
        return false;
    }

    function catchNext(browserProcess: number): CaughtWindow {
        let cancel = () => undefined as void;
        const handle = new Promise<NativeHandle | undefined>(resolve => {
            const take = async ({ wid, x, width, overrideRedirect }: X11Event) => {
                if (overrideRedirect || x <= -10_000 || (browser?.processId !== browserProcess && width <= 10)) return; // the browser's helper windows
                const isAwaited = () => waiting === listener;
                if (!(await isOfBrowser(wid, browserProcess, isAwaited)) || !isAwaited()) return;
                client.ReparentWindow(wid, shelter, 0, 0); // before its first map: it is never seen
                sheltered.add(wid);
                waiting = undefined;
                resolve(wid);
            };
            const listener = (event: X11Event) => void take(event);
            cancel = () => {
                if (waiting === listener) waiting = undefined;
                resolve(undefined);
            };
            waiting = listener;
        });
        return { handle, cancel: () => cancel() };
    }

    const isManaged = async (window: NativeHandle) => {
        const state = await readProperty(client, window, managedState);
        return state !== undefined && state.length >= 4 && state.readUInt32LE(0) !== WITHDRAWN;
    };

    let closed = false;
    const raise = (window: NativeHandle) => void (closed || client.ConfigureWindow(window, { stackMode: ABOVE }));
    const focus = (window: NativeHandle) => client.SendClientMessage(root, window, activeWindow, 32, [2, 0, 0, 0, 0]);

    return {
        canHide: true,
        catchNext,
        raise,
        focus,
        async hide(window) {
            client.UnmapWindow(window);
            // A minimised window is unmapped already: only this tells the window manager that it is to go (ICCCM 4.1.4).
            client.SendEvent(root, 0, managerMask, {
                name: 'UnmapNotify',
                seq: 0,
                event: root,
                wid: window,
                fromConfigure: false,
            });
            // Shown again earlier, it would lose the state that it gets then to the window manager's clearing up.
            const end = Date.now() + WITHDRAWAL_LIMIT_MS;
            while (!closed && Date.now() < end && (await isManaged(window))) await delay(5);
        },
        show(window, place, { focus: withFocus, maximized }) {
            if (sheltered.delete(window)) {
                client.UnmapWindow(window);
                client.ReparentWindow(window, root, place.x, place.y);
            }
            // a time of 0 asks for a window without the focus
            if (withFocus) client.DeleteProperty(window, userTime);
            else client.ChangeProperty(0, window, userTime, client.atoms.CARDINAL!, 32, [0]);
            // The browser's own request would be lost while the window manager has yet to take the window in.
            if (maximized) client.ChangeProperty(0, window, windowState, client.atoms.ATOM!, 32, maximizedStates);
            client.MapWindow(window);
            if (withFocus) focus(window);
            else setTimeout(() => raise(window), RAISE_AFTER_MS);
        },
        setFrameless(window) {
            client.ChangeProperty(0, window, motifHints, motifHints, 32, [2, 0, 0, 0, 0]);
        },
        close() {
            closed = true;
            client.terminate();
        },
    };
}
