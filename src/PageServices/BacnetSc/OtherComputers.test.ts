import { posix, win32 } from 'node:path';
import { expect, it } from 'vitest';
import { RefuseFilesElsewhere } from './OtherComputers';

const CHOSEN = '\\\\server\\certificates\\ca.pem';
const accepted = async (file: string) => (file === CHOSEN ? file : Promise.reject(new Error('not chosen')));
const [LOCAL, SHARED] = ['C:\\Sites\\hub.config', '\\\\Server\\sites\\hub.config'];

it.each([
    [LOCAL, '\\\\host\\share\\ca.pem', false],
    [LOCAL, ' //host/share/ca.pem', false],
    [LOCAL, '\\/host\\share/ca.pem', false],
    [LOCAL, '\\\\?\\UNC\\host\\share\\ca.pem', false],
    [LOCAL, '//./unc/host/share/ca.pem', false],
    [LOCAL, '\\\\?\\GLOBALROOT\\Device\\Mup\\host\\share\\ca.pem', false],
    [SHARED, '\\\\host\\share\\ca.pem', false],
    [LOCAL, CHOSEN, true],
    [LOCAL, 'ca.pem', true],
    [LOCAL, '..\\ca.pem', true],
    [LOCAL, 'D:\\ca.pem', true],
    [LOCAL, '\\\\?\\D:\\ca.pem', true],
    [LOCAL, '', true],
    [SHARED, 'ca.pem', true],
    [SHARED, '\\\\SERVER\\other\\ca.pem', true],
    [SHARED, '\\\\?\\UNC\\server\\other\\ca.pem', true],
    [SHARED, 'C:\\ca.pem', true],
])('on Windows, %s may name "%s": %s', async (configuration, reference, isTaken) => {
    const checked = RefuseFilesElsewhere(configuration, ['', reference], accepted, win32);
    if (isTaken) await checked;
    else await expect(checked).rejects.toThrow(`a file on another computer, ${reference.trim()}. Copy it`);
});

it('leaves paths alone that mean nothing of the kind', async () => {
    await RefuseFilesElsewhere('/sites/hub.config', ['//host/share/ca.pem', '\\\\host\\share\\ca.pem'], accepted, posix);
});
