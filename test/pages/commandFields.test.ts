/** Every field of every command page against the client's real actions: what a page shows is what is in the frame. */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ActionBench, type ActionName } from '../../src/BACnetClient/actions/testing/ActionBench';
import { TASK_ACTIONS } from '../../src/Common/TaskActions';
import * as Commands from '../../src/Frontend/Common/Commands';
import { MatchesVisibleWhen, PlainCopy, type CommandForm, type FieldDefinition } from '../../src/Frontend/Common/Commands';
import { valuesOf } from './FieldSamples';

const REAL = 4;
const ENVELOPE = ['networkTarget', 'npduRouting', 'confirmedApdu'];
/** What the tree puts into every form. */
const TREE = { deviceInstance: 9, objectType: 2, objectInstance: 9, monitoredObjectType: 2, monitoredObjectInstance: 9 };

/** A field of the page, or a cell of a list's first row. */
interface Place {
    field: FieldDefinition;
    list?: FieldDefinition;
}
const holder = (form: CommandForm, { list }: Place) => (list ? (form[list.key] as CommandForm[])[0]! : form);
const nameOf = ({ field, list }: Place) => (list ? `${list.key}.${field.key}` : field.key);
const isShown = (form: CommandForm, place: Place) =>
    MatchesVisibleWhen(place.list?.visibleWhen, form) && MatchesVisibleWhen(place.field.visibleWhen, holder(form, place));

function changed(form: CommandForm, place: Place, value: unknown): CommandForm {
    const copy = PlainCopy(form);
    holder(copy, place)[place.field.key] = value;
    return copy;
}

/** The frame in hex, or why the client sends none. Neither, when the page itself says no. */
function send(name: string, form: CommandForm): { frame?: string; refusal?: string } {
    const { canSend, eventNameConstant, parameters } = Commands.BuildGenericCommandPayload(name, form);
    if (!canSend || !eventNameConstant) return {};
    const action = TASK_ACTIONS[eventNameConstant];
    if (!Commands.IsStepAllowed({ commandName: name, action, payload: parameters })) return { refusal: 'No sequence takes it.' };
    const bench = new ActionBench();
    const { ok, reason } = bench.run(action.split(':')[1] as ActionName, parameters);
    return ok ? { frame: bench.link.sent.map(({ octets }) => Buffer.from(octets).toString('hex')).join() } : { refusal: reason };
}

/** What goes wrong when one field of a good form is changed. */
function* faultsAt(name: string, form: CommandForm, place: Place, frame: string): Generator<string> {
    const { key, min, max, inputType, required, real } = place.field;
    const others = valuesOf(place.field).filter(value => String(value) !== String(holder(form, place)[key]));
    const sentWith = (value: unknown) => send(name, changed(form, place, value));
    if (!isShown(form, place)) {
        const leftBehind = inputType === 'checkbox' ? others : [others[0], '', '21,5'];
        if (leftBehind.some(value => sentWith(value).frame !== frame)) yield 'counts while it is hidden';
        return;
    }
    // Whether a datatype goes depends on the value beside it.
    const bounds = key === 'dataType' ? [] : [min, max].filter(bound => bound !== null);
    for (const value of [...others, ...bounds, ...(required ? [] : [''])]) {
        const sent = sentWith(value);
        if (sent.refusal && !sent.refusal.includes('over MS/TP')) yield `= ${String(value)}: ${sent.refusal}`;
        if (sent.frame === frame && others.includes(value)) yield `= ${String(value)} changes nothing`;
    }
    if (inputType !== 'number' && Number(key === 'value' && holder(form, place).dataType) !== REAL) return;
    for (const slip of ['3,5', '3 5', ...(inputType === 'number' && !real ? ['3.5'] : [])])
        if (sentWith(slip).frame) yield `= "${slip}" goes out as something`;
    if (![undefined, sentWith('16').frame].includes(sentWith('0x10').frame)) yield '= 0x10 is not 16';
}

/** This switch leaves the page's own request as it is: the window sends others ahead of it. */
const SENDS_REQUESTS_BEFORE = 'enlargeArray';

function faultsOf(name: string): string[] {
    const fields = Commands.GetFieldDefinitionsForCommand(name).filter(
        ({ key, sectionKey, readOnlyReason }) =>
            !ENVELOPE.includes(sectionKey) && !readOnlyReason && key !== SENDS_REQUESTS_BEFORE,
    );
    const places = fields.flatMap(
        (field): Place[] => field.itemFields?.map(cell => ({ field: cell, list: field })) ?? [{ field }],
    );
    const start = Commands.BuildDefaultParametersForCommand(name, { connectionString: '10.0.0.7' });
    for (const { key, itemFields } of fields) if (itemFields) start[key] = [{}];
    for (const place of places) holder(start, place)[place.field.key] ??= place.field.defaultValue ?? valuesOf(place.field)[0];

    // One form for each set of fields that the choices and switches can bring up; the map grows while it is walked.
    const shownIn = (form: CommandForm) => places.filter(place => isShown(form, place));
    const forms = new Map([[shownIn(start).map(nameOf).join(), start]]);
    const faults = new Set(send(name, start).frame ? [] : [`sends nothing: ${send(name, start).refusal}`]);
    for (const form of forms.values()) {
        for (const next of shownIn(form).flatMap(place => valuesOf(place.field).map(value => changed(form, place, value)))) {
            const shown = shownIn(next).map(nameOf).join();
            if (!forms.has(shown)) forms.set(shown, next);
        }
        const { frame } = send(name, form);
        if (!frame) continue;
        if (send(name, { ...TREE, ...form }).frame !== frame) faults.add("the tree's selection goes out unseen");
        for (const place of places)
            for (const fault of faultsAt(name, form, place, frame)) faults.add(`${nameOf(place)} ${fault}`);
    }
    return [...faults];
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** These send only for a connected program with devices of its own. */
const NOT_ON_THE_BENCH = ['SendIAm', 'SendUnsubscribedUnconfirmedCOVNotification', 'SendNetworkNumberIs'];
const pages = Commands.BACNET_COMMAND_DEFINITIONS.filter(
    ({ name, backendEvent, sendDisabledReason }) => backendEvent && !sendDisabledReason && !NOT_ON_THE_BENCH.includes(name),
);

it.each(pages.map(({ name }) => name))(
    '%s sends what it shows and nothing else',
    name => expect(faultsOf(name)).toEqual([]),
    240_000,
);
