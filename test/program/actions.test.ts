/*
 * Tests the program's BACnet actions from the task that the window would push to the frames on the
 * wire. The first test runs the case tables and checks both the results and what was sent; the
 * other two follow a foreign device registration through renewal, deletion, the end of the link
 * and a scan by way of another program. All of them push tasks through asker, which pairs a result
 * with its task by request id.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { describe, expect, it, onTestFinished } from 'vitest';
import type { ActionName, Case } from '../../src/BACnetClient/actions/testing/ActionBench';
import { FaultsOf } from '../../src/BACnetClient/actions/testing/ActionBench';
import { propertyCases } from '../../src/BACnetClient/actions/testing/PropertyCases';
import { serviceCases } from '../../src/BACnetClient/actions/testing/ServiceCases';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { TASK_ACTIONS } from '../../src/Common/TaskActions';
import { tsharkDecode } from '../../src/Platform/BACnetStack/testing/Tshark';
import { canIsolate, StartProgram, until, type Driver } from '.';

const OWN = 71;
const ownPort = { deviceInstance: OWN, objectType: 56, objectInstance: 56, propertyIdentifier: 77 };

/** Actions that need a device of our own. */
const hostedCases: Case[] = [
    ['SendIAm', { deviceInstance: OWN }, 'i-Am', `device, ${OWN}`],
    [
        'SendUnsubscribedUnconfirmedCOVNotification',
        { initiatingDeviceInstance: OWN, monitoredObjectType: 56, monitoredObjectInstance: 56, propertyIdentifier: 77 },
        ...['unconfirmedCOVNotification', `device, ${OWN}`, 'BACNet IP'],
    ],
];

/** What sends nothing by itself, in an order that works; with words, the reason why it is refused. */
const otherCases: Case[] = [
    ['ClearDiscoveryCache', {}],
    ['DiscoverObjects', {}],
    ['SendIAmRouterToNetwork', { broadcast: true }, 'SendIAmRouterToNetwork failed.'],
    ['SendNetworkNumberIs', { networkNumber: 5, networkNumberQuality: 1 }, 'only while the Brindor acts as a router'],
    ['SetBBMD', { deviceInstance: OWN, networkPortInstance: 56 }],
    ['AddBroadcastDistributionTableEntry', { ipAddress: '10.20.0.5', broadcastMask: '255.255.255.0' }],
    ['GetBroadcastDistributionTableEntry', { entryIndex: 0 }],
    ['DeleteBroadcastDistributionTableEntry', { entryIndex: 0, confirmDelete: true }],
    ['ClearBroadcastDistributionTable', { confirmClear: true }],
    ['GetForeignDeviceTableEntry', { entryIndex: 0 }, 'GetFDTEntry failed for entryIndex=0.'],
    ['DeleteForeignDeviceTableEntry', { entryIndex: 0, confirmDelete: true }, 'DeleteFDTEntry failed.'],
    ['ClearForeignDeviceTable', { confirmClear: true }],
    ['SetMaxActiveCOVSubscriptions', { deviceInstance: OWN, maxNumberOfSubscriptions: 5 }],
    ['SetPropertySubscribable', { ...ownPort, subscribable: true }],
    ['SetPropertyByObjectTypeSubscribable', ownPort],
    ['SetObjectTypeSupported', { deviceInstance: OWN, objectType: 2, supported: true }],
    ['UpdateDeviceInstance', { oldDeviceInstance: OWN, newDeviceInstance: OWN + 1 }],
];

/** As BACnet/IP numbers its messages. */
const [REGISTER_FOREIGN_DEVICE, DELETE_FOREIGN_DEVICE] = [5, 8];

/** Answers the function that pushes a task as the main window does, and waits for its result. */
async function asker(program: Driver) {
    await program.main.getByRole('button', { name: 'BACnet/IP' }).waitFor();
    // Listening starts before any task is pushed, so even a result that comes at once is in the
    // list.
    const results = await program.listen(BrokerNames.EVENT_FRONTEND_COMMAND_RESULT);
    let count = 0;
    return async (name: ActionName, parameters: { networkKey: string; [field: string]: unknown }) => {
        // Counted per asker, so two programs in one test can both use case-1: each looks only
        // through its own results.
        const requestId = `case-${++count}`;
        const task = { action: `bacnetClient:${name}`, parameters: { ...parameters, _meta: { requestId } } } as const;
        await program.send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_PUSH, task);
        return until(`${name} has a result`, () => results.find(result => result.requestId === requestId));
    };
}

describe.runIf(canIsolate)('in the running program', () => {
    it('every action has a result, and what it sends reaches the wire with the values that were given', async () => {
        const program = await StartProgram({ instance: OWN, devices: [{ instance: 7 }], settings: { apduTimeout: 2 } });
        const ask = await asker(program);
        const { site } = program;
        const { address } = site.device(7).station;
        const toDevice = { networkKey: `/IP/${address}/0//7` };

        // The order matters twice: firstFrames is matched to this list by index, and these cases
        // run before otherCases, whose last entry moves the hosted device from 71 to 72.
        const sending = [...propertyCases, ...serviceCases, ...hostedCases];
        const firstFrames: number[] = [];
        for (const [name, parameters] of sending) {
            const before = site.heard.length;
            firstFrames.push(before);
            const task = { ...toDevice, ...parameters };
            task.networkKey = task.networkKey.replace('10.0.0.7', address);
            expect(await ask(name, task), name).toMatchObject({ ok: true });
            // A result can come before its frame is heard. Without this wait the next case would
            // note its start too early and the frame would be counted there.
            await until(`${name} is heard`, () => site.heard.length > before);
        }

        for (const [name, parameters, reason] of otherCases) {
            // A case with a reason has to fail with that text somewhere in its answer; one without
            // has to succeed.
            const expected = reason ? { ok: false, reason: expect.stringContaining(reason) } : { ok: true };
            expect(await ask(name, { ...toDevice, ...parameters }), name).toMatchObject(expected);
        }
        // The address and the mask are those that the case for adding an entry gave, so this shows
        // that they arrived as given.
        await program.logged('{"entryIndex":0,"ipAddress":"10.20.0.5","udpPort":47808,"broadcastMask":"255.255.255.0"}');

        // The procedures have tests of their own: here it is enough that somebody answers.
        const tried = new Set([...sending, ...otherCases].map(([name]) => name));
        // Whatever neither table has tried is left over. The name check below stops the test at an
        // action that doesn't begin with Start, Cancel or Provide, so a new one of another kind
        // needs a case in a table.
        const names = Object.values(TASK_ACTIONS).map(action => action.replace('bacnetClient:', '') as ActionName);
        for (const name of names.filter(each => !tried.has(each))) {
            expect(name).toMatch(/^(Start|Cancel|Provide)/);
            expect.soft((await ask(name, toDevice)).reason, name).not.toBe('Unknown action');
        }

        // The program sends on its own too, so a case's frame is one of those that followed its task, or came a moment later.
        const judgements = tsharkDecode(site.heard.map(({ octets }) => ({ networkType: 0, octets })));
        for (const [at, each] of sending.entries()) {
            // If a case began at frame 10 and the next at 14, frames 10 to 18 are looked at: its
            // own four and five more. The last case has no successor and takes all that is left.
            const own = judgements.slice(firstFrames[at], (firstFrames[at + 1] ?? judgements.length) + 5);
            const faults = own.map(judgement => FaultsOf(each, judgement));
            // One frame without faults is enough. If there is none, the faults of the first frame
            // are shown, and a case without any frame fails too, since undefined isn't an empty
            // list.
            expect.soft(faults.find(({ length }) => length === 0) ?? faults[0], each[0]).toEqual([]);
        }
    });

    it('on all adapters a registration is renewed until its entry is deleted or the link ends', async () => {
        const network = { BACnetIP: { enabled: true, adapter: 'unbound' } };
        const program = await StartProgram({ devices: [], settings: { network } });
        const ask = await asker(program);
        const address = program.site.wire!.addressOf(9);
        let registrations = 0;
        let deletions = 0;
        // Plays the other end of the registration: it counts both kinds of message by the frame's
        // second octet, which holds the function in BACnet/IP, and gives every frame the same
        // answer.
        const bbmd = await program.site.wire!.open(address, (frame, from) => {
            if (frame[1] === REGISTER_FOREIGN_DEVICE) registrations++;
            if (frame[1] === DELETE_FOREIGN_DEVICE) deletions++;
            bbmd.send(Buffer.from('810000060000', 'hex'), from);
        });
        onTestFinished(() => bbmd.close());
        const networkKey = `/IP/${address}/0`;
        async function registerAndRenew(): Promise<void> {
            registrations = 0;
            // Renewed after half that time; one that a busy computer has slept through ends.
            await ask('SendRegisterForeignDevice', { networkKey, timeToLive: 6 });
            // The first message is the registration itself, so a count of three means two
            // renewals. With 6 seconds to live they are due about 3 and 6 seconds after it.
            await until('it is renewed', () => registrations > 2);
        }

        await registerAndRenew();
        await ask('SendDeleteForeignDeviceTableEntry', { networkKey, foreignDeviceAddress: program.computer.address });
        await until('the entry is deleted', () => deletions > 0);
        registrations = 0;
        // Longer than the 3 seconds between two renewals, so one that was still planned would be
        // counted.
        await sleep(4000);
        expect([registrations, program.logProblems()]).toEqual([0, []]);

        // Registers afresh, because the deletion ended the first registration and the end of the
        // link needs a live one to act on.
        await registerAndRenew();
        const parameters = { BACnetIP: { enabled: false } };
        await program.send(BrokerNames.EVENT_BROKER_NETWORK_CONNECT, { action: 'bacnetClient:NetworkConnect', parameters });
        await program.logged("has ended because this computer's connection has ended");
        expect(await program.quit()).toBe(0);
    });

    it('one that registers with another as a foreign device finds the devices beside that BBMD', async () => {
        const first = await StartProgram({ instance: OWN, devices: [{ instance: 7 }] });
        // On another UDP port its own broadcasts reach nobody, as on another subnet.
        const network = { BACnetIP: { enabled: true, adapter: 'eth0', udp_port: 47809 } };
        // Started beside the first program, so that both share one played site and can reach each
        // other.
        const second = await StartProgram({ beside: first, instance: 72, settings: { network, discoveryTimeout: 1 } });
        const [askBbmd, askForeign] = await Promise.all([asker(first), asker(second)]);
        const networkKey = `/IP/${first.computer.address}:47808/0`;

        await askForeign('SendRegisterForeignDevice', { networkKey, timeToLive: 600 });
        // The refusal is awaited before SetBBMD. It shows that the first program takes no
        // registrations until then, and that the later success comes from that step.
        await second.logged('RegisterForeignDeviceNak');
        await askBbmd('SetBBMD', { networkKey, deviceInstance: OWN, networkPortInstance: 56 });
        await askForeign('SendRegisterForeignDevice', { networkKey, timeToLive: 600 });
        await second.logged('function=result');
        await askBbmd('GetForeignDeviceTableEntry', { networkKey, entryIndex: 0 });
        // Read from the first program's table: the entry holds the second one's address, its own
        // port 47809 and the 600 seconds it asked for.
        await first.logged(`"ipAddress":"${second.computer.address}","udpPort":47809,"timeToLive":600`);

        await second.main.getByRole('button', { name: 'Scan', exact: true }).click();
        await second.main.keyboard.press('Enter');
        // Both the played device and the first program's own device have to appear, though the
        // second program's broadcasts reach neither directly.
        for (const address of [first.site.device(7).station.address, `${first.computer.address}:47808`]) {
            await second.main.getByRole('treeitem').filter({ hasText: address }).waitFor();
        }
    });
});
