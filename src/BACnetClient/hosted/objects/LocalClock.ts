import { ReadClock } from '../../../Common/WireDateTime';

/** As the object tables store a date and time. */
export function LocalClock(moment: Date) {
    const { year, month, day, weekday, ...time } = ReadClock(moment);
    return { date: { year: year + 1900, month, day, weekday }, time };
}
