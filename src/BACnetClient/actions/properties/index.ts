/*
 * Ties the names of the property actions to the functions that carry them out, for reads, writes,
 * ranges, discovery and its cache. Both plain read names lead to the same function, so the table
 * doesn't settle which read service goes out. The plain write names have a function each.
 */
import type { ActionTable } from '../../contracts';
import { ClearDiscoveryCache } from './ClearDiscoveryCache';
import { DiscoverObjects } from './DiscoverObjects';
import * as packed from './PackedElements';
import { ReadProperty } from './ReadProperty';
import * as range from './ReadRange';
import { SendWritePropertyConstructed } from './SendWritePropertyConstructed';
import { WriteProperty, WritePropertyMultiple } from './WriteProperty';

/**
 * `satisfies` checks the entries against ActionTable yet keeps the exact names in the type, so a
 * lookup by a name that isn't listed fails to compile.
 */
export const propertyActions = {
    'bacnetClient:ClearDiscoveryCache': ClearDiscoveryCache,
    'bacnetClient:DiscoverObjects': DiscoverObjects,
    'bacnetClient:SendReadProperty': ReadProperty,
    'bacnetClient:SendReadPropertyMultiple': ReadProperty,
    'bacnetClient:SendWriteProperty': WriteProperty,
    'bacnetClient:SendWritePropertyMultiple': WritePropertyMultiple,
    'bacnetClient:SendWritePropertyConstructed': SendWritePropertyConstructed,
    'bacnetClient:SendReadPropertyAsync': packed.SendReadPropertyAsync,
    'bacnetClient:SendReadPropertySingleAsync': packed.SendReadPropertySingleAsync,
    'bacnetClient:SendReadPropertyMultipleAsync': packed.SendReadPropertyMultipleAsync,
    'bacnetClient:SendWritePropertyAsync': packed.SendWritePropertyAsync,
    'bacnetClient:SendReadRange': range.SendReadRange,
    'bacnetClient:SendReadRangeWithPosition': range.SendReadRangeWithPosition,
    'bacnetClient:SendReadRangeWithSequenceNumber': range.SendReadRangeWithSequenceNumber,
    'bacnetClient:SendReadRangeWithTime': range.SendReadRangeWithTime,
} satisfies ActionTable;
