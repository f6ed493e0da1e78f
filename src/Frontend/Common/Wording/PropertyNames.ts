/*
 * Turns the numbers of properties, object types and units into titles, all through one lookup that
 * gives an empty string when the tables have no name. Each caller decides what stands in for that.
 */
import type { NumberOrText } from '../../../Common/Tasks';
import { StartCase } from '../../../Common/TextTransforms';
import { BACnetEnumerations } from '../../bridge';
import { IsProprietaryPropertyIdentifier } from '../Values/PropertyIdentifierRanges';

const titleIn = (table: string, value: NumberOrText): string => StartCase(BACnetEnumerations.GetNameByValue(value, table) || '');

/** "Present Value"; empty for a number without a name. */
export const GetFormattedPropertyName = (identifier: NumberOrText): string => titleIn('BACnetPropertyIdentifier', identifier);

/** "Present Value (85)". Members of an I-Am that are no property go by their name. */
export function GetPropertyName(identifier: NumberOrText): string {
    // Text such as "85" counts as a number and is looked up; only what can't be converted is taken
    // for a name.
    if (Number.isNaN(Number(identifier))) return StartCase(String(identifier));
    const unnamed = IsProprietaryPropertyIdentifier(identifier) ? 'Proprietary Property' : 'Unknown';
    return `${GetFormattedPropertyName(identifier) || unnamed} (${identifier})`;
}

export const ObjectTypeTitle = (type: number): string => titleIn('BACnetObjectType', type) || `Type ${type}`;

const NO_UNITS = 95;

/**
 * Units without a name in the tables come out empty too. A 0 is looked up, as only null, undefined
 * and `NO_UNITS` are left out.
 */
export const UnitsText = (unit: number | null | undefined): string =>
    unit == null || unit === NO_UNITS ? '' : titleIn('BACnetEngineeringUnits', unit);
