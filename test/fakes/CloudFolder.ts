import { Dirent } from 'node:fs';
import { onTestFinished, vi } from 'vitest';

/** Until the test ends, folders list each file and folder as a link, as one that a cloud service keeps can do. */
export function ListAllAsLinks(): void {
    const spies = [
        vi.spyOn(Dirent.prototype, 'isFile').mockReturnValue(false),
        vi.spyOn(Dirent.prototype, 'isDirectory').mockReturnValue(false),
        vi.spyOn(Dirent.prototype, 'isSymbolicLink').mockReturnValue(true),
    ];
    onTestFinished(() => spies.forEach(spy => spy.mockRestore()));
}
