/*
 * Runs SerialPortService with a made-up platform, UART reader and port list, so no test needs real
 * ports. The fallback for a missing udev gets a temporary folder in place of /dev.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { ListWithoutUdev, SerialPortService } from './SerialPortService';

/**
 * The reader answers "0" for the names in withoutUart, null for ttyS3 as if its type could not be
 * read, and "4" for the rest.
 */
const listed = (paths: string[], platform: NodeJS.Platform, withoutUart: string[] = []) =>
    new SerialPortService(
        platform,
        tty => (withoutUart.includes(tty) ? '0' : tty === 'ttyS3' ? null : '4'),
        async () => paths.map(path => ({ path })),
    ).listPortPaths();

// ttyS1a stays although ttyS1 has no UART, since only a whole name of ttyS and digits is looked
// up. In the USB row ACM1 and USB0 come first by name, then S2 before S10 because digits compare
// as numbers.
it.each([
    ['leaves out ports without a UART', 'linux', ['/dev/ttyS0', '/dev/ttyS1', '/dev/ttyUSB0'], '/dev/ttyUSB0 /dev/ttyS0'],
    ['keeps a port whose type is unknown', 'linux', ['/dev/ttyS3', '/dev/ttyS1a'], '/dev/ttyS1a /dev/ttyS3'],
    [
        'puts USB adapters first',
        'linux',
        ['/dev/ttyS10', '/dev/ttyS2', '/dev/ttyUSB0', '/dev/ttyACM1'],
        '/dev/ttyACM1 /dev/ttyUSB0 /dev/ttyS2 /dev/ttyS10',
    ],
    ['keeps the order of Windows', 'win32', ['COM9', 'COM3', ''], 'COM9 COM3'],
] as const)('%s', async (_, platform, paths, expected) => {
    expect((await listed([...paths], platform, ['ttyS1'])).join(' ')).toBe(expected);
});

it('tells what the system says of a port, and leaves out what says nothing', async () => {
    const port = {
        path: 'COM3',
        friendlyName: ' USB Serial Port (COM3) ',
        manufacturer: '  ',
        vendorId: '0403',
        locationId: '1',
    };
    // The blank manufacturer, the unlisted locationId and the port whose path is a number must all
    // be gone from the answer.
    const service = new SerialPortService('win32', undefined, async () => [port, { path: 7 }]);
    expect(await service.listPorts()).toEqual([{ path: 'COM3', friendlyName: 'USB Serial Port (COM3)', vendorId: '0403' }]);
});

it('lists the ports by name alone where udev is missing', async () => {
    const devices = mkdtempSync(join(tmpdir(), 'devices-'));
    for (const name of ['ttyUSB0', 'tty7', 'null']) writeFileSync(join(devices, name), '');
    // The syscall marks this as a program that could not be started. The other error has none, so
    // it must come through as the same object.
    const missing = Object.assign(new Error('spawn udevadm ENOENT'), { syscall: 'spawn udevadm' });
    const broken = new Error('no such library');
    expect(await ListWithoutUdev(() => Promise.reject(missing), devices)).toEqual([{ path: '/dev/ttyUSB0' }]);
    await expect(ListWithoutUdev(() => Promise.reject(broken), devices)).rejects.toBe(broken);
    rmSync(devices, { recursive: true });
});
