import { EncodeError } from '../Codec/DecodeError';
import { HIGHEST_INSTANCE } from '../Codec/Primitives';
import { encode } from '../Codec/Type';
import { unconfirmedServices } from '../Messages/Services';
import {
    A5,
    A6ThenBroadcast,
    A7,
    A7Uncounted,
    characterSet,
    dateTime,
    device,
    flag,
    made,
    object,
    octets,
    record,
    string,
    text,
    u16,
    u32,
    u8,
    uncountedOctets,
    unread,
    when,
    whole,
} from './Arguments';
import { countedElements, priorityOf, propertyOf } from './Elements';
import * as groups from './Groups';
import { changeListEntry, propertyEntry } from './Packed';
import { send, unconfirmed } from './Send';
import { rawValue } from './Values';

const MSTP_PORT = 58;
const instance = whole(0, HIGHEST_INSTANCE);
const limits = [instance('deviceInstanceRangeLowLimit'), instance('deviceInstanceRangeHighLimit')] as const;
const wantedObject = record('object', [object('objectIdentifier')]);
const wantedName = record('object', [text('objectName')]);
const identity = [u16('vendorId'), string('modelName'), string('serialNumber')] as const;

/** Every row names the arguments in the order in which callers pass them. */
export const unconfirmedSends = {
    SendWhoIs: unconfirmed('whoIs', [A7]),
    SendWhoIsWithLimits: unconfirmed('whoIs', [...limits, A7]),
    SendIAm: send([u32('device'), A7], false, ({ device, to }, outbox) => {
        const body = outbox.hosted.iAm(device, to.port);
        const sender = outbox.hosted.node?.(device);
        return body !== undefined && outbox.sendUnconfirmed(to, unconfirmedServices.iAm.choice, body, { sender });
    }),
    SendIHave: unconfirmed('iHave', [device('deviceIdentifier'), object('objectIdentifier'), text('objectName'), A7]),
    SendWhoHasWithObjectIdentifier: unconfirmed('whoHas', [wantedObject, A7]),
    SendWhoHasWithObjectIdentifierAndLimits: unconfirmed('whoHas', [...limits, wantedObject, A7]),
    SendWhoHasWithObjectName: unconfirmed('whoHas', [wantedName, A7, characterSet]),
    SendWhoHasWithObjectNameAndLimits: unconfirmed('whoHas', [...limits, wantedName, A7, characterSet]),
    SendWhoAmI: unconfirmed('whoAmI', [...identity, A5, characterSet, characterSet]),
    SendYouAre: unconfirmed('youAre', [
        made([...identity, when([unread, device('deviceIdentifier')]), when([uncountedOctets('macAddress')]), A5], values => {
            if (values.macAddress && values.to.port !== MSTP_PORT) throw new EncodeError('Only MS/TP takes a MAC address.');
            return values;
        }),
        characterSet,
        characterSet,
    ]),
    SendUnconfirmedCOVNotification: unconfirmed('unconfirmedCovNotification', [...groups.covNotification, A7]),
    SendUnconfirmedCOVNotificationMultiple: unconfirmed('unconfirmedCovNotificationMultiple', [
        ...groups.covNotificationMultiple,
        A7,
    ]),
    SendUnsubscribedUnconfirmedCOVNotification: send(
        [
            device('initiatingDeviceIdentifier'),
            u32('subscriberProcessIdentifier'),
            object('monitoredObjectIdentifier'),
            u32('timeRemaining'),
            countedElements('entries', propertyEntry),
            A6ThenBroadcast,
        ],
        false,
        ({ entries, to, ...notification }, outbox) => {
            const { initiatingDeviceIdentifier: device, monitoredObjectIdentifier: object } = notification;
            const listOfValues = entries.map(entry => {
                const property = propertyOf(entry);
                const { propertyIdentifier, propertyArrayIndex } = property;
                const value = outbox.hosted.value(
                    device.instance,
                    object.type,
                    object.instance,
                    propertyIdentifier,
                    propertyArrayIndex,
                );
                if (!value)
                    throw new EncodeError(
                        `Object ${object.type}, ${object.instance} of device ${device.instance} hosts no property ${propertyIdentifier}.`,
                    );
                return { ...property, value };
            });
            const { choice, request } = unconfirmedServices.unconfirmedCovNotification;
            const sender = outbox.hosted.node?.(device.instance);
            return outbox.sendUnconfirmed(to, choice, encode(request, { ...notification, listOfValues }), { sender });
        },
    ),
    SendUnconfirmedEventNotification: unconfirmed('unconfirmedEventNotification', [...groups.eventNotification, A7]),
    SendUnconfirmedEventNotificationWithEventValues: unconfirmed('unconfirmedEventNotification', [
        ...groups.eventNotificationWithForm,
        groups.changeOfState,
        A7,
    ]),
    SendUnconfirmedEventNotificationWithOutOfRangeValues: unconfirmed('unconfirmedEventNotification', [
        ...groups.eventNotificationWithForm,
        groups.outOfRange,
        A7,
    ]),
    SendUnconfirmedAuditNotification: unconfirmed('unconfirmedAuditNotification', [groups.auditNotification, A7Uncounted]),
    SendWriteGroup: unconfirmed('writeGroup', [
        whole(1, 0xffffffff)('groupNumber'),
        whole(1, 16)('writePriority'),
        made([countedElements('entries', changeListEntry)], ({ entries }) => ({
            changeList: entries.map(({ channel, overridingPriority, datatype, value }) => ({
                channel,
                overridingPriority: priorityOf(overridingPriority),
                value: rawValue(datatype, value),
            })),
        })),
        when([flag('inhibitDelay')]),
        A7,
    ]),
    SendTimeSynchronization: unconfirmed('timeSynchronization', [dateTime, A7]),
    SendUTCTimeSynchronization: unconfirmed('utcTimeSynchronization', [dateTime, A7]),
    SendUnconfirmedTextMessage: unconfirmed('unconfirmedTextMessage', [...groups.textMessage, A7, characterSet, characterSet]),
    SendUnconfirmedPrivateTransfer: unconfirmed('unconfirmedPrivateTransfer', [...groups.privateTransfer, A7]),
    SendUnconfirmedRequestRaw: send(
        [u8('service'), octets('body'), A7, whole(0, 3)('priority'), u8('hopCount')],
        false,
        ({ service, body, to, priority, hopCount }, outbox) =>
            outbox.sendUnconfirmed(to, service, body, { network: { priority, hopCount } }),
    ),
};
