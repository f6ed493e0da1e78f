import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { ServiceOf } from '../../src/Common/Packet';
import type { VirtualDeviceRequest } from '../../src/Common/Records/BrindorState';
import { any, Decode, Frames } from '../Packets';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { ExportDatabase, ExportedEntries, ScanEnded, StartFullScan } from './Scanning';

const TEMPLATES = [
    'empty',
    'sample-points',
    'writable-outputs',
    'alarms-and-events',
    'utility-meter',
    'hvac-control',
    'trend-log-multiple',
];
const FIRST = 5000;
const LOG_BUFFER = '131';

/** The requests of the virtual devices' page. */
async function asking(program: Driver) {
    const states = await program.listen(BrokerNames.EVENT_BRINDOR_CONFIG_STATE);
    let requests = 0;
    return {
        states,
        async ask(fields: VirtualDeviceRequest) {
            const requestId = `test-${++requests}`;
            await program.send(BrokerNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE, { ...fields, requestId });
            const answer = await until(`the answer to ${fields.action}`, () =>
                states.find(({ lastResult }) => lastResult?.requestId === requestId),
            );
            expect(answer.lastResult).toMatchObject({ ok: true });
            return answer;
        },
    };
}

it.runIf(canIsolate)(
    'is a building without any network: devices are scanned, alarms acknowledged and logs read',
    async () => {
        const program = await StartProgram({
            devices: [],
            settings: { network: { BACnetIP: { enabled: true, adapter: 'unbound' } } },
        });
        const first = await asking(program);
        for (const [at, template] of TEMPLATES.entries()) await first.ask({ action: 'add', instance: FIRST + at, template });
        program.computer.namespace.ip('link set eth0 down');
        await program.restart();

        const { main } = program;
        await main.getByRole('dialog').getByRole('button', { name: 'Connect', exact: true }).click();
        await until('it is connected', () => program.log().split('BACnet network connected').length > 2);
        await StartFullScan(program);
        await ScanEnded(program);
        const devices: string[] = [];
        const failures: string[] = [];
        for await (const [key, entry] of ExportedEntries(await ExportDatabase(program))) {
            const [, , , , , device = '', type] = key.split('/');
            if (type === undefined) devices.push(device);
            for (const [property, node] of Object.entries(entry))
                if (!node.PropertyValue && property !== LOG_BUFFER) failures.push(`${key}: ${property}`);
        }
        expect(devices.toSorted()).toEqual(['4000002', ...TEMPLATES.map((_, at) => String(FIRST + at))]);
        expect(failures).toEqual([]);

        const { ask, states } = await asking(program);
        const { simulation } = await ask({ action: 'describeObjectTypes' });
        const id = simulation.devices.at(-1)!.id;
        await ask({ action: 'selfTest', id });
        const test = await until('the self-test has ended', () => states.at(-1)?.selfTests[id]?.result);
        expect(test).toMatchObject({ ok: true, recordsRead: 150 });

        await expect(main.getByText('no device answered').count()).resolves.toBe(0);
        const alarms = main.getByRole('toolbar').getByRole('button', { name: /^Alarms/ });
        await alarms.filter({ hasText: /[1-9]/ }).waitFor({ timeout: 120_000 });
        await alarms.click();
        const dialog = main.getByRole('dialog');
        await dialog.getByRole('button', { name: 'Acknowledge…' }).first().click();
        await dialog.getByRole('button', { name: 'Send request' }).click();
        await dialog.getByText('Simple Ack').first().waitFor();
        expect(program.consoleProblems).toEqual([]);
    },
    400_000,
);

it.runIf(canIsolate)(
    'keeps what a peer has written to a virtual device, after a kill too',
    async () => {
        const program = await StartProgram({ devices: [] });
        await program.logged('BACnet network connected');
        const { ask } = await asking(program);
        const { simulation } = await ask({ action: 'add', instance: FIRST, template: 'writable-outputs' });
        const destination = { network: simulation.networkInStack!, address: Buffer.of(FIRST >> 8, FIRST & 0xff) };
        const answers: Buffer[] = [];
        const wire = program.site.wire!;
        const peer = await wire.open(wire.addressOf(0), frame => void answers.push(Buffer.from(frame)));
        onTestFinished(() => peer.close());
        const send = async (frame: Uint8Array) => {
            answers.length = 0;
            peer.send(frame, `${program.computer.address}:47808`);
            return until('the device answers', () => answers.find(answer => ServiceOf(Decode(answer)) !== 'whoIs'));
        };
        const valve = { objectIdentifier: { type: 1, instance: 1 }, propertyIdentifier: 85 };
        await send(Frames.Request('writeProperty', { ...valve, propertyValue: any(4, 37.5), priority: 8 }, { destination }));
        await until('it is saved', () => readFileSync(join(program.documents, 'brindor.json'), 'utf8').includes('37.5'));
        program.process.kill();
        await program.process.ended;
        await program.restart();
        await until('the device is back', () => program.log().split(`Virtual device ${FIRST} (`).length > 2);
        await until('it is connected', () => program.log().split('BACnet network connected').length > 2);
        const answer = await send(Frames.Request('readProperty', valve, { destination }));
        expect(answer.includes(Buffer.from(any(4, 37.5)))).toBe(true);
    },
    180_000,
);
