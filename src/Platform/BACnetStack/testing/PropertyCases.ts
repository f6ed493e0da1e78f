/*
 * Builds a table of BACnet property values in encoded form, each paired with the text a decoder's
 * tree should give for them. Names are resolved to numbers, the numbers to a datatype, and the
 * datatype turns plain JavaScript values into octets; the outline beside them is written by hand
 * and passes through unchanged. Two wrappers copy a finished case, one to narrow it to an array
 * element and one to mark it as beyond tshark's judgement. The sample values are shared by many
 * cases, so altering one means altering the outlines that show it. The table is built while the
 * module loads, so an exception during encoding fails the import and not a single case.
 */
import { enumerationValue, propertyRecord } from '../../../Enumerations/Lookup';
import { utf8 } from '../Codec/CharacterSets';
import { encode, type ValueOf } from '../Codec/Type';
import type { eventParameter, faultParameter } from '../Types/Events';
import { datatypeOf } from '../Types/PropertyTypes';
import { any } from './Frames';

/** The value of a property as a device sends it, and the outline of its `PropertyValue` in the decoded tree. */
export interface PropertyCase {
    /**
     * Object type and property name joined by a space, with the index appended for an element, as
     * in `binary-output priority-array[8]`. It isn't a unique key: the two `loop
     * setpoint-reference` cases share a name, and so do the event parameter cases.
     */
    name: string;
    /**
     * Number from the `BACnetObjectType` enumeration, needed next to the property because the same
     * property has different datatypes in different objects.
     */
    objectType: number;
    /**
     * Number from the `BACnetPropertyIdentifier` enumeration; `present-value`, for example, is 85,
     * the number the sample references below also carry.
     */
    property: number;
    /**
     * Elements of an array or list follow one another directly, with no count or separator between
     * them. For a case with an `arrayIndex` these are the octets of that element alone.
     */
    octets: Uint8Array;
    /**
     * Nodes are separated by a comma without a space; a comma followed by a space belongs to the
     * text of one value, as in `analogValue, 1`. Absent optional fields leave no trace, and an
     * empty string leaves nothing after its comma, as in `[Off,]`. Inside a constructed value, a
     * name that occurs once stands without brackets and a repeated one gets them:
     * `LifeSafetyState:alarm` against `LifeSafetyState:[preAlarm,fault]`. Reals keep a decimal, so
     * 50 reads `50.0` as a Real and `50` as an unsigned number.
     */
    outline: string;
    /**
     * Absent when the case covers the whole property. Zero is a real index, the one that asks for
     * the length of the array, so test for `undefined` and not for a falsy value.
     */
    arrayIndex?: number;
    /** Why tshark 4.0 can't judge the value. */
    unjudged?: string;
}

/** `values` are the elements of an array or a list, or the one value. */
function property(objectType: string, name: string, values: readonly unknown[], outline: string): PropertyCase {
    // The `!` here and on the next two lines silences the compiler and checks nothing at run time.
    // The names must therefore match the enumerations exactly, in their hyphenated spelling, and
    // the object type must have a record for the property.
    const type = enumerationValue('BACnetObjectType', objectType)!;
    // Looked up separately from the object type, since identifiers are shared between objects:
    // `present-value` gives the same number for `analog-value`, `group` and `color`.
    const identifier = enumerationValue('BACnetPropertyIdentifier', name)!;
    // The pair decides the datatype, not the property alone. `present-value` is a Real in
    // `analog-value`, a list of read results in `group`, a pair of coordinates in `color` and a
    // channel value in `channel`. For arrays and lists such as `state-text` or `object-list` this
    // is the datatype of one element, which is why the values are encoded one at a time.
    const datatype = datatypeOf(propertyRecord(type, identifier)!)!;
    // Two texts for `state-text` are two values, encoded separately and joined. `priority-array`
    // is different: its datatype covers the sixteen slots together, so that case passes one value
    // which is itself an array, hence the double brackets there. An empty `values` gives zero
    // octets, which suits cases whose octets are replaced afterwards. Since `values` is
    // `unknown[]`, a misspelt field in a literal isn't caught by the compiler here.
    const octets = Buffer.concat(values.map(value => encode(datatype, value)));
    // `arrayIndex` and `unjudged` are left out, so a plain case stands for the whole property and
    // is open to comparison with tshark until a wrapper says otherwise.
    return { name: `${objectType} ${name}`, objectType: type, property: identifier, octets, outline };
}

/**
 * Narrows a case to one array element. The caller supplies octets that are already encoded,
 * because index 0 doesn't have the element's datatype: `state-text[0]` is the unsigned count 3,
 * while `state-text[1]` is the character string `Off`. The outline is kept from `whole`, so it
 * must describe the element and not the array. Callers pass `[]` as the values of `whole`, as its
 * octets are dropped.
 */
function element(arrayIndex: number, octets: Uint8Array, whole: PropertyCase): PropertyCase {
    // The spread comes first so that the new name, index and octets replace those of `whole`;
    // placed last it would bring back the old name and the empty octets. The original case isn't
    // modified.
    return { ...whole, name: `${whole.name}[${arrayIndex}]`, arrayIndex, octets };
}

/**
 * Shared by the authorization cases of `device` whose datatypes tshark doesn't know.
 * `authorization-scope` sits among them in the table without this mark, so the reason goes with
 * the datatype and not with the group.
 */
const tooNew = 'This datatype is newer than tshark.';
/**
 * Used where tshark prints raw octets in place of named fields, which leaves nothing to compare
 * the outline with. The case still carries its full expected outline.
 */
const noDissector = 'tshark shows the octets of this datatype.';
/**
 * The mark depends on the property, not on the sample value. `subordinate-list` and `value-source`
 * encode the same `deviceReference` and stay unmarked, while `positive-access-rules` and
 * `authentication-policy-list` need it.
 */
const otherReference = 'tshark takes a device object reference for a reference to a property.';

/**
 * Takes the reason first so that it stays readable in front of a long nested case. Reasons that
 * apply to a single case are written in place in the table, as for `landing-calls`.
 */
function unjudged(reason: string, value: PropertyCase): PropertyCase {
    // Copies the case and adds the reason; octets and outline stay as they were, so the case can
    // still be checked against the outline without tshark.
    return { ...value, unjudged: reason };
}

/**
 * Encoded Null, standing for an unused slot in a priority array and for a schedule entry that
 * gives up its value. It is already in octets, as `any` results are, so it fits where a field
 * accepts a value of an open type. `NoValue` in the timer case is something else and is built from
 * its own raw octet.
 */
const empty = any(0, null);
/**
 * The year counts from 1900, so 126 is 2026, and weekdays start with Monday as 1, so 4 is
 * Thursday. The weekday is encoded as given, not computed, and must be kept in step with the date:
 * outlines print it as `September, 17, 2026, Thursday`.
 */
const date = { year: 126, month: 9, day: 17, weekday: 4 };
/**
 * Date made of special values: 255 matches any year or weekday, month 13 means the odd months and
 * day 32 the last day of the month. It prints as `Odd months, Last day, Any, Any`, and because it
 * isn't a calendar date, it would show up a decoder that converts dates to a `Date` object.
 */
const pattern = { year: 255, month: 13, day: 32, weekday: 255 };
/**
 * Prints as `14:30:05.00`. The single-digit second and the zero hundredths make the outline depend
 * on padding to two digits.
 */
const time = { hour: 14, minute: 30, second: 5, hundredths: 0 };
/**
 * 255 leaves a field unspecified, here the second and the hundredths, so the outline reads
 * `07:30:**.**`. The hour below ten also covers the leading zero.
 */
const anySecond = { hour: 7, minute: 30, second: 255, hundredths: 255 };
/**
 * The property names must stay `date` and `time`, because the shorthand takes them from the
 * constants above and the encoder receives them as field names.
 */
const dateTime = { date, time };
/**
 * Object type 8 is a device, printed as `device, 1001`. Object identifiers print the type and the
 * instance as one value.
 */
const device = { type: 8, instance: 1001 };
/**
 * Type 2 is an analog value, printed as `analogValue, 1`. It is the target of the references
 * below, so a change of type would alter a large share of the outlines.
 */
const object = { type: 2, instance: 1 };
/**
 * Type 4 is a binary output. The group, global group and command cases need it, because their
 * `any(9, 1)` carries no name for its enumeration: with `present-value` of a binary output it can
 * be read as `BinaryPV:active`. In `schedule-default`, with no such context, the same value reads
 * `Unknown Enumeration Value (1)`.
 */
const output = { type: 4, instance: 1 };
/**
 * Property 85 is `presentValue`. The optional array index is left out, so outlines end after the
 * property identifier. One case spreads this object and adds a `deviceIdentifier`, which its
 * outline shows last.
 */
const reference = { objectIdentifier: object, propertyIdentifier: 85 };
/**
 * Names a device and an object but no property, which sets it apart from `reference`. The outline
 * shows the device first.
 */
const deviceReference = { deviceIdentifier: device, objectIdentifier: object };
/**
 * Six octets: four of an IPv4 address, then the port, 0xBAC0, which is 47808. Cases that need a
 * bare address or mask take `subarray(0, 4)`, giving `0xC000020A`, and the virtual address takes
 * three octets, `0xC00002`. Those are views of this same memory, so writing to one would change
 * the others. It also serves as a plain octet string for a signature and a credential value.
 */
const macAddress = Uint8Array.of(0xc0, 0, 2, 10, 0xba, 0xc0);
/**
 * Placed both as a field called `deviceAddress` or `remoteVtAddress` and, through the shorthand `{
 * address }`, as the chosen alternative of a recipient or value source. In the second use the
 * constant's name selects the alternative, so renaming it would break those cases.
 */
const address = { networkNumber: 5, macAddress };
/**
 * Class 7 prints as `communication` and code 30 as `timeout`. The constant's name is also used as
 * the field name in the connection cases.
 */
const error = { errorClass: 7, errorCode: 30 };
/**
 * The inner `recipient` is a choice, with the key `device` selecting the alternative. COV
 * subscriptions nest the whole object, so their outline has `Recipient:{Recipient:{...}}`; the
 * notification forwarder spreads it into a flat entry, where `Recipient` appears once.
 */
const recipient = { recipient: { device }, processIdentifier: 3 };
/**
 * The host is a choice between a name and an IP address. This covers the name; the broadcast
 * distribution table covers the address with a literal of its own and the same port.
 */
const hostNPort = { host: { name: utf8('hub.test') }, port: 47808 };
/**
 * State 1 prints as `connected`. It holds just the fields that the hub and direct connection
 * entries have in common, so it is spread into them. The second direct connection sets
 * `connectionState: 3` after the spread, which makes it `failedToConnect`; before the spread, that
 * 3 would be overwritten by 1.
 */
const connection = { connectionState: 1, connectTimestamp: dateTime, disconnectTimestamp: dateTime };
/**
 * Kept apart from `connection` because the peer fields are optional: the primary hub status and
 * the failed direct connection leave them out, and their outlines go without them. The UUID is 16
 * octets long and so prints as 32 hexadecimal digits; another length would change the outline.
 */
const peer = { peerAddress: hostNPort, peerVmac: macAddress, peerUuid: new Uint8Array(16) };
/**
 * `standard` is a bit string, printed first bit first as `b110`. Two entries in `extended` make
 * the outline use the bracketed form, `[a,b]`; with one, the brackets would go.
 */
const scope = { standard: [true, true, false], extended: [utf8('a'), utf8('b')] };
/**
 * Prints as `Origin:sameNetwork` and `Authentication:certified`. The zero is a real value that
 * must be encoded, unlike an absent field.
 */
const constraint = { origin: 1, authentication: 0 };
/**
 * Decision 9 prints as `deniedScope`. This is the successful authentication entry with a client
 * and details; the authorization failure in the same case is written out separately so that it can
 * have an address in place of both.
 */
const event = { timestamp: dateTime, client: { device: 7, authenticated: true }, decision: 9, decisionDetails: utf8('No') };
/**
 * Format type 3 prints as `simpleNumber16`, while the format class remains a plain number, 0.
 */
const factor = { formatType: 3, formatClass: 0, value: macAddress };

/**
 * A separate constant so that event parameters can take it by shorthand; in their outlines it
 * appears as `TimeDelay:10`.
 */
const timeDelay = 10;
/**
 * One set of numbers for four out-of-range algorithms that encode them differently. Real and
 * double print `LowLimit:5.0`, signed and unsigned print `LowLimit:5`. Whole, non-negative numbers
 * are needed for that, so the signed case overrides `lowLimit` with -5 after the spread to cover a
 * negative value. `unsignedRange` has no deadband and writes its own limits.
 */
const limits = { timeDelay, lowLimit: 5, highLimit: 30, deadband: 1 };
/**
 * Prints as `b101`. Its pattern reads the same in both directions, so a reversed bit order
 * wouldn't show here; `status-flags`, with `b0100`, does reveal one.
 */
const bits = [true, false, true];

/**
 * Gives the value a checked type, which `property` can't do with `unknown`, so a misspelt field or
 * alternative is a compile error. The value is an object with one key, and that key selects the
 * event algorithm: `{ changeOfDiscreteValue: { timeDelay } }` gives
 * `ChangeOfDiscreteValue:{TimeDelay:10}`. It is wrapped in an array because `property` expects a
 * list of values, here of length one. The cases share one name, so the outline tells them apart.
 */
const eventParameters = (value: ValueOf<typeof eventParameter>, outline: string) =>
    property('event-enrollment', 'event-parameters', [value], outline);
/**
 * The counterpart for fault algorithms, with the same one-key choice and compile-time check. An
 * alternative without content is written with `null`, as in `{ none: null }`, and prints `None:`
 * with nothing after the colon.
 */
const faultParameters = (value: ValueOf<typeof faultParameter>, outline: string) =>
    property('event-enrollment', 'fault-parameters', [value], outline);

/**
 * Order has no effect on the cases, as none refers to another. To add one, write the values, then
 * the exact outline, and wrap the case if tshark can't judge it. Several cases exist for an edge:
 * property 600 has no name, a loop setpoint without a reference gives `{}`, and an empty day gives
 * `{}` while an empty event list gives `{_count:0}`. In `changeOfState`, `tag` picks the meaning
 * of `value`: 1 is `active` under tag 1 and `true` under tag 0. Date and time joined under one tag
 * name read as a single `DateTime`.
 */
export const propertyCases: PropertyCase[] = [
    property('analog-value', 'present-value', [72.5], `{Real:72.5}`),
    property('analog-input', 'status-flags', [[false, true, false, false]], `{BitString:b0100}`),
    property('analog-input', 'units', [62], `{EngineeringUnits:degreesCelsius}`),
    property('device', 'object-list', [device, object], `{ObjectIdentifier:[device, 1001,analogValue, 1]}`),
    property(
        'device',
        'property-list',
        [76, 85, 600],
        `{PropertyIdentifier:[objectList,presentValue,Unknown Enumeration Value (600)]}`,
    ),
    property('device', 'segmentation-supported', [3], `{Segmentation:noSegmentation}`),
    property('device', 'vendor-identifier', [343], `{UnsignedInteger:343}`),
    property(
        'device',
        'device-address-binding',
        [{ deviceIdentifier: device, deviceAddress: address }],
        `{AddressBinding:[{DeviceIdentifier:device, 1001,DeviceAddress:{NetworkNumber:5,MacAddress:0xC000020ABAC0}}]}`,
    ),
    property('multi-state-output', 'state-text', [utf8('Off'), utf8('')], `{CharacterString:[Off,]}`),
    element(0, any(2, 3), property('multi-state-output', 'state-text', [], `{UnsignedInteger:3}`)),
    element(1, any(7, utf8('Off')), property('multi-state-output', 'state-text', [], `{CharacterString:Off}`)),
    property(
        'binary-output',
        'priority-array',
        [[empty, any(9, 1), ...new Array<Uint8Array>(14).fill(empty)]],
        `{PriorityArray:{PriorityValue:[{_priority:1,Null:},{_priority:2,Enumerated:active},{_priority:3,Null:},{_priority:4,Null:},{_priority:5,Null:},{_priority:6,Null:},{_priority:7,Null:},{_priority:8,Null:},{_priority:9,Null:},{_priority:10,Null:},{_priority:11,Null:},{_priority:12,Null:},{_priority:13,Null:},{_priority:14,Null:},{_priority:15,Null:},{_priority:16,Null:}]}}`,
    ),
    element(8, any(9, 1), property('binary-output', 'priority-array', [], `{PriorityValue:{_priority:8,Enumerated:active}}`)),
    property(
        'schedule',
        'weekly-schedule',
        [
            {
                daySchedule: [
                    { time: anySecond, value: any(4, 21) },
                    { time, value: any(11, time) },
                ],
            },
            { daySchedule: [] },
        ],
        `{BACnetDailySchedule:[{BACnetTimeValue:[{Time:07:30:**.**,Real:21.0},{Time:14:30:05.00,TIME:14:30:05.00}]},{}]}`,
    ),
    property(
        'schedule',
        'exception-schedule',
        [
            {
                period: { calendarReference: { type: 6, instance: 1 } },
                listOfTimeValues: [{ time, value: empty }],
                eventPriority: 10,
            },
            { period: { calendarEntry: { date: pattern } }, listOfTimeValues: [], eventPriority: 16 },
        ],
        `{SpecialEvent:[{CalendarReference:calendar, 1,TimeValue:{Time:14:30:05.00,Null:},EventPriority:10},{CalendarEntry:{Date:Odd months, Last day, Any, Any},EventPriority:16}]}`,
    ),
    property('schedule', 'schedule-default', [any(9, 1)], `{Enumerated:Unknown Enumeration Value (1)}`),
    property(
        'schedule',
        'effective-period',
        [{ startDate: date, endDate: date }],
        `{DateRange:{StartDate:September, 17, 2026, Thursday,EndDate:September, 17, 2026, Thursday}}`,
    ),
    property(
        'schedule',
        'list-of-object-property-references',
        [{ ...reference, deviceIdentifier: device }],
        `{DeviceObjectPropertyReference:[{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue,DeviceIdentifier:device, 1001}]}`,
    ),
    property(
        'calendar',
        'date-list',
        [{ date }, { dateRange: { startDate: date, endDate: pattern } }, { weekNDay: Uint8Array.of(255, 6, 1) }],
        `{CalendarEntry:[{Date:September, 17, 2026, Thursday},{DateRange:{StartDate:September, 17, 2026, Thursday,EndDate:Odd months, Last day, Any, Any}},{WeekNDay:0xFF0601}]}`,
    ),
    property('file', 'modification-date', [dateTime], `{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}}`),
    property(
        'analog-value',
        'event-time-stamps',
        [{ dateTime }, { time }, { sequenceNumber: 4 }],
        `{TimeStamp:[{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}},{Time:14:30:05.00},{SequenceNumber:4}]}`,
    ),
    property(
        'loop',
        'setpoint-reference',
        [{ setpointReference: reference }],
        `{ObjectPropertyReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}`,
    ),
    property('loop', 'setpoint-reference', [{}], `{}`),
    property(
        'loop',
        'manipulated-variable-reference',
        [reference],
        `{ObjectPropertyReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}`,
    ),
    property(
        'structured-view',
        'subordinate-list',
        [deviceReference],
        `{DeviceObjectReference:[{DeviceIdentifier:device, 1001,ObjectIdentifier:analogValue, 1}]}`,
    ),
    property(
        'group',
        'list-of-group-members',
        [{ objectIdentifier: object, listOfPropertyReferences: [{ propertyIdentifier: 85 }] }],
        `{ReadAccessSpecification:[{ObjectIdentifier:analogValue, 1,ListOfPropertyReferences:{_count:1,PropertyReference:{PropertyIdentifier:presentValue}}}]}`,
    ),
    property(
        'group',
        'present-value',
        [
            {
                objectIdentifier: output,
                listOfResults: [
                    { propertyIdentifier: 85, result: { propertyValue: any(9, 1) } },
                    { propertyIdentifier: 9000, result: { propertyAccessError: error } },
                ],
            },
        ],
        `{ReadAccessResult:[{ObjectIdentifier:binaryOutput, 1,ListOfResults:{_count:2,ReadResult:[{PropertyIdentifier:presentValue,PropertyValue:{BinaryPV:active}},{PropertyIdentifier:Unknown Enumeration Value (9000),PropertyAccessError:{ErrorClass:communication,ErrorCode:timeout}}]}}]}`,
    ),
    property(
        'global-group',
        'present-value',
        [
            {
                objectIdentifier: output,
                propertyIdentifier: 85,
                deviceIdentifier: device,
                accessResult: { propertyValue: any(9, 1) },
            },
        ],
        `{PropertyAccessResult:[{ObjectIdentifier:binaryOutput, 1,PropertyIdentifier:presentValue,DeviceIdentifier:device, 1001,PropertyValue:{BinaryPV:active}}]}`,
    ),
    property('analog-value', 'current-command-priority', [{ value: 8 }], `{OptionalUnsigned:{Unsigned:8}}`),
    property('analog-value', 'current-command-priority', [{ null: null }], `{OptionalUnsigned:{Null:}}`),
    property('trend-log', 'client-cov-increment', [{ realIncrement: 0.5 }], `{BACnetCov:{RealIncrement:0.5}}`),
    property('trend-log', 'client-cov-increment', [{ defaultIncrement: null }], `{BACnetCov:{DefaultIncrement:}}`),
    property('accumulator', 'scale', [{ floatScale: 0.1 }], `{Scale:{FloatScale:0.1}}`),
    property('accumulator', 'prescale', [{ multiplier: 2, moduloDivide: 5 }], `{Prescale:{Multiplier:2,ModuloDivide:5}}`),
    property(
        'accumulator',
        'logging-record',
        [{ timestamp: dateTime, presentValue: 5, accumulatedValue: 99, accumulatorStatus: 0 }],
        `{AccumulatorRecord:{Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},PresentValue:5,AccumulatedValue:99,AccumulatorStatus:Unknown Enumeration Value (0)}}`,
    ),
    property('load-control', 'requested-shed-level', [{ amount: 2.5 }], `{ShedLevel:{Amount:2.5}}`),
    property(
        'command',
        'action',
        [
            {
                action: [
                    {
                        objectIdentifier: output,
                        propertyIdentifier: 85,
                        propertyValue: any(9, 1),
                        priority: 8,
                        quitOnFailure: true,
                        writeSuccessful: false,
                    },
                ],
            },
        ],
        `{ActionList:[{Action:{ActionCommand:{ObjectIdentifier:binaryOutput, 1,PropertyIdentifier:presentValue,PropertyValue:{BinaryPV:active},Priority:8,QuitOnFailure:true,WriteSuccessful:false}}}]}`,
    ),
    property(
        'staging',
        'stages',
        [{ limit: 10, values: [true, false], deadband: 1 }],
        `{StageLimitValue:[{Limit:10.0,Values:b10,Deadband:1.0}]}`,
    ),
    property(
        'timer',
        'state-change-values',
        [any(4, 1), any(9, 1), Uint8Array.of(8)],
        `{TimerStateChangeValue:[{Real:1.0},{Enumerated:Unknown Enumeration Value (1)},{NoValue:}]}`,
    ),
    property(
        'lighting-output',
        'lighting-command',
        [{ operation: 5, targetLevel: 50, fadeTime: 2000 }],
        `{LightingCommand:{Operation:stepOn,TargetLevel:50.0,FadeTime:2000}}`,
    ),
    property('color', 'present-value', [{ xCoordinate: 0.5, yCoordinate: 0.25 }], `{xyColor:{XCoordinate:0.5,YCoordinate:0.25}}`),
    property(
        'color',
        'color-command',
        [{ operation: 1, targetColor: { xCoordinate: 0.5, yCoordinate: 0.25 } }],
        `{ColorCommand:{Operation:fadeToColor,TargetColor:{XCoordinate:0.5,YCoordinate:0.25}}}`,
    ),
    property('channel', 'present-value', [any(4, 50)], `{ChannelValue:{Value:50.0}}`),
    property(
        'analog-value',
        'value-source',
        [{ object: deviceReference }],
        `{ValueSource:{Object:{DeviceIdentifier:device, 1001,ObjectIdentifier:analogValue, 1}}}`,
    ),
    property(
        'analog-value',
        'value-source-array',
        [{ none: null }, { address }],
        `{ValueSource:[{None:},{Address:{NetworkNumber:5,MacAddress:0xC000020ABAC0}}]}`,
    ),
    property(
        'device',
        'tags',
        [
            { name: utf8('site'), value: any(7, utf8('B7')) },
            { name: utf8('marker') },
            { name: utf8('since'), value: Buffer.concat([any(10, date), any(11, time)]) },
        ],
        `{NameValue:[{Name:site,Value:{CharacterString:B7}},{Name:marker},{Name:since,Value:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}}}]}`,
    ),
    property(
        'structured-view',
        'subordinate-tags',
        [{ members: [{ name: utf8('site') }] }],
        `{NameValueCollection:[{Members:{NameValue:{Name:site}}}]}`,
    ),
    property(
        'notification-class',
        'recipient-list',
        [
            {
                validDays: new Array<boolean>(7).fill(true),
                fromTime: time,
                toTime: time,
                recipient: { address },
                processIdentifier: 1,
                issueConfirmedNotifications: true,
                transitions: [true, false, true],
            },
        ],
        `{Destination:[{ValidDays:b1111111,FromTime:14:30:05.00,ToTime:14:30:05.00,Recipient:{Address:{NetworkNumber:5,MacAddress:0xC000020ABAC0}},ProcessIdentifier:1,IssueConfirmedNotifications:true,Transitions:b101}]}`,
    ),
    property(
        'notification-forwarder',
        'subscribed-recipients',
        [{ ...recipient, issueConfirmedNotifications: true, timeRemaining: 60 }],
        `{EventNotificationSubscription:[{Recipient:{Device:device, 1001},ProcessIdentifier:3,IssueConfirmedNotifications:true,TimeRemaining:60}]}`,
    ),
    property(
        'notification-forwarder',
        'process-identifier-filter',
        [{ processIdentifier: 5 }],
        `{ProcessIdSelection:{ProcessIdentifier:5}}`,
    ),
    unjudged(
        noDissector,
        property(
            'notification-forwarder',
            'port-filter',
            [{ portId: 1, enabled: true }],
            `{PortPermission:[{PortId:1,Enabled:true}]}`,
        ),
    ),
    property(
        'audit-reporter',
        'monitored-objects',
        [{ objectType: 4 }, { object }, { none: null }],
        `{ObjectSelector:[{ObjectType:binaryOutput},{Object:analogValue, 1},{None:}]}`,
    ),
    property(
        'device',
        'active-cov-subscriptions',
        [
            {
                recipient,
                monitoredPropertyReference: reference,
                issueConfirmedNotifications: false,
                timeRemaining: 60,
                covIncrement: 1,
            },
        ],
        `{CovSubscription:[{Recipient:{Recipient:{Device:device, 1001},ProcessIdentifier:3},MonitoredPropertyReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue},IssueConfirmedNotifications:false,TimeRemaining:60,CovIncrement:1.0}]}`,
    ),
    unjudged(
        'tshark leaves out the references.',
        property(
            'device',
            'active-cov-multiple-subscriptions',
            [
                {
                    recipient,
                    issueConfirmedNotifications: false,
                    timeRemaining: 60,
                    maxNotificationDelay: 5,
                    listOfCovSubscriptionSpecifications: [
                        {
                            monitoredObjectIdentifier: object,
                            listOfCovReferences: [{ monitoredProperty: { propertyIdentifier: 85 }, timestamped: true }],
                        },
                    ],
                },
            ],
            `{CovMultipleSubscription:[{Recipient:{Recipient:{Device:device, 1001},ProcessIdentifier:3},IssueConfirmedNotifications:false,TimeRemaining:60,MaxNotificationDelay:5,ListOfCovSubscriptionSpecifications:{_count:1,CovSubscriptionSpecification:{MonitoredObjectIdentifier:analogValue, 1,ListOfCovReferences:{_count:1,CovReference:{MonitoredProperty:{PropertyIdentifier:presentValue},Timestamped:true}}}}}]}`,
        ),
    ),
    property(
        'device',
        'active-vt-sessions',
        [{ localVtSessionId: 1, remoteVtSessionId: 2, remoteVtAddress: address }],
        `{VtSession:[{LocalVtSessionId:1,RemoteVtSessionId:2,RemoteVtAddress:{NetworkNumber:5,MacAddress:0xC000020ABAC0}}]}`,
    ),

    property('network-port', 'ip-address', [macAddress.subarray(0, 4)], `{OctetString:0xC000020A}`),
    property('network-port', 'fd-bbmd-address', [hostNPort], `{HostNPort:{Host:{Name:hub.test},Port:47808}}`),
    property(
        'network-port',
        'bbmd-broadcast-distribution-table',
        [
            {
                bbmdAddress: { host: { ipAddress: macAddress.subarray(0, 4) }, port: 47808 },
                broadcastMask: macAddress.subarray(0, 4),
            },
        ],
        `{BDTEntry:[{BbmdAddress:{Host:{IpAddress:0xC000020A},Port:47808},BroadcastMask:0xC000020A}]}`,
    ),
    property(
        'network-port',
        'bbmd-foreign-device-table',
        [{ bacnetIpAddress: macAddress, timeToLive: 60, remainingTimeToLive: 50 }],
        `{FDTEntry:[{BacnetIpAddress:0xC000020ABAC0,TimeToLive:60,RemainingTimeToLive:50}]}`,
    ),
    property(
        'network-port',
        'routing-table',
        [{ networkNumber: 5, macAddress, status: 0, performanceIndex: 1 }],
        `{RouterEntry:[{NetworkNumber:5,MacAddress:0xC000020ABAC0,Status:Unknown Enumeration Value (0),PerformanceIndex:1}]}`,
    ),
    property(
        'network-port',
        'virtual-mac-address-table',
        [{ virtualMacAddress: macAddress.subarray(0, 3), nativeMacAddress: macAddress }],
        `{VMACEntry:[{VirtualMacAddress:0xC00002,NativeMacAddress:0xC000020ABAC0}]}`,
    ),
    property(
        'network-port',
        'sc-primary-hub-connection-status',
        [connection],
        `{SCHubConnection:{ConnectionState:connected,ConnectTimestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},DisconnectTimestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}}}`,
    ),
    property(
        'network-port',
        'sc-hub-function-connection-status',
        [{ ...connection, ...peer, error, errorDetails: utf8('Lost') }],
        `{SCHubConnection:[{ConnectionState:connected,ConnectTimestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},DisconnectTimestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},PeerAddress:{Host:{Name:hub.test},Port:47808},PeerVmac:0xC000020ABAC0,PeerUuid:0x00000000000000000000000000000000,Error:{ErrorClass:communication,ErrorCode:timeout},ErrorDetails:Lost}]}`,
    ),
    property(
        'network-port',
        'sc-direct-connect-connection-status',
        [
            { uri: utf8('wss://a'), ...connection, ...peer },
            { uri: utf8('wss://b'), ...connection, connectionState: 3, error },
        ],
        `{SCDirectConnection:[{Uri:wss://a,ConnectionState:connected,ConnectTimestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},DisconnectTimestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},PeerAddress:{Host:{Name:hub.test},Port:47808},PeerVmac:0xC000020ABAC0,PeerUuid:0x00000000000000000000000000000000},{Uri:wss://b,ConnectionState:failedToConnect,ConnectTimestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},DisconnectTimestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},Error:{ErrorClass:communication,ErrorCode:timeout}}]}`,
    ),
    property(
        'network-port',
        'sc-failed-connection-requests',
        [{ timestamp: dateTime, peerAddress: hostNPort, error }],
        `{SCFailedConnectionRequest:[{Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},PeerAddress:{Host:{Name:hub.test},Port:47808},Error:{ErrorClass:communication,ErrorCode:timeout}}]}`,
    ),
    property(
        'network-port',
        'current-health',
        [{ timestamp: dateTime, result: error, property: 400, details: utf8('No') }],
        `{Health:{Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},Result:{ErrorClass:communication,ErrorCode:timeout},Property:ipAddress,Details:No}}`,
    ),

    unjudged(
        otherReference,
        property(
            'access-rights',
            'positive-access-rules',
            [{ timeRangeSpecifier: 1, locationSpecifier: 0, location: deviceReference, enable: true }],
            `{AccessRule:[{TimeRangeSpecifier:Unknown Enumeration Value (1),LocationSpecifier:Unknown Enumeration Value (0),Location:{DeviceIdentifier:device, 1001,ObjectIdentifier:analogValue, 1},Enable:true}]}`,
        ),
    ),
    unjudged(
        noDissector,
        property(
            'access-credential',
            'assigned-access-rights',
            [{ assignedAccessRights: deviceReference, enable: true }],
            `{AssignedAccessRights:[{AssignedAccessRights:{DeviceIdentifier:device, 1001,ObjectIdentifier:analogValue, 1},Enable:true}]}`,
        ),
    ),
    unjudged(
        noDissector,
        property(
            'access-credential',
            'authentication-factors',
            [{ disable: 0, authenticationFactor: factor }],
            `{CredentialAuthenticationFactor:[{Disable:none,AuthenticationFactor:{FormatType:simpleNumber16,FormatClass:0,Value:0xC000020ABAC0}}]}`,
        ),
    ),
    unjudged(
        otherReference,
        property(
            'access-point',
            'authentication-policy-list',
            [{ policy: [{ credentialDataInput: deviceReference, index: 1 }], orderEnforced: true, timeout: 5 }],
            `{AuthenticationPolicy:[{Policy:{PolicyEntry:{CredentialDataInput:{DeviceIdentifier:device, 1001,ObjectIdentifier:analogValue, 1},Index:1}},OrderEnforced:true,Timeout:5}]}`,
        ),
    ),
    property(
        'credential-data-input',
        'supported-formats',
        [{ formatType: 2, vendorId: 343, vendorFormat: 1 }],
        `{AuthenticationFactorFormat:[{FormatType:custom,VendorId:343,VendorFormat:1}]}`,
    ),
    unjudged(
        'tshark takes the floor text for an object identifier.',
        property(
            'elevator-group',
            'landing-calls',
            [
                { floorNumber: 2, command: { direction: 3 }, floorText: utf8('Lobby') },
                { floorNumber: 2, command: { destination: 5 } },
            ],
            `{LandingCallStatus:[{FloorNumber:2,Direction:up,FloorText:Lobby},{FloorNumber:2,Destination:5}]}`,
        ),
    ),
    property(
        'lift',
        'assigned-landing-calls',
        [{ landingCalls: [{ floorNumber: 2, direction: 3 }] }],
        `{AssignedLandingCalls:[{LandingCalls:{LandingCall:{FloorNumber:2,Direction:up}}}]}`,
    ),
    property(
        'lift',
        'registered-car-call',
        [{ floorNumbers: [1, 2] }],
        `{LiftCarCallList:[{FloorNumbers:{UnsignedInteger:[1,2]}}]}`,
    ),
    property(
        'lift',
        'landing-door-status',
        [{ landingDoors: [{ floorNumber: 1, doorStatus: 0 }] }],
        `{LandingDoorStatus:[{LandingDoors:{LandingDoor:{FloorNumber:1,DoorStatus:closed}}}]}`,
    ),

    unjudged(
        tooNew,
        property(
            'device',
            'authorization-server',
            [{ authServer: 7, signingKey1: new Uint8Array(32) }],
            `{AuthorizationServer:{AuthServer:7,SigningKey1:0x0000000000000000000000000000000000000000000000000000000000000000}}`,
        ),
    ),
    unjudged(
        tooNew,
        property(
            'device',
            'authorization-status',
            [
                {
                    posture: 2,
                    error,
                    errorSource: reference,
                    errorDetails: utf8('No'),
                    authenticationSuccess: [event],
                    authenticationFailure: [],
                    authorizationSuccess: [],
                    authorizationFailure: [{ timestamp: dateTime, address, decision: 13 }],
                },
            ],
            `{AuthorizationStatus:{Posture:configured,Error:{ErrorClass:communication,ErrorCode:timeout},ErrorSource:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue},ErrorDetails:No,AuthenticationSuccess:{_count:1,AuthenticationEvent:{Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},Client:{Device:7,Authenticated:true},Decision:deniedScope,DecisionDetails:No}},AuthenticationFailure:{_count:0},AuthorizationSuccess:{_count:0},AuthorizationFailure:{_count:1,AuthorizationEvent:{Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},Address:{NetworkNumber:5,MacAddress:0xC000020ABAC0},Decision:deniedOther}}}}`,
        ),
    ),
    unjudged(
        tooNew,
        property(
            'device',
            'authorization-policy',
            [{ clients: [7, 8], scope, constraint, notAfter: dateTime }],
            `{AuthorizationPolicy:[{Clients:{_count:2,UnsignedInteger:[7,8]},Scope:{Standard:b110,Extended:[a,b]},Constraint:{Origin:sameNetwork,Authentication:certified},NotAfter:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}}]}`,
        ),
    ),
    property(
        'device',
        'authorization-scope',
        [{ scopeName: utf8('a'), description: utf8('All') }],
        `{AuthorizationScopeDescription:[{ScopeName:a,Description:All}]}`,
    ),
    unjudged(
        tooNew,
        property(
            'device',
            'authorization-cache',
            [{ issuer: 7, issued: dateTime, client: 8, scope, constraint, keyId: 1, signature: macAddress }],
            `{AccessToken:[{Issuer:7,Issued:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},Client:8,Scope:{Standard:b110,Extended:[a,b]},Constraint:{Origin:sameNetwork,Authentication:certified},KeyId:1,Signature:0xC000020ABAC0}]}`,
        ),
    ),

    eventParameters(
        { changeOfBitstring: { timeDelay, bitmask: bits, listOfBitstringValues: [bits, bits] } },
        `{EventParameter:{ChangeOfBitstring:{TimeDelay:10,Bitmask:b101,ListOfBitstringValues:{_count:2,BitString:[b101,b101]}}}}`,
    ),
    eventParameters(
        {
            changeOfState: {
                timeDelay,
                listOfValues: [
                    { tag: 1, value: 1 },
                    { tag: 0, value: 1 },
                    { tag: 41, value: 3 },
                ],
            },
        },
        `{EventParameter:{ChangeOfState:{TimeDelay:10,ListOfValues:{_count:3,PropertyStates:[{BinaryPV:active},{Boolean:true},{SignedInteger:3}]}}}}`,
    ),
    eventParameters(
        { changeOfValue: { timeDelay, covCriteria: { referencedPropertyIncrement: 0.5 } } },
        `{EventParameter:{ChangeOfValue:{TimeDelay:10,CovCriteria:{ReferencedPropertyIncrement:0.5}}}}`,
    ),
    eventParameters(
        { commandFailure: { timeDelay, feedbackPropertyReference: reference } },
        `{EventParameter:{CommandFailure:{TimeDelay:10,FeedbackPropertyReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}}}`,
    ),
    eventParameters(
        { floatingLimit: { timeDelay, setpointReference: reference, lowDiffLimit: 1, highDiffLimit: 2, deadband: 3 } },
        `{EventParameter:{FloatingLimit:{TimeDelay:10,SetpointReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue},LowDiffLimit:1.0,HighDiffLimit:2.0,Deadband:3.0}}}`,
    ),
    eventParameters(
        { outOfRange: limits },
        `{EventParameter:{OutOfRange:{TimeDelay:10,LowLimit:5.0,HighLimit:30.0,Deadband:1.0}}}`,
    ),
    eventParameters(
        {
            changeOfLifeSafety: {
                timeDelay,
                listOfLifeSafetyAlarmValues: [2],
                listOfAlarmValues: [1, 3],
                modePropertyReference: reference,
            },
        },
        `{EventParameter:{ChangeOfLifeSafety:{TimeDelay:10,ListOfLifeSafetyAlarmValues:{_count:1,LifeSafetyState:alarm},ListOfAlarmValues:{_count:2,LifeSafetyState:[preAlarm,fault]},ModePropertyReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}}}`,
    ),
    eventParameters(
        { extended: { vendorId: 343, extendedEventType: 1, parameters: Buffer.concat([any(4, 1), any(4, 2), any(2, 3)]) } },
        `{EventParameter:{Extended:{VendorId:343,ExtendedEventType:1,Parameters:{Real:[1.0,2.0],UnsignedInteger:3}}}}`,
    ),
    eventParameters(
        { bufferReady: { notificationThreshold: 50, previousNotificationCount: 7 } },
        `{EventParameter:{BufferReady:{NotificationThreshold:50,PreviousNotificationCount:7}}}`,
    ),
    eventParameters(
        { unsignedRange: { timeDelay, lowLimit: 1, highLimit: 2 } },
        `{EventParameter:{UnsignedRange:{TimeDelay:10,LowLimit:1,HighLimit:2}}}`,
    ),
    eventParameters(
        { accessEvent: { listOfAccessEvents: [1, 2], accessEventTimeReference: reference } },
        `{EventParameter:{AccessEvent:{ListOfAccessEvents:{_count:2,AccessEvent:[granted,muster]},AccessEventTimeReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}}}`,
    ),
    eventParameters(
        { doubleOutOfRange: limits },
        `{EventParameter:{DoubleOutOfRange:{TimeDelay:10,LowLimit:5.0,HighLimit:30.0,Deadband:1.0}}}`,
    ),
    eventParameters(
        { signedOutOfRange: { ...limits, lowLimit: -5 } },
        `{EventParameter:{SignedOutOfRange:{TimeDelay:10,LowLimit:-5,HighLimit:30,Deadband:1}}}`,
    ),
    eventParameters(
        { unsignedOutOfRange: limits },
        `{EventParameter:{UnsignedOutOfRange:{TimeDelay:10,LowLimit:5,HighLimit:30,Deadband:1}}}`,
    ),
    eventParameters(
        { changeOfCharacterstring: { timeDelay, listOfAlarmValues: [utf8('Fire')] } },
        `{EventParameter:{ChangeOfCharacterstring:{TimeDelay:10,ListOfAlarmValues:{_count:1,CharacterString:Fire}}}}`,
    ),
    eventParameters(
        { changeOfStatusFlags: { timeDelay, selectedFlags: bits } },
        `{EventParameter:{ChangeOfStatusFlags:{TimeDelay:10,SelectedFlags:b101}}}`,
    ),
    eventParameters({ none: null }, `{EventParameter:{None:}}`),
    eventParameters({ changeOfDiscreteValue: { timeDelay } }, `{EventParameter:{ChangeOfDiscreteValue:{TimeDelay:10}}}`),
    eventParameters(
        { changeOfTimer: { timeDelay, alarmValues: [1, 2], updateTimeReference: reference } },
        `{EventParameter:{ChangeOfTimer:{TimeDelay:10,AlarmValues:{_count:2,TimerState:[running,expired]},UpdateTimeReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}}}`,
    ),
    faultParameters({ none: null }, `{FaultParameter:{None:}}`),
    faultParameters(
        { faultCharacterstring: { listOfFaultValues: [utf8('Fire')] } },
        `{FaultParameter:{FaultCharacterstring:{ListOfFaultValues:{_count:1,CharacterString:Fire}}}}`,
    ),
    faultParameters(
        { faultExtended: { vendorId: 343, extendedFaultType: 1, parameters: any(4, 1) } },
        `{FaultParameter:{FaultExtended:{VendorId:343,ExtendedFaultType:1,Parameters:{Real:1.0}}}}`,
    ),
    faultParameters(
        { faultLifeSafety: { listOfFaultValues: [2], modePropertyReference: reference } },
        `{FaultParameter:{FaultLifeSafety:{ListOfFaultValues:{_count:1,LifeSafetyState:alarm},ModePropertyReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}}}`,
    ),
    faultParameters(
        { faultState: { listOfFaultValues: [{ tag: 7, value: 1 }] } },
        `{FaultParameter:{FaultState:{ListOfFaultValues:{_count:1,PropertyStates:{Reliability:noSensor}}}}}`,
    ),
    faultParameters(
        { faultStatusFlags: { statusFlagsReference: reference } },
        `{FaultParameter:{FaultStatusFlags:{StatusFlagsReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}}}`,
    ),
    faultParameters(
        { faultOutOfRange: { minNormalValue: any(4, 10), maxNormalValue: any(4, 20) } },
        `{FaultParameter:{FaultOutOfRange:{MinNormalValue:{Real:10.0},MaxNormalValue:{Real:20.0}}}}`,
    ),
    faultParameters(
        { faultListed: { faultListReference: reference } },
        `{FaultParameter:{FaultListed:{FaultListReference:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}}}`,
    ),
];
