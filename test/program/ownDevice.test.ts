/*
 * Checks that the program's own device and its configuration file, brindor.json, survive rough
 * treatment: a kill after a command, a kill in the middle of a save, and a file that can't be
 * parsed. Each test puts a prepared file among the documents before the start, then compares what
 * is on disk with what the program does or shows. The first two start the program again over the
 * same documents.
 */
import { execFileSync } from 'node:child_process';
import { closeSync, constants, openSync, readdirSync, readFileSync, readSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { ADAPTER, canIsolate, StartProgram, until } from '.';
import { DefaultProperties } from '../../src/BACnetClient/hosted/objects/Defaults';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { Frames } from '../Packets';

const valve = { objectIdentifier: { type: 1, instance: 1 }, propertyIdentifier: 85 };
/**
 * A BACnet REAL: its tag, then four octets with the highest first. The reversal turns round the
 * little-endian order of the platform, so 21.5 becomes 44 41 ac 00 00.
 */
const real = (value: number) => Buffer.of(0x44, ...Buffer.from(Float32Array.of(value).buffer).reverse());

it.runIf(canIsolate)('announces itself, takes a command from a peer, and still holds it after a kill', async () => {
    // The object is marked writable, as the command below comes from a peer.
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
    // Empties the list first, so the next frame to arrive is taken for the answer. Ask one thing
    // at a time.
    const ask = (frame: Uint8Array) => {
        answers.length = 0;
        peer.send(frame, `${program.computer.address}:47808`);
        return until('the device answers', () => answers[0]);
    };
    const connect = async () => {
        const parameters = { BACnetIP: { enabled: true, adapter: ADAPTER, udp_port: 47808 } };
        await program.send(BrokerNames.EVENT_BROKER_NETWORK_CONNECT, { action: 'bacnetClient:NetworkConnect', parameters });
        // The octets end in 4d, which is 77 in hex, and so belong to the instance set above.
        await until('the I-Am of device 77', () =>
            program.site.heard.some(({ octets }) => Buffer.from(octets).includes('1000c40200004d', 'hex')),
        );
    };

    await connect();
    await ask(Frames.Request('writeProperty', { ...valve, propertyValue: real(21.5), priority: 8 }));
    // Waits for the file and not just for the answer: after a kill, only what is on disk is left.
    await until('the command is saved', () => readFileSync(join(program.documents, 'brindor.json'), 'utf8').includes('21.5'));
    program.process.kill();
    await program.process.ended;
    // Otherwise the I-Am from before the kill would satisfy `connect` at once, and the read could
    // come too early.
    program.site.forget();
    await program.restart();
    await connect();
    expect((await ask(Frames.Request('readProperty', valve))).includes(real(21.5))).toBe(true);
    // Only lines of the server and of the Brindor count here, other parts may have complained
    // about the kill.
    expect(program.logProblems().filter(line => /\[(BACnetServer|Brindor\w+)]/.test(line))).toEqual([]);
});

it.runIf(canIsolate)('starts with the last complete configuration after a kill in the middle of a save', async () => {
    // The filler is 2 ** 21 characters, about two million, while a Linux pipe holds 64 KiB by
    // default. The save therefore can't run to its end.
    const file = {
        version: 1,
        brindor: { instance: 77, name: '', objects: {} },
        simulation: { networkNumber: null, devices: [] },
        network: { moreThanAPipeHolds: 'x'.repeat(2 ** 21) },
    };
    const program = await StartProgram({ devices: [], documents: { 'brindor.json': file } });
    // A pipe in the place of the new file holds the save up, half written.
    const client = program.process.processes.find(({ command }) => command.includes('BACnetClient.js'))!;
    // The name holds the id of the client process, so the pipe can only be made while that process
    // runs, and before the save begins.
    const temporary = join(program.documents, `brindor.json.${client.id}.tmp`);
    execFileSync('mkfifo', ['--mode=666', temporary]);
    // Open for reading and writing, the pipe needs no second party to open, and the program finds
    // a reader there. Without O_NONBLOCK, reading the empty pipe would block the whole test.
    const pipe = openSync(temporary, constants.O_RDWR | constants.O_NONBLOCK);
    onTestFinished(() => closeSync(pipe));
    await program.send(BrokerNames.EVENT_BROKER_BRINDOR_CONFIG_SET_IDENTITY, { instance: 78 });
    const written = Buffer.alloc(4096);
    await until('the save has begun', () => {
        try {
            return readSync(pipe, written);
        } catch {
            return false; // nothing is in it yet
        }
    });
    program.process.kill();
    await program.process.ended;
    expect(String(written)).toContain('"instance": 78');
    // An ordinary file with the first part of the new configuration takes the pipe's place, like
    // the one a kill would leave on a disk.
    rmSync(temporary);
    writeFileSync(temporary, written);

    await program.restart();
    await program.logged('Announcing the Brindor');
    // The log also holds the first start, so the last match is the one that counts. Instance 77
    // shows that the half-written 78 was not taken.
    expect(
        program
            .log()
            .match(/Loaded configuration\. Brindor device \d+/g)
            ?.at(-1),
    ).toMatch(/ 77$/);
    expect(JSON.parse(readFileSync(join(program.documents, 'brindor.json'), 'utf8'))).toEqual(file);
});

it.runIf(canIsolate)("names a configuration file that can't be read, and resets it without losing it", async () => {
    const program = await StartProgram({ devices: [], documents: { 'brindor.json': '{"version":1,,}' } });
    const path = join(program.documents, 'brindor.json');
    const connect = program.main.getByRole('dialog', { name: 'Connect to a BACnet network' });
    await connect.getByText(`Fix ${path}`).waitFor();
    await connect.getByRole('button', { name: 'Reset the file' }).click();
    // The edit comes only after this notice has gone, when the file can be saved again.
    await connect.getByText('Not saved').waitFor({ state: 'detached' });
    await connect.getByLabel('Device instance').fill('12');
    await connect.getByLabel('Device instance').press('Enter');
    await until('the instance is saved', () => readFileSync(path, 'utf8').includes('"instance": 12'));
    const kept = readdirSync(program.documents).filter(name => name.endsWith('.bak'));
    // Exactly one copy is kept, with the broken text unchanged.
    expect(kept.map(name => readFileSync(join(program.documents, name), 'utf8'))).toEqual(['{"version":1,,}']);
});
