/** In the order of their bits. */
export const STATUS_FLAGS = [
    ['inAlarm', 'In alarm'],
    ['fault', 'Fault'],
    ['overridden', 'Overridden'],
    ['outOfService', 'Out of service'],
] as const;
