/*
 * Decides whether a record names a datatype that can be used. Primitive datatypes are given by
 * number and constructed ones by name, so the validator first asks which of the two it has and
 * then checks the range or the list. Like the other request checks it answers true or a localized
 * message.
 */
import { IsFiniteNumber, IsPresent, IsUnsignedIntegerInRange } from '../../../Common/taskParameters';
import { GetLocalization } from '../../lang/Localization';
import type { Verdict } from './ValidatorBACnetParameters';

/**
 * The range starts at 0, so 0 to 12 pass and 13 is refused.
 */
const LAST_PRIMITIVE_DATATYPE = 12;

/** The constructed datatypes. A primitive one is chosen by its number alone. */
export const DATA_TYPES: readonly string[] = `
    AccessRule AccumulatorRecord AcknowledgeAlarmInfo ActionCommand ActionList Address AddressBinding AssignedAccessRights
    AssignedLandingCalls AuditLogRecord AuditLogRecordResult AuditLogQueryParameters AuditNotification AuthenticationFactor
    AuthenticationFactorFormat AuthenticationPolicy CalendarEntry ChannelValue ClientCOV COVMultipleSubscription
    COVSubscription CredentialAuthenticationFactor DailySchedule DateRange DateTime Destination
    DeviceObjectPropertyReference DeviceObjectPropertyValue DeviceObjectReference EventLogRecord
    EventNotificationSubscription EventParameter FaultParameter FDTEntry HostAddress HostNPort LandingCallStatus
    LandingDoorStatus LifeSafetyOperationInfo LightingCommand LogData LogMultipleRecord LogRecord NameValue
    NameValueCollection NotificationParameters ObjectPropertyReference ObjectPropertyValue ObjectSelector OptionalBinaryPV
    OptionalCharacterString OptionalPriorityFilter OptionalReal OptionalUnsigned PortPermission Prescale PriorityArray
    PriorityValue ProcessIdSelection PropertyAccessResult PropertyReference PropertyStates PropertyValue Recipient
    RecipientProcess RouterEntry Scale SetpointReference ShedLevel SpecialEvent StageLimitValue TimerStateChangeValue
    TimeStamp TimeValue ValueSource VMACEntry VTSession ReadAccessResult ReadAccessSpecification WriteAccessSpecification`
    .trim()
    .split(/\s+/);

const refusal = (name: string) => GetLocalization(`Frontend.Common.Validators.DataType.${name}`);

export const ValidatorDataType = {
    key: 'DataType',
    name: 'DataType',
    // The order matters: a missing datatype is caught first, as it would otherwise be turned into
    // text and refused as an unknown name. A missing record ends in the same message.
    function(record?: { datatype?: unknown } | null): Verdict {
        const datatype = record?.datatype;
        if (!IsPresent(datatype)) return refusal('DatatypeRequired');
        // Numeric text counts as a number, so "0" goes on to the range check. "Real" lands here
        // and is refused, because a primitive datatype has no name in the list.
        if (!IsFiniteNumber(datatype)) return DATA_TYPES.includes(String(datatype)) || refusal('DatatypeInvalidStringType');
        return IsUnsignedIntegerInRange(Number(datatype), LAST_PRIMITIVE_DATATYPE) || refusal('DatatypeInvalidNumberType');
    },
};
