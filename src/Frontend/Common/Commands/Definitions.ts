/** The records that describe the pages of the commands window. They draw nothing and send nothing. */
import { DEFAULT_BRINDOR_DEVICE_INSTANCE } from '../../../Common/BuildSettings';
import type { NetworkTypeName } from '../../../Common/NetworkKey';
import type { TASK_ACTIONS } from '../../../Common/TaskActions';
import type { CWidth } from '../../../Common/taskParameters';
import { GetLocalization } from '../../lang/Localization';
import type { TextPattern } from '../Validators/TypedValue';
import type { CommandForm, Condition } from './Conditions';

export type InputType = 'text' | 'number' | 'select' | 'checkbox' | 'list' | 'textarea' | 'password';

export interface FieldOption {
    value: string | number;
    label: string;
}

export interface FieldDefinition {
    key: string;
    label: string;
    inputType: InputType;
    /** A required checkbox must be ticked, a required list needs a row. */
    required: boolean;
    defaultValue: unknown;
    options: readonly (FieldOption | string | number)[];
    enumName: string | null;
    min: number | null;
    max: number | null;
    /** The width that the value is narrowed to on the wire. */
    cWidth: CWidth | null;
    placeholder: string;
    /** Stands beside the entry, also once that is filled. */
    unit: string;
    helpText: string;
    visibleWhen: Condition | null;
    readOnlyReason: string | null;
    /** The columns of a list; their conditions look at the row. */
    itemFields: readonly FieldDefinition[] | null;
    /** Null leaves the list editor's own limit. */
    maxItems: number | null;
    real: boolean;
    /** The form that a text must have. */
    pattern: TextPattern | null;
    allowEmptyWhen: Condition | null;
    checkboxLabel: string;
    mono: boolean;
    optionsSource: 'localDeviceInstances' | 'discoveredFileObjects' | null;
    /** Keeps its own value whatever is selected in the tree, or was typed on the page before. */
    ignoresContext: boolean;
    allowOtherValue: boolean;
    hexMaxBytes: number | null;
    openFromFile: boolean;
    /** A plain checkbox in place of an on/off switch. */
    keepCheckbox: boolean;
    addBrindorRow: boolean;
    toggleLabels: { on: string; off: string } | null;
}

export interface PageField extends FieldDefinition {
    sectionKey: string;
    sectionLabel: string;
}

export interface ParameterSection {
    key: string;
    label: string;
    description: string;
    fields: readonly FieldDefinition[];
}

export type FieldOverrides = Readonly<Record<string, Partial<FieldDefinition> & { hidden?: boolean }>>;
export type ActionConstant = keyof typeof TASK_ACTIONS;
export type PayloadAdapter = (typeof COMMAND_PAYLOAD_ADAPTERS)[keyof typeof COMMAND_PAYLOAD_ADAPTERS];
export type CustomPageName =
    | 'ReadPropertyMulti'
    | 'WritePropertyMulti'
    | 'BackupRestoreProcedure'
    | 'SCCertificateProcedure'
    | 'CovSubscriptions'
    | 'TestSequences';

/** What a page's own check needs to know beyond its form. */
export interface CommandSurroundings {
    /** The devices that this program hosts, its own first. */
    localDeviceInstances?: readonly (number | string)[];
}

export interface CommandDefinition {
    name: string;
    title: string;
    category: string;
    nativeFunction: string;
    backendEvent: ActionConstant | null;
    /** Section keys, in the order shown. */
    sections: readonly string[];
    description: string;
    longDescription: string;
    defaultParameters: Readonly<CommandForm>;
    payloadAdapter: PayloadAdapter | null;
    sendDisabledReason: string;
    isConfirmedRequest: boolean;
    /** The kind of message, where neither "Confirmed" nor "Unconfirmed" fits. */
    messageType: string;
    /** The device that a notification is sent as follows the tree, if this program hosts the selected one. */
    sendAsFollowsTree: boolean;
    lockedNetworkType: NetworkTypeName | null;
    /** A view that takes the send bar's place and sends for itself. */
    customPageComponent: CustomPageName | null;
    requiresTestTool: boolean;
    constructedValueType: string | null;
    /** Why the fields don't go together, or the empty text. */
    crossFieldCheck: ((form: Readonly<CommandForm>, surroundings?: CommandSurroundings) => string) | null;
    serviceName: string;
    reply: string;
    sendWarning: string | ((form: Readonly<CommandForm>) => string) | null;
    isDestructive: boolean | ((form: Readonly<CommandForm>) => boolean);
    /** Unconfirmed, and yet for one address only. */
    unicastOnly: boolean;
    fieldOverrides: FieldOverrides;
}

export const COMMAND_PAYLOAD_ADAPTERS = {
    DIRECT_PARAMETERS: 'directParameters',
    CREATE_OBJECT: 'createObject',
    COV_SUBSCRIPTION: 'covSubscription',
    COV_CANCEL_SUBSCRIPTION: 'covCancelSubscription',
    COV_CANCEL_PROPERTY_SUBSCRIPTION: 'covCancelPropertySubscription',
    TIME_SYNCHRONIZATION: 'timeSynchronization',
    REINITIALIZE_DEVICE: 'reinitializeDevice',
    DEVICE_COMMUNICATION_CONTROL: 'deviceCommunicationControl',
    TEXT_MESSAGE: 'textMessage',
    READ_RANGE: 'readRange',
    COV_PROPERTY: 'covProperty',
    COV_NOTIFICATION: 'covNotification',
    WHO_HAS: 'whoHas',
    ACKNOWLEDGE_ALARM: 'acknowledgeAlarm',
    LIST_ELEMENT: 'listElement',
    CONSTRUCTED_WRITE: 'constructedWrite',
    EVENT_NOTIFICATION: 'eventNotification',
} as const;

/** The catalogue is written in English; the table of interface texts may word any of it otherwise. */
const lookUp = (path: string, literal: string) => literal && GetLocalization(path, 'en', literal);
export const CatalogueText = (path: string, literal: string) => lookUp(`Frontend.BACnetCommands.${path}`, literal);
export const FieldLabel = (id: string, literal: string) => lookUp(`commandFields.labels.${id}`, literal);
export const FieldHelp = (id: string, literal: string) => lookUp(`help.commandFields.${id}`, literal);
export const FieldCheckboxLabel = (id: string, literal: string) => lookUp(`commandFields.checkboxLabels.${id}`, literal);

export function FieldToggleLabels(key: string): FieldDefinition['toggleLabels'] {
    const absent = ' ';
    const on = lookUp(`commandFields.toggleLabels.${key}.on`, absent);
    const off = lookUp(`commandFields.toggleLabels.${key}.off`, absent);
    return on === absent || off === absent ? null : { on, off };
}

const category = (key: string, literal: string) => CatalogueText(`Categories.${key}`, literal);

export const COMMAND_CATEGORIES = Object.freeze({
    DISCOVERY: category('Discovery', 'Discovery'),
    PROPERTY: category('PropertyAccess', 'Property Access'),
    COV: category('ChangeOfValue', 'Change of Value'),
    ROUTING: category('RoutingAndTables', 'Routing and Tables'),
    OBJECT: category('ObjectManagement', 'Object Management'),
    ALARM: category('AlarmsAndEvents', 'Alarms and Events'),
    FILE: category('FileAccess', 'File Access'),
    LIGHTING: category('LightingAndGroups', 'Lighting and Groups'),
    SCHEDULING: category('Scheduling', 'Scheduling'),
    TIME: category('TimeSynchronization', 'Time Synchronization'),
    DEVICE: category('DeviceControl', 'Device Control'),
    MESSAGE: category('TextMessages', 'Text Messages'),
    ADVANCED: category('Advanced', 'Advanced'),
});
export const COMMAND_CATEGORY_ORDER: readonly string[] = Object.freeze(Object.values(COMMAND_CATEGORIES));

/** As a default it stands for our own device, whose instance is known only at run time. */
export const BRINDOR_DEVICE_PLACEHOLDER = DEFAULT_BRINDOR_DEVICE_INSTANCE;
export const BRINDOR_DEVICE_FIELD_KEYS: readonly string[] = [
    'deviceInstance',
    'sourceDevice',
    'initiatingDeviceInstance',
    'recipientDeviceInstance',
];

export const REASON_REQUIRES_TESTTOOL =
    'Not available in this edition: this command needs the test-tool edition of the Quorvane BACnet Brindor.';
export const REASON_NEEDS_STACK_BINDING = 'Set automatically by the Brindor; not adjustable per request.';
export const REASON_NO_STACK_API = REASON_NEEDS_STACK_BINDING;

export function Frozen<Value>(value: Value): Value {
    if (typeof value === 'object' && value !== null && !Object.isFrozen(value))
        Object.values(Object.freeze(value)).forEach(Frozen);
    return value;
}

/** Through JSON, which also takes the page's reactive records. */
export const PlainCopy = <Value>(value: Value): Value =>
    typeof value === 'object' && value !== null ? (JSON.parse(JSON.stringify(value)) as Value) : value;

type Given<Whole, Needed extends keyof Whole> = Pick<Whole, Needed> & Partial<Whole>;

export function createFieldDefinition(given: Given<FieldDefinition, 'key' | 'label' | 'inputType'>): FieldDefinition {
    return Frozen({
        required: false,
        defaultValue: null,
        options: [],
        enumName: null,
        min: null,
        max: null,
        cWidth: null,
        placeholder: '',
        unit: '',
        helpText: '',
        visibleWhen: null,
        readOnlyReason: null,
        itemFields: null,
        maxItems: null,
        real: false,
        pattern: null,
        allowEmptyWhen: null,
        checkboxLabel: '',
        mono: false,
        optionsSource: null,
        ignoresContext: false,
        allowOtherValue: false,
        hexMaxBytes: null,
        openFromFile: false,
        keepCheckbox: false,
        addBrindorRow: false,
        ...given,
        toggleLabels: given.inputType === 'checkbox' && !given.keepCheckbox ? FieldToggleLabels(given.key) : null,
    });
}

export function createCommandDefinition(given: Given<CommandDefinition, 'name' | 'title' | 'category'>): CommandDefinition {
    const text = (part: string, literal = '') => CatalogueText(`Commands.${given.name}.${part}`, literal);
    return Frozen({
        nativeFunction: given.name,
        backendEvent: null,
        sections: [],
        defaultParameters: {},
        payloadAdapter: null,
        sendDisabledReason: '',
        isConfirmedRequest: false,
        messageType: '',
        sendAsFollowsTree: false,
        lockedNetworkType: null,
        customPageComponent: null,
        requiresTestTool: false,
        constructedValueType: null,
        crossFieldCheck: null,
        serviceName: '',
        sendWarning: null,
        isDestructive: false,
        unicastOnly: false,
        fieldOverrides: {},
        ...given,
        title: text('Title', given.title),
        description: text('Description', given.description),
        longDescription: text('LongDescription', given.longDescription),
        reply: text('Reply', given.reply),
    });
}
