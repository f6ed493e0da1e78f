/*
 * Checks the folder search against a made-up home folder, first without "user-dirs.dirs" and then
 * with one. The empty environment keeps this machine's own XDG_CONFIG_HOME out, so the file is
 * looked for in ".config" below that home.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { Needs } from '../../../test/Machine';
import { appPaths } from './Paths';
import { FindSystemFolders } from './SystemFolders';

it('finds translated and moved folders, and the usual ones without a word on them', async () => {
    Needs('folders of the XDG standard');
    const home = mkdtempSync(join(tmpdir(), 'home-'));
    // The log folder comes from the program's paths and doesn't follow `home`, while the data
    // folder does.
    const own = { logs: dirname(appPaths.PATH_LOGGING_FILE), userData: join(home, '.config', 'qrv-bacnet-brindor') };
    expect(await FindSystemFolders(home, {})).toEqual({
        documents: join(home, 'Documents'),
        downloads: join(home, 'Downloads'),
        desktop: join(home, 'Desktop'),
        ...own,
    });

    mkdirSync(join(home, '.config'));
    const lines = [
        '# XDG_DOCUMENTS_DIR="$HOME/Old"',
        'XDG_DOCUMENTS_DIR="$HOME/Mes \\"Documents\\""',
        'XDG_DOWNLOAD_DIR="/data/downloads"',
        'XDG_DESKTOP_DIR="$HOME/"', // the user wants none: the whole home folder is no desktop
    ];
    writeFileSync(join(home, '.config', 'user-dirs.dirs'), lines.join('\n'));
    // The line behind "#" is passed over, escaped quotes lose their backslashes, and the desktop
    // is left out altogether.
    expect(await FindSystemFolders(home, {})).toEqual({
        documents: join(home, 'Mes "Documents"'),
        downloads: '/data/downloads',
        ...own,
    });
    rmSync(home, { recursive: true });
});
