// The property identifiers of ASHRAE 135-2024, clause 21, in the form of the enumeration names.
export const PROPERTY_NAMES = `
    0: acked-transitions ack-required action action-text active-text active-vt-sessions alarm-value alarm-values all
    9: all-writes-successful apdu-segment-timeout apdu-timeout application-software-version archive bias change-of-state-count
    16: change-of-state-time notification-class 19: controlled-variable-reference controlled-variable-units
    21: controlled-variable-value cov-increment date-list daylight-savings-status deadband derivative-constant
    27: derivative-constant-units description description-of-halt device-address-binding device-type effective-period
    33: elapsed-active-time error-limit event-enable event-state event-type exception-schedule fault-values feedback-value
    41: file-access-method file-size file-type firmware-revision high-limit inactive-text in-process instance-of
    49: integral-constant integral-constant-units issue-confirmed-notifications limit-enable list-of-group-members
    54: list-of-object-property-references list-of-session-keys local-date local-time location low-limit
    60: manipulated-variable-reference maximum-output max-apdu-length-accepted max-info-frames max-manager max-pres-value
    66: minimum-off-time minimum-on-time minimum-output min-pres-value model-name modification-date notify-type
    73: number-of-apdu-retries number-of-states object-identifier object-list object-name object-property-reference
    79: object-type optional out-of-service output-units event-parameters polarity present-value priority priority-array
    88: priority-for-writing process-identifier program-change program-location program-state proportional-constant
    94: proportional-constant-units protocol-conformance-class protocol-object-types-supported protocol-services-supported
    98: protocol-version read-only reason-for-halt recipient recipient-list reliability relinquish-default required resolution
    107: segmentation-supported setpoint setpoint-reference state-text status-flags system-status time-delay
    114: time-of-active-time-reset time-of-state-count-reset time-synchronization-recipients units update-interval utc-offset
    120: vendor-identifier vendor-name vt-classes-supported weekly-schedule attempted-samples average-value buffer-size
    127: client-cov-increment cov-resubscription-interval current-notify-time event-time-stamps log-buffer
    132: log-device-object-property enable log-interval maximum-value minimum-value notification-threshold
    138: previous-notify-time protocol-revision records-since-notification record-count start-time stop-time stop-when-full
    145: total-record-count valid-samples window-interval window-samples maximum-value-timestamp minimum-value-timestamp
    151: variance-value active-cov-subscriptions backup-failure-timeout configuration-files database-revision direct-reading
    157: last-restore-time maintenance-required member-of mode operation-expected setting silenced tracking-value zone-members
    166: life-safety-alarm-values max-segments-accepted profile-name auto-subordinate-discovery
    170: manual-subordinate-address-binding subordinate-address-binding subordinate-proxy-enable last-notify-record
    174: schedule-default accepted-modes adjust-value count count-before-change count-change-time cov-period input-reference
    182: limit-monitoring-interval logging-object logging-record prescale pulse-rate scale scale-factor update-time
    190: value-before-change value-set value-change-time align-intervals 195: interval-offset last-restart-reason logging-type
    202: restart-notification-recipients time-of-device-restart time-synchronization-interval
    205: trigger utc-time-synchronization-recipients node-subtype node-type
    209: structured-object-list subordinate-annotations subordinate-list actual-shed-level duty-window expected-shed-level
    215: full-duty-baseline 218: requested-shed-level shed-duration shed-level-descriptions shed-levels state-description
    226: door-alarm-state door-extended-pulse-time door-members door-open-too-long-time door-pulse-time door-status
    232: door-unlock-delay-time lock-status masked-alarm-values secured-status 244: absentee-limit access-alarm-events
    246: access-doors access-event access-event-authentication-factor access-event-credential access-event-time
    251: access-transaction-events accompaniment accompaniment-time activation-time active-authentication-policy
    256: assigned-access-rights authentication-factors authentication-policy-list authentication-policy-names
    260: authentication-status authorization-mode belongs-to credential-disable credential-status credentials
    266: credentials-in-zone days-remaining entry-points exit-points expiration-time extended-time-enable
    272: failed-attempt-events failed-attempts failed-attempts-time last-access-event last-access-point last-credential-added
    278: last-credential-added-time last-credential-removed last-credential-removed-time last-use-time lockout
    283: lockout-relinquish-time master-exemption max-failed-attempts members muster-point negative-access-rules
    289: number-of-authentication-policies occupancy-count occupancy-count-adjust occupancy-count-enable occupancy-exemption
    294: occupancy-lower-limit occupancy-lower-limit-enforced occupancy-state occupancy-upper-limit
    298: occupancy-upper-limit-enforced passback-exemption passback-mode passback-timeout positive-access-rules
    303: reason-for-disable supported-formats supported-format-classes threat-authority threat-level trace-flag
    309: transaction-notification-class user-external-identifier user-information-reference
    317: user-name user-type uses-remaining zone-from zone-to access-event-tag global-identifier
    326: verification-time base-device-security-policy distribution-key-revision do-not-hide key-sets last-key-server
    332: network-access-security-policies packet-reorder-time security-pdu-timeout security-time-window
    336: supported-security-algorithms update-key-set-timeout backup-and-restore-state backup-preparation-time
    340: restore-completion-time restore-preparation-time bit-mask bit-text is-utc group-members group-member-names
    347: member-status-flags requested-update-interval covu-period covu-recipients event-message-texts
    352: event-message-texts-config event-detection-enable event-algorithm-inhibit event-algorithm-inhibit-ref
    356: time-delay-normal reliability-evaluation-inhibit fault-parameters fault-type local-forwarding-only
    361: process-identifier-filter subscribed-recipients port-filter authorization-exemptions allow-group-delay-inhibit
    366: channel-number control-groups execution-delay last-priority write-status property-list serial-number
    373: blink-warn-enable default-fade-time default-ramp-rate default-step-increment egress-time in-progress
    379: instantaneous-power lighting-command lighting-command-default-priority max-actual-value min-actual-value power
    385: transition egress-active interface-value fault-high-limit fault-low-limit low-diff-limit strike-count
    392: time-of-strike-count-reset default-timeout initial-timeout last-state-change state-change-values timer-running
    398: timer-state apdu-length ip-address ip-default-gateway ip-dhcp-enable ip-dhcp-lease-time ip-dhcp-lease-time-remaining
    405: ip-dhcp-server ip-dns-server bacnet-ip-global-address bacnet-ip-mode bacnet-ip-multicast-address
    410: bacnet-ip-nat-traversal ip-subnet-mask bacnet-ip-udp-port bbmd-accept-fd-registrations
    414: bbmd-broadcast-distribution-table bbmd-foreign-device-table changes-pending command fd-bbmd-address
    419: fd-subscription-lifetime link-speed link-speeds link-speed-autonegotiate mac-address network-interface-name
    425: network-number network-number-quality network-type routing-table virtual-mac-address-table command-time-array
    431: current-command-priority last-command-time value-source value-source-array bacnet-ipv6-mode ipv6-address
    437: ipv6-prefix-length bacnet-ipv6-udp-port ipv6-default-gateway bacnet-ipv6-multicast-address ipv6-dns-server
    442: ipv6-auto-addressing-enable ipv6-dhcp-lease-time ipv6-dhcp-lease-time-remaining ipv6-dhcp-server ipv6-zone-index
    447: assigned-landing-calls car-assigned-direction car-door-command car-door-status car-door-text car-door-zone
    453: car-drive-status car-load car-load-units car-mode car-moving-direction car-position elevator-group energy-meter
    461: energy-meter-ref escalator-mode fault-signals floor-text group-id 467: group-mode higher-deck installation-id
    470: landing-calls landing-call-control landing-door-status lower-deck machine-room-id making-car-call next-stopping-floor
    477: operation-direction passenger-alarm power-mode registered-car-call active-cov-multiple-subscriptions protocol-level
    483: reference-port deployed-profile-location profile-location tags subordinate-node-types subordinate-tags
    489: subordinate-relationships default-subordinate-relationship represents default-present-value present-stage stages
    495: stage-names target-references audit-source-reporter audit-level audit-notification-recipient audit-priority-filter
    501: auditable-operations delete-on-forward maximum-send-delay monitored-objects send-now floor-number device-uuid
    508: additional-reference-ports certificate-signing-request-file command-validation-result issuer-certificate-files
    4194304: max-bvlc-length-accepted max-npdu-length-accepted operational-certificate-file current-health
    4194308: sc-connect-wait-timeout sc-direct-connect-accept-enable sc-direct-connect-accept-uris sc-direct-connect-binding
    4194312: sc-direct-connect-connection-status sc-direct-connect-initiate-enable sc-disconnect-wait-timeout
    4194315: sc-failed-connection-requests sc-failover-hub-connection-status sc-failover-hub-uri sc-hub-connector-state
    4194319: sc-hub-function-accept-uris sc-hub-function-binding sc-hub-function-connection-status sc-hub-function-enable
    4194323: sc-heartbeat-timeout sc-primary-hub-connection-status sc-primary-hub-uri sc-maximum-reconnect-time
    4194327: sc-minimum-reconnect-time color-override color-reference default-color default-color-temperature
    4194332: override-color-reference 4194334: color-command high-end-trim low-end-trim trim-fade-time
    4194338: device-address-proxy-enable device-address-proxy-table device-address-proxy-timeout default-on-value
    4194342: last-on-value authorization-cache authorization-groups authorization-policy authorization-scope
    4194347: authorization-server authorization-status max-proxied-i-ams-per-second`;
