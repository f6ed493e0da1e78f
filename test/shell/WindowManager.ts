/*
 * Talks to the X server as a second client beside the program under test, to see its windows from
 * outside and to act on them as a user would. The connection must be open before an instance
 * exists, so connect() is the way in. Requests go out as client messages to the root window, and
 * answers are read from properties of that same window; both need a name turned into an atom
 * first.
 */
import x11, { type X11Client, type X11Display } from 'x11';

declare module 'x11' {
    interface X11Client {
        QueryTree(window: number, answer: (error: Error | null, tree: { parent: number }) => void): void;
    }
}

const ICONIC = 3;

/** What a user sees and does through the window manager. */
export class WindowManager {
    /** Windows that have come onto the screen. */
    appeared = 0;

    private constructor(
        private readonly client: X11Client,
        private readonly root: number,
    ) {
        // Without a listener an 'error' event would be thrown and end the test run, for instance
        // after a request about a window that has just gone.
        client.on('error', () => undefined);
        client.on('event', event => {
            // Windows with override-redirect bypass the window manager, such as the frame that
            // takeIn() makes, and are not counted.
            if (event.name === 'MapNotify' && !event.overrideRedirect) this.appeared++;
        });
        client.ChangeWindowAttributes(root, { eventMask: x11.eventMask.SubstructureNotify });
    }

    static async connect(): Promise<WindowManager> {
        const display = await new Promise<X11Display>((resolve, reject) => {
            x11.createClient((error, opened) => (error ? reject(error) : resolve(opened)));
        });
        return new WindowManager(display.client, display.screen[0]!.root);
    }

    /** The windows that a task bar shows. */
    listed = (): Promise<number[]> => this.read('_NET_CLIENT_LIST');

    async active(): Promise<number | undefined> {
        return (await this.read('_NET_ACTIVE_WINDOW'))[0];
    }

    async minimise(window: number): Promise<void> {
        this.client.SendClientMessage(this.root, window, await this.atom('WM_CHANGE_STATE'), 32, [ICONIC, 0, 0, 0, 0]);
    }

    async pressCloseButton(window: number): Promise<void> {
        this.client.SendClientMessage(this.root, window, await this.atom('_NET_CLOSE_WINDOW'), 32, [0, 2, 0, 0, 0]);
    }

    /** Puts the window into a frame, as a window manager does, and answers whether it is still there. */
    async takeIn(window: number): Promise<() => Promise<boolean>> {
        const frame = this.client.AllocID();
        this.client.CreateWindow(frame, this.root, 0, 0, 100, 100, 0, 0, 0, 0, { overrideRedirect: true });
        this.client.ReparentWindow(window, frame, 0, 0);
        // The check asks the server anew at each call; it turns false once the window has another
        // parent than the frame.
        return () =>
            new Promise((resolve, reject) =>
                this.client.QueryTree(window, (error, { parent }) => (error ? reject(error) : resolve(parent === frame))),
            );
    }

    close(): void {
        this.client.terminate();
    }

    private atom(name: string): Promise<number> {
        return new Promise((resolve, reject) =>
            this.client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom))),
        );
    }

    private async read(name: string): Promise<number[]> {
        const atom = await this.atom(name);
        const data = await new Promise<Buffer>((resolve, reject) =>
            this.client.GetProperty(0, this.root, atom, 0, 0, 1000, (error, property) =>
                error ? reject(error) : resolve(property.data),
            ),
        );
        // Each window takes four bytes, so 8 bytes give two handles. Empty data gives an empty
        // list, from which active() answers undefined.
        return Array.from({ length: data.length / 4 }, (_, index) => data.readUInt32LE(4 * index));
    }
}
