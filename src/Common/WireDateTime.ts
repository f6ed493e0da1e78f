/** Dates and times as the wire has them (clauses 20.2.12, 20.2.13), and as they are typed on every page, with "*" for any field. */

/** Year, month, day and weekday. */
export const DATE_FORM = /^(\d{4}|\*)-(\d{1,2}|\*)-(\d{1,2}|\*)(?:\s*\((\d|\*)\))?$/;
/** Hour, minute, second and the digits behind the point. */
export const TIME_FORM = /^(\d{1,2}|\*):(\d{1,2}|\*)(?::(\d{1,2}|\*)(?:\.(\d{1,3}|\*))?)?$/;

export interface WireDate {
    /** Since 1900. */
    year: number;
    month: number;
    day: number;
    /** Monday is 1. */
    weekday: number;
}

export interface WireTime {
    hour: number;
    minute: number;
    second: number;
}

export type ClockReading = WireDate & WireTime & { hundredthSecond: number };

export const wireDate = (year: number, month: number, day: number): WireDate => ({
    year: year - 1900,
    month,
    day,
    weekday: new Date(Date.UTC(year, month - 1, day)).getUTCDay() || 7,
});

/** What a clock shows that much later. */
export const LaterBy = (ms: number, { year, month, day, hour, minute, second, hundredthSecond }: ClockReading): ClockReading =>
    ReadClock(new Date(Date.UTC(year + 1900, month - 1, day, hour, minute, second, hundredthSecond * 10) + ms), true);

export function ReadClock(now: Date, utc = false): ClockReading {
    const clock = new Date(now.getTime() - (utc ? 0 : now.getTimezoneOffset() * 60_000));
    return {
        ...wireDate(clock.getUTCFullYear(), clock.getUTCMonth() + 1, clock.getUTCDate()),
        hour: clock.getUTCHours(),
        minute: clock.getUTCMinutes(),
        second: clock.getUTCSeconds(),
        hundredthSecond: Math.floor(clock.getUTCMilliseconds() / 10),
    };
}
