import { IsIntegerInRange, IsUnsignedIntegerInRange, QuotedValue } from '../../../Common/taskParameters';
import { MAX_BACNET_OBJECT_INSTANCE, MAX_UINT16, MAX_UINT32, MAX_WRITE_PRIORITY } from '../../../Common/taskParameters';

/** The fields of a packed property element, bounded by their widths. Each test answers a reason, or null. */

function outOfRange(field: string, value: unknown, max: number, note = ''): string | null {
    return IsUnsignedIntegerInRange(value, max)
        ? null
        : `${field} must be an integer in range 0..${max}${note}, got ${QuotedValue(value)}`;
}

export function validateObjectIdentity(objectType: unknown, objectInstance: unknown): string | null {
    return (
        outOfRange('objectType', objectType, MAX_UINT16, ' (uint16)') ??
        outOfRange('objectInstance', objectInstance, MAX_UINT32, ' (uint32)')
    );
}

export function validatePropertyIdentity(objectType: number, objectInstance: number, propertyIdentifier: number): string | null {
    return (
        validateObjectIdentity(objectType, objectInstance) ??
        outOfRange('propertyIdentifier', propertyIdentifier, MAX_UINT32, ' (uint32)')
    );
}

/** The packer would read a negative index as none, and the whole property would stand in for the element. */
export function validatePropertyArrayIndex(usePropertyArrayIndex: boolean, index: number): string | null {
    if (!usePropertyArrayIndex || IsUnsignedIntegerInRange(index, MAX_UINT32)) return null;
    return `propertyArrayIndex must be a non-negative integer in range 0..${MAX_UINT32} (uint32) when usePropertyArrayIndex is true, got ${index}`;
}

export function validatePriority(usePriority: boolean, priority: number): string | null {
    if (!usePriority || IsIntegerInRange(priority, 1, MAX_WRITE_PRIORITY)) return null;
    return `priority must be an integer in range 1..${MAX_WRITE_PRIORITY} (BACnet write priority) when usePriority is true, got ${priority}`;
}

export function validateDeviceInstanceRange(low: number, high: number): string | null {
    return (
        outOfRange('deviceInstanceRangeLowLimit', low, MAX_BACNET_OBJECT_INSTANCE) ??
        outOfRange('deviceInstanceRangeHighLimit', high, MAX_BACNET_OBJECT_INSTANCE) ??
        (low > high
            ? `deviceInstanceRangeLowLimit (${low}) must not be greater than deviceInstanceRangeHighLimit (${high})`
            : null)
    );
}
