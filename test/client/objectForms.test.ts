/*
 * Does what the object form of a virtual device does, without its components: a form is made for a
 * new or an existing object, ObjectRequest turns it into a request, and a running client carries
 * it out. The result is checked from two sides, by opening the object as a form again and by
 * letting a peer read it over the network. For the second, `shown` and `served` reduce a form
 * value and a decoded answer to the same flat list of texts. Tests of changes hand ObjectRequest
 * three states: the form as edited, as it was opened, and as the object is by now.
 */
import { expect, it } from 'vitest';
import { CREATABLE_OBJECT_TYPES } from '../../src/BACnetClient/hosted/objects/DeviceTemplates';
import { PropertyNumber } from '../../src/BACnetClient/hosted/objects/Names';
import type { PacketNode } from '../../src/Common/Packet';
import { isRecord } from '../../src/Common/Unknown';
import {
    EmptySimulation,
    FormOfNewObject,
    FormOfObject,
    ObjectRequest,
    ObjectRows,
    type ObjectForm,
} from '../../src/Frontend/Components/VirtualDevices/ObjectForm';
import type { HostedDevice } from '../../src/Frontend/Components/VirtualDevices/useVirtualDevices';
import { CheckEditable, CheckObjectValues, ToEditable } from '../../src/Frontend/Components/VirtualDevices/VirtualObjectValues';
import { StartTestClient } from '.';
import { PeerOf, VirtualDevicesOf } from './VirtualDevices';

/**
 * Starts a new client for each test. deviceAt looks the device up at each call, so an object has
 * to be fetched again after a change. offerOf gives undefined for a type that isn't on offer, in
 * spite of its type, and the template test relies on that.
 */
async function editor() {
    const client = await StartTestClient([{ instance: 9 }]);
    const virtual = VirtualDevicesOf(client);
    const { objectTypes } = await virtual.result({ action: 'describeObjectTypes' });
    const offerOf = (objectType: string) => objectTypes!.types[objectType]!;
    const deviceAt = (instance: number) => virtual.device(instance) as HostedDevice;
    const peer = PeerOf(client, () => virtual.state().simulation.networkInStack!);
    return { virtual, peer, objectTypes: objectTypes!, offerOf, deviceAt };
}

/**
 * Makes different spellings of a number equal: '07' and 7 both give '7', true gives '1', and other
 * text stays as it is. Blank text is caught first, because Number('') is 0 and an empty field
 * would otherwise count as a zero.
 */
const plain = (text: unknown) => (String(text).trim() === '' ? '' : String(Number.isNaN(Number(text)) ? text : Number(text)));

/** The numbers and texts that a form value shows, in their order. */
function shown(value: unknown): string[] {
    if (Array.isArray(value)) return value.flatMap(shown);
    if (!isRecord(value)) return [plain(value)].filter(Boolean);
    // A part that is switched off or empty adds nothing, not even a blank, so an empty slot of a
    // Priority_Array leaves no trace in the list.
    if (value.use === false || value.empty === true) return [];
    // Keys with "empty" or "choice" in their name steer the form and are not part of the value a
    // peer can read.
    if (typeof value.object !== 'string')
        return Object.entries(value).flatMap(([key, each]) => (/empty|choice/.test(key) ? [] : shown(each)));
    // An object reference is one text in the form but two fields in a packet: 'x:3' gives 'x' and
    // '3', to match _objectType and _objectInstance in `served`.
    return [...value.object.split(':').map(plain), ...shown([value.propertyIdentifier ?? '', value.arrayIndex ?? ''])];
}

/** The same of what a peer has read. */
function served(node: unknown): string[] {
    if (Array.isArray(node)) return node.flatMap(served);
    if (!isRecord(node)) return [];
    // A node without a datatype is just a container, so the search goes on in its members, in
    // their order.
    if (node._datatype === undefined) return Object.values(node).flatMap(served);
    const parts = ['_yearFull', '_month', '_day', '_weekday', '_hour', '_minute', '_second', '_hundredthSeconds'];
    // Dates, times and object identifiers are compared by their parts, in this fixed order; a part
    // that the node lacks is left out.
    const fields = [...parts, '_objectType', '_objectInstance'].flatMap(part => node[part] ?? []);
    // Takes the b off a bit string but not off a word: 'b0101' becomes '0101', which `plain` then
    // turns into '101' as it does with the same digits from the form, while 'boiler' stays whole.
    const text = node._value ?? String(node._text ?? '').replace(/^b(?=[01]*$)/, '');
    return (fields.length > 0 ? fields : [text]).map(plain).filter(Boolean);
}

it('adds an object of every type as the form shows it, and as a peer then reads it', async () => {
    const { virtual, peer, objectTypes, offerOf, deviceAt } = await editor();
    const id = await virtual.add(7);
    const isSimulated = (type: string) => offerOf(type).simulationFamily !== null;
    // The types that must name another object come last.
    const needy = ['trend-log', 'averaging', 'event-enrollment'];
    // indexOf gives -1 for a type that isn't needy, so those sort before 0, 1 and 2 and keep their
    // order among themselves. By the time a trend log is added, there are objects it can refer to.
    const types = Object.keys(objectTypes.types).toSorted((a, b) => needy.indexOf(a) - needy.indexOf(b));
    // Guards the loop below: a creatable type that the client doesn't offer would otherwise go
    // untested without notice.
    expect(types).toHaveLength(Object.keys(CREATABLE_OBJECT_TYPES).length);
    for (const objectType of types) {
        const offer = offerOf(objectType);
        // Instance 3 can serve for each object, because an object is identified by type and
        // instance together, and each type comes up once.
        const form = { ...FormOfNewObject(deviceAt(7), offer, isSimulated), name: `New ${objectType}`, objectInstance: '3' };
        const problems = ObjectRows(form, offer).map(spec => CheckEditable(spec, form.values[spec.name]));
        // The type stands in front in this and the following comparisons so that a failure inside
        // the loop names it. Checks that find no problem give nothing that survives the filter.
        expect([objectType, ...problems, CheckObjectValues(objectType, form.values)].filter(Boolean)).toEqual([objectType]);
        expect([objectType, await virtual.result(ObjectRequest(id, form, offer))]).toMatchObject([objectType, { ok: true }]);
        const added = deviceAt(7).objects.find(object => object.objectType === objectType)!;
        // The form must survive the round trip unchanged, down to the instance as a text. A value
        // that came back in another shape would look like an edit by the user at the next save.
        expect(FormOfObject(added, offer)).toEqual(form);
        const objectIdentifier = { type: offer.objectTypeValue!, instance: 3 };
        const read = async (name: string) => {
            const answer = await peer.ask(7, 'readProperty', { objectIdentifier, propertyIdentifier: PropertyNumber(name) });
            return served((answer as PacketNode).PropertyValue);
        };
        expect([objectType, ...(await read('object-name'))]).toEqual([objectType, form.name]);
        for (const { name } of ObjectRows(form, offer))
            expect([objectType, name, await read(name)]).toEqual([objectType, name, shown(form.values[name])]);
    }
});

it('changes no object of any template that is saved as it was opened', async () => {
    const { virtual, offerOf, deviceAt } = await editor();
    const { templates } = virtual.state();
    // Each template gets an instance of its own from 100 up, as the devices stay side by side in
    // one client.
    for (const [index, { key }] of templates.entries()) {
        const id = await virtual.add(100 + index, key);
        for (const object of deviceAt(100 + index).objects) {
            const offer = offerOf(object.objectType);
            if (!offer || object.kind === null) continue;
            const form = FormOfObject(object, offer);
            const { objectType, objectInstance } = form;
            // With the form, the opened state and the latest state all the same, the request may
            // carry no properties at all. Anything listed here would overwrite what a peer writes
            // between opening and saving.
            expect(ObjectRequest(id, form, offer, { before: form, latest: form })).toEqual({
                action: 'updateObject',
                id,
                objectType,
                objectInstance,
                removeProperties: [],
            });
        }
    }
});

it('sends what the user has changed, beside what peers have changed meanwhile', async () => {
    const { virtual, offerOf, deviceAt } = await editor();
    const id = await virtual.add(7, 'hvac-control');
    const formOf = (type: string) => {
        const object = deviceAt(7).objects.find(({ objectType }) => objectType === type)!;
        return FormOfObject(object, offerOf(type));
    };
    // Fills one slot of the Priority_Array. Priorities count from 1 and slots from 0, hence
    // priority 8 lands in slots[7]. `with` copies the array, so the form passed in, which also
    // serves as `before`, stays as it was.
    const commanded = (form: ObjectForm, priority: number, value: string): ObjectForm => {
        const slots = form.values['priority-array'] as object[];
        return { ...form, values: { ...form.values, 'priority-array': slots.with(priority - 1, { empty: false, value }) } };
    };
    const before = formOf('analog-value');
    expect(before.values).toHaveProperty('priority-array');
    const latest = commanded(before, 8, '30');
    // The user commands 19 at priority 10 while a peer has commanded 30 at priority 8. Both must
    // be in the request: slot 9 differs from `before` through the user, slot 7 through `latest`.
    const request = ObjectRequest(id, commanded(before, 10, '19'), offerOf('analog-value'), { before, latest });
    const slots = (request.properties as Record<string, unknown[]>)['priority-array'];
    expect([Object.keys(request.properties as object), slots?.[7], slots?.[9]]).toEqual([['priority-array'], '30', '19']);

    const notify = formOf('notification-class');
    const changed = { ...notify, structure: { ...notify.structure, priority: [1, 2, 3] } } as ObjectForm;
    // The same for the members of a structure: the user has changed the priorities, someone else
    // has emptied the recipients, and the request takes each from the side that changed it.
    const now = { ...notify, structure: { ...notify.structure, recipients: [] } } as unknown as ObjectForm;
    expect(ObjectRequest(id, changed, offerOf('notification-class'), { before: notify, latest: now }).structure).toMatchObject({
        priority: [1, 2, 3],
        recipients: [],
    });
});

it('makes a value commandable by the Priority_Array that the form was given, and takes it off again', async () => {
    const { virtual, offerOf, deviceAt } = await editor();
    const id = await virtual.add(7);
    const offer = offerOf('analog-value');
    const plain = FormOfNewObject(deviceAt(7), offer, () => true);
    const added = offer.optional.filter(({ name }) => ['priority-array', 'relinquish-default'].includes(name));
    // Optional properties arrive with a default in the form of the offer and have to be made
    // editable before they can stand among the form's values.
    const values = { ...plain.values, ...Object.fromEntries(added.map(spec => [spec.name, ToEditable(spec, spec.default)])) };
    const form = { ...plain, values };
    // With a Priority_Array in the form, the present value follows from the slots and the
    // Relinquish_Default, so the form has no row for it.
    expect(ObjectRows(form, offer).map(({ name }) => name)).not.toContain('present-value');
    expect(await virtual.result(ObjectRequest(id, form, offer))).toMatchObject({ ok: true });
    const before = FormOfObject(deviceAt(7).objects[0]!, offer);
    expect(deviceAt(7).objects[0]).toMatchObject({ commandable: true });
    // Goes back to the values without the two added properties. As `before` still has them, their
    // absence counts as removal, and the object stops being commandable.
    const request = ObjectRequest(id, { ...before, values: plain.values }, offer, { before, latest: before });
    expect(await virtual.result(request)).toMatchObject({ ok: true });
    expect(deviceAt(7).objects[0]).toMatchObject({ commandable: false, effectiveValue: 0 });
});

it.each([
    ['ended', 'analog-input', { simulation: EmptySimulation() }, {}],
    ['ended', 'analog-output', { simulation: EmptySimulation() }, {}],
    ['paused', 'analog-input', {}, { 'out-of-service': true }],
])('leaves an object whose simulation is %s at the value that the form shows: %s', async (_, objectType, change, values) => {
    const { virtual, peer, offerOf, deviceAt } = await editor();
    const id = await virtual.add(7);
    const offer = offerOf(objectType);
    const ramp = { algorithm: 'ramp', parameters: { min: 40, max: 50, periodSeconds: 20 } };
    const form = FormOfNewObject(deviceAt(7), offer, () => true);
    await virtual.result(ObjectRequest(id, { ...form, simulation: { ...form.simulation, ...ramp } }, offer));
    const before = FormOfObject(deviceAt(7).objects[0]!, offer);
    await virtual.result({ action: 'describeObjectTypes' }, 7000);
    const edited = { ...before, ...change, values: { ...before.values, ...values } };
    // An input shows its value as present-value; the output is commandable, so what its form shows
    // is the relinquish-default.
    const shownValue = before.values[objectType === 'analog-input' ? 'present-value' : 'relinquish-default'];
    const objectIdentifier = { type: offer.objectTypeValue!, instance: 0 };
    const read = async () => {
        const answer = await peer.ask(7, 'readProperty', { objectIdentifier, propertyIdentifier: 85 });
        return served((answer as PacketNode).PropertyValue);
    };
    // Makes sure that the ramp between 40 and 50 has moved the value away from the one in the
    // form. Otherwise the last expectation would hold even if saving did nothing.
    expect(await read()).not.toEqual(shown(shownValue));
    expect(await virtual.result(ObjectRequest(id, edited, offer, { before, latest: before }))).toMatchObject({ ok: true });
    expect(await read()).toEqual(shown(shownValue));
});

it('adds a new object without a property that was taken off the form', async () => {
    const { virtual, offerOf, deviceAt } = await editor();
    const id = await virtual.add(7);
    const offer = offerOf('pulse-converter');
    const { values, ...form } = FormOfNewObject(deviceAt(7), offer, () => true);
    // Splits the property off instead of setting it to undefined, so the key itself is gone; the
    // object must then be made without it and not with its default.
    const { 'input-reference': _removed, ...others } = values;
    expect(await virtual.result(ObjectRequest(id, { ...form, values: others }, offer))).toMatchObject({ ok: true });
    expect(Object.keys(deviceAt(7).objects[0]!.properties)).not.toContain('input-reference');
});
