/*
 * Runs the client process's entry script against a mocked window side, and checks what it still
 * reports when loading, starting or stopping goes wrong. A test hands boot a factory for the
 * CreateClient module; boot imports the script, calls the listener it registered for the closing
 * event, and returns the startup-error and closed messages in the order they were sent. The
 * modules are reset before that, because the script works on import and a cached copy would do
 * nothing in the next test.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';

const broken = () => {
    throw new Error('broken');
};

/** Runs the process's script with this in place of the module that puts the client together. */
async function boot(loadClient: () => object) {
    const listeners = new Map<string, () => Promise<void>>();
    const send = vi.fn();
    vi.resetModules();
    // Keeps the script's listeners off the test runner's own process.
    vi.spyOn(process, 'on').mockReturnThis();
    vi.doMock('../../src/Platform/Shell/NodeWindowSide', () => ({
        channels: { send, on: listeners.set.bind(listeners) },
        BeforeLonelyEnd: vi.fn(),
    }));
    vi.doMock('../../src/Platform/BACnetStack', () => ({ QRVBACnetStack: {} }));
    vi.doMock('../../src/BACnetClient/runtime/CreateClient', loadClient);
    await import('../../src/BACnetClient/main');
    // Without a registered listener nothing is called, so the test fails on the missing message
    // and not on a TypeError here.
    await listeners.get(N.EVENT_BACNET_CLIENT_APP_CLOSING)?.();
    const own: string[] = [N.EVENT_BACNET_CLIENT_STARTUP_ERROR, N.EVENT_BACNET_CLIENT_APP_CLOSED];
    return send.mock.calls.filter(([channel]) => own.includes(channel));
}

afterEach(() => void vi.restoreAllMocks());

it.each([
    ['a module that does not load', broken, expect.any(String)],
    ['a start that fails', () => ({ CreateClient: () => ({ StartClient: async () => broken() }) }), 'broken'],
])('reports %s, and still answers when the program closes', async (_, loadClient, message) => {
    expect(await boot(loadClient)).toEqual([
        [
            N.EVENT_BACNET_CLIENT_STARTUP_ERROR,
            { message, stack: expect.any(String), error: expect.any(String), phase: 'module_loading' },
        ],
        [N.EVENT_BACNET_CLIENT_APP_CLOSED],
    ]);
});

it('says that it has closed when stopping fails', async () => {
    const client = { StartClient: vi.fn(), StopClient: vi.fn(broken) };
    expect(await boot(() => ({ CreateClient: () => client }))).toEqual([[N.EVENT_BACNET_CLIENT_APP_CLOSED]]);
    expect(client.StopClient).toHaveBeenCalledOnce();
});
