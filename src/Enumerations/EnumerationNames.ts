// The enumerated datatypes of ASHRAE 135-2024, clause 21. A word "N:" gives the number of the name after it, each further
// name the next number. Numbers that the standard took back keep their name where a device of an older revision may send them.

export const ENUMERATION_NAMES = {
    BACnetAbortReason: `
        other buffer-overflow invalid-apdu-in-this-state preempted-by-higher-priority-task segmentation-not-supported
        5: security-error insufficient-security window-size-out-of-range application-exceeded-reply-time out-of-resources
        10: tsm-timeout apdu-too-long`,
    BACnetAccessAuthenticationFactorDisable: 'none disabled disabled-lost disabled-stolen disabled-damaged disabled-destroyed',
    BACnetAccessCredentialDisable: 'none disable disable-manual disable-lockout',
    BACnetAccessCredentialDisableReason: `
        disabled disabled-needs-provisioning disabled-unassigned disabled-not-yet-active disabled-expired
        5: disabled-lockout disabled-max-days disabled-max-uses disabled-inactivity disabled-manual`,
    BACnetAccessEvent: `
        none granted muster passback-detected duress trace lockout-max-attempts lockout-other
        8: lockout-relinquished locked-by-higher-priority out-of-service out-of-service-relinquished accompaniment-by
        13: authentication-factor-read authorization-delayed verification-required no-entry-after-granted
        128: denied-deny-all denied-unknown-credential denied-authentication-unavailable denied-authentication-factor-timeout
        132: denied-incorrect-authentication-factor denied-zone-no-access-rights denied-point-no-access-rights
        135: denied-no-access-rights denied-out-of-time-range denied-threat-level denied-passback
        139: denied-unexpected-location-usage denied-max-attempts denied-lower-occupancy-limit denied-upper-occupancy-limit
        143: denied-authentication-factor-lost denied-authentication-factor-stolen denied-authentication-factor-damaged
        146: denied-authentication-factor-destroyed denied-authentication-factor-disabled denied-authentication-factor-error
        149: denied-credential-unassigned denied-credential-not-provisioned denied-credential-not-yet-active
        152: denied-credential-expired denied-credential-manual-disable denied-credential-lockout denied-credential-max-days
        156: denied-credential-max-uses denied-credential-inactivity denied-credential-disabled denied-no-accompaniment
        160: denied-incorrect-accompaniment denied-lockout denied-verification-failed denied-verification-timeout denied-other`,
    BACnetAccessPassbackMode: 'passback-off hard-passback soft-passback',
    BACnetAccessUserType: 'asset group person',
    BACnetAccessZoneOccupancyState: `
        normal below-lower-limit at-lower-limit at-upper-limit above-upper-limit disabled not-supported`,
    BACnetAcknowledgmentFilter: 'all acked not-acked',
    BACnetAction: 'direct reverse',
    BACnetAuditLevel: 'none audit-all audit-config default',
    BACnetAuditOperation: `
        read write create delete life-safety acknowledge-alarm device-disable-comm device-enable-comm
        8: device-reset device-backup device-restore subscription notification auditing-failure network-changes general`,
    BACnetAuthenticationFactorType: `
        undefined error custom simple-number16 simple-number32 simple-number56 simple-alpha-numeric aba-track2
        8: wiegand26 wiegand37 wiegand37-facility facility16-card32 facility32-card32 fasc-n fasc-n-bcd fasc-n-large
        16: fasc-n-large-bcd gsa75 chuid chuid-full guid cbeff-a cbeff-b cbeff-c user-password`,
    BACnetAuthenticationStatus: `
        not-ready ready disabled waiting-for-authentication-factor waiting-for-accompaniment waiting-for-verification
        6: in-progress`,
    BACnetAuthorizationConstraintAuthentication: 'certified secure-path any-method',
    BACnetAuthorizationConstraintOrigin: 'direct-connect same-network any-network',
    BACnetAuthorizationDecision: `
        allowed-by-token allowed-by-local-policy denied-no-token-or-policy denied-not-yet-valid denied-expired
        5: denied-target-device denied-target-group denied-client-device denied-client-method denied-scope
        10: denied-issuer denied-revoked denied-signature denied-other`,
    BACnetAuthorizationExemption: 'passback occupancy-check access-rights lockout deny verification authorization-delay',
    BACnetAuthorizationMode: 'authorize grant-active deny-all verification-required authorization-delayed none',
    BACnetAuthorizationPosture: 'open proprietary configured misconfigured-partial misconfigured-total',
    BACnetBackupState: `
        idle preparing-for-backup preparing-for-restore performing-a-backup performing-a-restore backup-failure restore-failure`,
    BACnetBinaryLightingPV: 'off on warn warn-off warn-relinquish stop toggle',
    BACnetBinaryPV: 'inactive active',
    BACnetColorOperation: 'none fade-to-color fade-to-cct ramp-to-cct step-up-cct step-down-cct stop',
    BACnetColorOperationInProgress: 'idle fade-active ramp-active not-controlled other',
    BACnetColorTransition: 'none fade ramp',
    BACnetDeviceStatus: `
        operational operational-read-only download-required download-in-progress non-operational backup-in-progress`,
    BACnetDoorAlarmState: `
        normal alarm door-open-too-long forced-open tamper door-fault lock-down free-access egress-open`,
    BACnetDoorSecuredStatus: 'secured unsecured unknown',
    BACnetDoorStatus: 'closed opened unknown door-fault unused none closing opening safety-locked limited-opened',
    BACnetDoorValue: 'lock unlock pulse-unlock extended-pulse-unlock',
    BACnetEnableDisable: 'enable disable disable-initiation',
    BACnetErrorClass: 'device object property resources security services vt communication',
    BACnetErrorCode: `
        other authentication-failed configuration-in-progress device-busy dynamic-creation-not-supported file-access-denied
        6: incompatible-security-levels inconsistent-parameters inconsistent-selection-criterion invalid-data-type
        10: invalid-file-access-method invalid-file-start-position invalid-operator-name invalid-parameter-data-type
        14: invalid-time-stamp key-generation-error missing-required-parameter no-objects-of-specified-type
        18: no-space-for-object no-space-to-add-list-element no-space-to-write-property no-vt-sessions-available
        22: property-is-not-a-list object-deletion-not-permitted object-identifier-already-exists operational-problem
        26: password-failure read-access-denied security-not-supported service-request-denied timeout unknown-object
        32: unknown-property 34: unknown-vt-class unknown-vt-session unsupported-object-type value-out-of-range
        38: vt-session-already-closed vt-session-termination-failure write-access-denied character-set-not-supported
        42: invalid-array-index cov-subscription-failed not-cov-property optional-functionality-not-supported
        46: invalid-configuration-data datatype-not-supported duplicate-name duplicate-object-id property-is-not-an-array
        51: abort-buffer-overflow abort-invalid-apdu-in-this-state abort-preempted-by-higher-priority-task
        54: abort-segmentation-not-supported abort-proprietary abort-other invalid-tag network-down reject-buffer-overflow
        60: reject-inconsistent-parameters reject-invalid-parameter-data-type reject-invalid-tag
        63: reject-missing-required-parameter reject-parameter-out-of-range reject-too-many-arguments
        66: reject-undefined-enumeration reject-unrecognized-service reject-proprietary reject-other unknown-device
        71: unknown-route value-not-initialized invalid-event-state no-alarm-configured log-buffer-full logged-value-purged
        77: no-property-specified not-configured-for-triggered-logging unknown-subscription parameter-out-of-range
        81: list-element-not-found busy communication-disabled success access-denied bad-destination-address
        87: bad-destination-device-id bad-signature bad-source-address bad-timestamp cannot-use-key cannot-verify-message-id
        93: correct-key-revision destination-device-id-required duplicate-message encryption-not-configured
        97: encryption-required incorrect-key invalid-key-data key-update-in-progress malformed-message not-key-server
        103: security-not-configured source-security-required too-many-keys unknown-authentication-type unknown-key
        108: unknown-key-revision unknown-source-message not-router-to-dnet router-busy unknown-network-message
        113: message-too-long security-error addressing-error write-bdt-failed read-bdt-failed
        118: register-foreign-device-failed read-fdt-failed delete-fdt-entry-failed distribute-broadcast-failed
        122: unknown-file-size abort-apdu-too-long abort-application-exceeded-reply-time abort-out-of-resources
        126: abort-tsm-timeout abort-window-size-out-of-range file-full inconsistent-configuration inconsistent-object-type
        131: internal-error not-configured out-of-memory value-too-long abort-insufficient-security abort-security-error
        137: duplicate-entry invalid-value-in-this-state invalid-operation-in-this-state list-item-not-numbered
        141: list-item-not-timestamped invalid-data-encoding bvlc-function-unknown bvlc-proprietary-function-unknown
        145: header-encoding-error header-not-understood message-incomplete not-a-bacnet-sc-hub payload-expected
        150: unexpected-data node-duplicate-vmac http-unexpected-response-code http-no-upgrade http-resource-not-local
        155: http-proxy-authentication-failed http-response-timeout http-response-syntax-error http-response-value-error
        159: http-response-missing-header http-websocket-header-error http-upgrade-required http-upgrade-error
        163: http-temporary-unavailable http-not-a-server http-error websocket-scheme-not-supported
        167: websocket-unknown-control-message websocket-close-error websocket-closed-by-peer websocket-endpoint-leaves
        171: websocket-protocol-error websocket-data-not-accepted websocket-closed-abnormally websocket-data-inconsistent
        175: websocket-data-against-policy websocket-frame-too-long websocket-extension-missing websocket-request-unavailable
        179: websocket-error tls-client-certificate-error tls-server-certificate-error tls-client-authentication-failed
        183: tls-server-authentication-failed tls-client-certificate-expired tls-server-certificate-expired
        186: tls-client-certificate-revoked tls-server-certificate-revoked tls-error dns-unavailable
        190: dns-name-resolution-failed dns-resolver-failure dns-error tcp-connect-timeout tcp-connection-refused
        195: tcp-closed-by-local tcp-closed-other tcp-error ip-address-not-reachable ip-error`,
    BACnetEscalatorFault: `
        controller-fault drive-and-motor-fault mechanical-component-fault overspeed-fault power-supply-fault
        5: safety-device-fault controller-supply-fault drive-temperature-exceeded comb-plate-fault`,
    BACnetEscalatorMode: 'unknown stop up down inspection out-of-service',
    BACnetEscalatorOperationDirection: `
        unknown stopped up-rated-speed up-reduced-speed down-rated-speed down-reduced-speed`,
    BACnetEventState: 'normal fault offnormal high-limit low-limit life-safety-alarm',
    BACnetEventStateFilter: 'offnormal fault normal all active',
    BACnetEventType: `
        change-of-bitstring change-of-state change-of-value command-failure floating-limit out-of-range complex-event-type
        8: change-of-life-safety extended buffer-ready unsigned-range 13: access-event double-out-of-range signed-out-of-range
        16: unsigned-out-of-range change-of-characterstring change-of-status-flags change-of-reliability none
        21: change-of-discrete-value change-of-timer`,
    BACnetFaultType: `
        none fault-characterstring fault-extended fault-life-safety fault-state fault-status-flags fault-out-of-range fault-listed`,
    BACnetFileAccessMethod: 'record-access stream-access',
    BACnetIPMode: 'normal foreign bbmd',
    BACnetLifeSafetyMode: `
        off on test manned unmanned armed disarmed prearmed slow fast disconnected enabled disabled
        13: automatic-release-disabled default activated-oeo-alarm activated-oeo-evacuate activated-oeo-phase1-recall
        18: activated-oeo-unavailable deactivated`,
    BACnetLifeSafetyOperation: `
        none silence silence-audible silence-visual reset reset-alarm reset-fault unsilence unsilence-audible unsilence-visual`,
    BACnetLifeSafetyState: `
        quiet pre-alarm alarm fault fault-pre-alarm fault-alarm not-ready active tamper test-alarm test-active test-fault
        12: test-fault-alarm holdup duress tamper-alarm abnormal emergency-power delayed blocked local-alarm general-alarm
        22: supervisory test-supervisory non-default-mode oeo-unavailable oeo-alarm oeo-phase1-recall oeo-evacuate
        29: oeo-unaffected test-oeo-unavailable test-oeo-alarm test-oeo-phase1-recall test-oeo-evacuate test-oeo-unaffected`,
    BACnetLiftCarDirection: 'unknown none stopped up down up-and-down',
    BACnetLiftCarDoorCommand: 'none open close',
    BACnetLiftCarDriveStatus: `
        unknown stationary braking accelerate decelerate rated-speed single-floor-jump two-floor-jump three-floor-jump
        9: multi-floor-jump`,
    BACnetLiftCarMode: `
        unknown normal vip homing parking attendant-control firefighter-control emergency-power inspection cabinet-recall
        10: earthquake-operation fire-operation out-of-service occupant-evacuation`,
    BACnetLiftFault: `
        controller-fault drive-and-motor-fault governor-and-safety-gear-fault lift-shaft-device-fault power-supply-fault
        5: safety-interlock-fault door-closing-fault door-opening-fault car-stopped-outside-landing-zone call-button-stuck
        10: start-failure controller-supply-fault self-test-failure runtime-limit-exceeded position-lost
        15: drive-temperature-exceeded load-measurement-fault`,
    BACnetLiftGroupMode: 'unknown normal down-peak two-way four-way emergency-power up-peak',
    BACnetLightingInProgress: 'idle fade-active ramp-active not-controlled other trim-active',
    BACnetLightingOperation: `
        none fade-to ramp-to step-up step-down step-on step-off warn warn-off warn-relinquish stop
        11: restore-on default-on toggle-restore toggle-default`,
    BACnetLightingTransition: 'none fade ramp',
    BACnetLockStatus: 'locked unlocked lock-fault unused unknown',
    BACnetLoggingType: 'polled cov triggered',
    BACnetMaintenance: 'none periodic-test need-service-operational need-service-inoperative',
    BACnetMessagePriority: 'normal urgent',
    BACnetNetworkNumberQuality: 'unknown learned learned-configured configured',
    BACnetNetworkPortCommand: `
        idle discard-changes renew-fd-registration restart-subordinate-discovery renew-dhcp restart-autonegotiation disconnect
        7: restart-port generate-csr-file validate-changes`,
    BACnetNetworkType: 'ethernet arcnet mstp ptp lontalk ipv4 zigbee virtual 9: ipv6 serial secure-connect',
    BACnetNodeType: `
        unknown system network device organizational area equipment point collection property functional other
        12: subsystem building floor section module tree member protocol room zone`,
    BACnetNotifyType: 'alarm event ack-notification',
    BACnetObjectType: `
        analog-input analog-output analog-value binary-input binary-output binary-value calendar command
        8: device event-enrollment file group loop multi-state-input multi-state-output notification-class
        16: program schedule averaging multi-state-value trend-log life-safety-point life-safety-zone accumulator
        24: pulse-converter event-log global-group trend-log-multiple load-control structured-view access-door timer
        32: access-credential access-point access-rights access-user access-zone credential-data-input
        39: bitstring-value characterstring-value date-pattern-value date-value datetime-pattern-value datetime-value
        45: integer-value large-analog-value octetstring-value positive-integer-value time-pattern-value time-value
        51: notification-forwarder alert-enrollment channel lighting-output binary-lighting-output network-port
        57: elevator-group escalator lift staging audit-log audit-reporter color color-temperature`,
    BACnetPolarity: 'normal reverse',
    BACnetProgramError: 'normal load-failed internal program other',
    BACnetProgramRequest: 'ready load run halt restart unload',
    BACnetProgramState: 'idle loading running waiting halted unloading',
    BACnetProtocolLevel: 'physical protocol bacnet-application non-bacnet-application',
    BACnetReinitializedStateOfDevice: `
        coldstart warmstart start-backup end-backup start-restore end-restore abort-restore activate-changes`,
    BACnetRejectReason: `
        other buffer-overflow inconsistent-parameters invalid-parameter-data-type invalid-tag missing-required-parameter
        6: parameter-out-of-range too-many-arguments undefined-enumeration unrecognized-service`,
    BACnetRelationship: `
        unknown default contains contained-by uses used-by commands commanded-by adjusts adjusted-by ingress egress
        12: supplies-air receives-air supplies-hot-air receives-hot-air supplies-cool-air receives-cool-air
        18: supplies-power receives-power supplies-gas receives-gas supplies-water receives-water
        24: supplies-hot-water receives-hot-water supplies-cool-water receives-cool-water supplies-steam receives-steam`,
    BACnetReliability: `
        no-fault-detected no-sensor over-range under-range open-loop shorted-loop no-output unreliable-other process-error
        9: multi-state-fault configuration-error 12: communication-failure member-fault monitored-object-fault tripped
        16: lamp-failure activation-failure renew-dhcp-failure renew-fd-registration-failure
        20: restart-auto-negotiation-failure restart-failure proprietary-command-failure faults-listed referenced-object-fault
        25: multi-state-out-of-range`,
    BACnetRestartReason: `
        unknown coldstart warmstart detected-power-lost detected-powered-off hardware-watchdog software-watchdog suspended
        8: activate-changes`,
    BACnetSCConnectionState: 'not-connected connected disconnected-with-errors failed-to-connect',
    BACnetSCHubConnectorState: 'no-hub-connection connected-to-primary connected-to-failover',
    BACnetSecurityLevel: 'incapable plain signed encrypted signed-end-to-end encrypted-end-to-end',
    BACnetSegmentation: 'segmented-both segmented-transmit segmented-receive no-segmentation',
    BACnetShedState: 'shed-inactive shed-request-pending shed-compliant shed-non-compliant',
    BACnetSilencedState: 'unsilenced audible-silenced visible-silenced all-silenced',
    BACnetSuccessFilter: 'all successes-only failures-only',
    BACnetTimerState: 'idle running expired',
    BACnetTimerTransition: `
        none idle-to-running running-to-idle running-to-running running-to-expired forced-to-expired expired-to-idle
        7: expired-to-running`,
    BACnetVTClass: 'default-terminal ansi-x3-64 dec-vt52 dec-vt100 dec-vt220 hp-700-94 ibm-3130',
    BACnetWriteStatus: 'idle in-progress successful failed',
    BACnetEngineeringUnits: `
        square-meters square-feet milliamperes amperes ohms volts kilovolts megavolts volt-amperes kilovolt-amperes
        10: megavolt-amperes volt-amperes-reactive kilovolt-amperes-reactive megavolt-amperes-reactive degrees-phase
        15: power-factor joules kilojoules watt-hours kilowatt-hours btus therms ton-hours joules-per-kilogram-dry-air
        24: btus-per-pound-dry-air cycles-per-hour cycles-per-minute hertz grams-of-water-per-kilogram-dry-air
        29: percent-relative-humidity millimeters meters inches feet watts-per-square-foot watts-per-square-meter lumens
        37: luxes foot-candles kilograms pounds-mass tons kilograms-per-second kilograms-per-minute kilograms-per-hour
        45: pounds-mass-per-minute pounds-mass-per-hour watts kilowatts megawatts btus-per-hour horsepower
        52: tons-refrigeration pascals kilopascals bars pounds-force-per-square-inch centimeters-of-water inches-of-water
        59: millimeters-of-mercury centimeters-of-mercury inches-of-mercury degrees-celsius degrees-kelvin
        64: degrees-fahrenheit degree-days-celsius degree-days-fahrenheit years months weeks days hours minutes seconds
        74: meters-per-second kilometers-per-hour feet-per-second feet-per-minute miles-per-hour cubic-feet cubic-meters
        81: imperial-gallons liters us-gallons cubic-feet-per-minute cubic-meters-per-second imperial-gallons-per-minute
        87: liters-per-second liters-per-minute us-gallons-per-minute degrees-angular degrees-celsius-per-hour
        92: degrees-celsius-per-minute degrees-fahrenheit-per-hour degrees-fahrenheit-per-minute no-units parts-per-million
        97: parts-per-billion percent percent-per-second per-minute per-second psi-per-degree-fahrenheit radians
        104: revolutions-per-minute currency1 currency2 currency3 currency4 currency5 currency6 currency7 currency8 currency9
        114: currency10 square-inches square-centimeters btus-per-pound centimeters pounds-mass-per-second
        120: delta-degrees-fahrenheit delta-degrees-kelvin kilohms megohms millivolts kilojoules-per-kilogram megajoules
        127: joules-per-degree-kelvin joules-per-kilogram-degree-kelvin kilohertz megahertz per-hour milliwatts hectopascals
        134: millibars cubic-meters-per-hour liters-per-hour kilowatt-hours-per-square-meter kilowatt-hours-per-square-foot
        139: megajoules-per-square-meter megajoules-per-square-foot watts-per-square-meter-degree-kelvin
        142: cubic-feet-per-second percent-obscuration-per-foot percent-obscuration-per-meter milliohms megawatt-hours
        147: kilo-btus mega-btus kilojoules-per-kilogram-dry-air megajoules-per-kilogram-dry-air
        151: kilojoules-per-degree-kelvin megajoules-per-degree-kelvin newton grams-per-second grams-per-minute tons-per-hour
        157: kilo-btus-per-hour hundredths-seconds milliseconds newton-meters millimeters-per-second millimeters-per-minute
        163: meters-per-minute meters-per-hour cubic-meters-per-minute meters-per-second-per-second amperes-per-meter
        168: amperes-per-square-meter ampere-square-meters farads henrys ohm-meters siemens siemens-per-meter teslas
        176: volts-per-degree-kelvin volts-per-meter webers candelas candelas-per-square-meter degrees-kelvin-per-hour
        182: degrees-kelvin-per-minute joule-seconds radians-per-second square-meters-per-newton kilograms-per-cubic-meter
        187: newton-seconds newtons-per-meter watts-per-meter-per-degree-kelvin micro-siemens cubic-feet-per-hour
        192: us-gallons-per-hour kilometers micrometers grams milligrams milliliters milliliters-per-second decibels
        200: decibels-millivolt decibels-volt millisiemens watt-hours-reactive kilowatt-hours-reactive
        205: megawatt-hours-reactive millimeters-of-water per-mille grams-per-gram kilograms-per-kilogram grams-per-kilogram
        211: milligrams-per-gram milligrams-per-kilogram grams-per-milliliter grams-per-liter milligrams-per-liter
        216: micrograms-per-liter grams-per-cubic-meter milligrams-per-cubic-meter micrograms-per-cubic-meter
        220: nanograms-per-cubic-meter grams-per-cubic-centimeter becquerels kilobecquerels megabecquerels gray milligray
        227: microgray sieverts millisieverts microsieverts microsieverts-per-hour decibels-a nephelometric-turbidity-unit
        234: ph grams-per-square-meter minutes-per-degree-kelvin ohm-meter-squared-per-meter ampere-seconds
        239: volt-ampere-hours kilovolt-ampere-hours megavolt-ampere-hours volt-ampere-hours-reactive
        243: kilovolt-ampere-hours-reactive megavolt-ampere-hours-reactive volt-square-hours ampere-square-hours
        247: joule-per-hours cubic-feet-per-day cubic-meters-per-day watt-hours-per-cubic-meter joules-per-cubic-meter
        252: mole-percent pascal-seconds million-standard-cubic-feet-per-minute
        47808: standard-cubic-feet-per-day million-standard-cubic-feet-per-day thousand-cubic-feet-per-day
        47811: thousand-standard-cubic-feet-per-day pounds-mass-per-day 47814: millirems millirems-per-hour degrees-lovibond
        47817: alcohol-by-volume international-bittering-units european-bitterness-units degrees-plato specific-gravity
        47822: european-brewing-convention`,
    /** The system's own: the application tags. */
    BACnetDataTypes: `
        Null Boolean UnsignedInteger SignedInteger Real Double OctetString CharacterString BitString Enumerated Date Time
        12: ObjectIdentifier`,
} as const;

/**
 * Texts in the same notation, but a number here is the position of a bit in a bit string, not a
 * value. Positions may have gaps: in BACnetServicesSupported, "12: read-property 14:
 * read-property-multiple" leaves bit 13 without a name, and vt-data is bit 23 while i-am, after
 * "26:", is bit 26. Two entries take their text from ENUMERATION_NAMES, so a name added to
 * BACnetObjectType or BACnetAuditOperation also names a bit here, and this constant has to stay
 * below that one, which it reads while the module loads.
 */
export const BIT_STRING_NAMES = {
    BACnetAuditOperationFlags: ENUMERATION_NAMES.BACnetAuditOperation,
    BACnetAuthorizationScopeStandard: 'view adjust control override config bind install auth infrastructure',
    BACnetDaysOfWeek: 'monday tuesday wednesday thursday friday saturday sunday',
    BACnetEventTransitionBits: 'to-offnormal to-fault to-normal',
    BACnetLimitEnable: 'low-limit-enable high-limit-enable',
    BACnetLogStatus: 'log-disabled buffer-purged log-interrupted',
    BACnetObjectTypesSupported: ENUMERATION_NAMES.BACnetObjectType,
    /** Bit N stands for priority N + 1. */
    BACnetPriorityFilter: `
        manual-life-safety automatic-life-safety priority-3 priority-4 critical-equipment-controls minimum-on-off priority-7
        7: manual-operator priority-9 priority-10 priority-11 priority-12 priority-13 priority-14 priority-15 priority-16`,
    BACnetResultFlags: 'first-item last-item more-items',
    BACnetServicesSupported: `
        acknowledge-alarm confirmed-cov-notification confirmed-event-notification get-alarm-summary get-enrollment-summary
        5: subscribe-cov atomic-read-file atomic-write-file add-list-element remove-list-element create-object delete-object
        12: read-property 14: read-property-multiple write-property write-property-multiple device-communication-control
        18: confirmed-private-transfer confirmed-text-message reinitialize-device vt-open vt-close vt-data 26: i-am i-have
        28: unconfirmed-cov-notification unconfirmed-event-notification unconfirmed-private-transfer unconfirmed-text-message
        32: time-synchronization who-has who-is read-range utc-time-synchronization life-safety-operation
        38: subscribe-cov-property get-event-information write-group subscribe-cov-property-multiple
        42: confirmed-cov-notification-multiple unconfirmed-cov-notification-multiple confirmed-audit-notification
        45: audit-log-query unconfirmed-audit-notification who-am-i you-are auth-request`,
    BACnetStatusFlags: 'in-alarm fault overridden out-of-service',
} as const;
