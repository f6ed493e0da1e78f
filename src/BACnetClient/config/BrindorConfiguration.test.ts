import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { BrindorConfiguration, SAVE_DELAY_MS, SAVE_RETRY_MS } from './BrindorConfiguration';
import { DefaultBrindorDeviceName } from '../hosted/objects/DeviceProperties';
import { BACNET_SC_SIMULATED_FILE_MARKER, type BrindorConfigurationData } from './ConfigurationFile';
import type { ObjectDatabase } from '../hosted/objects/ObjectDatabase';
import { CheckVirtualDevicePassword, MakePasswordDigest } from './VirtualDevicePassword';

vi.mock('node:fs', { spy: true });

let folder: string;
let path: string;
beforeEach(() => {
    vi.useFakeTimers();
    folder = fs.mkdtempSync(join(tmpdir(), 'configuration-'));
    path = join(folder, 'brindor.json');
});
afterEach(() => {
    vi.useRealTimers();
    fs.rmSync(folder, { recursive: true });
});

const virtual = (instance: number, more = {}) => ({
    id: `id-${instance}`,
    instance,
    name: `Device ${instance}`,
    enabled: true,
    template: 'empty',
    objects: { device: { [instance]: { 'object-name': `Device ${instance}` } } },
    ...more,
});
const fileWith = (devices: unknown[] = [], more = {}) => ({
    version: 1,
    brindor: { instance: 7, name: 'On another computer', objects: {} },
    simulation: { networkNumber: null, devices },
    ...more,
});
const saved = () => JSON.parse(fs.readFileSync(path, 'utf8')) as BrindorConfigurationData;

function load(file?: unknown) {
    if (file !== undefined) fs.writeFileSync(path, typeof file === 'string' ? file : JSON.stringify(file));
    const store = new BrindorConfiguration(path);
    const objects: ObjectDatabase = {};
    return { store, objects, result: store.Load({ brindorObjects: objects }) };
}

describe('reading the file', () => {
    it('starts a new installation without an instance, and finds the chosen one again', () => {
        const { store, result } = load();
        expect(result.status).toBe('created');
        expect(saved().brindor).toEqual({ instance: null, name: DefaultBrindorDeviceName(), objects: { device: {} } });
        store.SetBrindorIdentity({ instance: 0 });
        store.Flush();
        expect(load().objects.device?.[0]?.['object-name']).toBe(DefaultBrindorDeviceName());
    });

    it.each([
        ['{', "can't be read"],
        ['', "can't be read"],
        [fileWith([], { brindor: { name: 5, objects: {} } }), 'whole number. brindor.name must be text.'],
        [fileWith([virtual(1), virtual(1)]), 'simulation.devices[1].instance 1 is used twice.'],
        [fileWith([virtual(4194303), { id: 'a' }]), 'between 0 and 4194302. simulation.devices[1] is incomplete.'],
        [fileWith([], { simulation: { devices: [] }, network: null }), '65534 or null. network must be an object.'],
    ])('never writes over an unusable file until it is reset: %j', (file, reason) => {
        const { store, result } = load(file);
        const before = fs.readFileSync(path, 'utf8');
        expect(result.status).toBe('corrupt');
        const blocked = { state: 'blocked', error: expect.stringContaining(reason), filePath: path };
        expect(store.SaveStatusNow()).toEqual(blocked);
        expect(store.SetBrindorIdentity({ instance: 9 }).ok).toBe(true);
        vi.advanceTimersByTime(60_000);
        expect(store.Flush()).toEqual({ ...blocked, hasChanges: true });
        expect(fs.readFileSync(path, 'utf8')).toBe(before);
        expect(store.ResetToDefaults().state).toBe('saved');
        const [, kept] = fs.readdirSync(folder).sort();
        expect([saved().brindor.instance, fs.readFileSync(join(folder, kept!), 'utf8')]).toEqual([9, before]);
    });

    it.each([
        ['whose folder was not there yet', undefined],
        ['as a copy from another computer', fileWith()],
    ])('never writes over a file that came after the start, %s, even if only half of it is there', (_name, before) => {
        const { store } = load(before);
        store.SaveNow();
        const arrived = JSON.stringify(fileWith([virtual(1)]));
        for (const text of ['', arrived.slice(0, 40), arrived]) {
            fs.writeFileSync(path, text);
            store.SetBrindorIdentity({ instance: 9 });
            vi.advanceTimersByTime(SAVE_RETRY_MS);
            expect(store.Flush()).toMatchObject({ state: 'blocked', error: expect.stringContaining('Start the program again') });
            expect(fs.readFileSync(path, 'utf8')).toBe(text);
        }
        expect(load().store.Current().simulation.devices).toHaveLength(1);
        expect(store.ResetToDefaults().state).toBe('saved');
        const [, kept] = fs.readdirSync(folder).sort();
        expect([saved().brindor.instance, fs.readFileSync(join(folder, kept!), 'utf8')]).toEqual([9, arrived]);
    });

    it("resets neither a file that is in use nor one that can't be kept", () => {
        load(fileWith([virtual(1)])).store.ResetToDefaults();
        expect([fs.readdirSync(folder), saved().simulation.devices.length]).toEqual([['brindor.json'], 1]);
        const { store } = load('{');
        vi.mocked(fs.renameSync).mockImplementationOnce(() => JSON.parse('held open'));
        expect(store.ResetToDefaults()).toMatchObject({ state: 'blocked', error: expect.stringContaining('held open') });
        expect(fs.readFileSync(path, 'utf8')).toBe('{');
    });

    it.each(['{"version":2}', '{"version":"1"}', '[]', 'null'])('moves a file of another version aside: %s', text => {
        const { result } = load(text);
        expect(fs.readFileSync(result.backupPath!, 'utf8')).toBe(text);
        expect([result.status, saved().version]).toEqual(['unsupported', 1]);
    });

    it('writes back what it does not understand, and nothing of the running state', () => {
        const objects = {
            device: { 12: { location: 'Cellar' } },
            'analog-value': { 1: {}, 2: { BrindorOptions: { Owner: 'someone' } } },
        };
        const file = fileWith([virtual(1, { later: [1] })], { network: { a: 1 }, brindor: { instance: 7, name: '', objects } });
        const { store, objects: table } = load(file);
        expect(store.SaveStatusNow()).toEqual({ state: 'saved' });
        table['network-port'] = { 56: {} };
        table.file = { 1: { BrindorOptions: { Owner: BACNET_SC_SIMULATED_FILE_MARKER } } };
        store.SaveNow();
        expect(saved()).toMatchObject({ network: { a: 1 }, simulation: file.simulation });
        expect(saved().brindor.objects).toEqual({
            device: { 7: expect.objectContaining({ location: 'Cellar', 'apdu-timeout': 10000 }) },
            'analog-value': { 2: objects['analog-value'][2] },
        });
        expect(Object.keys(table)).toContain('network-port');
    });

    it('brings old names, clear passwords and copied devices up to date, and saves that', () => {
        const old = { device: { 1: { 'max-master': 127, 'max-manager': 64, 'slave-proxy-enable': true } } };
        const ownName = { objectType: 8, objectInstance: 1, properties: [{ propertyIdentifier: 77 }] };
        const group = { 1: { BrindorOptions: { Structure: { members: [ownName] } } } };
        const copied = { objects: { ...virtual(1).objects, group }, instance: 2, password: '' };
        load(fileWith([virtual(1, { objects: old, password: 'sesame' }), { ...virtual(1), ...copied }]));
        vi.advanceTimersByTime(SAVE_DELAY_MS);
        const [first, copy] = saved().simulation.devices;
        expect(fs.readFileSync(path, 'utf8')).not.toMatch(/sesame|"password"/);
        expect(first!.objects.device).toEqual({ 1: { 'max-manager': 64, 'subordinate-proxy-enable': true } });
        expect(CheckVirtualDevicePassword(first!, Buffer.from('sesame'))).toBe(true);
        expect([first!.id, copy!.id === first!.id, copy!.passwordDigest]).toEqual(['id-1', false, undefined]);
        expect(Object.keys(copy!.objects.device!)).toEqual(['2']);
        expect(copy!.objects.group![1]!.BrindorOptions!.Structure).toMatchObject({ members: [{ objectInstance: 2 }] });
    });
});

describe('saving', () => {
    it('waits longer at the close, when no later save makes up for it', () => {
        const { store } = load(fileWith());
        store.SetBrindorIdentity({ instance: 8 });
        const attemptsOfOneSave = 5;
        for (let count = 0; count <= attemptsOfOneSave; count++) {
            vi.mocked(fs.renameSync).mockImplementationOnce(() => {
                throw Object.assign(new Error('held open'), { code: 'EPERM' });
            });
        }
        expect([store.Flush().state, saved().brindor.instance, vi.getTimerCount()]).toEqual(['saved', 8, 0]);
    });

    it('writes no file that another run over the same folder is writing', () => {
        const { store } = load(fileWith());
        const { store: other } = load();
        vi.mocked(fs.writeFileSync).mockImplementationOnce((target, text) => {
            fs.writeFileSync(target, text);
            const pid = vi.spyOn(process, 'pid', 'get').mockReturnValue(process.pid + 1);
            expect(other.SaveNow().state).toBe('saved');
            pid.mockRestore();
        });
        expect(store.SaveNow().state).toBe('saved');
    });

    it('writes a burst once, whatever a listener throws', () => {
        const { store } = load(fileWith());
        const states: string[] = [];
        store.OnSaveStatus(() => JSON.parse('{'));
        store.OnSaveStatus(({ state }) => states.push(state));
        store.MarkObjectsChanged();
        vi.advanceTimersByTime(SAVE_DELAY_MS - 1);
        store.MarkObjectsChanged();
        vi.advanceTimersByTime(1);
        store.Flush();
        expect(states).toEqual(['pending', 'saved']);
    });

    it('keeps the value that a simulated object was given out of service, and else the one that it starts from', () => {
        const Simulation = { algorithm: 'constant', parameters: { value: 20 } };
        const object = (isOut: boolean) => ({ 'present-value': 55, 'out-of-service': isOut, BrindorOptions: { Simulation } });
        const objects = { 'analog-input': { 1: object(true), 2: object(false) } };
        load(fileWith([virtual(1, { objects })])).store.SaveNow();
        const { 1: given, 2: moving } = saved().simulation.devices[0]!.objects['analog-input']!;
        expect([given!['present-value'], moving!['present-value']]).toEqual([55, 20]);
    });

    it.each([
        ['by timer', () => vi.advanceTimersByTime(SAVE_RETRY_MS)],
        ['at the close', (store: BrindorConfiguration) => store.Flush()],
    ])('tries a failed save again %s', (_name, retry) => {
        const { store } = load(fileWith());
        const states: string[] = [];
        store.OnSaveStatus(({ state }) => states.push(state));
        fs.mkdirSync(`${path}.${process.pid}.tmp`);
        store.SetBrindorIdentity({ instance: 8 });
        vi.advanceTimersByTime(SAVE_DELAY_MS + 3 * SAVE_RETRY_MS);
        // Peers go on writing: each write must not report the same full disk anew.
        store.MarkObjectsChanged();
        vi.advanceTimersByTime(SAVE_DELAY_MS);
        expect([saved().brindor.instance, store.SaveStatusNow().hasChanges]).toEqual([7, true]);
        fs.rmdirSync(`${path}.${process.pid}.tmp`);
        retry(store);
        expect([saved().brindor.instance, states, vi.getTimerCount()]).toEqual([8, ['pending', 'failed', 'saved'], 0]);
        expect(store.SaveStatusNow().hasChanges).toBeUndefined();
    });

    it('starts with the last complete configuration from what a kill in the middle of a save leaves on the disk', () => {
        const { store } = load(fileWith());
        const left = join(folder, 'left');
        vi.mocked(fs.writeFileSync).mockImplementationOnce((target, text) => {
            fs.writeFileSync(target, String(text).slice(0, 40));
            fs.mkdirSync(left);
            for (const name of fs.readdirSync(folder)) if (name !== 'left') fs.copyFileSync(join(folder, name), join(left, name));
            throw new Error('killed');
        });
        store.SetBrindorIdentity({ instance: 8 });
        store.Flush();
        path = join(left, 'brindor.json');
        const next = load();
        expect([next.result.status, next.store.BrindorInstance()]).toEqual(['loaded', 7]);
        expect([next.store.SaveNow().state, fs.readdirSync(left)]).toEqual(['saved', ['brindor.json']]);
    });
});

it('restores no object that every device has by itself, but one whose options are null in the file, and an alarm state that Number_Of_States has left behind', () => {
    const { store } = load(fileWith([virtual(1)]));
    const restore = (image: unknown) => store.virtualDevices.RestoreVirtualDeviceObjects('id-1', image).ok;
    const mode = { 'number-of-states': 2, BrindorOptions: { Intrinsic: { notificationClass: 1, alarmValue: 3 } } };
    const images = [
        { file: { 4194302: {} } },
        { 'network-port': { 1: {} } },
        { 'analog-value': { 1: { BrindorOptions: null } } },
        { 'multi-state-value': { 1: mode } },
    ];
    expect(images.map(restore)).toEqual([false, false, true, true]);
});

it("tests a device's password", () => {
    const device = { passwordDigest: MakePasswordDigest('Tür') };
    const passes = (text: string, record = device) => CheckVirtualDevicePassword(record, Buffer.from(text));
    expect(['Tür', 'tür', '', 'x'.repeat(21)].map(text => passes(text))).toEqual([true, false, false, false]);
    expect([CheckVirtualDevicePassword(device), CheckVirtualDevicePassword({})]).toEqual([false, true]);
    expect(passes('Tür', { passwordDigest: { ...device.passwordDigest, digest: '' } })).toBe(false);
    expect(MakePasswordDigest('Tür').salt).not.toBe(device.passwordDigest.salt);
});

it('holds no more objects on a virtual device than a restore could bring back', () => {
    const values = Object.fromEntries(Array.from({ length: 4998 }, (_, index) => [index, { 'object-name': `Value ${index}` }]));
    const device = virtual(20);
    const { store } = load(fileWith([{ ...device, objects: { ...device.objects, 'analog-value': values } }]));
    const add = () => store.virtualObjects.AddObjectToVirtualDevice(device.id, { objectType: 'binary-value' });
    expect([add(), add()]).toMatchObject([{ ok: true }, { ok: false, error: expect.stringContaining('room for 5000 objects') }]);
});
