/** What the object editor sends to add or change an object of a virtual device, and what it offers. */

/** What isn't given stays as it is. The main window may send anything: every field is checked. */
export interface VirtualObjectOptions {
    name?: unknown;
    description?: unknown;
    presentValue?: unknown;
    units?: unknown;
    /** Peers may write Present_Value. */
    writable?: unknown;
    /** Values by property name. */
    properties?: unknown;
    /** Optional properties to take off. */
    removeProperties?: unknown;
    /** All that peers may write beside Present_Value. */
    writableProperties?: unknown;
    /** Null takes it off, here and below. */
    simulation?: unknown;
    intrinsic?: unknown;
    structure?: unknown;
}

export type CreatableValueKind =
    | 'analog'
    | 'binary'
    | 'multistate'
    | 'integer'
    | 'string'
    | 'bitstring'
    | 'octets'
    | 'date'
    | 'time'
    | 'datetime'
    /** No Present_Value. */
    | 'none'
    /** Edited through the object's structure. */
    | 'stack';

/** The sections of the type picker, in this order. */
export const CREATABLE_GROUPS = [
    'Inputs',
    'Outputs',
    'Values',
    'Other values',
    'Control, metering and views',
    'Schedules, alarms and logs',
    'Files',
] as const;

export type CreatableGroup = (typeof CREATABLE_GROUPS)[number];
