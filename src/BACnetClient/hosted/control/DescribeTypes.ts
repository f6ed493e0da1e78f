/*
 * Joins the description of each creatable object type with its label, group, starting values,
 * simulation family and structure, and adds the tables and algorithms once for all types.
 */
import type { ObjectTypeDescriptions } from '../../../Common/Records/BrindorState';
import { DefaultProperties } from '../objects/Defaults';
import { DescribeObjectTypes } from '../objects/Descriptions';
import { CREATABLE_OBJECT_TYPES } from '../objects/DeviceTemplates';
import { DefaultStructure } from '../objects/StackObjects';
import { ALGORITHMS, SimulationFamilyOf } from '../simulation/SimulationEngine';

/** All that the object editor needs to know of the types that it can add. */
export function DescribeCreatableTypes(): ObjectTypeDescriptions {
    const { types, tables } = DescribeObjectTypes(Object.keys(CREATABLE_OBJECT_TYPES));
    const offers = Object.entries(types).map(([objectType, description]) => {
        // The `!` relies on DescribeObjectTypes answering with no type beyond the keys it was
        // given.
        const { label, group, properties } = CREATABLE_OBJECT_TYPES[objectType]!;
        // Later spreads win: in `start`, the table's own properties replace defaults of the same
        // name.
        const offer = {
            ...description,
            label,
            group,
            start: { ...DefaultProperties(objectType), ...properties() },
            simulationFamily: SimulationFamilyOf(objectType),
            structure: DefaultStructure(objectType),
        };
        return [objectType, offer] as const;
    });
    return { types: Object.fromEntries(offers), tables, algorithms: ALGORITHMS };
}
