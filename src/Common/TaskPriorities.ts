/** The `_meta.priority` of a task: the lower number leaves the queue first. Not the priority of a BACnet write. */
export const TASK_PRIORITY = {
    /** Ends a running procedure. */
    CANCEL: 10,
    /** The first reads of a device that has announced itself. */
    BOOTSTRAP: 25,
    USER: 50,
    REFRESH: 100,
    MONITOR: 150,
    SCAN: 200,
} as const;
