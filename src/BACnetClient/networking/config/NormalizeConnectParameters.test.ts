/*
 * Checks how connection settings are tidied before use: ports and flags given as text, the choice
 * of an adapter, and the certificate fields of BACnet/SC. Platform and adapter list are passed in,
 * so the results don't depend on the machine.
 */
import { expect, it } from 'vitest';
import type { AdapterMap } from '../../../Common/Records/Adapters';
import { normalizeNetworkConnectParameters } from './NormalizeConnectParameters';

/**
 * The block is frozen, so that a write to the caller's settings would throw instead of passing
 * unnoticed.
 */
const normalize = (name: string, block: object, platform: NodeJS.Platform = 'linux', names = ['Ethernet', 'unbound']) =>
    normalizeNetworkConnectParameters(
        { [name]: Object.freeze(block) },
        { platform, listAdapters: async () => Object.fromEntries(names.map(adapter => [adapter, {}])) as AdapterMap },
    ).then(blocks => blocks[name]);

// Text that can't be converted stays as it was, and a password keeps its spaces. A row without a
// platform runs as linux.
it.each<[string, object, object, NodeJS.Platform?]>([
    ['BACnetIP', { udp_port: ' 47809 ', recordWiresharkLog: ' False ' }, { udp_port: 47809, recordWiresharkLog: false }],
    [
        'BACnetIP',
        { udp_port: 'abc', recordWiresharkLog: 'yes', adapter: '' },
        { udp_port: 'abc', recordWiresharkLog: 'yes', adapter: '' },
    ],
    ['BACnetIP', { enabled: true, adapter: ' ' }, { adapter: 'unbound' }],
    ['BACnetIP', { enabled: true }, { adapter: 'Ethernet' }, 'win32'],
    ['BACnetMSTP', { baudRate: '38400', recordWiresharkLog: 'TRUE' }, { baudRate: '38400', recordWiresharkLog: true }],
    [
        'BACnetSC',
        { enabled: true, deviceUuid: ' 6BA7B810-9DAD-41D1-80B4-00C04FD430C8 ' },
        { deviceUuid: '6BA7B810-9DAD-41D1-80B4-00C04FD430C8', clientPrivateKeyPassword: '' },
    ],
    ['BACnetSC', { clientCertificateFile: 'C:\\a.PFX ', clientPrivateKeyFile: 'k' }, { clientPrivateKeyFile: '' }],
    ['BACnetSC', { clientCertificateFile: '/.p12', clientPrivateKeyFile: 'k' }, { clientPrivateKeyFile: 'k' }],
    ['BACnetSC', { clientPrivateKeyPassword: ' p ' }, { clientPrivateKeyPassword: ' p ' }],
])('makes of %s %j a copy with %j', async (name, block, expected, platform) => {
    // `toMatchObject` compares just the fields named in the row; others may be present.
    expect(await normalize(name, block, platform)).toMatchObject(expected);
});

it('refuses when there is no adapter to choose', async () => {
    await expect(normalize('BACnetIP', { enabled: true }, 'win32', [])).rejects.toThrow('No network adapters found');
});
