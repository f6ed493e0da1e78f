/*
 * Sends made-up key and mouse events to an X server through its XTEST extension, so that windows
 * receive them as input from real devices. Connecting opens the client, loads the extension and
 * then reads the server's key map, in that order. Key presses are looked up in that map, while
 * clicks need only the extension. Nothing here waits for an event to take effect, so a caller has
 * to watch the program for the result.
 */
import x11, { type TestInput, type X11Client, type X11Display } from 'x11';

declare module 'x11' {
    interface TestInput {
        KeyPress: number;
        KeyRelease: number;
        ButtonPress: number;
        ButtonRelease: number;
        MotionNotify: number;
        FakeInput(type: number, keyCode: number, time: number, window: number, x: number, y: number): void;
    }
    interface X11Client {
        require(extension: 'xtest', answer: (error: Error | null, extension: TestInput) => void): void;
        GetKeyboardMapping(first: number, count: number, answer: (error: Error | null, rows: number[][]) => void): void;
    }
}

const FIRST_KEY_CODE = 8;
/**
 * X key symbols, which name a key's meaning. The key code that carries one depends on the server's
 * map.
 */
const keySymbols = {
    Control: 0xffe3,
    Enter: 0xff0d,
    Tab: 0xff09,
    Up: 0xff52,
    F5: 0xffc2,
    F10: 0xffc7,
    q: 0x71,
    z: 0x7a,
    Shift: 0xffe1,
    Alt: 0xffe9,
    Escape: 0xff1b,
    Down: 0xff54,
    Insert: 0xff63,
    End: 0xff57,
    Backspace: 0xff08,
    Back: 0x1008ff26,
    Reload: 0x1008ff73,
    f: 0x66,
};
export type Key = keyof typeof keySymbols;

/** Presses keys as a person does: they go to the window that has the focus. */
export class Keyboard {
    private constructor(
        private readonly client: X11Client,
        private readonly input: TestInput,
        private readonly codes: number[][],
    ) {}

    static async connect(): Promise<Keyboard> {
        const { client } = await new Promise<X11Display>((resolve, reject) => {
            x11.createClient((error, opened) => (error ? reject(error) : resolve(opened)));
        });
        const input = await new Promise<TestInput>((resolve, reject) =>
            client.require('xtest', (error, extension) => (error ? reject(error) : resolve(extension))),
        );
        // 248 rows starting at 8 reach key code 255, the last that X has.
        const codes = await new Promise<number[][]>((resolve, reject) =>
            client.GetKeyboardMapping(FIRST_KEY_CODE, 248, (error, rows) => (error ? reject(error) : resolve(rows))),
        );
        return new Keyboard(client, input, codes);
    }

    /** All at once, as in Ctrl+Q. */
    press(...keys: Key[]): void {
        // Only a row's first symbol, the one without modifiers, counts. If q comes first in row
        // 16, its key code is 8 + 16 = 24.
        const codes = keys.map(key => FIRST_KEY_CODE + this.codes.findIndex(symbols => symbols[0] === keySymbols[key]));
        for (const code of codes) this.input.FakeInput(this.input.KeyPress, code, 0, 0, 0, 0);
        // Released in reverse, so a modifier named first is held until the end: Control, q goes
        // down in that order and comes up as q, Control.
        for (const code of codes.reverse()) this.input.FakeInput(this.input.KeyRelease, code, 0, 0, 0, 0);
    }

    /** A mouse button at a place on the screen: 1 is the left one, 3 the right one, 8 Back. */
    click(button: number, x: number, y: number): void {
        // The pointer moves first, because the button events act wherever it stands. The 0 after
        // the type makes x and y absolute.
        this.input.FakeInput(this.input.MotionNotify, 0, 0, 0, x, y);
        for (const type of [this.input.ButtonPress, this.input.ButtonRelease]) this.input.FakeInput(type, button, 0, 0, 0, 0);
    }

    close(): void {
        this.client.terminate();
    }
}
