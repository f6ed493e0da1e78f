export { LocalClock } from '../objects/LocalClock';

/** Local_Date, Local_Time, UTC_Offset and Daylight_Savings_Status. */
export const LOCAL_TIME_PROPERTIES: readonly number[] = [56, 57, 119, 24];

/** UTC_Offset is that of standard time, positive west of Greenwich. Either January or July has it, in both hemispheres. */
export function LocalTimeZone(moment: Date) {
    const utcOffset = Math.max(...[0, 6].map(month => new Date(moment.getFullYear(), month, 1).getTimezoneOffset()));
    return { utcOffset, daylightSavings: moment.getTimezoneOffset() < utcOffset };
}
