/** The values of the pages that write something constructed. Texts go as typed: the client's encoder checks them. */
import { GetFieldDefinitionsForCommand } from '../BACnetCommandDefinitions';
import { CHANNEL_OBJECT_TYPE } from '../Catalogue/Blocks';
import { IsValueIn, MatchesVisibleWhen, type CommandForm } from '../Conditions';
import type { CommandDefinition } from '../Definitions';
import { Flags, MapValues, NormalizeListRows, Numbers, ToNumberOrClean, Without, WithTypedValue, type Form } from './Values';

export const CHANNEL_VALUE_TYPES: readonly string[] = ['lightingCommand', 'colorCommand', 'xyColor'];

export const CONSTRUCTED_TEXT_KEYS: ReadonlySet<string> = new Set([
    ...['algorithm', 'valueType', 'covCriteria', 'periodKind', 'hostKind', 'date', 'time', 'startDate', 'endDate'],
    ...['ipAddress', 'hostName', 'bitmask', 'alarmValues', 'faultValues', 'value'],
]);

/** Each key is the form's, or "key:formKey" where the two differ. */
export function PickPresent(source: Form, keys: string): CommandForm {
    const picked = keys
        .split(/\s+/)
        .map(entry => entry.split(':') as [string, string?])
        .map(([key, from = key]) => [key, source[from]] as const);
    return MapValues(Object.fromEntries(picked), (value, key) =>
        CONSTRUCTED_TEXT_KEYS.has(key) ? value : ToNumberOrClean(value),
    );
}

const picking = (keys: string) => (form: Form) => PickPresent(form, keys);

export const BuildReference = picking(`objectType:refObjectType objectInstance:refObjectInstance
    propertyIdentifier:refPropertyIdentifier arrayIndex:refArrayIndex deviceInstance:refDeviceInstance`);

export const CONSTRUCTED_VALUE_BUILDERS: Readonly<Record<string, (form: Form) => CommandForm>> = {
    lightingCommand: picking('operation targetLevel rampRate stepIncrement fadeTime priority:commandPriority'),
    colorCommand: picking(`operation targetColorX targetColorY targetColorTemperature fadeTime
        rampRate:colorRampRate stepIncrement:colorStepIncrement`),
    xyColor: picking('x y'),
    dateRange: picking('startDate endDate'),
    dateTime: picking('date time'),
    deviceObjectPropertyReference: BuildReference,
    weeklySchedule: form => ({ timeValues: NormalizeListRows(form.timeValues) }),
    specialEvent: form => ({
        ...PickPresent(form, 'periodKind date startDate endDate month weekOfMonth dayOfWeek calendarInstance eventPriority'),
        timeValues: NormalizeListRows(form.timeValues),
    }),
    dateList: form => ({ entries: form.entries ?? [] }),
    hostNPort: picking('hostKind ipAddress hostName port'),
    eventParameters: form => ({
        ...PickPresent(form, 'algorithm timeDelay lowLimit highLimit lowDiffLimit highDiffLimit deadband covCriteria increment'),
        ...PickPresent(form, 'bitmask alarmValues notificationThreshold previousNotificationCount'),
        selectedFlags: {
            inAlarm: Boolean(form.flagInAlarm),
            fault: Boolean(form.flagFault),
            overridden: Boolean(form.flagOverridden),
            outOfService: Boolean(form.flagOutOfService),
        },
        reference: BuildReference(form),
    }),
    timerStateChangeValue: form => WithTypedValue(PickPresent(form, 'kind:stateChangeKind dataType value date time'), form.value),
    faultParameters: form => ({
        ...PickPresent(form, 'algorithm valueType minNormalValue maxNormalValue faultValues'),
        reference: BuildReference(form),
    }),
};

export function WithoutHiddenFields(page: CommandDefinition, form: Form): CommandForm {
    const hidden = GetFieldDefinitionsForCommand(page.name).filter(({ visibleWhen }) => !MatchesVisibleWhen(visibleWhen, form));
    // A field that the page never has can still be in the form, put there by whoever opened the window.
    const absent = Object.keys(page.fieldOverrides).filter(key => page.fieldOverrides[key]?.hidden);
    return Without(form, ...hidden.map(({ key }) => key), ...absent);
}

export function BuildConstructedWritePayload(page: CommandDefinition, wholeForm: Form): CommandForm {
    const form = WithoutHiddenFields(page, wholeForm);
    const valueType = page.constructedValueType ?? '';
    return {
        ...Numbers(form, 'objectType', 'objectInstance', 'propertyIdentifier'),
        ...Flags(form, 'usePropertyArrayIndex', 'usePriority'),
        ...(Boolean(form.usePropertyArrayIndex) && Numbers(form, 'propertyArrayIndex')),
        ...(Boolean(form.usePriority) && Numbers(form, 'priority')),
        writeAsChannelValue: CHANNEL_VALUE_TYPES.includes(valueType) && IsValueIn(form.objectType, [CHANNEL_OBJECT_TYPE]),
        valueType,
        value: CONSTRUCTED_VALUE_BUILDERS[valueType]?.(form) ?? {},
    };
}
