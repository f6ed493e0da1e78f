/*
 * Fills in the command pages one after another, sends each, and has tshark decode what the
 * simulated site heard. Two passes go over COMMAND_CASES in the same order: the first works the
 * pages and notes in firstFrames where the frames of each may begin, the second looks for the
 * expected text in that stretch and compares the route. The passes are joined by position alone,
 * so a page that is skipped in the first would shift all that follow.
 */
import { expect, it } from 'vitest';
import {
    BACNET_COMMAND_DEFINITIONS,
    BuildDefaultParametersForCommand,
    GetFieldDefinitionsForCommand,
    MatchesVisibleWhen,
} from '../../src/Frontend/Common/Commands';
import { tsharkDecode, type Judgement } from '../../src/Platform/BACnetStack/testing/Tshark';
import { canIsolate, StartProgram, until } from '.';
import { objectId, SmallBuilding, type ObjectDescription } from '../site';
import { COMMAND_CASES, type CommandCase } from './CommandCases';
import { OpenCommands } from './CommandsWindow';

const [LOCAL, ROUTED] = [1001, 2101];
const BROADCAST = '10.47.255.255:47808';

/**
 * In a BACnet date, 255 in a field means that the field is unspecified and matches any value.
 */
const anyDate = { year: 255, month: 255, day: 255, weekday: 255 };
const noException = { period: { calendarEntry: { date: anyDate } }, listOfTimeValues: [], eventPriority: 16 };
const nowhere = { objectIdentifier: objectId('analog-input 4194303'), propertyIdentifier: 85 };
/** Where something is set, a page that replaces it asks first. */
const UNSET: ObjectDescription[] = [
    {
        id: 'schedule 1',
        properties: {
            'weekly-schedule': Array(7).fill({ daySchedule: [] }),
            'exception-schedule': [noException, noException],
            'effective-period': { startDate: anyDate, endDate: anyDate },
        },
    },
    { id: 'calendar 1', properties: { 'date-list': [] } },
    { id: 'event-enrollment 4', properties: { 'event-parameters': { none: null }, 'fault-parameters': { none: null } } },
    { id: 'network-port 1', properties: { 'fd-bbmd-address': { host: { none: null }, port: 0 } } },
    { id: 'trend-log 1', properties: { 'log-device-object-property': nowhere } },
];
/**
 * Only the routed device gets the unset objects, as it is the one chosen for cases that name no
 * destination.
 */
const devices = SmallBuilding().map(device =>
    device.instance === ROUTED ? { ...device, objects: [...(device.objects ?? []), ...UNSET] } : device,
);

const titleOf = (name: string) => BACNET_COMMAND_DEFINITIONS.find(page => page.name === name)!.title;

/**
 * Gives the label of the first field that is required, still null in the default form, and visible
 * with those defaults. It is undefined where nothing is left to fill, and the caller then looks
 * for '', which any text contains.
 */
function firstFieldToFill(name: string): string | undefined {
    const form = BuildDefaultParametersForCommand(name);
    return GetFieldDefinitionsForCommand(name).find(
        ({ key, required, visibleWhen }) => required && form[key] === null && MatchesVisibleWhen(visibleWhen, form),
    )?.label;
}

/**
 * Looks for each piece after the end of the one before, ignoring case. For the text 'abc: 12' and
 * 'ABC | 12', the first is found at 0 and moves at to 3, the second is found at 5. '12 | abc'
 * fails, because nothing follows the 12.
 */
function showsInOrder({ lines }: Judgement, shows: string): boolean {
    const text = lines.join('\n').toLowerCase();
    let at = 0;
    return shows
        .toLowerCase()
        .split(' | ')
        .every(piece => (at = text.indexOf(piece, at)) >= 0 && (at += piece.length));
}

it.runIf(canIsolate)(
    'puts what is typed on every page on the wire, to the destination that the page names',
    { timeout: 600_000 },
    async () => {
        const program = await StartProgram({ devices, instance: 4001, settings: { showNotificationWindowOnError: false } });
        const { site } = program;
        const { page, open, type, chooseDevice, send } = await OpenCommands(program);
        const reason = async () => (await page.locator('[data-send-reason]').allInnerTexts()).join();

        await open('Get Alarm Summary');
        expect(await reason()).toBe('Complete required fields: Connection String');
        await open('I-Am-Router-To-Network');
        expect(await reason()).toContain('announces only networks that it routes to');
        await open('Network-Number-Is');
        await type({ networkNumber: '310' });
        await send();
        await page.locator('[data-status=notTaken]').getByText('only while the Brindor acts as a router').waitFor();
        await open('BACnet/SC Certificates');
        await page.getByText('Target Network Port').first().waitFor();
        // The two pages left over are those checked by hand above. A new command without a case or
        // a page component of its own makes this list longer and fails here.
        const others = BACNET_COMMAND_DEFINITIONS.filter(
            ({ name, customPageComponent }) => !(name in COMMAND_CASES) && !customPageComponent,
        );
        expect(others.map(({ name }) => name)).toEqual(['SendIAmRouterToNetwork', 'SendNetworkNumberIs']);

        /** The program sends on its own too, so a page's frame is one of those that followed, or came a moment later. */
        const firstFrames: number[] = [];
        site.forget();
        for (const [name, { to, type: typed }] of Object.entries(COMMAND_CASES)) {
            await open(titleOf(name));
            // No destination means the routed device and 'local' the other one. The two broadcast
            // destinations take no device.
            if (!to || to === 'local') await chooseDevice(to ? LOCAL : ROUTED);
            expect.soft(await reason(), name).toContain(firstFieldToFill(name) ?? '');
            await type(typed);
            if (name === 'SendReadProperty') await page.getByRole('button', { name: 'Add to list' }).click();
            expect(await reason(), name).toBe('');
            // Taken before the send, so that a frame which arrives while the card is still pending
            // is counted.
            const before = site.heard.length;
            firstFrames.push(before);
            await send();
            const card = page.locator('[data-status]:not([data-status=pending])');
            await card.waitFor();
            if ((await card.getAttribute('data-status')) === 'sent')
                await until(`${name} reaches the site`, () => site.heard.length > before);
            expect.soft(await page.innerText(), name).not.toMatch(/Missing Localization|undefined|Not sent|Failed/);
        }

        // All frames are decoded in one go, and judgements are matched to them by index, so
        // neither list may be filtered before they are joined.
        const judgements = tsharkDecode(site.heard.map(({ octets }) => ({ networkType: 0, octets })));
        const frames = judgements.map((judgement, index) => ({ ...site.heard[index]!, ...judgement }));
        const { station, behind } = site.device(ROUTED);
        // What a frame must carry for each destination: the address it is sent to, then the
        // network and the station behind a router. A routed request goes to the router's address
        // and names the device in the other two.
        const routes: Record<NonNullable<CommandCase['to']> | 'routed', unknown[]> = {
            routed: [station.address, String(behind!.network), String(behind!.address[0])],
            local: [site.device(LOCAL).address, undefined, undefined],
            broadcast: [BROADCAST, undefined, undefined],
            everyone: [BROADCAST, '65535', undefined],
        };
        for (const [at, [name, { to = 'routed', shows }]] of Object.entries(COMMAND_CASES).entries()) {
            // With firstFrames [0, 4, 9], the second command gets start 4 and end 9, and its own
            // frames are 4 to 13, the five extra ones allowing for a late arrival. The last
            // command has no successor, so its end is the number of frames.
            const [start, end = frames.length] = firstFrames.slice(at);
            const own = frames.slice(start, end + 5);
            const frame = own.find(each => showsInOrder(each, shows));
            expect
                .soft(
                    frame,
                    `${name} shows ${shows} in: ${own.map(({ lines }) => lines.filter(line => !/^[.01]{4} |Tag/.test(line)).join('; ')).join('\n')}`,
                )
                .toBeDefined();
            // A soft expectation records the failure and goes on, so the missing frame must be
            // passed over here.
            if (!frame) continue;
            // Only a frame with a hop count is routed; a network-layer message names networks in its body too.
            const isRouted = 'bacnet.hopc' in frame.fields;
            const route = [
                frame.to,
                isRouted ? frame.fields['bacnet.dnet']?.[0] : undefined,
                frame.fields['bacnet.dadr_mstp']?.[0],
            ];
            expect.soft([route, frame.complaints], name).toEqual([routes[to], []]);
        }
        expect(program.consoleProblems).toEqual([]);
    },
);
