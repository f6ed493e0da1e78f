/** Choices, rows, destinations and overrides that several pages share. */
import { BROADCAST_CONNECTION_STRINGS, GLOBAL_BROADCAST_NETWORK } from '../../../../Common/RequestEnvelope';
import { BOUNDS, IsPresent, MAX_UINT32 } from '../../../../Common/taskParameters';
import { MONTH_NAMES, WEEKDAY_NAMES } from '../../../../Common/BACnetDateFormat';
import { OBJECT_TYPE, PROPERTY } from '../../../../Enumerations/Identifiers';
import { IsNumberText, type CommandForm, type Condition } from '../Conditions';
import { Frozen, type FieldDefinition, type FieldOverrides } from '../Definitions';
import * as F from './Fields';

export const CHANNEL_OBJECT_TYPE = OBJECT_TYPE.CHANNEL;
export const TREND_LOG_OBJECT_TYPES: readonly number[] = [20, 27];
export const REAL = 4;
export const OWN_NAME = 'BACnet Brindor';

const anyOr = (any: string, labels: readonly string[]) => Frozen([{ value: 'any', label: any }, ...F.numbered(labels, 1)]);

export const MONTH_OPTIONS = anyOr('Any month', [...MONTH_NAMES, 'Odd months', 'Even months']);
export const WEEK_OF_MONTH_OPTIONS = anyOr('Any week', [
    ...['Days 1-7', 'Days 8-14', 'Days 15-21', 'Days 22-28', 'Days 29-31', 'Last 7 days'],
    ...['7 days before the last 7', '14 days before the last 7', '21 days before the last 7'],
]);
export const DAY_OF_WEEK_OPTIONS = anyOr('Any day', WEEKDAY_NAMES);
export const EVENT_STATE_OPTIONS = Frozen(
    F.numbered(['Normal (0)', 'Fault (1)', 'Off-normal (2)', 'High limit (3)', 'Low limit (4)', 'Life safety alarm (5)']),
);

export const CALENDAR_KINDS = F.named({ date: 'Date', dateRange: 'Date range', weekNDay: 'Week and day' });

/** The fields of a calendar entry, shown by the choice under `kindKey`. */
export function CalendarFields(kindKey: string): FieldDefinition[] {
    const forKind = (kind: string) => F.when(F.is(kindKey, kind));
    const weekNDay = [F.optional, F.preset('any'), forKind('weekNDay')];
    return [
        F.datePattern('date', 'Date', forKind('date')),
        F.datePattern('startDate', 'From', forKind('dateRange'), 'The first day, or *-*-* for no beginning.'),
        F.datePattern('endDate', 'To', forKind('dateRange'), 'The last day, or *-*-* for no end.'),
        F.choice('month', 'Month', MONTH_OPTIONS, ...weekNDay),
        F.choice('weekOfMonth', 'Week', WEEK_OF_MONTH_OPTIONS, ...weekNDay),
        F.choice('dayOfWeek', 'Day', DAY_OF_WEEK_OPTIONS, ...weekNDay),
    ];
}

export const CALENDAR_ENTRY_ITEM_FIELDS = Frozen([
    F.choice('kind', 'Kind', CALENDAR_KINDS, F.preset('date')),
    ...CalendarFields('kind'),
]);

export const NOT_NULL_DATATYPE: Condition = { key: 'dataType', notValues: [0] };
/** An empty Octet String, Character String or Bit String is a value. */
export const TEXT_LIKE_DATATYPE: Condition = { key: 'dataType', values: [6, 7, 8] };

/** `dataType` null: its user has to choose. */
export const ValueFields = (dataType: number | null = REAL, ...shown: Condition[]) => [
    F.enumerated('dataType', 'Datatype', 'BACnetDataTypes', F.range(0, 12), F.preset(dataType), F.when(...shown)),
    F.text('value', 'Value', F.example('e.g. 72.5'), F.when(...shown, NOT_NULL_DATATYPE), { allowEmptyWhen: TEXT_LIKE_DATATYPE }),
];

export const ArrayIndexFields = (max = MAX_UINT32) => [
    F.flag('usePropertyArrayIndex', 'One array element'),
    F.number(
        'propertyArrayIndex',
        'Array index',
        F.range(0, max),
        F.withFlag('usePropertyArrayIndex'),
        'Elements count from 1; 0 is the length.',
    ),
];

export const PRIORITY_FIELDS = [
    F.flag('usePriority', 'With a priority', 'For commandable properties. Without one the device takes 16.'),
    F.number(
        'priority',
        'Priority',
        BOUNDS.priority,
        F.preset(16),
        F.withFlag('usePriority'),
        '1 wins over all others; 8 is the operator.',
    ),
];

export const PropertyValueItemFields = (propertyIdentifier: number, dataType: number) => [
    F.property('propertyIdentifier', 'Property', F.preset(propertyIdentifier)),
    ...ArrayIndexFields(MAX_UINT32 - 1),
    ...PRIORITY_FIELDS,
    ...ValueFields(dataType),
];

export const COV_VALUE_UNSENT_KEYS: readonly string[] = [
    'usePropertyArrayIndex',
    'propertyArrayIndex',
    'usePriority',
    'priority',
];
export const CovNotificationValueItemFields = (propertyIdentifier: number, dataType: number) =>
    PropertyValueItemFields(propertyIdentifier, dataType).filter(({ key }) => !COV_VALUE_UNSENT_KEYS.includes(key));

/** The two fields of an object; `stem` is "object", "monitoredObject" and the like. */
export const ObjectFields = (stem = 'object', label = 'Object', ...traits: F.Trait[]) => [
    F.objectType(`${stem}Type`, `${label} type`, ...traits),
    F.instance(`${stem}Instance`, `${label} instance`, ...traits),
];

export const ReferenceFields = (...traits: F.Trait[]) => [
    ...ObjectFields('refObject', 'Referenced object', ...traits),
    F.property('refPropertyIdentifier', 'Referenced property', F.preset(PROPERTY.PRESENT_VALUE), ...traits),
    F.number('refArrayIndex', 'Referenced array index', BOUNDS.uint32, F.optional, 'Empty for the whole property.', ...traits),
    F.instance('refDeviceInstance', 'Referenced device', F.optional, 'Empty for an object of the same device.', ...traits),
];

export const ProcessIdentifier = (key: string, ...traits: F.Trait[]) =>
    F.number(key, 'Process identifier', BOUNDS.uint32, F.preset(1), 'Tells the receiver which of its tasks is meant.', ...traits);

export const DEFAULT_GLOBAL_BROADCAST_PARAMETERS: Readonly<CommandForm> = Frozen({
    networkType: 'IP',
    broadcast: true,
    connectionString: BROADCAST_CONNECTION_STRINGS.IP,
    destinationNetwork: GLOBAL_BROADCAST_NETWORK,
    destinationNetworkBroadcast: true,
    destinationAddress: '',
});
export const DEFAULT_LOCAL_BROADCAST_PARAMETERS: Readonly<CommandForm> = Frozen({
    ...DEFAULT_GLOBAL_BROADCAST_PARAMETERS,
    destinationNetwork: 0,
    destinationNetworkBroadcast: false,
});
export const DEFAULT_WHO_IS_PARAMETERS: Readonly<CommandForm> = Frozen({
    ...DEFAULT_GLOBAL_BROADCAST_PARAMETERS,
    deviceInstanceRangeLowLimit: BOUNDS.instance.min,
    deviceInstanceRangeHighLimit: BOUNDS.instance.max,
});

export const Overriding = (override: FieldOverrides[string], ...keys: string[]): FieldOverrides =>
    Object.fromEntries(keys.map(key => [key, override]));
export const Hidden = (...keys: string[]) => Overriding({ hidden: true }, ...keys);

/** For messages that no router passes on. */
export const WithoutRoute = (readOnlyReason: string): FieldOverrides =>
    Overriding(
        { ignoresContext: true, readOnlyReason },
        ...['destinationNetwork', 'destinationAddress', 'destinationNetworkBroadcast', 'destinationNetworkAll'],
    );

export const BBMD_ADDRESS_OVERRIDES: FieldOverrides = {
    ...WithoutRoute('A BBMD is asked at its own IP address: no router passes this message on.'),
    connectionString: {
        label: 'BBMD address',
        placeholder: 'e.g. 10.20.0.5:47808',
        helpText: 'The IP address and UDP port of the BBMD, the device that carries broadcasts between IP subnets.',
    },
};
export const NO_PRIORITY = Hidden('usePriority', 'priority');
export const NO_INDEX_OR_PRIORITY = { ...Hidden('usePropertyArrayIndex', 'propertyArrayIndex'), ...NO_PRIORITY };

/** The tree's selection must not reach these fields either, since nobody could put them right. */
export function LockedWriteTarget(objectTypeName: string, propertyName: string): FieldOverrides {
    const readOnlyReason = `This page writes the ${propertyName} of a ${objectTypeName}.`;
    return Overriding({ readOnlyReason, ignoresContext: true }, 'objectType', 'propertyIdentifier');
}

const toChannel = F.is('objectType', CHANNEL_OBJECT_TYPE);
export const CHANNEL_WRITE_OVERRIDES: FieldOverrides = {
    ...Hidden('usePropertyArrayIndex', 'propertyArrayIndex'),
    usePriority: { visibleWhen: toChannel, helpText: 'A Channel passes this priority on to the objects that it writes.' },
    priority: { visibleWhen: [F.ticked('usePriority'), toChannel] },
};

export const IsAbove = (low: unknown, high: unknown) => IsNumberText(low) && IsNumberText(high) && Number(low) > Number(high);
export const IsHalfGiven = (first: unknown, second: unknown) => IsPresent(first) !== IsPresent(second);
