/*
 * Drives the virtual-device page and its editors against a fake bridge, and checks what they send
 * and what they show. A page test runs in a loop: `show` mounts the page and presses its buttons,
 * `asked` reads the requests that went over the bridge, and `answer` plays the client by applying
 * a state whose last result carries the id of the latest request. The store and the bridge are
 * made anew before each test, so a test that needs other devices applies its own state before it
 * mounts. Other tests mount a single editor component and look at its attributes, props and
 * events.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { BrindorRequestResult, BrindorState, VirtualDeviceRequest } from '../../../Common/Records/BrindorState';
import type { Structure } from '../../../Common/Records/ObjectStructures';
import type { ObjectTypeDescription } from '../../../Common/Records/ObjectTypes';
import { EventNames } from '../../bridge';
import { FakeBridge } from '../../bridge/testing';
import { NetworkSession, useBrindorStore } from '../../stores/Brindor';
import StackObjectEditor from './StackObjectEditor.vue';
import VirtualDevices from './VirtualDevices.vue';
import VirtualObjectProperties from './VirtualObjectProperties.vue';

// The page hangs on the body and the helpers search the whole document, so a page left over from
// one test would answer the queries of the next.
enableAutoUnmount(afterEach);

/**
 * The buttons of the page carry this name, as in "Edit Room". Tests vary the device by spreading
 * it, so it must not be changed in place.
 */
const device = { id: 'a', instance: 7, name: 'Room', status: 'running', serviceEvents: [], clockOffsetMs: 0, objects: [] };
let host: ReturnType<typeof FakeBridge>;

/**
 * A change replaces whole top-level fields and isn't merged into them: a test that passes
 * `simulation` loses the network numbers and Room unless it gives them again. The cast is needed
 * because only some fields of a state are filled.
 */
const state = (change: object = {}) =>
    ({
        brindor: { instance: 1, name: '' },
        activeTransport: 'BACnetIP',
        simulation: { networkNumber: 5, networkInStack: 5, devices: [device] },
        templates: [{ key: 'empty', label: 'Empty device', description: 'Nothing yet.' }],
        ...change,
    }) as unknown as BrindorState;

/**
 * The bridge is read at the call, so the list holds what the current test has sent up to then; an
 * empty list proves that nothing was asked.
 */
const asked = (action: string) =>
    host
        .sent(EventNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE)
        .filter((request): request is VirtualDeviceRequest => request.action === action);

/**
 * The answer counts as a success unless `result` says otherwise. The state around it is the
 * default one, so devices that a test had applied give way to the running Room; a test that needs
 * its own devices afterwards has to build the answer itself.
 */
async function answer(action: string, result: Partial<BrindorRequestResult>): Promise<void> {
    // Without a request of that action this throws, so answering also proves that the page has
    // asked.
    const { requestId } = asked(action).at(-1)!;
    useBrindorStore().applyState(state({ lastResult: { requestId, ok: true, ...result } }));
    await flushPromises();
}

/**
 * Attached to the body because dialogs are looked up in the whole document and only connected
 * elements can take the focus.
 */
function show() {
    mount(VirtualDevices, { attachTo: document.body });
    // An aria-label goes before the text of a button, and of several buttons with one name the
    // last in the document is taken.
    const find = (name: string) =>
        [...document.querySelectorAll<HTMLElement>('button')].findLast(
            button => (button.getAttribute('aria-label') ?? button.textContent?.trim()) === name,
        );
    return {
        find,
        // A missing button fails with its name here instead of with a null error later. The flush
        // lets the page render and send before the test looks.
        async press(name: string) {
            const button = find(name);
            if (!button) throw new Error(`No button "${name}"`);
            button.click();
            await flushPromises();
        },
        dialog: () => document.querySelector('[role=dialog]'),
        // Setting the value from a script fires no event, so the input event has to be sent for
        // the form to notice. `within` is for fields outside a dialog, such as the number of the
        // network.
        async type(selector: string, text: string, within = '[role=dialog]') {
            const field = document.querySelector<HTMLInputElement>(`${within} ${selector}`)!;
            field.value = text;
            field.dispatchEvent(new Event('input'));
            await flushPromises();
        },
    };
}

// The order matters: the store is looked up in the active Pinia, so that has to be set before the
// first state is applied. Vitest runs the returned function after the test.
beforeEach(() => {
    host = FakeBridge();
    setActivePinia(createPinia());
    useBrindorStore().applyState(state());
    return () => vi.restoreAllMocks();
});

/**
 * Without arguments nobody has answered, which means that the instance is free. The 7 stays even
 * where a test has typed 1234.
 */
const check = (...answeredBy: string[]) => ({ instanceCheck: { instance: 7, sent: true, answeredBy } });

// The answer comes when the form that asked is gone and another one is open. It must neither send
// the add nor close the form of Room.
it('adds no device whose form was closed while its instance was checked', async () => {
    const page = show();
    await page.press('Add a virtual device');
    await page.press('Add device');
    await page.press('Cancel');
    await page.press('Edit Room');
    await answer('checkInstance', check());
    expect([asked('add'), page.dialog()?.textContent]).toEqual([[], expect.stringContaining('Edit Room')]);
});

// Two forms follow each other here, so the hold has to belong to the form that asked: the answer
// to the cancelled one arrives while Room is being edited. A refused update has to release its
// form too, or the name could not be corrected.
it('holds a form from the check of its instance until it is answered, and no other one', async () => {
    const page = show();
    // The form is held when it or an element around it is inert. Without an open form the chain
    // gives undefined, which the loose comparison counts as not held.
    const isHeld = () => document.querySelector('[role=dialog] form')?.closest('[inert]') != null;
    await page.press('Add a virtual device');
    await page.press('Add device');
    expect(isHeld()).toBe(true);
    await page.press('Cancel');
    await page.press('Edit Room');
    expect(isHeld()).toBe(false);
    await answer('checkInstance', check());
    await page.press('Save');
    await answer('update', { ok: false, error: 'That name is taken.' });
    expect(isHeld()).toBe(false);
});

// A start checks the instance first and goes out once the answer is there. Its failure has to be
// told on the page, since the form that is open by then has nothing to do with it.
it('leaves a form alone that was opened during the check of a start', async () => {
    const stopped = { ...device, status: 'stopped' };
    useBrindorStore().applyState(state({ simulation: { networkNumber: 5, networkInStack: 5, devices: [stopped] } }));
    const page = show();
    await page.press('Start Room');
    await page.press('Edit Room');
    await answer('checkInstance', check());
    // The null says that a dialog is open and nothing in it is inert; without a dialog it would be
    // undefined, and the test would fail.
    expect([asked('start'), page.dialog()?.querySelector('[inert]')]).toMatchObject([[{ id: 'a' }], null]);
    await answer('start', { ok: false, error: 'It could not start.' });
    expect(page.dialog()?.textContent).not.toContain('It could not start.');
    expect(document.body.textContent).toContain('It could not start.');
});

it('asks about an instance that another device has, goes back to what was typed, and sends what was checked', async () => {
    const page = show();
    await page.press('Add a virtual device');
    await page.type('input[inputmode=decimal]', ' 1234 ');
    await page.press('Add device');
    // The parts after the address are network, MAC and instance. Network 0 with an empty MAC is
    // told by the address alone, while 5 and 0A are spelled out in the sentence below.
    await answer('checkInstance', check('/IP/10.0.0.5:47808/0//1234', '/IP/10.0.0.6:47808/5/0A/1234'));
    expect(page.dialog()?.textContent).toContain(
        'A device at 10.0.0.5:47808; 10.0.0.6:47808, network 5, MAC 0A answered a Who-Is for instance 1234.',
    );
    expect(page.dialog()?.textContent).toContain('the virtual device then stays silent here');
    const typed = () => document.querySelector<HTMLInputElement>('[role=dialog] input[inputmode=decimal]')?.value;
    // This Cancel belongs to the question, not to the form: the form comes back with the text as
    // it was typed, blanks included.
    await page.press('Cancel');
    expect(typed()).toBe(' 1234 ');
    await page.press('Add device');
    await answer('checkInstance', check('/IP/10.0.0.5:47808/0//1234'));
    // An answer holds for the network on which it was asked. When the session changes from 1 to 2
    // the question goes away, so the instance has to be checked again before anything can be
    // added.
    NetworkSession.value = 1;
    await flushPromises();
    NetworkSession.value = 2;
    await flushPromises();
    expect([typed(), page.find('Add anyway')], 'on another network').toEqual([' 1234 ', undefined]);
    await page.press('Add device');
    await answer('checkInstance', check('/IP/10.0.0.5:47808/0//1234'));
    await page.press('Add anyway');
    // The blanks around 1234 are sent as well: the page hands on the typed text and doesn't tidy
    // it. There is one add only, from the last round.
    expect(asked('add')).toMatchObject([{ instance: ' 1234 ', template: 'empty' }]);
    // A warning comes with a success: the device exists, so the form closes, the warning moves to
    // the page and the objects of the new device are unfolded.
    await answer('add', { deviceId: 'a', warning: 'It could not start.' });
    expect([page.dialog(), document.body.textContent]).toEqual([null, expect.stringContaining('It could not start.')]);
    expect(page.find('Hide the objects of Room')).toBeDefined();
});

// An edit that keeps the instance needs no check, so the update goes out at once. A refusal stays
// in the open form, whether it answers an update or an add.
it('tells a refusal in the open form, and changes the password only when asked to', async () => {
    const page = show();
    await page.press('Edit Room');
    await page.press('Save');
    expect(asked('checkInstance')).toEqual([]);
    // The exact comparison is what covers the password: a request that carried one would have a
    // field too many. The instance goes out as text.
    expect(asked('update')).toEqual([{ action: 'update', id: 'a', name: 'Room', instance: '7', requestId: expect.any(String) }]);
    await answer('update', { ok: false, error: 'That name is taken.' });
    expect(page.dialog()?.textContent).toContain('That name is taken.');

    await page.press('Cancel');
    await page.press('Add a virtual device');
    await page.press('Add device');
    await answer('checkInstance', check());
    await answer('add', { ok: false, error: 'That name is taken.' });
    expect(page.dialog()?.textContent).toContain('That name is taken.');
    // The old refusal has to go as soon as the next attempt begins, before its answer is there.
    await page.press('Add device');
    expect(page.dialog()?.textContent).not.toContain('That name is taken.');
});

// For this instance the check is left out and the add goes straight to the client. Without a check
// there is no question, and so no "Add anyway" either.
it("offers no way around the Brindor's own instance", async () => {
    useBrindorStore().applyState(state({ hostedDevices: [{ instance: 1, role: 'brindor' }] }));
    const page = show();
    await page.press('Add a virtual device');
    await page.type('input[inputmode=decimal]', '1');
    await page.press('Add device');
    expect([asked('checkInstance'), asked('add')]).toMatchObject([[], [{ instance: '1' }]]);
});

// The device isn't running, yet it is enabled, so the new instance 8 has to be checked before the
// update is sent.
it('checks another instance for a device that its old one keeps off the network', async () => {
    const waiting = { ...device, enabled: true, status: 'restart-required' };
    useBrindorStore().applyState(state({ simulation: { networkNumber: 5, networkInStack: 5, devices: [waiting] } }));
    const page = show();
    await page.press('Edit Room');
    await page.type('input[inputmode=decimal]', '8');
    await page.press('Save');
    expect([asked('checkInstance'), asked('update')]).toMatchObject([[{ instance: '8' }], []]);
});

// With no devices both numbers are null, and the field has to work all the same. It stands on the
// page and not in a dialog, hence the search in the body.
it('takes the number of the virtual network before the first device puts one there', async () => {
    useBrindorStore().applyState(state({ simulation: { networkNumber: null, networkInStack: null, devices: [] } }));
    const page = show();
    await page.type('input[inputmode=decimal]', '2001', 'body');
    await page.press('Save');
    expect(asked('setNetworkNumber')).toMatchObject([{ networkNumber: '2001' }]);
});

it('shows the requests of peers as raw JSON too when the client has told them before', async () => {
    // The second state leaves the field out altogether, which is different from an empty list: it
    // says nothing new about the requests, so those told before have to stay.
    const { serviceEvents: _told, ...again } = device;
    const heard = {
        ...device,
        serviceEvents: [{ time: '', service: 'ReinitializeDevice', detail: 'coldstart', accepted: true }],
    };
    // Both states are applied in this order before the page is mounted, so the raw view can only
    // know the request from what the store has kept.
    for (const each of [heard, again]) useBrindorStore().applyState(state({ simulation: { devices: [each] } }));
    await show().press('View raw');
    expect(document.querySelector('pre')?.textContent).toContain('ReinitializeDevice');
});

// All three properties are present on the object, and two switches are expected: the one for
// `priority-array` must be missing.
it('offers no switch that would do nothing: peers never write a Priority_Array', () => {
    const spec = (name: string) => ({ name, label: name, kind: 'string' as const, array: false });
    const optional = ['priority-array', 'relinquish-default'];
    const description = { objectType: 'analog-value', required: [spec('units')], optional: optional.map(spec), brindor: [] };
    const tables = { enumerations: {}, bitStrings: {} };
    const values = { units: '', 'priority-array': '', 'relinquish-default': '' };
    const props = { description: description as unknown as ObjectTypeDescription, tables, values, optional, writable: [] };
    const switches = mount(VirtualObjectProperties, { props }).findAll('[role=switch]');
    expect(switches.map(each => each.attributes('aria-label'))).toEqual(['units writable', 'relinquish-default writable']);
});

// `cov-increment` is offered for both types. `high-limit` is offered for an accumulator but not
// for an analog value, so the type of the object decides and not the name of the property alone.
it.each([
    ['analog-value', ['cov-increment']],
    ['accumulator', ['cov-increment', 'high-limit']],
])('offers no property that the section on alarms decides: %s', (objectType, offered) => {
    const optional = ['cov-increment', 'high-limit'].map(name => ({ name, label: name, kind: 'real' as const, array: false }));
    const description = { objectType, required: [], optional, brindor: [] } as unknown as ObjectTypeDescription;
    const props = { description, tables: { enumerations: {}, bitStrings: {} }, values: {}, optional: [], writable: [] };
    // Read from the props of the select, so the test doesn't depend on how the list is drawn or
    // opened.
    const options = mount(VirtualObjectProperties, { props }).getComponent({ name: 'KitSelect' }).props('options') as {
        value: string;
    }[];
    expect(options.map(({ value }) => value)).toEqual(offered);
});

// A stored slip that the user hasn't touched must not block the form, while a new one must. Once
// the day is typed, the weekday follows the date.
it('leaves a date alone that was wrong before, and takes no wrong one', async () => {
    // 1 January 2020 was a Wednesday, so weekday 1, a Monday, is wrong from the start.
    const date = { year: 2020, month: 1, day: 1, weekday: 1 };
    const object = {
        ...{ objectType: 'date-value', objectTypeValue: 42, objectInstance: 42, name: 'Opening', description: '' },
        ...{
            properties: { 'present-value': date },
            writableProperties: [],
            followSources: [],
            simulation: null,
            structure: null,
        },
    };
    const spec = { name: 'present-value', label: 'Present_Value', kind: 'date', array: false };
    const type = { objectType: 'date-value', objectTypeValue: 42, required: [spec], optional: [], brindor: [] };
    const objectTypes = { types: { 'date-value': type }, tables: { enumerations: {}, bitStrings: {} }, algorithms: [] };
    const simulation = { devices: [{ ...device, objects: [object] }] };
    useBrindorStore().applyState(state({ simulation }));
    const page = show();
    await page.press('Show the objects of Room');
    await page.press('Edit Opening');
    const { requestId } = asked('describeObjectTypes')[0]!;
    // Not sent through `answer`, whose default state has a Room without objects and would take
    // away the one being edited.
    useBrindorStore().applyState(state({ simulation, lastResult: { requestId, ok: true, objectTypes } }));
    await flushPromises();

    const problem = () => page.dialog()?.querySelector('footer .k-problem')?.textContent;
    expect(problem()).toBeUndefined();
    // 35 lies beyond the days 1 to 31 and beyond the special values 32 to 34.
    await page.type('input[aria-label$=Day]', '35');
    expect(problem()).toBe('Correct the values that are marked.');
    await page.type('input[aria-label$=Day]', '2');
    await page.press('Save');
    // 2 January 2020 was a Thursday: the weekday moves from 1 to 4, and the typed day goes out as
    // a number.
    const thursday = { 'present-value': { ...date, day: 2, weekday: 4 } };
    expect(asked('updateObject')).toMatchObject([{ properties: thursday }]);
});

// A reference without a `deviceId` means an object of the same device. So V1 follows the Sensor of
// Room, V3 to V5 follow it from Plant, V2 follows nothing, and V6 means an object of Plant itself.
it('names the objects that a deletion leaves without the one that they follow', async () => {
    const plain = { properties: {}, writableProperties: [], followSources: [], simulation: null, effectiveValue: 1 };
    const follower = (objectInstance: number, parameters: object) => ({
        ...{ ...plain, objectType: 'analog-value', objectInstance, name: `V${objectInstance}` },
        simulation: { algorithm: 'control', parameters: { gain: 2, ...parameters } },
    });
    const sensor = { objectType: 'analog-input', objectInstance: 1 };
    const own = [{ ...plain, ...sensor, name: 'Sensor' }, follower(1, { input: sensor }), follower(2, { input: null })];
    const others = [3, 4, 5].map(instance => follower(instance, { setpoint: { ...sensor, deviceId: 'a' } }));
    const devices = [
        { ...device, objects: own },
        { ...device, id: 'b', instance: 8, name: 'Plant', objects: [...others, follower(6, { input: sensor })] },
    ];
    useBrindorStore().applyState(state({ simulation: { networkNumber: 5, networkInStack: 5, devices } }));
    const page = show();
    await page.press('Delete Room');
    // V1 isn't named because it is deleted together with Room; only followers that stay behind are
    // left standing still.
    const left =
        'Analog Value 3 (V3) of Plant, Analog Value 4 (V4) of Plant, Analog Value 5 (V5) of Plant follow it and stand still';
    expect(page.dialog()?.textContent).toContain(left);
    await page.press('Cancel');
    await page.press('Show the objects of Room');
    await page.press('Remove Sensor');
    // Removing the Sensor alone leaves four followers, V1 and V3 to V5. Three are named and the
    // last is counted.
    expect(page.dialog()?.textContent).toMatch(/Room\? Analog Value 1 \(V1\), .* and 1 more follow it/);
});

it('names what a deletion takes along, and leaves the focus on the page', async () => {
    const page = show();
    // A click from a script doesn't move the focus as a real one may, so the button gets it by
    // hand.
    page.find('Delete Room')!.focus();
    await page.press('Delete Room');
    expect(page.dialog()?.textContent).toContain('Room (7) and its 0 objects will be removed from network 5.');
    await page.press('Delete device');
    expect(asked('remove')).toMatchObject([{ id: 'a' }]);
    const lastResult = { requestId: asked('remove')[0]!.requestId, ok: true } as BrindorRequestResult;
    // Built by hand because `answer` would bring Room back. With the device its Delete button is
    // gone, so the focus needs another place and goes to the button that adds a device.
    useBrindorStore().applyState({ ...state({ lastResult }), simulation: { ...state().simulation, devices: [] } });
    await flushPromises();
    expect(document.activeElement).toBe(page.find('Add a virtual device'));
});

// Without `enable` in the saved structure an event log shows as off and an audit log as on. The
// first click writes the opposite of what was shown and keeps the buffer size.
it.each([
    ['event-log', 'false'],
    ['audit-log', 'true'],
] as const)('shows whether an %s logs that was saved without a word on it, and switches it', async (objectType, isOn) => {
    const editor = mount(StackObjectEditor, {
        props: { objectType, modelValue: { bufferSize: 100 }, objects: [], brindorInstance: 1 },
    });
    const toggle = editor.get('[role=switch]');
    expect(toggle.attributes('aria-checked')).toBe(isOn);
    await toggle.trigger('click');
    expect(editor.emitted('update:modelValue')).toEqual([[{ bufferSize: 100, enable: isOn === 'false' }]]);
});

// The component gets its value back through `setProps`, as from a parent with v-model. That round
// trip after a letter must not rewrite the text under the cursor.
it("counts each letter of a Group member's properties as a change, and leaves the text as it is typed until it is done", async () => {
    const modelValue = { members: [{ objectType: 2, objectInstance: 1, properties: [{ propertyIdentifier: 85 }] }] };
    const editor = mount(StackObjectEditor, {
        props: {
            ...{ objectType: 'group', modelValue, objects: [], brindorInstance: 1 },
            'onUpdate:modelValue': (structure: Structure): void => void editor.setProps({ modelValue: structure }),
        },
    });
    const field = editor.get<HTMLInputElement>('input[placeholder="85, 87[16]"]');
    // Already two properties, 85 and 87 with index 16, although the blanks are odd and a comma
    // hangs at the end. Only leaving the field puts the text in order.
    field.element.value = '85,87 [16],';
    await field.trigger('input');
    expect([field.element.value, editor.props('modelValue')]).toMatchObject([
        '85,87 [16],',
        { members: [{ properties: [{ propertyIdentifier: 85 }, { propertyIdentifier: 87, arrayIndex: 16 }] }] },
    ]);
    await field.trigger('blur');
    expect(field.element.value).toBe('85, 87[16]');
});

// A refused text stays in its field so that it can be corrected, while the schedule keeps its last
// clear value.
it('takes the times of a schedule as they are typed, and hands on none that is unclear', async () => {
    const at = (hour: number) => ({ time: { hour, minute: 0, second: 0, hundredthSecond: 0 }, value: 21 });
    const weekly = [[at(18)], [], [], [], [], [], []];
    const modelValue = {
        ...{ valueType: 'real', default: 16, priorityForWriting: 16, weekly, exceptions: [], references: [] },
        effectivePeriod: { start: null, end: null },
    } as unknown as Structure;
    const editor = mount(StackObjectEditor, {
        props: {
            ...{ objectType: 'schedule', modelValue, objects: [], brindorInstance: 1 },
            'onUpdate:modelValue': (structure: Structure): void => void editor.setProps({ modelValue: structure }),
        },
    });
    const [time, start] = ['HH:MM:SS', 'YYYY-MM-DD'].map(form => editor.get<HTMLInputElement>(`input[placeholder="${form}"]`));
    // Types the texts one after another and tells what the field shows once it is left. The
    // validity is read before the blur, since leaving the field may rewrite the text.
    async function typed(field = time!, ...texts: string[]) {
        for (const text of texts) await field.setValue(text);
        const isTaken = field.element.checkValidity();
        await field.trigger('blur');
        return [field.element.value, isTaken];
    }
    // "6:00" is clear by itself but only a stage on the way to "6:00 PM". The schedule has to say
    // 18:00 still, or the passing text would have moved the entry by twelve hours.
    expect(await typed(time, '6:00', '6:00 PM')).toEqual(['6:00 PM', false]);
    expect(editor.text()).toContain('Time must be HH:MM');
    expect(editor.props('modelValue')).toEqual(modelValue);
    expect(await typed(time, '6:00')).toEqual(['06:00:00', true]);
    // Could be 7 January or 1 July, so it is refused; 2026-1-7 has one reading and is only padded.
    expect(await typed(start, '07/01/2026')).toEqual(['07/01/2026', false]);
    expect(await typed(start, '2026-1-7')).toEqual(['2026-01-07', true]);
    expect(editor.props('modelValue')).toMatchObject({
        weekly: { 0: [at(6)] },
        effectivePeriod: { start: { year: 2026, month: 1, day: 7 } },
    });
});
