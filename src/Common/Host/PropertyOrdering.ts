/*
 * Merges the user's ordering file into the built-in table and makes this process's ordering from
 * the loader.
 */
import { defaultPropertyOrdering } from '../../Enumerations/PropertyOrdering';
import { CreatePropertyOrdering, MergePropertyOrdering } from '../PropertyOrdering';
import type { PropertyOrderingTable } from '../PropertyOrdering';
import { appPaths } from './Paths';
import { LoadUserTable } from './UserTable';

/** The installed table with what the user's file adds. */
export function LoadPropertyOrdering(
    path = appPaths.PATH_PROPERTY_ORDERING_FILE,
    output: Pick<Console, 'error' | 'log'> = console,
): PropertyOrderingTable {
    // The built-in table goes in as well as the path. A missing file is passed over in silence,
    // while errors and a re-creation are told to the output.
    const user = LoadUserTable(path, defaultPropertyOrdering, {
        error: text => output.error(text),
        missing: () => {},
        recreating: () => output.log('Re-creating Property Ordering file.'),
    });
    return MergePropertyOrdering(defaultPropertyOrdering, user);
}

/** This process's table. */
export const PropertyOrdering = CreatePropertyOrdering(LoadPropertyOrdering);
