/** The commands window as its user has it: filled in by its controls, judged by what it shows and by the tasks that leave it. */
import { flushPromises } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { vi } from 'vitest';
import { createApp, h, shallowRef, type Component, type ComponentInternalInstance } from 'vue';
import type { NetworkTypeName } from '../../src/Common/NetworkKey';
import { EventNames } from '../../src/Frontend/bridge';
import { FakeBridge } from '../../src/Frontend/bridge/testing';
import {
    GetFieldDefinitionsForCommand,
    PARAMETER_SECTIONS,
    type CommandDefinition,
    type FieldDefinition,
} from '../../src/Frontend/Common/Commands';
import CommandCatalog from '../../src/Frontend/Components/Commands/CommandCatalog.vue';
import { BuildCommandCatalogContext } from '../../src/Frontend/Layout/Controller/CommandContext';
import { ActiveNetworkType, LocalDeviceInstances, NetworkSession } from '../../src/Frontend/stores/Brindor';
import { deviceTree } from '../../src/Frontend/stores/DeviceTreeDatabase';
import { KitCombobox, KitSelect, KitSideNav } from '../../src/PageCommon/Kit';
import { valuesOf } from './FieldSamples';

/**
 * send() moves the clock on by this much before it presses the button. Like close(), it needs vi's
 * fake timers to be installed by then.
 */
const SEND_LOCK_MS = 1000;
const FOLLOWED_AFTER_LEAVING_MS = 60_000;
const { NETWORK_TARGET, NPDU_ROUTING, CONFIRMED_APDU } = PARAMETER_SECTIONS;
/**
 * ownFieldsOf() and shown() leave these keys out, so a page is filled in and read back by its own
 * fields.
 */
const ENVELOPE_KEYS = new Set(
    [NETWORK_TARGET, NPDU_ROUTING, CONFIRMED_APDU].flatMap(({ fields }) => fields.map(({ key }) => key)),
);

const ownFieldsOf = ({ name }: CommandDefinition) =>
    GetFieldDefinitionsForCommand(name).filter(field => !ENVELOPE_KEYS.has(field.key) && !field.readOnlyReason);
const namesObject = ({ key }: FieldDefinition) => /(object|log|file)Instance$/i.test(key);
/**
 * With ?? a default of false or 0 stands; the first sample steps in where the default is null or
 * undefined.
 */
const goodValue = (field: FieldDefinition, instance: number) =>
    namesObject(field) ? String(instance) : (field.defaultValue ?? valuesOf(field)[0]);

/** What an opener brings for the fields that start empty. */
export const BroughtFor = (page: CommandDefinition, instance: number) =>
    Object.fromEntries(
        ownFieldsOf(page).flatMap((field): [string, unknown][] => {
            // A list field is given one row with a good value in each cell, whatever its own
            // default is. Other fields are brought when their default is exactly null.
            const row = field.itemFields?.map(cell => [cell.key, goodValue(cell, instance)]);
            if (row) return [[field.key, [Object.fromEntries(row)]]];
            return field.defaultValue === null ? [[field.key, goodValue(field, instance)]] : [];
        }),
    );

export function StandOn(network: NetworkTypeName, devices: readonly string[]): void {
    LocalDeviceInstances.value = [4001];
    // Keeps a number that reconnect() has raised; null or undefined becomes 0.
    NetworkSession.value ??= 0;
    ActiveNetworkType.value = network;
    deviceTree.Clear();
    // The sixth part of the key goes along as the second argument: 'a/b/c/d/e/17' gives '17'. The
    // ! checks nothing, so a shorter key passes undefined.
    for (const key of devices) deviceTree.InsertDevice(key, key.split('/')[5]!);
}

/** The control of that kind which drew the element. */
function controlOf(element: Element | null | undefined, kind: unknown): ComponentInternalInstance | undefined {
    // Vue's own link from an element to the component instance that rendered it, set in
    // development builds. The climb through the parents compares component definitions by
    // identity, so kind must be the same object that the window uses.
    let owner = (element as { __vueParentComponent?: ComponentInternalInstance | null } | null)?.__vueParentComponent;
    while (owner && owner.type !== kind) owner = owner.parent;
    return owner ?? undefined;
}

/**
 * The bridge with its answers and the active Pinia are set up ahead of the mount, because
 * component setup runs inside app.mount(). The app gets no Pinia plugin, so a store used in it is
 * found through the active one.
 */
export function OpenCommands(node: string, more: object = {}) {
    const host = FakeBridge();
    setActivePinia(createPinia());
    host.answer(EventNames.EVENT_MAIN_SELECT_FILE, () => '/chosen.pem');
    host.answer(EventNames.EVENT_MAIN_SAVE_FILE, () => '/saved.json');
    host.answer(EventNames.EVENT_BROKER_GET_PROCEDURE_PROGRESS, () => []);
    host.answer(EventNames.EVENT_BROKER_GET_SC_CERTIFICATE_PROGRESS, () => []);
    // An empty node brings no context, and the keys of more win. The ref is shallow: the window is
    // drawn again when a new object is assigned to value, as in changeNetwork().
    const context = shallowRef({ options: { ...(node && { context: BuildCommandCatalogContext(node) }), ...more } });
    const actions = { close() {}, send: () => true };
    // This element is not attached to the document, so one() and all() can't find what is
    // teleported out of it.
    const root = document.createElement('div');
    // Mounted by itself: the wrappers of the test kit would keep each window that a button was pressed in.
    const app = createApp({ render: () => h(CommandCatalog as Component, { context: context.value, actions }) });
    app.mount(root);

    const one = <E extends HTMLElement = HTMLInputElement>(selector: string) => root.querySelector<E>(selector);
    const all = <E extends HTMLElement = HTMLInputElement>(selector: string) => [...root.querySelectorAll<E>(selector)];
    const captionOf = (row: Element) => row.querySelector('label')?.textContent ?? '';
    // The caption must match whole, and the first such row wins. An unknown caption gives
    // undefined in spite of the !, and enter() then throws.
    const rowOf = (caption: string) => all('.k-form-row').find(row => captionOf(row) === caption)!;

    const broadcastSwitch = () => all<HTMLButtonElement>('[role=switch]').find(each => each.textContent.trim() === 'Broadcast');

    // Speaks for the control by emitting its update event. Values are compared as text, but the
    // option's own value is emitted: '5' finds the option 5 and sends the number. A missing
    // control or option gives false.
    async function choose(list: ComponentInternalInstance | undefined, value: unknown): Promise<boolean> {
        const options = (list?.props.options ?? []) as { value: unknown }[];
        const option = options.find(each => String(each.value) === String(value));
        if (option) list?.emit('update:modelValue', option.value);
        await flushPromises();
        return Boolean(option);
    }

    /** False where the field doesn't take it. */
    async function enter(place: Element, value: unknown): Promise<boolean> {
        if (await choose(controlOf(place.querySelector('[role=combobox]'), KitSelect), value)) return true;
        const entry = place.querySelector<HTMLInputElement>('input:not([role=combobox]), textarea');
        const toggle = place.querySelector<HTMLElement>('[role=switch], input[type=checkbox]');
        // A switch is flipped, whatever the value says, and goes before a text entry in the same
        // place.
        if (toggle) toggle.click();
        else if (entry) {
            entry.value = String(value);
            // Setting value from a script fires no event, so a listening control would miss the
            // text without this one.
            entry.dispatchEvent(new Event('input'));
        }
        await flushPromises();
        return Boolean(toggle ?? entry);
    }

    // Counts from 0 among the buttons whose text starts the same: at = 1 takes the second. Too few
    // such buttons make the click throw.
    async function press(text: string, at = 0): Promise<void> {
        all('button')
            .filter(each => each.textContent.trim().startsWith(text))
            [at]!.click();
        await flushPromises();
    }

    async function enterProperty(instance: number): Promise<void> {
        await enter(rowOf('Object type'), 2);
        await enter(rowOf('Object instance'), instance);
        await enter(rowOf('Property'), 85);
    }
    /** The pages with a view of their own. */
    const views: Partial<Record<string, (instance: number) => Promise<void>>> = {
        async ReadPropertyMulti(instance) {
            await enterProperty(instance);
            one('form')!.dispatchEvent(new Event('submit', { cancelable: true }));
            await flushPromises();
        },
        async WritePropertyMulti(instance) {
            await enterProperty(instance);
            await enter(rowOf('Data type'), 4);
            await enter(rowOf('Value'), '21.5');
            await press('Add to list');
        },
        BackupRestoreProcedure: () => press('Choose…'),
        async SCCertificateProcedure() {
            await enter(rowOf('Target Network Port'), 1);
            await press('Choose file');
            await press('Choose file', 1);
        },
    };

    /** Types the object and all that is still asked for. */
    async function fillForm(page: CommandDefinition, instance: number): Promise<number> {
        // Counts the fields it has tried, whether or not enter() succeeded; fill() takes 0 as a
        // page that asked for nothing.
        let typed = 0;
        async function fillField(field: FieldDefinition, selector: string, isAskedFor: (place: Element) => boolean) {
            const place = one(selector);
            // Fields that aren't drawn at present are passed over. An object's instance is typed
            // even where something stands in the field already, so the request names the caller's
            // object.
            if (!place || !(namesObject(field) || isAskedFor(place))) return;
            await enter(place, goodValue(field, instance));
            typed++;
        }
        for (const field of ownFieldsOf(page)) {
            const row = `[data-field=${field.key}]`;
            // In a list's cell, a placeholder or an empty input is the sign of a missing value; a
            // field outside a list says 'Required.' instead. The selector yields its first match,
            // so one row is filled.
            for (const cell of field.itemFields ?? [])
                await fillField(cell, `${row} [data-cell=${cell.key}]`, place =>
                    Boolean(place.querySelector('[data-placeholder]') ?? place.querySelector('input')?.value === ''),
                );
            if (!field.itemFields) await fillField(field, row, place => place.textContent.includes('Required.'));
        }
        return typed;
    }

    return {
        async select({ name, customPageComponent }: CommandDefinition): Promise<void> {
            controlOf(one('nav'), KitSideNav)!.emit('update:modelValue', name);
            await flushPromises();
            // Lets dynamic imports finish, so that a view loaded by one is there before fill()
            // looks for its rows.
            if (customPageComponent) await vi.dynamicImportSettled();
        },
        /** False where the page doesn't offer it. */
        chooseDevice: (key: string) => choose(controlOf(one('[data-field=destinationDevice] input'), KitCombobox), key),
        /** False where the page has nothing to fill in. */
        async fill(page: CommandDefinition, instance: number): Promise<boolean> {
            if (page.customPageComponent) {
                const fillView = views[page.customPageComponent];
                if (!fillView) throw new Error(`Nothing here says how to fill in ${page.title}`);
                await fillView(instance);
                return true;
            }
            if ((await fillForm(page, instance)) > 0) return true;
            // Nothing was asked for, so the first field that takes its second sample is changed;
            // the first sample may be what it holds already. The form is then gone through again,
            // as the change may have brought up fields that ask for a value.
            for (const field of ownFieldsOf(page)) {
                const row = one(`[data-field=${field.key}]`);
                if (!row || !(await enter(row, valuesOf(field)[1]))) continue;
                await fillForm(page, instance);
                return true;
            }
            return false;
        },
        /** What stands in the page's own fields and in its list, by their captions. */
        shown(): string[] {
            const rows = all('.k-form-row').filter(row => !ENVELOPE_KEYS.has(row.dataset.field ?? ''));
            const controls = 'input:not([type=password]), textarea, button[role]';
            // A button without a value attribute has an empty value, so its text is taken instead.
            const valueOf = (control: HTMLInputElement) =>
                control.type === 'checkbox' ? control.checked : control.value || control.textContent;
            // The further rows of a list are drawn later.
            const isDrawnAtOnce = (control: Element) => !control.closest('tr:not(:first-child)');
            return [
                ...rows.flatMap(row =>
                    [...row.querySelectorAll<HTMLInputElement>(controls)]
                        .filter(isDrawnAtOnce)
                        .map(control => `${captionOf(row)}: ${valueOf(control)}`),
                ),
                ...all('[aria-label="List to send"] tbody tr').map(row => `On the list: ${row.textContent}`),
            ];
        },
        /** What a field of the destination holds, by its key. */
        field: (key: string) => one(`[data-field=${key}] input`)?.value ?? '',
        /** What a chip beside the filter says. */
        context: (label: string) =>
            all('.k-bar .k-chip')
                .find(chip => chip.querySelector('b')?.textContent === label)
                ?.textContent.slice(label.length),
        /** What the page says of its request and, in the headings of its sections, of the destination. */
        says(label: string): string | undefined {
            const pairs = [...all('header dl > div'), ...all('[data-command] .k-chip')];
            const pair = pairs.find(each => each.firstElementChild?.textContent === label);
            // The pair's text runs on from its label, so cutting off the label's length leaves the
            // value: 'Service' in 'ServiceReadRange' leaves 'ReadRange'.
            return pair?.textContent.slice(label.length);
        },
        isBroadcastOn: () => broadcastSwitch()?.getAttribute('aria-checked') === 'true',
        /** False where the page can't. */
        async turnBroadcast(isOn: boolean): Promise<boolean> {
            const toggle = broadcastSwitch();
            // Clicks when the switch says the opposite: for isOn true that is aria-checked
            // 'false'. A click() on a disabled button does nothing, and the result is false while
            // it stays disabled.
            if (toggle?.getAttribute('aria-checked') === String(!isOn)) toggle.click();
            await flushPromises();
            return Boolean(toggle && !toggle.disabled);
        },
        async typePasswords(password: string): Promise<void> {
            for (const row of all('.k-form-row')) if (row.querySelector('[type=password]')) await enter(row, password);
        },
        passwords: () => all('[type=password]').map(({ value }) => value),
        async send() {
            vi.advanceTimersByTime(SEND_LOCK_MS);
            await flushPromises();
            const sent = () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH);
            // Counted before the click, so that the task is the first one the click adds: with 2
            // sent earlier it is at index 2. It is read straight after the click, so the push must
            // happen within the click's handlers.
            const before = sent().length;
            all('.send-bar button')
                .find(button => /^(Send req|Start)/.test(button.textContent.trim()))!
                .click();
            const task = sent()[before];
            // Read before the next flush, so it is the reason that stood on the page when the
            // button was pressed, not one drawn afterwards.
            const refusal = task ? '' : all('.send-bar :is(.reason, .k-muted, .k-callout[data-tone=danger])')[0]?.textContent;
            // A procedure that is under way takes no other.
            const requestId = task?.parameters._meta?.requestId ?? '';
            const result = { requestId, action: '', ok: false, outcome: 'notSent', timeStamp: '' } as const;
            if (task) host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result);
            await flushPromises();
            return { task, refusal: refusal ?? 'for no reason that is shown' };
        },
        /** A Connect to a network of the same kind, after which the tree and its selected node are still there. */
        async reconnect(): Promise<void> {
            NetworkSession.value = (NetworkSession.value ?? 0) + 1;
            await flushPromises();
        },
        /** As the main window does when another network is chosen on the Connect page. */
        async changeNetwork(network: NetworkTypeName, devices: readonly string[]): Promise<void> {
            deviceTree.Clear();
            context.value = { options: {} };
            // The window settles without a context and on an empty tree before the new network
            // comes in. Without this flush both changes would fall into one tick, and Vue's
            // batched watchers would see just the end state.
            await flushPromises();
            StandOn(network, devices);
            await flushPromises();
        },
        close(): void {
            app.unmount();
            // The clock runs on after the unmount, so timers that outlive the window and are due
            // within this minute fire here and not in a later test.
            vi.advanceTimersByTime(FOLLOWED_AFTER_LEAVING_MS);
        },
    };
}

export type CommandsWindow = ReturnType<typeof OpenCommands>;
