/** The two objects that every virtual device has by itself. They never stand in an object table. */
import { OBJECT_TYPE } from '../../Enumerations/Identifiers';

/** Backup and restore go through it. */
export const CONFIGURATION_FILE_INSTANCE = 4194302;
export const VIRTUAL_DEVICE_NETWORK_PORT_INSTANCE = 1;

export const IsOfEveryDevice = (objectType: number, objectInstance: number): boolean =>
    (objectType === OBJECT_TYPE.FILE && objectInstance === CONFIGURATION_FILE_INSTANCE) ||
    (objectType === OBJECT_TYPE.NETWORK_PORT && objectInstance === VIRTUAL_DEVICE_NETWORK_PORT_INSTANCE);
