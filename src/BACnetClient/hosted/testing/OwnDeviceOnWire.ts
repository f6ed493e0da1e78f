import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { AdapterInfo } from '../../../Common/Records/Adapters';
import type { BrindorState } from '../../../Common/Records/BrindorState';
import type { ConnectionState } from '../../../Common/Records/Network';
import type { Task } from '../../../Common/Tasks';
import { DEVICE_INSTANCE, Site } from '../../../Platform/BACnetStack/Server/testing/Site';
import { BrindorConfiguration } from '../../config/BrindorConfiguration';
import { BuildDefaults } from '../../config/ConfigurationFile';
import { ObjectsOf, type ObjectDatabase } from '../objects/ObjectDatabase';
import { systemClock, type BACnetStack, type Messenger } from '../../contracts';
import { CreateOwnDevice } from '../control/CreateOwnDevice';
import { ObjectTypeNumber, PropertyNumber } from '../objects/Names';

const adapter = {
    address: '192.0.2.1',
    netmask: '255.255.255.0',
    broadcastIpAddress: '192.0.2.255',
    ipDefaultGateway: null,
    dnsServers: ['192.0.2.53'],
} as AdapterInfo;

/** "analog-value 1" */
export function Identifier(object: string) {
    const [type, instance] = object.split(' ');
    return { type: ObjectTypeNumber(type!)!, instance: Number(instance) };
}

/** Our device on the real stack, started from a file with these objects, and a peer that asks it. Time is virtual. */
export function OwnDeviceOnWire(instance: number | null, objects: ObjectDatabase = {}, devices: unknown[] = []) {
    vi.useFakeTimers();
    const folder = mkdtempSync(join(tmpdir(), 'own-device-'));
    onTestFinished(() => {
        vi.useRealTimers();
        rmSync(folder, { recursive: true });
    });
    // The Brindor device keeps no object that nobody owns.
    for (const { entry } of ObjectsOf(objects)) entry.BrindorOptions = { ...entry.BrindorOptions, Owner: 'test' };
    const path = join(folder, 'brindor.json');
    const simulation = { networkNumber: null, devices };
    writeFileSync(path, JSON.stringify({ ...BuildDefaults(), brindor: { instance, name: '', objects }, simulation }));

    const site = new Site();
    // Nobody else is there to answer.
    const stack = Object.assign(site.functions as BACnetStack, { SendWhoIsWithLimits: () => true });
    stack.RemoveDevice(DEVICE_INSTANCE);
    const states: BrindorState[] = [];
    const tasks: Task[] = [];
    const listeners: ((state: ConnectionState) => void)[] = [];
    let connection: ConnectionState = { activeTransport: null, sessionId: 0 };
    let requests!: Parameters<Messenger['RegisterBrindorConfigCallbacks']>;
    const configuration = new BrindorConfiguration(path);
    const device = CreateOwnDevice({
        stack,
        configuration,
        clock: systemClock,
        getAdapter: async name => name === 'eth0' && adapter,
        messenger: {
            Send: ((_channel: string, state: BrindorState) =>
                states.push(structuredClone(state))) as unknown as Messenger['Send'],
            SendBACnetMessageQueue: () => true,
            BACnetQueuePush: task => tasks.push(task),
            RegisterBrindorConfigCallbacks: (...hooks) => (requests = hooks),
        },
        // Without a network nobody has to be asked.
        ownAddress: () => new Uint8Array(6),
        toOthers: send => send(),
        registry: () => ({
            isOwnAddress: () => false,
            isAlone: () => true,
            ownHosts: () => [],
            noteSubnets: () => [],
            hasAsked: () => true,
            getGap: () => undefined,
            noteGiven: () => () => true,
        }),
        procedures: () => {
            throw new Error('Nothing is read from the network here.');
        },
        connections: {
            GetConnectionState: () => connection,
            OnConnectionStateChanged: listener => (listeners.push(listener), () => {}),
        },
    });
    device.StartDB();
    device.Register();

    const address = (object: string, property: string, propertyArrayIndex?: number) => ({
        objectIdentifier: Identifier(object),
        propertyIdentifier: PropertyNumber(property)!,
        propertyArrayIndex,
    });
    return {
        device,
        configuration,
        stack,
        site,
        states,
        tasks,
        requests,
        /** The configuration that the next start would find. */
        reload() {
            const next = new BrindorConfiguration(path);
            next.Load();
            return next.Current();
        },
        connect(activeTransport: ConnectionState['activeTransport']) {
            connection = { activeTransport, sessionId: connection.sessionId + 1 };
            for (const listener of listeners) listener(connection);
        },
        setIdentity(to: unknown) {
            requests[1]({ requestId: 'r', instance: to as number });
            return states.at(-1)!.lastResult;
        },
        /** The value, or the error's code. */
        read: (object: string, property: string, index?: number) =>
            gist(site.ask('readProperty', address(object, property, index))),
        /** "SimpleAck", or the error's code. */
        write: (
            object: string,
            property: string,
            value: Uint8Array,
            { priority, index }: { priority?: number; index?: number } = {},
        ) => gist(site.ask('writeProperty', { ...address(object, property, index), propertyValue: value, priority })),
    };
}

const gist = (answer: string) => (/ErrorCode:(\w+)/.exec(answer) ?? /Value:\{(.*)\}\}$/.exec(answer))?.[1] ?? answer;
