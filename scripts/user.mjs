// Users don't run the program as root: the browser's sandbox and the rights on files are different there.
import { execFileSync, spawnSync } from 'node:child_process';
import { join } from 'node:path';

const NOBODY = 65534;

function findUser() {
    if (process.getuid?.() !== 0) return undefined;
    const [user, group] = [process.env.SUDO_UID ?? NOBODY, process.env.SUDO_GID ?? NOBODY];
    const command = ['setpriv', `--reuid=${user}`, `--regid=${group}`, '--clear-groups'];
    const succeeds = (...test) => spawnSync(command[0], [...command.slice(1), ...test], { stdio: 'ignore' }).status === 0;
    // That user must reach Node and the program, and have the namespace that the browser's sandbox is made of.
    const canRun =
        succeeds('test', '-x', process.execPath, '-a', '-r', join(process.cwd(), 'package.json')) &&
        succeeds('unshare', '--user', 'true');
    return canRun ? { command, owner: `${user}:${group}` } : undefined;
}

const user = findUser();

/** What to put before a command so that an ordinary user runs it, who is given the folder. Empty where that can't be or needn't. */
export function asOrdinaryUser(folder) {
    if (!user) return [];
    execFileSync('chown', ['-R', user.owner, folder]);
    return [...user.command, 'env', `HOME=${folder}`];
}
