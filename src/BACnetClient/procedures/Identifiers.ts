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
