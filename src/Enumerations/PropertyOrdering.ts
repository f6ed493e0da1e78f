import { enumerationValue } from './Lookup';

/** `weight`: a lower one is shown earlier. `sticky`: the row stays in view while the list scrolls. */
export interface PropertyOrder {
    weight: number;
    sticky: boolean;
}

const STICKY = 'object-name present-value';

/**
 * What tells at a glance how a point or a device is doing, then how it is set up. What explains a value stands beside it: why there
 * is no alarm, who has commanded it, where a loop's setpoint comes from, when a log that is enabled records.
 */
const FIRST = `
    units state-text active-text inactive-text status-flags
    event-state event-detection-enable event-algorithm-inhibit event-algorithm-inhibit-ref
    reliability reliability-evaluation-inhibit out-of-service description
    setpoint setpoint-reference controlled-variable-value controlled-variable-units controlled-variable-reference
    manipulated-variable-reference object-property-reference
    system-status last-restart-reason time-of-device-restart
    vendor-name vendor-identifier model-name firmware-revision application-software-version serial-number
    location local-date local-time utc-offset protocol-version protocol-revision
    current-command-priority value-source last-command-time priority-array value-source-array command-time-array
    relinquish-default tracking-value feedback-value polarity number-of-states
    min-pres-value max-pres-value resolution cov-increment
    effective-period weekly-schedule exception-schedule schedule-default list-of-object-property-references date-list
    enable start-time stop-time log-device-object-property logging-type log-interval record-count total-record-count buffer-size
    notification-class recipient-list event-enable limit-enable high-limit low-limit deadband time-delay acked-transitions
    object-identifier object-type device-type`;

/** Lists that can be longer than everything else together. */
const LAST = 'property-list structured-object-list object-list log-buffer';

function ordering(): Record<string, PropertyOrder> {
    const table: Record<string, PropertyOrder> = {};
    const add = (names: string, start: number, sticky: boolean) => {
        for (const [index, name] of names.trim().split(/\s+/).entries()) {
            const property = enumerationValue('BACnetPropertyIdentifier', name);
            if (property !== undefined) table[property] = { weight: start + 10 * index, sticky };
        }
    };
    add(STICKY, 10, true);
    add(FIRST, 100, false);
    add(LAST, 20_000, false);
    return table;
}

/** Property identifier as decimal text to its place in the property lists. */
export const defaultPropertyOrdering: Readonly<Record<string, Readonly<PropertyOrder>>> = ordering();
