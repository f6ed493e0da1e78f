import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { PruneUnusedBacnetScPackages } from './PruneBacnetScPackages';

let home: string;
let base: string;
const folder = (digit: string) => `quorvane-bacnetsc-${digit.repeat(16)}`;
const settings = (name: string, text: string) => {
    writeFileSync(join(home, name), text);
    return join(home, name);
};
const settingsWith = (name: string, block: object) => settings(name, JSON.stringify({ network: { BACnetSC: block } }));

beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'packages-'));
    base = join(home, 'sc-packages');
    for (const name of [folder('1'), folder('2'), folder('a'), folder('g'), 'quorvane-bacnetsc-1', 'mine']) {
        mkdirSync(join(base, name), { recursive: true });
        writeFileSync(join(base, name, 'private-key.pem'), 'key');
    }
    symlinkSync(join(base, 'mine'), join(base, folder('f')));
});
afterEach(() => rmSync(home, { recursive: true }));

const others = [folder('g'), 'quorvane-bacnetsc-1', 'mine', folder('f')];

it('removes the unpacked packages that no settings name, and nothing else', () => {
    symlinkSync(home, `${home}-link`);
    const files = [
        settingsWith('settings.json', { enabled: false, clientPrivateKeyFile: join(base, folder('1'), 'PRIVATE-KEY.pem') }),
        // The same folder, reached through a link.
        settingsWith('other.json', { caCertificateFile: join(`${home}-link`, 'sc-packages', folder('2'), 'private-key.pem') }),
        join(home, 'missing.json'),
    ];
    PruneUnusedBacnetScPackages(files, base);
    rmSync(`${home}-link`);
    expect(readdirSync(base).sort()).toEqual([folder('1'), folder('2'), ...others].sort());
    expect(readdirSync(join(base, 'mine'))).toEqual(['private-key.pem']);
});

it('removes all of them without settings, and none with settings that it cannot read', () => {
    PruneUnusedBacnetScPackages([settings('good.json', ' \n'), settings('broken.json', '{"network":')], base);
    expect(readdirSync(base)).toHaveLength(7);
    PruneUnusedBacnetScPackages([join(home, 'missing.json')], base);
    expect(readdirSync(base).sort()).toEqual(others.sort());
});
