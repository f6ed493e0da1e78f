// The properties of every standard object type: the tables of ASHRAE 135-2024, clause 12.

export interface ObjectTypeSource {
    /** Required. */
    R: string;
    /** Required and writable. */
    W?: string;
    /** Optional, or required only under a condition. */
    O?: string;
    /** Datatypes that differ from the property's usual one: datatype, then the properties. */
    datatypes?: Readonly<Record<string, string>>;
}

/** What every object type has, before its own. */
export const EVERY_OBJECT: ObjectTypeSource = {
    R: 'object-identifier object-name object-type property-list',
    O: 'description tags profile-location profile-name auditable-operations audit-level',
};

/**
 * The lists from here down are text that the templates further below paste into R, O or
 * `datatypes`, so they must be initialised above their first use. Line breaks and indentation
 * inside them do no harm, because the reader splits on runs of white space. This list goes into O
 * throughout and leaves two names to its users: event-state, which is required on an analog-input
 * but optional on a timer, and time-delay, which a trend-log doesn't have at all. Unlike
 * `faultReporting`, it brings time-delay-normal and the two properties that inhibit the event
 * algorithm.
 */
const reporting = `event-detection-enable notification-class event-enable acked-transitions notify-type event-time-stamps
    event-message-texts event-message-texts-config event-algorithm-inhibit-ref event-algorithm-inhibit time-delay-normal
    reliability-evaluation-inhibit`;
/** Properties of object types that report nothing but their reliability. */
const faultReporting = `event-state event-detection-enable notification-class event-enable acked-transitions notify-type
    event-time-stamps event-message-texts event-message-texts-config reliability-evaluation-inhibit`;
/**
 * Goes into O together with `reporting`, and supplies the time-delay that `reporting` leaves out.
 * It fits types that watch a value against a high and a low limit with a deadband. An accumulator
 * has no deadband and a loop compares with error-limit instead, so both spell out their names. The
 * number format isn't settled here: high-limit and low-limit have their usual datatype on an
 * analog-input, but are INTEGER on an integer-value, where deadband is Unsigned. No type gives
 * time-delay or limit-enable a datatype of its own.
 */
const limits = 'time-delay high-limit low-limit deadband limit-enable';
/**
 * Where this list stands decides whether a type must be commandable. The output types, access-door
 * among them, put it in R and present-value in W; the value types put it in O and present-value in
 * R. A name added here therefore becomes required on the former and optional on the latter. A
 * relinquish-default takes the place of present-value when no command is left, so each type that
 * uses this list must name both under the same datatype, as analog-value does with "REAL:
 * 'present-value relinquish-default'".
 */
const commanded = 'priority-array relinquish-default current-command-priority';
/**
 * Goes with `commanded` on the same object types but stays a list of its own, because it is
 * optional even where `commanded` is required: an analog-output has the one in R and the other in
 * O. Types that can be written but have no priority array, such as command, file or staging, name
 * value-source alone and must not get the two arrays from here. The audit-priority-filter has its
 * usual datatype through this list, whereas audit-reporter requires it and gives it the datatype
 * BACnetPriorityFilter.
 */
const commandSource = 'value-source value-source-array last-command-time command-time-array audit-priority-filter';

/**
 * Serves two purposes, so a change here reaches further than the O lists. It is also pasted into
 * `datatypes`, by `numericProperties` and by timer, to give these properties the number format of
 * present-value. A fourth name added here would thus become Unsigned on a timer, INTEGER on an
 * integer-value and Double on a large-analog-value, but would need a usual datatype for
 * analog-input, which doesn't override the list. Types that have just a part of the range, such as
 * accumulator with its max-pres-value, write the names out.
 */
const analogRange = 'min-pres-value max-pres-value resolution';
/**
 * Kept apart from `limits` because the two don't go together everywhere: an analog-output has
 * `limits` without these, and an accumulator has these without the deadband of `limits`. Like
 * `analogRange`, the list is pasted both into O and into `datatypes`. On an accumulator both
 * places are in one entry, so fault-high-limit is optional there and Unsigned; on a
 * pulse-converter, which names no datatype for it, it keeps the usual one. It has to stand above
 * `numericProperties`, whose template reads it as soon as the module loads.
 */
const faultLimits = 'fault-high-limit fault-low-limit';
/**
 * Optional on binary-input, binary-output and binary-value, none of which overrides a datatype in
 * it, so each name here needs a usual datatype; without one, reading the object types throws and
 * the module doesn't load. The times for minimum-off-time and minimum-on-time are left out because
 * a binary-input doesn't have them. A binary-lighting-output has just elapsed-active-time and
 * time-of-active-time-reset from this list and names them itself, so a change to either name must
 * be made there too.
 */
const binaryHistory = `inactive-text active-text change-of-state-time change-of-state-count time-of-state-count-reset
    elapsed-active-time time-of-active-time-reset`;
/**
 * Required on trend-log, event-log and trend-log-multiple. The log-buffer needs an entry in the
 * `datatypes` of each type that uses this list, since the records differ: BACnetLogRecord,
 * BACnetEventLogRecord and BACnetLogMultipleRecord. As the types disagree, a lookup of log-buffer
 * on an unknown object type finds no record. The enable and record-count properties are missing
 * here because these three types have them in W. An audit-log can't use the list: it has no
 * stop-when-full, and its record-count is required without being writable.
 */
const log = `status-flags event-state stop-when-full buffer-size log-buffer total-record-count`;
/**
 * Separate from `log` because these are optional while `log` is required, and because audit-log
 * has them although it writes out its other log properties. All four log types put the list in O
 * directly before `reporting`: the threshold and the counter tell when a notification is due, and
 * the properties in `reporting` tell how it is sent. No type overrides a datatype here, so all
 * three names rely on their usual ones.
 */
const logNotification = 'notification-threshold records-since-notification last-notify-record';
/**
 * Goes into R throughout. Types for which event-state or out-of-service is optional, such as timer
 * and the types made by `plainValue` and `numericValue`, must spell the names out instead. Don't
 * combine it with `faultReporting`, which has event-state too: O is read after R and the last
 * entry wins, so event-state would turn from required to optional without an error. Reliability
 * isn't included because its conformance varies: it is optional on an analog-input but required on
 * an access-door.
 */
const pointState = 'status-flags event-state out-of-service';

/** A value object without alarms of its own: it only carries a value of this datatype. */
const plainValue = (datatype: string, more = ''): ObjectTypeSource => ({
    R: 'present-value status-flags',
    O: `event-state reliability out-of-service ${commanded} ${commandSource} reliability-evaluation-inhibit ${more}`,
    datatypes: { [datatype]: 'present-value relinquish-default' },
});

/** An analog value object of another number format than REAL. */
const numericValue = (datatypes: ObjectTypeSource['datatypes']): ObjectTypeSource => ({
    R: 'present-value status-flags units',
    O: `event-state reliability out-of-service ${commanded} ${commandSource} cov-increment ${limits} ${reporting}
        ${analogRange} ${faultLimits}`,
    datatypes,
});
/**
 * Meant for `datatypes`, not for R or O: these are the properties that share the number format of
 * present-value, and `numericValue` lists every one of them in R or O. With "INTEGER:
 * numericProperties" a high-limit of an integer-value becomes an optional INTEGER. A name must not
 * stand both here and in `numericDistances`: on an integer-value the two have different datatypes,
 * and the later entry would silently win. Where both have the same datatype, as on a
 * large-analog-value, they are joined under one key, since an object literal holds a key just
 * once.
 */
const numericProperties = `present-value relinquish-default high-limit low-limit ${analogRange} ${faultLimits}`;
/** Distances between two values are unsigned where there is no fraction. */
const numericDistances = 'cov-increment deadband';

/**
 * Common part of life-safety-point and life-safety-zone, which spread it first and then set their
 * own fields. A field set after the spread replaces the shared one as a whole, so it has to paste
 * the shared text in again, as both do with `lifeSafety.R`. The point extends O in the same way;
 * the zone sets no O and thereby keeps this one unchanged. The zone also spreads
 * `lifeSafety.datatypes` into its own: with just its BOOLEAN entry, present-value and alarm-values
 * would lose the life safety datatypes given here.
 */
const lifeSafety = {
    R: 'present-value tracking-value reliability accepted-modes silenced operation-expected',
    O: `time-delay life-safety-alarm-values alarm-values fault-values maintenance-required member-of floor-number value-source
        ${reporting}`,
    datatypes: {
        BACnetLifeSafetyState: 'present-value tracking-value',
        'BACnetLIST of BACnetLifeSafetyState': 'alarm-values fault-values',
    },
};

/**
 * Keys and property names must be spelled as in the enumerations BACnetObjectType and
 * BACnetPropertyIdentifier, because the lookup turns them into numbers and files a name it can't
 * find under -1. For each type the properties of every object are read first, then its own, each
 * in the order R, W, O, and a later entry replaces an earlier one: audit-level is optional for
 * every object, but audit-reporter has it in R, so it is required there. A datatype must begin
 * exactly with "BACnetLIST of " or "BACnetARRAY[N] of " to count as a list or an array.
 */
export const OBJECT_TYPE_PROPERTIES: Readonly<Record<string, ObjectTypeSource>> = {
    'analog-input': {
        R: `present-value ${pointState} units`,
        O: `device-type reliability update-interval ${analogRange} cov-increment ${limits} ${reporting} interface-value
            ${faultLimits}`,
        datatypes: { REAL: 'present-value', BACnetOptionalREAL: 'interface-value' },
    },
    'analog-output': {
        W: 'present-value',
        R: `${pointState} units ${commanded}`,
        O: `device-type reliability ${analogRange} cov-increment ${limits} ${reporting} interface-value ${commandSource}`,
        datatypes: { REAL: 'present-value relinquish-default', BACnetOptionalREAL: 'interface-value' },
    },
    'analog-value': {
        R: `present-value ${pointState} units`,
        O: `reliability ${commanded} ${commandSource} cov-increment ${limits} ${reporting} ${analogRange} ${faultLimits}`,
        datatypes: { REAL: 'present-value relinquish-default' },
    },
    'binary-input': {
        R: `present-value ${pointState} polarity`,
        O: `device-type reliability ${binaryHistory} time-delay alarm-value ${reporting} interface-value`,
        datatypes: { BACnetBinaryPV: 'present-value', BACnetOptionalBinaryPV: 'interface-value' },
    },
    'binary-output': {
        W: 'present-value',
        R: `${pointState} polarity ${commanded}`,
        O: `device-type reliability ${binaryHistory} minimum-off-time minimum-on-time time-delay feedback-value ${reporting}
            interface-value ${commandSource}`,
        datatypes: {
            BACnetBinaryPV: 'present-value relinquish-default feedback-value',
            BACnetOptionalBinaryPV: 'interface-value',
        },
    },
    'binary-value': {
        R: `present-value ${pointState}`,
        O: `reliability ${binaryHistory} minimum-off-time minimum-on-time ${commanded} ${commandSource} time-delay alarm-value
            ${reporting}`,
        datatypes: { BACnetBinaryPV: 'present-value relinquish-default' },
    },
    calendar: { R: 'present-value date-list', datatypes: { BOOLEAN: 'present-value' } },
    command: {
        W: 'present-value',
        R: 'in-process all-writes-successful action',
        O: `action-text status-flags reliability value-source ${faultReporting}`,
        datatypes: { Unsigned: 'present-value', 'BACnetARRAY[N] of BACnetActionList': 'action' },
    },
    device: {
        R: `system-status vendor-name vendor-identifier model-name firmware-revision application-software-version
            protocol-version protocol-revision protocol-services-supported protocol-object-types-supported object-list
            max-apdu-length-accepted segmentation-supported apdu-timeout number-of-apdu-retries device-address-binding
            database-revision`,
        O: `location structured-object-list max-segments-accepted vt-classes-supported active-vt-sessions local-time local-date
            utc-offset daylight-savings-status apdu-segment-timeout time-synchronization-recipients max-manager
            max-info-frames configuration-files last-restore-time backup-failure-timeout backup-preparation-time
            restore-preparation-time restore-completion-time backup-and-restore-state active-cov-subscriptions
            subordinate-proxy-enable manual-subordinate-address-binding auto-subordinate-discovery subordinate-address-binding
            last-restart-reason time-of-device-restart restart-notification-recipients utc-time-synchronization-recipients
            time-synchronization-interval align-intervals interval-offset serial-number status-flags reliability
            ${faultReporting} active-cov-multiple-subscriptions audit-notification-recipient device-uuid
            deployed-profile-location authorization-cache authorization-groups authorization-policy authorization-scope
            authorization-server authorization-status max-proxied-i-ams-per-second`,
        datatypes: { 'BACnetARRAY[N] of BOOLEAN': 'subordinate-proxy-enable auto-subordinate-discovery' },
    },
    'event-enrollment': {
        R: `event-type notify-type event-parameters object-property-reference event-state event-enable acked-transitions
            notification-class event-time-stamps event-detection-enable status-flags reliability`,
        O: `event-message-texts event-message-texts-config event-algorithm-inhibit-ref event-algorithm-inhibit
            time-delay-normal fault-type fault-parameters reliability-evaluation-inhibit`,
    },
    file: {
        W: 'archive',
        R: 'file-type file-size modification-date read-only file-access-method',
        O: 'record-count value-source',
    },
    group: {
        R: 'list-of-group-members present-value',
        datatypes: { 'BACnetLIST of ReadAccessResult': 'present-value' },
    },
    loop: {
        R: `present-value ${pointState} output-units manipulated-variable-reference controlled-variable-reference
            controlled-variable-value controlled-variable-units setpoint-reference setpoint action priority-for-writing`,
        O: `reliability update-interval proportional-constant proportional-constant-units integral-constant
            integral-constant-units derivative-constant derivative-constant-units bias maximum-output minimum-output
            cov-increment time-delay error-limit deadband low-diff-limit ${reporting}`,
        datatypes: { REAL: 'present-value' },
    },
    'multi-state-input': {
        R: `present-value ${pointState} number-of-states`,
        O: `device-type reliability state-text time-delay alarm-values fault-values ${reporting} interface-value`,
        datatypes: {
            Unsigned: 'present-value',
            'BACnetLIST of Unsigned': 'alarm-values fault-values',
            BACnetOptionalUnsigned: 'interface-value',
        },
    },
    'multi-state-output': {
        W: 'present-value',
        R: `${pointState} number-of-states ${commanded}`,
        O: `device-type reliability state-text time-delay feedback-value ${reporting} interface-value ${commandSource}`,
        datatypes: {
            Unsigned: 'present-value relinquish-default feedback-value',
            BACnetOptionalUnsigned: 'interface-value',
        },
    },
    'notification-class': {
        R: 'notification-class priority ack-required recipient-list',
        O: `status-flags event-state reliability event-detection-enable event-enable acked-transitions notify-type
            event-time-stamps event-message-texts event-message-texts-config reliability-evaluation-inhibit`,
    },
    program: {
        W: 'program-change',
        R: 'program-state status-flags out-of-service',
        O: `reason-for-halt description-of-halt program-location instance-of reliability ${faultReporting}`,
    },
    schedule: {
        R: `present-value effective-period schedule-default list-of-object-property-references priority-for-writing
            status-flags reliability out-of-service`,
        O: `weekly-schedule exception-schedule ${faultReporting}`,
        datatypes: { Any: 'present-value' },
    },
    averaging: {
        W: 'attempted-samples window-interval window-samples',
        R: 'minimum-value average-value maximum-value valid-samples object-property-reference',
        O: 'minimum-value-timestamp variance-value maximum-value-timestamp',
    },
    'multi-state-value': {
        R: `present-value ${pointState} number-of-states`,
        O: `reliability state-text ${commanded} ${commandSource} time-delay alarm-values fault-values ${reporting}`,
        datatypes: { Unsigned: 'present-value relinquish-default', 'BACnetLIST of Unsigned': 'alarm-values fault-values' },
    },
    'trend-log': {
        W: 'enable record-count',
        R: `${log} logging-type`,
        O: `start-time stop-time log-device-object-property log-interval cov-resubscription-interval client-cov-increment
            reliability align-intervals interval-offset trigger ${logNotification} ${reporting}`,
        datatypes: { 'BACnetLIST of BACnetLogRecord': 'log-buffer' },
    },
    'life-safety-point': {
        ...lifeSafety,
        W: 'mode',
        R: `${lifeSafety.R} ${pointState}`,
        O: `${lifeSafety.O} device-type setting direct-reading units`,
    },
    'life-safety-zone': {
        ...lifeSafety,
        W: 'mode',
        R: `${lifeSafety.R} ${pointState} zone-members`,
        datatypes: { ...lifeSafety.datatypes, BOOLEAN: 'maintenance-required' },
    },
    accumulator: {
        R: `present-value ${pointState} scale units max-pres-value`,
        O: `device-type reliability prescale value-change-time value-before-change value-set logging-record logging-object
            pulse-rate high-limit low-limit limit-monitoring-interval time-delay limit-enable ${reporting} ${faultLimits}
            value-source`,
        datatypes: { Unsigned: `present-value max-pres-value high-limit low-limit ${faultLimits}` },
    },
    'pulse-converter': {
        W: 'adjust-value',
        R: `present-value ${pointState} units scale-factor count update-time count-change-time count-before-change`,
        O: `input-reference reliability cov-increment cov-period ${limits} ${reporting} ${faultLimits} value-source`,
        datatypes: { REAL: 'present-value adjust-value' },
    },
    'event-log': {
        W: 'enable record-count',
        R: log,
        O: `start-time stop-time reliability ${logNotification} ${reporting}`,
        datatypes: { 'BACnetLIST of BACnetEventLogRecord': 'log-buffer' },
    },
    'global-group': {
        R: `group-members present-value ${pointState} member-status-flags`,
        O: `group-member-names reliability update-interval requested-update-interval cov-resubscription-interval
            client-cov-increment time-delay covu-period covu-recipients ${reporting}`,
        datatypes: {
            'BACnetARRAY[N] of BACnetPropertyAccessResult': 'present-value',
            'BACnetARRAY[N] of BACnetDeviceObjectPropertyReference': 'group-members',
        },
    },
    'trend-log-multiple': {
        W: 'enable record-count',
        R: `${log} log-device-object-property logging-type log-interval`,
        O: `start-time stop-time reliability align-intervals interval-offset trigger ${logNotification} ${reporting}`,
        datatypes: {
            'BACnetLIST of BACnetLogMultipleRecord': 'log-buffer',
            'BACnetARRAY[N] of BACnetDeviceObjectPropertyReference': 'log-device-object-property',
        },
    },
    'load-control': {
        W: 'requested-shed-level start-time shed-duration duty-window enable shed-levels',
        R: 'present-value status-flags event-state expected-shed-level actual-shed-level shed-level-descriptions',
        O: `state-description reliability full-duty-baseline time-delay value-source ${reporting}`,
        datatypes: { BACnetShedState: 'present-value' },
    },
    'structured-view': {
        R: 'node-type subordinate-list',
        O: `node-subtype subordinate-annotations subordinate-tags subordinate-node-types subordinate-relationships
            default-subordinate-relationship represents`,
    },
    'access-door': {
        W: 'present-value',
        R: `${pointState} reliability ${commanded} door-pulse-time door-extended-pulse-time door-open-too-long-time`,
        O: `door-status lock-status secured-status door-members door-unlock-delay-time door-alarm-state masked-alarm-values
            maintenance-required time-delay alarm-values fault-values ${reporting} ${commandSource}`,
        datatypes: {
            BACnetDoorValue: 'present-value relinquish-default',
            'BACnetLIST of BACnetDoorAlarmState': 'alarm-values fault-values',
        },
    },
    timer: {
        R: 'present-value status-flags timer-state timer-running',
        O: `event-state reliability out-of-service update-time last-state-change expiration-time initial-timeout
            default-timeout ${analogRange} state-change-values list-of-object-property-references priority-for-writing
            time-delay alarm-values value-source ${reporting}`,
        datatypes: { Unsigned: `present-value ${analogRange}`, 'BACnetLIST of BACnetTimerState': 'alarm-values' },
    },
    'access-credential': {
        W: 'global-identifier',
        R: `status-flags reliability credential-status reason-for-disable authentication-factors activation-time
            expiration-time credential-disable assigned-access-rights`,
        O: `days-remaining uses-remaining absentee-limit belongs-to last-access-point last-access-event last-use-time
            trace-flag threat-authority extended-time-enable authorization-exemptions reliability-evaluation-inhibit`,
    },
    'access-point': {
        R: `${pointState} reliability authentication-status active-authentication-policy number-of-authentication-policies
            authorization-mode access-event access-event-tag access-event-time access-event-credential access-doors
            priority-for-writing`,
        O: `authentication-policy-list authentication-policy-names verification-time lockout lockout-relinquish-time
            failed-attempts failed-attempt-events max-failed-attempts failed-attempts-time threat-level
            occupancy-upper-limit-enforced occupancy-lower-limit-enforced occupancy-count-adjust accompaniment-time
            access-event-authentication-factor muster-point zone-to zone-from transaction-notification-class
            access-alarm-events access-transaction-events ${reporting}`,
    },
    'access-rights': {
        W: 'global-identifier',
        R: 'status-flags reliability enable negative-access-rules positive-access-rules',
        O: 'accompaniment reliability-evaluation-inhibit',
    },
    'access-user': {
        W: 'global-identifier',
        R: 'status-flags reliability user-type credentials',
        O: `user-name user-external-identifier user-information-reference members member-of reliability-evaluation-inhibit`,
    },
    'access-zone': {
        W: 'global-identifier',
        R: `occupancy-state ${pointState} reliability entry-points exit-points`,
        O: `occupancy-count occupancy-count-enable adjust-value occupancy-upper-limit occupancy-lower-limit credentials-in-zone
            last-credential-added last-credential-added-time last-credential-removed last-credential-removed-time
            passback-mode passback-timeout time-delay alarm-values ${reporting}`,
        datatypes: { INTEGER: 'adjust-value', 'BACnetLIST of BACnetAccessZoneOccupancyState': 'alarm-values' },
    },
    'credential-data-input': {
        R: 'present-value status-flags reliability out-of-service supported-formats update-time',
        O: `supported-format-classes ${faultReporting}`,
        datatypes: { BACnetAuthenticationFactor: 'present-value', BACnetTimeStamp: 'update-time' },
    },
    'bitstring-value': {
        R: 'present-value status-flags',
        O: `bit-text event-state reliability out-of-service ${commanded} ${commandSource} time-delay alarm-values bit-mask
            ${reporting}`,
        datatypes: { BitString: 'present-value relinquish-default', 'BACnetARRAY[N] of BitString': 'alarm-values' },
    },
    'characterstring-value': {
        R: 'present-value status-flags',
        O: `event-state reliability out-of-service ${commanded} ${commandSource} time-delay alarm-values fault-values
            ${reporting}`,
        datatypes: {
            CharacterString: 'present-value relinquish-default',
            'BACnetARRAY[N] of BACnetOptionalCharacterString': 'alarm-values fault-values',
        },
    },
    'date-pattern-value': plainValue('Date'),
    'date-value': plainValue('Date'),
    'datetime-pattern-value': plainValue('BACnetDateTime', 'is-utc'),
    'datetime-value': plainValue('BACnetDateTime', 'is-utc'),
    'integer-value': numericValue({ INTEGER: numericProperties, Unsigned: numericDistances }),
    'large-analog-value': numericValue({ Double: `${numericProperties} ${numericDistances}` }),
    'octetstring-value': plainValue('OctetString'),
    'positive-integer-value': numericValue({ Unsigned: `${numericProperties} ${numericDistances}` }),
    'time-pattern-value': plainValue('Time'),
    'time-value': plainValue('Time'),
    'notification-forwarder': {
        W: 'subscribed-recipients',
        R: 'status-flags reliability out-of-service recipient-list process-identifier-filter local-forwarding-only',
        O: 'port-filter reliability-evaluation-inhibit',
    },
    'alert-enrollment': {
        R: `present-value event-state event-detection-enable notification-class event-enable acked-transitions notify-type
            event-time-stamps`,
        O: 'event-message-texts event-message-texts-config event-algorithm-inhibit-ref event-algorithm-inhibit',
        datatypes: { BACnetObjectIdentifier: 'present-value' },
    },
    channel: {
        W: 'present-value list-of-object-property-references channel-number control-groups',
        R: 'last-priority write-status status-flags out-of-service',
        O: `reliability execution-delay allow-group-delay-inhibit value-source ${faultReporting}`,
        datatypes: {
            BACnetChannelValue: 'present-value',
            'BACnetARRAY[N] of BACnetDeviceObjectPropertyReference': 'list-of-object-property-references',
        },
    },
    'lighting-output': {
        W: 'present-value lighting-command',
        R: `tracking-value in-progress status-flags out-of-service blink-warn-enable egress-time egress-active
            default-fade-time default-ramp-rate default-step-increment ${commanded} lighting-command-default-priority`,
        O: `reliability transition feedback-value power instantaneous-power min-actual-value max-actual-value cov-increment
            ${commandSource} ${faultReporting} color-override color-reference override-color-reference high-end-trim
            low-end-trim trim-fade-time default-on-value last-on-value`,
        datatypes: {
            REAL: 'present-value tracking-value feedback-value relinquish-default',
            BACnetLightingInProgress: 'in-progress',
            BACnetLightingTransition: 'transition',
        },
    },
    'binary-lighting-output': {
        W: 'present-value',
        R: `status-flags out-of-service blink-warn-enable egress-time egress-active ${commanded}`,
        O: `reliability feedback-value power polarity elapsed-active-time time-of-active-time-reset strike-count
            time-of-strike-count-reset time-delay ${reporting} event-state ${commandSource}`,
        datatypes: { BACnetBinaryLightingPV: 'present-value relinquish-default feedback-value' },
    },
    'network-port': {
        R: `status-flags reliability out-of-service network-type protocol-level network-number network-number-quality
            changes-pending apdu-length link-speed`,
        O: `reference-port additional-reference-ports command mac-address link-speeds link-speed-autonegotiate
            network-interface-name bacnet-ip-mode ip-address bacnet-ip-udp-port ip-subnet-mask ip-default-gateway
            bacnet-ip-multicast-address ip-dns-server ip-dhcp-enable ip-dhcp-lease-time ip-dhcp-lease-time-remaining
            ip-dhcp-server bacnet-ip-nat-traversal bacnet-ip-global-address bbmd-broadcast-distribution-table
            bbmd-accept-fd-registrations bbmd-foreign-device-table fd-bbmd-address fd-subscription-lifetime bacnet-ipv6-mode
            ipv6-address ipv6-prefix-length bacnet-ipv6-udp-port ipv6-default-gateway bacnet-ipv6-multicast-address
            ipv6-dns-server ipv6-auto-addressing-enable ipv6-dhcp-lease-time ipv6-dhcp-lease-time-remaining ipv6-dhcp-server
            ipv6-zone-index max-manager max-info-frames subordinate-proxy-enable manual-subordinate-address-binding
            auto-subordinate-discovery subordinate-address-binding virtual-mac-address-table routing-table
            device-address-proxy-enable device-address-proxy-table device-address-proxy-timeout max-bvlc-length-accepted
            max-npdu-length-accepted sc-primary-hub-uri sc-primary-hub-connection-status sc-failover-hub-uri
            sc-failover-hub-connection-status sc-hub-connector-state sc-minimum-reconnect-time sc-maximum-reconnect-time
            sc-connect-wait-timeout sc-disconnect-wait-timeout sc-heartbeat-timeout sc-hub-function-enable
            sc-hub-function-accept-uris sc-hub-function-binding sc-hub-function-connection-status
            sc-direct-connect-initiate-enable sc-direct-connect-accept-enable sc-direct-connect-accept-uris
            sc-direct-connect-binding sc-direct-connect-connection-status sc-failed-connection-requests
            operational-certificate-file issuer-certificate-files certificate-signing-request-file command-validation-result
            current-health ${faultReporting}`,
    },
    'elevator-group': {
        R: 'machine-room-id group-id group-members',
        O: 'group-mode landing-calls landing-call-control',
        datatypes: { 'BACnetARRAY[N] of BACnetObjectIdentifier': 'group-members' },
    },
    escalator: {
        R: 'status-flags elevator-group group-id installation-id operation-direction out-of-service passenger-alarm',
        O: `power-mode escalator-mode energy-meter energy-meter-ref reliability fault-signals event-state time-delay
            ${reporting}`,
        datatypes: { 'BACnetLIST of BACnetEscalatorFault': 'fault-signals' },
    },
    lift: {
        R: `status-flags elevator-group group-id installation-id car-position car-moving-direction car-door-status
            passenger-alarm out-of-service fault-signals`,
        O: `floor-text car-door-text assigned-landing-calls making-car-call registered-car-call car-assigned-direction
            car-door-command car-door-zone car-mode car-load car-load-units next-stopping-floor energy-meter energy-meter-ref
            reliability car-drive-status landing-door-status higher-deck lower-deck event-state time-delay ${reporting}`,
        datatypes: { 'BACnetLIST of BACnetLiftFault': 'fault-signals' },
    },
    staging: {
        W: 'present-value',
        R: `present-stage stages ${pointState} units target-references priority-for-writing min-pres-value max-pres-value`,
        O: `stage-names reliability default-present-value cov-increment value-source ${reporting}`,
        datatypes: { REAL: 'present-value' },
    },
    'audit-log': {
        W: 'enable',
        R: 'status-flags event-state buffer-size log-buffer record-count total-record-count',
        O: `reliability member-of delete-on-forward issue-confirmed-notifications ${logNotification} ${reporting}`,
        datatypes: {
            'BACnetLIST of BACnetAuditLogRecord': 'log-buffer',
            BACnetDeviceObjectReference: 'member-of',
        },
    },
    'audit-reporter': {
        R: `status-flags reliability event-state audit-level audit-source-reporter auditable-operations audit-priority-filter
            issue-confirmed-notifications`,
        O: `monitored-objects maximum-send-delay send-now ${reporting}`,
        datatypes: { BACnetPriorityFilter: 'audit-priority-filter' },
    },
    color: {
        W: 'present-value color-command',
        R: 'tracking-value in-progress default-color default-fade-time',
        O: 'reliability transition value-source',
        datatypes: {
            BACnetxyColor: 'present-value tracking-value',
            BACnetColorOperationInProgress: 'in-progress',
            BACnetColorTransition: 'transition',
        },
    },
    'color-temperature': {
        W: 'present-value color-command',
        R: `tracking-value in-progress default-color-temperature default-fade-time default-ramp-rate default-step-increment`,
        O: 'reliability transition min-pres-value max-pres-value value-source',
        datatypes: {
            Unsigned: `present-value tracking-value default-color-temperature default-ramp-rate default-step-increment
                min-pres-value max-pres-value`,
            BACnetColorOperationInProgress: 'in-progress',
            BACnetColorTransition: 'transition',
        },
    },
};
