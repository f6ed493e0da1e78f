/*
 * Finds the codec type for a property from its object type, its number and an optional array
 * index. The property's record names a datatype, datatypeOf looks that up in the table, and
 * formsOf derives from it a type for the whole value and one for a single element. Those forms are
 * kept per record, so they are built on first use and shared afterwards. findPropertyType then
 * selects the whole, an element or the count of elements; a property without a record gives
 * undefined.
 */
import { propertyRecord, type PropertyRecord } from '../../../Enumerations/Lookup';
import { asMember, listOf } from '../Codec/Constructed';
import * as primitives from '../Codec/Primitives';
import type { Type } from '../Codec/Type';
import * as access from './Access';
import * as authorization from './Authorization';
import * as common from './Common';
import * as events from './Events';
import * as lifts from './Lifts';
import * as links from './Links';
import * as logs from './Logs';
import * as objects from './Objects';
import { readAccessResult, readAccessSpecification } from './Properties';
import * as schedules from './Schedules';
import { anyValue, unread } from './Values';

/** The datatypes of properties by their name in the standard. Enumerations need no row. */
export const propertyDatatypes: Readonly<Record<string, Type<unknown>>> = {
    BOOLEAN: primitives.boolean,
    Unsigned: primitives.unsigned,
    INTEGER: primitives.signed,
    REAL: primitives.real,
    Double: primitives.double,
    OctetString: primitives.octetString,
    CharacterString: primitives.characterString,
    BitString: primitives.bitString,
    Date: primitives.date,
    Time: primitives.time,
    BACnetObjectIdentifier: primitives.objectIdentifier,
    ...objects.optionals,
    Any: anyValue,
    BACnetAccessRule: access.accessRule,
    BACnetAccessToken: authorization.accessToken,
    BACnetAccumulatorRecord: objects.accumulatorRecord,
    BACnetActionList: objects.actionList,
    BACnetAddressBinding: objects.addressBinding,
    BACnetAssignedAccessRights: access.assignedAccessRights,
    BACnetAssignedLandingCalls: lifts.assignedLandingCalls,
    BACnetAuditLogRecord: logs.auditLogRecord,
    BACnetAuthenticationFactor: events.authenticationFactor,
    BACnetAuthenticationFactorFormat: access.authenticationFactorFormat,
    BACnetAuthenticationPolicy: access.authenticationPolicy,
    BACnetAuthorizationPolicy: authorization.authorizationPolicy,
    BACnetAuthorizationScopeDescription: authorization.authorizationScopeDescription,
    BACnetAuthorizationServer: authorization.authorizationServer,
    BACnetAuthorizationStatus: authorization.authorizationStatus,
    BACnetBDTEntry: links.bdtEntry,
    BACnetCalendarEntry: schedules.calendarEntry,
    BACnetChannelValue: objects.channelPresentValue,
    BACnetClientCOV: objects.clientCov,
    BACnetColorCommand: common.colorCommand,
    BACnetCOVMultipleSubscription: objects.covMultipleSubscription,
    BACnetCOVSubscription: objects.covSubscription,
    BACnetCredentialAuthenticationFactor: access.credentialAuthenticationFactor,
    BACnetDailySchedule: schedules.dailySchedule,
    BACnetDateRange: schedules.dateRange,
    BACnetDateTime: common.dateTime,
    BACnetDestination: schedules.destination,
    BACnetDeviceObjectPropertyReference: common.deviceObjectPropertyReference,
    BACnetDeviceObjectReference: common.deviceObjectReference,
    BACnetEventLogRecord: logs.eventLogRecord,
    BACnetEventNotificationSubscription: objects.eventNotificationSubscription,
    BACnetEventParameter: events.eventParameter,
    BACnetFaultParameter: events.faultParameter,
    BACnetFDTEntry: links.fdtEntry,
    BACnetHealth: links.health,
    BACnetHostNPort: common.hostNPort,
    BACnetLandingCallStatus: lifts.landingCallStatus,
    BACnetLandingDoorStatus: lifts.landingDoorStatus,
    BACnetLiftCarCallList: lifts.liftCarCallList,
    BACnetLightingCommand: common.lightingCommand,
    BACnetLogMultipleRecord: logs.logMultipleRecord,
    BACnetLogRecord: logs.logRecord,
    BACnetNameValue: objects.nameValue,
    BACnetNameValueCollection: objects.nameValueCollection,
    BACnetObjectPropertyReference: common.objectPropertyReference,
    BACnetObjectSelector: objects.objectSelector,
    BACnetPortPermission: links.portPermission,
    BACnetPrescale: objects.prescale,
    BACnetPriorityArray: objects.priorityArray,
    BACnetProcessIdSelection: objects.processIdSelection,
    BACnetPropertyAccessResult: objects.propertyAccessResult,
    BACnetRecipient: common.recipient,
    BACnetRouterEntry: links.routerEntry,
    BACnetScale: objects.scale,
    BACnetSCDirectConnection: links.directConnection,
    BACnetSCFailedConnectionRequest: links.failedConnectionRequest,
    BACnetSCHubConnection: links.hubConnection,
    BACnetSCHubFunctionConnection: links.hubFunctionConnection,
    BACnetSetpointReference: common.setpointReference,
    BACnetShedLevel: objects.shedLevel,
    BACnetSpecialEvent: schedules.specialEvent,
    BACnetStageLimitValue: objects.stageLimitValue,
    BACnetTimerStateChangeValue: objects.timerStateChangeValue,
    BACnetTimeStamp: common.timeStamp,
    BACnetValueSource: common.valueSource,
    BACnetVMACEntry: links.vmacEntry,
    BACnetVTSession: objects.vtSession,
    BACnetxyColor: common.xyColor,
    ReadAccessResult: readAccessResult,
    ReadAccessSpecification: readAccessSpecification,
};

/** The datatype of a property's value, or of one element of an array or a list. */
export function datatypeOf({ ReducedDatatype, PrimitiveDatatype }: PropertyRecord): Type<unknown> | undefined {
    // Enumerations are made from their name on the spot, which is why the table has no rows for
    // them.
    if (PrimitiveDatatype === 'Enumerated') return primitives.enumeration(ReducedDatatype);
    // The more specific name is tried first, and the primitive datatype serves where the table has
    // no row for it. If both fail the result is undefined; formsOf then falls back to anyValue,
    // while the test reports it.
    return propertyDatatypes[ReducedDatatype] ?? propertyDatatypes[PrimitiveDatatype];
}

/** How the tree has a property's value: whole, and one element by its index. */
interface Forms {
    /**
     * Used when no array index is given.
     */
    whole: Type<unknown>;
    /**
     * Used for one element. For a property that is neither array nor list it is the same type as
     * the whole.
     */
    element: Type<unknown>;
    /**
     * True for arrays, where index 0 asks for the number of elements; a list has no such count.
     */
    hasCount: boolean;
}

/** Records are shared by all object types that agree on a property, so there are few. */
const forms = new WeakMap<PropertyRecord, Forms>();

const LOG_BUFFER = 131;
const AUDIT_LOG = 61;
/**
 * Shared by all arrays. The call works this early because alone is a function declaration, which
 * is hoisted.
 */
const count = alone(primitives.unsigned);

/**
 * Example for an array property: no index gives the whole list type, index 0 the count, index 3
 * the type of one element.
 */
export function findPropertyType(
    objectType: number,
    property: number,
    arrayIndex: number | undefined,
): Type<unknown> | undefined {
    // Comes before the check for logs, so an object type that has no log buffer gives undefined
    // there too.
    const record = propertyRecord(objectType, property);
    if (!record) return undefined;
    // Who shows a log has a reader for the records; only those of an Audit Log are left to the tree.
    if (property === LOG_BUFFER && objectType !== AUDIT_LOG) return unread;
    // The record itself is the key. Two object types that share a record therefore get the very
    // same forms, and an entry can go once its record is no longer in use.
    let form = forms.get(record);
    if (!form) forms.set(record, (form = formsOf(record)));
    // Compared with undefined and not by truth, because 0 is a valid index.
    if (arrayIndex === undefined) return form.whole;
    // Index 0 has its special meaning just for arrays; otherwise it gets the element's type like
    // any other index.
    return arrayIndex === 0 && form.hasCount ? count : form.element;
}

/**
 * Runs once per record, when findPropertyType has no forms for it yet.
 */
function formsOf(record: PropertyRecord): Forms {
    // A datatype without a row is still read, as any value, instead of making the property
    // unknown.
    const type = datatypeOf(record) ?? anyValue;
    // Compared by identity, which works because datatypeOf returns the object from the table. A
    // priority array already is a list, so wrapping it in listOf as below would nest it twice; its
    // slots have a type of their own that notes the priority.
    if (type === objects.priorityArray) return { whole: alone(type), element: alone(objects.priorityValue), hasCount: true };
    // These two are used as they are, without a member named after the datatype around them; all
    // others are wrapped by alone.
    const element = type === anyValue || type === common.setpointReference ? type : alone(type);
    const isList = record.IsArray || record.IsList;
    // The list is made from the bare type, not from the wrapped element. A single value uses the
    // element for both forms, and a list that is no array gets hasCount false.
    return { whole: isList ? listOf(type, { alwaysArray: true, uncounted: true }) : element, element, hasCount: record.IsArray };
}

/** A value under the name of its datatype. */
function alone(type: Type<unknown>): Type<unknown> {
    // Needs a type with a name: a new row in the table whose type has none would have no member to
    // stand under.
    return asMember(type.name!, type);
}
