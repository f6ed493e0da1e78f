import { TRANSFER_SETTINGS } from '../../../../Common/Records/Procedures';
import { isRecord } from '../../../../Common/Unknown';
import {
    ApplyScheduleValue,
    BRINDOR_DEVICE_FIELD_KEYS,
    BRINDOR_DEVICE_PLACEHOLDER,
    BuildDefaultParametersForCommand,
    GetFieldDefinitionsForCommand,
    ScheduleValueForContext,
    SharedDatatype,
    type CommandDefinition,
    type CommandForm,
    type FieldDefinition,
} from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';
import { ActiveNetworkType, LocalDeviceInstances } from '../../../stores/Brindor';
import { GetObjectProperties } from '../../../stores/PropertyMap';
import { SettingSeconds } from '../../../stores/SettingSeconds';
import { BuildNetworkKey } from '../Pages/PageDestination';

const OWN_DEVICE_KEYS = new Set<string>(BRINDOR_DEVICE_FIELD_KEYS);

/** The catalogue can't know the own device's instance. */
function ReplaceBrindorPlaceholder(value: unknown, namesOwnDevice: boolean, instance: number): unknown {
    if (Array.isArray(value)) return value.map(element => ReplaceBrindorPlaceholder(element, false, instance));
    if (!isRecord(value)) return namesOwnDevice && Number(value) === BRINDOR_DEVICE_PLACEHOLDER ? instance : value;
    return Object.fromEntries(
        Object.entries(value).map(([key, member]) => [
            key,
            ReplaceBrindorPlaceholder(member, OWN_DEVICE_KEYS.has(key), instance),
        ]),
    );
}

export function ReplaceBrindorPlaceholders(values: CommandForm): CommandForm {
    const [own] = LocalDeviceInstances.value;
    return own === undefined ? values : (ReplaceBrindorPlaceholder(values, false, own) as CommandForm);
}

/** Of a new time in a schedule: that of the others, or else of the Schedule that the form writes to. */
function datatypeOfNewTime(rows: readonly CommandForm[], form: CommandForm): number | undefined {
    const { objectType, objectInstance } = form;
    const contextPath = BuildNetworkKey(form, textOf(objectType), textOf(objectInstance));
    return SharedDatatype(rows) ?? ScheduleValueForContext({ objectType, contextPath }, GetObjectProperties)?.dataType;
}

/** A new row of a list, behind those that it holds. */
export function BuildDefaultRow({ key, itemFields }: FieldDefinition, rows: readonly CommandForm[], form: CommandForm) {
    const cells = (itemFields ?? []).map(
        item => [item.key, item.defaultValue ?? (item.inputType === 'checkbox' ? false : '')] as const,
    );
    const row = ReplaceBrindorPlaceholders(Object.fromEntries(cells));
    const dataType = key === 'timeValues' ? datatypeOfNewTime(rows, form) : undefined;
    return dataType === undefined ? row : { ...row, dataType };
}

/** The user's setting, as far as the page's field goes. */
function apduTimeoutMs(): number {
    const { min, max } = TRANSFER_SETTINGS.apduTimeoutMs;
    return Math.round(Math.min(Math.max(SettingSeconds('apduTimeout') * 1000, min), max));
}

/** A page's own defaults, made to fit this program, its network and the schedule that the window was opened on. */
function fittedDefaults(page: CommandDefinition, context: CommandForm): CommandForm {
    const form = ReplaceBrindorPlaceholders(BuildDefaultParametersForCommand(page.name));
    if (Array.isArray(form.timeValues))
        form.timeValues = ApplyScheduleValue(form.timeValues, ScheduleValueForContext(context, GetObjectProperties));
    form.networkType = page.lockedNetworkType ?? ActiveNetworkType.value ?? form.networkType;
    if (form.networkType === 'MSTP') form.connectionString = '';
    // A procedure has a time of its own.
    if ('timeoutMs' in form && !page.fieldOverrides.timeoutMs) form.timeoutMs = apduTimeoutMs();
    return form;
}

/** `overrides` come from the tree and from the page before. A field that the user can't change takes none of them. */
export function BuildDefaultParameterState(page: CommandDefinition, overrides: CommandForm, context: CommandForm): CommandForm {
    const defaults = fittedDefaults(page, context);
    const form = { ...defaults, ...overrides };
    const hosted = LocalDeviceInstances.value;
    for (const { key, ignoresContext, readOnlyReason, optionsSource } of GetFieldDefinitionsForCommand(page.name)) {
        if (ignoresContext || readOnlyReason) form[key] = defaults[key];
        if (optionsSource !== 'localDeviceInstances' || hosted.length === 0) continue;
        const wanted = page.sendAsFollowsTree ? (overrides[key] ?? form[key]) : form[key];
        form[key] = hosted.find(instance => instance === Number(wanted)) ?? hosted[0];
    }
    // The instance of an Analog Output says nothing about which Schedule to overwrite.
    if ('objectType' in overrides && form.objectType !== overrides.objectType) form.objectInstance = defaults.objectInstance;
    if ('expectingReply' in form) form.expectingReply = page.isConfirmedRequest;
    return form;
}
