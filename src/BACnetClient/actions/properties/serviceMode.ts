/*
 * Reads the service mode of a task, giving the default when it is absent and refusing text that is
 * no known mode.
 */
import { IsPresent, QuotedValue } from '../../../Common/taskParameters';
import { SERVICE_MODES, type ServiceMode } from '../../../Common/Tasks';
import { Refuse } from '../frame';

export const SERVICE_TYPE_READ_PROPERTY = 12;
export const SERVICE_TYPE_READ_PROPERTY_MULTIPLE = 14;
export const SERVICE_TYPE_WRITE_PROPERTY = 15;
export const SERVICE_TYPE_WRITE_PROPERTY_MULTIPLE = 16;

/**
 * Null means present but unknown, which keeps a mistyped mode from passing as the default.
 */
export function ParseServiceMode(value: unknown, whenAbsent: ServiceMode = 'auto'): ServiceMode | null {
    return IsPresent(value) ? (SERVICE_MODES.find(mode => mode === value) ?? null) : whenAbsent;
}

/**
 * An undefined `whenAbsent` falls through to "auto".
 */
export function ServiceModeOf(value: unknown, whenAbsent?: ServiceMode): ServiceMode {
    return (
        ParseServiceMode(value, whenAbsent) ??
        Refuse(`Invalid serviceMode: ${QuotedValue(value)} (expected auto, single or multiple).`)
    );
}
