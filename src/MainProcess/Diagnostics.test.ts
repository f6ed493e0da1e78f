/*
 * Checks how uncaught errors are sorted into fatal and non-fatal ones, and what is told when a
 * window's process ends. FakeProgram supplies the program with its windows and dialogs, and the
 * logger writes into `lines`, which is emptied before each test. The error tests call the handler
 * directly; the crash tests first register a fake window and then let it crash, because the report
 * hangs on that event.
 */
import { beforeEach, expect, it } from 'vitest';
import { FakeWindow } from '../../test/fakes/Desktop';
import { FakeProgram } from '../../test/fakes/Program';
import { ConsoleLogOutput, SetUpLogger } from '../Common/Host/Logger';
import { CreateGlobalErrorHandler, ReportRendererCrash } from './Diagnostics';

let lines: string[];
beforeEach(() => {
    lines = [];
    SetUpLogger({ ...ConsoleLogOutput, write: ({ line }) => void lines.push(line) });
    // Drops whatever the set-up itself may have logged, so that the tests can count lines from
    // zero. The write callback reads the variable at each call and so fills the new array.
    lines = [];
});

it.each([
    [Object.assign(new Error('spawn'), { code: 'ENOMEM' }), true],
    [new RangeError('Array buffer allocation failed'), true],
    ['JavaScript heap Out Of Memory', true],
    [Object.assign(new Error('gone'), { code: 'EPIPE' }), false],
    [undefined, false],
])('%s ends the program: %s', (error, ends) => {
    const { program } = FakeProgram();
    const handle = CreateGlobalErrorHandler(program);
    handle('Uncaught exception', error);
    // The second fatal error finds isShowingErrorDialog set by the first and returns, so there is
    // still one box and one exit.
    handle('Uncaught exception', error);
    expect(program.showFatal).toHaveBeenCalledTimes(ends ? 1 : 0);
    expect(program.exit.mock.calls).toEqual(ends ? [[1]] : []);
});

it('stops logging errors that never end', () => {
    const handle = CreateGlobalErrorHandler(FakeProgram().program);
    for (let count = 0; count < 500; count++) handle('Unhandled promise rejection', new Error('again'));
    // 100 errors are logged, then the notice that follows the hundredth; the other 400 leave no
    // line.
    expect(lines).toHaveLength(101);
    expect(lines.at(-1)).toContain('reached 100 logged non-fatal errors; further ones are suppressed.');
});

it("reports a window's crash, unless the program is closing", () => {
    const { program, frontend, ask } = FakeProgram();
    ReportRendererCrash(program, frontend);
    frontend.crash('clean-exit', 0);
    expect([lines.length, ask.mock.calls.length]).toEqual([0, 0]);
    frontend.crash('oom', 5);
    // Closing silences the box but not the log: "oom" and "killed" give the two lines, and only
    // "oom" asks.
    program.state.isApplicationClosing = true;
    frontend.crash('killed', 9);
    expect(lines).toHaveLength(2);
    expect(ask).toHaveBeenCalledExactlyOnceWith(
        expect.objectContaining({ title: 'Renderer Crash', text: expect.stringContaining('(oom)') as unknown }),
    );
});

it("says what the end of the client's process means", () => {
    const { program, ask } = FakeProgram();
    const client = new FakeWindow('bacnetClient');
    // The report compares the window with this field, so it must be set for the text without a
    // reload to be chosen.
    program.state.windows.client = client;
    ReportRendererCrash(program, client);
    client.crash();
    const text = expect.stringMatching(/BACnet communication has stopped\..*start it again\.$/s) as unknown;
    expect(ask).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ text, buttons: ['OK'] }));
});
