import { vi } from 'vitest';
import type { Program } from '../../src/MainProcess/Program';
import { CreateProgramState } from '../../src/MainProcess/ProgramState';
import type { ProgramServices } from '../../src/MainProcess/Services';
import type { DialogBackend } from '../../src/Platform/Shell';
import { FakeShell, FakeWindow } from './Desktop';

/** What is called of them whatever a test is about. */
const idleServices = {
    feedback: { WantsFeedback: () => true, SubmitFeedback: async () => ({ ok: true, status: 200 }) },
    telemetry: { SendSession: async () => true },
    referenceGuide: { Shutdown: async () => undefined },
    cloudPush: { Subscribe: () => () => undefined },
};

/** A main process without a desktop: its main window is there, its dialogs are answered by `ask`. */
export function FakeProgram(services: Partial<ProgramServices> = {}) {
    const ask = vi.fn<DialogBackend['ask']>(async () => '');
    const frontend = new FakeWindow('frontend');
    const program = {
        folder: '',
        shell: new FakeShell(),
        state: CreateProgramState(),
        services: { ...idleServices, ...services } as ProgramServices,
        dialogs: { ask },
        showFatal: vi.fn<Program['showFatal']>(),
        exit: vi.fn<Program['exit']>(async () => undefined),
    } satisfies Program;
    program.state.windows.frontend = frontend;
    return { program, frontend, ask };
}
