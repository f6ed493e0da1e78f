import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Needs } from '../../../test/Machine';
import { PackageUsersFile } from '../../Common/Host/BacnetScPackageFolders';
import { PruneUnusedBacnetScPackages } from './PruneBacnetScPackages';

let home: string;
let base: string;
const folder = (digit: string) => `quorvane-bacnetsc-${digit.repeat(16)}`;
/** Of a run with that documents folder; the first is the one that starts. */
const settings = (documents: string, text: string) => {
    mkdirSync(join(home, documents), { recursive: true });
    writeFileSync(join(home, documents, 'settings.json'), text);
    return join(home, documents, 'settings.json');
};
const settingsWith = (documents: string, block: object) => settings(documents, JSON.stringify({ network: { BACnetSC: block } }));

beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'packages-'));
    base = join(home, 'sc-packages');
    for (const name of [folder('1'), folder('2'), folder('a'), folder('g'), 'quorvane-bacnetsc-1', 'mine']) {
        mkdirSync(join(base, name), { recursive: true });
        writeFileSync(join(base, name, 'private-key.pem'), 'key');
    }
    Needs('links to folders');
    symlinkSync(join(base, 'mine'), join(base, folder('f')), 'junction');
});
afterEach(() => rmSync(home, { recursive: true }));

const others = [folder('g'), 'quorvane-bacnetsc-1', 'mine', folder('f')];

it('removes the unpacked packages that no settings name, and nothing else', () => {
    symlinkSync(home, `${home}-link`, 'junction');
    const own = settingsWith('own', { enabled: false, clientPrivateKeyFile: join(base, folder('1'), 'PRIVATE-KEY.pem') });
    // The same folder, reached through a link, by a run that has a documents folder of its own.
    settingsWith('others', { caCertificateFile: join(`${home}-link`, 'sc-packages', folder('2'), 'private-key.pem') });
    writeFileSync(PackageUsersFile(join(base, folder('2'))), [join(home, 'gone'), join(home, 'others')].join('\n'));
    // The user of one has his documents on a drive that isn't there today; that of the other hasn't come back for a year. Where the
    // third one's drive belongs, the program has made a folder at its start.
    const [away, gone, late] = [folder('b'), folder('c'), folder('d')];
    settingsWith('late', { clientPrivateKeyFile: '' });
    mkdirSync(join(base, late));
    writeFileSync(PackageUsersFile(join(base, late)), join(home, 'late'));
    for (const name of [away, gone]) {
        mkdirSync(join(base, name));
        writeFileSync(PackageUsersFile(join(base, name)), join(home, 'drive'));
    }
    utimesSync(PackageUsersFile(join(base, gone)), 0, Date.now() / 1000 - 365 * 24 * 3600);
    PruneUnusedBacnetScPackages(own, base);
    rmSync(`${home}-link`);
    expect(readdirSync(base).sort()).toEqual([folder('1'), folder('2'), away, late, ...others].sort());
    expect(readdirSync(join(base, 'mine'))).toEqual(['private-key.pem']);
});

it('removes all of them without settings, and none with settings that it cannot read', () => {
    for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, home);
    settings('Documents/qrv-bacnet-brindor', '{"network":');
    PruneUnusedBacnetScPackages(settings('own', ' \n'), base);
    expect(readdirSync(base)).toHaveLength(7);
    settings('Documents/qrv-bacnet-brindor', '');
    PruneUnusedBacnetScPackages(join(home, 'missing.json'), base);
    expect(readdirSync(base).sort()).toEqual(others.sort());
});
