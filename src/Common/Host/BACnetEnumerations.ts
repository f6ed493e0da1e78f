/*
 * Loads and saves the enumeration names of this process, joining the installed tables with a
 * user's file. Loading merges the two and then drops values which the standard has removed; saving
 * merges again before it writes. Both are handed to CreateEnumerations for the shared instance,
 * while path and logger can be replaced by a caller.
 */
import { defaultBACnetEnumerations } from '../../Enumerations/NameTables';
import type { NameTables } from '../../Enumerations/NameTables';
import { CreateEnumerations, DropRemovedStandardValues, MergeNameTables } from '../BACnetEnumerations';
import type { Logger } from '../Logger';
import { loggerObj } from './Logger';
import { appPaths } from './Paths';
import { LoadUserTable, SaveUserTable } from './UserTable';

const log = loggerObj.child({ label: 'BACnetEnumerations' });

/** The installed tables with what the user's file adds. */
export function LoadBACnetEnumerations(path = appPaths.PATH_BACNET_ENUMERATIONS_FILE, logger: Logger = log): NameTables {
    const user = LoadUserTable(path, defaultBACnetEnumerations, {
        error: text => logger.error(text),
        missing: () => logger.info(`File ${path} does not exist. Creating it.`),
        recreating: () => logger.warn('Re-creating BACnet Enumerations file from the defaults.'),
    });
    const tables = MergeNameTables(defaultBACnetEnumerations, user);
    // Works on the merged tables, and the loop only logs what was dropped; the file isn't written
    // here.
    for (const { table, value, name } of DropRemovedStandardValues(tables)) {
        logger.info(`${table} ${value} (${name}) is no longer in the standard. Ignoring it in ${path}.`);
    }
    return tables;
}

/** Keeps the whole table, so that the user finds every number to add to in one file. */
export function SaveBACnetEnumerations(
    tables: NameTables,
    path = appPaths.PATH_BACNET_ENUMERATIONS_FILE,
    logger: Logger = log,
): boolean {
    try {
        // Merges with the table read from the file instead of writing this process's tables alone.
        SaveUserTable(path, file => MergeNameTables(tables, file));
        return true;
    } catch (error) {
        // A failed write is logged and answered with false, so a caller learns of it only from the
        // result.
        logger.error(`Could not write ${path}: ${(error as Error).message}`);
        return false;
    }
}

/** This process's tables. */
export const BACnetEnumerations = CreateEnumerations(LoadBACnetEnumerations, SaveBACnetEnumerations);
