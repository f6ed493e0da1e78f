/*
 * Checks how a settings file is completed from the defaults, when a device UUID is generated, and
 * which passwords are taken out of copies meant for the file or the log. Merging and sanitizing
 * must leave `DEFAULTS` and the caller's record untouched, whereas the UUID is written into the
 * record passed in.
 */
import { describe, expect, it } from 'vitest';
import type { SettingsRecord } from './Settings';
import {
    DEFAULTS,
    EnsureBacnetScDeviceUuid,
    MergeSettings,
    SanitizeSettingsForLogging,
    SanitizeSettingsForPersistence,
} from './Settings';

describe('the settings record', () => {
    it('takes what the file lacks from the defaults, behind its own keys and to any depth', () => {
        const file = {
            later: 1,
            apduTimeout: null,
            silencedNotificationKinds: ['bacnetAbort'],
            network: { BACnetIP: { udp_port: 47809 } },
        };
        const merged = MergeSettings(file);
        // Keys of the file keep their order, even the unknown `later`; missing ones follow in the
        // order of `DEFAULTS`.
        expect(Object.keys(merged).slice(0, 5)).toEqual([
            'later',
            'apduTimeout',
            'silencedNotificationKinds',
            'network',
            'acknowledgementsDismissed',
        ]);
        // `apduTimeout` stays null: a single value is kept whatever its type, and just blocks and
        // lists give way.
        expect(merged).toEqual({
            ...DEFAULTS,
            ...file,
            network: { ...DEFAULTS.network, BACnetIP: { ...DEFAULTS.network.BACnetIP, udp_port: 47809 } },
        });
        // Would reach `DEFAULTS` if the missing blocks were shared instead of cloned.
        merged.network.BACnetSC.primaryHub = 'changed';
        expect(DEFAULTS.network.BACnetSC.primaryHub).toBe('');
    });

    it.each([null, 5, [], { BACnetIP: null, BACnetSC: 'on' }])('takes the defaults in place of the network %j', network => {
        expect(MergeSettings({ network, devices: 1, acknowledgementsDismissed: 5 })).toEqual(DEFAULTS);
    });

    it.each([
        ['', true],
        ['  ', true],
        [undefined, true],
        ['as the user typed it', false],
    ])('with the device UUID %j needs one: %j', (deviceUuid, needed) => {
        const record = { network: { BACnetSC: { deviceUuid } } } as unknown as SettingsRecord;
        expect(EnsureBacnetScDeviceUuid(record)).toBe(needed);
        // A new UUID has version digit 4; typed text is kept without a check of its form.
        expect(record.network.BACnetSC.deviceUuid).toMatch(
            needed ? /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/ : /^as/,
        );
    });

    it('never shows a password, nor stores the one of the private key, wherever it stands', () => {
        const block = { clientPrivateKeyPassword: 'secret', primaryHub: 'wss://hub' };
        // The block stands both at the top and nested, since the key must be found at any depth.
        const record = {
            ...block,
            parameters: { BACnetSC: block },
            testSequences: [{ steps: [{ payload: { password: 'reinit', state: 1 } }, { payload: { password: '' } }] }],
        };
        const logged = JSON.stringify(SanitizeSettingsForLogging(record));
        expect(logged).not.toMatch(/secret|reinit/);
        // An empty password stays empty, so the log still tells whether one was given.
        expect(logged).toContain('{"payload":{"password":"[REDACTED]","state":1}},{"payload":{"password":""}}');
        // `testSequences` keeps its `password` fields: they belong to commands for devices and
        // must survive saving.
        expect(SanitizeSettingsForPersistence(record)).toEqual({
            primaryHub: 'wss://hub',
            parameters: { BACnetSC: { primaryHub: 'wss://hub' } },
            testSequences: record.testSequences,
        });
        expect(record.clientPrivateKeyPassword).toBe('secret');
        // A missing record must not make a log line throw.
        expect(SanitizeSettingsForLogging(undefined)).toEqual({});
    });
});
