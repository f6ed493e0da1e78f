import { expect, it, vi } from 'vitest';
import { FakeWindow } from '../../../test/fakes/Desktop';
import { CreateReferenceGuideWindowManager } from './GuideManager';
import { FitBoundsToDisplays } from './GuidePlace';
import { IsValidReferenceTarget } from './Topic';

function setUp() {
    const windows: FakeWindow[] = [];
    const sendTopic = vi.fn();
    const manager = CreateReferenceGuideWindowManager({
        createWindow: async () => windows[windows.push(new FakeWindow('referenceGuide')) - 1]!,
        sendTopic: (_, topic) => sendTopic(topic.path),
        savePlace: async () => undefined,
        logger: { info: vi.fn(), warn: vi.fn() },
    });
    return { manager, windows, sent: () => sendTopic.mock.calls.flat(), sendTopic };
}
const topic = (path: string) => ({ path, anchor: '' });

it('has one window, which shows the latest topic once its page listens, and comes forward when asked again', async () => {
    const { manager, windows, sent } = setUp();
    expect(await Promise.all([manager.Open(topic('a.md')), manager.Open(topic('b.md'))])).toEqual([true, true]);
    expect([windows.length, sent()]).toEqual([1, []]);
    manager.OnReady();
    windows[0]!.minimized = true;
    await manager.Open(null);
    expect([windows[0]!.minimized, sent()]).toEqual([false, ['b.md']]);
    await manager.Open(topic('c.md'));
    manager.OnReady(); // loaded again
    expect(sent()).toEqual(['b.md', 'c.md']);
    manager.OnPageGone();
    await manager.Open(topic('d.md'));
    expect(sent()).toHaveLength(2);
    manager.OnReady();
    manager.OnPageGone();
    manager.OnReady();
    expect(sent()).toEqual(['b.md', 'c.md', 'd.md', 'index.md']);

    windows[0]!.once('closed', manager.OnClosed).crash();
    await manager.Open(topic('e.md'));
    manager.OnReady();
    expect([windows.length, windows[0]!.destroyed, sent().at(-1)]).toEqual([2, true, 'e.md']);

    expect([manager.IsGuideSender(windows[1]!), manager.IsGuideSender(new FakeWindow('referenceGuide'))]).toEqual([true, false]);
    manager.OnClosed();
    await manager.Open(null);
    manager.OnReady();
    expect([windows.length, sent().at(-1)]).toEqual([3, 'index.md']);
    await manager.Shutdown();
    expect(await manager.Open(null)).toBe(false);
});

it('goes home when no topic has reached it, and refuses what is no topic', async () => {
    const { manager, windows, sent, sendTopic } = setUp();
    expect([await manager.Open(topic('../a.md')), windows.length]).toEqual([false, 0]);
    sendTopic.mockImplementationOnce(() => {
        throw new Error('gone');
    });
    await manager.Open(topic('a.md'));
    manager.OnReady();
    manager.OnReady();
    expect(sent()).toEqual(['a.md', 'index.md']);
});

it.each<[value: unknown, isValid: boolean]>([
    [{ path: 'objects/group.md' }, true],
    [{ path: 'a.md', anchor: 'présent_value' }, true],
    ...['../other.md', 'a//b.md', '/a.md', 'a.b.md', 'a/b.MD', '', 'a.md\n', `${'a'.repeat(198)}.md`].map(
        (path): [unknown, boolean] => [{ path }, false],
    ),
    ...['a b', 'a#b', 'a.b', null].map((anchor): [unknown, boolean] => [{ path: 'a.md', anchor }, false]),
    [null, false],
])('takes the topic %j: %j', (value, isValid) => expect(IsValidReferenceTarget(value)).toBe(isValid));

it.each([
    [[-3000, 0, 800, 600], null],
    [
        [1500, 100, 800, 600],
        [1120, 100, 800, 600],
    ],
    [
        [0, 0, 2500, 1200],
        [0, 0, 1920, 1040],
    ],
    [[1820, 940, 800, 600], [1120, 440, 800, 600]], // prettier-ignore
    [[1821, 939, 800, 600], null],
    [[0, 0, 0, 600], null],
])('fits the saved place %j to the display: %j', (saved, fitted) => {
    const box = ([x, y, width, height]: number[]) => ({ x, y, width, height });
    const displays = [{ workArea: { x: 0, y: 0, width: 1920, height: 1040 } }];
    expect(FitBoundsToDisplays(box(saved), displays)).toEqual(fitted && box(fitted));
});
