/** In whatever order its destination is changed, a page of the commands window reaches whom its fields name. */
import fc from 'fast-check';
import { beforeEach, describe, expect, it } from 'vitest';
import { effectScope } from 'vue';
import { EncodeConnectionString } from '../../src/Common/NetworkKey';
import { TASK_ACTIONS } from '../../src/Common/TaskActions';
import type { Task } from '../../src/Common/Tasks';
import { FakeBridge } from '../../src/Frontend/bridge/testing';
import {
    ByAnyHub,
    CleanStep,
    GetFieldDefinitionsForCommand,
    GetParameterSectionsForCommand,
    type CommandForm,
} from '../../src/Frontend/Common/Commands';
import { DescribeFieldProblems, IsFieldDisabled } from '../../src/Frontend/Components/Commands/Form/FieldRules';
import { useCommandForm } from '../../src/Frontend/Components/Commands/Form/useCommandForm';
import { BuildPayload } from '../../src/Frontend/Components/Commands/Sending/CommandSending';
import { BuildCommandCatalogContext } from '../../src/Frontend/Layout/Controller/CommandContext';
import { ReachOf } from './FrameReach';
import { StandOn } from './CommandsWindow';

const HUB = EncodeConnectionString('wss://10.0.0.2:4443/');
const SITES = {
    IP: {
        devices: ['/IP/10.0.0.11:47808/0//1200', '/IP/10.0.0.1:47808/5/0A/2101', '/IP/10.0.0.1:47808/2001/0A5C0002BAC0/2201'],
        connections: ['', '10.0.0.', '10.0.0.1:47808', '10.0.0.12:47808', '255.255.255.255:47808'],
    },
    MSTP: { devices: ['/MSTP/11/0//3001', '/MSTP/1/7/0B/3101'], connections: ['', '1', '12', '255'] },
    SC: { devices: [`/SC/${HUB}/0/0A2F14010001/5001`, `/SC/${HUB}/0/0A2F14010002/5002`], connections: [] },
};
/** They ask for nothing but a destination. The first two open on a broadcast, the next can send one, the last stays on its network. */
const PAGES = [
    'SendTimeSynchronization',
    'SendWhoIs',
    'SendInitializeRoutingTableQuery',
    'SendGetAlarmSummary',
    'SendWhatIsNetworkNumber',
];

type Network = keyof typeof SITES;
type Change = readonly [key: string, value: unknown];

/**
 * One step of a walk: a field and its new value, or `page` and the page to go to. `oneof` picks
 * the key first, so a switch with two values is changed as often as a network with five.
 */
function changesOn(network: Network): fc.Arbitrary<Change> {
    const { devices, connections } = SITES[network];
    // The connection is left out where a site lists none, as on SC, because `constantFrom` needs
    // at least one value.
    const changes: Record<string, readonly unknown[]> = {
        page: PAGES,
        destinationDevice: ['', ...devices],
        broadcast: [true, false],
        destinationNetworkBroadcast: [true, false],
        destinationNetwork: ['', '0', '5', '2001', '65535'],
        // All nodes of a hub have six octets.
        destinationAddress: ['', '0A2F14010003', ...(network === 'SC' ? [] : ['0B'])],
        ...(connections.length > 0 && { connectionString: connections }),
    };
    return fc.oneof(...Object.entries(changes).map(([key, values]) => fc.tuple(fc.constant(key), fc.constantFrom(...values))));
}

/** As `ReachOf` tells it. */
function namedBy({ broadcast, ...form }: CommandForm, network: Network): string {
    const [connection, to, address] = ['connectionString', 'destinationNetwork', 'destinationAddress'].map(key =>
        String(form[key]),
    );
    const isForAll = Number(to) === 65535;
    const isRouted = Number(to) > 0 && !isForAll;
    // On SC a single node is named only on the local network. For a routed destination or all
    // networks the connection stands in, which the next line reads as everyone.
    const node = network === 'SC' && !isRouted && !isForAll ? address : connection;
    const isEveryone = broadcast || /^255/.test(node!) || (network === 'SC' && node === connection);
    return [isEveryone ? 'everyone' : node, isForAll && to, isRouted && `${to} / ${address}`].filter(Boolean).join(' ');
}

// `void` drops the result, since vitest would take a returned function for a cleanup and call it.
beforeEach(() => void FakeBridge());

describe.each(['IP', 'MSTP', 'SC'] as const)('on %s', network => {
    const node = fc.constantFrom('', ...SITES[network].devices);

    it('a page reaches whom its fields name, and so does a test step that is made of it', () => {
        let sent = 0;
        function walk(opened: string, changes: readonly Change[]): void {
            // This is done for each walk, because fast-check runs them all within one test and
            // `beforeEach` runs just once for it.
            StandOn(network, SITES[network].devices);
            const scope = effectScope();
            const context = BuildCommandCatalogContext(opened);
            const { selectedCommand, parameterState, SelectCommand, SetField } = scope.run(() =>
                useCommandForm(() => ({ context })),
            )!;
            const state = () => ({ page: selectedCommand.value, form: parameterState.value });
            function change([key, value]: Change): void {
                // The fields are looked up at each change, as an earlier one may have gone to
                // another page. A field that the page lacks, or that is disabled at the moment, is
                // left alone, as a user couldn't change it either.
                const field = GetFieldDefinitionsForCommand(selectedCommand.value.name).find(each => each.key === key);
                if (key === 'page') SelectCommand(String(value));
                else if (field && !IsFieldDisabled(field, state())) SetField(key, value);
            }
            changes.forEach(change);
            scope.stop();
            const { page, form } = state();
            const { canSend, eventNameConstant, parameters } = BuildPayload(page.name, form);
            // A form that can't be sent, such as one with the unfinished `10.0.0.`, has no frame
            // to compare. Such walks end here and don't count as sent.
            if (!canSend || DescribeFieldProblems(GetParameterSectionsForCommand(page.name), state())) return;
            sent++;
            const reached = ReachOf({ action: TASK_ACTIONS[eventNameConstant!], parameters } as Task, network);
            expect(reached).toBe(namedBy(form, network));
            const step = CleanStep({ commandName: page.name, title: '', action: '', payload: {}, formParameters: form });
            // The step is compared with what `ByAnyHub` makes of the sent key, not with that key
            // itself.
            const networkKey = ByAnyHub(parameters.networkKey);
            expect(BuildPayload(page.name, step.formParameters!).parameters).toHaveProperty('networkKey', networkKey);
            // Each switch, used twice, leaves all as it was. Broadcast, switched on, takes the place of an address that is everybody's.
            for (const key of ['destinationNetworkBroadcast', ...(form.broadcast ? ['broadcast'] : [])]) {
                // Broadcast is tried only where it is on, and so goes off and on again. The other
                // switch is turned from whichever state it has.
                const isOn = form[key];
                for (const value of [!isOn, isOn]) change([key, value]);
                expect(BuildPayload(page.name, form).parameters, key).toHaveProperty('networkKey', parameters.networkKey);
            }
        }
        // Switched off, the broadcast brings a device back, and must itself come back after that.
        const device: Change = ['destinationDevice', SITES[network].devices[0]];
        const replaced: Change[] = [device, ['page', PAGES[2]], ['destinationDevice', ''], ['broadcast', true]];
        // The example starts without a device, and `size` lets random walks grow to the full
        // twelve changes.
        fc.assert(fc.property(node, fc.array(changesOn(network), { maxLength: 12, size: 'max' }), walk), {
            numRuns: 300,
            examples: [['', replaced]],
        });
        // Walks that return early prove nothing, so enough of the 300 must have got as far as a
        // frame.
        expect(sent).toBeGreaterThan(100);
    });
});
