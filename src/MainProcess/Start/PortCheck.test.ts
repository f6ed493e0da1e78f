import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { FakeProgram } from '../../../test/fakes/Program';
import { CheckBacnetIpPortAtStartup, GetConfiguredBacnetIpPort, ProbeBacnetIpPortInUse } from './PortCheck';

it('checks the port of the settings, the usual one where they make no sense, and none when BACnet/IP is off', () => {
    const folder = mkdtempSync(join(tmpdir(), 'port-'));
    const file = join(folder, 'settings.json');
    expect(GetConfiguredBacnetIpPort(file)).toBe(47808);
    const cases: [string, number | null][] = [
        ['{"network":{"BACnetIP":{"udp_port":47809}}}', 47809],
        ['\uFEFF{"network":{"BACnetIP":{"enabled":0,"udp_port":65535}}}', 65535],
        ['{"network":{"BACnetIP":{"enabled":false,"udp_port":47809}}}', null],
        ...['"47809"', '0', '65536', '47809.5'].map((port): [string, number] => [
            `{"network":{"BACnetIP":{"udp_port":${port}}}}`,
            47808,
        ]),
        ...['  \n', '{', 'null', '[]', '{"network":7}'].map((text): [string, number] => [text, 47808]),
    ];
    for (const [text, port] of cases) {
        writeFileSync(file, text);
        expect(GetConfiguredBacnetIpPort(file), text).toBe(port);
    }
    rmSync(folder, { recursive: true });
});

it('warns of a port that another program holds, and leaves a free one free', async () => {
    const { program, ask } = FakeProgram();
    const probe = (port: number) => ProbeBacnetIpPortInUse(port, '127.0.0.1');
    const other = createSocket('udp4').bind(0, '127.0.0.1');
    await once(other, 'listening');
    const { port } = other.address();

    await CheckBacnetIpPortAtStartup(program.dialogs, port, probe);
    expect(ask).toHaveBeenCalledOnce();
    expect(ask.mock.lastCall![0]).toMatchObject({
        icon: 'warning',
        title: 'BACnet/IP port already in use',
        text: expect.stringContaining(`BACnet/IP UDP port ${port} is already in use`) as unknown,
        buttons: ['Continue'],
    });

    await new Promise<void>(closed => other.close(closed));
    expect([await probe(port), await probe(port)]).toEqual([false, false]);
    await CheckBacnetIpPortAtStartup(program.dialogs, port, probe);
    await CheckBacnetIpPortAtStartup(program.dialogs, null, () => expect.fail('BACnet/IP is off'));
    expect(ask).toHaveBeenCalledOnce();
});
