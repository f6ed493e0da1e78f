import { enumerationValue } from '../../../Enumerations/Lookup';
import type { Family } from '../../../PageCommon/Kit';

/** One hue for each family tells inputs, outputs and values apart at a glance, without a colour for every type. */
const FAMILIES: readonly [Family, string][] = [
    ['input', 'analog-input binary-input multi-state-input'],
    ['output', 'analog-output binary-output multi-state-output lighting-output binary-lighting-output'],
    [
        'value',
        `analog-value binary-value multi-state-value bitstring-value characterstring-value date-value datetime-value
        date-pattern-value datetime-pattern-value time-pattern-value integer-value large-analog-value octetstring-value
        positive-integer-value time-value`,
    ],
    ['lifecycle', 'trend-log trend-log-multiple schedule calendar event-log audit-log audit-reporter'],
    [
        'infrastructure',
        `network-port file notification-class notification-forwarder command group global-group loop program structured-view
        channel averaging accumulator pulse-converter load-control alert-enrollment event-enrollment timer staging`,
    ],
    ['device', 'device'],
];

const TYPE_TO_FAMILY: ReadonlyMap<number | undefined, Family> = new Map(
    FAMILIES.flatMap(([family, names]) => names.split(/\s+/).map(name => [enumerationValue('BACnetObjectType', name), family])),
);

export const GetObjectFamily = (objectType: number | string | null | undefined): Family =>
    TYPE_TO_FAMILY.get(Number.parseInt(String(objectType))) ?? 'unknown';

/** Within their family, binary types are darker than analog ones, and multi-state ones darkest. */
export const SHADES: Readonly<Record<string, 2 | 3>> = { BI: 2, BO: 2, BV: 2, MSI: 3, MSO: 3, MSV: 3 };
