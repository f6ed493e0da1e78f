/**
 * The datatype that a property has on every object type, or on most of them: datatype, then the properties.
 * ObjectTypeProperties names the exceptions.
 */
export const PROPERTY_DATATYPES = {
    Any: 'schedule-default',
    BOOLEAN: `
        align-intervals all-writes-successful allow-group-delay-inhibit archive audit-source-reporter
        auto-subordinate-discovery bacnet-ip-nat-traversal bbmd-accept-fd-registrations blink-warn-enable car-door-zone
        changes-pending color-override daylight-savings-status delete-on-forward device-address-proxy-enable egress-active
        enable event-algorithm-inhibit event-detection-enable extended-time-enable in-process ip-dhcp-enable
        ipv6-auto-addressing-enable is-utc issue-confirmed-notifications link-speed-autonegotiate local-forwarding-only
        lockout muster-point occupancy-count-adjust occupancy-count-enable occupancy-lower-limit-enforced
        occupancy-upper-limit-enforced out-of-service passenger-alarm power-mode read-only reliability-evaluation-inhibit
        sc-direct-connect-accept-enable sc-direct-connect-initiate-enable sc-hub-function-enable send-now stop-when-full
        subordinate-proxy-enable timer-running trace-flag trigger`,
    INTEGER: 'days-remaining uses-remaining utc-offset',
    Unsigned: `
        absentee-limit access-event-tag accompaniment-time active-authentication-policy apdu-length apdu-segment-timeout
        apdu-timeout attempted-samples buffer-size change-of-state-count count count-before-change cov-period
        cov-resubscription-interval covu-period database-revision default-fade-time default-timeout device-address-proxy-timeout
        door-extended-pulse-time door-open-too-long-time door-pulse-time door-unlock-delay-time duty-window egress-time
        elapsed-active-time failed-attempts failed-attempts-time file-size initial-timeout interval-offset
        ip-dhcp-lease-time ip-dhcp-lease-time-remaining ipv6-dhcp-lease-time ipv6-dhcp-lease-time-remaining
        last-notify-record limit-monitoring-interval lockout-relinquish-time log-interval max-apdu-length-accepted
        max-bvlc-length-accepted max-failed-attempts max-info-frames max-npdu-length-accepted max-proxied-i-ams-per-second
        max-segments-accepted maximum-send-delay minimum-off-time minimum-on-time notification-class notification-threshold
        number-of-apdu-retries number-of-authentication-policies number-of-states occupancy-count occupancy-lower-limit
        occupancy-upper-limit passback-timeout present-stage protocol-revision protocol-version pulse-rate record-count
        records-since-notification reference-port requested-update-interval sc-connect-wait-timeout
        sc-disconnect-wait-timeout sc-heartbeat-timeout sc-maximum-reconnect-time sc-minimum-reconnect-time shed-duration
        strike-count time-delay time-delay-normal time-synchronization-interval total-record-count
        transaction-notification-class trim-fade-time update-interval valid-samples value-before-change value-set
        verification-time window-interval window-samples`,
    'Unsigned(1..16)': 'last-priority lighting-command-default-priority priority-for-writing',
    'Unsigned(1..127)': 'max-manager',
    Unsigned8: 'car-position floor-number group-id installation-id ipv6-prefix-length next-stopping-floor setting',
    Unsigned16: `
        backup-failure-timeout backup-preparation-time bacnet-ip-udp-port bacnet-ipv6-udp-port channel-number
        fd-subscription-lifetime network-number restore-completion-time restore-preparation-time vendor-identifier`,
    Unsigned32: 'global-identifier',
    REAL: `
        average-value bias car-load controlled-variable-value cov-increment deadband default-on-value
        default-present-value default-ramp-rate default-step-increment derivative-constant direct-reading energy-meter
        error-limit fault-high-limit fault-low-limit full-duty-baseline high-end-trim high-limit instantaneous-power
        integral-constant last-on-value link-speed low-end-trim low-limit max-actual-value max-pres-value maximum-output
        maximum-value min-actual-value min-pres-value minimum-output minimum-value power proportional-constant resolution
        scale-factor setpoint variance-value`,
    CharacterString: `
        active-text application-software-version deployed-profile-location description description-of-halt device-type
        file-type firmware-revision inactive-text instance-of ipv6-zone-index location model-name network-interface-name
        node-subtype object-name profile-location profile-name program-location sc-direct-connect-binding
        sc-failover-hub-uri sc-hub-function-binding sc-primary-hub-uri serial-number state-description
        user-external-identifier user-information-reference user-name vendor-name`,
    OctetString: `
        bacnet-ip-multicast-address bacnet-ipv6-multicast-address ip-address ip-default-gateway ip-dhcp-server
        ip-subnet-mask ipv6-address ipv6-default-gateway ipv6-dhcp-server mac-address`,
    'OctetString (Size(16))': 'device-uuid',
    BitString: 'bit-mask',
    Date: 'local-date',
    Time: 'local-time',
    BACnetObjectIdentifier: `
        certificate-signing-request-file color-reference elevator-group higher-deck logging-object lower-deck
        machine-room-id object-identifier operational-certificate-file override-color-reference`,

    BACnetAccessCredentialDisable: 'credential-disable',
    BACnetAccessEvent: 'access-event last-access-event',
    BACnetAccessPassbackMode: 'passback-mode',
    BACnetAccessThreatLevel: 'threat-authority threat-level',
    BACnetAccessUserType: 'user-type',
    BACnetAccessZoneOccupancyState: 'occupancy-state',
    BACnetAccumulatorRecord: 'logging-record',
    BACnetAction: 'action',
    BACnetAuditLevel: 'audit-level',
    BACnetAuditOperationFlags: 'auditable-operations',
    BACnetAuthenticationFactor: 'access-event-authentication-factor',
    BACnetAuthenticationStatus: 'authentication-status',
    BACnetAuthorizationMode: 'authorization-mode',
    BACnetAuthorizationServer: 'authorization-server',
    BACnetAuthorizationStatus: 'authorization-status',
    BACnetBackupState: 'backup-and-restore-state',
    BACnetBinaryPV: 'alarm-value credential-status',
    BACnetClientCOV: 'client-cov-increment',
    BACnetColorCommand: 'color-command',
    BACnetDateRange: 'effective-period',
    BACnetDateTime: `
        activation-time change-of-state-time count-change-time expiration-time last-credential-added-time
        last-credential-removed-time last-use-time maximum-value-timestamp minimum-value-timestamp modification-date
        start-time stop-time time-of-active-time-reset time-of-state-count-reset time-of-strike-count-reset update-time
        value-change-time`,
    BACnetDeviceObjectPropertyReference: 'log-device-object-property object-property-reference',
    BACnetDeviceObjectReference: `
        access-event-credential accompaniment belongs-to energy-meter-ref last-access-point last-credential-added
        last-credential-removed represents zone-from zone-to`,
    BACnetDeviceStatus: 'system-status',
    BACnetDoorAlarmState: 'door-alarm-state',
    BACnetDoorSecuredStatus: 'secured-status',
    BACnetDoorStatus: 'door-status',
    BACnetEngineeringUnits: `
        car-load-units controlled-variable-units derivative-constant-units integral-constant-units output-units
        proportional-constant-units units`,
    BACnetEscalatorMode: 'escalator-mode',
    BACnetEscalatorOperationDirection: 'operation-direction',
    BACnetEventParameter: 'event-parameters',
    BACnetEventState: 'event-state',
    BACnetEventTransitionBits: 'ack-required acked-transitions event-enable',
    BACnetEventType: 'event-type',
    BACnetFaultParameter: 'fault-parameters',
    BACnetFaultType: 'fault-type',
    BACnetFileAccessMethod: 'file-access-method',
    BACnetHealth: 'command-validation-result current-health',
    BACnetHostNPort: 'bacnet-ip-global-address fd-bbmd-address',
    BACnetIPMode: 'bacnet-ip-mode bacnet-ipv6-mode',
    BACnetLandingCallStatus: 'landing-call-control',
    BACnetLifeSafetyMode: 'mode',
    BACnetLifeSafetyOperation: 'operation-expected',
    BACnetLiftCarDirection: 'car-assigned-direction car-moving-direction',
    BACnetLiftCarDriveStatus: 'car-drive-status',
    BACnetLiftCarMode: 'car-mode',
    BACnetLiftGroupMode: 'group-mode',
    BACnetLightingCommand: 'lighting-command',
    BACnetLimitEnable: 'limit-enable',
    BACnetLockStatus: 'lock-status',
    BACnetLoggingType: 'logging-type',
    BACnetMaintenance: 'maintenance-required',
    BACnetNetworkNumberQuality: 'network-number-quality',
    BACnetNetworkPortCommand: 'command',
    BACnetNetworkType: 'network-type',
    BACnetNodeType: 'node-type',
    BACnetNotifyType: 'notify-type',
    BACnetObjectPropertyReference: `
        controlled-variable-reference event-algorithm-inhibit-ref input-reference manipulated-variable-reference`,
    BACnetObjectType: 'object-type',
    BACnetObjectTypesSupported: 'protocol-object-types-supported',
    BACnetOptionalPriorityFilter: 'audit-priority-filter',
    BACnetOptionalREAL: 'low-diff-limit',
    BACnetOptionalUnsigned: 'current-command-priority',
    BACnetPolarity: 'polarity',
    BACnetPrescale: 'prescale',
    BACnetPriorityArray: 'priority-array',
    BACnetProcessIdSelection: 'process-identifier-filter',
    BACnetProgramError: 'reason-for-halt',
    BACnetProgramRequest: 'program-change',
    BACnetProgramState: 'program-state',
    BACnetProtocolLevel: 'protocol-level',
    BACnetRecipient: 'audit-notification-recipient',
    BACnetRelationship: 'default-subordinate-relationship',
    BACnetReliability: 'reliability',
    BACnetRestartReason: 'last-restart-reason',
    BACnetScale: 'scale',
    BACnetSCHubConnection: 'sc-failover-hub-connection-status sc-primary-hub-connection-status',
    BACnetSCHubConnectorState: 'sc-hub-connector-state',
    BACnetSegmentation: 'segmentation-supported',
    BACnetServicesSupported: 'protocol-services-supported',
    BACnetSetpointReference: 'setpoint-reference',
    BACnetShedLevel: 'actual-shed-level expected-shed-level requested-shed-level',
    BACnetSilencedState: 'silenced',
    BACnetStatusFlags: 'member-status-flags status-flags',
    BACnetTimerState: 'timer-state',
    BACnetTimerTransition: 'last-state-change',
    BACnetTimeStamp: 'access-event-time last-command-time last-restore-time time-of-device-restart',
    BACnetValueSource: 'value-source',
    BACnetWriteStatus: 'write-status',
    BACnetxyColor: 'default-color',

    'BACnetARRAY[3] of BACnetTimeStamp': 'event-time-stamps',
    'BACnetARRAY[3] of CharacterString': 'event-message-texts event-message-texts-config',
    'BACnetARRAY[3] of Unsigned': 'priority',
    'BACnetARRAY[7] of BACnetDailySchedule': 'weekly-schedule',
    'BACnetARRAY[7] of BACnetTimerStateChangeValue': 'state-change-values',
    'BACnetARRAY[16] of BACnetTimeStamp': 'command-time-array',
    'BACnetARRAY[16] of BACnetValueSource': 'value-source-array',
    'BACnetARRAY[N] of BACnetAccessRule': 'negative-access-rules positive-access-rules',
    'BACnetARRAY[N] of BACnetAssignedAccessRights': 'assigned-access-rights',
    'BACnetARRAY[N] of BACnetAssignedLandingCalls': 'assigned-landing-calls',
    'BACnetARRAY[N] of BACnetAuthenticationFactorFormat': 'supported-formats',
    'BACnetARRAY[N] of BACnetAuthenticationPolicy': 'authentication-policy-list',
    'BACnetARRAY[N] of BACnetCredentialAuthenticationFactor': 'authentication-factors',
    'BACnetARRAY[N] of BACnetDeviceObjectReference': 'access-doors door-members subordinate-list target-references',
    'BACnetARRAY[N] of BACnetDoorStatus': 'car-door-status',
    'BACnetARRAY[N] of BACnetLandingDoorStatus': 'landing-door-status',
    'BACnetARRAY[N] of BACnetLiftCarCallList': 'registered-car-call',
    'BACnetARRAY[N] of BACnetLiftCarDoorCommand': 'car-door-command',
    'BACnetARRAY[N] of BACnetNameValueCollection': 'subordinate-tags',
    'BACnetARRAY[N] of BACnetNameValue': 'tags',
    'BACnetARRAY[N] of BACnetNodeType': 'subordinate-node-types',
    'BACnetARRAY[N] of BACnetObjectIdentifier': 'configuration-files issuer-certificate-files object-list structured-object-list',
    'BACnetARRAY[N] of BACnetObjectSelector': 'monitored-objects',
    'BACnetARRAY[N] of BACnetPortPermission': 'port-filter',
    'BACnetARRAY[N] of BACnetPropertyIdentifier': 'property-list',
    'BACnetARRAY[N] of BACnetRelationship': 'subordinate-relationships',
    'BACnetARRAY[N] of BACnetSpecialEvent': 'exception-schedule',
    'BACnetARRAY[N] of BACnetStageLimitValue': 'stages',
    'BACnetARRAY[N] of CharacterString': `
        action-text authentication-policy-names bit-text car-door-text floor-text group-member-names
        sc-direct-connect-accept-uris sc-hub-function-accept-uris shed-level-descriptions stage-names state-text
        subordinate-annotations`,
    'BACnetARRAY[N] of OctetString': 'ip-dns-server ipv6-dns-server',
    'BACnetARRAY[N] of REAL': 'link-speeds',
    'BACnetARRAY[N] of Unsigned': 'additional-reference-ports execution-delay shed-levels supported-format-classes',
    'BACnetARRAY[N] of Unsigned8': 'making-car-call',
    'BACnetARRAY[N] of Unsigned32': 'control-groups',

    'BACnetLIST of BACnetAccessCredentialDisableReason': 'reason-for-disable',
    'BACnetLIST of BACnetAccessEvent': 'access-alarm-events access-transaction-events failed-attempt-events',
    'BACnetLIST of BACnetAccessToken': 'authorization-cache',
    'BACnetLIST of BACnetAddressBinding': `
        device-address-binding device-address-proxy-table manual-subordinate-address-binding subordinate-address-binding`,
    'BACnetLIST of BACnetAuthorizationExemption': 'authorization-exemptions',
    'BACnetLIST of BACnetAuthorizationPolicy': 'authorization-policy',
    'BACnetLIST of BACnetAuthorizationScopeDescription': 'authorization-scope',
    'BACnetLIST of BACnetBDTEntry': 'bbmd-broadcast-distribution-table',
    'BACnetLIST of BACnetCalendarEntry': 'date-list',
    'BACnetLIST of BACnetCOVMultipleSubscription': 'active-cov-multiple-subscriptions',
    'BACnetLIST of BACnetCOVSubscription': 'active-cov-subscriptions',
    'BACnetLIST of BACnetDestination': 'recipient-list',
    'BACnetLIST of BACnetDeviceObjectPropertyReference': 'list-of-object-property-references',
    'BACnetLIST of BACnetDeviceObjectReference': `
        credentials credentials-in-zone entry-points exit-points member-of members zone-members`,
    'BACnetLIST of BACnetDoorAlarmState': 'masked-alarm-values',
    'BACnetLIST of BACnetEventNotificationSubscription': 'subscribed-recipients',
    'BACnetLIST of BACnetFDTEntry': 'bbmd-foreign-device-table',
    'BACnetLIST of BACnetLandingCallStatus': 'landing-calls',
    'BACnetLIST of BACnetLifeSafetyMode': 'accepted-modes',
    'BACnetLIST of BACnetLifeSafetyState': 'life-safety-alarm-values',
    'BACnetLIST of BACnetRecipient': `
        covu-recipients restart-notification-recipients time-synchronization-recipients
        utc-time-synchronization-recipients`,
    'BACnetLIST of BACnetRouterEntry': 'routing-table',
    'BACnetLIST of BACnetSCDirectConnection': 'sc-direct-connect-connection-status',
    'BACnetLIST of BACnetSCFailedConnectionRequest': 'sc-failed-connection-requests',
    'BACnetLIST of BACnetSCHubFunctionConnection': 'sc-hub-function-connection-status',
    'BACnetLIST of BACnetVMACEntry': 'virtual-mac-address-table',
    'BACnetLIST of BACnetVTClass': 'vt-classes-supported',
    'BACnetLIST of BACnetVTSession': 'active-vt-sessions',
    'BACnetLIST of ReadAccessSpecification': 'list-of-group-members',
    'BACnetLIST of Unsigned': 'authorization-groups',
} as const;
