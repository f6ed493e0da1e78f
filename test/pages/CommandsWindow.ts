/** The commands window as its user has it: filled in by its controls, judged by what it shows and by the tasks that leave it. */
import { flushPromises, mount, type DOMWrapper, type VueWrapper } from '@vue/test-utils';
import { vi } from 'vitest';
import type { NetworkTypeName } from '../../src/Common/NetworkKey';
import { EventNames } from '../../src/Frontend/bridge';
import { FakeBridge } from '../../src/Frontend/bridge/testing';
import { GetFieldDefinitionsForCommand, PARAMETER_SECTIONS, type CommandDefinition, type FieldDefinition } from '../../src/Frontend/Common/Commands';
import CommandCatalog from '../../src/Frontend/Components/Commands/CommandCatalog.vue';
import { BuildCommandCatalogContext } from '../../src/Frontend/Layout/Controller/CommandContext';
import { ActiveNetworkType, LocalDeviceInstances } from '../../src/Frontend/stores/Brindor';
import { deviceTree } from '../../src/Frontend/stores/DeviceTreeDatabase';
import { KitCombobox, KitSelect, KitSideNav } from '../../src/PageCommon/Kit';
import { valuesOf } from './FieldSamples';

const SEND_LOCK_MS = 1000;
const FOLLOWED_AFTER_LEAVING_MS = 60_000;
const ENVELOPE = [PARAMETER_SECTIONS.NETWORK_TARGET, PARAMETER_SECTIONS.NPDU_ROUTING, PARAMETER_SECTIONS.CONFIRMED_APDU];
const ENVELOPE_KEYS = new Set(ENVELOPE.flatMap(({ fields }) => fields.map(({ key }) => key)));
/** Drawing them takes half of the time, and no request passes them. */
const stubs = { KitIcon: true, KitHelpButton: true, KitSideNav: true };

type Place = Pick<DOMWrapper<Element>, 'find' | 'findComponent' | 'exists' | 'element'>;
interface Control extends VueWrapper {
    props(name: 'options'): { value: unknown }[];
}

const ownFieldsOf = ({ name }: CommandDefinition) =>
    GetFieldDefinitionsForCommand(name).filter(field => !ENVELOPE_KEYS.has(field.key) && !field.readOnlyReason);
const namesObject = ({ key }: FieldDefinition) => /(object|log|file)Instance$/i.test(key);
const goodValue = (field: FieldDefinition, instance: number) =>
    namesObject(field) ? String(instance) : (field.defaultValue ?? valuesOf(field)[0]);

/** What an opener brings for the fields that start empty. */
export const BroughtFor = (page: CommandDefinition, instance: number) =>
    Object.fromEntries(
        ownFieldsOf(page).flatMap((field): [string, unknown][] => {
            const row = field.itemFields?.map(cell => [cell.key, goodValue(cell, instance)]);
            if (row) return [[field.key, [Object.fromEntries(row)]]];
            return field.defaultValue === null ? [[field.key, goodValue(field, instance)]] : [];
        }),
    );

export function StandOn(network: NetworkTypeName, devices: readonly string[]): void {
    LocalDeviceInstances.value = [4001];
    ActiveNetworkType.value = network;
    for (const key of devices) deviceTree.InsertDevice(key, key.split('/')[5]!);
}

export function OpenCommands(node: string, more: object = {}) {
    const host = FakeBridge();
    host.answer(EventNames.EVENT_MAIN_SELECT_FILE, () => '/chosen.pem');
    host.answer(EventNames.EVENT_MAIN_SAVE_FILE, () => '/saved.json');
    host.answer(EventNames.EVENT_BROKER_GET_PROCEDURE_PROGRESS, () => []);
    host.answer(EventNames.EVENT_BROKER_GET_SC_CERTIFICATE_PROGRESS, () => []);
    const context = { options: { context: BuildCommandCatalogContext(node), ...more } };
    const actions = { close() {}, send: () => true };
    const root = document.createElement('div');
    const window = mount(CommandCatalog, { props: { context, actions }, global: { stubs }, attachTo: root });

    const all = <E extends HTMLElement>(selector: string) => [...root.querySelectorAll<E>(selector)];
    const captionOf = (row: Element) => row.querySelector('label')?.textContent ?? '';
    const control = (place: Place, kind: unknown) => place.findComponent(kind as typeof CommandCatalog) as never as Control;

    async function choose(list: Control, value: unknown): Promise<boolean> {
        const option = list.exists() && list.props('options').find(each => String(each.value) === String(value));
        if (option) list.vm.$emit('update:modelValue', option.value);
        await flushPromises();
        return Boolean(option);
    }

    /** False where the field doesn't take it. */
    async function enter(place: Place, value: unknown): Promise<boolean> {
        if (await choose(control(place, KitSelect), value)) return true;
        const entry = place.find<HTMLInputElement>('input:not([role=combobox]), textarea');
        const toggle = place.find('[role=switch]');
        if (entry.exists()) await entry.setValue(value);
        else if (toggle.exists()) await toggle.trigger('click');
        return entry.exists() || toggle.exists();
    }

    async function press(text: string, at = 0): Promise<void> {
        all('button').filter(button => button.textContent.trim().startsWith(text))[at]!.click();
        await flushPromises();
    }
    const enterAt = (caption: string, value: unknown) =>
        enter(window.findAll('.k-form-row').find(({ element }) => captionOf(element) === caption)!, value);

    async function enterProperty(instance: number): Promise<void> {
        await enterAt('Object type', 2);
        await enterAt('Object instance', instance);
        await enterAt('Property', 85);
    }
    /** The pages with a view of their own. */
    const views: Record<string, (instance: number) => Promise<void>> = {
        async ReadPropertyMulti(instance) {
            await enterProperty(instance);
            await window.get('form').trigger('submit');
        },
        async WritePropertyMulti(instance) {
            await enterProperty(instance);
            await enterAt('Data type', 4);
            await enterAt('Value', '21.5');
            await press('Add to list');
        },
        BackupRestoreProcedure: () => press('Choose…'),
        async SCCertificateProcedure() {
            await enterAt('Target Network Port', 1);
            await press('Choose file');
            await press('Choose file', 1);
        },
    };

    /** Types the object and all that is still asked for. */
    async function fillForm(page: CommandDefinition, instance: number): Promise<number> {
        let typed = 0;
        async function fillField(field: FieldDefinition, selector: string, isAskedFor: (place: Element) => boolean) {
            const place = window.find(selector);
            if (!place.exists() || !(namesObject(field) || isAskedFor(place.element))) return;
            await enter(place, goodValue(field, instance));
            typed++;
        }
        for (const field of ownFieldsOf(page)) {
            const row = `[data-field=${field.key}]`;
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
            control(window, KitSideNav).vm.$emit('update:modelValue', name);
            await flushPromises();
            if (customPageComponent) await vi.dynamicImportSettled();
        },
        /** False where the page doesn't offer it. */
        async chooseDevice(key: string): Promise<boolean> {
            const row = window.find('[data-field=destinationDevice]');
            return row.exists() && choose(control(row, KitCombobox), key);
        },
        /** False where the page has nothing to fill in. */
        async fill(page: CommandDefinition, instance: number): Promise<boolean> {
            const fillView = page.customPageComponent && views[page.customPageComponent]!;
            if (fillView) await fillView(instance);
            if (fillView || (await fillForm(page, instance)) > 0) return true;
            for (const field of ownFieldsOf(page)) {
                const row = window.find(`[data-field=${field.key}]`);
                if (!row.exists() || !(await enter(row, valuesOf(field)[1]))) continue;
                await fillForm(page, instance);
                return true;
            }
            return false;
        },
        /** What stands in the page's own fields and in its list, by their captions. */
        shown(): string[] {
            const rows = all('.k-form-row').filter(row => !ENVELOPE_KEYS.has(row.dataset.field ?? ''));
            const fields = rows.flatMap(row =>
                [...row.querySelectorAll<HTMLInputElement>('input:not([type=password]), textarea, button[role]')].map(
                    one => `${captionOf(row)}: ${one.type === 'checkbox' ? one.checked : (one.value || one.ariaChecked || one.textContent)}`,
                ),
            );
            return [...fields, ...all('[aria-label="List to send"] tbody tr').map(row => `On the list: ${row.textContent}`)];
        },
        /** What an envelope's field holds, by its key. */
        field: (key: string) => root.querySelector<HTMLInputElement>(`[data-field=${key}] input`)?.value ?? '',
        /** What the chip beside the filter says. */
        context: (label: string) =>
            all('.k-bar .k-chip').find(chip => chip.querySelector('b')?.textContent === label)?.textContent.slice(label.length),
        tick: (label: string) => press(label),
        async send() {
            vi.advanceTimersByTime(SEND_LOCK_MS);
            await flushPromises();
            const sent = () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH);
            const before = sent().length;
            all('.send-bar button').find(button => /^(Send req|Start)/.test(button.textContent.trim()))!.click();
            const task = sent()[before];
            const refusal = task ? '' : all('.send-bar .reason, .send-bar .k-muted, .send-bar .k-callout').map(line => line.textContent).join(' ');
            // A procedure that is under way takes no other.
            const result = { requestId: task?.parameters._meta?.requestId ?? '', action: '', ok: false, timeStamp: '' };
            if (task) host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result);
            await flushPromises();
            return { task, refusal };
        },
        /** As the main window does when another network is chosen on the Connect page. */
        async changeNetwork(network: NetworkTypeName, devices: readonly string[]): Promise<void> {
            deviceTree.Clear();
            await window.setProps({ context: { options: {} } } as never);
            StandOn(network, devices);
            await flushPromises();
        },
        close(): void {
            window.unmount();
            vi.advanceTimersByTime(FOLLOWED_AFTER_LEAVING_MS);
        },
    };
}

export type CommandsWindow = ReturnType<typeof OpenCommands>;
