import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { ADAPTER, canIsolate, StartProgram, until } from '.';
import { DefaultProperties } from '../../src/BACnetClient/hosted/objects/Defaults';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { Frames } from '../Packets';

const valve = { objectIdentifier: { type: 1, instance: 1 }, propertyIdentifier: 85 };
const real = (value: number) => Buffer.of(0x44, ...Buffer.from(Float32Array.of(value).buffer).reverse());

it.runIf(canIsolate)('announces itself, takes a command from a peer, and still holds it after a kill', async () => {
    const entry = { ...DefaultProperties('analog-output'), BrindorOptions: { Owner: 'test', Writable: true } };
    const brindor = { instance: 77, name: '', objects: { 'analog-output': { 1: entry } } };
    const program = await StartProgram({
        devices: [],
        // The main window leaves the connecting to the test.
        settings: { network: { BACnetIP: { enabled: false } } },
        documents: { 'brindor.json': { version: 1, brindor, simulation: { networkNumber: null, devices: [] } } },
    });
    const wire = program.site.wire!;
    const answers: Buffer[] = [];
    const peer = await wire.open(wire.addressOf(0), frame => void answers.push(Buffer.from(frame)));
    onTestFinished(() => peer.close());
    const ask = (frame: Uint8Array) => {
        answers.length = 0;
        peer.send(frame, `${program.computer.address}:47808`);
        return until('the device answers', () => answers[0]);
    };
    const connect = async () => {
        const parameters = { BACnetIP: { enabled: true, adapter: ADAPTER, udp_port: 47808 } };
        await program.send(BrokerNames.EVENT_BROKER_NETWORK_CONNECT, { action: 'bacnetClient:NetworkConnect', parameters });
        await until('the I-Am of device 77', () =>
            program.site.heard.some(({ octets }) => Buffer.from(octets).includes('1000c40200004d', 'hex')),
        );
    };

    await connect();
    await ask(Frames.Request('writeProperty', { ...valve, propertyValue: real(21.5), priority: 8 }));
    await until('the command is saved', () => readFileSync(join(program.documents, 'brindor.json'), 'utf8').includes('21.5'));
    program.process.kill();
    await program.process.ended;
    program.site.forget();
    await program.restart();
    await connect();
    expect((await ask(Frames.Request('readProperty', valve))).includes(real(21.5))).toBe(true);
    expect(program.logProblems().filter(line => /\[(BACnetServer|Brindor\w+)]/.test(line))).toEqual([]);
});
