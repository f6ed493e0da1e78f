/** Which fields of a form become which parameters of its task. The network key is added by the caller. */
import type { CommandForm } from '../Conditions';
import type { ActionConstant, CommandDefinition, PayloadAdapter } from '../Definitions';
import { BuildConstructedWritePayload } from './Constructed';
import * as DateTimes from './DateTimes';
import { BuildDirectParametersPayload } from './Direct';
import { BuildListElementPayload } from './Lists';
import { Flags, Numbers, Only, ToNumberOrClean, Without, type Form } from './Values';

export interface Adapter {
    parameters: (form: Form, page: CommandDefinition) => CommandForm;
    /** Where the form chooses among several actions. */
    action?: (form: Form) => ActionConstant;
    refusal?: (form: Form) => string;
    /** The fields that name the key's object, if they aren't `objectType` and `objectInstance`. */
    objectStem?: string;
}

export function GetMessagePriority(value: unknown): unknown {
    if (value === 'urgent') return 1;
    return value === 'normal' ? 0 : (ToNumberOrClean(value) ?? 0);
}

export function BuildTextMessagePayload(form: Form): CommandForm {
    const messageClass = ToNumberOrClean(form.messageClass);
    return {
        sourceDeviceInstance: ToNumberOrClean(form.sourceDevice),
        useMessageClass: messageClass !== undefined,
        ...(typeof messageClass === 'number'
            ? { messageClassUnsigned: messageClass }
            : { messageClassUnsigned: 0, messageClassString: messageClass }),
        messagePriority: GetMessagePriority(form.messagePriority),
        message: form.message,
        ...Flags(form, 'broadcast'),
    };
}

const subscription = (more: (form: Form) => CommandForm): Adapter => ({
    objectStem: 'monitoredObject',
    parameters: form => ({
        ...Numbers(form, 'subscriberProcessIdentifier', 'monitoredObjectType', 'monitoredObjectInstance'),
        ...more(form),
    }),
});
const terms = (form: Form) => ({ ...Flags(form, 'issueConfirmedNotifications'), ...Numbers(form, 'lifetime') });
const monitoredProperty = (form: Form) => ({
    monitoredPropertyIdentifier: ToNumberOrClean(form.propertyIdentifier),
    ...Flags(form, 'usePropertyArrayIndex'),
    ...(Boolean(form.usePropertyArrayIndex) && Numbers(form, 'propertyArrayIndex')),
});

const createsByType = (form: Form) => form.createMode === 'Object Type';
const findsByName = (form: Form) => form.whoHasMode === 'Object Name';

export const ADAPTERS: Record<PayloadAdapter, Adapter> = {
    directParameters: { parameters: BuildDirectParametersPayload },
    createObject: {
        parameters: form =>
            Without(BuildDirectParametersPayload(form), 'createMode', ...(createsByType(form) ? ['objectInstance'] : [])),
        action: form => `EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_${createsByType(form) ? 'TYPE' : 'IDENTIFIER'}`,
    },
    whoHas: {
        parameters: form =>
            Without(
                BuildDirectParametersPayload(form),
                'whoHasMode',
                ...(findsByName(form) ? ['objectType', 'objectInstance'] : ['objectName']),
            ),
        action: form => `EVENT_BACNET_CLIENT_SEND_WHO_HAS_WITH_OBJECT_${findsByName(form) ? 'NAME' : 'IDENTIFIER'}`,
    },
    covSubscription: subscription(terms),
    covCancelSubscription: subscription(() => ({ issueConfirmedNotifications: false, lifetime: 0 })),
    covProperty: subscription(form => ({
        ...terms(form),
        ...monitoredProperty(form),
        ...Flags(form, 'useCovIncrement'),
        ...(Boolean(form.useCovIncrement) && Numbers(form, 'covIncrement')),
    })),
    covCancelPropertySubscription: subscription(monitoredProperty),
    covNotification: {
        parameters: form => ({
            ...Flags(form, 'broadcast'),
            initiatingDeviceInstance: ToNumberOrClean(form.deviceInstance),
            monitoredObjectType: ToNumberOrClean(form.objectType),
            monitoredObjectInstance: ToNumberOrClean(form.objectInstance),
            ...Numbers(form, 'propertyIdentifier'),
        }),
    },
    timeSynchronization: {
        parameters: (form, page) => DateTimes.BuildTimeSynchronizationPayload(form, page.name === 'SendUTCTimeSynchronization'),
        refusal: DateTimes.DescribeMissingTypedDateTime,
    },
    reinitializeDevice: { parameters: form => ({ ...Numbers(form, 'reinitializedStateOfDevice'), ...Only(form, 'password') }) },
    deviceCommunicationControl: {
        parameters: form => ({
            ...Numbers(form, 'enableDisable'),
            ...Flags(form, 'useTimeDuration'),
            ...(Boolean(form.useTimeDuration) && Numbers(form, 'timeDuration')),
            ...Only(form, 'password'),
        }),
    },
    textMessage: { parameters: BuildTextMessagePayload },
    readRange: { parameters: DateTimes.BuildReadRangePayload, action: DateTimes.GetReadRangeEventNameConstant },
    acknowledgeAlarm: { parameters: DateTimes.BuildAcknowledgeAlarmPayload },
    listElement: { parameters: BuildListElementPayload },
    constructedWrite: { parameters: (form, page) => BuildConstructedWritePayload(page, form) },
    eventNotification: {
        parameters: form => ({ ...BuildDirectParametersPayload(form), timeStamp: DateTimes.GetCurrentBACnetDateTime() }),
    },
};
