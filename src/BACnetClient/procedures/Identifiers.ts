export const OBJECT_TYPE_DEVICE = 8;
export const OBJECT_TYPE_FILE = 10;

export const PROPERTY = {
    APPLICATION_SOFTWARE_VERSION: 12,
    FILE_ACCESS_METHOD: 41,
    FILE_SIZE: 42,
    FIRMWARE_REVISION: 44,
    MAX_APDU_LENGTH_ACCEPTED: 62,
    MODEL_NAME: 70,
    OBJECT_NAME: 77,
    VENDOR_IDENTIFIER: 120,
    CONFIGURATION_FILES: 154,
    BACKUP_AND_RESTORE_STATE: 338,
    BACKUP_PREPARATION_TIME: 339,
    RESTORE_COMPLETION_TIME: 340,
    RESTORE_PREPARATION_TIME: 341,
} as const;

/** The property counts the other way round than the choice in the requests does. */
export const FILE_ACCESS_METHOD = { record: 0, stream: 1 } as const;

export const REINITIALIZE = {
    'start backup': 2,
    'end backup': 3,
    'start restore': 4,
    'end restore': 5,
    'abort restore': 6,
} as const;
export type ReinitializeName = keyof typeof REINITIALIZE;
