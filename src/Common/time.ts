import type { Logger } from './Logger';

const ISO_TIME = /^(\d{4}-\d\d-\d\d)(?:T(\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:?\d\d)?)?$/;

function readIsoTime(text: string): Date {
    const [, day = '', time = '00:00', offset = ''] = ISO_TIME.exec(text) ?? [];
    // Date takes 30 February for 2 March.
    if (!new Date(`${day}T00:00Z`).toISOString().startsWith(day)) throw new RangeError('No such day');
    return new Date(`${day}T${time}${offset}`);
}

/** "yyyy-MM-dd HH:mm:ss +hh:mm" in this machine's time zone; empty text when the input can't be read. */
export function GetHumanReadableTimeFromIso(isoTime: string, logger: Logger): string {
    try {
        const time = readIsoTime(isoTime);
        const minutes = -time.getTimezoneOffset();
        const local = new Date(time.getTime() + minutes * 60_000).toISOString().slice(0, 19).replace('T', ' ');
        const offset = new Date(Math.abs(minutes) * 60_000).toISOString().slice(11, 16);
        return `${local} ${minutes < 0 ? '-' : '+'}${offset}`;
    } catch (error) {
        logger.child({ label: 'Time' }).error(`Error formatting ISO time "${isoTime}": ${(error as Error).message}`);
        return '';
    }
}

/** "2025-03-14-09-05-07" in UTC. */
export const FileNameTime = (time: Date): string => time.toISOString().slice(0, 19).replace(/[:T]/g, '-');

/**
 * Writes what the clocks here show at that moment. A formatter keeps the time zone that it was made in, and this computer may
 * be carried into another: so it is handed local time as if that were UTC.
 */
export function LocalTimeFormat(options: Intl.DateTimeFormatOptions): (time: Date) => string {
    const format = new Intl.DateTimeFormat(undefined, { ...options, timeZone: 'UTC' });
    return time => format.format(time.getTime() - time.getTimezoneOffset() * 60_000);
}
